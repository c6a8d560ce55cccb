#pragma once

#include "foundation/StaticArray.h"
#include "materials/utils/MapProperties.h"
#include "renderer/materials/MaterialSlots.h"

namespace Kestal::Nubrix {

// What finished slots show: their core material with other flags or another displacement, and what one ray type sees of
// them. Follows the links between materials; where these run in a circle, the plain material stands for the first slot
// that it would meet again. Any thread, as long as no slot is being built.
class MaterialVariants {
 public:
  using Displacement = Optional<DisplacementMaterialData>;

  MaterialVariants(MaterialSlots const& slots, SpecialMaterials const& specialMaterials)
      : mSlots(slots), mSpecialMaterials(specialMaterials) {}

  // The slot's own material when nothing differs; a new one else.
  EntityHolder<IMaterialHandle> createModifiedMaterial(BaseMaterialSlot const&, Flags<MaterialFlag>,
                                                       Displacement const&) const;
  // Of a slot that holds a ray switcher; empty when nothing differs.
  Optional<RaySwitcherMtlData> createModifiedRaySwitcherMaterial(BaseMaterialSlot const&, Flags<MaterialFlag>,
                                                                 Displacement const&) const;
  BaseMaterialSlot const* getSubmaterialForRay(BaseMaterialSlot const&, RayType) const;  // null: invisible
  StaticArray<BaseMaterialSlot const*, 4, RayType> getSubmaterialsForRays(BaseMaterialSlot const&) const;
  MaterialMapSlot getSlotOpacity(BaseMaterialSlot const&, RayType) const;

 private:
  // The slots that a walk has passed.
  struct Path {
    BaseMaterialSlot const* slot;
    Path const* outer = nullptr;
  };
  BaseMaterialSlot const* findSubslot(Path const&, int index) const;
  EntityHolder<IMaterialHandle> modify(Path const&, Flags<MaterialFlag>, Displacement const&) const;
  EntityHolder<IMaterialHandle> modifyLayers(Path const&, Flags<MaterialFlag>, Displacement const&) const;
  Optional<RaySwitcherMtlData> modifySwitcher(Path const&, Flags<MaterialFlag>, Displacement const&) const;
  BaseMaterialSlot const* findShownSlot(Path const&, RayType) const;
  MaterialMapSlot getOpacity(Path const&, RayType) const;
  MaterialMapSlot getLayeredOpacity(Path const&, RayType) const;

  MaterialSlots const& mSlots;
  SpecialMaterials const& mSpecialMaterials;
};

}
