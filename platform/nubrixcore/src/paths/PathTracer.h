#pragma once

#include "nubrixcore/src/paths/LightShares.h"
#include "nubrixcore/src/paths/Surface.h"

namespace Kestal::Nubrix {

// What a path tells those that come after it.
struct PathNotes {
  std::vector<Guide::Lesson>& lessons;  // its own are added
  float light = 0, lightBefore = 0;     // luminance of all that it found, and when it left its first rough surface
  int rays = 0, raysBefore = 0;         // the same for rays
  float savedByGuide = 0;               // how much more noise there would have been without
};

class CutOutHoles;

// Follows one camera sample through the scene. At every surface it gathers the light of lamps, then goes on in one
// direction: step() and leaveSurface() show all that happens, in its order. What changes on the way is in the Path. A
// value on the worker's stack.
class PathTracer {
 public:
  PathTracer(Integrator::State const&, CameraSample const&, Sampler&, SampleResult&);
  void run();
  void take(PathNotes& notes) { mNotes = &notes; }  // before run()

 private:
  // ---- The path (PathTracer.cpp). Each answers whether it goes on. ----
  void follow(Path& path) {
    while (step(path)) {}
  }
  bool step(Path&);
  bool leaveSurface(Path&, Surface const&, Vertex const&, Pos const& numbers);
  // Their steps, which nobody else takes
  inline bool findSurface(Path&, CutOutHoles&, Hit&);
  inline CompiledMaterial const* readMaterial(Path&, CutOutHoles const&, Hit&) const;
  inline Vertex readLobes(Path const&, Surface const&, Bsdf&) const;
  inline bool isLastDirection(Path const&, BsdfSample const&) const;

  // ---- Surfaces (PassingSurfaces.cpp) ----
  void chooseColor(Path&, MaterialPoint&);
  bool passThrough(Path&, Surface const&);
  bool passLastGlass(Path&, Surface const&) const;
  bool goStraightOn(Path&, Surface const&) const;
  static void crossSurface(Path&, Surface const&, Dir const& direction);
  bool survives(Path&);

  // ---- What the picture shows of a surface beside its light (FirstSight.cpp) ----
  void showFlat(Path&, Surface const&, Bsdf const&);
  void describeForDenoiser(Path&, Surface const&, Bsdf const&);
  void showSurface(Path&, Surface const&, Bsdf const&, BsdfSample const&);
  void captureSurface(Path&, Surface const&, Bsdf const&);
  void captureMedium(Path&);
  static void noteFirstShares(Path&, Bsdf const&, BsdfSample const&);

  // ---- Light that the ray itself meets (MetLight.cpp) ----
  void addEmission(Path&, Surface const&, float opacity);
  void addBackground(Path&);
  void addHaze(Path&, Hit const&);
  void noteBlockedSky(Path&, CompiledMaterial const&);
  void findBackground(Path const&, BackgroundHits&) const;
  Rgb getBackground(Path const&) const;
  void addMetLight(Path&, LightHit const&, Rgb const& radiance, float weight);
  void add(Path const&, Rgb light, LightGroups, Rgb& part, bool isIndirect);

  // ---- Light that samples find (SampledLight.cpp) ----
  void gatherLight(Path&, Vertex const&, ShaderView*);
  void gatherLamps(Path&, Vertex const&);
  void gatherLightShaders(Path&, Vertex const&, ShaderView&);
  // How often a place asks for lamps. Half of four samples are even on each of two lamps; a part for each of more lamps
  // would see a corner of it only.
  int getLightSamples(Path const& path) const {
    if (path.roughDepth > 0) return 1;
    return std::max(mSettings.lightSamples, 1) * (mState.branches && mState.lights.hasTwoLamps() ? 2 : 1);
  }
  void addByComponent(Path&, BsdfValue const&, Rgb const& scale, LightGroups);

  // ---- Several ways on from one surface, and glances beside them (Branches.cpp) ----
  void planWays(Path const&, Bsdf&, Vertex&) const;  // before the first question to the Bsdf
  bool leave(Path&, Surface const&, Vertex const&);
  bool leaveRough(Path&, Surface const&, Vertex const&);
  bool leaveGlass(Path&, Surface const&, Vertex const&);
  void glance(Path&, Surface const&, Vertex const&, Pos const& numbers);
  void followBranch(Path&, Path& branch, Surface const&, Vertex const&, Pos const& numbers);

  // ---- Inside of things (InsideOfThings.cpp) ----
  bool passMedium(Path&, float distance);
  void scatterInMedium(Path&, MediumValues const&, float distance);
  bool leaveSubsurface(Path&, Surface const&, BsdfSample const&);
  bool leaveMatt(Path&, Surface const&, Hit exit, float chance);

  // ---- Shadow catchers (ShadowCatching.cpp). The first answers whether the path goes on, or nothing when the
  // surface is shaded as any other. ----
  Optional<bool> shadeCatcher(Path&, Surface&, Vertex const&);
  void showCaught(Path&);

  // ---- Notes for the paths that follow (Learning.cpp) ----
  void beginLesson(Path const&, Surface const&, Dir const& direction);
  void finishNotes();

  Integrator::State const& mState;
  FrozenScene const& mScene;
  RenderSettings const& mSettings;
  LightShares const mShares;
  CameraSample const& mCamera;
  Sampler& mSampler;
  SampleResult& mResult;
  ShadowRays const mShadowRays;
  bool const mBranches;  // near the camera; not for the first picture, which somebody waits for
  PathNotes* mNotes = nullptr;
  struct OpenLesson {
    Guide::Lesson lesson;
    float frequency, throughput, lightBefore;
  };
  std::vector<OpenLesson> mOpenLessons;  // of this path
};

}
