/*
 * Tells how far the nearest of many triangles is from a point and on which side of it the point
 * lies, and whether closed surfaces enclose a point. The constructor sorts the finite items into
 * patches of at most 16 neighbours and hands each patch to Embree as one user primitive. Embree
 * walks its tree over the boxes of the patches and calls back: find() ends in
 * Callbacks::measure(), isAround() in Callbacks::countCrossing(). Later queries only read the
 * arrays and the scene; their own state lies on the stack, except for a hint that each thread
 * keeps.
 */
#include "tintora/SurfaceTree.h"

#include <embree3/rtcore.h>

#include <limits>

#include "kestal/Memory.h"
#include "tintora/MapMath.h"

namespace Kestal {

namespace {

// The point of a triangle that is nearest to the origin.
Pos getNearest(Pos const& a, Pos const& ab, Pos const& ac) {
  // Without a first edge the item is a segment along ac, or a point if that is zero too. For a =
  // (1, 0, 0) and ac = (-4, 0, 0) the fraction is 4 / 16, which leads to the origin itself.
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
  // The three beside values are the unscaled weights of the opposite corners: besideAb belongs to
  // c, besideAc to b and besideBc to a. One that is not positive means that the origin lies beyond
  // that edge.
  float const besideAb = fromA1 * fromB2 - fromB1 * fromA2;
  if (besideAb <= 0 && fromA1 >= 0 && fromB1 <= 0) return a + ab * (fromA1 / (fromA1 - fromB1));
  float const fromC1 = -dot(ab, c), fromC2 = -dot(ac, c);
  if (fromC2 >= 0 && fromC1 <= fromC2) return c;
  float const besideAc = fromC1 * fromA2 - fromA1 * fromC2;
  if (besideAc <= 0 && fromA2 >= 0 && fromC2 <= 0) return a + ac * (fromA2 / (fromA2 - fromC2));
  float const besideBc = fromB1 * fromC2 - fromC1 * fromB2, towardsC = fromB2 - fromB1, towardsB = fromC1 - fromC2;
  if (besideBc <= 0 && towardsC >= 0 && towardsB >= 0) return b + (c - b) * (towardsC / (towardsC + towardsB));
  // Here all three weights are positive. With a = (-1, -1, 2), ab = (4, 0, 0) and ac = (0, 4, 0)
  // they are 64, 64 and 128, so a quarter of each edge is added and the result is (0, 0, 2).
  float const scale = 1 / (besideAb + besideAc + besideBc);
  return a + ab * (besideAc * scale) + ac * (besideAb * scale);
}

bool isFinite(TriangleGeometry const& item) {
  // One sum is enough, as a NaN or an infinity survives each addition. Finite values so large that
  // their sum overflows are dropped too.
  Pos const sum = item.corner + item.edge1 + item.edge2;
  return std::isfinite(sum.x + sum.y + sum.z);
}

// Solves t * direction = corner + u * edge1 + v * edge2 by determinants and takes only t > 0, so
// what lies behind the origin does not count. Items with a zero edge have the determinant zero and
// are not crossed.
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
    SurfaceTree const& tree;
    Pos point;
    Nearest nearest;
    unsigned start, best;  // patches: the first one that was measured, and the one that holds the nearest surface

    // At an edge several surfaces are equally near: the one that lies most across the way there knows the side.
    static constexpr float SAME = 1.00001f;
    // Compares the reach with a lower bound for the distance to the patch, which is a disc with
    // some thickness. With low 0, high 1 and radius 2, a point at height 4 and 6 beside the axis
    // has gaps of 3 and 4, so nothing in there is nearer than 5.
    bool canImprove(Patch const& patch) const {
      Pos const way = point - patch.centre;
      // Rounding can leave a tiny negative difference near the axis, and its root would be NaN.
      float const height = dot(way, patch.axis), beside = std::sqrt(std::max(dot(way, way) - height * height, 0.f));
      float const over = std::max({height - patch.high, patch.low - height, 0.f});
      float const out = std::max(beside - patch.radius, 0.f), reach = nearest.distance * SAME;
      return over * over + out * out <= reach * reach;
    }
    void measure(unsigned patch) {
      float const before = nearest.distance;
      for (int i = tree.mPatches[patch].first; i < tree.mPatches[patch].last; ++i) measure(tree.mItems[i]);
      if (nearest.distance < before) best = patch;
    }
    void measure(TriangleGeometry const& item) {
      Pos const corner = item.corner - point;
      float const distance = getLength(getNearest(corner, item.edge1, item.edge2));
      // Put as a negation so that a NaN distance is turned away as well.
      if (!(distance <= nearest.distance * SAME)) return;
      Pos const normal = cross(item.edge1, item.edge2);
      // The signed height of the point over the triangle's plane, positive where edge1 x edge2
      // points. Segments and points have no plane and give 0.
      float const size = getLength(normal), height = size > 0 ? -dot(corner, normal) / size : 0;
      // A clearly nearer item replaces the height. One that is equally near does so only if its
      // height is larger without the sign: of -1 and 3 at a common edge the 3 stays, and the point
      // counts as in front.
      if (distance * SAME < nearest.distance || std::abs(height) > std::abs(nearest.height)) nearest.height = height;
      // An item within the tolerance may be slightly farther, which must not lengthen the
      // distance.
      nearest.distance = std::min(nearest.distance, distance);
    }
  };
  struct Crossings {
    RTCIntersectContext context;  // stands first: its address is all that a callback gets
    int count = 0;
  };

  // The primitive's ID is the index of its patch, here and in the other callbacks. The two zeros
  // fill the alignment members of the bounds.
  static void getBounds(RTCBoundsFunctionArguments const* call) {
    auto const& tree = *static_cast<SurfaceTree const*>(call->geometryUserPtr);
    BoundingBox<Pos> box;
    for (int i = tree.mPatches[call->primID].first; i < tree.mPatches[call->primID].last; ++i)
      for (Pos const& edge : {Pos(), tree.mItems[i].edge1, tree.mItems[i].edge2})
        box.extend(tree.mItems[i].corner + edge);
    *call->bounds_o = {box.min.x, box.min.y, box.min.z, 0, box.max.x, box.max.y, box.max.z, 0};
  }

  static bool measure(RTCPointQueryFunctionArguments* call) {
    Search& search = *static_cast<Search*>(call->userPtr);
    // find() has measured the start patch before the query, so it is left out here.
    if (call->primID == search.start || !search.canImprove(search.tree.mPatches[call->primID])) return false;
    search.measure(call->primID);
    float const radius = search.nearest.distance * Search::SAME;
    // True tells Embree that the query has shrunk, so it may only be returned after the radius was
    // changed.
    if (!(radius < call->query->radius)) return false;
    call->query->radius = radius;
    return true;
  }

  // Reports no hit to Embree: the ray keeps its infinite length, and the patches behind the first
  // crossing are visited too. A hit written to the ray would cut the count short.
  static void countCrossing(RTCIntersectFunctionNArguments const* call) {
    if (!call->valid[0]) return;
    auto const& tree = *static_cast<SurfaceTree const*>(call->geometryUserPtr);
    RTCRay const& ray = reinterpret_cast<RTCRayHit*>(call->rayhit)->ray;
    Pos const origin(ray.org_x, ray.org_y, ray.org_z), direction(ray.dir_x, ray.dir_y, ray.dir_z);
    int& count = reinterpret_cast<Crossings*>(call->context)->count;
    for (int i = tree.mPatches[call->primID].first; i < tree.mPatches[call->primID].last; ++i) {
      TriangleGeometry const& item = tree.mItems[i];
      count += isCrossedFromOrigin(direction, item.corner - origin, item.edge1, item.edge2);
    }
  }
};

// Halves along the longest side until few are left.
void SurfaceTree::addPatches(int first, int last) {
  constexpr int MOST = 16;
  if (last - first <= MOST) return mPatches.push_back(makePatch(first, last));
  BoundingBox<Pos> box;
  for (int i = first; i < last; ++i) box.extend(mItems[i].corner);
  Pos const size = box.max - box.min;
  // If two sides are equally long, x goes before y and y before z.
  float Pos::*const side = size.x >= size.y && size.x >= size.z ? &Pos::x : size.y >= size.z ? &Pos::y : &Pos::z;
  // Halving by number and not by place comes to an end even if all corners coincide. 40 items
  // become 20 and 20, then four patches of 10.
  int const middle = first + (last - first) / 2;
  // Only parts the smaller from the larger; neither half is sorted. Deeper calls move items just
  // within their own half, so the range of a finished patch stays true.
  std::nth_element(mItems.begin() + first, mItems.begin() + middle, mItems.begin() + last,
                   [&](auto const& a, auto const& b) { return a.corner.*side < b.corner.*side; });
  addPatches(first, middle);
  addPatches(middle, last);
}

SurfaceTree::Patch SurfaceTree::makePatch(int first, int last) const {
  Patch patch{first, last};
  Pos normal;
  for (int i = first; i < last; ++i) {
    // A cross product grows with the area, so large triangles turn the axis more. Opposite fronts
    // can cancel out and segments add nothing; then z serves, since the bounds hold for any axis
    // and are merely looser.
    normal = normal + cross(mItems[i].edge1, mItems[i].edge2);
    patch.centre = patch.centre + mItems[i].corner * (1 / float(last - first));
  }
  float const length = getLength(normal);
  patch.axis = length > 0 ? normal * (1 / length) : Pos(0, 0, 1);
  for (int i = first; i < last; ++i)
    for (Pos const& edge : {Pos(), mItems[i].edge1, mItems[i].edge2}) {
      // Centre and axis must be complete before this second pass, as low, high and radius are
      // measured from them.
      Pos const way = mItems[i].corner + edge - patch.centre;
      float const height = dot(way, patch.axis);
      patch.low = std::min(patch.low, height);
      patch.high = std::max(patch.high, height);
      patch.radius = std::max(patch.radius, getLength(way - patch.axis * height));
    }
  return patch;
}

SurfaceTree::SurfaceTree(ArrayView<TriangleGeometry const> items) {
  // What is not finite is nowhere.
  for (TriangleGeometry const& item : items)
    if (isFinite(item)) mItems.push_back(item);
  // Without items this still makes one empty patch, so find() has a patch to start with.
  addPatches(0, mItems.size());
  mDevice = rtcNewDevice(nullptr);
  if (!mDevice) throw OutOfMemoryException();
  mScene = rtcNewScene(mDevice);
  RTCGeometry const geometry = rtcNewGeometry(mDevice, RTC_GEOMETRY_TYPE_USER);
  rtcSetGeometryUserPrimitiveCount(geometry, unsigned(mPatches.size()));
  // The callbacks find the patches through this address, so the object has to stay where it is.
  rtcSetGeometryUserData(geometry, this);
  rtcSetGeometryBoundsFunction(geometry, Callbacks::getBounds, nullptr);
  rtcSetGeometryPointQueryFunction(geometry, Callbacks::measure);
  rtcSetGeometryIntersectFunction(geometry, Callbacks::countCrossing);
  rtcCommitGeometry(geometry);
  rtcAttachGeometry(mScene, geometry);
  rtcReleaseGeometry(geometry);
  // Builds the tree and calls getBounds() for that, hence mPatches must be final by now.
  rtcCommitScene(mScene);
  if (rtcGetDeviceError(mDevice) == RTC_ERROR_NONE) return;
  // The destructor does not run when a constructor throws, so both are released here.
  rtcReleaseScene(mScene);
  rtcReleaseDevice(mDevice);
  throw OutOfMemoryException();
}

SurfaceTree::~SurfaceTree() {
  rtcReleaseScene(mScene);
  rtcReleaseDevice(mDevice);
}

SurfaceTree::Nearest SurfaceTree::find(Pos const& point, float reach) const {
  // Points that are looked up one after the other mostly lie side by side.
  thread_local unsigned last = 0;
  // The hint is shared by all trees that this thread asks and may be out of range for this one. A
  // poor start costs only time: it sets the first limit, and the query still looks at the other
  // patches.
  unsigned const start = last < unsigned(mPatches.size()) ? last : 0;
  Callbacks::Search search{*this, point, {reach}, start, start};
  search.measure(start);
  // The first patch already narrows the search: with a reach of 10 and a distance of 2 found
  // there, the query begins with a radius of about 2.00002.
  RTCPointQuery query{point.x, point.y, point.z, 0, std::min(reach, search.nearest.distance * Callbacks::Search::SAME)};
  RTCPointQueryContext context;
  rtcInitPointQueryContext(&context);
  rtcPointQuery(mScene, &query, &context, nullptr, &search);
  last = search.best;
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
    // The braces above leave the mask zero, and an Embree built with ray masks would then skip the
    // geometry.
    ray.ray.mask = ~0u;
    ray.hit.geomID = RTC_INVALID_GEOMETRY_ID;
    rtcIntersect1(mScene, &crossings.context, &ray);
    // Odd counts vote for inside: 1, 2 and 3 crossings give two votes, which is enough.
    votes += crossings.count % 2;
  }
  return votes >= 2;
}

}
