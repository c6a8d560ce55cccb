/*
 * Decides what surrounds the scene, keeps the sky's links in order while the document changes, and
 * builds the map that a render shows. The panel, the sun search and buildMap all go by
 * getEnvironmentType, where a texture tag outranks the stored choice. Some work is put off through
 * members: Read sets a flag that Message acts on once the document is there, and
 * textureTagInserted leaves a tag for the next execution or change. Edits of the shader link and
 * of the atmosphere are followed up in SetDParameter and Message.
 */
#include "lights/NubrixSkyObject.h"

#include "cinema/BaseDocument.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseShader.h"
#include "cinema/NodeMessages.h"
#include "cinema/NodeTypes.h"
#include "conversion/scene/Environment.h"
#include "gui/ExtendedDescription.h"
#include "kestal/Str.h"
#include "lights/NubrixSkyUi.h"
#include "lights/SkyParameters.h"
#include "materials/utils/C4DColorMixedMapSlot.h"
#include "renderer/MaterialPool.h"
#include "utils/ColorSpace.h"
#include "utils/Converter.h"
#include "utils/Defaults.h"
#include "utils/NodeUtils.h"
#include "utils/PanelEntries.h"
#include "utils/TextureTagParameters.h"

namespace Kestal::Nubrix {

using namespace SkyObjectParameter;

namespace {

constexpr Int32 DISK_LEVEL = 1, GENERATOR = 0x8404, PRIORITY = 3000;  // generator in its own colour, with execution

constexpr Default DEFAULTS[] = {
    {EnvironmentType, 1}, {Intensity, 1.0},        {Color, ::Vector(0.72, 0.82, 1)}, {LengthX, 1.0},
    {LengthY, 1.0},       {VisibleDirectly, true}, {VisibleInReflections, true},     {VisibleThroughRefractions, true},
    {Lights, true}};

}

// --- Life in the document

Bool NubrixSkyObject::registerPlugin() {
  return NubrixNodePlugin::registerPlugin("onubrixsky", DISK_LEVEL, GENERATOR, "sky.png");
}

Bool NubrixSkyObject::Init(GeListNode* node) {
  // The list is a branch of this node, as GetBranchInfo reports it, and needs the node as its
  // parent.
  mMaterials.SetParent(node);
  auto* const object = static_cast<BaseObject*>(node);
  ContainerWrapper const container(object);
  if (!container) return false;
  setDefaults(*container, DEFAULTS);
  NubrixSkyUi::writeSkyParams({}, object, CinemaColorProfile::AsStored, SkyParameter::Multiplier);
  return true;
}

// Skies of former documents had the sun that was linked, else the first.
Bool NubrixSkyObject::Read(GeListNode* node, HyperFile* file, Int32 level) {
  Bool const wasRead = ObjectData::Read(node, file, level);
  // Files written at the present DISK_LEVEL of 1 hold their own link mode and stop here; only
  // level 0 goes on.
  if (level > 0) return wasRead;
  ContainerWrapper const container(static_cast<BaseObject*>(node));
  if (!container) return false;
  // In automatic mode, Execute would replace the old document's sun by its own choice.
  container->SetInt32(SkyParameter::SunLinkMode, SkyParameter::Manual);
  // The sun may be any object of the document, so the search waits for the Loaded or Merged
  // message.
  mNeedsSunLink = true;
  return wasRead;
}

Bool NubrixSkyObject::CopyTo(NodeData* dest, GeListNode* source, GeListNode* destNode, COPYFLAGS flags,
                             AliasTrans* trans) {
  if (!dest) return false;
  auto* const copy = static_cast<NubrixSkyObject*>(dest);
  // The link and the count tell which shader the hidden material was last made from. Clearing them
  // makes the copy start afresh instead of relying on the source's state.
  copy->mCustomShader.SetLink(nullptr);
  copy->mCustomShaderDirty = -1;
  return mMaterials.CopyTo(&copy->mMaterials, flags, trans) && ObjectData::CopyTo(dest, source, destNode, flags, trans);
}

Int32 NubrixSkyObject::GetBranchInfo(GeListNode* node, BranchEntry info[], Int32 max, Int32 flags) {
  constexpr Int32 NOT_IN_TIMELINE = 16, ONLY_FILLED = 2;
  // Static, because the entry keeps the address of the name after this call has returned.
  static ::String const NAME = "Materials";
  Int32 count = ObjectData::GetBranchInfo(node, info, max, flags);
  // The base class has filled the first entries, so this one goes behind them, if there is room.
  // An empty list is reported too, unless the caller asks for filled ones only.
  if (count < max && (!(flags & ONLY_FILLED) || mMaterials.GetFirst()))
    info[count++] = {&mMaterials, &NAME, NodeType::Material, NOT_IN_TIMELINE};
  return count;
}

Bool NubrixSkyObject::Message(GeListNode* node, Int32 type, void* data) {
  switch (type) {
    case NodeMessage::DocumentInfo: {
      Int32 const event = data ? static_cast<DocumentInfoData*>(data)->type : 0;
      bool const isRead = event == DocumentEvent::Loaded || event == DocumentEvent::Merged;
      // The flag is set by Read alone, so skies of newer documents keep the link they were saved
      // with.
      if (isRead && mNeedsSunLink) linkSunOfOldDocument();
      // Undo may bring back a linked shader.
      if (isRead || event == DocumentEvent::Undone || event == DocumentEvent::Redone)
        updateCustomShader(getCustomShader(), false);
      break;
    }
    case NodeMessage::CheckUpdate: {
      // The edit may take the atmosphere from another sky, and undoing it has to give it back.
      auto const* const check = static_cast<DescriptionCheck*>(data);
      // This has to happen before the value is set: the undo step must record the other skies
      // while they still have their atmosphere. PostSet below then takes it from them.
      if (check && check->doc && check->id.GetDepth() && check->id[0].id == SkyParameter::Atmosphere)
        forEachOtherAtmosphere([&](BaseObject& other) { check->doc->AddUndo(UNDOTYPE::CHANGE_SMALL, &other); });
      break;
    }
    case NodeMessage::PostSet: {
      auto const* const set = static_cast<DescriptionPostSet*>(data);
      if (set && set->id && (*set->id)[0].id == SkyParameter::Atmosphere) takeAtmosphere();
      break;
    }
    case NodeMessage::Changed:
      correctTextureTagMapping();
      updateCustomShader(getCustomShader(), false);
      break;
  }
  return ObjectData::Message(node, type, data);
}

// Only one sky of a document has an atmosphere.
void NubrixSkyObject::takeAtmosphere() {
  ConstContainerWrapper const container = getContainer();
  // Switching the atmosphere off leaves the other skies as they are.
  if (!container || !container->GetBool(SkyParameter::Atmosphere)) return;
  forEachOtherAtmosphere([](BaseObject& other) {
    // The value goes straight into the container, so the other sky has to be told of the change by
    // a message.
    other.GetDataInstance()->SetBool(SkyParameter::Atmosphere, false);
    other.Message(NodeMessage::Changed);
  });
}

void NubrixSkyObject::forEachOtherAtmosphere(Function<void(BaseObject&)> const& visit) const {
  BaseObject* const sky = getObject();
  BaseDocument* const document = sky ? sky->GetDocument() : nullptr;
  if (!document) return;
  for (Detail::C4DNodeIterator<BaseObject> walk(document->GetFirstObject()); walk; ++walk) {
    BaseObject& other = **walk;
    // The type is tested first, since the same parameter id may mean something else in another
    // kind of object.
    if (&other != sky && other.GetType() == PLUGIN_ID && other.GetDataInstance()->GetBool(SkyParameter::Atmosphere))
      visit(other);
  }
}

// --- Its sun

void NubrixSkyObject::linkSunOfOldDocument() {
  // Cleared before the tests below, so the search is made once, even if this sky turns out not to
  // need a sun.
  mNeedsSunLink = false;
  ContainerWrapper const container(getObject());
  if (!container || getEnvironmentType() != EnvironmentType::PhysicalSky) return;
  if (BaseObject* const sun = NubrixSkyUi::getSunForNode(getObject(), {}))
    container->SetLink(SkyParameter::SunLink, sun);
}

// A sun below the sky comes before one beside it, and that before all others. Among equals the name decides.
void NubrixSkyObject::linkBestSun() {
  BaseObject* const sky = getObject();
  BaseDocument* const document = sky ? sky->GetDocument() : nullptr;
  if (!document) return;
  Stack<BaseObject*> suns;
  Conversion::Environment::collectAllSuns(*document, &suns, &mSunCandidates);
  String const name = Converter::convertString(sky->GetName());
  BaseObject* best = nullptr;
  std::pair<int, int> bestRank;
  for (BaseObject* const sun : suns) {
    BaseObject const* const parent = sun->GetUp();
    // The test for a parent matters when both stand at the top level: their parents are both null,
    // and the sun then counts as 2, not as one beside the sky.
    int const place = parent == sky ? 0 : parent && parent == sky->GetUp() ? 1 : 2;
    // Pairs compare the place first and the distance second. For a sky named Sky, a sun named Sun
    // beside it has (1, 2) and beats a namesake elsewhere with (2, 0), but loses to any sun below
    // the sky.
    std::pair const rank(place, Str::levenshteinDistance(Converter::convertString(sun->GetName()), name));
    // On a tie the sun that was collected first stays.
    if (best && bestRank <= rank) continue;
    best = sun;
    bestRank = rank;
  }
  BaseContainer& container = *sky->GetDataInstance();
  // Execute comes here each time in automatic mode, so the container is written only when the
  // choice changes. If there is no sun at all, the former link stays.
  if (best && container.GetObjectLink(SkyParameter::SunLink, document) != best)
    container.SetLink(SkyParameter::SunLink, best);
}

BaseObject* NubrixSkyObject::getAttachedSun(Optional<BaseObject*> const& fallback) const {
  if (getEnvironmentType() != EnvironmentType::PhysicalSky) return nullptr;
  return NubrixSkyUi::getSunForNode(getObject(), fallback);
}

// --- Its material

void NubrixSkyObject::textureTagInserted(BaseTag& tag) {
  BaseObject* const object = tag.GetObject();
  // Only a link is noted here. The tag may be deleted or moved before its projection is looked at,
  // and correctTextureTagMapping checks for both.
  if (object && object->GetType() == PLUGIN_ID) object->GetNodeData<NubrixSkyObject>()->mPendingTag.SetLink(&tag);
}

void NubrixSkyObject::correctTextureTagMapping() {
  auto* const tag = static_cast<BaseTag*>(mPendingTag.GetLink(nullptr, NodeType::TextureTag));
  // Forgotten at once, so a tag is corrected a single time and UVW stays if the user selects it
  // later.
  mPendingTag.SetLink(nullptr);
  if (!tag || tag->GetObject() != getObject()) return;
  BaseContainer& container = *tag->GetDataInstance();
  // Any other projection was not the host's default for a dropped material and is kept.
  if (container.GetInt32(TextureParameter::Projection) == TextureProjection::Uvw)
    container.SetInt32(TextureParameter::Projection, TextureProjection::Spherical);
}

TextureTag* NubrixSkyObject::getAttachedMaterial() const {
  TextureTag* last = nullptr;
  // The loop runs to the end on purpose: of several texture tags, the last one counts.
  for (BaseTag* tag = getObject() ? getObject()->GetFirstTag() : nullptr; tag; tag = tag->GetNext())
    if (tag->IsInstanceOf(NodeType::TextureTag)) last = static_cast<TextureTag*>(tag);
  return last;
}

BaseShader* NubrixSkyObject::getCustomShader() const {
  ConstContainerWrapper const container = getContainer();
  if (!container) return nullptr;
  return static_cast<BaseShader*>(container->GetLink(Shader, getObject()->GetDocument(), NodeType::Shader));
}

// --- Parameters

Bool NubrixSkyObject::GetDDescription(GeListNode* node, Description* description, DESCFLAGS_DESC& flags) {
  ConstContainerWrapper const container = getContainer();
  // The description has to be loaded first, since everything below adds to its entries or hides
  // them.
  if (!description || !container || !description->LoadDescription(PLUGIN_ID)) return false;
  NubrixSkyUi::fillSkyDescription(*description, PLUGIN_ID, SkyGroup, true);

  // A material on the sky is a type that the user cannot choose.
  auto const type = getEnvironmentType();
  PanelEntries const entries(*description);
  BaseContainer* const choices = entries.getChoices(SkyObjectParameter::EnvironmentType);
  // While a material is in force the entry stays, so that the panel can name the value that
  // GetDParameter gives.
  if (choices && type != EnvironmentType::Material) choices->Remove(int(EnvironmentType::Material));

  constexpr Int32 GROUPS[] = {ColorGroup, SkyGroup, ShaderGroup, MaterialGroup};
  // The place of a group in the array is the number of its EnvironmentType, so both have to keep
  // the same order. For type 2 just ShaderGroup is shown.
  for (int i = 0; i < 4; ++i) entries.show(GROUPS[i], i == int(type));
  if (type == EnvironmentType::PhysicalSky)
    NubrixSkyUi::handleDescriptionVisibility(*description, container, PLUGIN_ID);
  handleExtendedDescription(description);
  flags |= DESCFLAGS_DESC::Loaded;
  return ObjectData::GetDDescription(node, description, flags);
}

Bool NubrixSkyObject::GetDParameter(GeListNode* node, DescID const& id, GeData& value, DESCFLAGS_GET& flags) {
  if (id[0].id == SkyObjectParameter::EnvironmentType) {
    // The panel gets the type in force, not the stored one. With a texture tag it is Material,
    // while the container keeps the user's choice for the time when the tag is gone.
    value = Int32(getEnvironmentType());
    flags |= DESCFLAGS_GET::Got;
  }
  return ObjectData::GetDParameter(node, id, value, flags);
}

Bool NubrixSkyObject::SetDParameter(GeListNode* node, DescID const& id, GeData const& value, DESCFLAGS_SET& flags) {
  if (id[0].id == Shader && node) {
    BaseList2D* linked = value.GetLink(node->GetDocument(), NodeType::Shader);
    // A link may fail to resolve in the node's document and still hold a shader, so it is tried
    // again without one.
    if (!linked) linked = value.GetLink(nullptr, NodeType::Shader);
    // A shader that is in no document yet is not foreign and is used; one in another document
    // counts as none.
    bool const isForeign = linked && linked->GetDocument() && linked->GetDocument() != node->GetDocument();
    // The shader is passed on from the new value, because getCustomShader would still read the old
    // link: the base class is called only afterwards.
    updateCustomShader(isForeign ? nullptr : static_cast<BaseShader*>(linked), true);
  }
  return ObjectData::SetDParameter(node, id, value, flags);
}

bool NubrixSkyObject::isEnabled(Int32 id, BaseContainer const& c) const {
  switch (id) {
    case SkyObjectParameter::EnvironmentType:
    case Intensity:
      // An attached material decides the look, so neither the type nor the intensity would have an
      // effect.
      return !getAttachedMaterial();
    case SkyParameter::AtmosphereScale:
      return c.GetBool(SkyParameter::Atmosphere);
    case SkyParameter::SunLink:
      // In automatic mode linkBestSun would overwrite a sun that was linked by hand.
      return c.GetInt32(SkyParameter::SunLinkMode) == SkyParameter::Manual;
  }
  return true;
}

Bool NubrixSkyObject::AddToExecution(BaseObject* object, PriorityList* list) {
  if (list) list->Add(object, PRIORITY, {});
  return true;
}

EXECUTIONRESULT NubrixSkyObject::Execute(BaseObject*, BaseDocument*, BaseThread*, Int32 priority, EXECUTIONFLAGS) {
  ConstContainerWrapper const container = getContainer();
  // AddToExecution asks for this one priority, and calls at another are left alone.
  if (priority != PRIORITY || !container) return EXECUTIONRESULT::Ok;
  correctTextureTagMapping();
  if (container->GetInt32(SkyParameter::SunLinkMode) == SkyParameter::Automatic) linkBestSun();
  return EXECUTIONRESULT::Ok;
}

// --- What renders see

NubrixSkyObject::EnvironmentType NubrixSkyObject::getEnvironmentType() const {
  ConstContainerWrapper const container = getContainer();
  if (!container) return EnvironmentType::Color;
  if (getAttachedMaterial()) return EnvironmentType::Material;
  auto const type = NubrixSkyObject::EnvironmentType(container->GetInt32(SkyObjectParameter::EnvironmentType));
  bool const isChosen = type == EnvironmentType::PhysicalSky || type == EnvironmentType::Shader;
  // Without a tag, a stored Material (3) or an unknown number falls back to the colour, so
  // Material is returned only when there is a tag to take it from.
  return isChosen ? type : EnvironmentType::Color;
}

MaterialRayVisibility NubrixSkyObject::getVisibility() const {
  ConstContainerWrapper const c = getContainer();
  if (!c) return {};
  // The fallbacks are the same as in DEFAULTS, so a container that lacks an entry behaves like
  // that of a new sky.
  MaterialRayVisibility const own(c->GetBool(Lights, true), c->GetBool(VisibleInReflections, true),
                                  c->GetBool(VisibleThroughRefractions, true), c->GetBool(VisibleDirectly, true));
  // The sky's own switches can only narrow what the object's visibility allows, and the reverse.
  return own & MaterialRayVisibility(*getObject(), CastShadowsHandling::Ignore);
}

bool NubrixSkyObject::hasAtmosphericShader() const {
  ConstContainerWrapper const container = getContainer();
  // The stored switch alone is not enough: it may still be on while another type or another sky
  // model is in force.
  return container && getEnvironmentType() == EnvironmentType::PhysicalSky &&
         container->GetInt32(SkyParameter::SkyModel) == int(SkyMap::Model::prg) &&
         container->GetBool(SkyParameter::Atmosphere);
}

NubrixSkyObject::BuiltMap NubrixSkyObject::buildMap(MaterialPool& pool, BaseThread* thread, GeListHead* materials,
                                                    Optional<BaseObject*> const& mainSun) const {
  ConstContainerWrapper const container = getContainer();
  if (!container) return {};
  float const intensity = float(container->GetFloat(Intensity));
  switch (getEnvironmentType()) {
    case EnvironmentType::Color: {
      bool const isDisplay = hasDisplayColors(pool.getColorProfile(), pool.isLinearWorkflow());
      // The intensity comes after the change of colour space. Scaling a display colour before it
      // would give another brightness, since that change is not linear.
      return {Converter::toRgb(changeColorSpace(container->GetVector(Color), isDisplay, false)) * intensity};
    }
    case EnvironmentType::PhysicalSky: {
      auto const map = makeEntity<SkyMap>();
      map->data = NubrixSkyUi::readSkyParams(getObject(), Intensity, CinemaColorProfile::AsStored);
      // The sun's values go into the same data, so this has to follow the line above, which
      // assigns all of it.
      NubrixSkyUi::fillSunParamsForNode(getObject(), mainSun, map->data);
      return {ColorOrMap(map)};
    }
    case EnvironmentType::Shader: {
      // A copy in a material of its own, which gets the sky's mapping.
      auto const* const shader =
          static_cast<BaseShader*>(container->GetLink(Shader, pool.getDocument(), NodeType::Shader));
      // Without a shader no material is allocated, and both failures end in the same empty result.
      BaseMaterial* material = shader ? BaseMaterial::Alloc(NodeType::StandardMaterial) : nullptr;
      if (!material) return {};
      BaseShader* const copy = shader->GetClone(COPYFLAGS::NoAnimation | COPYFLAGS::NoPreview);
      if (!copy) {
        // The material is in no list yet, so it has to be freed here. Once it is inserted below,
        // the caller's list owns it, and the material owns the copy.
        BaseMaterial::Free(material);
        return {};
      }
      material->InsertShader(copy);
      materials->InsertLast(material);
      C4DColorMixedMapSlot shown;
      // The copy is asked for only now, when it has its place in a material and that material is
      // in the list.
      shown.mMap = pool.getShader(copy, thread, ShaderFlag::InitializeShader, {});
      shown.mMultiplier = intensity;
      // The material goes back with the map so that the caller can tell which one the map belongs
      // to; it must not outlive the list.
      return {shown.toColorOrMap(C4DColorMixedMapSlot::ConversionFlag::Simplify), material};
    }
    case EnvironmentType::Material:
      // There is no map to build: the caller gets the material's tag from getAttachedMaterial, and
      // the result here is empty.
      break;
  }
  return {};
}

}
