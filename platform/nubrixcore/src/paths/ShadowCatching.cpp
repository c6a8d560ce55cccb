// Shadow catchers stand for what is on a photograph: they show it with the shadows and reflections of the scene.
#include "nubrixcore/src/materials/Microfacet.h"
#include "nubrixcore/src/materials/ShadowCatcher.h"
#include "nubrixcore/src/paths/PathTracer.h"

namespace Kestal::Nubrix {

namespace {

using Shading = ShadowCatcherMtlData::ShadingMode;
using Projection = ShadowCatcherMtlData::ProjectMode;
Rgb const WHITE(1, 1, 1);

float getShadowPart(float arrived, float free) { return free > 0 ? std::clamp(1 - arrived / free, 0.f, 1.f) : 0; }

// What a shadow catcher shows to a path: the photograph that it stands for, and how much of its light the scene takes.
class CatcherSight {
 public:
  CatcherSight(Integrator::State const& state, CameraSample const& camera, Sampler& sampler,
               ShadowRays const& shadowRays, Path const& path)
      : mScene(state.scene),
        mLights(state.lights),
        mCamera(camera),
        mSampler(sampler),
        mShadowRays(shadowRays),
        mPath(path) {}
  // The part of the light, from 0 to 1, that other objects keep away from the surface.
  Rgb getShadow(Vertex const&, ShaderView*) const;
  Rgb getBackdrop(ShadowCatcher const&, MaterialPoint const&) const;
  // What it reflects beside the scene's objects
  Rgb getEnvironment(ShadowCatcher const& catcher) const {
    return lookAround(mPath.ray, RayType::reflected,
                      [&](MaterialPoint const& point) { return catcher.getEnvironment(point); });
  }

 private:
  Rgb gatherFromShaders(Vertex const&, ShaderView&) const;
  template<class Look> Rgb lookAround(Ray const&, RayType, Look) const;

  FrozenScene const& mScene;
  Lights const& mLights;
  CameraSample const& mCamera;
  Sampler& mSampler;
  ShadowRays const& mShadowRays;
  Path const& mPath;
};

}

// ---- the path at a catcher ----

Optional<bool> PathTracer::shadeCatcher(Path& path, Surface& surface, Vertex const& vertex) {
  // Objects cover the catcher that reflects them; another catcher is a part of the same photograph.
  if (path.caught && surface.material.isCatcher) {
    showCaught(path);
    return false;
  }
  if (path.caught) {
    path.caught.reset();
    path.sight.cover();
    return {};
  }
  auto const& catcher = static_cast<ShadowCatcher const&>(surface.material);
  if (path.depth > 0 && !catcher.hasBackdrop()) return {};

  // Lit like any surface, with the photograph for its colour.
  Bsdf const& bsdf = *vertex.bsdf;
  CatcherSight const sight(mState, mCamera, mSampler, mShadowRays, path);
  Rgb const backdrop = catcher.hasBackdrop() ? sight.getBackdrop(catcher, surface.point) : getBackground(path);
  if (catcher.hasBackdrop() && catcher.shading == Shading::Lighting) {
    Bsdf colored;
    colored.begin(bsdf.getOutgoing(), bsdf.getGeometryNormal());
    catcher.addLobes(surface.point, 1, backdrop, colored);
    colored.finish();
    Vertex lit = vertex;
    lit.bsdf = &colored;
    gatherLight(path, lit, surface.getView());
    if (!catcher.receivesIndirectLight) path.seekOnlyLight();
    return leaveSurface(path, surface, lit, mSampler.next3());
  }

  // The photograph has its light already: shadows take some away.
  if (!path.sight.isCaptured) captureSurface(path, surface, bsdf);
  Rgb const shadow = sight.getShadow(vertex, surface.getView()) * catcher.strength;
  bool const isOpaque = catcher.hasBackdrop() && catcher.shading != Shading::Alpha;
  path.caught = CaughtView{path.throughput * backdrop * (WHITE - shadow), isOpaque ? 1 : shadow.getMean(), &catcher};
  BsdfSample sample = bsdf.sample(mSampler.next(), mSampler.next2());
  if (path.depth > 0 || sample.component != BsdfComp::reflect || sample.weight == Rgb()) {
    path.throughput = {};
    showCaught(path);
    return false;
  }
  path.throughput = path.throughput * sample.weight;
  std::ranges::fill(path.firstShares, Rgb());
  path.firstShares[int(BsdfComp::reflect)] = WHITE;
  sample.isMirror = true;  // nobody has asked for the lights that it meets
  sample.density = 0;
  path.leave(vertex, sample, 0);
  return true;
}

// No object covers the catcher. What else it reflects is on the photograph, unless it has surroundings of its own.
void PathTracer::showCaught(Path& path) {
  CaughtView view = *std::exchange(path.caught, Optional<CaughtView>());
  if (view.catcher->hasEnvironment && path.throughput != Rgb()) {
    CatcherSight const sight(mState, mCamera, mSampler, mShadowRays, path);
    view.light = path.throughput * sight.getEnvironment(*view.catcher);
    view.alpha = 1;
  }
  add(path, view.light, 0, path.parts.direct[0], false);
  path.sight.cover(view.alpha);
}

// ---- what it shows ----

Rgb CatcherSight::getShadow(Vertex const& vertex, ShaderView* view) const {
  // Of several lamps, one stands for all, picked by what each would give.
  constexpr int CANDIDATES = 8;
  int const samples = std::max(mScene.settings.lightSamples, 1);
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
    for (int candidate = 0; candidate < CANDIDATES && mLights.hasSampledLights(); ++candidate)
      offer(mLights.sample(vertex.position, vertex.receiver, mCamera, mPath.ray.time, mSampler.next3(), mSampler,
                           {.up = up}),
            CANDIDATES);
    for (LightHit const& sky : mLights.getEvenSkies()) {
      Dir const local = Microfacet::sampleCosine(mSampler.next2());
      offer({Microfacet::Frame(up).toWorld(local), Ray::infinity, sky.radiance, local.z / Microfacet::PI}, 1);
    }
    if (!(total > 0)) continue;
    ShadowRays::Passage passage{WHITE};
    if (!lamp.isShadowless) passage = mShadowRays.toLamp(mPath, vertex, lamp.direction, lamp.distance);
    free = free + WHITE * total;
    arrived = arrived + passage.transmission * total;
  }

  // Light shaders trace their shadows themselves.
  if (view && !mScene.lightShaders.empty()) {
    arrived = arrived + gatherFromShaders(vertex, *view);
    view->ignoresShadows = true;
    free = free + gatherFromShaders(vertex, *view);
    view->ignoresShadows = false;
  }
  return {getShadowPart(arrived.r, free.r), getShadowPart(arrived.g, free.g), getShadowPart(arrived.b, free.b)};
}

Rgb CatcherSight::gatherFromShaders(Vertex const& vertex, ShaderView& view) const {
  Rgb sum;
  view.vertex = &vertex;
  for (SceneLightShader const& light : mScene.lightShaders) {
    WideRGB transport;
    WideRGB diffuse = light.shader->getIllumination(view.context, transport).component[int(BsdfComp::diffuse)];
    for (int i = 0; i < 3; ++i) diffuse.v[i] *= transport.v[i];
    sum = sum + wideToLight(diffuse);
  }
  view.vertex = nullptr;
  return sum;
}

// A picture on the screen or around the scene is seen along the ray, as if the surface were not there.
Rgb CatcherSight::getBackdrop(ShadowCatcher const& catcher, MaterialPoint const& point) const {
  if (catcher.projection == Projection::Surface) return catcher.getBackdrop(point);
  Ray ray = mPath.ray;
  if (catcher.projection == Projection::Screen && mPath.depth > 0) {
    ray.origin = mCamera.ray.origin;
    ray.direction = toUnit(vectorCast<Dir>(point.hit.position - ray.origin));
  }
  return lookAround(ray, RayType::direct, [&](MaterialPoint const& seen) { return catcher.getBackdrop(seen); });
}

template<class Look> Rgb CatcherSight::lookAround(Ray const& ray, RayType type, Look look) const {
  CameraSample sharp = mCamera;
  sharp.spread = 0;
  ShadeContext const context(mScene, sharp, ray, HitType::Environment, type, mPath.depth, mSampler);
  MapCache cache;
  MaterialPoint const seen{Hit(), -ray.direction, -ray.direction, type, &context, &cache};
  return look(seen);
}

}
