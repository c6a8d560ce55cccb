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

}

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
  Rgb const backdrop = getBackdrop(path, surface.point, catcher);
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
  Rgb const shadow = getShadow(path, vertex, surface.getView()) * catcher.strength;
  bool const isOpaque = catcher.hasBackdrop() && catcher.shading != Shading::Alpha;
  path.caught = CaughtView{path.throughput * backdrop * (WHITE - shadow), isOpaque ? 1 : shadow.getMean(), &catcher};
  BsdfSample const sample = bsdf.sample(mSampler.next(), mSampler.next2());
  if (path.depth > 0 || sample.component != BsdfComp::reflect || sample.weight == Rgb()) {
    path.throughput = {};
    showCaught(path);
    return false;
  }
  path.throughput = path.throughput * sample.weight;
  std::ranges::fill(path.firstShares, Rgb());
  path.firstShares[int(BsdfComp::reflect)] = WHITE;
  path.from.origin = vertex.position;
  path.from.up = {};
  path.from.receiver = vertex.receiver;
  path.from.density = 0;
  path.type = RayType::reflected;
  path.goOn(vertex.getOrigin(sample.direction), sample.direction);
  return true;
}

// No object covers the catcher. What else it reflects is on the photograph, unless it has surroundings of its own.
void PathTracer::showCaught(Path& path) {
  CaughtView view = *std::exchange(path.caught, Optional<CaughtView>());
  if (view.catcher->hasEnvironment && path.throughput != Rgb()) {
    view.light = path.throughput * lookAround(path, path.ray, RayType::reflected, [&](MaterialPoint const& point) {
                   return view.catcher->getEnvironment(point);
                 });
    view.alpha = 1;
  }
  add(path, view.light, 0, path.parts.direct[0], false);
  path.sight.cover(view.alpha);
}

// The part of the light, from 0 to 1, that other objects keep away from the surface.
Rgb PathTracer::getShadow(Path const& path, Vertex const& vertex, ShaderView* view) {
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
      offer(mState.lights.sample(vertex.position, vertex.receiver, mCamera, path.ray.time, mSampler.next3(), mSampler,
                                 up),
            CANDIDATES);
    for (LightHit const& sky : mState.lights.getEvenSkies()) {
      Dir const local = Microfacet::sampleCosine(mSampler.next2());
      offer({Microfacet::Frame(up).toWorld(local), Ray::infinity, sky.radiance, local.z / Microfacet::PI}, 1);
    }
    if (!(total > 0)) continue;
    Passage passage{WHITE};
    if (!lamp.isShadowless) passage = getPassageToLamp(path, vertex, lamp.direction, lamp.distance);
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

Rgb PathTracer::gatherFromShaders(Vertex const& vertex, ShaderView& view) const {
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

// A picture on the screen or around the scene is seen along the ray, as if the surface were not there. Without one it
// is the scene's own background.
Rgb PathTracer::getBackdrop(Path const& path, MaterialPoint const& point, ShadowCatcher const& catcher) const {
  if (!catcher.hasBackdrop()) {
    BackgroundHits lights;
    findBackground(path, lights);
    Rgb sum;
    for (LightHit const& light : lights) sum = sum + light.radiance;
    return sum;
  }
  if (catcher.projection == Projection::Surface) return catcher.getBackdrop(point);
  Ray ray = path.ray;
  if (catcher.projection == Projection::Screen && path.depth > 0) {
    ray.origin = mCamera.ray.origin;
    ray.direction = toUnit(vectorCast<Dir>(point.hit.position - ray.origin));
  }
  return lookAround(path, ray, RayType::direct, [&](MaterialPoint const& seen) { return catcher.getBackdrop(seen); });
}

template<class Look> Rgb PathTracer::lookAround(Path const& path, Ray const& ray, RayType type, Look look) const {
  CameraSample sharp = mCamera;
  sharp.spread = 0;
  ShadeContext const context(mScene, sharp, ray, HitType::Environment, type, path.depth, mSampler);
  MapCache cache;
  MaterialPoint const seen{Hit(), -ray.direction, -ray.direction, type, &context, &cache};
  return look(seen);
}

}
