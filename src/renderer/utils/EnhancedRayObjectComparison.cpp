// Tells whether an object changed between two looks at it.
#include <algorithm>
#include <cmath>

#include "renderer/utils/EnhancedRayObject.h"

namespace Kestal::Nubrix {

namespace {

// Absolute tolerances: the finest for the scales of planes, the middle one for points, normals of
// planes and matrices, the coarsest for colour, visibility and phong angle.
constexpr float FINE = 0.000001f, NEAR = 0.001f, COARSE = 0.01f;

// Equal numbers are close also when they are infinite.
bool isClose(double first, double second, float tolerance) {
  // Narrowing to float drops differences that a float cannot hold: 1000000.001 and 1000000 become
  // equal. NaN is close to nothing, itself included, so it counts as a change.
  float const a = float(first), b = float(second);
  return a == b || std::abs(a - b) <= tolerance;
}
bool isClose(Vector const& a, Vector const& b, float tolerance) {
  return isClose(a.x, b.x, tolerance) && isClose(a.y, b.y, tolerance) && isClose(a.z, b.z, tolerance);
}
bool isClose(Matrix const& a, Matrix const& b, float tolerance) {
  return isClose(a.offset, b.offset, tolerance) && isClose(a.xAxis, b.xAxis, tolerance) &&
         isClose(a.yAxis, b.yAxis, tolerance) && isClose(a.zAxis, b.zAxis, tolerance);
}

// Shared arrays need no look inside.
template<class T, class Equal> bool haveSameContents(T const* a, T const* b, int64_t count, Equal isEqual) {
  // Two null arrays are the same, one null array is a difference. `count` is applied to both
  // arrays, so the caller must have found their lengths equal.
  return a == b || (a && b && std::equal(a, a + count, b, isEqual));
}

bool selectSamePolygons(UInt32 const* a, UInt32 const* b, int polygonCount) {
  if (!haveSameContents(a, b, polygonCount / 32, std::equal_to<UInt32>())) return false;
  // One bit stands for each polygon. For 70 polygons two whole words are compared above, and 6
  // bits remain in the third, masked with (1 << 6) - 1 = 63; what the bits beyond them hold does
  // not matter. The test for the same pointer also keeps two null arrays from being read, and a
  // rest of 0 avoids a word past the end.
  int const rest = polygonCount % 32;
  return a == b || rest == 0 || ((a[polygonCount / 32] ^ b[polygonCount / 32]) & ((1u << rest) - 1)) == 0;
}

bool haveSameNormals(RayObject const& a, RayObject const& b) {
  // Looking at one side is enough, because `haveSameSwitches` has compared the phong flags before.
  // Without phong the normals do not count.
  if (!a.phong) return true;
  // Zero or not decides the layout: three values for each point at angle 0, twelve for each
  // polygon otherwise. Angles of 0 and 0.005 pass the coarse tolerance, yet their arrays must not
  // be compared with each other.
  if ((a.phongAngle == 0) != (b.phongAngle == 0)) return false;
  auto isNear = [](Int16 x, Int16 y) { return std::abs(x - y) <= 32; };
  if (a.phongAngle == 0) return haveSameContents(a.normals, b.normals, int64_t(a.pointCount) * 3, isNear);
  if (a.normals == b.normals) return true;
  if (!a.normals || !b.normals) return false;
  for (int64_t i = 0; i < a.polygonCount; ++i) {
    // A triangle repeats its third corner as the fourth, so the last three of its twelve values
    // are skipped. The polygons of `a` serve for both, as they were compared before the normals.
    bool const isTriangle = a.polygons[i].c == a.polygons[i].d;
    Int16 const* corners = a.normals + i * 12;
    if (!std::equal(corners, corners + (isTriangle ? 9 : 12), b.normals + i * 12, isNear)) return false;
  }
  return true;
}

bool haveSameArrays(RayObject const& a, RayObject const& b) {
  auto isSamePoint = [](Vector const& x, Vector const& y) { return isClose(x, y, NEAR); };
  auto isSamePolygon = [](PolygonCorners const& x, PolygonCorners const& y) {
    return x.a == y.a && x.b == y.b && x.c == y.c && x.d == y.d;
  };
  auto isSameRestriction = [&](UInt32 const* x, UInt32 const* y) { return selectSamePolygons(x, y, a.polygonCount); };
  auto isSamePlane = [](PlaneRecord const& x, PlaneRecord const& y) {
    auto isNear = [](double m, double n) { return isClose(m, n, NEAR); };
    return std::equal(x.normal1, x.normal1 + 3, y.normal1, isNear) &&
           std::equal(x.normal2, x.normal2 + 3, y.normal2, isNear) && isClose(x.scale1, y.scale1, FINE) &&
           isClose(x.scale2, y.scale2, FINE);
  };
  // Relies on equal counts, which `operator==` checks first. UVWs are compared by the addresses of
  // the tags' data, not by their coordinates.
  return haveSameContents(a.points, b.points, a.pointCount, isSamePoint) &&
         haveSameContents(a.polygons, b.polygons, a.polygonCount, isSamePolygon) &&
         haveSameContents(a.restrictions, b.restrictions, a.restrictionCount, isSameRestriction) &&
         haveSameContents(a.edgeFlags, b.edgeFlags, a.polygonCount, std::equal_to<UChar>()) &&
         haveSameContents(a.uvws, b.uvws, a.uvwCount, std::equal_to<CornerVectors const*>()) && haveSameNormals(a, b) &&
         haveSameContents(a.planes, b.planes, a.polygonCount, isSamePlane);
}

// In any order; free slots do not count.
bool haveSameBufferIds(RayObject const& a, RayObject const& b) {
  // Sorted copies leave the ray objects untouched. Slots 0, 5, 0, 7 and 7, 0, 5, 0 both become 0,
  // 0, 5, 7.
  UInt16 first[std::size(decltype(a.bufferIds){})], second[std::size(first)];
  std::partial_sort_copy(std::begin(a.bufferIds), std::end(a.bufferIds), std::begin(first), std::end(first));
  std::partial_sort_copy(std::begin(b.bufferIds), std::end(b.bufferIds), std::begin(second), std::end(second));
  return std::equal(std::begin(first), std::end(first), std::begin(second));
}

bool areSameInstance(RayInstance const* a, RayInstance const* b) {
  // An instance never equals an object that is none; two objects without instance data agree here.
  if (!a || !b) return a == b;
  return a->source == b->source && a->instanceObject == b->instanceObject && isClose(a->relative, b->relative, NEAR) &&
         isClose(a->reverse, b->reverse, NEAR) && isClose(a->normal, b->normal, NEAR);
}

bool haveSameSwitches(RayObject const& a, RayObject const& b) {
  // The comparison below runs over the fields from `phong` to `instanceMarker` as one array of ten
  // bytes. A field inserted between them would alter the distance of 9 and stop the build;
  // `switch1145` lies outside the range and is compared by itself.
  static_assert(offsetof(RayObject, instanceMarker) - offsetof(RayObject, phong) == 9);
  return std::equal(&a.phong, &a.instanceMarker + 1, &b.phong) && a.switch1145 == b.switch1145;
}

}

bool ManualRayObject::operator==(ManualRayObject const& other) const {
  if (mRayObject == other.mRayObject) return true;
  if (!mRayObject || !other.mRayObject) return false;
  RayObject const &a = *mRayObject, &b = *other.mRayObject;
  // The order matters: equal counts and switches are what the array comparisons at the end rely
  // on, and these, which may run through a whole mesh, are reached only if all else agrees.
  return a.link == b.link && a.type == b.type && a.textureLink == b.textureLink && a.pointCount == b.pointCount &&
         a.polygonCount == b.polygonCount && a.textureCount == b.textureCount && a.uvwCount == b.uvwCount &&
         a.restrictionCount == b.restrictionCount && haveSameSwitches(a, b) && haveSameBufferIds(a, b) &&
         isClose(a.colour, b.colour, COARSE) && isClose(a.visibility, b.visibility, COARSE) &&
         isClose(a.phongAngle, b.phongAngle, COARSE) && isClose(a.secondAxis, b.secondAxis, NEAR) &&
         isClose(a.boundsCenter, b.boundsCenter, NEAR) && isClose(a.boundsRadius, b.boundsRadius, NEAR) &&
         isClose(a.transformation, b.transformation, NEAR) && isClose(a.inverse, b.inverse, NEAR) &&
         areSameInstance(a.instance, b.instance) && haveSameArrays(a, b);
}

}
