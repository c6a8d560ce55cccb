#pragma once

#include "nubrixcore/src/basics/RenderSettings.h"
#include "nubrixcore/src/lights/Lights.h"
#include "nubrixcore/src/paths/Path.h"

namespace Kestal::Nubrix {

// Who counts which light. A path finds lamps and skies in two ways: samples ask for them at every rough surface, and
// its rays run into them. Nothing may count twice, and nothing be lost:
//
//   the ray comes from                          and meets                         it is counted by
//   the camera, be it by mirrors and glass      any light                         the ray
//   solid glass that samples have seen through  what they ask for                 them
//   a highlight that would be a caustic         lamps, suns                       nobody
//   a diffuse surface, by mirrors or bent glass any light                         the ray, if such caustics are on
//   another surface, by mirrors or any glass    any light                         the ray
//   a rough surface                             what samples do not ask for       the ray
//                                               any other                         both, each by how well it finds it
//
// Nothing comes from a thin pane, as that of a window: the path goes straight through it, and the surface before
// counts. Shadow rays go straight through solid glass, too, which bends the path. So the path has to remember what
// samples saw: LastRough.
class LightShares {
 public:
  explicit LightShares(RenderSettings const& settings) : mSettings(settings) {}

  // The part of a light that a ray counts when it meets it, and that a sample counts, one of `count`, which finds it.
  float getPartOfRay(Path const&, LightHit const&) const;
  float getPartOfSample(Vertex const& vertex, LightSample const& light, BsdfValue const& value, int count) const {
    if (!isShared(light)) return 1;
    float const drawn = light.isGlanced ? value.density : value.drawn;
    return getPart(light.density * float(count), drawn * float(vertex.raysOn));
  }

  // Glances look for lamps and suns that samples ask for, and share them with the path's own ray; all else is its own.
  static float getPartBesideGlances(Path const& path, LightHit const& light) {
    return light.density > 0 && light.isGlanced ? path.from.lightShare : path.purpose != Purpose::Glance;
  }

  // Whether samples look for lights at all, or all of them are left to rays; and whether both may find this one.
  bool asksForLights() const {
    return mSettings.directLighting && mSettings.lightSamplingMode != LightSamplingMode::Bsdf;
  }
  bool isShared(LightSample const& light) const {
    return !light.isShadowless && mSettings.lightSamplingMode == LightSamplingMode::MIS;
  }
  // Which light samples at a surface leave to rays, or to nobody.
  void limitSamples(Path const&, CompiledMaterial const&, MaterialPoint const&, Vertex&) const;
  // Whether the path goes straight through glass, as shadow rays do. It may have to end for that.
  bool goesStraight(Path&, CompiledMaterial const&, bool isInside) const;

 private:
  // Of a light that is found with this density, and in another way with the other.
  static float getPart(float density, float other) { return density * density / (density * density + other * other); }
  bool showsCaustic(LightHit const&, RayType) const;
  RenderSettings const& mSettings;
};

}
