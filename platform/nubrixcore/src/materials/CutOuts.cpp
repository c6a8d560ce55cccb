/*
 * Decides, hit by hit, whether a ray's search goes on past a surface, from the material that this
 * type of ray sees there; a null material lets the ray pass. The shadow visitor multiplies up the
 * light that is left and sets hits on transparent instances aside for its caller. The one for
 * holes ends the search at a surface that shows and keeps its opacity for later.
 */
#include "nubrixcore/src/materials/CutOuts.h"

#include <algorithm>

namespace Kestal::Nubrix {

CompiledMaterial const* CutOutVisitor::findMaterial(Hit const& hit) const {
  return mScene.instances[hit.instance].getMaterial(hit.material).forRay[int(mType)];
}

float CutOutVisitor::getOpacity(Hit const& hit, CompiledMaterial const& material) const {
  MaterialPoint point{hit, -mRay.direction, hit.backside ? -hit.normal : hit.normal, mType};
  if (!material.usesMaps) return material.getOpacity(point);
  ShadeContext const context(mScene, mCamera, mRay, hit, mType, mDepth, mSampler);
  MapCache cache;
  point.context = &context;
  point.cache = &cache;
  return material.getOpacity(point);
}

bool CutOutShadow::stopsAt(Hit const& hit) {
  // Counts hits that are let through as well, so a long row of leaves ends the search as if it
  // were blocked.
  if (++mCount >= mScene.settings.maxTransparencyDepth) return true;
  if (mScene.instances[hit.instance].mask == RayMask::Transparent) {
    constexpr int USUAL = 8;
    if (mTransparent.empty()) mTransparent.reserve(USUAL);
    mTransparent.push_back(hit);
    return false;
  }
  CompiledMaterial const* const material = findMaterial(hit);
  if (!material) return false;
  if (material->blocksLight) return true;
  mTransmission *= 1 - getOpacity(hit, *material);
  // Two leaves of opacity 0.5 leave 0.25. Written as a negation, so that NaN ends the search too.
  return !(mTransmission > 0);
}

// A surface is met once, even on the edge between two polygons; where things touch, both are there.
void CutOutShadow::sortTransparent() {
  std::ranges::sort(mTransparent, {}, &Hit::distance);
  auto const isSame = [](Hit const& a, Hit const& b) {
    return a.instance == b.instance && a.backside == b.backside && b.distance - a.distance < b.epsilon;
  };
  mTransparent.erase(std::unique(mTransparent.begin(), mTransparent.end(), isSame), mTransparent.end());
}

bool CutOutHoles::stopsAt(Hit const& hit) {
  using Propagation = RenderElementPropagation;
  CompiledMaterial const* const material = findMaterial(hit);
  if (!material) return false;
  bool const hidesHoles = material->propagation != Propagation::All && material->propagation != Propagation::Opacity;
  if (material->isOpaque || material->medium || material->emission || (mShowsFirst && hidesHoles)) return true;
  float const opacity = CutOutVisitor::getOpacity(hit, *material);
  if (opacity <= 0) return false;
  mDistance = hit.distance;
  mOpacity = opacity;
  return true;
}

}
