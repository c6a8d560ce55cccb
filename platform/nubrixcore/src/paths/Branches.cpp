// Paths that go on in several ways.
#include "nubrixcore/src/paths/PathTracer.h"

namespace Kestal::Nubrix {

// Several ways only near the camera, and not where its own look is noisy.
void PathTracer::planWays(Path const& path, Bsdf& bsdf, Vertex& vertex) const {
  if (path.roughDepth > 0 || path.volumeDepth > 0 || path.caught) return;
  // Glances where the camera looks, or a mirror in sight
  bool const hasRawLight = mState.elements.hasRawLight();
  if (path.depth <= 1 && path.depth < mSettings.maxRayDepth && !hasRawLight) bsdf.addGlances();

  if (bsdf.isEmpty()) return;
  if (!bsdf.hasMirrors()) {
    constexpr float LEAST_SHARE = 0.3f;  // weaker ways are not worth another
    if (!(path.share > LEAST_SHARE && bsdf.isOpaque())) return;
    vertex.ways = Ways::Rough;
    vertex.raysOn = mNotes ? 1 : mState.roughWays;
  } else if (bsdf.hasOnlyMirrors() && bsdf.getLobeCount() == 2 && mBranches && !mNotes && !hasRawLight) {
    vertex.ways = Ways::Glass;
  }
}

bool PathTracer::leave(Path& path, Surface const& surface, Vertex const& vertex) {
  if (vertex.ways == Ways::Rough) return leaveRough(path, surface, vertex);
  if (vertex.ways == Ways::Glass) return leaveGlass(path, surface, vertex);
  return leaveSurface(path, surface, vertex, mSampler.next3());
}

// Where most noise comes with the light that surfaces send each other, the first rough one asks for it several times.
// That takes less time than another look from the camera.
bool PathTracer::leaveRough(Path& path, Surface const& surface, Vertex const& vertex) {
  if (mNotes) {
    mNotes->lightBefore = MapMath::luminance(mResult.radiance);
    mNotes->raysBefore = mResult.rays;
  }
  int const ways = vertex.raysOn;
  if (ways == 1) return leaveSurface(path, surface, vertex, mSampler.next3());
  Sampler const sampler = mSampler;
  path.weigh(1 / float(ways));
  for (int way = 1; way < ways; ++way) {
    mSampler = sampler.getBranch(way, ways);
    Path branch(path);
    followBranch(path, branch, surface, vertex, mSampler.next3());
    path.sight.isCaptured = true;
  }
  mSampler = sampler.getBranch(0, ways);
  return leaveSurface(path, surface, vertex, mSampler.next3());
}

// Glass shows what it mirrors and what is behind, each by its share: choosing one of them would be noise. Some samples
// are enough for the weaker way, fewer of them the less the path itself counts: between half mirrors ways double.
bool PathTracer::leaveGlass(Path& path, Surface const& surface, Vertex const& vertex) {
  Pos const numbers = mSampler.next3();
  float const first = vertex.bsdf->getLobe(0).pick;
  bool const isFirstWeak = first < 0.5f;
  float const least = std::min(first, 1 - first), rest = isFirstWeak ? numbers.z : 1 - numbers.z;
  constexpr float LEAST_SHARE = 0.004f;  // weaker ways are left to chance
  if (!(least * path.share > LEAST_SHARE)) return leaveSurface(path, surface, vertex, numbers);

  // Coverage must not depend on chance, but for the little that weak paths add. What is mirrored covers all.
  constexpr float LITTLE = 0.4f;
  bool const isCovering = vertex.bsdf->getLobe(isFirstWeak ? 0 : 1).component == BsdfComp::reflect &&
                          surface.material.alpha != AlphaInteraction::Ignored;
  float const frequency = isCovering || path.share < LITTLE ? path.share * std::pow(least, 0.3f) : 1;
  float const coverage = path.sight.branchAlpha + least * path.share;
  bool const showsWeak = rest < std::min(least, frequency);  // in other layers than light, and to the denoiser
  if (rest < frequency) {
    Sampler const sampler = mSampler;
    Path branch(path);
    branch.weigh(least / frequency);
    if (!showsWeak) branch.sight.hideSurfaces();
    followBranch(path, branch, surface, vertex, {numbers.x, numbers.y, isFirstWeak ? first / 2 : (1 + first) / 2});
    mSampler = sampler;
  }
  if (isCovering) path.sight.branchAlpha = coverage;
  path.weigh(1 - least);
  if (showsWeak) path.sight.hideSurfaces();
  return leaveSurface(path, surface, vertex, {numbers.x, numbers.y, isFirstWeak ? (1 + first) / 2 : first / 2});
}

// Looks for lamps in the highlight that the path leaves aside.
void PathTracer::glance(Path& path, Surface const& surface, Vertex const& vertex, Pos const& numbers) {
  Optional<float> const choice = vertex.bsdf->getGlance(numbers.z);
  if (!choice) return;
  Sampler const sampler = mSampler;
  Path branch(path);
  branch.purpose = Purpose::Glance;
  branch.sight.isSeenThrough = false;  // the path itself tells what the surface covers
  branch.sight.alpha = 0;
  branch.sight.hideSurfaces();
  followBranch(path, branch, surface, vertex, {numbers.x, numbers.y, *choice});
  mSampler = sampler;
}

// Another way to its end, while the path stays where it is.
void PathTracer::followBranch(Path& path, Path& branch, Surface const& surface, Vertex const& vertex,
                              Pos const& numbers) {
  branch.parts = {};
  branch.sight.branchAlpha = 0;
  if (leaveSurface(branch, surface, vertex, numbers)) follow(branch);
  path.sight.branchAlpha += branch.sight.branchAlpha + branch.sight.alpha * branch.share;
  if (mState.elements.isEmpty()) return;
  branch.parts.divideReflected(branch.firstShares);
  path.parts.add(branch.parts);
}

}
