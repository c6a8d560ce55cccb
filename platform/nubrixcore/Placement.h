#pragma once

#include "kestal/Geometry.h"

namespace Kestal::Nubrix {

// Can rays be taken into an object's own space? Not when it is flat, all but flat, or stands nowhere; the core leaves
// such an object out.
inline bool canHoldRays(AffineTm const& worldToObject) {
  float scale = 0, offset = 0;
  for (auto const& row : worldToObject.m) {
    scale += std::abs(row[0]) + std::abs(row[1]) + std::abs(row[2]);
    offset += std::abs(row[3]);
  }
  return scale > 0 && scale < 1e9f && offset < 1e15f;  // NaN is none of these
}

}
