#pragma once

#include <cmath>

#include "cinema/BaseObject.h"
#include "cinema/NodeTypes.h"

// Small steps with the host's objects that several files of the renderer share.
namespace Kestal::Nubrix {

namespace RayObjectType {
constexpr UChar Floor = 0, Sky = 1, Sphere = 2, Polygons = 3;
}

// The parent, at the top of a cache its generator.
inline BaseObject* getAbove(BaseObject const& object) {
  return object.GetUp() ? object.GetUp() : object.GetCacheParent();
}

// The object in the document whose caches, one within the other, hold this one.
inline BaseObject* getTopGenerator(BaseObject* object) {
  while (BaseObject* generator = object ? object->GetCacheParent() : nullptr) object = generator;
  return object;
}

// An instance object on the way from the document into what is shown there. Lives while that is visited.
struct InstanceChain {
  InstanceChain const* outer;  // null: the instance stands in the document itself
  BaseObject *instance, *linked;

  BaseObject* getOutermost() const { return outer ? outer->getOutermost() : instance; }
};

// What `find` answers first of the object and those above it. An instance hands down what is on it and above it to what
// it shows; that counts before what is above the original. Null path: the object is shown where it stands.
template<class Find> auto findUpwards(BaseObject* object, InstanceChain const* path, Find const& find) {
  for (InstanceChain const* step = path; object; step = step->outer) {
    for (; object; object = getAbove(*object)) {
      if (auto* const found = find(*object)) return found;
      if (step && object == step->linked) break;
    }
    if (!step) break;
    object = step->instance;
  }
  for (; path; path = path->outer)
    for (object = getAbove(*path->linked); object; object = getAbove(*object))
      if (auto* const found = find(*object)) return found;
  return decltype(find(*object))();
}

// A switch of any object: neither it nor what it generates is rendered as geometry.
inline bool isLeftOut(BaseObject& object) {
  constexpr Int32 LEFT_OUT = 1035739;
  return object.GetDataInstance()->GetBool(LEFT_OUT);
}

// Renders show such a sphere as it is, not by its mesh.
inline bool isPerfectSphere(BaseObject* object) {
  constexpr Int32 RENDER_PERFECT = 1113;
  return object && object->IsInstanceOf(Osphere) && object->GetDataInstance()->GetBool(RENDER_PERFECT);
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
