/*
 * Collects the glowing surfaces as emitters, one for each glowing material of an instance, and
 * puts those with power into a binary tree that leads samples to the lamps that matter at a point.
 * update() builds or refreshes both and has to finish before lamps are chosen. For a sample,
 * choose() walks down the tree, favour() may bend the numbers towards what a shiny surface
 * mirrors, place() turns them into a point and getRadiance() asks the material. For a ray that met
 * a lamp, find() and getProbability() go the opposite way and must arrive at the chance that
 * choose() used.
 */
#include "nubrixcore/src/lights/NearLights.h"

#include "nubrixcore/src/basics/RunOnWorkers.h"
#include "nubrixcore/src/lights/SampleShares.h"
#include "nubrixcore/src/materials/MaterialSlots.h"
#include "nubrixcore/src/materials/Microfacet.h"
#include "nubrixcore/src/materials/ShadeContext.h"
#include "tintora/MapMath.h"

namespace Kestal::Nubrix {
namespace {

using Microfacet::PI;

float getDeterminant(AffineTm const& t) {
  auto const& m = t.m;
  return m[0][0] * (m[1][1] * m[2][2] - m[1][2] * m[2][1]) - m[0][1] * (m[1][0] * m[2][2] - m[1][2] * m[2][0]) +
         m[0][2] * (m[1][0] * m[2][1] - m[1][1] * m[2][0]);
}

bool isSameWay(Dir const& a, Dir const& b) { return dot(a, b) > 0.999f; }

// The front lies where the stored normals point (as Geometry::trace decides).
float getFrontSide(SceneInstance const& instance, ObjectView const& view, int primitive) {
  // The corners below are compared before the instance's transform, and a transform that mirrors
  // turns their winding round.
  float mirrored = getDeterminant(instance.objectToWorld) < 0 ? -1.f : 1.f;
  TriangleObject::Triangle const& triangle = view.triangles[primitive];
  if (view.normals.empty()) return mirrored;
  Pos corner[3];
  Dir sum;
  for (int i = 0; i < 3; ++i) {
    corner[i] = vectorCast<Pos>(view.positions[0][triangle.vertex[i]]);
    if (uint32_t(triangle.normal[i]) < view.normals[0].size()) sum = sum + view.normals[0][triangle.normal[i]].toDir();
  }
  // The front agrees with the winding unless the stored normals point the other way. A sum of zero
  // decides nothing and keeps the winding.
  Pos face = cross(corner[1] - corner[0], corner[2] - corner[0]);
  return dot(vectorCast<Dir>(face), sum) < 0 ? -mirrored : mirrored;
}

}

// ---- building ----

void NearLights::update(Scheduler& scheduler, std::atomic<bool> const& cancelled) {
  mFirstEmitters.resize(size_t(mScene.instances.size()), -1);
  // A cancelled run leaves this false, and the next call then starts from nothing.
  bool const isKept = std::exchange(mIsComplete, false);  // until all is done
  if (!isKept) {
    mEmitters.clear();
    mTriangles.clear();
    mHasMoving = false;
    std::ranges::fill(mFirstEmitters, -1);
    for (int instance : mScene.glowingInstances) {
      if (cancelled) return;
      addEmitters(instance);
    }
  }

  // How bright they are; a map may have looked at what changed elsewhere.
  std::vector<int> asked;
  for (int i = 0; i < int(mEmitters.size()); ++i)
    if (mEmitters[i].area > 0 && (!isKept || mEmitters[i].surface->usesMaps)) asked.push_back(i);
  // A fresh build needs its tree in any case; a kept one is built again when some power has
  // changed.
  std::atomic<bool> isOther{!isKept};
  runOnWorkers(scheduler, int(asked.size()), 1, [&](int i) {
    if (cancelled) return;
    Emitter& emitter = mEmitters[asked[i]];
    float power = emitter.area * getMeanRadiance(emitter);
    if (!std::isfinite(power)) power = 0;  // only rays that meet it see it
    if (std::exchange(emitter.power, power) != power) isOther = true;
  });
  if (cancelled) return;
  mIsComplete = true;
  if (!isOther) return;

  std::vector<int> sampled;
  for (int i = 0; i < int(mEmitters.size()); ++i)
    if (mEmitters[i].power > 0) sampled.push_back(i);
  mTree.clear();
  mTree.reserve(sampled.size() * 2);
  if (!sampled.empty()) buildTree(sampled.data(), sampled.data() + sampled.size(), 0, 0);
}

void NearLights::addEmitters(int index) {
  SceneInstance const& instance = mScene.instances[index];
  mFirstEmitters[index] = int(mEmitters.size());
  for (int id = 0; id < instance.materials.size(); ++id) {
    CompiledMaterial const* seen = instance.materials[id]->forRay[int(RayType::normal)];
    CompiledEmission const* emission = instance.materials[id]->emission;
    if (!emission) continue;
    mHasMoving |= instance.moves;
    Emitter emitter;
    emitter.instance = index;
    emitter.material = id;
    emitter.surface = seen;
    emitter.emission = emission;
    CompiledMaterial const* const* const forRay = instance.materials[id]->forRay;
    emitter.isSeenByAll = seen == forRay[int(RayType::reflected)] && seen == forRay[int(RayType::refracted)];
    emitter.firstTriangle = int(mTriangles.size());
    // Without this the area stays 0 and the lamp gets no samples, but it remains in the list for
    // find().
    if (seen && seen->emission && emission->isSampled)
      for (int object = 0; object < instance.getObjectCount(); ++object)
        addMesh(emitter, instance.getObject(object), object);
    // addMesh() has left plain areas in areaSoFar; now they become running shares of the whole: 1,
    // 3 and 4 turn into 0.125, 0.5 and 1. joinTriangles() below reads them.
    float soFar = 0;
    for (int i = emitter.firstTriangle; i < int(mTriangles.size()); ++i)
      mTriangles[i].areaSoFar = soFar += mTriangles[i].areaSoFar / std::max(emitter.area, 1e-30f);
    if (emitter.triangleCount == 2) joinTriangles(emitter);
    if (!emission->isTwoSided && !instance.moves) emitter.facing = getFacing(emitter);
    mEmitters.push_back(std::move(emitter));
  }
}

Dir NearLights::getFacing(Emitter const& emitter) const {
  Dir facing;
  for (int i = emitter.firstTriangle; i < emitter.firstTriangle + emitter.triangleCount; ++i) {
    StaticArray<Pos, 3> const& corner = mTriangles[i].corners;
    Pos const face = cross(corner[1] - corner[0], corner[2] - corner[0]) * mTriangles[i].side;
    Dir const normal = Microfacet::normalized(vectorCast<Dir>(face * (1 / getLength(face))));
    if (i == emitter.firstTriangle) facing = normal;
    // About 2.6 degrees are allowed, against the first triangle. A lamp that faces several ways
    // has a zero direction, and so has a sphere, for which the loop does not run.
    if (!isSameWay(normal, facing)) return {};
  }
  return facing;
}

// Places on one area are spread more evenly than on two.
void NearLights::joinTriangles(Emitter& emitter) const {
  EmitterTriangle const* const triangles = &mTriangles[emitter.firstTriangle];
  // The halves of the square of numbers are equally large, so the triangles must be too: the first
  // has to hold half the area.
  if (std::abs(triangles[0].areaSoFar - 0.5f) > 1e-4f) return;
  StaticArray<Pos, 3> const &a = triangles[0].corners, &b = triangles[1].corners;
  // They must share an edge, run through in opposite directions; i and j are the corners off that
  // edge. For (A, B, C) and (C, B, D) these are A and D, so the tips are 0 and 2.
  for (int i = 0; i < 3; ++i)
    for (int j = 0; j < 3; ++j)
      if (a[(i + 1) % 3] == b[(j + 2) % 3] && a[(i + 2) % 3] == b[(j + 1) % 3]) {
        emitter.tips[0] = i;
        emitter.tips[1] = j;
        return;
      }
}

void NearLights::addMesh(Emitter& emitter, ObjectView const& view, int object) {
  SceneInstance const& instance = mScene.instances[emitter.instance];
  if (view.kind == PrimitiveKind::Sphere && emitter.triangleCount == 0 && view.getMaterialId(0) == emitter.material) {
    auto const& m = instance.objectToWorld.m;
    float radii[3];
    // The columns' lengths are the radii along the axes. A stretched sphere adds no area and so
    // gets no samples, since place() draws on round ones.
    for (int i = 0; i < 3; ++i) radii[i] = std::sqrt(m[0][i] * m[0][i] + m[1][i] * m[1][i] + m[2][i] * m[2][i]);
    float radius = radii[0];
    if (std::abs(radii[1] - radius) > 1e-3f * radius || std::abs(radii[2] - radius) > 1e-3f * radius) return;
    emitter.center = {m[0][3], m[1][3], m[2][3]};
    emitter.radius = radius;
    emitter.area = 4 * PI * radius * radius;
    emitter.bounds.extend(emitter.center - Pos(radius, radius, radius));
    emitter.bounds.extend(emitter.center + Pos(radius, radius, radius));
    return;
  }
  if (view.kind != PrimitiveKind::Triangle || emitter.radius > 0) return;
  for (int primitive = 0; primitive < int(view.primitiveCount); ++primitive) {
    if (view.getMaterialId(primitive) != emitter.material) continue;
    auto corner = mScene.geometry.getTriangle(emitter.instance, object, primitive, 0);
    float area = getLength(cross(corner[1] - corner[0], corner[2] - corner[0])) / 2;
    if (!(area > 0) || !std::isfinite(area)) continue;
    for (Pos const& p : corner) emitter.bounds.extend(p);
    emitter.area += area;
    ++emitter.triangleCount;
    mTriangles.push_back({object, primitive, area, getFrontSide(instance, view, primitive), corner});
  }
}

// A few looks at the surface; the exact value only steers the samples.
float NearLights::getMeanRadiance(Emitter const& emitter) const {
  int count = emitter.emission->color.usesMap() ? 16 : 1;
  CameraSample camera;
  // Seeded by the lamp, so that one that has not changed can give the same power again and
  // update() may keep its tree.
  Sampler sampler(0, 1, {emitter.instance, emitter.material}, 0);
  float sum = 0;
  // A place outside the bounds, from where place() can draw on a sphere as well: bounds from 0 to
  // 2 give 5.
  Pos far = emitter.bounds.max + (emitter.bounds.max - emitter.bounds.min) + Pos(1, 1, 1);
  for (int i = 0; i < count; ++i) {
    Hit hit;
    float density, choice = sampler.next();
    if (!place(emitter, far, 0, choice, sampler.next2(), hit, density)) continue;
    hit.backside = false;
    sum += MapMath::luminance(getRadiance(emitter, hit, hit.geometryNormal, camera, sampler));
  }
  // A lamp that was dark at these looks still gets a few samples. The looks go along the normal;
  // an exponent of 2 halves what they found.
  return std::max(sum / float(count), 1e-6f) / (1 + emitter.emission->exponent / 2);
}

int NearLights::buildTree(int* first, int* last, uint64_t branches, int depth) {
  int index = int(mTree.size());
  // The node takes its number before its children, so the root is 0.
  mTree.emplace_back();
  BoundingBox<Pos> bounds, centers;
  TreeNode node;
  node.facing = mEmitters[*first].facing;
  for (int* i = first; i != last; ++i) {
    Emitter const& emitter = mEmitters[*i];
    bounds.extend(emitter.bounds.min);
    bounds.extend(emitter.bounds.max);
    centers.extend((emitter.bounds.min + emitter.bounds.max) * 0.5f);
    node.power += emitter.power;
    if (!isSameWay(emitter.facing, node.facing)) node.facing = {};
  }
  node.center = (bounds.min + bounds.max) * 0.5f;
  Pos half = bounds.max - node.center;
  node.radius = std::max(getLength(half), 1e-6f);
  if (last - first == 1) {
    // A leaf: left stays negative, and right holds the emitter instead of a node.
    node.right = *first;
    mEmitters[*first].branches = branches;
  } else {
    // Half of the lights on each side of the longest axis.
    Pos size = centers.max - centers.min;
    float Pos::*axis = size.x >= size.y && size.x >= size.z ? &Pos::x : size.y >= size.z ? &Pos::y : &Pos::z;
    // Splitting by count keeps the depth near the logarithm of the count, so the turns fit into 64
    // bits.
    int* middle = first + (last - first) / 2;
    std::nth_element(first, middle, last, [&](int a, int b) {
      BoundingBox<Pos> const &p = mEmitters[a].bounds, &q = mEmitters[b].bounds;
      return p.min.*axis + p.max.*axis < q.min.*axis + q.max.*axis;
    });
    node.left = buildTree(first, middle, branches, depth + 1);
    // A turn to the right sets the bit of its depth: right, left, right is 1 + 4 = 5, which
    // getProbability() reads from the lowest bit up.
    node.right = buildTree(middle, last, branches | uint64_t(1) << depth, depth + 1);
  }
  mTree[index] = node;
  return index;
}

// ---- choosing ----

// A shiny surface mirrors few of many lamps. Large nodes cannot tell whether these are among theirs: smaller ones can.
float NearLights::getImportance(int index, Pos const& point, Outlook const& outlook, int levels) const {
  constexpr float SMALL = 0.1f;  // as seen from the point
  TreeNode const& node = mTree[index];
  Dir const way = vectorCast<Dir>(node.center - point);
  float const distance = getLength(way);
  // A node that looks small, with a radius under a tenth of its distance, or that lies out of the
  // highlight is answered as one. Otherwise its halves are asked, which with three levels ends at
  // 8 nodes or fewer.
  if (levels == 0 || node.left < 0 || node.radius < SMALL * distance || !outlook.shows(way, distance, node.radius))
    return node.getImportance(way, distance, outlook);
  return getImportance(node.left, point, outlook, levels - 1) + getImportance(node.right, point, outlook, levels - 1);
}

float NearLights::getLeftShareOfHighlight(TreeNode const& node, Pos const& point, Outlook const& outlook) const {
  constexpr int LEVELS = 3;
  return getEvenShare(getImportance(node.left, point, outlook, LEVELS),
                      getImportance(node.right, point, outlook, LEVELS), false);
}

// Most surfaces are matt: for them this stands in the loops below.
inline float NearLights::getLeftShare(TreeNode const& node, Pos const& point, Outlook const& outlook) const {
  if (outlook.shine > 0) return getLeftShareOfHighlight(node, point, outlook);
  return getEvenShare(mTree[node.left].getImportance(point, outlook), mTree[node.right].getImportance(point, outlook),
                      hasFew());
}

Emitter const& NearLights::choose(Pos const& point, Outlook const& outlook, float& choice, float& probability) const {
  // Down the tree, always towards the side that promises more.
  int node = 0;
  while (mTree[node].left >= 0) {
    // The rest of the number is stretched and used again: a share of 0.25 and a choice of 0.7 lead
    // right with 0.45 / 0.75 = 0.6 and the probability times 0.75. A choice from 0 to below 1 goes
    // right at a share of 0 and left at one of 1, so nothing is divided by 0.
    float const share = getLeftShare(mTree[node], point, outlook);
    bool isRight = choice >= share;
    choice = std::clamp(isRight ? (choice - share) / (1 - share) : choice / share, 0.f, 0.999999f);
    probability *= isRight ? 1 - share : share;
    node = isRight ? mTree[node].right : mTree[node].left;
  }
  return mEmitters[mTree[node].right];
}

float NearLights::getProbability(Emitter const& emitter, Pos const& point, Outlook const& outlook) const {
  float probability = 1;
  // Follows the turns that buildTree() has noted. The shares match those of choose() if point and
  // outlook are the same.
  uint64_t way = emitter.branches;
  for (int node = 0; mTree[node].left >= 0; way >>= 1) {
    float const share = getLeftShare(mTree[node], point, outlook);
    probability *= way & 1 ? 1 - share : share;
    node = way & 1 ? mTree[node].right : mTree[node].left;
  }
  return probability;
}

float NearLights::favour(Emitter const& emitter, Pos const& point, Outlook const& outlook, Vector2& random) const {
  if (outlook.shine == 0 || emitter.tips[0] < 0) return 1;
  // In the order of the numbers (0, 0), (1, 0), (0, 1) and (1, 1).
  EmitterTriangle const* const triangles = &mTriangles[emitter.firstTriangle];
  StaticArray<Pos, 3> const& first = triangles[0].corners;
  int const tip = emitter.tips[0];
  // place() maps the square likewise: the tips lie at (0, 0) and (1, 1), the common edge runs
  // between the other two.
  Pos const corners[] = {first[tip], first[(tip + 1) % 3], first[(tip + 2) % 3], triangles[1].corners[emitter.tips[1]]};
  Pos const normal = cross(corners[1] - corners[0], corners[2] - corners[0]);
  std::array<float, 4> light;
  float sum = 0;
  for (int i = 0; i < 4; ++i) {
    Pos const way = corners[i] - point;
    float const inverse = 1 / std::max(getLength(way), 1e-10f);
    // Cosine by squared distance, as a small area at this corner would look from the point. The
    // normal's length is the same factor in all four and cancels below.
    float const seenArea = std::abs(dot(way, normal)) * inverse * inverse * inverse;
    Dir const direction = vectorCast<Dir>(way * inverse);
    float const cosine = outlook.up == Dir() ? 1 : std::max(dot(outlook.up, direction), 0.f);
    sum += light[i] = outlook.getBrightness(direction, cosine, 0) * seenArea;
  }
  constexpr float EVERYWHERE = 0.1f;  // some samples go there
  bool const isKnown = sum > 0 && std::isfinite(sum);
  // The mean stays 1: corners of 3, 1, 0 and 0 become 2.8, 1, 0.1 and 0.1. Where the sum is 0 or
  // not finite, the places stay even.
  for (float& part : light) part = isKnown ? EVERYWHERE + (1 - EVERYWHERE) * 4 * part / sum : 1;
  return drawBetween(light, random);
}

bool NearLights::place(Emitter const& emitter, Pos const& from, float time, float choice, Vector2 const& random,
                       Hit& hit, float& density) const {
  hit.instance = emitter.instance;
  hit.material = emitter.material;
  hit.time = time;
  if (emitter.radius > 0) {
    // The cone that the sphere fills; from inside every direction meets it.
    Dir axis = vectorCast<Dir>(emitter.center - from);
    float distance2 = dot(axis, axis), radius2 = emitter.radius * emitter.radius;
    if (distance2 <= radius2 * 1.0001f) return false;
    float sine2 = radius2 / distance2, width = sine2 < 1e-4f ? sine2 / 2 : 1 - std::sqrt(1 - sine2);
    float cosine = 1 - random.x * width, sine = std::sqrt(std::max(1 - cosine * cosine, 0.f)),
          angle = 2 * PI * random.y;
    float distance = std::sqrt(distance2);
    Dir direction =
        Microfacet::Frame(axis * (1 / distance)).toWorld({sine * std::cos(angle), sine * std::sin(angle), cosine});
    // The nearer of the two places where the ray cuts the sphere: at distance 5 and radius 3 it is
    // 5 - 3 = 2 through the middle and 5 * 0.8 = 4 at the rim, where rounding could bring the root
    // below 0.
    hit.distance = distance * cosine - std::sqrt(std::max(radius2 - distance2 * sine * sine, 0.f));
    hit.position = from + vectorCast<Pos>(direction) * hit.distance;
    hit.geometryNormal = hit.normal = Microfacet::normalized(vectorCast<Dir>(hit.position - emitter.center));
    density = 1 / (2 * PI * width);
    return true;
  }
  auto triangle = mTriangles.begin() + emitter.firstTriangle;
  if (emitter.tips[0] >= 0) {
    // Without a branch on the numbers: nobody could foretell it.
    bool const isSecond = random.x + random.y > 1;
    triangle += isSecond;
    int const tip = emitter.tips[isSecond];
    // The second triangle counts from its own tip, at (1, 1): the numbers 0.8 and 0.7 give 0.2 and
    // 0.3.
    float const a = std::abs(float(isSecond) - random.x), b = std::abs(float(isSecond) - random.y);
    // From the tip, a leads to the next corner and b to the one after, while u and v belong to
    // corners 1 and 2: so they are turned by the tip's number.
    hit.u = tip == 0 ? a : tip == 1 ? 1 - a - b : b;
    hit.v = tip == 0 ? b : tip == 1 ? a : 1 - a - b;
  } else {
    auto const last = triangle + emitter.triangleCount;
    // The first running share above the choice: with 0.125, 0.5 and 1 a choice of 0.3 takes the
    // second. Rounding may leave the last share below 1, hence the step back.
    triangle =
        std::upper_bound(triangle, last, choice, [](float c, EmitterTriangle const& t) { return c < t.areaSoFar; });
    if (triangle == last) --triangle;
    // The root spreads the places evenly over the triangle: without it they would crowd at corner
    // 0.
    float const root = std::sqrt(random.x);
    hit.u = root * (1 - random.y);
    hit.v = root * random.y;
  }
  // The stored corners are those of time 0.
  StaticArray<Pos, 3> corner = triangle->corners;
  if (mScene.instances[emitter.instance].moves)
    corner = mScene.geometry.getTriangle(emitter.instance, triangle->object, triangle->primitive, time);
  hit.object = triangle->object;
  hit.primitive = triangle->primitive;
  Pos edge1 = corner[1] - corner[0], edge2 = corner[2] - corner[0];
  hit.position = corner[0] + edge1 * hit.u + edge2 * hit.v;
  hit.geometryNormal = hit.normal = Microfacet::normalized(vectorCast<Dir>(cross(edge1, edge2))) * triangle->side;
  Pos way = hit.position - from;
  // The way is not of unit length, so facing is distance * cosine. The third power of the distance
  // below makes up for that, and the density is the one that getEmitter() works out.
  float distance2 = dot(way, way), facing = std::abs(dot(vectorCast<Dir>(way), hit.geometryNormal));
  hit.distance = std::sqrt(distance2);
  density = distance2 * hit.distance / (std::max(facing, 1e-12f) * emitter.area);
  return distance2 > 0 && facing > 1e-6f * hit.distance;
}

Rgb NearLights::getRadiance(Emitter const& emitter, Hit const& hit, Dir const& outgoing, CameraSample const& camera,
                            Sampler& sampler) const {
  MaterialPoint point{hit, outgoing, hit.backside ? -hit.normal : hit.normal, RayType::normal};
  if (!emitter.surface->usesMaps) return emitter.surface->getEmission(point);
  Ray ray;
  ray.direction = -outgoing;
  ray.origin = hit.position + vectorCast<Pos>(outgoing) * hit.distance;
  ray.maxDistance = hit.distance;
  ray.time = hit.time;
  ShadeContext context(mScene, camera, ray, hit, RayType::normal, 1, sampler);
  MapCache cache;
  point.context = &context;
  point.cache = &cache;
  return emitter.surface->getEmission(point);
}

bool NearLights::isAhead(Pos const& origin, Dir const& direction, int node) const {
  TreeNode const& lights = mTree[node];
  Dir const way = vectorCast<Dir>(lights.center - origin);
  float const distance = getLength(way), reach = lights.radius * 1.01f + distance * 1e-5f;  // numbers are rounded
  // For a unit direction the cross product's length is the distance of the ray's line from the
  // centre. A leaf that is near answers true, though the ray may still miss the lamp within its
  // sphere.
  bool const isNear = distance <= reach || (dot(way, direction) > 0 && getLength(cross(way, direction)) <= reach);
  if (!isNear) return false;
  return lights.left < 0 || isAhead(origin, direction, lights.left) || isAhead(origin, direction, lights.right);
}

Emitter const* NearLights::find(Hit const& hit) const {
  // An instance's emitters lie in one row from this one on. The number is set even for a glowing
  // instance that added none; it then points at another instance's emitter or the end, which the
  // loop's test catches.
  int i = mFirstEmitters[hit.instance];
  if (i < 0) return nullptr;
  for (; i < int(mEmitters.size()) && mEmitters[i].instance == hit.instance; ++i)
    if (mEmitters[i].material == hit.material) return &mEmitters[i];
  return nullptr;
}

}
