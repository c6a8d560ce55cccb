#pragma once

#include "foundation/StaticArray.h"
#include "materials/maps/AbstractCinemaMap.h"
#include "renderer/materials/MaterialSlot.h"

namespace Kestal::Nubrix {

namespace Detail {
enum class MaterialPoolSpecialMaterial : int { Unsupported = 0, Default = 1, ExitOpacity = 2 };
}

// Core materials for what has none of its own: a surface without a material, a material that nothing translates, and
// the surface beside all texture tags. Made for a document before its first frame; then any thread reads them.
class SpecialMaterials : public Noncopyable {
 public:
  using Kind = Detail::MaterialPoolSpecialMaterial;

  void build(MaterialPool&);
  void detach(MaterialPool&);  // from the pool that they were built for; what holds them may keep them
  BaseMaterialSlot const& operator[](Kind kind) const { return mSlots[int(kind)]; }

 private:
  StaticArray<BaseMaterialSlot, 3> mSlots;
  EntityHolder<AbstractCinemaMap> mExitOpacity;  // asks the pool, from frame to frame
};

}
