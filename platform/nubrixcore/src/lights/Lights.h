#pragma once

#include <atomic>

#include "foundation/Function.h"
#include "kestal/Scheduler.h"
#include "nubrixcore/src/lights/NearLights.h"

namespace Kestal::Nubrix {

class EnvironmentLight;

// What an interactive session keeps of the lights from render to render.
struct KeptLights {
  explicit KeptLights(FrozenScene const& scene) : near(scene) {}
  NearLights near;
  std::vector<SharedPtr<EnvironmentLight>> environments;
};

// Light that may reach a point from one sampled place.
struct LightSample {
  Dir direction;       // unit, towards the light
  float distance = 0;  // infinite for suns and environments
  Rgb radiance;        // without shadows
  float density = 0;   // per solid angle, choice of the light included; 0: no light
  LightGroups groups = 0;
  bool isShadowless = false;  // no surface ray counts this light: the sample stands alone
  bool isEnvironment = false;
  bool isGlanced = false;  // rays of all kinds see it, so that glances look for it
  float factor = 1;        // how much more often the place was drawn, for what it brings to the surface
  Rgb evenPart;            // of it, no brighter than the even skies: left to rays, be it lamp or sky that they meet
};

// Light that a ray meets.
struct LightHit {
  Rgb radiance;
  float density = 0;  // with which sample() would have drawn it; 0: it never does
  LightGroups groups = 0;
  bool isEnvironment = false;
  bool makesCaustics = true;
  bool isLeftToRays = false;  // no sample asks for it, not even through glass
  bool isGlanced = false;     // as above
  Rgb mostEven;               // surfaces: up to here no sample asks for their radiance
};

// What a ray meets beyond all surfaces: an entry for each environment and sun in sight. Most rays need one or two, so
// the room for the others is left as it is.
class BackgroundHits : public Noncopyable {
 public:
  BackgroundHits() {}
  void add(LightHit const& hit) {
    if (mCount < CAPACITY) std::construct_at(&mHits[mCount++], hit);
  }
  LightHit const* begin() const { return mHits; }
  LightHit const* end() const { return mHits + mCount; }

 private:
  static constexpr int CAPACITY = 32;
  int mCount = 0;
  union {
    LightHit mHits[CAPACITY];
  };
};

// Everything that shines: glowing surfaces, suns and environments. Built once per render, read by all workers.
class Lights : public Noncopyable {
 public:
  // Who includes a source; an environment or sun by its key.
  using GroupsOf = Function<LightGroups(OpaqueHandle const&, bool isEnvironment)>;

  // Maps are evaluated on the scheduler's workers; the caller is none of them.
  Lights(FrozenScene const&, GroupsOf const&, Scheduler&, std::atomic<bool> const& cancelled);
  ~Lights();
  int getCount() const;
  bool hasSampledLights() const;
  bool hasFarLights() const { return mHasFarLights; }  // that samples ask for: suns, or skies that are not even
  bool hasTwoLamps() const { return mHasTwoLamps; }    // and nothing else that samples ask for
  // Environments that look the same all around: surface rays find them as well as samples would, with less noise, so
  // that sample() leaves them out.
  ArrayView<LightHit const> getEvenSkies() const;

  // Draws a light and a place on it, as seen from a point; `receiver` is the point's source node, for exclusion lists.
  // The numbers choose both: a place and a light. Lamps that matter more by the outlook are drawn more often, and so is
  // what a shiny surface mirrors of each.
  LightSample sample(Pos const& point, OpaqueHandle const& receiver, CameraSample const&, float time,
                     Pos const& numbers, Sampler&, Outlook const& = {}) const;

  // For a ray from `origin`, whose outlook sample() was given, that ran into a glowing surface. The radiance is the
  // caller's; false: the surface does not light this receiver, or only by its samples.
  bool getEmitter(Pos const& origin, Outlook const&, OpaqueHandle const& receiver, Dir const& direction, Hit const&,
                  LightHit&) const;
  // Whether a ray may meet a lamp or sun that sample() draws, if nothing is in its way.
  bool isAhead(Pos const& origin, Dir const& direction) const;
  // For a ray that ran into nothing.
  void getBackground(Pos const& origin, Dir const& up, OpaqueHandle const& receiver, CameraSample const&, Ray const&,
                     RayType, int depth, Sampler&, BackgroundHits&) const;

 private:
  struct State;
  AutoPtr<State> mState;
  Rgb mEvenRadiance;  // of all even skies
  bool mHasTwoLamps = false, mHasFarLights = false;
};

}
