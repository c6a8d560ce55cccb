#pragma once

#include <cmath>

#include "cinema/BaseObject.h"

// Small steps with the host's objects that several files of the renderer share.
namespace Kestal::Nubrix {

// The parent, at the top of a cache its generator.
inline BaseObject* getAbove(BaseObject const& object) {
  return object.GetUp() ? object.GetUp() : object.GetCacheParent();
}

// The object in the document whose caches, one within the other, hold this one.
inline BaseObject* getTopGenerator(BaseObject* object) {
  while (BaseObject* generator = object ? object->GetCacheParent() : nullptr) object = generator;
  return object;
}

// Half size of the box, along the axes of the world, that holds a box of this half size moved by the matrix.
inline Vector getBoxRadiusInWorld(Matrix const& matrix, Vector const& radius) {
  auto extent = [&](double x, double y, double z) {
    return std::abs(x * radius.x) + std::abs(y * radius.y) + std::abs(z * radius.z);
  };
  return {extent(matrix.xAxis.x, matrix.yAxis.x, matrix.zAxis.x),
          extent(matrix.xAxis.y, matrix.yAxis.y, matrix.zAxis.y),
          extent(matrix.xAxis.z, matrix.yAxis.z, matrix.zAxis.z)};
}

// Axes that map normals when the given ones map points: they stay perpendicular under any scale.
inline Matrix getNormalMatrix(Matrix const& m) {
  return {{}, Cross(m.yAxis, m.zAxis), Cross(m.zAxis, m.xAxis), Cross(m.xAxis, m.yAxis)};
}

}
