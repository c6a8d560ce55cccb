/*
 * Turns each host material into a slot with a core material, and answers lookups and override
 * questions from these slots. getOrCreateMaterialSlot drives a build: translateMaterial fills the
 * data, addDisplacement merges the displacement, createSlotMaterial makes the handle, and a
 * special material steps in where this gives nothing. A material can be asked for again during its
 * own build, so a mark in the slot ends cycles. getMaterial builds nothing and relies on slots
 * made before. The override keeps its earlier state until an interactive render has no difference
 * left to report.
 */
#include "cinema/BaseObject.h"
#include "cinema/NodeTypes.h"
#include "conversion/scene/Conversion.h"
#include "materials/utils/MaterialImporter.h"
#include "plugin/MaterialPlugin.h"
#include "plugin/PluginIds.h"
#include "renderer/RenderSession.h"

namespace Kestal::Nubrix {

namespace {

using SpecialMaterial = Detail::MaterialPoolSpecialMaterial;

bool displacesItself(RawMaterialData const& data) {
  // A link has no data of its own to ask; the linked material is judged when its own slot is
  // built.
  if (data.isLink()) return false;
  Optional<CommonMtlData> const common = data.getMaterialCommonData();
  return common && common->displacement.get().enabled.get();
}

uint64_t hashNodes(ExcludedNodes const& excluded) {
  HashBuilder hash;
  // An empty list gives 0 or 1, by inclusive alone.
  if (excluded.nodes.empty()) hash.value = 0;
  for (OpaqueHandle const& node : excluded.nodes) {
    // Generators rebuild their caches: the same list names other objects then.
    if (node.isType<BaseObject>() && static_cast<BaseObject const*>(node.pointer)->GetCacheParent()) continue;
    hash.add(uint64_t(node.pointer));
  }
  // Flips just the lowest bit, which is enough to tell an inclusive list from an exclusive one of
  // the same nodes.
  return hash.value ^ uint64_t(excluded.inclusive);
}

}

// --- building ---

MaterialPool::MaterialSlot& MaterialPool::getOrCreateMaterialSlot(BaseMaterial* material, BaseThread* thread) {
  if (!material) return mMissingSlot;
  // The reference is used after translation, which may add slots for other materials, so the map
  // must not move its elements when it grows.
  MaterialSlot& slot = mMaterialSlots[material];
  // Ends cycles: if A shows B and B shows A, building B asks for A while A is under way, and gets
  // the missing material for it. A's own handle is set when its build ends.
  if (slot.building) {
    if (!slot.material) slot.material = mMissingSlot.material;
    return slot;
  }
  if (slot.material && !slot.dirty) return slot;

  slot = MaterialSlot();
  // Cleared before the build, not after it, so a mark set meanwhile leads to another build.
  slot.dirty = false;
  // Has to follow the assignment above, which would overwrite the building flag.
  BuildingMark const mark(slot.building);
  bool const isTranslated = translateMaterial(*material, thread, slot);
  if (isTranslated) {
    // Must precede createSlotMaterial, which makes the handle from slot.data.
    addDisplacement(slot);
    slot.material = createSlotMaterial(slot);
    mHasDisplacements |= slot.displacement.enabled.get() || displacesItself(slot.data);
  }
  // A material that was translated but gave no handle gets the Default look; Unsupported is for
  // types that nothing translates, unless mUnsupportedAsDefault is set.
  if (!isTranslated || !slot.material) {
    // What nothing translates gets a look that says so.
    bool const isUnsupported = !isTranslated && !mUnsupportedAsDefault;
    SpecialMaterialSlot const& special =
        mSpecialMaterials[int(isUnsupported ? SpecialMaterial::Unsupported : SpecialMaterial::Default)];
    // Data and handle are replaced together, because later variants are made from the data. The
    // visibility stays as translated.
    slot.data.data = special.data;
    slot.material = special.material;
  }
  // Also recorded when a special material stepped in, so an edit can lead to a new attempt.
  if (mFlags.has(Flag::Interactive)) addDependenciesFor(*material, slot.dependencies);
  return slot;
}

bool MaterialPool::isConvertible(BaseMaterial const& material) const {
  return mAllowImplicit && Conversion::Factory::convertType(material) != 0;
}

// False: nothing translates materials of this type.
bool MaterialPool::translateMaterial(BaseMaterial& material, BaseThread* thread, MaterialSlot& slot) {
  // The first match wins: own materials, then convertible ones, then the host's standard material.
  // A standard material that can be converted therefore does not reach buildCinemaMaterial, except
  // in previews.
  if (BaseNubrixMaterial const* const own = BaseNubrixMaterial::nubrixMaterialCast(&material)) {
    slot.data = own->buildMaterial(&material, this, thread);
    slot.displacement = own->buildDisplacement(&material, this, thread);
    return true;
  }
  bool const isPreview = mSession && mSession->isPreview();
  if (!isPreview && isConvertible(material)) {
    if (auto const task = Conversion::Factory::createImplicitTask(material, this, thread))
      task->convert(slot.data, slot.displacement);
    // True even without a task: the type is known, so an empty result ends as Default and not as
    // Unsupported.
    return true;
  }
  if (!material.IsInstanceOf(NodeType::StandardMaterial)) return false;
  slot.data = buildCinemaMaterial(&material, thread, !mC4DHandledMaterials.contains(&material));
  return true;
}

// A displacement that is on goes into the core's data.
void MaterialPool::addDisplacement(MaterialSlot& slot) const {
  if (!slot.displacement.enabled.get()) return;
  if (slot.data.isLink()) {
    MaterialSlot const* const linked = getMaterialSlot(slot.data.getLinkedMaterial());
    if (linked && !linked->data.isLink() && linked->data.getMaterialCommonData())
      slot.data = RawMaterialData(linked->data);
  } else if (Optional<CommonMtlData> common = slot.data.getMaterialCommonData()) {
    // common is a copy, so it has to be written back. Data without a common part stays unchanged.
    common->displacement = slot.displacement;
    slot.data.setMaterialCommonData(*common);
  }
}

EntityHolder<IMaterialHandle> MaterialPool::createSlotMaterial(MaterialSlot& slot) const {
  RawMaterialData& data = slot.data;
  if (data.isLink()) {
    MaterialSlot const* const linked = getMaterialSlot(data.getLinkedMaterial());
    // Shares the handle of the linked slot. Null if that has none, and the caller then falls back
    // on Default.
    return linked ? linked->material : nullptr;
  }
  if (auto* switcher = data.data.getIf<RaySwitcherMtlData>()) {
    // A submaterial that is set but has no finished slot leaves its entry as it was.
    for (RayType type : {RayType::normal, RayType::reflected, RayType::refracted, RayType::direct}) {
      BaseMaterial* const submaterial = data.getSubmaterial(int(type));
      MaterialSlot const* const inner = getMaterialSlot(submaterial);
      if (inner && inner->material) {
        switcher->material(type) = inner->material;
      } else if (!submaterial) {
        switcher->material(type) = EntityHolder<IMaterialHandle>();
        // Without a reflected submaterial, for example, visible is 0 for reflected rays, and
        // getMaterialInternal cannot bring them back, as it only intersects.
        data.visibility.visible[int(type)] = 0;
      }
    }
    // The normal entry is filled in any case, even where the loop has just switched normal rays
    // off.
    if (!switcher->normalMaterial.get()) switcher->normalMaterial = mMissingSlot.material;
  }
  return data.createMaterial();
}

// --- lookup ---

MaterialPool::MaterialSlot* MaterialPool::getMaterialSlot(BaseMaterial* material) {
  return const_cast<MaterialSlot*>(std::as_const(*this).getMaterialSlot(material));
}

MaterialPool::MaterialSlot const* MaterialPool::getMaterialSlot(BaseMaterial* material) const {
  // find rather than [], so a lookup adds no empty slot. Slots that are dirty or still being built
  // are returned as well.
  auto const entry = mMaterialSlots.find(material);
  return entry == mMaterialSlots.end() ? nullptr : &entry->second;
}

MaterialRayVisibility MaterialPool::getMaterialVisibility(BaseMaterial* material) {
  MaterialSlot const* const slot = getMaterialSlot(material);
  return slot ? slot->data.visibility : MaterialRayVisibility();
}

EntityHolder<IMaterialHandle> MaterialPool::getOrCreateMaterial(BaseMaterial* material, BaseThread* thread,
                                                                Flags<MaterialFlag> flags) {
  return getMaterialInternal(material, thread, {}, flags, true, {});
}

EntityHolder<IMaterialHandle> MaterialPool::getMaterial(BaseMaterial* material, MaterialRayVisibility visibility,
                                                        Flags<MaterialFlag> flags,
                                                        Optional<DisplacementMaterialData> displacement) {
  return getMaterialInternal(material, nullptr, visibility, flags, false, displacement);
}

EntityHolder<IMaterialHandle> MaterialPool::getMaterialInternal(BaseMaterial* material, BaseThread* thread,
                                                                MaterialRayVisibility visibility,
                                                                Flags<MaterialFlag> flags, bool create,
                                                                OptionalDisplacement const& displacement) {
  if ((flags & MaterialFlag::Propagation) == MaterialFlag::Propagation)
    flags = flags & ~Flags(MaterialFlag::Propagation);
  MaterialSlot const* slot = nullptr;
  // Without create, a material that has no slot yet is treated like the default one.
  if (material && material != mDefaultMaterial)
    slot = create ? &getOrCreateMaterialSlot(material, thread) : getMaterialSlot(material);
  if (!slot) return getSpecialMaterial(SpecialMaterial::Default, visibility, flags, displacement).material;

  MaterialRayVisibility const visible = slot->data.visibility & visibility;
  bool const isRestricted = visible != slot->data.visibility;
  if (!isRestricted && flags == MaterialFlag::Default && !displacement) return slot->material;
  if (auto const* switcher = slot->data.data.getIf<RaySwitcherMtlData>()) {
    Optional<RaySwitcherMtlData> const modified =
        createModifiedRaySwitcherMaterial(SlotPath{slot}, flags, displacement);
    if (!isRestricted && !modified) return slot->material;
    RawMaterialData data;
    data.data = modified ? *modified : *switcher;
    data.visibility = visible;
    return data.createMaterial();
  }
  return RawMaterialData::limitToRays(createModifiedMaterial(*slot, flags, displacement), visible);
}

// --- override ---

void MaterialPool::setMaterialOverride(BaseMaterial* material, Flags<MaterialOverrideFlag> const& flags,
                                       ExcludedNodes const* nodes) {
  bool const isInteractive = mFlags.has(Flag::Interactive);
  // Kept from the first change on, so several calls are compared with the state before all of
  // them. Going from A to B and back to A finds A equal to A below and leaves nothing to report.
  if (isInteractive && !mPreviousOverride) mPreviousOverride = mOverride;

  mOverride.material = material;
  mOverride.keepDisplacement = flags.has(MaterialOverrideFlag::KeepDisplacement);
  mOverride.keepLightMaterials = flags.has(MaterialOverrideFlag::KeepLightMaterials);
  mOverride.keepGlassMaterials = flags.has(MaterialOverrideFlag::KeepGlassMaterials);
  mOverride.keepForeignMaterials = flags.has(MaterialOverrideFlag::KeepForeignMaterials);
  // Without a material the nodes have no effect, so they are emptied and two such states differ in
  // their keep flags at most.
  mOverride.nodes = material && nodes ? *nodes : ExcludedNodes();
  mOverride.nodesHash = material && nodes && isInteractive ? hashNodes(*nodes) : 0;

  if (!isInteractive) return;
  auto getState = [](OverrideState const& state) {
    // The node lists are compared by hash alone, which is why interactive pools compute it.
    return std::tuple(state.material, state.keepDisplacement, state.keepLightMaterials, state.keepGlassMaterials,
                      state.keepForeignMaterials, state.nodesHash);
  };
  if (getState(*mPreviousOverride) == getState(mOverride)) mPreviousOverride.reset();
}

// True means that the override leaves the material alone. Light materials follow the stored
// override, glass and foreign ones the arguments. Null is not preserved.
bool MaterialPool::preserveMaterial(BaseMaterial* material, bool keepGlass, bool keepForeign) {
  if (!material) return false;
  if (mOverride.keepLightMaterials && material->IsInstanceOf(MaterialType::Light)) return true;
  BaseNubrixMaterial const* const own = BaseNubrixMaterial::nubrixMaterialCast(material);
  // Foreign means neither own nor convertible; what conversion knows is replaced like an own
  // material, unless it counts as glass below.
  if (keepForeign && !own && !isConvertible(*material)) return true;
  if (!keepGlass) return false;
  return own ? own->isGlassMaterial()
             : material->IsInstanceOf(NodeType::StandardMaterial) && isCinemaGlassMaterial(material);
}

bool MaterialPool::canReplaceMaterial(BaseMaterial* material) { return !mC4DHandledMaterials.contains(material); }

}
