/*
 * Draws light samples among the suns, environments and near lights of a scene, and tells for rays
 * that meet such light how likely a sample would have been to find it. The constructor gathers
 * suns and skies, shares out samples between them in divideFar(), then updates the near lights.
 * sample() spends its third number on the choice: near or far first, then one light of that kind.
 * getEmitter() and getBackground() work out the same chances again as densities, so a change to
 * the choice has to be made in all three.
 */
#include "nubrixcore/src/lights/Lights.h"

#include "nubrixcore/src/lights/EnvironmentLight.h"
#include "nubrixcore/src/lights/SampleShares.h"
#include "nubrixcore/src/materials/MaterialSlots.h"
#include "nubrixcore/src/materials/Microfacet.h"
#include "nubrixcore/src/materials/ShadeContext.h"
#include "tintora/MapMath.h"
#include "tintora/SkyMap.h"

namespace Kestal::Nubrix {
namespace {

using Microfacet::PI;

Rgb getDarker(Rgb const& a, Rgb const& b) { return {std::min(a.r, b.r), std::min(a.g, b.g), std::min(a.b, b.b)}; }

struct SunLight {
  Dir direction;
  float width = 0;  // of the disc: 1 - the cosine of its half angle, which small suns need exactly
  Rgb radiance;
  bool hasDarkLimb = false, makesCaustics = true, isVisible[4] = {};
  ExcludedNodes excluded;
  LightGroups groups = 0;
  float irradiance = 0;

  bool isSeenByAll() const { return isVisible[int(RayType::reflected)] && isVisible[int(RayType::refracted)]; }
  float getSolidAngle() const { return 2 * PI * width; }
  // Of a direction on the disc: 0 in the middle, 1 at the rim.
  float getPlace(Dir const& d) const {
    // For unit vectors the squared distance is twice (1 - cosine), so this is (1 - cosine) / width
    // without the digits that 1 - dot() would lose on a small disc. Beyond the rim it exceeds 1.
    Dir const aside = d - direction;
    return dot(aside, aside) / (2 * width);
  }
  Rgb getRadiance(Dir const& d) const {
    if (!hasDarkLimb) return radiance;
    // The place grows evenly with the solid angle, so the root has a mean of 2/3 and the bracket
    // one of 0.4 + 0.6 * 2/3 = 0.8. Dividing by that keeps the disc's light the same: 1.25 times
    // the radiance in the middle, 0.5 times at the rim.
    return radiance * ((0.4f + 0.6f * std::sqrt(std::max(1 - getPlace(d), 0.f))) / 0.8f);
  }
};
SunLight makeSun(Sun const& sun, LightGroups groups) {
  constexpr float HALF_ANGLE = 0.255f * PI / 180, RADIANCE = 1950000;
  SunLight light;
  float size = sun.sizeMultiplier.get();
  light.direction = Microfacet::normalized(sun.dirToSun.get());
  // Twice the squared sine of half an angle is 1 - its cosine. At size 1 that is about 0.0000099,
  // of which a subtraction from 1 would keep two or three digits.
  float const sine = std::sin(HALF_ANGLE * size / 2);
  light.width = 2 * sine * sine;
  bool isWhite = sun.colorMode.get() == Sun::ColorMode::constantWhite;
  // A larger disc is dimmer, so that the size barely changes the irradiance: size 2 has about four
  // times the solid angle and a quarter of the radiance.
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

}

struct Lights::State {
  FrozenScene const& scene;
  NearLights& near;
  std::vector<SunLight> suns;
  struct Environment {
    SharedPtr<EnvironmentLight> light;
    LightGroups groups;
  };
  std::vector<Environment> environments;
  std::vector<LightHit> evenSkies;
  std::vector<float> farShares;  // of the suns, then of the environments; sum 1
  float farImportance = 0;       // 0: no sample asks for them

  explicit State(FrozenScene const& scene) : scene(scene), near(scene.lights->near) {}
  void addEnvironment(SceneEnvironment const&, LightGroups, Scheduler&, std::atomic<bool> const& cancelled);
  int getFarCount() const { return int(suns.size() + environments.size()); }
  // Suns and skies are compared by the light on a surface that faces them; an even sky of radiance
  // L brings PI * L.
  float getFarImportance(int index) const {
    return index < int(suns.size()) ? suns[index].irradiance
                                    : PI * environments[index - suns.size()].light->getMeanRadiance();
  }
  // How often a sample at a point chooses the near lights, and one of the far ones.
  float getNearShare(Pos const& point, Dir const& up) const {
    if (!near.hasSampled()) return 0;
    return farImportance > 0 ? getEvenShare(near.getImportance(point, up), farImportance, near.hasFew()) : 1;
  }
  void divideFar();
};

// ---- building ----

// The table of a map's bright places takes a while: the last render's is good as long as the map shows the same.
void Lights::State::addEnvironment(SceneEnvironment const& entry, LightGroups groups, Scheduler& scheduler,
                                   std::atomic<bool> const& cancelled) {
  // A plain colour is left to the rays that meet it, except with LightsOnly, where it becomes a
  // light that samples ask for. Black or infinite ones are dropped either way.
  if (!entry.color.map && scene.settings.lightSamplingMode != LightSamplingMode::LightsOnly) {
    Rgb const& color = entry.color.color;
    if (!(color == Rgb()) && std::isfinite(color.getMean())) evenSkies.push_back({color, 0, groups, true, true, true});
    return;
  }
  for (auto const& kept : scene.lights->environments)
    if (kept->shows(entry.color, scheduler)) return environments.push_back({kept, groups});
  auto light = makeSharedPtr<EnvironmentLight>(scene, entry.color);
  if (light->isBlack()) return;
  light->buildTable(scheduler, cancelled);
  // A table broken off here is unusable. The constructor returns before it replaces the kept list,
  // so the last finished ones stay there.
  if (cancelled) return;
  if (std::isfinite(light->getMeanRadiance())) environments.push_back({light, groups});
}

Lights::Lights(FrozenScene const& scene, GroupsOf const& groupsOf, Scheduler& scheduler,
               std::atomic<bool> const& cancelled)
    : mState(new State(scene)) {
  State& s = *mState;
  // Light that is no number would count for more than all other light.
  for (SceneSun const& sun : scene.suns) {
    SunLight const light = makeSun(sun.data, groupsOf(sun.key, false));
    if (std::isfinite(light.irradiance + dot(light.direction, light.direction))) s.suns.push_back(light);
  }
  for (SceneEnvironment const& entry : scene.environments)
    s.addEnvironment(entry, groupsOf(entry.key, true), scheduler, cancelled);
  for (LightHit const& sky : s.evenSkies) mEvenRadiance = mEvenRadiance + sky.radiance;
  s.divideFar();
  s.near.update(scheduler, cancelled);
  if (cancelled) return;
  mHasFarLights = s.farImportance > 0;
  mHasTwoLamps = s.near.hasTwo() && !mHasFarLights;

  // The reused tables survive the clearing, as the state holds pointers to them too.
  scene.lights->environments.clear();
  for (auto const& environment : s.environments) scene.lights->environments.push_back(environment.light);
  // Emitters may be those of the last render, while the groups may have changed since: they are
  // asked for anew.
  for (Emitter& emitter : s.near.getEmitters())
    emitter.groups = groupsOf(scene.instances[emitter.instance].source, false);
}

Lights::~Lights() = default;
int Lights::getCount() const {
  return int(mState->near.getEmitters().size() + mState->evenSkies.size()) + mState->getFarCount();
}
ArrayView<LightHit const> Lights::getEvenSkies() const { return mState->evenSkies; }
bool Lights::hasSampledLights() const { return mState->near.hasSampled() || mState->farImportance > 0; }

// ---- choosing ----

void Lights::State::divideFar() {
  farShares.assign(getFarCount(), 0);
  int const sunCount = int(suns.size()), skyCount = int(environments.size());
  auto const getSum = [this](int first, int count) {
    float sum = 0;
    for (int i = first; i < first + count; ++i) sum += getFarImportance(i);
    return sum;
  };
  float const sunlight = getSum(0, sunCount), skylight = getSum(sunCount, skyCount);
  // Many skies show only to the camera: samples would find them black.
  farImportance = sunlight + skylight;
  if (!(farImportance > 0)) return;

  // Between suns and skies. The samples of shadow catchers stand alone.
  bool const areRaysGood = scene.settings.lightSamplingMode == LightSamplingMode::MIS && scene.catcherInstances.empty();
  float uneven = 0;
  // The call also sets how a map's table splits its own samples, so it must run even where the sum
  // goes unused. If rays are no good, the sum is infinite.
  for (Environment const& environment : environments) uneven += PI * environment.light->divideSamples(areRaysGood);
  float const sunShare = !(skylight > 0) ? 1 : sunlight > 0 ? getSunShare(sunlight, skylight, uneven) : 0;
  // The skies get no samples then, so their light must not draw any away from the near lights.
  if (sunShare == 1) farImportance = sunlight;

  // Among each of them
  auto const divide = [&](int first, int count, float share, float sum) {
    if (!(sum > 0)) return;
    for (int i = first; i < first + count; ++i) farShares[i] = share * getFarImportance(i) / sum;
    if (count != 2) return;
    farShares[first] = share * getEvenShare(farShares[first], farShares[first + 1], true);
    farShares[first + 1] = share - farShares[first];
  };
  divide(0, sunCount, sunShare, sunlight);
  divide(sunCount, skyCount, 1 - sunShare, skylight);
}

LightSample Lights::sample(Pos const& point, OpaqueHandle const& receiver, CameraSample const& camera, float time,
                           Pos const& numbers, Sampler& sampler, Outlook const& outlook) const {
  State const& s = *mState;
  LightSample result;
  if (!hasSampledLights()) return result;
  float const nearShare = s.getNearShare(point, outlook.up);
  Vector2 random{numbers.x, numbers.y};

  // A far light: a sun or an environment.
  if (numbers.z >= nearShare) {
    // What is left of the number is stretched to 0 to 1 and used again. With a near share of 0.25,
    // z = 0.7 gives 0.6; with far shares 0.5, 0.3 and 0.2 that passes the first light by 0.1 and
    // stops at the second, whose probability is 0.75 * 0.3 = 0.225. Stopping at the last light
    // keeps rounding from running past the end.
    float place = std::min((numbers.z - nearShare) / (1 - nearShare), 0.999999f);
    int index = 0, count = s.getFarCount();
    while (index < count - 1 && place >= s.farShares[index]) place -= s.farShares[index++];
    float const probability = (1 - nearShare) * s.farShares[index];
    result.distance = Ray::infinity;
    if (index < int(s.suns.size())) {
      SunLight const& sun = s.suns[index];
      // The density is still 0: the sample is spent, and no other light is drawn in its place, as
      // the chances would no longer hold.
      if (!sun.excluded.accepts(receiver.pointer)) return result;
      // Equal steps of 1 - cosine cover equal solid angles, which spreads the places evenly over
      // the disc. The sine follows from width * (2 - width) = 1 - (1 - width) * (1 - width), which
      // keeps its digits for tiny discs.
      float const width = random.x * sun.width, sine = std::sqrt(width * (2 - width)), angle = 2 * PI * random.y;
      result.direction =
          Microfacet::Frame(sun.direction).toWorld({sine * std::cos(angle), sine * std::sin(angle), 1 - width});
      result.radiance = sun.getRadiance(result.direction);
      result.density = probability / sun.getSolidAngle();
      result.groups = sun.groups;
      result.isGlanced = sun.isSeenByAll();
    } else {
      auto const& environment = s.environments[index - s.suns.size()];
      float density;
      Ray ray;
      ray.origin = point;
      ray.time = time;
      ray.direction = result.direction =
          environment.light->sample({random.x, random.y, std::min(place / s.farShares[index], 0.999999f)}, density);
      // Below the surface the map need not be evaluated. An outlook without an up direction gives
      // 0 here and lets all directions through.
      if (dot(result.direction, outlook.up) < 0) return result;
      result.radiance = environment.light->getRadiance(camera, ray, RayType::normal, 1, sampler);
      result.density = probability * density;
      result.groups = environment.groups;
      result.isEnvironment = true;
    }
    return result;
  }

  // A near light.
  float part = numbers.z / nearShare, probability = nearShare;
  // Both part and probability are changed on the way: choose() hands back the unused rest of the
  // number, which place() takes to pick a triangle, and multiplies the probability down to the
  // chosen lamp.
  Emitter const& emitter = s.near.choose(point, outlook, part, probability);
  if (emitter.emission->hasExclusions && !emitter.emission->excluded.accepts(receiver.pointer)) return result;
  result.factor = s.near.favour(emitter, point, outlook, random);
  if (!emitter.isSeenByAll && outlook.shine > 0) {
    // Of a lamp that mirrors hide, shiny surfaces show what is left to samples. How well these find it is no reason to
    // show more.
    float const even = nearShare * s.near.getProbability(emitter, point, {.up = outlook.up});
    result.factor *= probability / even;
    probability = even;
  }
  Hit hit;
  float density;
  if (!s.near.place(emitter, point, time, part, random, hit, density)) return result;
  result.direction = vectorCast<Dir>(hit.position - point) * (1 / hit.distance);
  result.distance = hit.distance;
  hit.backside = dot(result.direction, hit.geometryNormal) > 0;
  if (hit.backside && !emitter.emission->isTwoSided) return result;
  result.radiance = s.near.getRadiance(emitter, hit, -result.direction, camera, sampler);
  if (emitter.isSeenByAll && !emitter.emission->isShadowless)
    result.evenPart = getDarker(result.radiance, mEvenRadiance);
  result.density = probability * density;
  result.groups = emitter.groups;
  result.isShadowless = emitter.emission->isShadowless;
  result.isGlanced = emitter.isSeenByAll;
  return result;
}

bool Lights::getEmitter(Pos const& origin, Outlook const& outlook, OpaqueHandle const& receiver, Dir const& direction,
                        Hit const& hit, LightHit& light) const {
  State const& s = *mState;
  light.density = 0;
  Emitter const* const emitter = s.near.find(hit);
  if (!emitter) return true;
  light.groups = emitter->groups;
  light.makesCaustics = emitter->emission->makesCaustics;
  if (emitter->emission->hasExclusions && !emitter->emission->excluded.accepts(receiver.pointer)) return false;
  // It has no leaf in the tree, so getProbability() must not be asked. Rays alone show it, with
  // density 0.
  if (emitter->power <= 0) return true;
  if (emitter->emission->isShadowless) return false;
  light.isGlanced = emitter->isSeenByAll;
  if (emitter->isSeenByAll) light.mostEven = mEvenRadiance;
  float const probability =
      s.getNearShare(origin, outlook.up) *
      s.near.getProbability(*emitter, origin, emitter->isSeenByAll ? outlook : Outlook{.up = outlook.up});
  if (emitter->radius > 0) {
    Pos way = emitter->center - origin;
    // The cone that place() draws from. For a small x, 1 - sqrt(1 - x) loses its digits and x / 2
    // does not. From inside the density stays 0, as place() finds nothing there.
    float sine2 = emitter->radius * emitter->radius / dot(way, way);
    if (sine2 < 1) light.density = probability / (2 * PI * (sine2 < 1e-4f ? sine2 / 2 : 1 - std::sqrt(1 - sine2)));
    return true;
  }
  Pos way = hit.position - origin;
  float distance2 = dot(way, way), facing = std::abs(dot(direction, hit.geometryNormal));
  // From per area to per solid angle: at distance 3, with facing 0.5 and an area of 2, the
  // probability is multiplied by 9 / (0.5 * 2) = 9.
  light.density = probability * distance2 / (std::max(facing, 1e-12f) * emitter->area);
  return true;
}

bool Lights::isAhead(Pos const& origin, Dir const& direction) const {
  State const& s = *mState;
  return s.near.isAhead(origin, direction) ||
         std::ranges::any_of(s.suns, [&](SunLight const& sun) { return sun.getPlace(direction) <= 1; });
}

void Lights::getBackground(Pos const& origin, Dir const& up, OpaqueHandle const& receiver, CameraSample const& camera,
                           Ray const& ray, RayType type, int depth, Sampler& sampler, BackgroundHits& hits) const {
  State const& s = *mState;
  for (LightHit const& sky : s.evenSkies) hits.add(sky);
  if (!s.getFarCount()) return;
  // For direct rays the near lights take no share, and the suns' exclusion lists below do not
  // count.
  float const farShare = type == RayType::direct ? 1 : 1 - s.getNearShare(origin, up);
  auto share = s.farShares.begin() + int(s.suns.size());
  for (auto const& environment : s.environments) {
    // The shares lie after those of the suns. Stepping on here, before black ones are passed over,
    // keeps them matched to their environments.
    float const probability = farShare * *share++;
    Rgb radiance = environment.light->getRadiance(camera, ray, type, depth, sampler);
    if (radiance == Rgb()) continue;
    float const density = probability > 0 ? probability * environment.light->getDensity(ray.direction) : 0;
    hits.add({radiance, density, environment.groups, true, true, density == 0});
  }
  share = s.farShares.begin();
  for (SunLight const& sun : s.suns) {
    float const probability = farShare * *share++;
    if (!(sun.getPlace(ray.direction) <= 1) || !sun.isVisible[int(type)]) continue;
    if (type != RayType::direct && !sun.excluded.accepts(receiver.pointer)) continue;
    LightHit hit{sun.getRadiance(ray.direction), probability / sun.getSolidAngle(), sun.groups};
    hit.makesCaustics = sun.makesCaustics;
    hit.isGlanced = sun.isSeenByAll();
    hits.add(hit);
  }
}

}
