#pragma once

#include "tintora/ShadeContext.h"

namespace Kestal {

// Random choices of maps: by what they differ, and the same in every process, on every machine and in every frame.
struct Randomizer {
  enum class Mode : int {
    Instance = 0,
    MeshComponent = 1,
    Object = 2,
    SubMaterial = 3,
    MaterialId = 4,
    ObjectId = 5,
    Primitive = 6
  };
  // Instance properties, uint64_t, which come with the scene. The core numbers sources that have none.
  static constexpr uint64_t INSTANCE_HASH = 0x7f1e9b9d4d1d4b35, SOURCE_NUMBER = 0x3c6e5a1d90f2b847,
                            GEOMETRY_NUMBER = 0x51d8a3c27be6f09d;

  static uint32_t pick(Mode, int seed, IShadeContext const&);
};

}
