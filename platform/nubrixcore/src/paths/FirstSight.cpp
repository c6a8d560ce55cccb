// What the picture shows of surfaces beside their light.
#include "nubrixcore/src/paths/PathTracer.h"

namespace Kestal::Nubrix {

void PathTracer::showFlat(Path& path, Surface const& surface, Bsdf const& bsdf) {
  if (!path.sight.isCaptured) captureSurface(path, surface, bsdf);
  MaterialPoint const& point = surface.point;
  Rgb const color = surface.material.getSourceColor(point, BsdfComp::diffuse);
  path.sight.alpha = 1;
  add(path, path.throughput * color * std::abs(dot(point.normal, point.outgoing)), 0, path.parts.direct[0], false);
}

// Mirrors and clear glass by what they show, too: textures and edges stay sharp there. The sky is white. Normals are
// those of the relief, as its light follows them.
void PathTracer::describeForDenoiser(Path& path, Surface const& surface, Bsdf const& bsdf) {
  float& share = path.sight.guideShare;
  Dir normal = bsdf.isEmpty() ? surface.point.normal : Dir{};
  for (int i = 0; i < bsdf.getLobeCount(); ++i) normal = normal + bsdf.getLobe(i).normal * bsdf.getLobe(i).pick;
  mResult.normal = mResult.normal + normal * share;
  share = bsdf.isEmpty() || !bsdf.hasOnlyMirrors() ? 0 : share / 2;
  if (share > 0) return;
  Rgb const color = path.throughput * (1 / path.share) * (bsdf.isEmpty() ? Rgb(1, 1, 1) : bsdf.getAlbedo());
  mResult.albedo = {std::min(color.r, 1.f), std::min(color.g, 1.f), std::min(color.b, 1.f)};
}

void PathTracer::showSurface(Path& path, Surface const& surface, Bsdf const& bsdf, BsdfSample const& sample) {
  // Guides and geometry elements describe this surface, or what glass and mirrors show.
  using Propagation = RenderElementPropagation;
  CompiledMaterial const& material = surface.material;
  bool const isRefracted = sample.isMirror && sample.component == BsdfComp::refract;
  bool const isReflected = sample.isMirror && sample.component == BsdfComp::reflect;
  bool const goesOn =
      (isRefracted && (material.propagation == Propagation::All || material.propagation == Propagation::Refraction)) ||
      (isReflected && material.propagation == Propagation::Reflection);
  if (!path.sight.isCaptured && !goesOn) captureSurface(path, surface, bsdf);

  // Coverage: only what is seen through refraction may stay transparent.
  bool const staysTransparent = material.alpha == AlphaInteraction::Ignored ||
                                (sample.component == BsdfComp::refract && material.alpha != AlphaInteraction::Full);
  if (!staysTransparent) path.sight.cover();
}

void PathTracer::captureSurface(Path& path, Surface const& surface, Bsdf const& bsdf) {
  path.sight.isCaptured = true;
  if (mState.elements.isEmpty()) return;
  mState.elements.writeSurface(
      {mScene, mCamera, path.ray, surface.hit, surface.material, surface.point, bsdf, mSampler, path.type, path.depth},
      mResult.elements);
}

// What comes after light has turned aside is not what the pixel looks at: that is the milky glass around the path, be
// it behind a window or in mist, else nothing, as smoke has no surface.
void PathTracer::captureMedium(Path& path) {
  path.sight.isCaptured = true;
  if (mState.elements.isEmpty()) return;
  Sampler const sampler = mSampler;  // the picture does not depend on its passes
  Path first(mCamera.ray, mState.cameraMedia);
  Hit hit;
  CompiledMaterial const* milky = nullptr;
  constexpr int MOST = 16;  // clear things before it
  for (int i = 0; path.depth > 0 && !milky && i < MOST && mScene.geometry.trace(first.ray, hit); ++i) {
    CompiledMaterial const* const material =
        mScene.instances[hit.instance].getMaterial(hit.material).forRay[int(first.type)];
    bool const isOpaque = material && material->isOpaque;
    if (isOpaque && path.media.contains(hit.instance)) milky = material;
    if (isOpaque && !material->isClear) break;
    first.ray.minDistance = hit.distance + hit.epsilon;
  }
  if (milky) {
    Surface const surface(mShadowRays, first, hit, *milky);
    Bsdf bsdf;
    bsdf.begin(surface.point.outgoing, surface.point.normal);
    milky->addLobes(surface.point, 1, bsdf);
    bsdf.finish();
    captureSurface(first, surface, bsdf);
  } else {
    mState.elements.writeBackground(mScene, mCamera, mCamera.ray, mSampler, mResult.elements);
  }
  mSampler = sampler;
}

// A direction may be due to several components: a white highlight on blue paint leaves the paint's own light blue.
void PathTracer::noteFirstShares(Path& path, Bsdf const& bsdf, BsdfSample const& sample) {
  BsdfValue const value = sample.density > 0 ? bsdf.evaluate(sample.direction) : BsdfValue();
  Rgb const sum = value.getSum();
  for (int c = 0; c < 4; ++c) {
    float const ofMirror = c == int(sample.component) ? 1 : 0;  // which has no values
    auto const divide = [&](float part, float whole) { return whole > 0 ? part / whole : ofMirror; };
    Rgb const& part = value.component[c];
    path.firstShares[c] = {divide(part.r, sum.r), divide(part.g, sum.g), divide(part.b, sum.b)};
  }
}

}
