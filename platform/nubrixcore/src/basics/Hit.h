#pragma once

#include <numbers>

#include "kestal/NodeHandles.h"
#include "tintora/ShadingTypes.h"

namespace Kestal::Nubrix {

inline constexpr float HALF_TURN = std::numbers::pi_v<float>;  // radians

// Unit vector of that direction; a zero vector stays zero. Inline, unlike the foundation's: rays call it all the time.
inline Dir toUnit(Dir const& direction) {
  float square = dot(direction, direction);
  return square > 0 ? direction * (1 / std::sqrt(square)) : Dir();
}

// One query of the frozen scene, in world space.
struct Ray {
  static constexpr float infinity = std::numeric_limits<float>::infinity();
  static constexpr float farAway = 1e10f;  // stands for no end where lengths are multiplied
  Pos origin;
  float minDistance = 0;
  Dir direction;  // unit length
  float maxDistance = infinity;
  float time = 0;  // 0 … 1 of the shutter
};

// The surface point where a ray ended. Indices name what was hit: FrozenScene::instances[instance], its group's
// objects[object], that object's primitive as Embree counts it (Geometry translates it for displaced meshes).
struct Hit {
  static constexpr float ROUNDING = 4e-6f;  // of places, as a share of the lengths that they came from

  float distance = 0;
  Pos position;        // world space
  Dir geometryNormal;  // unit, towards the front side of the surface, whatever side was hit
  Dir normal;          // interpolated, unit, on the same side as geometryNormal
  float u = 0, v = 0;  // barycentrics of corners 1 and 2; hair: u along the segment
  int instance = -1, object = 0, primitive = 0;
  int material = -1;      // id of the primitive; SceneInstance::getMaterial turns it into the material
  bool backside = false;  // the ray came from behind geometryNormal
  float epsilon = 0;      // rays that start here keep this distance from the surface
  float time = 0;

  // Origin of a ray that leaves this point towards `direction`.
  Pos getOrigin(Dir const& direction) const {
    float side = dot(direction, geometryNormal) < 0 ? -epsilon : epsilon;
    return {position.x + geometryNormal.x * side, position.y + geometryNormal.y * side,
            position.z + geometryNormal.z * side};
  }
};

// What the camera hands to the integrator.
struct CameraSample {
  Ray ray;
  Pixel pixel;            // core coordinates: y from the bottom
  Vector2 imagePosition;  // the sample's place in pixels, y from the bottom
  float spread = 0;       // width of a pixel at distance 1 (perspective)
  float width = 0;        // width of a pixel at distance 0 (orthographic); both are added
};

}
