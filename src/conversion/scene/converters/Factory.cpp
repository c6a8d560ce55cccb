#include "cinema/BaseDocument.h"
#include "cinema/NodeTypes.h"
#include "cinema/Render.h"
#include "cinema/RenderData.h"
#include "conversion/scene/converters/Converters.h"
#include "lights/LightParameters.h"
#include "plugin/PluginIds.h"
#include "renderer/RenderFrameData.h"
#include "renderer/RenderParameters.h"

namespace Conversion {

using Kestal::Nubrix::ManualRayLight;
using Kestal::Nubrix::MaterialPool;
using Kestal::Nubrix::RenderFrameData;

namespace {

// --- what converts what; nothing does where a row names no maker ---

struct MaterialRow {
  Int32 type;
  Factory::Source source;
  TaskPtr (*convert)(Document&, BaseMaterial&) = nullptr;
  ImplicitTaskPtr (*render)(BaseMaterial&, MaterialPool*, BaseThread*) = nullptr;
};
constexpr MaterialRow MATERIALS[] = {
    {NodeType::StandardMaterial, Factory::Host, convertCinemaMaterial, renderCinemaMaterial},
    {NodeType::HairMaterial, Factory::Host, convertCinemaHair, renderCinemaHair},
    {NodeType::TarvAdvancedMaterial, Factory::Tarv, convertTarvAdvanced, renderTarvAdvanced},
    {NodeType::TarvTwoSidedMaterial, Factory::Tarv, convertTarvTwoSided, renderTarvTwoSided},
    {NodeType::TarvDisplacementMaterial, Factory::Tarv, convertTarvDisplacement, renderTarvDisplacement},
    {NodeType::TarvStandardMaterial, Factory::Tarv, convertTarvStandard, renderTarvStandard},
};

using ConvertByTag = TaskPtr (*)(Document&, BaseObject&, BaseTag&);
struct TagRow {
  Int32 type;
  Factory::Source source;
  ConvertByTag convert = nullptr;
};
constexpr TagRow TAGS[] = {
    {NodeType::SunTag, Factory::Host, convertCinemaSun},
    {NodeType::TarvCameraTag, Factory::Tarv, convertTarvCamera},
    {NodeType::TarvCompositingTag, Factory::Tarv, convertTarvCompositing},
};

// By the kind of light that a Tarv light tag makes.
struct TarvLightRow {
  ConvertByTag convert = nullptr;
  ImplicitTaskPtr (*render)(ManualRayLight const&, BaseTag&, MaterialPool*, BaseThread*) = nullptr;
};
constexpr TarvLightRow TARV_LIGHTS[] = {
    /* omni */ {convertTarvPlainLight, renderTarvPointLight},
    /* spot */ {convertTarvPlainLight, renderTarvPointLight},
    /* infinity */ {convertTarvInfinityLight, renderTarvInfinityLight},
    /* area */ {convertTarvAreaLight, renderTarvAreaLight},
    /* parallel */ {convertTarvPlainLight, renderTarvParallelLight},
    /* ambient */ {convertTarvAmbientLight},
};

// --- decisions ---

bool isIgnored(BaseList2D const& node) { return node.GetName().ToUtf8().find("ignore.") != std::string::npos; }

MaterialRow const* findRow(BaseMaterial const& material) {
  if (!isIgnored(material))
    for (MaterialRow const& row : MATERIALS)
      if (row.type == material.GetType() && row.convert) return &row;
  return nullptr;
}

TarvLightRow getTarvLight(BaseTag& tag) {
  constexpr Int32 KIND = 1095;
  Int32 const kind = tag.GetType() == NodeType::TarvLightTag ? tag.GetDataInstance()->GetInt32(KIND) : -1;
  return kind >= 0 && kind < Int32(std::size(TARV_LIGHTS)) ? TARV_LIGHTS[kind] : TarvLightRow();
}

Factory::Source getSource(BaseTag const& tag) {
  if (isIgnored(tag)) return Factory::None;
  if (tag.GetType() == NodeType::TarvLightTag) return Factory::Tarv;
  for (TagRow const& row : TAGS)
    if (row.type == tag.GetType()) return row.source;
  return Factory::None;
}

TaskPtr createTagTask(Document& document, BaseObject& object, BaseTag& tag) {
  ConvertByTag convert = getTarvLight(tag).convert;
  for (TagRow const& row : TAGS)
    if (row.type == tag.GetType()) convert = row.convert;
  return convert ? convert(document, object, tag) : TaskPtr();
}

}

Factory::Source Factory::convertType(BaseMaterial const& material) {
  MaterialRow const* const row = findRow(material);
  return row ? row->source : None;
}

// The first tag that converts decides. A camera that has this renderer's tag before any of those is its own already.
Factory::Source Factory::convertType(BaseObject const& object) {
  bool const isCamera = object.GetType() == Ocamera;
  if (isIgnored(object) || (!isCamera && object.GetType() != Olight)) return None;
  for (BaseTag const* tag = object.GetFirstTag(); tag; tag = tag->GetNext()) {
    if (Source const source = getSource(*tag)) return source;
    if (isCamera && tag->GetType() == Kestal::Nubrix::TagType::Camera) return None;
  }
  return Host;
}

TaskPtr Factory::createTask(Document& document, BaseMaterial& material) {
  MaterialRow const* const row = findRow(material);
  return row ? row->convert(document, material) : TaskPtr();
}

TaskPtr Factory::createTask(Document& document, BaseObject& object) {
  for (BaseTag* tag = object.GetFirstTag(); tag; tag = tag->GetNext())
    if (TaskPtr task = createTagTask(document, object, *tag)) return task;
  bool const isPlainCamera = object.GetType() == Ocamera && !object.GetTag(Kestal::Nubrix::TagType::Camera);
  return isPlainCamera ? convertCinemaCamera(document, object) : TaskPtr();
}

ImplicitTaskPtr Factory::createImplicitTask(BaseMaterial& material, MaterialPool* pool, BaseThread* thread) {
  MaterialRow const* const row = findRow(material);
  return row ? row->render(material, pool, thread) : ImplicitTaskPtr();
}

ImplicitTaskPtr Factory::createImplicitTask(ManualRayLight const& light, MaterialPool* pool, RenderFrameData& frame) {
  BaseObject& object = *light.getLight()->link;
  if (isIgnored(object) || object.GetType() != Olight) return {};
  BaseThread* const thread = frame.videoPostStruct ? frame.videoPostStruct->thread : nullptr;
  for (BaseTag* tag = object.GetFirstTag(); tag; tag = tag->GetNext())
    if (auto const render = getTarvLight(*tag).render) return render(light, *tag, pool, thread);
  bool const isArea = light.getLight()->type == Kestal::Nubrix::HostLightParameter::Area;
  return isArea ? renderCinemaAreaLight(light, pool, frame) : ImplicitTaskPtr();
}

bool allowNewImplicit(BaseDocument* document) {
  RenderData* const settings = document ? document->GetActiveRenderData() : nullptr;
  if (!settings) return false;
  for (BaseVideoPost* each = settings->GetFirstVideoPost(); each; each = each->GetNext())
    if (each->IsInstanceOf(Kestal::Nubrix::VideoPostType::Renderer))
      return each->GetDataInstance()->GetBool(Kestal::Nubrix::RenderParameters::ConvertForeignNodes, true);
  return false;
}

}
