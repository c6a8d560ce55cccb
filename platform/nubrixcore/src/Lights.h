#pragma once

#include <atomic>

#include "nubrixcore/src/Bsdf.h"
#include "nubrixcore/src/SceneStore.h"

namespace Kestal::Nubrix {

// Everything that shines: emissive surfaces, suns, environments. Built once per render, read by all workers.
// A light source is one of: an instance's surfaces of one glowing material, a sun, an environment entry. Each knows the
// light-select elements that include it, as bits.
using LightGroups = uint64_t;

// Light that may reach a point from one sampled place.
struct LightSample {
  Dir direction;       // unit, towards the light
  float distance = 0;  // infinity for suns and environments
  Rgb radiance;        // without shadows
  float density = 0;   // per solid angle, choice of the light included; 0: no light
  LightGroups groups = 0;
  bool shadowless = false;
};

class Lights : public Noncopyable {
 public:
  // `groups` answers the light-select bits of a source node or environment key.
  Lights(FrozenScene const&, Function<LightGroups(OpaqueHandle const&, bool environment)> const& groups,
         std::atomic<bool> const& cancelled);
  ~Lights();

  // Draws one light and a place on it, as seen from a point. `receiver` is the point's node, for exclusion lists.
  LightSample sample(Pos const& point, OpaqueHandle const& receiver, CameraSample const&, Sampler&) const;
  bool hasSampledLights() const;

  // For surface rays that ran into a light: the density with which sample() would have drawn it from `origin`.
  float getDensity(Pos const& origin, Hit const& emitter) const;  // 0: unsampled
  LightGroups getGroups(Hit const& emitter) const;
  bool lights(Hit const& emitter, OpaqueHandle const& receiver) const;  // exclusion lists

  // Calls add(radiance, density, groups) for every environment entry and sun that a ray of this type sees.
  struct Background {
    Rgb radiance;
    float density = 0;
    LightGroups groups = 0;
  };
  static constexpr int MAX_BACKGROUNDS = 16;
  int getBackground(CameraSample const&, Ray const&, RayType, int depth, Sampler&,
                    Background (&out)[MAX_BACKGROUNDS]) const;

  int getCount() const;

 private:
  struct State;
  AutoPtr<State> mState;
};

}
