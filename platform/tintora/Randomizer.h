#pragma once

#include "tintora/ShadeContext.h"

namespace Kestal {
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
  static uint32_t pick(Mode, int seed, IShadeContext const&);
};
}
