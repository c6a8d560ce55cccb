#include "nubrixcore/src/paths/PathTracer.h"

#include "nubrixcore/src/materials/CutOuts.h"

namespace Kestal::Nubrix {

PathTracer::PathTracer(Integrator::State const& state, CameraSample const& camera, Sampler& sampler,
                       SampleResult& result)
    : mState(state),
      mScene(state.scene),
      mSettings(state.scene.settings),
      mShares(mSettings),
      mCamera(camera),
      mSampler(sampler),
      mResult(result),
      mShadowRays(state, camera, sampler, result.rays),
      mBranches(state.branches && sampler.getIndex() > 0) {}

void PathTracer::run() {
  mResult.radiance = {};
  mResult.albedo = {1, 1, 1};  // as long as nothing but the sky is there
  mResult.normal = {};
  mResult.masked = false;
  mResult.rays = 0;
  if (!mState.elements.isEmpty()) mState.elements.begin(mResult.elements);
  Path path(mCamera.ray, mState.cameraMedia);
  follow(path);
  mResult.alpha = path.sight.branchAlpha + path.sight.alpha * path.share;
  if (mNotes) finishNotes();
  if (!mState.elements.isEmpty()) {
    path.parts.divideReflected(path.firstShares);
    mState.elements.finish(path.parts, mResult.radiance, mResult.alpha, mResult.elements);
  }
}

// ---- the path ----

bool PathTracer::step(Path& path) {
  // On to the next surface. Media change the light on its way, or turn it aside before.
  Hit hit;
  CutOutHoles holes(mScene, mCamera, path.ray, path.type, path.depth, mSampler);
  bool const isHit = findSurface(path, holes, hit);
  if (!path.media.isEmpty() && !passMedium(path, isHit ? hit.distance - path.ray.minDistance : Ray::farAway)) {
    path.sight.cover();
    return !isBlack(path.throughput);
  }
  if (isHit && mScene.atmosphere) addHaze(path, hit);

  // Nothing but the sky
  if (!isHit) {
    mResult.masked = path.depth == 0 && mScene.mask;  // where the rest of a picture stays, its background does
    path.caught ? showCaught(path) : addBackground(path);
    return false;
  }

  // The mask leaves whole pixels out. Some materials let this kind of ray pass.
  CompiledMaterial const* const material = readMaterial(path, holes, hit);
  if (path.depth == 0 && mScene.mask && !mScene.mask->accepts(mScene.instances[hit.instance].source.pointer)) {
    mResult.masked = true;
    return false;
  }
  if (!material) return path.goStraightOn(hit, mSettings.maxTransparencyDepth);

  // The surface as this ray sees it
  Surface surface(mShadowRays, path, hit, *material);
  if (material->splitsLight) chooseColor(path, surface.point);
  surface.point.passesStraight = mShares.goesStraight(path, *material, hit.backside);

  // What glows shows by its opacity, what lights shines in full; then the ray may pass.
  Optional<float> const knownOpacity = holes.getOpacity(hit);
  float const opacity = material->isOpaque ? 1 : knownOpacity ? *knownOpacity : material->getOpacity(surface.point);
  if (path.caught && material->emission && material->emission->lightsOthers) {
    showCaught(path);  // reflections of lamps are on the photograph already
    return false;
  }
  if (material->emission) addEmission(path, surface, opacity);
  if (opacity <= 0 || (opacity < 1 && mSampler.next() >= opacity)) return passThrough(path, surface);
  if (!mState.elements.isEmpty()) noteBlockedSky(path, *material);
  if (path.purpose != Purpose::Picture) return passLastGlass(path, surface);

  // How it sends light on
  Bsdf bsdf;
  Vertex vertex = readLobes(path, surface, bsdf);
  if (path.sight.guideShare > 0) describeForDenoiser(path, surface, bsdf);
  if (!mSettings.lightCalculation) {
    showFlat(path, surface, bsdf);
    return false;
  }
  if (material->isCatcher || path.caught) {
    if (Optional<bool> const goesOn = shadeCatcher(path, surface, vertex)) return *goesOn;
  }

  // The light of lamps, then a direction; near the camera there may be several.
  planWays(path, bsdf, vertex);
  gatherLight(path, vertex, surface.getView());
  return leave(path, surface, vertex);
}

bool PathTracer::leaveSurface(Path& path, Surface const& surface, Vertex const& vertex, Pos const& numbers) {
  // Choose where the light comes from.
  bool const isGlance = path.purpose == Purpose::Glance;
  if (!isGlance) glance(path, surface, vertex, numbers);
  BsdfSample const sample = vertex.bsdf->sample(numbers.z, {numbers.x, numbers.y});
  showSurface(path, surface, *vertex.bsdf, sample);

  // Panes change no direction: behind them the last ray meets what it would meet without.
  if (surface.point.passesStraight && sample.component == BsdfComp::refract) {
    path.throughput = path.throughput * sample.weight;
    return !isBlack(path.throughput) && goStraightOn(path, surface);
  }

  // Where the path ends, its last ray may still meet the lights that samples asked for.
  if (isLastDirection(path, sample)) path.seekOnlyLight();
  bool const isLost = path.purpose == Purpose::LastRay && (sample.isMirror || sample.subsurface);
  if (isBlack(sample.weight) || isLost) return false;

  if (path.depth == 0 && !mState.elements.isEmpty()) noteFirstShares(path, *vertex.bsdf, sample);
  path.throughput = path.throughput * sample.weight;
  if (sample.subsurface) return leaveSubsurface(path, surface, sample);
  if (mNotes && !isGlance && sample.component == BsdfComp::diffuse) beginLesson(path, surface, sample.direction);
  if (surface.material.medium) crossSurface(path, surface, sample.direction);
  path.leave(vertex, sample, getLightSamples(path));
  return isGlance ? mState.lights.isAhead(path.ray.origin, path.ray.direction) : survives(path);
}

// ---- its steps ----

// Rays go through the holes of leaves and other cut-outs.
bool PathTracer::findSurface(Path& path, CutOutHoles& holes, Hit& hit) {
  if (path.contact.lead(path.ray, hit)) return true;
  ++mResult.rays;
  if (!path.sight.isCaptured && !mState.elements.isEmpty()) holes.showFirstSurface();
  bool const seesHoles = path.depth > 0 || !mScene.mask;  // the mask asks for objects, with their holes
  return mScene.geometry.trace(path.ray, hit, RayMask::All, seesHoles ? &holes : nullptr);
}

// Where a clear thing touches another, the hit may turn to that.
CompiledMaterial const* PathTracer::readMaterial(Path& path, CutOutHoles const& holes, Hit& hit) const {
  auto const read = [&] { return mScene.instances[hit.instance].getMaterial(hit.material).forRay[int(path.type)]; };
  CompiledMaterial const* const material = read();
  bool const mayTouch = !material || material->isClear;
  return mayTouch && path.contact.meet(mScene.geometry, path.ray, hit, holes) ? read() : material;
}

Vertex PathTracer::readLobes(Path const& path, Surface const& surface, Bsdf& bsdf) const {
  Hit const& hit = surface.hit;
  MaterialPoint const& point = surface.point;
  bsdf.begin(point.outgoing, hit.backside ? -hit.geometryNormal : hit.geometryNormal);
  surface.material.addLobes(point, 1, bsdf);
  bsdf.finish();
  if (!hit.backside && bsdf.isOpaque()) bsdf.setHorizon(hit.normal);
  bsdf.setGuide(mState.guide.find(hit.position, point.normal));

  Vertex vertex{hit.position, mScene.instances[hit.instance].source, &hit, &bsdf};
  mShares.limitSamples(path, surface.material, point, vertex);
  return vertex;
}

bool PathTracer::isLastDirection(Path const& path, BsdfSample const& sample) const {
  if (path.depth - path.volumeDepth >= mSettings.maxRayDepth) return true;
  if (!sample.isDiffuse()) return false;
  return !mSettings.indirectLight || (!mSettings.fullIndirectDepth && path.from.isDiffuse);
}

}
