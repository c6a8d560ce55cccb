// Paths that go on in several ways.
#include "nubrixcore/src/PathTracer.h"

namespace Kestal::Nubrix {

// Several ways only near the camera, and not where its own look is noisy.
PathTracer::Branching PathTracer::getBranching(Bsdf const& bsdf) const {
  constexpr float LEAST_SHARE = 0.3f;  // weaker ways are not worth another
  if (mRoughDepth > 0 || mVolumeDepth > 0 || mCaught || bsdf.isEmpty()) return Branching::None;
  if (!bsdf.hasMirrors()) return mShare > LEAST_SHARE && bsdf.isOpaque() ? Branching::Rough : Branching::None;
  bool const isClearGlass = bsdf.hasOnlyMirrors() && bsdf.getLobeCount() == 2;
  bool const mayBranch = mBranches && !mNotes && !mState.elements.hasRawLight();
  return isClearGlass && mayBranch ? Branching::Glass : Branching::None;
}

// Where most noise comes with the light that surfaces send each other, the first rough one asks for it several times.
// That takes less time than another look from the camera.
bool PathTracer::leaveRough(Departure const& departure) {
  if (mNotes) {
    mNotes->lightBefore = MapMath::luminance(mResult.radiance);
    mNotes->raysBefore = mResult.rays;
  }
  int const ways = getRoughWays();
  if (ways == 1) return leaveSurface(departure, mSampler.next3());
  Sampler const sampler = mSampler;
  weigh(1 / float(ways));
  for (int way = 1; way < ways; ++way) {
    mSampler = sampler.getBranch(way, ways);
    PathTracer branch(*this);
    followBranch(branch, departure, mSampler.next3());
    mIsCaptured = true;
  }
  mSampler = sampler.getBranch(0, ways);
  return leaveSurface(departure, mSampler.next3());
}

// Glass shows what it mirrors and what is behind, each by its share: choosing one of them would be noise. Some samples
// are enough for the weaker way, fewer of them the less the path itself counts: between half mirrors ways double.
bool PathTracer::leaveGlass(Departure const& departure) {
  Pos const numbers = mSampler.next3();
  float const first = departure.bsdf.getLobe(0).pick;
  bool const isFirstWeak = first < 0.5f;
  float const least = std::min(first, 1 - first), rest = isFirstWeak ? numbers.z : 1 - numbers.z;
  constexpr float LEAST_SHARE = 0.004f;  // weaker ways are left to chance
  if (!(least * mShare > LEAST_SHARE)) return leaveSurface(departure, numbers);

  // Coverage must not depend on chance, but for the little that weak paths add. What is mirrored covers all.
  constexpr float LITTLE = 0.4f;
  bool const isCovering = departure.bsdf.getLobe(isFirstWeak ? 0 : 1).component == BsdfComp::reflect &&
                          departure.material.alpha != AlphaInteraction::Ignored;
  float const frequency = isCovering || mShare < LITTLE ? mShare * std::pow(least, 0.3f) : 1;
  float const coverage = mBranchAlpha + least * mShare;
  bool const showsWeak = rest < std::min(least, frequency);  // in other layers than light, and to the denoiser
  if (rest < frequency) {
    Sampler const sampler = mSampler;
    PathTracer branch(*this);
    branch.weigh(least / frequency);
    if (!showsWeak) branch.hideSurfaces();
    followBranch(branch, departure, {numbers.x, numbers.y, isFirstWeak ? first / 2 : (1 + first) / 2});
    mSampler = sampler;
  }
  if (isCovering) mBranchAlpha = coverage;
  weigh(1 - least);
  if (showsWeak) hideSurfaces();
  return leaveSurface(departure, {numbers.x, numbers.y, isFirstWeak ? (1 + first) / 2 : first / 2});
}

void PathTracer::hideSurfaces() {
  mGuideShare = 0;
  mIsCaptured = true;
}

// Where the camera looks, or a mirror in sight.
bool PathTracer::mayGlance() const {
  return mRoughDepth == 0 && mVolumeDepth == 0 && mDepth <= 1 && mDepth < mSettings.maxRayDepth && !mCaught &&
         !mState.elements.hasRawLight();
}

// Looks for lamps in the highlight that the path leaves aside.
void PathTracer::glance(Departure const& departure, Pos const& numbers) {
  Optional<float> const choice = departure.bsdf.getGlance(numbers.z);
  if (!choice) return;
  Sampler const sampler = mSampler;
  PathTracer branch(*this);
  branch.mSeeksOnlyLights = branch.mIsGlance = true;
  branch.mIsSeenThrough = false;  // the path itself tells what the surface covers
  branch.mAlpha = 0;
  branch.hideSurfaces();
  followBranch(branch, departure, {numbers.x, numbers.y, *choice});
  mSampler = sampler;
}

void PathTracer::weigh(float share) {
  mThroughput = mThroughput * share;
  mShare *= share;
}

// Another way to its end, while this path stays where it is.
void PathTracer::followBranch(PathTracer& branch, Departure const& departure, Pos const& numbers) {
  branch.mReflectedDirect = branch.mReflectedIndirect = {};
  branch.mParts = {};
  branch.mBranchAlpha = 0;
  if (branch.leaveSurface(departure, numbers))
    while (branch.step()) {}
  mBranchAlpha += branch.mBranchAlpha + branch.mAlpha * branch.mShare;
  if (mState.elements.isEmpty()) return;
  branch.divideReflected();
  mParts.add(branch.mParts);
}

}
