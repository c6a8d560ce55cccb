// Paths that go on in two ways.
#include "nubrixcore/src/PathTracer.h"

namespace Kestal::Nubrix {

// Does the path go on in two ways? Only near the camera, and not where its own look is noisy. In daylight little light
// comes from other surfaces.
bool PathTracer::branchesAt(Bsdf const& bsdf) const {
  constexpr int GLASS_DEPTH = 3;       // into a thing, out of it, and once mirrored inside
  constexpr float LEAST_SHARE = 0.3f;  // weaker ways are not worth another
  if (!mBranches || mRoughDepth > 0 || mVolumeDepth > 0 || mLessons || mCaught || bsdf.isEmpty()) return false;
  if (!bsdf.hasMirrors()) return mShare > LEAST_SHARE && bsdf.isOpaque() && !mState.lights.hasFarLights();
  return bsdf.hasOnlyMirrors() && bsdf.getLobeCount() == 2 && mDepth < GLASS_DEPTH && !mState.elements.hasRawLight();
}

// Most noise comes with the light that surfaces send each other. The first rough surface asks for it twice, which takes
// less time than another look from the camera.
bool PathTracer::leaveTwice(Departure const& departure) {
  Sampler const sampler = mSampler;
  weigh(1.f / BRANCHES);
  mSampler = sampler.getBranch(0, BRANCHES);
  PathTracer branch(*this);
  followBranch(branch, departure, mSampler.next3());
  mIsCaptured = true;
  mSampler = sampler.getBranch(1, BRANCHES);
  return leaveSurface(departure, mSampler.next3());
}

// Glass shows what it mirrors and what is behind, each by its share: choosing one of them would be noise.
bool PathTracer::leaveGlass(Departure const& departure) {
  Pos const numbers = mSampler.next3();
  float const first = departure.bsdf.getLobe(0).pick;
  constexpr float LEAST_SHARE = 0.01f;  // weaker ways are left to chance
  if (!(std::min(first, 1 - first) * mShare > LEAST_SHARE)) return leaveSurface(departure, numbers);
  bool const showsFirst = numbers.z < first;  // in other layers than light, and to the denoiser
  Sampler const sampler = mSampler;
  PathTracer branch(*this);
  branch.weigh(first);
  if (!showsFirst) branch.hideSurfaces();
  followBranch(branch, departure, {numbers.x, numbers.y, first / 2});
  mSampler = sampler;
  weigh(1 - first);
  if (showsFirst) hideSurfaces();
  return leaveSurface(departure, {numbers.x, numbers.y, (1 + first) / 2});
}

void PathTracer::hideSurfaces() {
  mGuideShare = 0;
  mIsCaptured = true;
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
