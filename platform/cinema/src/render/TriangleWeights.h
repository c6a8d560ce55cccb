#pragma once

#include "cinema/Vector.h"

// How much each corner of the triangle counts at a point of its plane; false for a triangle without area.
inline Bool GetTriangleWeights(Vector const& a, Vector const& b, Vector const& c, Vector const& point,
                               Vector& weights) {
  const Vector normal = Cross(b - a, c - a);
  const Float area = normal.GetSquaredLength();
  if (!(area > 0)) return false;
  const Float second = Dot(Cross(point - a, c - a), normal) / area, third = Dot(Cross(b - a, point - a), normal) / area;
  weights = {1 - second - third, second, third};
  return true;
}
