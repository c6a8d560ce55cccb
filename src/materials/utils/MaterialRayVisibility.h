#pragma once

#include "nubrix/Forward.h"
#include "tintora/ShadingTypes.h"

namespace Kestal::Nubrix {

enum class CastShadowsHandling : int { Fold = 0, Ignore = 1 };  // whether "cast shadows" counts into the first byte

// Which rays see something, one byte for each core ray type: all others (shadows included), reflected, refracted,
// camera.
struct MaterialRayVisibility {
  uint8_t visible[4] = {1, 1, 1, 1};

  MaterialRayVisibility() = default;
  MaterialRayVisibility(bool normal, bool reflected, bool refracted, bool direct)
      : visible{normal, reflected, refracted, direct} {}
  MaterialRayVisibility(BaseObject const&, CastShadowsHandling);  // from the object's compositing tag
  // From the switches of a host ray object.
  explicit MaterialRayVisibility(RayObject const&, CastShadowsHandling = CastShadowsHandling::Fold);
  bool operator[](RayType type) const { return visible[int(type)]; }
  MaterialRayVisibility operator&(MaterialRayVisibility const& o) const {
    return {bool(visible[0] & o.visible[0]), bool(visible[1] & o.visible[1]), bool(visible[2] & o.visible[2]),
            bool(visible[3] & o.visible[3])};
  }
  bool isEmpty() const { return *this == MaterialRayVisibility(false, false, false, false); }
  bool isFull() const { return *this == MaterialRayVisibility(); }
  bool operator==(MaterialRayVisibility const&) const = default;
};

}
