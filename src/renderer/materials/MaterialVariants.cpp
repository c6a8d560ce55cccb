/*
 * Derives from finished slots what a render needs besides their core materials: modified copies,
 * the slot that a ray type meets, and opacity. Each question starts a recursive walk that goes
 * through links and ray switchers, and for modifications and opacity through layers too, until it
 * reaches a material with data of its own. The walk carries its path as a chain of stack objects,
 * by which it notices circles. Slots are only read; a change is made in a copy, and an unchanged
 * material comes back as the same handle, which the callers rely on to detect changes.
 */
#include "renderer/materials/MaterialVariants.h"

#include "materials/maps/MaterialStackMaps.h"
#include "renderer/materials/MaterialLayers.h"

namespace Kestal::Nubrix {

namespace {

// A layer that belongs to the material itself, not to one that it links.
BaseMaterialSlot toSlot(EntityHolder<IMaterialHandle> const& layer) {
  BaseMaterialSlot slot{layer, {}};
  // Only a native handle gives its data away. For other handles the slot has the material but
  // default data.
  if (auto const native = dynamicPointerCast<NativeMtlHandle>(layer)) slot.data.data = native->data;
  return slot;
}

}

// The slot of a linked material; the plain one when the walk has passed it already.
BaseMaterialSlot const* MaterialVariants::findSubslot(Path const& path, int index) const {
  BaseMaterialSlot const* const found = mSlots.getMaterialSlot(path.slot->data.getSubmaterial(index));
  // The current slot is compared as well, so a material that links itself directly is caught. If A
  // links B and B links A, a walk from A reaches B, finds A on the path and goes on with the plain
  // slot. A missing slot matches no step and stays null.
  for (Path const* step = &path; step; step = step->outer)
    if (step->slot == found) return &mSpecialMaterials[SpecialMaterials::Kind::Default];
  return found;
}

// --- variants of a slot's material ---

EntityHolder<IMaterialHandle> MaterialVariants::createModifiedMaterial(BaseMaterialSlot const& slot,
                                                                       Flags<MaterialFlag> flags,
                                                                       Displacement const& displacement) const {
  // The test is whether a displacement was passed, not whether it is on: one that is off still
  // goes through, since it may have to switch off the material's own.
  if (flags == MaterialFlag::Default && !displacement) return slot.material;
  return modify(Path{&slot}, flags, displacement);
}

Optional<RaySwitcherMtlData> MaterialVariants::createModifiedRaySwitcherMaterial(
    BaseMaterialSlot const& slot, Flags<MaterialFlag> flags, Displacement const& displacement) const {
  // The slot's data must hold a ray switcher itself; a link to one is not followed here.
  return modifySwitcher(Path{&slot}, flags, displacement);
}

EntityHolder<IMaterialHandle> MaterialVariants::modify(Path const& path, Flags<MaterialFlag> flags,
                                                       Displacement const& displacement) const {
  BaseMaterialSlot const& slot = *path.slot;
  if (slot.data.isLink()) {
    // A link has its target at index 0. Flags and displacement pass through unchanged, and the
    // linking slot joins the path.
    BaseMaterialSlot const* const linked = findSubslot(path, 0);
    return linked ? modify({linked, &path}, flags, displacement) : slot.material;
  }
  if (slot.data.getKind() == RawMaterialData::Layered) return modifyLayers(path, flags, displacement);
  if (slot.data.getKind() == RawMaterialData::RaySwitcher) {
    Optional<RaySwitcherMtlData> const modified = modifySwitcher(path, flags, displacement);
    if (!modified) return slot.material;
    RawMaterialData data;
    data.data = *modified;
    // The new data starts with default visibility, so that of the slot has to be carried over.
    data.visibility = slot.data.visibility;
    return data.createMaterial();
  }

  // Links, layered materials and switchers have returned by now; what is left must have common
  // data.
  CommonMtlData common = *slot.data.getMaterialCommonData();
  bool isChanged = false;
  if (flags.has(MaterialFlag::Propagation))
    isChanged |= common.renderElementPropagation.set(
        flags.has(MaterialFlag::PropagationOff) ? RenderElementPropagation::All : RenderElementPropagation::None);
  if (!slot.data.hasImmutableChannels() && !flags.has(MaterialFlag::KeepOpacity) &&
      !isOpaque(MaterialMapSlot::Evaluator(common.opacity.get())))
    isChanged |= common.opacity.set(Rgb(1, 1, 1));
  // A displacement that is off matters only where the material has one that is on. With both off
  // nothing is set, which saves a needless copy of the material.
  if (displacement && (displacement->enabled.get() || common.displacement.get().enabled.get()))
    isChanged |= common.displacement.set(*displacement);
  // Handing back the same handle tells the callers that nothing changed.
  if (!isChanged) return slot.material;
  // The copy keeps everything outside the common data, and the shared slot stays as it is.
  RawMaterialData data = slot.data;
  data.setMaterialCommonData(common);
  return data.createMaterial();
}

EntityHolder<IMaterialHandle> MaterialVariants::modifyLayers(Path const& path, Flags<MaterialFlag> flags,
                                                             Displacement const& displacement) const {
  BaseMaterialSlot const& slot = *path.slot;
  LayeredMtlData description = slot.data.data.get<LayeredMtlData>();
  auto modifyLayer = [&](int index, EntityHolder<IMaterialHandle> const& layer, Flags<MaterialFlag> layerFlags,
                         Displacement const& layerDisplacement) {
    // Index 0 is the base and index i + 1 is layer i, the same numbering as that of the
    // submaterials.
    BaseMaterialSlot const* const linked = findSubslot(path, index);
    // With submaterials, a position without a slot keeps its layer. Without any, the material made
    // its layers itself, and they are wrapped in a temporary slot that lives as long as the nested
    // walk needs it.
    if (!linked && !slot.data.getSubmaterials().empty()) return layer;
    BaseMaterialSlot const own = toSlot(layer);
    return modify({linked ? linked : &own, &path}, layerFlags, layerDisplacement);
  };
  // The base alone takes the displacement and the propagation flag. Layers get an empty
  // displacement, which leaves their own untouched.
  bool isChanged = description.baseMaterial.set(modifyLayer(0, description.baseMaterial.get(), flags, displacement));

  Flags<MaterialFlag> const layerFlags = flags & ~Flags(MaterialFlag::Propagation);
  // When propagation was the only flag, the layers keep their handles and are not walked.
  if (layerFlags != MaterialFlag::Default) {
    auto const layers = description.layers.get();
    for (int i = 0; i < layers.size(); ++i) {
      EntityHolder<IMaterialHandle> const material = modifyLayer(i + 1, layers[i].material, layerFlags, {});
      if (material == layers[i].material) continue;
      // The amount is kept; only the material of the layer is exchanged.
      description.layers.setItem(i, {material, layers[i].amount});
      isChanged = true;
    }
  }
  return isChanged ? RawMaterialData::createMaterial<LayeredMtlHandle>(description) : slot.material;
}

// Empty when no material changed. The displacement belongs to the one that normal rays see.
Optional<RaySwitcherMtlData> MaterialVariants::modifySwitcher(Path const& path, Flags<MaterialFlag> flags,
                                                              Displacement const& displacement) const {
  RaySwitcherMtlData description = path.slot->data.data.get<RaySwitcherMtlData>();
  bool isChanged = false;
  for (RayType type : {RayType::normal, RayType::direct, RayType::reflected, RayType::refracted}) {
    bool const isNormal = type == RayType::normal;
    // Rays that the switcher hides need no variant. The normal material is handled regardless, as
    // it carries the displacement.
    if (!isNormal && !description.visible(type).get()) continue;
    // An input without a slot keeps the material that the switcher already has.
    if (BaseMaterialSlot const* inner = findSubslot(path, int(type)))
      isChanged |=
          description.material(type).set(modify({inner, &path}, flags, isNormal ? displacement : Displacement()));
  }
  if (!isChanged) return {};
  return description;
}

// --- what a slot shows to one ray type ---

BaseMaterialSlot const* MaterialVariants::findShownSlot(Path const& path, RayType type) const {
  RawMaterialData const& data = path.slot->data;
  // Visibility is asked only of the slot where the walk ends. A layered material counts as an end
  // too: the slot itself is the answer, not one of its layers.
  if (!data.isLink() && data.getKind() != RawMaterialData::RaySwitcher)
    return data.visibility[type] ? path.slot : nullptr;
  // A link leads to index 0 for each ray type, a switcher to the input of the type asked for.
  BaseMaterialSlot const* const inner = findSubslot(path, data.isLink() ? 0 : int(type));
  return inner ? findShownSlot({inner, &path}, type) : nullptr;
}

BaseMaterialSlot const* MaterialVariants::getSubmaterialForRay(BaseMaterialSlot const& slot, RayType type) const {
  return findShownSlot(Path{&slot}, type);
}

StaticArray<BaseMaterialSlot const*, 4, RayType> MaterialVariants::getSubmaterialsForRays(
    BaseMaterialSlot const& slot) const {
  // Four separate walks, each with a path of its own. A material that is neither a link nor a
  // switcher and is visible to all rays gives its own slot four times; hidden types give null.
  return {{getSubmaterialForRay(slot, RayType::normal), getSubmaterialForRay(slot, RayType::reflected),
           getSubmaterialForRay(slot, RayType::refracted), getSubmaterialForRay(slot, RayType::direct)}};
}

MaterialMapSlot MaterialVariants::getSlotOpacity(BaseMaterialSlot const& slot, RayType type) const {
  return getOpacity(Path{&slot}, type);
}

MaterialMapSlot MaterialVariants::getOpacity(Path const& path, RayType type) const {
  RawMaterialData const& data = path.slot->data;
  if (data.getKind() == RawMaterialData::Layered) return getLayeredOpacity(path, type);
  if (!data.isLink() && data.getKind() != RawMaterialData::RaySwitcher)
    return data.getMaterialCommonData()->opacity.get();
  BaseMaterialSlot const* const inner = findSubslot(path, data.isLink() ? 0 : int(type));
  return inner ? getOpacity({inner, &path}, type) : MaterialMapSlot(1.f);
}

MaterialMapSlot MaterialVariants::getLayeredOpacity(Path const& path, RayType type) const {
  RawMaterialData const& data = path.slot->data;
  LayeredMtlData const& description = data.data.get<LayeredMtlData>();
  if (data.getSubmaterials().empty()) {
    // All layers that a material makes itself have its opacity.
    RawMaterialData const base = toSlot(description.baseMaterial.get()).data;
    return base.isLink() ? MaterialMapSlot(0.f) : base.getMaterialCommonData()->opacity.get();
  }

  Stack<MaterialMapSlot> values, amounts;
  bool isAllOpaque = true;
  // Values and amounts must stay in step, so a submaterial without a slot adds to neither.
  auto add = [&](int submaterial, MaterialMapSlot const& amount) {
    BaseMaterialSlot const* const inner = findSubslot(path, submaterial);
    if (!inner) return;
    values.push_back(getOpacity({inner, &path}, type));
    amounts.push_back(amount);
    isAllOpaque &= isOpaque(MaterialMapSlot::Evaluator(values.back()));
  };
  // The base counts in full; the layers follow with their own amounts.
  add(0, 1.f);
  auto const layers = description.layers.get();
  for (int i = 0; i < layers.size(); ++i) add(i + 1, layers[i].amount);

  if (values.empty()) return Rgb();
  if (values.size() == 1) return values[0];
  // A mix of opaque layers is opaque whatever the amounts, so no map has to be evaluated for it.
  if (isAllOpaque) return Rgb(1, 1, 1);
  // For an opaque base and one half transparent layer of amount a, the map gets the values 1 and
  // 0.5 with the amounts 1 and a.
  return MaterialMapSlot(Rgb(), makeEntity<LayeredMapC4D>(values, amounts));
}

}
