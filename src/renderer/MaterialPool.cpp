#include "renderer/MaterialPool.h"

#include "cinema/BaseDocument.h"
#include "cinema/BaseObject.h"
#include "cinema/BaseTag.h"
#include "cinema/NodeTypes.h"
#include "cinema/RenderData.h"
#include "cinema/ShaderSampling.h"
#include "conversion/scene/Conversion.h"
#include "plugin/MaterialPlugin.h"
#include "renderer/Hair.h"
#include "renderer/RenderFrameData.h"
#include "renderer/RenderParameters.h"
#include "renderer/RenderVP.h"
#include "utils/DocumentSettings.h"
#include "utils/DocumentUtils.h"

namespace Kestal::Nubrix {

namespace {

template<class Action> void forEachTextureMaterial(BaseObject& object, Action action) {
  for (BaseTag* tag = object.GetFirstTag(); tag; tag = tag->GetNext())
    if (tag->IsInstanceOf(NodeType::TextureTag))
      if (BaseMaterial* material = static_cast<TextureTag*>(tag)->GetMaterial(false)) action(material);
}

}

MaterialPool::MaterialPool() : mManualShaderList(GeListHead::Alloc()) {}

MaterialPool::MaterialPool(RenderSession& session) : MaterialPool() { mSession = &session; }

MaterialPool::~MaterialPool() {
  finalize();
  GeListHead::Free(mManualShaderList);
}

void MaterialPool::initialize(BaseDocument* document, Flags<Flag> flags) {
  finalize();
  initializeSpecialSlots();

  // The material of what has none, in the document's colour for new objects, and its mapping for host shaders.
  constexpr int MATERIAL_COLOUR = 2100;
  mDefaultMaterial = BaseMaterial::Alloc(NodeType::StandardMaterial);
  if (!mDefaultMaterial) throw OutOfMemoryException();
  GeData colour;
  if (document && document->GetParameter(DescID(DocumentSettings::ObjectColour), colour))
    mDefaultMaterial->SetParameter(DescID(MATERIAL_COLOUR), colour);
  constexpr int PROJECTION = 0, UVW = 6, SPHERICAL = 0, FLAT = 2;
  constexpr int PROJECTIONS[] = {UVW, SPHERICAL, FLAT};
  VolumeData* volumeData = VolumeData::Alloc();
  for (int i = 0; i < 3; ++i) {
    BaseContainer mapping;
    mapping.SetInt32(PROJECTION, PROJECTIONS[i]);
    mDefaultTexData[i] = VirtualTexData(*volumeData, nullptr, mDefaultMaterial, mapping, {0, 1, 2, 3, 4}, nullptr);
  }
  VolumeData::Free(volumeData);

  bool const isRendered = !flags.has(Flag::NoHostShading);
  mAllowImplicit = isRendered && Conversion::allowNewImplicit(document);
  mUnsupportedAsDefault = false;
  mGroupDisplacementMode = 0;
  if (BaseVideoPost* const post = isRendered ? RenderVP::find(document) : nullptr) {
    BaseContainer const& c = *post->GetDataInstance();
    mUnsupportedAsDefault = c.GetBool(RenderParameters::UnsupportedAsDefault);
    mGroupDisplacementMode = c.GetInt32(RenderParameters::GroupDisplacementMode);
  }
  mDocument = document;
  mFlags = flags;
  mManualShaderList->SetParent(document);
  updateDocumentValues(document);
}

void MaterialPool::finalize() {
  reset();
  if (mExitOpacityMap) mExitOpacityMap->detachFromRenderContext(this);
  mExitOpacityMap.reset();
  for (VirtualTexData& texData : mDefaultTexData) texData = VirtualTexData();
  BaseMaterial::Free(mDefaultMaterial);
  mDocument = nullptr;
  mManualShaderList->SetParent(nullptr);
}

void MaterialPool::reset() {
  // Core materials elsewhere may keep maps of this frame alive: these must not reach into the pool any more.
  for (auto& [shader, slot] : mShaderSlots) detachSlotShaderFromContext(slot);
  detachAuxiliaryMaps();

  clearMaterialGroupCache();
  mMaterialSlots.clear();
  mHasDisplacements = false;
  mShaderSlots.clear();
  mC4DHandledMaterials.clear();
  mUsedNubrixMaterials.clear();
  mOverride.material = nullptr;
  mOverride.nodes.nodes.clear();
  mPreviousOverride.reset();
  mManualShaders.clear();
  mManualShaderList->FlushAll();
}

void MaterialPool::updateDocumentValues(BaseDocument* document) {
  InitRenderStruct const initialisation(document);
  mColorProfile = initialisation.colourProfile;
  mLinearWorkflow = initialisation.linearWorkflow;
  mSceneScale = getDocumentToMmUnitScale(document);
}

// --- materials in use ---

MaterialPool::AssignedMaterials MaterialPool::getAssignedMaterials(VolumeData&, RayObject const& ray) {
  AssignedMaterials materials;
  bool hasHairMaterial = false;
  for (int i = 0; i < ray.textureCount; ++i) {
    TexData const* texData = VolumeData::GetTexData(&ray, i);
    if (!texData || !texData->material) continue;
    hasHairMaterial |= texData->tag && texData->material->IsInstanceOf(NodeType::HairMaterial);
    materials.push_back(texData->material);
  }
  if (BaseObject* hair = hasHairMaterial ? Hair::getHair(ray) : nullptr)
    forEachTextureMaterial(*hair, [&](BaseMaterial* material) {
      if (std::find(materials.begin(), materials.end(), material) == materials.end()) materials.push_back(material);
    });
  return materials;
}

void MaterialPool::sortMaterial(BaseMaterial* material) {
  if (!BaseNubrixMaterial::isNubrixMaterial(material))
    mC4DHandledMaterials.insert(material);
  else if (mFlags.has(Flag::Interactive))
    mUsedNubrixMaterials.insert(material);
}

void MaterialPool::collectRayObjectMaterials(VolumeData& vd, RayObject const* ray) {
  if (!ray) return;
  for (BaseMaterial* material : getAssignedMaterials(vd, *ray)) sortMaterial(material);
}

void MaterialPool::determineC4DHandledMaterials(VideoPostStruct const* call) {
  mC4DHandledMaterials.clear();
  mUsedNubrixMaterials.clear();
  if (!call || !call->vd) return;
  VolumeData& vd = *call->vd;

  constexpr int FOREGROUND = 4, BACKGROUND = 5;
  for (int i = 0; i < vd.GetSkyCount(); ++i) collectRayObjectMaterials(vd, vd.GetSky(i));
  int const count = VolumeData::GetObjectCount(&vd);
  for (int i = 0; i < count; ++i) collectRayObjectMaterials(vd, VolumeData::GetObject(&vd, i));
  collectRayObjectMaterials(vd, vd.GetSpecialObject(FOREGROUND));
  collectRayObjectMaterials(vd, vd.GetSpecialObject(BACKGROUND));

  for (int i = 0; i < vd.GetLightCount(); ++i)
    if (RayLight const* light = vd.GetLight(i); light && light->link)
      forEachTextureMaterial(*light->link, [&](BaseMaterial* material) { sortMaterial(material); });
}

// --- slots of a frame ---

void MaterialPool::prepareObjectMaterials(RenderFrameData& frameData) {
  notifyMaterialChanges(frameData);

  VideoPostStruct const* call = frameData.videoPostStruct;
  BaseThread* const thread = call ? call->thread : nullptr;
  if (mOverride.material) getOrCreateMaterialSlot(mOverride.material, thread);
  if (!call || !call->vd) return;
  for (auto const& [handle, object] : frameData.getObjects())
    if (RayObject const* ray = object.getRayObject())
      for (BaseMaterial* material : getAssignedMaterials(*call->vd, *ray)) getOrCreateMaterialSlot(material, thread);
}

void MaterialPool::notifyMaterialChanges(RenderFrameData& frameData) {
  // Materials that changed, or contain one that did.
  bool isOverrideChanged = false;
  for (auto& [material, slot] : mMaterialSlots) slot.visited = false;
  for (auto& [material, slot] : mMaterialSlots) {
    propagateMaterialDirtyFlag(slot);
    if (!slot.dirty) continue;
    frameData.materialChanged(material);
    isOverrideChanged |= material == mOverride.material && mFlags.has(Flag::Interactive);
  }

  // Objects that the override reaches now or reached before.
  if (!mPreviousOverride && !isOverrideChanged) return;
  if (!mPreviousOverride) mPreviousOverride = mOverride;
  OverrideState const previous = *mPreviousOverride;
  mPreviousOverride.reset();
  auto getSwitches = [](OverrideState const& state) {
    return std::tuple(state.material, state.keepDisplacement, state.keepLightMaterials, state.keepGlassMaterials,
                      state.keepForeignMaterials);
  };
  isOverrideChanged |= getSwitches(previous) != getSwitches(mOverride);
  for (auto const& [handle, object] : frameData.getObjects()) {
    RayObject const* ray = object.getRayObject();
    if (!ray) continue;
    bool const isOverridden = mOverride.material && mOverride.nodes.accepts(ray->link);
    bool const wasOverridden = previous.material && previous.nodes.accepts(ray->link);
    if (isOverrideChanged ? isOverridden || wasOverridden : isOverridden != wasOverridden)
      frameData.objectMaterialsChanged(object);
  }
}

void MaterialPool::propagateMaterialDirtyFlag(MaterialSlot& slot) {
  if (slot.dirty || slot.visited) return;
  slot.visited = true;
  for (BaseMaterial* material : slot.data.getSubmaterials()) {
    MaterialSlot* const inner = getMaterialSlot(material);
    if (!inner) continue;
    propagateMaterialDirtyFlag(*inner);
    if (!inner->dirty) continue;
    slot.dirty = true;
    return;
  }
}

}
