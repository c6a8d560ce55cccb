// Shadow catchers stand for what is on a photograph: they show it with the shadows and reflections of the scene.
#include "nubrixcore/src/Microfacet.h"
#include "nubrixcore/src/PathTracer.h"
#include "nubrixcore/src/ShadowCatcher.h"

namespace Kestal::Nubrix {

namespace {

using Shading = ShadowCatcherMtlData::ShadingMode;
using Projection = ShadowCatcherMtlData::ProjectMode;
Rgb const WHITE(1, 1, 1);

float getShadowPart(float arrived, float free) { return free > 0 ? std::clamp(1 - arrived / free, 0.f, 1.f) : 0; }

}

Optional<bool> PathTracer::shadeCatcher(Vertex const& vertex, MaterialPoint const& point,
                                        CompiledMaterial const& material, ShadeContext const* context) {
  // Objects cover the catcher that reflects them; another catcher is a part of the same photograph.
  if (mCaught && material.isCatcher) {
    showCaught();
    return false;
  }
  if (mCaught) {
    mCaught.reset();
    if (std::exchange(mIsSeenThrough, false)) mAlpha = 1;
    return {};
  }
  auto const& catcher = static_cast<ShadowCatcher const&>(material);
  if (mDepth > 0 && !catcher.hasBackdrop()) return {};

  // Lit like any surface, with the photograph for its colour.
  Hit const& hit = *vertex.hit;
  Bsdf const& bsdf = *vertex.bsdf;
  Rgb const backdrop = getBackdrop(point, catcher);
  if (catcher.hasBackdrop() && catcher.shading == Shading::Lighting) {
    Bsdf colored;
    colored.begin(bsdf.getOutgoing(), bsdf.getGeometryNormal());
    catcher.addLobes(point, 1, backdrop, colored);
    colored.finish();
    Vertex lit = vertex;
    lit.bsdf = &colored;
    gatherLight(lit, context);
    mSeeksOnlyLights |= !catcher.receivesIndirectLight;
    return leaveSurface({hit, point, catcher, colored, lit}, mSampler.next3());
  }

  // The photograph has its light already: shadows take some away.
  if (!mIsCaptured) captureSurface(hit, point, catcher, bsdf);
  Rgb const shadow = getShadow(vertex, context) * catcher.strength;
  bool const isOpaque = catcher.hasBackdrop() && catcher.shading != Shading::Alpha;
  mCaught = CaughtView{mThroughput * backdrop * (WHITE - shadow), isOpaque ? 1 : shadow.getMean(), &catcher};
  BsdfSample const sample = bsdf.sample(mSampler.next(), mSampler.next2());
  if (mDepth > 0 || sample.component != BsdfComp::reflect || sample.weight == Rgb()) {
    mThroughput = {};
    showCaught();
    return false;
  }
  mThroughput = mThroughput * sample.weight;
  std::ranges::fill(mFirstShares, Rgb());
  mFirstShares[int(BsdfComp::reflect)] = WHITE;
  mOrigin = hit.position;
  mUp = {};
  mReceiver = vertex.receiver;
  mDensity = 0;
  mType = RayType::reflected;
  goOn(hit.getOrigin(sample.direction), sample.direction);
  return true;
}

// No object covers the catcher. What else it reflects is on the photograph, unless it has surroundings of its own.
void PathTracer::showCaught() {
  CaughtView view = *std::exchange(mCaught, Optional<CaughtView>());
  if (view.catcher->hasEnvironment && mThroughput != Rgb()) {
    view.light = mThroughput * lookAround(mRay, RayType::reflected, [&](MaterialPoint const& point) {
                   return view.catcher->getEnvironment(point);
                 });
    view.alpha = 1;
  }
  add(view.light, 0, mParts.direct[0], false);
  if (std::exchange(mIsSeenThrough, false)) mAlpha = view.alpha;
}

// The part of the light, from 0 to 1, that other objects keep away from the surface.
Rgb PathTracer::getShadow(Vertex const& vertex, ShadeContext const* context) {
  // Of several lamps, one stands for all, picked by what each would give.
  constexpr int CANDIDATES = 8;
  int const samples = std::max(mSettings.lightSamples, 1);
  Dir const up = vertex.bsdf->getGeometryNormal();
  Rgb free, arrived;
  for (int i = 0; i < samples; ++i) {
    LightSample lamp;
    float total = 0;
    auto const offer = [&](LightSample const& light, float candidates) {
      if (!(light.density > 0)) return;
      float const cosine = dot(light.direction, up);
      float const given = light.radiance.getMean() * cosine / (HALF_TURN * light.density * candidates * float(samples));
      if (!(given > 0)) return;
      total += given;
      if (mSampler.next() * total < given) lamp = light;
    };
    for (int candidate = 0; candidate < CANDIDATES && mState.lights.hasSampledLights(); ++candidate)
      offer(mState.lights.sample(vertex.position, vertex.receiver, mCamera, mRay.time, mSampler.next3(), mSampler, up),
            CANDIDATES);
    for (LightHit const& sky : mState.lights.getEvenSkies()) {
      Dir const local = Microfacet::sampleCosine(mSampler.next2());
      offer({Microfacet::Frame(up).toWorld(local), Ray::infinity, sky.radiance, local.z / Microfacet::PI}, 1);
    }
    if (!(total > 0)) continue;
    Passage passage{WHITE};
    if (!lamp.isShadowless) passage = getPassageToLamp(vertex, lamp.direction, lamp.distance);
    free = free + WHITE * total;
    arrived = arrived + passage.transmission * total;
  }

  // Light shaders trace their shadows themselves.
  if (context && !mScene.lightShaders.empty()) {
    arrived = arrived + gatherFromShaders(vertex, *context);
    mIgnoresShadows = true;
    free = free + gatherFromShaders(vertex, *context);
    mIgnoresShadows = false;
  }
  return {getShadowPart(arrived.r, free.r), getShadowPart(arrived.g, free.g), getShadowPart(arrived.b, free.b)};
}

Rgb PathTracer::gatherFromShaders(Vertex const& vertex, ShadeContext const& context) {
  Rgb sum;
  mVertex = &vertex;
  for (SceneLightShader const& light : mScene.lightShaders) {
    WideRGB transport;
    WideRGB diffuse = light.shader->getIllumination(context, transport).component[int(BsdfComp::diffuse)];
    for (int i = 0; i < 3; ++i) diffuse.v[i] *= transport.v[i];
    sum = sum + wideToLight(diffuse);
  }
  mVertex = nullptr;
  return sum;
}

// A picture on the screen or around the scene is seen along the ray, as if the surface were not there. Without one it
// is the scene's own background.
Rgb PathTracer::getBackdrop(MaterialPoint const& point, ShadowCatcher const& catcher) {
  if (!catcher.hasBackdrop()) {
    BackgroundHits lights;
    mState.lights.getBackground(mOrigin, mUp, mReceiver, mCamera, mRay, mType, mDepth, mSampler, lights);
    Rgb sum;
    for (LightHit const& light : lights) sum = sum + light.radiance;
    return sum;
  }
  if (catcher.projection == Projection::Surface) return catcher.getBackdrop(point);
  Ray ray = mRay;
  if (catcher.projection == Projection::Screen && mDepth > 0) {
    ray.origin = mCamera.ray.origin;
    ray.direction = toUnit(vectorCast<Dir>(point.hit.position - ray.origin));
  }
  return lookAround(ray, RayType::direct, [&](MaterialPoint const& seen) { return catcher.getBackdrop(seen); });
}

template<class Look> Rgb PathTracer::lookAround(Ray const& ray, RayType type, Look look) const {
  CameraSample sharp = mCamera;
  sharp.spread = 0;
  ShadeContext const context(mScene, sharp, ray, HitType::Environment, type, mDepth, mSampler);
  MapCache cache;
  MaterialPoint const seen{Hit(), -ray.direction, -ray.direction, type, &context, &cache};
  return look(seen);
}

}
