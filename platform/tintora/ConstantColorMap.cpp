/*
 * Gives the same colour and alpha at every shading point, whatever the context. Preparation turns
 * the properties into a colour and a mono result, which the evaluation methods then only hand out.
 */
#include "tintora/ConstantColorMap.h"

namespace Kestal {

// The empty third member tells the caller that no map is needed any more.
Optional<OptimizedMap> ConstantColorMap::tryToOptimize() const {
  // From the data: the colour may still change before the map is prepared.
  Rgb color = data.color.get();
  float alpha = data.alpha.get();
  return OptimizedMap{{color, alpha}, {color.getMean(), alpha}, {}};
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
