#pragma once

#include <unordered_map>

#include "conversion/GeometryMaterialAssignmentsConverter.h"
#include "foundation/Guarded.h"
#include "renderer/materials/MaterialOverride.h"
#include "renderer/materials/MaterialVariants.h"

namespace Kestal::Nubrix {

// The core material of one set of polygons that wear the same texture tags: the materials of these tags lie over each
// other, for each ray type as it sees them. Any number of threads at once, once the slots of all materials are built.
class MaterialGroups : public Noncopyable {
 public:
  using Assignments = GeometryMaterialAssignmentsConverter;

  MaterialGroups(MaterialPool& pool, MaterialSlots const& slots, MaterialVariants const& variants,
                 MaterialOverride const& override)
      : mPool(pool), mSlots(slots), mVariants(variants), mOverride(override) {}
  EntityHolder<IMaterialHandle> createMaterialGroup(ManualRayObject const&, Assignments const&, int groupIndex,
                                                    BaseThread*, Flags<MaterialFlag>);
  DisplacementMaterialData createDisplacementForMaterialGroup(Assignments const&, int groupIndex, BaseThread*,
                                                              BaseObject const* topObject) const;
  void clearMaterialGroupCache();  // before each build of the geometry

 private:
  struct Key {
    BaseObject* object = nullptr;
    int groupIndex = 0;
    AssignedPolygonMaterials assignment;
    uint32_t flags = 0, overrideBits = 0;
    bool operator==(Key const&) const = default;
    struct Hasher {
      size_t operator()(Key const&) const;
    };
  };
  struct Group {
    StaticArray<EntityHolder<IMaterialHandle>, 4, RayType> materials;  // an empty one: as for normal rays
    MaterialRayVisibility visibility;
    Stack<std::pair<MaterialRayVisibility, EntityHolder<IMaterialHandle>>> switchers;  // made so far
    EntityHolder<IMaterialHandle> getMaterial(MaterialRayVisibility const&);
  };
  using Displacement = Optional<DisplacementMaterialData>;

  template<class Build> EntityHolder<IMaterialHandle> getMaterial(Key const&, MaterialRayVisibility const&, Build);
  Group buildGroup(RayObject const&, Assignments const&, int groupIndex, Flags<MaterialFlag>, MaterialOverride::Reach,
                   Displacement const&) const;
  Displacement getDisplacement(ManualRayObject const&, Assignments const&, int groupIndex, BaseThread*) const;

  MaterialPool& mPool;
  MaterialSlots const& mSlots;
  MaterialVariants const& mVariants;
  MaterialOverride const& mOverride;
  // Spread by their hash, so that the builder tasks hardly ever wait for each other.
  StaticArray<Guarded<std::unordered_map<Key, Group, Key::Hasher>>, 64> mGroups;
};

}
