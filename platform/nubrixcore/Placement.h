#pragma once

#include "kestal/Geometry.h"

namespace Kestal::Nubrix {

// Can rays be taken into an object's own space? Not when it is flat, all but flat, or stands nowhere; the core leaves
// such an object out. One that is flat and turned has an inverse by rounding: it is known by how far its two matrices
// enlarge together, which Embree cannot follow with its seven digits.
inline bool canHoldRays(AffineTm const& objectToWorld, AffineTm const& worldToObject) {
  auto getScale = [](AffineTm const& transform) {
    float scale = 0;
    for (auto const& row : transform.m) scale += std::abs(row[0]) + std::abs(row[1]) + std::abs(row[2]);
    return scale;
  };
  float const scale = getScale(worldToObject);
  float offset = 0;
  for (auto const& row : worldToObject.m) offset += std::abs(row[3]);
  // NaN is none of these.
  return scale > 0 && scale < 1e9f && offset < 1e15f && scale * getScale(objectToWorld) < 5e6f;
}

}
