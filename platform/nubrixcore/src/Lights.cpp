/*
 * Draws lights for points in the scene, and tells rays that run into a light by themselves how
 * likely the same draw would have been. The constructor gathers glowing surfaces, suns and
 * environments, measures how bright they are and builds a tree over the surfaces that can be
 * sampled. sample() splits its choice between this tree and the far lights by the light they
 * promise. getEmitter() and getBackground() work out the same probabilities again, so a change to
 * the choice in one place has to be made in the others too.
 */
#include "nubrixcore/src/Lights.h"

#include "nubrixcore/src/EnvironmentLight.h"
#include "nubrixcore/src/MaterialSlots.h"
#include "nubrixcore/src/Microfacet.h"
#include "nubrixcore/src/RunOnWorkers.h"
#include "nubrixcore/src/ShadeContext.h"
#include "tintora/MapMath.h"
#include "tintora/SkyMap.h"

namespace Kestal::Nubrix {
namespace {

using Microfacet::PI;

// The triangles of one instance that glow with one material, or a glowing sphere.
struct Emitter {
  // A radius above 0 is what marks a sphere, since an emitter that is not sampled has no triangles
  // either.
  int instance = 0, material = 0;
  CompiledMaterial const* surface = nullptr;  // what diffuse rays see
  CompiledEmission const* emission = nullptr;
  LightGroups groups = 0;
  int firstTriangle = 0, triangleCount = 0;  // 0 triangles: a sphere
  float area = 0, power = 0;                 // power 0: surface rays find it
  BoundingBox<Pos> bounds;
  Pos center;             // spheres
  float radius = 0;       // spheres
  uint64_t branches = 0;  // the way from the tree's root to this leaf, lowest bit first
};
struct EmitterTriangle {
  int object, primitive;
  // While addMesh runs this holds the triangle's plain area; addEmitters then turns it into the
  // running share.
  float areaSoFar;  // 0 … 1 of the emitter
  float side;       // 1 or -1: the front lies on the side of the corners' order, or behind it
};

struct SunLight {
  Dir direction;
  float cosine = 1;  // of the disc's half angle
  Rgb radiance;
  bool hasDarkLimb = false, makesCaustics = true, isVisible[4] = {};
  ExcludedNodes excluded;
  LightGroups groups = 0;
  float irradiance = 0;

  float getSolidAngle() const { return 2 * PI * (1 - cosine); }
  Rgb getRadiance(Dir const& d) const {
    if (!hasDarkLimb) return radiance;
    float r = std::clamp((1 - dot(d, direction)) / (1 - cosine), 0.f, 1.f);
    // r is 0 in the middle of the disc and 1 at its rim. The mean of sqrt(1 - r) over the disc is
    // 2/3, so the bracket has a mean of 0.4 + 0.4 = 0.8. Dividing by it keeps the sun's total
    // light: 1.25 times the radiance in the middle, 0.5 times at the rim.
    return radiance * ((0.4f + 0.6f * std::sqrt(1 - r)) / 0.8f);
  }
};
SunLight makeSun(Sun const& sun, LightGroups groups) {
  constexpr float HALF_ANGLE = 0.255f * PI / 180, RADIANCE = 1950000;
  SunLight light;
  float size = sun.sizeMultiplier.get();
  light.direction = Microfacet::normalized(sun.dirToSun.get());
  light.cosine = std::cos(HALF_ANGLE * size);
  bool isWhite = sun.colorMode.get() == Sun::ColorMode::constantWhite;
  // The solid angle grows with the square of the size, so the division keeps the arriving light
  // nearly the same: size 2 has four times the disc and a quarter of the radiance.
  light.radiance = (isWhite ? sun.colorMultiplier.get() : SkyMap::getTotalSunFlux(sun, 1000) * (1 / 121.f)) *
                   (RADIANCE / (size * size));
  light.hasDarkLimb = sun.colorMode.get() == Sun::ColorMode::realisticTextured;
  light.isVisible[int(RayType::normal)] = true;
  light.isVisible[int(RayType::reflected)] = sun.visibleReflect.get();
  light.isVisible[int(RayType::refracted)] = sun.visibleRefract.get();
  light.isVisible[int(RayType::direct)] = sun.visibleDirect.get();
  light.makesCaustics = sun.generatesCaustics.get();
  light.excluded = sun.excluded.get();
  light.groups = groups;
  light.irradiance = MapMath::luminance(light.radiance) * light.getSolidAngle();
  return light;
}

struct TreeNode {
  Pos center;
  float radius2 = 0, power = 0;
  int left = -1, right = -1;  // leaf: left -1, right = emitter
  // How much light a point may expect from here.
  float getImportance(Pos const& point) const {
    Pos way = point - center;
    // The squared radius is a floor for the squared distance, so the value stays finite inside the
    // node. With power 8 and radius2 4, a point 1 away gets 8 / 4 = 2 and one 4 away 8 / 16 = 0.5.
    return power / std::max(dot(way, way), radius2);
  }
};

float getDeterminant(AffineTm const& t) {
  auto const& m = t.m;
  return m[0][0] * (m[1][1] * m[2][2] - m[1][2] * m[2][1]) - m[0][1] * (m[1][0] * m[2][2] - m[1][2] * m[2][0]) +
         m[0][2] * (m[1][0] * m[2][1] - m[1][1] * m[2][0]);
}

// The front lies where the stored normals point (as Geometry::trace decides).
float getFrontSide(SceneInstance const& instance, ObjectView const& view, int primitive) {
  // The side is measured against the cross product of the world corners. A mirroring transform
  // reverses that product relative to the transformed normals, hence the change of sign.
  float mirrored = getDeterminant(instance.objectToWorld) < 0 ? -1.f : 1.f;
  TriangleObject::Triangle const& triangle = view.triangles[primitive];
  if (view.normals.empty()) return mirrored;
  Pos corner[3];
  Dir sum;
  for (int i = 0; i < 3; ++i) {
    corner[i] = vectorCast<Pos>(view.positions[0][triangle.vertex[i]]);
    if (uint32_t(triangle.normal[i]) < view.normals[0].size()) sum = sum + view.normals[0][triangle.normal[i]].toDir();
  }
  Pos face = cross(corner[1] - corner[0], corner[2] - corner[0]);
  return dot(vectorCast<Dir>(face), sum) < 0 ? -mirrored : mirrored;
}

}

struct Lights::State {
  FrozenScene const& scene;
  std::vector<Emitter> emitters;  // by instance
  // The emitters of instance i are those from firstEmitter[i] up to, but not including,
  // firstEmitter[i + 1].
  std::vector<int> firstEmitter;  // per instance and one more
  std::vector<EmitterTriangle> triangles;
  std::vector<TreeNode> tree;  // node 0 is the root; empty: no near lights
  std::vector<SunLight> suns;
  struct Environment {
    AutoPtr<EnvironmentLight> light;
    LightGroups groups;
  };
  std::vector<Environment> environments;

  explicit State(FrozenScene const& scene) : scene(scene) {}
  void addEmitters(int instance, GroupsOf const&);
  void addMesh(Emitter&, ObjectView const&, int object);
  float getMeanRadiance(Emitter const&) const;
  int buildTree(int* first, int* last, uint64_t branches, int depth);
  int getFarCount() const { return int(suns.size() + environments.size()); }
  // The index counts the suns first, then the environments, and neither value depends on the
  // point. PI times the mean radiance is the irradiance from a half sky of that brightness, which
  // puts both kinds on one scale.
  float getFarImportance(int index) const {
    return index < int(suns.size()) ? suns[index].irradiance
                                    : PI * environments[index - suns.size()].light->getMeanRadiance();
  }
  // Shares of the near lights and of one far light in the choice at a point.
  struct Choice {
    float near = 0, total = 0;
  };
  Choice getChoice(Pos const& point) const;
  float getTreeProbability(Emitter const&, Pos const& point) const;
  bool placeOnEmitter(Emitter const&, Pos const& from, float time, float choice, Vector2 const& random, Hit&,
                      float& density) const;
  Rgb getRadiance(Emitter const&, Hit const&, Dir const& outgoing, CameraSample const&, Sampler&) const;
};

// ---- building ----

void Lights::State::addEmitters(int index, GroupsOf const& groupsOf) {
  SceneInstance const& instance = scene.instances[index];
  for (int id = 0; id < instance.materials.size(); ++id) {
    CompiledMaterial const* seen = instance.materials[id]->forRay[int(RayType::normal)];
    CompiledEmission const* emission = instance.materials[id]->emission;
    if (!emission) continue;
    Emitter emitter;
    emitter.instance = index;
    emitter.material = id;
    emitter.surface = seen;
    emitter.emission = emission;
    emitter.groups = groupsOf(instance.source, false);
    emitter.firstTriangle = int(triangles.size());
    // An emitter that fails this test keeps area and power 0. It stays in the list all the same,
    // so that getEmitter can answer its groups and exclusions.
    if (seen && seen->emission && emission->isSampled)
      for (int object = 0; object < instance.getObjectCount(); ++object)
        addMesh(emitter, instance.getObject(object), object);
    // Areas 1 and 3 become 0.25 and 1, the form in which placeOnEmitter searches them.
    float soFar = 0;
    for (int i = emitter.firstTriangle; i < int(triangles.size()); ++i)
      triangles[i].areaSoFar = soFar += triangles[i].areaSoFar / std::max(emitter.area, 1e-30f);
    emitters.push_back(std::move(emitter));
  }
}

void Lights::State::addMesh(Emitter& emitter, ObjectView const& view, int object) {
  SceneInstance const& instance = scene.instances[emitter.instance];
  if (view.kind == PrimitiveKind::Sphere && emitter.triangleCount == 0 && view.getMaterialId(0) == emitter.material) {
    auto const& m = instance.objectToWorld.m;
    float radii[3];
    for (int i = 0; i < 3; ++i) radii[i] = std::sqrt(m[0][i] * m[0][i] + m[1][i] * m[1][i] + m[2][i] * m[2][i]);
    float radius = radii[0];
    // The lengths of the matrix columns are the half axes. The cone sampling needs a true sphere,
    // so one stretched by more than a thousandth is not taken up.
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
    // Areas and bounds come from time 0, while placeOnEmitter fetches the corners for the time of
    // its ray.
    auto corner = scene.geometry.getTriangle(emitter.instance, object, primitive, 0);
    float area = getLength(cross(corner[1] - corner[0], corner[2] - corner[0])) / 2;
    if (!(area > 0) || !std::isfinite(area)) continue;
    for (Pos const& p : corner) emitter.bounds.extend(p);
    emitter.area += area;
    ++emitter.triangleCount;
    triangles.push_back({object, primitive, area, getFrontSide(instance, view, primitive)});
  }
}

// A few looks at the surface; the exact value only steers the samples.
float Lights::State::getMeanRadiance(Emitter const& emitter) const {
  int count = emitter.emission->color.usesMap() ? 16 : 1;
  CameraSample camera;
  Sampler sampler(0, 1, {emitter.instance, emitter.material}, 0);
  float sum = 0;
  // A place outside the box on all three axes, since a sphere cannot be sampled from within: a box
  // from 0 to 2 gives 2 + 2 + 1 = 5.
  Pos far = emitter.bounds.max + (emitter.bounds.max - emitter.bounds.min) + Pos(1, 1, 1);
  for (int i = 0; i < count; ++i) {
    Hit hit;
    float density, choice = sampler.next();
    if (!placeOnEmitter(emitter, far, 0, choice, sampler.next2(), hit, density)) continue;
    hit.backside = false;
    sum += MapMath::luminance(getRadiance(emitter, hit, hit.geometryNormal, camera, sampler));
  }
  // The floor keeps the power above 0 where the looks found black. At 0 the light would drop out
  // of the tree and getEmitter would take it for unsampled. An exponent of 2 halves the estimate.
  return std::max(sum / float(count), 1e-6f) / (1 + emitter.emission->exponent / 2);
}

// Expects at least one light, as an empty range would never reach a leaf. The node's slot is taken
// before the recursion, which puts the root at 0, and is written by index afterwards because the
// vector grows meanwhile.
int Lights::State::buildTree(int* first, int* last, uint64_t branches, int depth) {
  int index = int(tree.size());
  tree.emplace_back();
  BoundingBox<Pos> bounds, centers;
  TreeNode node;
  for (int* i = first; i != last; ++i) {
    Emitter const& emitter = emitters[*i];
    bounds.extend(emitter.bounds.min);
    bounds.extend(emitter.bounds.max);
    centers.extend((emitter.bounds.min + emitter.bounds.max) * 0.5f);
    node.power += emitter.power;
  }
  node.center = (bounds.min + bounds.max) * 0.5f;
  Pos half = bounds.max - node.center;
  node.radius2 = std::max(dot(half, half), 1e-12f);
  if (last - first == 1) {
    node.right = *first;
    emitters[*first].branches = branches;
  } else {
    // Half of the lights on each side of the longest axis.
    Pos size = centers.max - centers.min;
    float Pos::*axis = size.x >= size.y && size.x >= size.z ? &Pos::x : size.y >= size.z ? &Pos::y : &Pos::z;
    int* middle = first + (last - first) / 2;
    // Only the halves matter, not the order within them. Halving the count keeps the tree so
    // shallow that the 64 bits of branches suffice.
    std::nth_element(first, middle, last, [&](int a, int b) {
      BoundingBox<Pos> const &p = emitters[a].bounds, &q = emitters[b].bounds;
      return p.min.*axis + p.max.*axis < q.min.*axis + q.max.*axis;
    });
    node.left = buildTree(first, middle, branches, depth + 1);
    // Going right sets the bit of this depth: right, left, right is 1 + 4 = 5.
    node.right = buildTree(middle, last, branches | uint64_t(1) << depth, depth + 1);
  }
  tree[index] = node;
  return index;
}

Lights::Lights(FrozenScene const& scene, GroupsOf const& groupsOf, Scheduler& scheduler,
               std::atomic<bool> const& cancelled)
    : mState(new State(scene)) {
  State& s = *mState;

  // Glowing surfaces.
  s.firstEmitter.reserve(scene.instances.size() + 1);
  for (int i = 0; i < scene.instances.size() && !cancelled; ++i) {
    s.firstEmitter.push_back(int(s.emitters.size()));
    s.addEmitters(i, groupsOf);
  }
  // After a cancel the remaining entries get the end of the list, so each instance still has a
  // range, if an empty one.
  s.firstEmitter.resize(scene.instances.size() + 1, int(s.emitters.size()));

  // Suns and environments.
  for (SceneSun const& sun : scene.suns) s.suns.push_back(makeSun(sun.data, groupsOf(sun.key, false)));
  for (SceneEnvironment const& entry : scene.environments) {
    auto light = makeAutoPtr<EnvironmentLight>(scene, entry.color);
    if (!light->isBlack()) s.environments.push_back({std::move(light), groupsOf(entry.key, true)});
  }

  // How bright they are.
  for (auto& environment : s.environments) {
    runOnWorkers(scheduler, environment.light->getRowCount(), 1, [&](int row) {
      if (!cancelled) environment.light->fillRow(row);
    });
    environment.light->finishTable();
  }
  runOnWorkers(scheduler, int(s.emitters.size()), 1, [&](int i) {
    Emitter& emitter = s.emitters[i];
    // Each worker writes only the power of its own emitter. The tree adds these powers up, so it
    // has to wait until all are known.
    if (emitter.area > 0 && !cancelled) emitter.power = emitter.area * s.getMeanRadiance(emitter);
  });
  std::vector<int> near;
  for (int i = 0; i < int(s.emitters.size()); ++i)
    if (s.emitters[i].power > 0) near.push_back(i);
  if (!near.empty() && !cancelled) {
    s.tree.reserve(near.size() * 2);
    s.buildTree(near.data(), near.data() + near.size(), 0, 0);
  }
}

Lights::~Lights() = default;
int Lights::getCount() const { return int(mState->emitters.size()) + mState->getFarCount(); }
bool Lights::hasSampledLights() const { return !mState->tree.empty() || mState->getFarCount() > 0; }

// ---- choosing ----

Lights::State::Choice Lights::State::getChoice(Pos const& point) const {
  Choice choice;
  if (!tree.empty()) choice.near = choice.total = tree[0].getImportance(point);
  for (int i = 0; i < getFarCount(); ++i) choice.total += getFarImportance(i);
  return choice;
}

// Retraces the way down that sample() takes to this leaf and multiplies the same shares:
// importances 3 and 1 give the left side 0.75. Valid only for emitters in the tree, since others
// have no way stored.
float Lights::State::getTreeProbability(Emitter const& emitter, Pos const& point) const {
  float probability = 1;
  uint64_t way = emitter.branches;
  for (int node = 0; tree[node].left >= 0; way >>= 1) {
    float left = tree[tree[node].left].getImportance(point), right = tree[tree[node].right].getImportance(point);
    probability *= (way & 1 ? right : left) / (left + right);
    node = way & 1 ? tree[node].right : tree[node].left;
  }
  return probability;
}

// A place on the light and its density per solid angle as seen from a point.
bool Lights::State::placeOnEmitter(Emitter const& emitter, Pos const& from, float time, float choice,
                                   Vector2 const& random, Hit& hit, float& density) const {
  hit.instance = emitter.instance;
  hit.material = emitter.material;
  hit.time = time;
  if (emitter.radius > 0) {
    // The cone that the sphere fills; from inside every direction meets it.
    Dir axis = vectorCast<Dir>(emitter.center - from);
    float distance2 = dot(axis, axis), radius2 = emitter.radius * emitter.radius;
    // From inside or nearly on the sphere there is no cone, and the caller gets no sample.
    if (distance2 <= radius2 * 1.0001f) return false;
    // width is 1 minus the cosine of the cone's half angle. For a small cone that difference would
    // lose most of its digits in float, so half the squared sine takes its place.
    float sine2 = radius2 / distance2, width = sine2 < 1e-4f ? sine2 / 2 : 1 - std::sqrt(1 - sine2);
    float cosine = 1 - random.x * width, sine = std::sqrt(std::max(1 - cosine * cosine, 0.f)),
          angle = 2 * PI * random.y;
    float distance = std::sqrt(distance2);
    Dir direction =
        Microfacet::Frame(axis * (1 / distance)).toWorld({sine * std::cos(angle), sine * std::sin(angle), cosine});
    // The nearer of the two crossings with the sphere: straight at one of radius 3 from 5 away
    // this is 5 - 3 = 2. The max catches rounding at the rim.
    hit.distance = distance * cosine - std::sqrt(std::max(radius2 - distance2 * sine * sine, 0.f));
    hit.position = from + vectorCast<Pos>(direction) * hit.distance;
    hit.geometryNormal = hit.normal = Microfacet::normalized(vectorCast<Dir>(hit.position - emitter.center));
    density = 1 / (2 * PI * width);
    return true;
  }
  auto first = triangles.begin() + emitter.firstTriangle, last = first + emitter.triangleCount;
  auto triangle =
      std::upper_bound(first, last, choice, [](float c, EmitterTriangle const& t) { return c < t.areaSoFar; });
  // Rounding can leave the last share a little below 1, so a choice beyond it takes the last
  // triangle.
  if (triangle == last) --triangle;
  auto corner = scene.geometry.getTriangle(emitter.instance, triangle->object, triangle->primitive, time);
  // The root spreads the places evenly over the triangle; without it they would crowd at corner 0.
  // Random 0.25 and 0.5 give u = v = 0.25.
  float root = std::sqrt(random.x);
  hit.object = triangle->object;
  hit.primitive = triangle->primitive;
  hit.u = root * (1 - random.y);
  hit.v = root * random.y;
  Pos edge1 = corner[1] - corner[0], edge2 = corner[2] - corner[0];
  hit.position = corner[0] + edge1 * hit.u + edge2 * hit.v;
  hit.geometryNormal = hit.normal = Microfacet::normalized(vectorCast<Dir>(cross(edge1, edge2))) * triangle->side;
  Pos way = hit.position - from;
  float distance2 = dot(way, way), facing = std::abs(dot(vectorCast<Dir>(way), hit.geometryNormal));
  hit.distance = std::sqrt(distance2);
  // Turns 1 / area into a density per solid angle, distance2 / (cosine * area). facing still
  // contains the distance, hence the extra factor: 2 away, face on, area 1 gives 4 * 2 / 2 = 4.
  density = distance2 * hit.distance / (std::max(facing, 1e-12f) * emitter.area);
  return distance2 > 0 && facing > 1e-6f * hit.distance;
}

Rgb Lights::State::getRadiance(Emitter const& emitter, Hit const& hit, Dir const& outgoing, CameraSample const& camera,
                               Sampler& sampler) const {
  MaterialPoint point{hit, outgoing, hit.backside ? -hit.normal : hit.normal, RayType::normal};
  if (!emitter.surface->usesMaps) return emitter.surface->getEmission(point);
  Ray ray;
  ray.direction = -outgoing;
  ray.origin = hit.position + vectorCast<Pos>(outgoing) * hit.distance;
  ray.maxDistance = hit.distance;
  ray.time = hit.time;
  ShadeContext context(scene, camera, ray, hit, RayType::normal, 1, sampler);
  MapCache cache;
  point.context = &context;
  point.cache = &cache;
  return emitter.surface->getEmission(point);
}

LightSample Lights::sample(Pos const& point, OpaqueHandle const& receiver, CameraSample const& camera, float time,
                           Sampler& sampler, Dir const& up) const {
  State const& s = *mState;
  LightSample result;
  State::Choice const choice = s.getChoice(point);
  // z picks the light, and what is left of it later picks the triangle; x and y pick the place on
  // the light.
  Pos const numbers = sampler.next3();
  float place = numbers.z * choice.total;
  Vector2 const random{numbers.x, numbers.y};
  if (!(choice.total > 0)) return result;

  // A far light: a sun or an environment.
  if (s.getFarCount() && (place >= choice.near || s.tree.empty())) {
    place -= choice.near;
    // With near 6, suns of 3 and 1 and z = 0.95, place is 9.5 - 6 = 3.5; taking off 3 leaves 0.5
    // in the second sun, whose probability is 1 / 10. The last light is never stepped past,
    // whatever rounding does.
    int index = 0, count = s.getFarCount();
    while (index < count - 1 && place >= s.getFarImportance(index)) place -= s.getFarImportance(index++);
    float probability = s.getFarImportance(index) / choice.total;
    result.distance = Ray::infinity;
    if (index < int(s.suns.size())) {
      SunLight const& sun = s.suns[index];
      // An excluded light still uses up its share of the choice. The sample comes back with
      // density 0, and the other lights' probabilities stay as they are.
      if (!sun.excluded.accepts(receiver.pointer)) return result;
      float cosine = 1 - random.x * (1 - sun.cosine), sine = std::sqrt(std::max(1 - cosine * cosine, 0.f));
      float angle = 2 * PI * random.y;
      result.direction =
          Microfacet::Frame(sun.direction).toWorld({sine * std::cos(angle), sine * std::sin(angle), cosine});
      result.radiance = sun.getRadiance(result.direction);
      result.density = probability / sun.getSolidAngle();
      result.groups = sun.groups;
    } else {
      auto const& environment = s.environments[index - s.suns.size()];
      float density;
      Ray ray;
      ray.origin = point;
      ray.time = time;
      ray.direction = result.direction = environment.light->sample(random, density);
      if (dot(result.direction, up) < 0) return result;
      result.radiance = environment.light->getRadiance(camera, ray, RayType::normal, 1, sampler);
      result.density = probability * density;
      result.groups = environment.groups;
      result.isEnvironment = true;
    }
    return result;
  }

  // A near light: down the tree, always towards the side that promises more.
  float part = place / choice.near, probability = choice.near / choice.total;
  int node = 0;
  while (s.tree[node].left >= 0) {
    TreeNode const &left = s.tree[s.tree[node].left], &right = s.tree[s.tree[node].right];
    // The side is drawn at random in proportion to the importances; the stronger one is only the
    // likelier.
    float a = left.getImportance(point), share = a / (a + right.getImportance(point));
    bool isRight = part >= share;
    // The leftover of the number is stretched back to 0 … 1 and serves the next choice: part 0.9
    // with share 0.6 goes right and becomes 0.3 / 0.4 = 0.75. The clamp keeps it below 1, so that
    // a side with share 0 is not entered.
    part = std::clamp(isRight ? (part - share) / (1 - share) : part / share, 0.f, 0.999999f);
    probability *= isRight ? 1 - share : share;
    node = isRight ? s.tree[node].right : s.tree[node].left;
  }
  Emitter const& emitter = s.emitters[s.tree[node].right];
  if (emitter.emission->hasExclusions && !emitter.emission->excluded.accepts(receiver.pointer)) return result;
  Hit hit;
  float density;
  if (!s.placeOnEmitter(emitter, point, time, part, random, hit, density)) return result;
  result.direction = vectorCast<Dir>(hit.position - point) * (1 / hit.distance);
  result.distance = hit.distance;
  hit.backside = dot(result.direction, hit.geometryNormal) > 0;
  if (hit.backside && !emitter.emission->isTwoSided) return result;
  result.radiance = s.getRadiance(emitter, hit, -result.direction, camera, sampler);
  result.density = probability * density;
  result.groups = emitter.groups;
  result.isShadowless = emitter.emission->isShadowless;
  return result;
}

// Returns false where the receiver is excluded and for a sampled shadowless light. True with
// density 0 means that sample() could not have drawn this light.
bool Lights::getEmitter(Pos const& origin, OpaqueHandle const& receiver, Dir const& direction, Hit const& hit,
                        LightHit& light) const {
  State const& s = *mState;
  light.density = 0;
  for (int i = s.firstEmitter[hit.instance]; i < s.firstEmitter[hit.instance + 1]; ++i) {
    Emitter const& emitter = s.emitters[i];
    if (emitter.material != hit.material) continue;
    light.groups = emitter.groups;
    light.makesCaustics = emitter.emission->makesCaustics;
    if (emitter.emission->hasExclusions && !emitter.emission->excluded.accepts(receiver.pointer)) return false;
    // This test comes before the shadowless one: an unsampled light has to be found by surface
    // rays even if it is shadowless.
    if (emitter.power <= 0) return true;
    if (emitter.emission->isShadowless) return false;
    State::Choice const choice = s.getChoice(origin);
    float probability = choice.near / choice.total * s.getTreeProbability(emitter, origin);
    if (emitter.radius > 0) {
      Pos way = emitter.center - origin;
      float sine2 = emitter.radius * emitter.radius / dot(way, way);
      // Must stay the same formula as in placeOnEmitter. From inside the sphere the density
      // remains 0, as no sample is made there.
      if (sine2 < 1) light.density = probability / (2 * PI * (sine2 < 1e-4f ? sine2 / 2 : 1 - std::sqrt(1 - sine2)));
      return true;
    }
    Pos way = hit.position - origin;
    float distance2 = dot(way, way), facing = std::abs(dot(direction, hit.geometryNormal));
    // direction is taken to be of unit length, so facing is the bare cosine and the extra distance
    // of placeOnEmitter is not needed.
    light.density = probability * distance2 / (std::max(facing, 1e-12f) * emitter.area);
    return true;
  }
  return true;
}

int Lights::getBackground(Pos const& origin, OpaqueHandle const& receiver, CameraSample const& camera, Ray const& ray,
                          RayType type, int depth, Sampler& sampler, LightHit (&out)[MAX_BACKGROUNDS]) const {
  State const& s = *mState;
  int count = 0;
  if (!s.getFarCount()) return 0;
  // Direct rays skip the choice at a point, so their densities are not the ones of sample().
  float const total = type == RayType::direct ? 1 : s.getChoice(origin).total;
  for (auto const& environment : s.environments) {
    if (count == MAX_BACKGROUNDS) break;
    Rgb radiance = environment.light->getRadiance(camera, ray, type, depth, sampler);
    if (radiance == Rgb()) continue;
    float density = PI * environment.light->getMeanRadiance() / total * environment.light->getDensity(ray.direction);
    out[count++] = {radiance, density, environment.groups, true};
  }
  for (SunLight const& sun : s.suns) {
    if (count == MAX_BACKGROUNDS) break;
    if (dot(sun.direction, ray.direction) < sun.cosine || !sun.isVisible[int(type)]) continue;
    if (type != RayType::direct && !sun.excluded.accepts(receiver.pointer)) continue;
    // Irradiance / total is the sun's chance in the choice and 1 / solid angle the density within
    // its disc, as in sample().
    out[count++] = {sun.getRadiance(ray.direction), sun.irradiance / total / sun.getSolidAngle(), sun.groups, false,
                    sun.makesCaustics};
  }
  return count;
}

}
