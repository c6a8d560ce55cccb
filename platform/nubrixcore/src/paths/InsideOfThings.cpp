// Light inside of things: on its way through media, and below surfaces that it enters.
#include "nubrixcore/src/materials/Microfacet.h"
#include "nubrixcore/src/media/MediumWalk.h"
#include "nubrixcore/src/paths/PathTracer.h"

namespace Kestal::Nubrix {

namespace {

Rgb const WHITE(1, 1, 1);

// How far light gets below a surface, with a radius for each colour.
class SubsurfaceReach {
 public:
  SubsurfaceReach(Rgb const& radii, Rgb const& light)
      : mWidest(MapMath::largest(radii)), mWeights(light * (1 / (light.r + light.g + light.b))) {
    float const least = mWidest * 0.01f;
    mRadii = {std::max(radii.r, least), std::max(radii.g, least), std::max(radii.b, least)};
  }

  // A distance along the surface, by the profile of one colour, and what each of them brings there.
  float drawAside(float channel, float random) const {
    float const radius = channel < mWeights.r ? mRadii.r : channel < mWeights.r + mWeights.g ? mRadii.g : mRadii.b;
    return -std::log(1 - random) * radius;
  }
  Rgb getShares(float aside) const {
    Rgb const density = forEach([aside](float radius) { return std::exp(-aside / radius) / radius; });
    Rgb const drawn = density * mWeights;
    return density * (1 / std::max(drawn.r + drawn.g + drawn.b, 1e-30f));
  }

  // How much further than along the surface a place may be. Long ways are tried more often than there is light for
  // them, or else the faint end of a glow would be noise.
  float drawDetour(float random) const { return (ALL_PASSES - std::log(1 - random) * LONG) * mWidest; }
  // The light that gets so far, in relation to how often it is tried.
  Rgb getPassed(float detour) const {
    float const tried = std::exp(-std::max(detour / mWidest - ALL_PASSES, 0.f) / LONG);
    return forEach([=](float radius) {
      constexpr float LOSS = 1.6f;  // with each radius
      float const depth = LOSS * std::max(detour / radius - ALL_PASSES, 0.f);
      return std::min((1 + depth) * std::exp(-depth) / tried, 1.f);
    });
  }

 private:
  static constexpr float ALL_PASSES = 0.7f, LONG = 3;  // radii
  template<class F> Rgb forEach(F const& f) const { return {f(mRadii.r), f(mRadii.g), f(mRadii.b)}; }
  float mWidest;
  Rgb mWeights, mRadii;
};

}

// False: the light turned aside or ended before the distance; step() looks at what is left.
bool PathTracer::passMedium(Path& path, float distance) {
  // Free way by one colour's extinction, weighed over all three.
  bool const scatters =
      path.purpose == Purpose::Picture && path.mayScatter(mSettings) && path.media.canScatter(mSettings.legacyMedia);
  Rgb const weights = path.throughput * (1 / (path.throughput.r + path.throughput.g + path.throughput.b));
  float const place = scatters ? mSampler.next() : 0;
  auto choose = [&](Rgb const& c) { return place < weights.r ? c.r : place < weights.r + weights.g ? c.g : c.b; };
  auto getChance = [&](Rgb const& c) { return scatters ? c.r * weights.r + c.g * weights.g + c.b * weights.b : 1; };
  float depth = scatters ? -std::log(1 - mSampler.next()) : Ray::infinity;  // optical, until the light turns aside

  MediumVisitor const visitor{
      mScene, mCamera, path.type, path.depth, mSampler, scatters, !path.mayScatter(mSettings), mState.isStopped};
  MediumWalk walk(visitor, path.media, path.ray, path.ray.minDistance, distance);
  Rgb passed = WHITE;
  while (!MediumWalk::isAllSwallowed(passed) && walk.next()) {
    MediumValues const& medium = walk.getValues();
    if (medium.isEmpty()) continue;
    if (!isBlack(medium.emission) && path.purpose != Purpose::Glance)
      add(path, path.throughput * passed * Volumes::getEmission(medium, walk.getLength()) * (1 / getChance(passed)), 0,
          path.parts.getPartOfMedia(path.depth), path.roughDepth > 0);

    float const extinction = choose(medium.extinction), way = extinction > 0 ? depth / extinction : Ray::infinity;
    if (way >= walk.getLength()) {
      passed = passed * Volumes::getTransmittance(medium.extinction, walk.getLength());
      depth -= extinction * walk.getLength();
      continue;
    }
    passed = passed * Volumes::getTransmittance(medium.extinction, way);
    float const density = getChance(medium.extinction * passed);
    path.throughput = density > 0 ? path.throughput * passed * medium.scattering * (1 / density) : Rgb();
    if (!isBlack(path.throughput)) scatterInMedium(path, medium, walk.getStart() + way);
    return false;
  }
  float const chance = getChance(passed);
  path.throughput = chance > 0 ? path.throughput * passed * (1 / chance) : Rgb();
  return !isBlack(path.throughput);
}

void PathTracer::scatterInMedium(Path& path, MediumValues const& medium, float distance) {
  Vertex vertex{path.ray.origin + vectorCast<Pos>(path.ray.direction) * (path.ray.minDistance + distance)};
  vertex.travel = path.ray.direction;
  vertex.meanCosine = medium.meanCosine;
  vertex.receiver = NO_SOURCE;
  if (path.depth == 0) path.startsInMedium = true;
  if (!path.sight.isCaptured) captureMedium(path);
  ++path.volumeDepth;  // the lamps' light has come the same way as the path's
  gatherLamps(path, vertex);
  if (!mScene.lightShaders.empty()) {
    Ray ray = path.ray;
    ray.maxDistance = path.ray.minDistance + distance;
    ShaderView view(mShadowRays, path, ray, HitType::PointInVolume);
    gatherLightShaders(path, vertex, view);
  }
  BsdfSample next;
  next.direction = Volumes::samplePhase(vertex.travel, medium.meanCosine, mSampler.next2());
  next.density = Volumes::getPhase(dot(vertex.travel, next.direction), medium.meanCosine);
  next.spread = 1;
  path.leave(vertex, next, getLightSamples(path));
  if (medium.singleScattering) path.seekOnlyLight();
  if (!survives(path)) path.throughput = {};
}

// Light that enters leaves the same object elsewhere: a probe across the surface finds the place.
bool PathTracer::leaveSubsurface(Path& path, Surface const& surface, BsdfSample const& sample) {
  path.contact.leave();
  Hit const& hit = surface.hit;
  SubsurfaceReach const reach(sample.subsurface->edge, path.throughput);
  float const channel = mSampler.next();
  Pos const numbers = mSampler.next3();
  float const aside = reach.drawAside(channel, numbers.x), angle = 2 * Microfacet::PI * numbers.y;

  // Most probes go down from the surface, others along it.
  Microfacet::Frame frame(sample.subsurface->normal);
  if (numbers.z >= 0.5f) std::swap(frame.z, numbers.z < 0.75f ? frame.x : frame.y);
  float const longest = aside + reach.drawDetour(std::fmod(numbers.z * 4, 1.f)),
              half = std::sqrt(std::max(longest * longest - aside * aside, 0.f));
  Dir const offset = frame.x * (aside * std::cos(angle)) + frame.y * (aside * std::sin(angle)) + frame.z * half;
  Ray probe{hit.position + vectorCast<Pos>(offset), 0, -frame.z, 2 * half, path.ray.time};

  // Up to four surfaces of the object along the probe; one of them is taken.
  constexpr int MOST = 4;
  Hit found[MOST], here = hit;
  int count = 0;
  for (int i = 0; i < 16 && count < MOST && half > 0; ++i) {
    Hit next;
    ++mResult.rays;
    if (!mScene.geometry.trace(probe, next)) break;
    if (next.instance == hit.instance) found[count++] = next;
    probe.minDistance = next.distance + next.epsilon;
  }
  if (hit.backside) here.normal = -hit.normal;
  // Without a place there the light leaves here: each colour must keep its share, or skin would turn green. Above the
  // surface there is none for any colour.
  bool const isAbove = numbers.z >= 0.5f && dot(offset, sample.subsurface->normal) > 0;
  Rgb const all = path.throughput * reach.getShares(aside);
  if (count > 0 || !isAbove) path.throughput = all;
  if (count == 0) return leaveMatt(path, surface, here, 1);
  Hit const& there = found[count == 1 ? 0 : std::min(int(mSampler.next() * float(count)), count - 1)];

  // Less light gets to what lies further along the probe, as the far side of thick things. The rest leaves here.
  float const detour = std::max(getLength(vectorCast<Dir>(there.position - hit.position)) - aside, 0.f);
  Rgb const far = all * reach.getPassed(detour);
  float const chance = far.getMean() / all.getMean();
  constexpr float ALMOST_ALL = 0.9f;
  if (!(chance < ALMOST_ALL)) return leaveMatt(path, surface, there, 1);

  // Both places ask for lamps, one of them goes on: by chance alone, faint glow would be single bright dots.
  bool const goesFar = mSampler.next() < chance;
  path.throughput = goesFar ? all - far : far;
  leaveMatt(path, surface, goesFar ? here : there, 0);
  path.throughput = goesFar ? far : all - far;
  return leaveMatt(path, surface, goesFar ? there : here, goesFar ? chance : 1 - chance);
}

// The surface gathers evenly spread light from outside, and the path goes on from there with that chance.
bool PathTracer::leaveMatt(Path& path, Surface const& surface, Hit exit, float chance) {
  exit.backside = false;
  Bsdf bsdf;
  bsdf.begin(exit.normal, dot(exit.normal, exit.geometryNormal) < 0 ? -exit.geometryNormal : exit.geometryNormal);
  bsdf.add(Lobe::Kind::Diffuse, BsdfComp::diffuse, WHITE, exit.normal);
  bsdf.finish();
  Vertex vertex{exit.position, mScene.instances[exit.instance].source, &exit, &bsdf};
  gatherLamps(path, vertex);
  if (!mScene.lightShaders.empty()) {
    ShaderView view(mShadowRays, path, path.ray, exit, &surface);
    gatherLightShaders(path, vertex, view);
  }
  if (!(chance > 0)) return false;
  BsdfSample next = bsdf.sample(0, mSampler.next2());
  if (isBlack(next.weight)) return false;
  path.throughput = path.throughput * next.weight * (1 / chance);
  path.leave(vertex, next, getLightSamples(path));
  return survives(path);
}

}
