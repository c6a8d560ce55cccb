/*
 * Holds what a whole document needs for its materials (default material, scale, colour settings,
 * render options) and passes the rest to the objects in mParts. initialize tears down an earlier
 * state before it binds a document, and a frame then sets the override and calls
 * prepareObjectMaterials, which builds slots on the driving thread. The const lookups after that
 * find slots but build none; getMaterial answers with the default special material where there is
 * no slot. reset drops what a frame gathered, while finalize also lets go of the document and the
 * default material.
 */
#include "renderer/MaterialPool.h"

#include "cinema/BaseDocument.h"
#include "cinema/BaseMaterial.h"
#include "cinema/NodeTypes.h"
#include "cinema/RenderData.h"
#include "cinema/ShaderSampling.h"
#include "conversion/scene/Conversion.h"
#include "renderer/RenderFrameData.h"
#include "renderer/RenderParameters.h"
#include "renderer/RenderSession.h"
#include "renderer/RenderVP.h"
#include "renderer/materials/EnvironmentMaterials.h"
#include "renderer/materials/LightMaterials.h"
#include "renderer/materials/MaterialLayers.h"
#include "renderer/materials/MaterialPoolParts.h"
#include "utils/DocumentSettings.h"
#include "utils/DocumentUtils.h"

namespace Kestal::Nubrix {

// Parts gets the pool while it is under construction. mParts is the last member, so the others
// have their initial values by then, but mParts itself is not set until Parts is complete.
MaterialPool::MaterialPool() : mParts(new Parts(*this)) {}
// The session is set after the parts exist, so their constructors still see a null mSession.
MaterialPool::MaterialPool(RenderSession& session) : MaterialPool() { mSession = &session; }
// finalize works through mParts and has to run here, before the members are destroyed. It also
// frees mDefaultMaterial, a plain pointer that nothing else would release.
MaterialPool::~MaterialPool() { finalize(); }

void MaterialPool::initialize(BaseDocument* document, Flags<Flag> flags) {
  // Makes a second initialize possible: the former default material would leak otherwise, and
  // slots of another document's materials would stay.
  finalize();
  mParts->specialMaterials.build(*this);

  // The material of what has none, in the document's colour for new objects, and its mapping for host shaders.
  constexpr int MATERIAL_COLOUR = 2100;
  mDefaultMaterial = BaseMaterial::Alloc(NodeType::StandardMaterial);
  // mDocument is still null when this throws, and the special materials built above are detached
  // by the next finalize.
  if (!mDefaultMaterial) throw OutOfMemoryException();
  GeData colour;
  // Without a document, or without this value in it, the material keeps the colour it was
  // allocated with.
  if (document && document->GetParameter(DescID(DocumentSettings::ObjectColour), colour))
    mDefaultMaterial->SetParameter(DescID(MATERIAL_COLOUR), colour);
  constexpr int PROJECTION = 0, UVW = 6, SPHERICAL = 0, FLAT = 2;
  constexpr int PROJECTIONS[] = {UVW, SPHERICAL, FLAT};
  VolumeData* volumeData = VolumeData::Alloc();
  // The index is the projection that getDefaultTexData takes: 0 stores UVW (6), 1 spherical (0)
  // and 2 flat (2). Reordering PROJECTIONS changes what its callers get.
  for (int i = 0; i < 3; ++i) {
    BaseContainer mapping;
    mapping.SetInt32(PROJECTION, PROJECTIONS[i]);
    mParts->defaultTexData[i] =
        VirtualTexData(*volumeData, nullptr, mDefaultMaterial, mapping, {0, 1, 2, 3, 4}, nullptr);
  }
  VolumeData::Free(volumeData);

  bool const isRendered = !flags.has(Flag::NoHostShading);
  // Both are reset first because the block below is skipped with NoHostShading or without a video
  // post; the values of an earlier document would stay then.
  mUnsupportedAsDefault = false;
  mGroupDisplacementMode = 0;
  if (BaseVideoPost* const post = isRendered ? RenderVP::find(document) : nullptr) {
    BaseContainer const& c = *post->GetDataInstance();
    mUnsupportedAsDefault = c.GetBool(RenderParameters::UnsupportedAsDefault);
    mGroupDisplacementMode = c.GetInt32(RenderParameters::GroupDisplacementMode);
  }
  mDocument = document;
  mFlags = flags;
  mParts->shaders.setDocument(document);
  updateDocumentValues(document);
}

// The order matters: slots and shaders go while the special and default materials still exist, and
// the default texture data is emptied before the material it was built with is freed. Session,
// flags and settings keep their values.
void MaterialPool::finalize() {
  reset();
  mParts->specialMaterials.detach(*this);
  for (VirtualTexData& texData : mParts->defaultTexData) texData = VirtualTexData();
  BaseMaterial::Free(mDefaultMaterial);
  mDocument = nullptr;
  mParts->shaders.setDocument(nullptr);
}

// Leaves the document, the special materials and the default material in place, so the next frame
// needs no initialize. References to slots must not be kept across this call.
void MaterialPool::reset() {
  clearMaterialGroupCache();
  mParts->slots.clear();
  mParts->shaders.reset();
  mParts->dependencies.clear();
  mParts->usedMaterials.clear();
  mParts->materialOverride.clear();
}

// Reads its argument and not mDocument. The values are copies, so later changes of the document
// show only when this runs again.
void MaterialPool::updateDocumentValues(BaseDocument* document) {
  InitRenderStruct const initialisation(document);
  mColorProfile = initialisation.colourProfile;
  mLinearWorkflow = initialisation.linearWorkflow;
  mSceneScale = getDocumentToMmUnitScale(document);
}

// --- preparing a frame ---

void MaterialPool::setMaterialOverride(BaseMaterial* material, Flags<MaterialOverrideFlag> const& kept,
                                       ExcludedNodes const* nodes) {
  // Interactive comes from mFlags, so initialize has to run before the override is set.
  mParts->materialOverride.set(material, kept, nodes, mFlags.has(Flag::Interactive));
}

void MaterialPool::prepareObjectMaterials(RenderFrameData& frameData) {
  // Objects hear of materials that changed, and of what the override does to them since.
  bool isOverrideEdited = false;
  for (BaseMaterial* material : mParts->slots.takeChanged()) {
    frameData.materialChanged(material);
    // Only remembered here, so that notifyChanges runs once after the loop, however many materials
    // have changed. In a pool that is not interactive this stays false.
    isOverrideEdited |= material == mParts->materialOverride.getMaterial() && mFlags.has(Flag::Interactive);
  }
  mParts->materialOverride.notifyChanges(frameData, isOverrideEdited);

  // Geometry is built in many threads, which only look the slots up.
  VideoPostStruct const* call = frameData.videoPostStruct;
  BaseThread* const thread = call ? call->thread : nullptr;
  // Comes before the return below, so the override has its slot even without render data. No
  // object needs to have it assigned, so the walk over the objects might not meet it.
  if (mParts->materialOverride.getMaterial()) getOrCreateMaterialSlot(mParts->materialOverride.getMaterial(), thread);
  if (!call || !call->vd) return;
  // An object without a ray object adds nothing. A material on ten objects is asked for ten times,
  // but a slot that is built and not dirty comes back as it is.
  auto const prepareMaterialsOf = [&](ManualRayObject const& object) {
    if (RayObject const* ray = object.getRayObject())
      for (BaseMaterial* material : UsedMaterials::getAssignedMaterials(*ray))
        getOrCreateMaterialSlot(material, thread);
  };
  // An interactive frame already has its used materials as one list and only the hairs are walked
  // in addition; other frames walk their objects.
  if (frameData.interactive) {
    for (BaseMaterial* material : frameData.getUsedMaterials()) getOrCreateMaterialSlot(material, thread);
    for (RayObjectHandle hair : frameData.getHairs()) prepareMaterialsOf(frameData.getRayObject(hair));
  } else {
    for (auto const& [handle, object] : frameData.getObjects()) prepareMaterialsOf(object);
  }
}

// --- materials ---

EntityHolder<IMaterialHandle> MaterialPool::getOrCreateMaterial(BaseMaterial* material, BaseThread* thread,
                                                                Flags<MaterialFlag> flags) {
  // Null and the default material get no slot, since getMaterial answers both with the default
  // special material.
  if (material && material != mDefaultMaterial) getOrCreateMaterialSlot(material, thread);
  return getMaterial(material, {}, flags, {});
}

EntityHolder<IMaterialHandle> MaterialPool::getMaterial(BaseMaterial* material, MaterialRayVisibility visibility,
                                                        Flags<MaterialFlag> flags,
                                                        Displacement const& displacement) const {
  // The comparison asks for all bits of Propagation; flags with just some of them stay as they
  // are. Flags that held nothing else are empty afterwards and may take the short way below.
  if ((flags & MaterialFlag::Propagation) == MaterialFlag::Propagation)
    flags = flags & ~Flags(MaterialFlag::Propagation);
  MaterialSlot const* const slot = material == mDefaultMaterial ? nullptr : mParts->slots.getMaterialSlot(material);
  if (!slot) return getSpecialMaterial(SpecialMaterials::Kind::Default, visibility, flags, displacement);

  // The intersection can only take rays away. If the slot shows for normal and reflected rays, a
  // request for normal alone restricts it, while a request for all types gives back the slot's own
  // set and counts as unrestricted.
  MaterialRayVisibility const visible = slot->data.visibility & visibility;
  bool const isRestricted = visible != slot->data.visibility;
  // The common case shares the slot's handle, so no further core material is made.
  if (!isRestricted && flags == MaterialFlag::Default && !displacement) return slot->material;
  if (auto const* switcher = slot->data.data.getIf<RaySwitcherMtlData>()) {
    // A ray switcher is rebuilt from its data instead of being wrapped: changes go into its
    // submaterials, and the restriction becomes the visibility of the new material. An empty
    // result means that no submaterial had to change.
    Optional<RaySwitcherMtlData> const modified =
        mParts->variants.createModifiedRaySwitcherMaterial(*slot, flags, displacement);
    if (!isRestricted && !modified) return slot->material;
    RawMaterialData data;
    data.data = modified ? *modified : *switcher;
    data.visibility = visible;
    return data.createMaterial();
  }
  // The change is made first and the ray limit is put around its result.
  return RawMaterialData::limitToRays(createModifiedMaterial(*slot, flags, displacement), visible);
}

EntityHolder<IMaterialHandle> MaterialPool::getSpecialMaterial(Detail::MaterialPoolSpecialMaterial kind,
                                                               MaterialRayVisibility visibility,
                                                               Flags<MaterialFlag> flags,
                                                               Displacement const& displacement) const {
  // A special material has no visibility of its own to intersect here, so the requested one
  // applies as it is.
  return RawMaterialData::limitToRays(createModifiedMaterial(mParts->specialMaterials[kind], flags, displacement),
                                      visibility);
}

MaterialRayVisibility MaterialPool::getMaterialVisibility(BaseMaterial* material) const {
  MaterialSlot const* const slot = mParts->slots.getMaterialSlot(material);
  // A material without a slot gets the default visibility, so the answer means something only once
  // the slot is built.
  return slot ? slot->data.visibility : MaterialRayVisibility();
}

DisplacementMaterialData MaterialPool::getDisplacement(BaseMaterial* material, BaseThread*) const {
  MaterialSlot const* const slot = mParts->slots.getMaterialSlot(material);
  if (!slot) return {};
  DisplacementMaterialData displacement = slot->displacement;
  // Switches off the local copy only; the slot keeps its displacement as built.
  if (isVoid(displacement)) displacement.enabled = false;
  return displacement;
}

bool MaterialPool::isConvertible(BaseMaterial const& material) const {
  // Exported scenes show what renders show; other pools without host shading are those of conversions themselves.
  bool const mayConvert = !mFlags.has(Flag::NoHostShading) || mFlags.has(Flag::ExportShaders);
  // NoHostShading alone (2) refuses, with ExportShaders (2 + 8 = 10) it is allowed again, and so
  // it is with no flags. The type must also be known to the factory and the document must permit
  // new implicit conversions.
  return mayConvert && Conversion::Factory::convertType(material) != 0 && Conversion::allowNewImplicit(mDocument);
}

// --- environment, volumes, lights ---

MaterialPool::EnvironmentMap MaterialPool::getEnvironmentMap(BaseMaterial* material, BaseThread* thread) {
  return createEnvironmentMap(*this, material, thread);
}

EntityHolder<IMaterialHandle> MaterialPool::getVolumeMaterial(BaseMaterial* material, BaseThread* thread) {
  return createVolumeMaterial(*this, material, thread);
}

EntityHolder<IMaterialHandle> MaterialPool::getNubrixLightMaterial(ManualRayLight const& light,
                                                                   BaseObject const& object) const {
  return createNubrixLightMaterial(*this, light, object);
}

EntityHolder<IMaterialHandle> MaterialPool::getCinemaLightMaterial(RayLight const*, BaseObject const* object) const {
  // The light is ignored; the material depends on the object alone.
  return createCinemaLightMaterial(object);
}

// What the parts answer, in the order of the header.

void MaterialPool::determineC4DHandledMaterials(VideoPostStruct const* call) { mParts->usedMaterials.collect(call); }
MaterialPool::MaterialSlot& MaterialPool::getOrCreateMaterialSlot(BaseMaterial* material, BaseThread* thread) {
  return mParts->slots.getOrCreateMaterialSlot(material, thread);
}
MaterialPool::MaterialSlot* MaterialPool::getMaterialSlot(BaseMaterial* material) {
  return mParts->slots.getMaterialSlot(material);
}
bool MaterialPool::preserveMaterial(BaseMaterial* material, bool keepGlass, bool keepForeign) const {
  return mParts->materialOverride.preserveMaterial(material, keepGlass, keepForeign);
}
EntityHolder<IMaterialHandle> MaterialPool::createModifiedMaterial(BaseMaterialSlot const& slot,
                                                                   Flags<MaterialFlag> flags,
                                                                   Displacement const& displacement) const {
  return mParts->variants.createModifiedMaterial(slot, flags, displacement);
}
BaseMaterialSlot const* MaterialPool::getSubmaterialForRay(BaseMaterialSlot const& slot, RayType type) const {
  return mParts->variants.getSubmaterialForRay(slot, type);
}
MaterialMapSlot MaterialPool::getSlotOpacity(BaseMaterialSlot const& slot, RayType type) const {
  return mParts->variants.getSlotOpacity(slot, type);
}
EntityHolder<IMaterialHandle> MaterialPool::createMaterialGroup(ManualRayObject const& object,
                                                                GeometryMaterialAssignmentsConverter const& assignments,
                                                                int groupIndex, BaseThread* thread,
                                                                Flags<MaterialFlag> flags) {
  return mParts->groups.createMaterialGroup(object, assignments, groupIndex, thread, flags);
}
DisplacementMaterialData MaterialPool::createDisplacementForMaterialGroup(
    GeometryMaterialAssignmentsConverter const& assignments, int groupIndex, BaseThread* thread,
    BaseObject const* topObject) const {
  return mParts->groups.createDisplacementForMaterialGroup(assignments, groupIndex, thread, topObject);
}
void MaterialPool::clearMaterialGroupCache() { mParts->groups.clearMaterialGroupCache(); }
EntityHolder<IMap> MaterialPool::getShader(BaseShader* shader, BaseThread* thread, Flags<ShaderFlag> flags,
                                           MapProperties use) {
  return mParts->shaders.getShader(shader, thread, flags, use);
}
EntityHolder<IMap> MaterialPool::getSpecialMap(Detail::MaterialPoolSpecialMap kind) const {
  return mParts->shaders.getSpecialMap(kind);
}
void MaterialPool::addAuxiliaryMap(EntityHolder<AuxiliaryCinemaMap> const& map) {
  mParts->shaders.addAuxiliaryMap(map);
}
void MaterialPool::removeAuxiliaryMap(AuxiliaryCinemaMap* map) { mParts->shaders.removeAuxiliaryMap(map); }
void MaterialPool::storeManualShader(BaseShader* shader, BaseMaterial* material) {
  mParts->shaders.storeManualShader(shader, material);
}
bool MaterialPool::samplesHostShaders() const { return mParts->shaders.hasHostMaps(); }
MaterialDependencies* MaterialPool::getDependencies() {
  // Null unless the pool is interactive, so callers have to test it before they record anything.
  return mFlags.has(Flag::Interactive) ? &mParts->dependencies : nullptr;
}
AwaitedImages& MaterialPool::getImages() { return mParts->images; }
// The index must be 0, 1 or 2 and is not checked. Before initialize and after finalize the entries
// are empty.
VirtualTexData const& MaterialPool::getDefaultTexData(int projection) const {
  return mParts->defaultTexData[projection];
}
// A const pool still gives out changeable data, because constness ends at the mParts pointer.
SharedMaterialTLS& MaterialPool::getSharedTls() const { return mParts->sharedTls; }

}
