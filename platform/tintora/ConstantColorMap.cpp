#include "tintora/ConstantColorMap.h"

namespace Kestal {

Optional<OptimizedMap> ConstantColorMap::tryToOptimize() const {
  ensurePrepared();
  return OptimizedMap{mColor, mMono, {}};
}
RgbAlpha ConstantColorMap::evalColorImpl(IShadeContext const&, MapCache*) const { return mColor; }
MonoAlpha ConstantColorMap::evalMonoImpl(IShadeContext const&, MapCache*) const { return mMono; }
Dir ConstantColorMap::evalBumpImpl(IShadeContext const&, MapCache*) const { return {}; }

void ConstantColorMap::prepareForRendering() const {
  Rgb color = data.color.get();
  float alpha = data.alpha.get();
  mColor = RgbAlpha(color, alpha);
  mMono = {color.getMean(), alpha};
}

}
