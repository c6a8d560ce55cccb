#pragma once

#include "nubrixcore/src/ElementPlan.h"
#include "nubrixcore/src/Guide.h"
#include "nubrixcore/src/Integrator.h"
#include "nubrixcore/src/MediumWalk.h"
#include "tintora/MapMath.h"

namespace Kestal::Nubrix {

// What all paths of a render share.
struct Integrator::State {
  FrozenScene const& scene;
  ElementPlan elements;
  Lights lights;
  MediumStack cameraMedia;           // the camera's surroundings
  float clampDirect, clampIndirect;  // radiance, infinite when off
  Guide guide;
  bool branches;      // the first surfaces may send several rays on: a pixel's samples see the same
  int roughWays = 1;  // how many the first rough one sends on, as learnt
  float white;        // the brightest luminance that the screen can show
  std::atomic<bool> const& isStopped;

  State(FrozenScene const&, ArrayView<RenderElementData const>, Scheduler&, std::atomic<bool> const& isStopped);
};

class ShadowCatcher;

// What a path tells those that come after it.
struct PathNotes {
  std::vector<Guide::Lesson>& lessons;  // its own are added
  float light = 0, lightBefore = 0;     // luminance of all that it found, and when it left its first rough surface
  int rays = 0, raysBefore = 0;         // the same for rays
  float savedByGuide = 0;               // how much more noise there would have been without
};

// Follows one camera sample through the scene. At every surface it gathers the light of lamps, then goes on in one
// direction. A value on the worker's stack.
class PathTracer final : private IPathServices {
 public:
  PathTracer(Integrator::State const&, CameraSample const&, Sampler&, SampleResult&);
  void run();
  void take(PathNotes& notes) { mNotes = &notes; }  // before run()

 private:
  // The place where the path changes its direction: a surface, or a point in a medium (no bsdf).
  struct Vertex {
    Pos position;
    OpaqueHandle receiver;
    Hit const* hit = nullptr;
    Bsdf const* bsdf = nullptr;
    bool ignoresRefraction = false;  // shadow rays from an earlier surface saw the light behind this glass
    bool isSolidGlass = false;
    bool ignoresLamps = false;  // their highlights here would be caustics, which are off
    Dir travel;                 // media: direction of the ray
    float meanCosine = 0;
    BsdfValue evaluate(Dir const& direction) const;
    Pos getOrigin(Dir const& direction) const { return hit ? hit->getOrigin(direction) : position; }
    Dir getUp() const { return bsdf && bsdf->isOpaque() ? bsdf->getHorizon() : Dir(); }
    // From in there shadow rays bring no glossy light: only the path itself finds the ways out of solid glass.
    bool isInGlass(Dir const& direction) const { return isSolidGlass && dot(direction, hit->geometryNormal) < 0; }
  };

  // A surface that the path is about to leave.
  struct Departure {
    Hit const& hit;
    MaterialPoint const& point;
    CompiledMaterial const& material;
    Bsdf const& bsdf;
    Vertex const& vertex;
  };

  static constexpr float FAR = 1e10f;  // stands for no end where lengths are multiplied

  static bool isBlack(Rgb const& light) { return !(MapMath::largest(light) > 0); }

  // One step of the path; false: it has ended.
  bool step();
  bool shadeSurface(Hit&, CompiledMaterial const&, Optional<float> knownOpacity);
  bool hidesLamps(MaterialPoint const&, Bsdf const&) const;
  bool passThrough(Hit const&, MaterialPoint const&, CompiledMaterial const&);
  bool goStraightOn(Hit const&, MaterialPoint const&, CompiledMaterial const&);
  bool leaveSurface(Departure const&, Pos const& numbers);
  void describeForDenoiser(MaterialPoint const&, Bsdf const&);
  void noteFirstShares(Bsdf const&, BsdfSample const&);
  void crossSurface(Hit const&, MaterialPoint const&, CompiledMaterial const&, Dir const& direction);
  void showFlat(Hit const&, MaterialPoint const&, Bsdf const&);

  // Notes for the paths that follow (Learning.cpp)
  void beginLesson(Hit const&, MaterialPoint const&, Dir const& direction);
  void finishNotes();

  // Several ways on from one surface (PathTracerBranches.cpp)
  enum class Branching : uint8_t { None, Rough, Glass };
  Branching getBranching(Bsdf const&) const;
  int getRoughWays() const { return mNotes ? 1 : mState.roughWays; }
  bool leaveRough(Departure const&);
  bool leaveGlass(Departure const&);
  void followBranch(PathTracer& branch, Departure const&, Pos const& numbers);
  void weigh(float share);
  void hideSurfaces();  // another way shows them
  bool mayGlance() const;
  void glance(Departure const&, Pos const& numbers);

  // Inside of things (PathTracerInside.cpp)
  bool passMedium(float distance);
  // Light that has turned aside often enough goes straight on, as if its medium only absorbed.
  bool mayScatter() const { return mVolumeDepth < mSettings.maxVolumeDepth; }
  void scatterInMedium(MediumValues const&, float distance);
  bool leaveSubsurface(Hit const&, BsdfSample const&);
  void goOnScattered(Vertex const&, Dir const& direction, float density);

  // Shadow catchers (PathTracerCatcher.cpp). The first answers whether the path goes on, or nothing when the surface
  // is shaded as any other.
  struct CaughtView {
    Rgb light;
    float alpha = 0;
    ShadowCatcher const* catcher = nullptr;
  };
  Optional<bool> shadeCatcher(Vertex const&, MaterialPoint const&, CompiledMaterial const&, ShadeContext const*);
  void showCaught();
  Rgb getShadow(Vertex const&, ShadeContext const*);
  Rgb gatherFromShaders(Vertex const&, ShadeContext const&);
  Rgb getBackdrop(MaterialPoint const&, ShadowCatcher const&);
  template<class Look> Rgb lookAround(Ray const&, RayType, Look) const;

  // Light that the ray itself meets (PathTracerLights.cpp, as all that follows about light).
  void addEmission(Hit const&, MaterialPoint const&, CompiledMaterial const&, float opacity);
  void addBackground();
  void noteBlockedSky(CompiledMaterial const&);
  // How often a place asks for lamps. Half of four samples are even on each of two lamps; a part for each of more lamps
  // would see a corner of it only.
  int getLightSamples() const {
    if (mRoughDepth > 0) return 1;
    return std::max(mSettings.lightSamples, 1) * (mState.branches && mState.lights.hasTwoLamps() ? 2 : 1);
  }
  // Whether samples look for lights at all, or all of them are left to rays.
  bool asksForLights() const {
    return mSettings.directLighting && mSettings.lightSamplingMode != LightSamplingMode::Bsdf;
  }
  float getWeightOfMetLight(LightHit const&) const;
  // Glances look for lamps and suns that samples ask for. Skies are in the way of too many.
  float getShareOfMetLight(LightHit const& light) const {
    return light.density > 0 && light.isGlanced ? mLightShare : !mIsGlance;
  }

  // Light that samples find.
  void gatherLight(Vertex const&, ShadeContext const*);
  void gatherLamps(Vertex const&);
  void gatherLightShaders(Vertex const&, ShadeContext const&);
  struct Passage {
    Rgb transmission;
    Rgb bent;  // the part of it that comes through solid glass, where the path cannot go the same way
    bool isThroughGlass = false;
  };
  Passage getPassage(Pos const& origin, Dir const& direction, float distance);
  // From a vertex to a lamp, whose distance is infinite or measured from the vertex itself.
  Passage getPassageToLamp(Vertex const&, Dir const& direction, float distance);

  void add(Rgb light, LightGroups groups, Rgb& part, bool isIndirect);
  void addByComponent(BsdfValue const&, Rgb const& scale, LightGroups groups);
  Rgb& getPartOfMetLight();
  void divideReflected();
  void captureSurface(Hit const&, MaterialPoint const&, CompiledMaterial const&, Bsdf const&);
  void goOn(Pos const& origin, Dir const& direction);
  bool survives();

  // IPathServices: what light shaders and maps ask
  BsdfComponents forwardBsdfCos(Dir const& towardsLight) const override;
  Float4 getShadowTransmission(Pos const& from, Pos const& to, float time, bool castersOnly) const override;
  float getRefractionIor() const override;

  Integrator::State const& mState;
  FrozenScene const& mScene;
  RenderSettings const& mSettings;
  CameraSample const& mCamera;
  Sampler& mSampler;
  SampleResult& mResult;
  LightParts mParts;
  // What came by way of the first surface, and how much of each colour its components sent on.
  Rgb mReflectedDirect, mReflectedIndirect, mFirstShares[4];
  MediumStack mMedia;
  PathNotes* mNotes = nullptr;
  struct OpenLesson {
    Guide::Lesson lesson;
    float frequency, throughput, lightBefore;
  };
  std::vector<OpenLesson> mOpenLessons;  // of this path

  Ray mRay;
  RayType mType = RayType::direct;
  Rgb mThroughput{1, 1, 1};
  float mShare = 1;                    // of the camera sample that this way counts for
  float mAlpha = 0, mBranchAlpha = 0;  // coverage of this way, and what those that have ended brought
  int mRaysOn = 1;                     // that leave the surface
  int mDepth = 0;                      // changes of direction so far
  int mRoughDepth = 0;                 // those where lamps were gathered
  int mPassedLayers = 0;               // surfaces passed straight on
  int mVolumeDepth = 0;                // changes of direction in media: they have a limit of their own
  int mWavelength = -1;                // chosen when a material splits the light
  float mSpread = 0;                   // width of the widest lobe so far
  bool mIsAfterDiffuse = false;        // a diffuse surface came last among the rough ones
  bool mSawThroughGlass = false;       // an earlier surface sent shadow rays through straight glass
  bool mIsLightKnown = false;          // light on this way was counted by them
  bool mIsMirrored = false;            // a mirror came after the last rough surface, before any such glass
  bool mAreLampsHidden = false;        // the ray left such a highlight
  bool mSeeksOnlyLights = false;       // the path has ended: its ray counts only the light that it meets
  bool mIsGlance = false;              // it does so beside a path that goes on
  bool const mBranches;                // near the camera; not for the first picture, which somebody waits for
  bool mIsCaptured = false;            // geometry elements are written
  float mGuideShare = 1;               // of the next surface's normal in what the denoiser knows; 0: it knows enough
  bool mIsSeenThrough = true;          // only transparent surfaces so far: the background may show
  Optional<CaughtView> mCaught;        // what a catcher shows unless the path, its reflection, meets an object

  // How the ray left its last rough surface, to weigh the lights it meets.
  Dir mUp;  // there, when it is opaque
  Pos mOrigin;
  OpaqueHandle mReceiver;
  float mDensity = 0;     // 0: camera or mirror
  float mLightShare = 1;  // of the light met next; glances count the rest
  int mLightSamples = 1;
  bool mStartsInMedium = false;

  Vertex const* mVertex = nullptr;        // while light shaders run
  bool mIgnoresShadows = false;           // they ask for the light without other objects
  mutable bool mIsShadowInGlass = false;  // the last one sent its shadow ray through the vertex's glass from inside
  CompiledMaterial const* mMaterial = nullptr;
  MaterialPoint const* mPoint = nullptr;
};

}
