/*
 * Finds the task that converts a material, light or camera, by looking its type up in constant
 * tables. convertType() tells whose node it is, createTask() makes the task for a document and
 * createImplicitTask() the one for a render; none of them runs it. Materials are found by their
 * own type, objects by walking their tags in order, and a light tag of Tarv's needs a second
 * lookup by its light kind. An empty task means that nothing here converts the node. A new type
 * needs a row in its table and makers declared in Converters.h.
 */
#include <algorithm>

#include "cinema/BaseDocument.h"
#include "cinema/NodeTypes.h"
#include "cinema/Render.h"
#include "cinema/RenderData.h"
#include "conversion/scene/converters/Converters.h"
#include "conversion/scene/definitions/tags/TarvLightTag.h"
#include "lights/LightParameters.h"
#include "plugin/PluginIds.h"
#include "renderer/RenderFrameData.h"
#include "renderer/RenderParameters.h"
#include "renderer/RenderVP.h"

namespace Conversion {

using Kestal::Nubrix::ManualRayLight;
using Kestal::Nubrix::MaterialPool;
using Kestal::Nubrix::RenderFrameData;
using Tags::Tarv::LightTag;

namespace {

// The text may stand anywhere in the name, and case and dot count: "lamp ignore.me" is ignored,
// "Ignore.me" and "ignore" are not.
bool isIgnored(BaseList2D const& node) { return node.GetName().ToUtf8().find("ignore.") != std::string::npos; }

// Null: nothing converts this type.
template<class Row, size_t N> Row const* findRow(Row const (&rows)[N], decltype(Row::type) type) {
  // Returns the first match, so a second row for the same type would have no effect. The search
  // for the array's size and the type of the key follows from the table, which lets one function
  // serve all three.
  Row const* const row = std::ranges::find(rows, type, &Row::type);
  return row == std::end(rows) ? nullptr : row;
}

// --- materials ---

struct MaterialRow {
  Int32 type;
  Factory::Source source;
  ConvertMaterial* convert;
  RenderMaterial* render;
};
constexpr MaterialRow MATERIALS[] = {
    {NodeType::StandardMaterial, Factory::Host, convertCinemaMaterial, renderCinemaMaterial},
    {NodeType::HairMaterial, Factory::Host, convertCinemaHair, renderCinemaHair},
    {NodeType::TarvAdvancedMaterial, Factory::Tarv, convertTarvAdvanced, renderTarvAdvanced},
    {NodeType::TarvTwoSidedMaterial, Factory::Tarv, convertTarvTwoSided, renderTarvTwoSided},
    {NodeType::TarvDisplacementMaterial, Factory::Tarv, convertTarvDisplacement, renderTarvDisplacement},
    {NodeType::TarvStandardMaterial, Factory::Tarv, convertTarvStandard, renderTarvStandard},
};

// An ignored material looks the same to the callers as one of an unknown type.
MaterialRow const* findMaterial(BaseMaterial const& material) {
  MaterialRow const* const row = findRow(MATERIALS, material.GetType());
  return row && !isIgnored(material) ? row : nullptr;
}

// --- lights with a light tag of Tarv's, by the kind that it makes them ---

using LightKind = LightTag::LightKind;

struct TarvLightRow {
  LightKind type;
  ConvertByTag* convert;
  // Callers have to check this before the call, as createImplicitTask() does.
  RenderTarvLight* render;  // null: the tag says nothing
};
constexpr TarvLightRow TARV_LIGHTS[] = {
    {LightKind::Omni, convertTarvPointLight, renderTarvPointLight},
    {LightKind::Spot, convertTarvPointLight, renderTarvPointLight},
    {LightKind::Infinity, convertTarvInfinityLight, renderTarvInfinityLight},
    {LightKind::Area, convertTarvAreaLight, renderTarvAreaLight},
    {LightKind::Parallel, convertTarvParallelLight, renderTarvParallelLight},
    {LightKind::Ambient, convertTarvAmbientLight, nullptr},
};

// Loads just the kind and not the whole tag, as the lookup needs no more. Null stands for a tag of
// another type as well as for a kind without a row.
TarvLightRow const* findTarvLight(BaseTag& tag) {
  if (tag.GetType() != LightTag::TYPE) return nullptr;
  LightTag light(tag);
  light.kind.load(tag);
  return findRow(TARV_LIGHTS, light.kind.kind);
}

// Lets the table of tags have a single row for light tags, whatever their kind. A kind without a
// row gives an empty task, and createTask() then goes on to the next tag.
TaskPtr convertTarvLight(Document& document, BaseObject& light, BaseTag& tag) {
  TarvLightRow const* const row = findTarvLight(tag);
  return row ? row->convert(document, light, tag) : TaskPtr();
}

// --- objects, by their tags ---

struct TagRow {
  Int32 type;
  Factory::Source source;
  ConvertByTag* convert;
};
constexpr TagRow TAGS[] = {
    {NodeType::SunTag, Factory::Host, convertCinemaSun},
    {NodeType::TarvLightTag, Factory::Tarv, convertTarvLight},
    {NodeType::TarvCameraTag, Factory::Tarv, convertTarvCamera},
    {NodeType::TarvCompositingTag, Factory::Tarv, convertTarvCompositing},
};

}

Factory::Source Factory::convertType(BaseMaterial const& material) {
  MaterialRow const* const row = findMaterial(material);
  return row ? row->source : None;
}

// The first tag that converts decides. A camera that has this renderer's tag before any of those is its own already.
Factory::Source Factory::convertType(BaseObject const& object) {
  bool const isCamera = object.GetType() == Ocamera;
  if (isIgnored(object) || (!isCamera && object.GetType() != Olight)) return None;
  for (BaseTag const* tag = object.GetFirstTag(); tag; tag = tag->GetNext()) {
    if (TagRow const* const row = findRow(TAGS, tag->GetType()); row && !isIgnored(*tag)) return row->source;
    // This check comes after the one above, so the order of the tags decides: a foreign tag in
    // front of the renderer's still makes the camera one to convert.
    if (isCamera && tag->GetType() == Kestal::Nubrix::TagType::Camera) return None;
  }
  return Host;
}

TaskPtr Factory::createTask(Document& document, BaseMaterial& material) {
  MaterialRow const* const row = findMaterial(material);
  return row ? row->convert(document, material) : TaskPtr();
}

// A tag whose maker returns an empty task does not end the search. If no tag gives a task, a
// camera without the renderer's tag gets the plain conversion, and any other object gets none.
TaskPtr Factory::createTask(Document& document, BaseObject& object) {
  for (BaseTag* tag = object.GetFirstTag(); tag; tag = tag->GetNext())
    if (TagRow const* const row = findRow(TAGS, tag->GetType()))
      if (TaskPtr task = row->convert(document, object, *tag)) return task;
  bool const isPlainCamera = object.GetType() == Ocamera && !object.GetTag(Kestal::Nubrix::TagType::Camera);
  return isPlainCamera ? convertCinemaCamera(document, object) : TaskPtr();
}

ImplicitTaskPtr Factory::createImplicitTask(BaseMaterial& material, MaterialPool* pool, BaseThread* thread) {
  MaterialRow const* const row = findMaterial(material);
  return row ? row->render(material, pool, thread) : ImplicitTaskPtr();
}

ImplicitTaskPtr Factory::createImplicitTask(ManualRayLight const& light, MaterialPool* pool, RenderFrameData& frame) {
  // The light must have a list entry with a link to its object: both are used unchecked.
  BaseObject& object = *light.getLight()->link;
  if (isIgnored(object) || object.GetType() != Olight) return {};
  // Without the video post's data, the task gets a null thread.
  BaseThread* const thread = frame.videoPostStruct ? frame.videoPostStruct->thread : nullptr;
  for (BaseTag* tag = object.GetFirstTag(); tag; tag = tag->GetNext())
    if (TarvLightRow const* const row = findTarvLight(*tag); row && row->render)
      return row->render(light, *tag, pool, thread);
  bool const isArea = light.getLight()->type == Kestal::Nubrix::HostLightParameter::Area;
  // Other kinds of light get no task here when no tag has supplied one.
  return isArea ? renderCinemaAreaLight(light, pool, thread) : ImplicitTaskPtr();
}

bool allowNewImplicit(BaseDocument* document) {
  BaseVideoPost* const settings = RenderVP::find(document);
  // Where the settings lack the parameter, conversion counts as on. Without the renderer's
  // settings in the document, it is off.
  return settings && settings->GetDataInstance()->GetBool(Kestal::Nubrix::RenderParameters::ConvertForeignNodes, true);
}

}
