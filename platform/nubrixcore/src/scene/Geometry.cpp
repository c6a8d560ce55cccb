/*
 * Answers ray queries through Embree and describes the surfaces found. The public searches build a
 * context and go through findNearest or findAny to askInstances, which searches either the top
 * scene or, for a short list of resting instances, those scenes whose boxes the ray crosses. Where
 * a visitor has a say, FilteredContext shows it surfaces while the search runs, and finish must
 * follow to bring its exception out. describe turns Embree's ids into a Hit, from which the other
 * methods read corners, texture coordinates, strand directions, components and visible edges.
 */
#include "nubrixcore/src/scene/Geometry.h"

#include <embree3/rtcore.h>

#include "nubrixcore/src/scene/SceneStore.h"

namespace Kestal::Nubrix {

namespace {

RTCRay makeQuery(Ray const& ray, RayMask mask) {
  // The order is that of RTCRay: origin, tnear, direction, time, tfar, mask, id, flags.
  return {ray.origin.x,
          ray.origin.y,
          ray.origin.z,
          ray.minDistance,
          ray.direction.x,
          ray.direction.y,
          ray.direction.z,
          ray.time,
          ray.maxDistance,
          uint32_t(mask),
          0,
          0};
}

// Which boxes a ray crosses.
class BoxTest {
 public:
  explicit BoxTest(Ray const& ray)
      : mOrigin(ray.origin), mInverse(invert(ray.direction.x), invert(ray.direction.y), invert(ray.direction.z)) {}

  // Within the distances that the query has left.
  bool crosses(BoundingBox<Pos> const& box, RTCRay const& query) const {
    // Distances to the two planes of each axis. The ray crosses the box if it has entered on all
    // axes before it leaves on one: entries at 1, 2 and 0 with exits at 5, 4 and 6 give first 2
    // and last 4.
    Pos const a = (box.min - mOrigin) * mInverse, b = (box.max - mOrigin) * mInverse;
    float const first = std::max(std::max(std::min(a.x, b.x), std::min(a.y, b.y)),
                                 std::max(std::min(a.z, b.z), query.tnear)),
                last = std::min(std::min(std::max(a.x, b.x), std::max(a.y, b.y)),
                                std::min(std::max(a.z, b.z), query.tfar));
    constexpr float ROUNDING = 1.000002f;  // flat boxes begin where they end
    return first <= last * ROUNDING;
  }

 private:
  static float invert(float length) {
    // Dividing by 0 would give infinity, and infinity times 0 is not a number when the origin lies
    // in a plane of the box. With this bound the inverse stays at a finite 1e18.
    constexpr float LEAST = 1e-18f;
    return 1 / (std::abs(length) < LEAST ? LEAST : length);
  }
  Pos mOrigin, mInverse;
};

void moveQuery(Ray const& ray, AffineTm const& worldToObject, RTCRay& query) {
  // The direction is not made unit length again, so distances mean the same in both spaces. For an
  // object scaled by 2 the direction is halved, and a hit at 10 stays at 10. That is why tnear and
  // tfar can carry over from instance to instance.
  auto const& m = worldToObject.m;
  Pos const& o = ray.origin;
  Dir const& d = ray.direction;
  query.org_x = m[0][0] * o.x + m[0][1] * o.y + m[0][2] * o.z + m[0][3];
  query.org_y = m[1][0] * o.x + m[1][1] * o.y + m[1][2] * o.z + m[1][3];
  query.org_z = m[2][0] * o.x + m[2][1] * o.y + m[2][2] * o.z + m[2][3];
  query.dir_x = m[0][0] * d.x + m[0][1] * d.y + m[0][2] * d.z;
  query.dir_y = m[1][0] * d.x + m[1][1] * d.y + m[1][2] * d.z;
  query.dir_z = m[2][0] * d.x + m[2][1] * d.y + m[2][2] * d.z;
}

// Where a time of the shutter falls between evenly spread samples.
struct TimeStep {
  // With fewer than two samples all three stay 0, which selects the only one.
  int first = 0, second = 0;
  float share = 0;
  TimeStep(float time, int sampleCount) {
    if (sampleCount < 2) return;
    // With three samples, time 0.75 gives place 1.5: first 1, second 2, share 0.5. Time 1 gives
    // first 1 and share 1, so second never runs past the end.
    float place = std::clamp(time, 0.f, 1.f) * float(sampleCount - 1);
    first = std::min(int(place), sampleCount - 2);
    second = first + 1;
    share = place - float(first);
  }
};

template<class T> T mixVectors(T const& a, T const& b, float share) { return a * (1 - share) + b * share; }

Pos getVertex(ObjectView const& view, int index, float time) {
  // The index must be valid in every sample; it is not tested here.
  TimeStep step(time, view.positions.size());
  auto at = [&](int sample) { return vectorCast<Pos>(view.positions[sample][index]); };
  return step.share > 0 ? mixVectors(at(step.first), at(step.second), step.share) : at(step.first);
}

// In object space; corners without a normal of their own take the face's.
StaticArray<Dir, 3> getCornerNormals(ObjectView const& view, TriangleObject::Triangle const& triangle, float time,
                                     Dir const& faceNormal) {
  // There must be at least one sample of normals. Mixed normals are not brought back to unit
  // length.
  TimeStep step(time, view.normals.size());
  uint32_t count = uint32_t(view.normals[0].size());
  StaticArray<Dir, 3> corners{};
  for (int corner = 0; corner < 3; ++corner) {
    uint32_t index = uint32_t(triangle.normal[corner]);
    // An index of -1 becomes the largest unsigned number, so it ends up here as well.
    if (index >= count)
      corners[corner] = faceNormal;
    else if (step.share > 0)
      corners[corner] =
          mixVectors(view.normals[step.first][index].toDir(), view.normals[step.second][index].toDir(), step.share);
    else
      corners[corner] = view.normals[step.first][index].toDir();
  }
  return corners;
}

// Interpolated normal of the corners in object space.
Dir getShadingNormal(ObjectView const& view, int primitive, float u, float v, float time, Dir const& faceNormal) {
  if (view.normals.empty() || view.normals[0].empty()) return faceNormal;  // no look at a triangle far off in memory
  TriangleObject::Triangle const& triangle = view.triangles[primitive];
  // True only if all three are -1; if just some are, getCornerNormals fills them in.
  if ((triangle.normal[0] & triangle.normal[1] & triangle.normal[2]) == -1) return faceNormal;
  if (view.normals.size() == 1) {
    // Many polygons are flat: their corners have the same one.
    auto const& normals = view.normals[0];
    uint32_t const a = uint32_t(triangle.normal[0]), b = uint32_t(triangle.normal[1]), c = uint32_t(triangle.normal[2]);
    // Testing the largest index covers all three, including negative ones, which are huge as
    // unsigned numbers. With equal normals, u and v make no difference.
    if (std::max({a, b, c}) < uint32_t(normals.size()) && normals[a] == normals[b] && normals[a] == normals[c])
      return normals[a].toDir();
  }
  StaticArray<Dir, 3> const corners = getCornerNormals(view, triangle, time, faceNormal);
  Dir normal = corners[0] * (1 - u - v) + corners[1] * u + corners[2] * v;
  // Opposed normals can cancel out; below a length of 1e-6 their direction means nothing. The
  // result is not unit length, so describe scales it.
  return dot(normal, normal) > 1e-12f ? normal : faceNormal;
}

// Joins the vertices of every triangle; the roots that remain are the parts, numbered in the order of the triangles.
void findComponents(ObjectView const& view, Stack<int>& ids) {
  int vertexCount = int(view.positions[0].size());
  // Each vertex points to a parent, and a root to itself. Two vertices belong together if they
  // lead to the same root.
  Stack<int> parent;
  parent.resize(vertexCount);
  for (int i = 0; i < vertexCount; ++i) parent[i] = i;
  // Halves the path while walking it, so that long chains do not slow down later searches.
  auto getRoot = [&](int i) {
    while (parent[i] != i) i = parent[i] = parent[parent[i]];
    return i;
  };
  auto getFirst = [&](TriangleObject::Triangle const& triangle) {
    return unsigned(triangle.vertex[0]) < unsigned(vertexCount) ? triangle.vertex[0] : -1;
  };
  for (TriangleObject::Triangle const& triangle : view.triangles)
    for (int corner : {1, 2})
      if (getFirst(triangle) >= 0 && unsigned(triangle.vertex[corner]) < unsigned(vertexCount))
        parent[getRoot(triangle.vertex[corner])] = getRoot(triangle.vertex[0]);

  // Counted from 1, as 0 means that the root has no number yet; the ids are one less. Triangles 0
  // 1 2, 3 4 5 and 2 1 6 get the ids 0, 1 and 0.
  Stack<int> numbers;
  numbers.resize(vertexCount);
  int count = 0;
  for (TriangleObject::Triangle const& triangle : view.triangles) {
    int first = getFirst(triangle);
    int& number = first < 0 ? count : numbers[getRoot(first)];
    if (first >= 0 && number == 0) number = ++count;
    ids.push_back(number - (first >= 0));
  }
}

}

Geometry::~Geometry() {
  if (mTopScene) rtcReleaseScene(mTopScene);
}

// False for a ray that is not a number, too.
bool Geometry::isInReach(Ray const& ray) const {
  // maxDistance is compared only with minDistance, so it may be infinite.
  return std::abs(ray.origin.x) + std::abs(ray.origin.y) + std::abs(ray.origin.z) + dot(ray.direction, ray.direction) <=
             mReach &&
         ray.minDistance <= ray.maxDistance;
}

void Geometry::boxInstances() {
  // An empty list tells askInstances to use the top scene.
  mBoxed.clear();
  for (int place = 0; place < int(mPlacements.size()); ++place) {
    if (!mPlacements[place].isInTree) continue;
    SceneInstance const& instance = mScene.instances[place];
    // A box holds for one position only. A single moving instance, or one more than the list
    // takes, therefore sends all rays to the top scene.
    if (mBoxed.size() == BoxedInstance::MOST || !instance.motion.empty()) return mBoxed.clear();
    BoundingBox<Pos> box;
    auto const& [min, max] = instance.geometry->bounds;
    // The bits of corner choose max or min per axis: 5 means max.x, min.y, max.z. All eight are
    // needed, since after a rotation any of them may reach out farthest.
    for (int corner = 0; corner < 8; ++corner)
      box.extend(instance.objectToWorld.transformPoint(
          {corner & 1 ? max.x : min.x, corner & 2 ? max.y : min.y, corner & 4 ? max.z : min.z}));
    // Rounding must not cut anything off.
    float const margin = 1e-6f * std::max({-box.min.x, -box.min.y, -box.min.z, box.max.x, box.max.y, box.max.z, 0.f});
    box = {box.min - Pos(margin, margin, margin), box.max + Pos(margin, margin, margin)};
    mBoxed.push_back(
        {instance.geometry, place, instance.mask, instance.objectToWorld == AffineTm(), instance.worldToObject, box});
  }
}

// Asks the scene of every instance that the ray may meet, with the query in that scene's space, until the answer is
// enough.
template<class Ask>
void Geometry::askInstances(Ray const& ray, RTCRay& query, RTCIntersectContext& context, Ask const& ask) const {
  // Embree goes through the instances by itself here, so one call is enough.
  if (mBoxed.empty()) {
    ask(mTopScene, context);
    return;
  }
  BoxTest const test(ray);
  for (BoxedInstance const& instance : mBoxed) {
    // In a search for the nearest surface, each hit shortens query.tfar, so boxes that lie wholly
    // behind it are skipped.
    if (!(uint32_t(instance.mask) & query.mask) || !test.crosses(instance.box, query)) continue;
    if (!instance.isAtOrigin) moveQuery(ray, instance.worldToObject, query);
    context.instID[0] = unsigned(instance.place);  // Embree copies it into the hit
    if (ask(instance.geometry->scene, context)) return;
    // The default transform is the identity. It puts the query back into world space, because the
    // next instance may be at the origin and would use it unchanged.
    if (!instance.isAtOrigin) moveQuery(ray, {}, query);
  }
}

// Shows a visitor the surfaces that a search comes across. No exception may pass through Embree: the first one ends the
// search and goes on after it.
struct Geometry::FilteredContext : RTCIntersectContext {
  FilteredContext(Geometry const& geometry, Ray const& ray, Visitor* visitor, RayMask shown,
                  Hit const* except = nullptr)
      : geometry(geometry), ray(ray), visitor(visitor), shown(shown), except(except) {
    // Has to come before filter is set, since it resets the context.
    rtcInitIntersectContext(this);
    if (visitor) filter = &decide;
  }
  void finish() const {
    if (problem) std::rethrow_exception(problem);
  }

  Geometry const& geometry;
  Ray const& ray;
  Visitor* const visitor;
  RayMask const shown;
  Hit const* const except;  // is passed
  std::exception_ptr problem;

 private:
  static void decide(RTCFilterFunctionNArguments const* met) {
    // Embree hands back the context that it was given, and this struct derives from it.
    auto& self = *static_cast<FilteredContext*>(met->context);
    auto const& found = *reinterpret_cast<RTCHit const*>(met->hit);
    RayMask const mask = self.geometry.mPlacements[found.instID[0]].mask;
    // Leaving valid alone accepts the hit. So an instance outside `shown` counts without a
    // question, and after an exception the visitor is not asked again.
    if (!(uint32_t(mask) & uint32_t(self.shown)) || self.problem) return;
    if (self.except && int(found.primID) == self.except->primitive && int(found.geomID) == self.except->object &&
        int(found.instID[0]) == self.except->instance) {
      // With valid cleared, Embree goes on as if the surface were not there.
      met->valid[0] = 0;
      return;
    }
    try {
      Hit hit;
      // While the filter runs, tfar is the distance of the surface in question. The position needs
      // the ray in world space, which Embree's moved copy is not.
      self.geometry.describe(self.ray, found, reinterpret_cast<RTCRay const*>(met->ray)->tfar, hit);
      if (!self.visitor->stopsAt(hit)) met->valid[0] = 0;
    } catch (...) { self.problem = std::current_exception(); }
  }
};

bool Geometry::trace(Ray const& ray, Hit& hit, RayMask mask, Visitor* visitor) const {
  // Without cut-outs there is nothing to ask, and the search is spared the callbacks.
  FilteredContext context(*this, ray, mHasCutOuts ? visitor : nullptr, RayMask::CutOut);
  bool const isFound = findNearest(ray, mask, context, hit);
  // Without this call, an exception of the visitor would be lost and the result taken as good.
  context.finish();
  return isFound;
}

bool Geometry::findTouching(Hit const& hit, Hit& other, Visitor& visitor) const {
  Dir const& normal = hit.geometryNormal;
  // Two epsilons against the normal are enough to meet a surface that practically coincides with
  // this one. The hit's own primitive is passed by its ids, as distance could not tell the two
  // apart.
  Ray const probe{hit.getOrigin(normal), 0, -normal, 2 * hit.epsilon, hit.time};
  FilteredContext context(*this, probe, &visitor, RayMask::All, &hit);
  bool const isFound = findNearest(probe, RayMask::All, context, other);
  context.finish();
  return isFound;
}

bool Geometry::findNearest(Ray const& ray, RayMask mask, RTCIntersectContext& context, Hit& hit) const {
  // Maps may ask while the geometry is being displaced: then there is none.
  if (!mTopScene || !isInReach(ray)) return false;
  RTCRayHit query;
  query.ray = makeQuery(ray, mask);
  // Embree writes the ids only when it finds something, so this value still stands after a miss.
  query.hit.geomID = query.hit.instID[0] = RTC_INVALID_GEOMETRY_ID;
  askInstances(ray, query.ray, context, [&query](RTCScene scene, RTCIntersectContext& context) {
    rtcIntersect1(scene, &context, &query);
    return false;  // another may be nearer
  });
  // After a miss, the caller's hit is left as it was.
  if (query.hit.geomID == RTC_INVALID_GEOMETRY_ID) return false;
  describe(ray, query.hit, query.ray.tfar, hit);
  return true;
}

void Geometry::describe(Ray const& ray, RTCHit const& found, float distance, Hit& hit) const {
  // Where and what.
  hit.distance = distance;
  // The distance holds in world space too, whichever instance space it was found in.
  hit.position = {ray.origin.x + ray.direction.x * hit.distance, ray.origin.y + ray.direction.y * hit.distance,
                  ray.origin.z + ray.direction.z * hit.distance};
  hit.u = found.u;
  hit.v = found.v;
  hit.instance = int(found.instID[0]);
  hit.object = int(found.geomID);
  hit.primitive = int(found.primID);
  hit.time = ray.time;
  SceneInstance const& instance = mScene.instances[hit.instance];
  ObjectView const& view = instance.getObject(hit.object);
  // Hair has its materials by strand, and x of a segment is the strand's index.
  hit.material = view.getMaterialId(view.kind == PrimitiveKind::Hair ? view.segments[hit.primitive].x : hit.primitive);

  // The front is where the stored normals point.
  Dir geometryNormal{found.Ng_x, found.Ng_y, found.Ng_z}, normal = geometryNormal;
  if (view.kind == PrimitiveKind::Triangle) {
    geometryNormal = toUnit(geometryNormal);
    normal = getShadingNormal(view, hit.primitive, hit.u, hit.v, ray.time, geometryNormal);
    if (dot(normal, geometryNormal) < 0) geometryNormal = -geometryNormal;
  }
  // Normals take the inverse transform, or they would lean over on unevenly scaled objects. A
  // resting instance has it stored; for a moving one it is computed for the time of the ray.
  if (instance.motion.empty()) {
    hit.geometryNormal = hit.normal = toUnit(transformNormal(instance.worldToObject, geometryNormal));
    // Needed only if the shading normal differs from the face's; otherwise one transform serves
    // both.
    if (!(normal == geometryNormal)) hit.normal = toUnit(transformNormal(instance.worldToObject, normal));
  } else {
    AffineTm worldToObject = instance.getObjectToWorld(ray.time).inverse();
    hit.geometryNormal = toUnit(transformNormal(worldToObject, geometryNormal));
    hit.normal = toUnit(transformNormal(worldToObject, normal));
  }
  hit.backside = dot(ray.direction, hit.geometryNormal) > 0;

  // Rounding grows with the coordinates and with the length of the ray.
  Pos const& p = hit.position;
  // At position (1, 2, 300) and distance 50 the extent is 300. A positive rayEpsilon in the
  // settings takes the place of this estimate.
  float extent = std::max({std::abs(p.x), std::abs(p.y), std::abs(p.z), hit.distance});
  hit.epsilon = mScene.settings.rayEpsilon > 0 ? mScene.settings.rayEpsilon : extent * Hit::ROUNDING;
}

bool Geometry::findAny(Ray const& ray, RTCIntersectContext& context) const {
  if (!mTopScene || !isInReach(ray)) return false;
  RTCRay query = makeQuery(ray, RayMask::All);
  // rtcOccluded1 sets tfar to minus infinity when something blocks the ray. Any blocker will do,
  // so the first one ends the loop over the instances.
  askInstances(ray, query, context, [&query](RTCScene scene, RTCIntersectContext& context) {
    rtcOccluded1(scene, &context, &query);
    return query.tfar < 0;
  });
  return query.tfar < 0;
}

bool Geometry::isOccluded(Ray const& ray) const {
  RTCIntersectContext context;
  rtcInitIntersectContext(&context);
  return findAny(ray, context);
}

bool Geometry::isOccluded(Ray const& ray, Visitor& visitor) const {
  // Instances that are neither cut out nor transparent block at once; the visitor is asked only
  // about the others.
  FilteredContext context(*this, ray, mHasCutOuts || mHasTransparent ? &visitor : nullptr,
                          RayMask(uint32_t(RayMask::CutOut) | uint32_t(RayMask::Transparent)));
  bool const isBlocked = findAny(ray, context);
  context.finish();
  return isBlocked;
}

ObjectView const& Geometry::getObject(Hit const& hit) const { return getInstance(hit).getObject(hit.object); }
SceneInstance const& Geometry::getInstance(Hit const& hit) const { return mScene.instances[hit.instance]; }

StaticArray<Pos, 3> Geometry::getTriangle(int instance, int object, int primitive, float time) const {
  SceneInstance const& placement = mScene.instances[instance];
  ObjectView const& view = placement.getObject(object);
  // Other kinds give three zero points, and a corner whose index is out of range stays at zero as
  // well.
  if (view.kind != PrimitiveKind::Triangle) return {};
  TriangleObject::Triangle const& triangle = view.triangles[primitive];
  AffineTm objectToWorld = placement.getObjectToWorld(time);
  StaticArray<Pos, 3> corners{};
  for (int corner = 0; corner < 3; ++corner)
    if (uint32_t(triangle.vertex[corner]) < view.positions[0].size())
      corners[corner] = objectToWorld.transformPoint(getVertex(view, triangle.vertex[corner], time));
  return corners;
}

// The surface that touches the planes across the corners' normals: each corner lifts the point to its own plane, by its
// share of the triangle.
Dir Geometry::getBulge(Hit const& hit) const {
  ObjectView const& view = getObject(hit);
  if (view.kind != PrimitiveKind::Triangle || view.normals.empty() || view.normals[0].empty()) return {};
  TriangleObject::Triangle const& triangle = view.triangles[hit.primitive];
  StaticArray<Dir, 3> const normals = getCornerNormals(view, triangle, hit.time, {});
  StaticArray<Pos, 3> corners{};
  for (int i = 0; i < 3; ++i) corners[i] = getVertex(view, triangle.vertex[i], hit.time);
  float const shares[3] = {1 - hit.u - hit.v, hit.u, hit.v};
  Pos const point = corners[0] * shares[0] + corners[1] * shares[1] + corners[2] * shares[2];
  Dir bulge;
  for (int i = 0; i < 3; ++i) {
    Dir const normal = toUnit(normals[i]);
    // Positive if the point lies below the corner's plane; the other planes would push it inwards
    // and are left out. Halfway between two corners whose planes are both 0.1 above, it is lifted
    // by 0.05 along each normal.
    float const depth = -dot(vectorCast<Dir>(point - corners[i]), normal);
    if (depth > 0) bulge = bulge + normal * (depth * shares[i]);
  }
  // An offset, not a normal: it is turned and scaled like the object, without the translation, and
  // its length matters.
  auto const& m = getInstance(hit).getObjectToWorld(hit.time).m;
  return {m[0][0] * bulge.x + m[0][1] * bulge.y + m[0][2] * bulge.z,
          m[1][0] * bulge.x + m[1][1] * bulge.y + m[1][2] * bulge.z,
          m[2][0] * bulge.x + m[2][1] * bulge.y + m[2][2] * bulge.z};
}

Optional<StaticArray<Pos, 3>> Geometry::getTriangleUvws(Hit const& hit, int channel) const {
  ObjectView const& view = getObject(hit);
  // A negative channel fails this test too, since it is compared as unsigned. Whatever is missing
  // here or below, the result is empty and never half filled.
  if (view.kind != PrimitiveKind::Triangle || unsigned(channel) >= unsigned(view.mappings.size())) return {};
  MappingView const& mapping = view.mappings[channel];
  // Mappings are listed by source triangle, so all parts of a displaced one share an entry.
  int source = view.getSourcePrimitive(hit.primitive);
  if (size_t(source) >= mapping.indices.size()) return {};
  StaticArray<Pos, 3> uvws{};
  for (int corner = 0; corner < 3; ++corner) {
    uint32_t index = uint32_t(mapping.indices[source][corner]);
    if (index >= mapping.uvws.size()) return {};
    uvws[corner] = vectorCast<Pos>(mapping.uvws[index]);
  }
  if (view.sourcePlaces.empty()) return uvws;
  // The part of a displaced triangle has its own piece of the texture.
  StaticArray<Pos, 3> piece{};
  for (int corner = 0; corner < 3; ++corner) {
    // A corner with place (0.5, 0) lies halfway between source corners 0 and 1 and gets the mean
    // of their coordinates.
    Vector2 place = view.sourcePlaces[hit.primitive][corner];
    piece[corner] = uvws[0] * (1 - place.x - place.y) + uvws[1] * place.x + uvws[2] * place.y;
  }
  return piece;
}

Pos Geometry::getUvw(Hit const& hit, int channel) const {
  ObjectView const& view = getObject(hit);
  if (view.kind == PrimitiveKind::Hair) {
    // The place on the scalp, and how far along the strand.
    auto [strandIndex, point] = view.segments[hit.primitive];
    auto [first, count] = view.strands[strandIndex];
    // On a strand of 5 points, the middle of the segment that begins at the third one gives (2 +
    // 0.5) / 4 = 0.625. The lower bound avoids a division by 0 for a single point.
    Pos uvw{0, 0, (float(point - first) + hit.u) / float(std::max(count - 1, 1))};
    if (unsigned(channel) >= unsigned(view.mappings.size())) return uvw;
    MappingView const& mapping = view.mappings[channel];
    if (size_t(strandIndex) >= mapping.firstVertices.size()) return uvw;
    uint32_t root = uint32_t(mapping.firstVertices[strandIndex]);
    // The whole strand takes x and y from its root; without a usable mapping they stay 0.
    if (root < mapping.uvws.size()) uvw.x = mapping.uvws[root].x, uvw.y = mapping.uvws[root].y;
    return uvw;
  }
  auto uvws = getTriangleUvws(hit, channel);
  if (!uvws) return {};
  return (*uvws)[0] * (1 - hit.u - hit.v) + (*uvws)[1] * hit.u + (*uvws)[2] * hit.v;
}

bool Geometry::getUvTangents(Hit const& hit, int channel, Dir& dU, Dir& dV) const {
  auto uvws = getTriangleUvws(hit, channel);
  if (!uvws) return false;
  auto corners = getTriangle(hit.instance, hit.object, hit.primitive, hit.time);
  Pos edge1 = corners[1] - corners[0], edge2 = corners[2] - corners[0];
  Pos uv1 = (*uvws)[1] - (*uvws)[0], uv2 = (*uvws)[2] - (*uvws)[0];
  // Solves edge = uv.x * dU + uv.y * dV for both edges. With uv1 = (1, 0) and uv2 = (0, 1) the
  // determinant is 1, so dU is edge1 and dV is edge2. Neither is made unit length: they tell how
  // far one unit of U or V reaches in world space.
  float determinant = uv1.x * uv2.y - uv1.y * uv2.x;
  // If the three places lie on a line, there is no solution, and dU and dV are left as they were.
  if (std::abs(determinant) < 1e-20f) return false;
  dU = vectorCast<Dir>((edge1 * uv2.y - edge2 * uv1.y) * (1 / determinant));
  dV = vectorCast<Dir>((edge2 * uv1.x - edge1 * uv2.x) * (1 / determinant));
  return true;
}

Dir Geometry::getStrandDirection(Hit const& hit) const {
  ObjectView const& view = getObject(hit);
  if (view.kind != PrimitiveKind::Hair) return {};
  TimeStep step(hit.time, view.spheres.size());
  auto getPoint = [&](int index) {
    auto at = [&](int sample) {
      Float4 const& sphere = view.spheres[sample][index];
      // The fourth number is not part of the position.
      return Pos(sphere[0], sphere[1], sphere[2]);
    };
    return getInstance(hit).getObjectToWorld(hit.time).transformPoint(
        mixVectors(at(step.first), at(step.second), step.share));
  };
  // The direction is that of the straight line to the next point, so it is the same along the
  // whole segment.
  int const first = view.segments[hit.primitive].y;
  return toUnit(vectorCast<Dir>(getPoint(first + 1) - getPoint(first)));
}

Optional<int> Geometry::getMeshComponent(Hit const& hit) const {
  ObjectView const& view = getObject(hit);
  if (!view.components) return {};
  // Computed when first asked for. If several threads ask at once, one does the work and the
  // others wait; afterwards the ids are only read.
  std::call_once(view.components->once, [&view] { findComponents(view, view.components->ids); });
  return view.components->ids[hit.primitive];
}

uint8_t const* Geometry::getVisibleEdges(Hit const& hit) const {
  // The caller gets a pointer, so it must lead to something that lasts: entry n holds n.
  static constexpr uint8_t ANSWERS[] = {0, 1, 2, 3, 4, 5, 6, 7};
  ObjectView const& view = getObject(hit);
  if (view.kind != PrimitiveKind::Triangle) return nullptr;
  int const source = view.getSourcePrimitive(hit.primitive);
  // A triangle without an entry counts as having all three edges visible.
  int const visible = size_t(source) < view.edges.size() ? view.edges[source].bits & 7 : 7;
  if (view.sourcePlaces.empty()) return &ANSWERS[visible];

  // The part of a displaced triangle has those of its edges that lie on a visible one: there, the barycentric of the
  // opposite corner is 0.
  auto isOn = [](Vector2 const& place, int edge) {
    return std::abs(edge == 0 ? 1 - place.x - place.y : edge == 1 ? place.x : place.y) < 1e-5f;
  };
  // Bit n stands for the edge opposite corner n. Take the part at (0, 0), (0.5, 0), (0, 0.5) of a
  // triangle with all edges visible: its edge opposite corner 0 runs through the inside and is
  // hidden, the other two lie on source edges, and the result is 6.
  StaticArray<Vector2, 3> const& places = view.sourcePlaces[hit.primitive];
  int result = 0;
  for (int corner = 0; corner < 3; ++corner)
    for (int edge = 0; edge < 3; ++edge)
      if (visible >> edge & 1 && isOn(places[(corner + 1) % 3], edge) && isOn(places[(corner + 2) % 3], edge))
        result |= 1 << corner;
  return &ANSWERS[result];
}

AffineTm SceneInstance::getObjectToWorld(float time) const {
  TimeStep step(time, motion.size());
  // Once there are motion samples, objectToWorld is no longer looked at.
  if (motion.empty()) return objectToWorld;
  if (step.share == 0) return motion[step.first];
  AffineTm result;
  // The entries are mixed one by one, so every point moves in a straight line from one sample to
  // the next.
  for (int row = 0; row < 3; ++row)
    for (int column = 0; column < 4; ++column)
      result.m[row][column] =
          motion[step.first].m[row][column] * (1 - step.share) + motion[step.second].m[row][column] * step.share;
  return result;
}

}
