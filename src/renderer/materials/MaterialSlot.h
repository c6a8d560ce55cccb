#pragma once

#include "kestal/Entity.h"
#include "materials/utils/RawMaterialData.h"

namespace Kestal::Nubrix {

struct BaseMaterialSlot {
  EntityHolder<IMaterialHandle> material;  // empty until built
  RawMaterialData data;
};

// What the material pool keeps of one host material.
struct MaterialSlot : BaseMaterialSlot {
  bool dirty = true;
  bool building = false;  // asked for again: the material links itself
  DisplacementMaterialData displacement;
};

// Sets a slot's mark as long as the slot is built.
struct SlotBuildingMark : Noncopyable {
  bool& isBuilding;
  explicit SlotBuildingMark(bool& isBuilding) : isBuilding(isBuilding) { isBuilding = true; }
  ~SlotBuildingMark() { isBuilding = false; }
};

}
