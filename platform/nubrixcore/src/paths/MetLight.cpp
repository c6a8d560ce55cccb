// Light that the path's own rays meet.
#include "nubrixcore/src/paths/PathTracer.h"

namespace Kestal::Nubrix {

void PathTracer::addEmission(Path& path, Surface const& surface, float opacity) {
  Rgb radiance = surface.material.getEmission(surface.point);
  if (isBlack(radiance)) return;
  LastRough const& from = path.from;
  bool const lightsOthers = surface.material.emission->lightsOthers;
  LightHit light;
  // What lights others shows the light that it gives: their colour holds the opacity already.
  float weight = lightsOthers ? float(opacity > 0) : opacity;
  if (path.roughDepth > 0) {
    // What glows without lighting others shows in mirrors and behind glass only.
    if (!lightsOthers && path.type == RayType::normal) return;
    // Asked from the last rough surface, not from the ray's origin, which may be a mirror met
    // since: the density has to fit the samples taken there.
    if (!mState.lights.getEmitter(from.origin, from.outlook, from.receiver, path.ray.direction, surface.hit, light))
      return;
    weight = mShares.getPartOfRay(path, light);
    // Where both ways can find the light, only what exceeds mostEven is shared, and the ray counts
    // the rest in full: radiance 10, mostEven 4 and weight 0.25 give 4 + 6 * 0.25 = 5.5. The
    // weight is then used up, hence 1.
    if (weight > 0 && light.density > 0 && from.density > 0 && mSettings.lightSamplingMode == LightSamplingMode::MIS) {
      Rgb const even(std::min(radiance.r, light.mostEven.r), std::min(radiance.g, light.mostEven.g),
                     std::min(radiance.b, light.mostEven.b));
      radiance = radiance * weight + even * (1 - weight);
      weight = 1;
    }
  } else if (!mState.elements.isEmpty() || from.lightShare < 1) {
    // The light counts in full here, whatever the answer; the call only fills in the groups for
    // the elements and what getPartBesideGlances needs.
    mState.lights.getEmitter(path.ray.origin, {}, OpaqueHandle(), path.ray.direction, surface.hit, light);
  }
  if (weight > 0) addMetLight(path, light, radiance, weight);
}

void PathTracer::addBackground(Path& path) {
  BackgroundHits lights;
  findBackground(path, lights);
  // One direction may meet several lights, and each is shared with the samples by its own density.
  for (LightHit const& light : lights) {
    float const weight = mShares.getPartOfRay(path, light);
    if (weight > 0) addMetLight(path, light, light.radiance, weight);
  }
  // What the path lost on its way counts as coverage: a mean throughput of 0.25 at share 1 covers
  // 0.75. The clamp catches throughputs above the share.
  path.sight.cover(std::clamp(1 - path.throughput.getMean() / path.share, 0.f, 1.f));
  if (!path.sight.isCaptured && !mState.elements.isEmpty())
    mState.elements.writeBackground(mScene, mCamera, path.ray, mSampler, mResult.elements);
}

void PathTracer::findBackground(Path const& path, BackgroundHits& lights) const {
  LastRough const& from = path.from;
  mState.lights.getBackground(from.origin, from.outlook.up, from.receiver, mCamera, path.ray, path.type, path.depth,
                              mSampler, lights);
}

// Unlike addBackground, this sums the lights unweighted and adds nothing to the result.
Rgb PathTracer::getBackground(Path const& path) const {
  BackgroundHits lights;
  findBackground(path, lights);
  Rgb sum;
  for (LightHit const& light : lights) sum = sum + light.radiance;
  return sum;
}

// The ray from the first surface has met something, and the sky is behind it.
void PathTracer::noteBlockedSky(Path& path, CompiledMaterial const& material) {
  if (path.depth != 1 || path.from.density == 0 || path.startsInMedium || path.purpose == Purpose::Glance) return;
  BackgroundHits lights;
  findBackground(path, lights);
  Rgb hidden;
  // Weighted as addBackground would have done, so this is just what the ray would have brought had
  // nothing been in its way.
  for (LightHit const& light : lights) hidden = hidden + light.radiance * mShares.getPartOfRay(path, light);
  if (isBlack(hidden)) return;
  Rgb passed;
  // Through straight glass part of the sky still arrives; for other materials passed stays black
  // and all of it is blocked. With a transmission of 0.75, a quarter counts as blocked.
  if (material.hasStraightGlass)
    passed = mShadowRays.along(path, path.ray.origin, path.ray.direction, Ray::farAway).transmission;
  path.parts.blocked = path.parts.blocked + path.throughput * hidden * (Rgb(1, 1, 1) - passed);
}

void PathTracer::addHaze(Path& path, Hit const& hit) {
  WideRGB passed;
  Rgb const haze = wideToLight(mScene.atmosphere->evaluate(path.ray.origin, hit.position, passed));
  // Added before the throughput is dimmed, as the haze lies in front of the hit; whatever the path
  // finds later is dimmed by what passed. Glances add no haze but are dimmed all the same.
  if (path.purpose != Purpose::Glance)
    add(path, path.throughput * haze, 0, path.parts.getPartOfMedia(path.depth), path.roughDepth > 1);
  path.throughput = path.throughput * Rgb(passed.v[0], passed.v[1], passed.v[2]);
}

// ---- sums ----

void PathTracer::addMetLight(Path& path, LightHit const& light, Rgb const& radiance, float weight) {
  Rgb const carried = path.throughput * radiance * (weight * LightShares::getPartBesideGlances(path, light));
  LightParts& parts = path.parts;
  bool const isCaustic = path.roughDepth > 0 && path.from.density == 0 && path.from.isDiffuse;
  // Caustics are summed here in addition to the part chosen below, so the two overlap.
  if (isCaustic && mSettings.causticElements) parts.caustics = parts.caustics + carried;
  // The first case that fits wins: light met straight from the camera, then light reached from
  // within a medium, then light after one surface, then the rest.
  Rgb& part = path.depth == 0       ? parts.emission
              : path.startsInMedium ? parts.getPartOfMedia(path.depth - 1)
              : path.depth == 1     ? parts.reflectedDirect
                                    : parts.reflectedIndirect;
  add(path, carried, light.groups, part, path.roughDepth > 1);
}

void PathTracer::add(Path const& path, Rgb light, LightGroups groups, Rgb& part, bool isIndirect) {
  float const largest = MapMath::largest(light);
  // A single infinite or undefined value would spoil the sum for good, so such light is dropped.
  if (!std::isfinite(light.getMean()) || largest == 0) return;
  // What the camera sees directly is never limited. Elsewhere the limit shrinks with the path's
  // share: 8 at share 0.5 allows 4.
  float const limit = path.roughDepth == 0 && path.depth == 0 ? Ray::infinity
                      : isIndirect                            ? mState.clampIndirect * path.share
                                                              : mState.clampDirect * path.share;
  // All channels are scaled alike to keep the hue: with a limit of 4, (8, 2, 0) becomes (4, 1, 0).
  if (largest > limit) light = light * (limit / largest);
  mResult.radiance = mResult.radiance + light;
  // The parts are kept up only for elements; without any, they stay as they were.
  if (mState.elements.isEmpty()) return;
  part = part + light;
  mState.elements.addLight(groups, light, mResult.elements);
}

}
