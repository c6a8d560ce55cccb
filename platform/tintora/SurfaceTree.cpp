#include "tintora/SurfaceTree.h"

#include <embree3/rtcore.h>

#include <limits>

#include "kestal/Memory.h"
#include "tintora/MapMath.h"

namespace Kestal {

namespace {

// The point of a triangle that is nearest to the origin.
Pos getNearest(Pos const& a, Pos const& ab, Pos const& ac) {
  if (ab == Pos()) {
    float const square = dot(ac, ac);
    return square > 0 ? a + ac * MapMath::clamp01(-dot(a, ac) / square) : a;
  }
  // Beyond a corner or an edge: how far the ways along both edges lead from each corner.
  float const fromA1 = -dot(ab, a), fromA2 = -dot(ac, a);
  if (fromA1 <= 0 && fromA2 <= 0) return a;
  Pos const b = a + ab, c = a + ac;
  float const fromB1 = -dot(ab, b), fromB2 = -dot(ac, b);
  if (fromB1 >= 0 && fromB2 <= fromB1) return b;
  float const besideAb = fromA1 * fromB2 - fromB1 * fromA2;
  if (besideAb <= 0 && fromA1 >= 0 && fromB1 <= 0) return a + ab * (fromA1 / (fromA1 - fromB1));
  float const fromC1 = -dot(ab, c), fromC2 = -dot(ac, c);
  if (fromC2 >= 0 && fromC1 <= fromC2) return c;
  float const besideAc = fromC1 * fromA2 - fromA1 * fromC2;
  if (besideAc <= 0 && fromA2 >= 0 && fromC2 <= 0) return a + ac * (fromA2 / (fromA2 - fromC2));
  float const besideBc = fromB1 * fromC2 - fromC1 * fromB2, towardsC = fromB2 - fromB1, towardsB = fromC1 - fromC2;
  if (besideBc <= 0 && towardsC >= 0 && towardsB >= 0) return b + (c - b) * (towardsC / (towardsC + towardsB));
  float const scale = 1 / (besideAb + besideAc + besideBc);
  return a + ab * (besideAc * scale) + ac * (besideAb * scale);
}

bool isCrossedFromOrigin(Pos const& direction, Pos const& corner, Pos const& edge1, Pos const& edge2) {
  Pos const across = cross(direction, edge2);
  float const determinant = dot(edge1, across);
  if (determinant == 0) return false;
  float const u = -dot(corner, across) / determinant;
  Pos const other = cross(edge1, corner);
  float const v = dot(direction, other) / determinant;
  return u >= 0 && v >= 0 && u + v <= 1 && dot(edge2, other) / determinant > 0;
}

}

struct SurfaceTree::Callbacks {
  struct Search {
    TriangleGeometry const* items;
    Pos point;
    Nearest nearest;
  };
  struct Crossings {
    RTCIntersectContext context;  // stands first: its address is all that a callback gets
    int count = 0;
  };

  static void getBounds(RTCBoundsFunctionArguments const* call) {
    TriangleGeometry const& item = static_cast<TriangleGeometry const*>(call->geometryUserPtr)[call->primID];
    BoundingBox<Pos> box;
    for (Pos const& corner : {item.corner, item.corner + item.edge1, item.corner + item.edge2}) box.extend(corner);
    *call->bounds_o = {box.min.x, box.min.y, box.min.z, 0, box.max.x, box.max.y, box.max.z, 0};
  }

  static bool measure(RTCPointQueryFunctionArguments* call) {
    auto& [items, point, nearest] = *static_cast<Search*>(call->userPtr);
    TriangleGeometry const& item = items[call->primID];
    Pos const corner = item.corner - point;
    float const distance = getLength(getNearest(corner, item.edge1, item.edge2));

    // At an edge several surfaces are equally near: the one that lies most across the way there knows the side.
    constexpr float SAME = 1.00001f;
    if (!(distance <= nearest.distance * SAME)) return false;
    Pos const normal = cross(item.edge1, item.edge2);
    float const size = getLength(normal), height = size > 0 ? -dot(corner, normal) / size : 0;
    if (distance * SAME < nearest.distance || std::abs(height) > std::abs(nearest.height)) nearest.height = height;
    if (!(distance < nearest.distance)) return false;
    nearest.distance = distance;
    call->query->radius = std::min(call->query->radius, distance * SAME);
    return true;
  }

  static void countCrossing(RTCIntersectFunctionNArguments const* call) {
    if (!call->valid[0]) return;
    TriangleGeometry const& item = static_cast<TriangleGeometry const*>(call->geometryUserPtr)[call->primID];
    RTCRay const& ray = reinterpret_cast<RTCRayHit*>(call->rayhit)->ray;
    Pos const corner = item.corner - Pos(ray.org_x, ray.org_y, ray.org_z);
    reinterpret_cast<Crossings*>(call->context)->count +=
        isCrossedFromOrigin({ray.dir_x, ray.dir_y, ray.dir_z}, corner, item.edge1, item.edge2);
  }
};

SurfaceTree::SurfaceTree(ListPropertyValue<TriangleGeometry> items)
    : mItems(std::move(items)), mDevice(rtcNewDevice(nullptr)) {
  if (!mDevice) throw OutOfMemoryException();
  mScene = rtcNewScene(mDevice);
  RTCGeometry const geometry = rtcNewGeometry(mDevice, RTC_GEOMETRY_TYPE_USER);
  rtcSetGeometryUserPrimitiveCount(geometry, unsigned(mItems.size()));
  rtcSetGeometryUserData(geometry, const_cast<TriangleGeometry*>(mItems.begin()));
  rtcSetGeometryBoundsFunction(geometry, Callbacks::getBounds, nullptr);
  rtcSetGeometryPointQueryFunction(geometry, Callbacks::measure);
  rtcSetGeometryIntersectFunction(geometry, Callbacks::countCrossing);
  rtcCommitGeometry(geometry);
  rtcAttachGeometry(mScene, geometry);
  rtcReleaseGeometry(geometry);
  rtcCommitScene(mScene);
  if (rtcGetDeviceError(mDevice) == RTC_ERROR_NONE) return;
  rtcReleaseScene(mScene);
  rtcReleaseDevice(mDevice);
  throw OutOfMemoryException();
}

SurfaceTree::~SurfaceTree() {
  rtcReleaseScene(mScene);
  rtcReleaseDevice(mDevice);
}

SurfaceTree::Nearest SurfaceTree::find(Pos const& point, float reach) const {
  Callbacks::Search search{mItems.begin(), point, {reach}};
  RTCPointQuery query{point.x, point.y, point.z, 0, reach};
  RTCPointQueryContext context;
  rtcInitPointQueryContext(&context);
  rtcPointQuery(mScene, &query, &context, nullptr, &search);
  return search.nearest;
}

// A ray out of a closed surface crosses it an odd number of times. One through an edge may count it twice or not at
// all, so three vote.
bool SurfaceTree::isAround(Pos const& point) const {
  int votes = 0;
  for (Dir const& direction : {Dir(0.36f, 0.48f, 0.8f), Dir(-0.64f, 0.6f, -0.48f), Dir(0.48f, -0.8f, 0.36f)}) {
    Callbacks::Crossings crossings;
    rtcInitIntersectContext(&crossings.context);
    RTCRayHit ray{};
    ray.ray.org_x = point.x, ray.ray.org_y = point.y, ray.ray.org_z = point.z;
    ray.ray.dir_x = direction.x, ray.ray.dir_y = direction.y, ray.ray.dir_z = direction.z;
    ray.ray.tfar = std::numeric_limits<float>::infinity();
    ray.ray.mask = ~0u;
    ray.hit.geomID = RTC_INVALID_GEOMETRY_ID;
    rtcIntersect1(mScene, &crossings.context, &ray);
    votes += crossings.count % 2;
  }
  return votes >= 2;
}

}
