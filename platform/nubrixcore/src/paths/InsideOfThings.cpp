// Light inside of things: on its way through media, and below surfaces that it enters.
#include "nubrixcore/src/materials/Microfacet.h"
#include "nubrixcore/src/media/MediumWalk.h"
#include "nubrixcore/src/paths/PathTracer.h"

namespace Kestal::Nubrix {

namespace {

Rgb const WHITE(1, 1, 1);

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
  Hit const& hit = surface.hit;
  Lobe const& lobe = *sample.subsurface;
  float const radii[3] = {lobe.edge.r, lobe.edge.g, lobe.edge.b},
              weights[3] = {path.throughput.r, path.throughput.g, path.throughput.b};
  constexpr float REACH = 3;
  static float const cut = 1 - std::exp(-REACH);

  // Distance from the profile of one colour, direction around one of three axes.
  float total = weights[0] + weights[1] + weights[2], place = mSampler.next() * total;
  int channel = place < weights[0] ? 0 : place < weights[0] + weights[1] ? 1 : 2;
  float radius = -std::log(1 - mSampler.next() * cut) * radii[channel], reach = REACH * radii[channel];
  Microfacet::Frame frame(lobe.normal);
  float axisChoice = mSampler.next(), angle = 2 * Microfacet::PI * mSampler.next();
  if (axisChoice >= 0.75f)
    std::swap(frame.x, frame.z);
  else if (axisChoice >= 0.5f)
    std::swap(frame.y, frame.z);

  // Up to four surfaces of the object along the probe; one of them is taken.
  constexpr int MOST = 4;
  Hit found[MOST];
  int count = 0;
  float half = std::sqrt(std::max(reach * reach - radius * radius, 0.f));
  Ray probe;
  probe.direction = -frame.z;
  probe.time = path.ray.time;
  Dir offset = frame.x * (radius * std::cos(angle)) + frame.y * (radius * std::sin(angle)) + frame.z * half;
  probe.origin = hit.position + vectorCast<Pos>(offset);
  probe.maxDistance = 2 * half;
  for (int i = 0; i < 16 && count < MOST && half > 0; ++i) {
    Hit next;
    ++mResult.rays;
    if (!mScene.geometry.trace(probe, next)) break;
    if (next.instance == hit.instance) found[count++] = next;
    probe.minDistance = next.distance + next.epsilon;
  }

  Hit exit = hit;
  if (count > 0) {
    exit = found[std::min(int(mSampler.next() * float(count)), count - 1)];
    // The colours spread differently: each keeps its share of this distance.
    float density[3], mean = 0;
    for (int i = 0; i < 3; ++i) {
      density[i] = radii[i] > 0 && radius < REACH * radii[i] ? std::exp(-radius / radii[i]) / radii[i] : 0;
      mean += density[i] * weights[i] / total;
    }
    if (mean > 0) path.throughput = path.throughput * Rgb(density[0] / mean, density[1] / mean, density[2] / mean);
  }

  // There the light comes from outside, evenly spread.
  exit.backside = false;
  Dir outside = exit.normal;
  if (count == 0 && hit.backside) outside = -outside;
  Bsdf bsdf;
  bsdf.begin(outside, dot(outside, exit.geometryNormal) < 0 ? -exit.geometryNormal : exit.geometryNormal);
  bsdf.add(Lobe::Kind::Diffuse, BsdfComp::diffuse, WHITE, outside);
  bsdf.finish();
  Vertex vertex{exit.position, mScene.instances[exit.instance].source, &exit, &bsdf};
  gatherLamps(path, vertex);
  if (!mScene.lightShaders.empty()) {
    ShaderView view(mShadowRays, path, path.ray, exit, &surface);
    gatherLightShaders(path, vertex, view);
  }
  BsdfSample next = bsdf.sample(0, mSampler.next2());
  if (isBlack(next.weight)) return false;
  path.throughput = path.throughput * next.weight;
  path.leave(vertex, next, getLightSamples(path));
  return survives(path);
}

}
