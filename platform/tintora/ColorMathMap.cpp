/*
 * Scales and shifts an input, then optionally inverts and clamps it. prepareForRendering() reads
 * the settings once; colour, mono and the constant case all finish in applyFlags(), so they treat
 * the flags and alpha alike.
 */
#include "tintora/ColorMathMap.h"

#include "tintora/MapMath.h"

namespace Kestal {

void ColorMathMap::prepareForRendering() const {
  Rgb multiplier = data.multiplier.rgb.get(), addend = data.additiveConstant.get();
  mPrepared = {ColorOrMap::Evaluator(data.input.get()),
               multiplier,
               addend,
               multiplier.getMean(),
               addend.getMean(),
               data.multiplier.alpha.get(),
               data.multiplier.bump.get(),
               data.invert.get(),
               data.clamp.get(),
               data.alphaFromRgb.get()};
}

// alpha goes in already multiplied and comes out final. With alphaFromRgb it is replaced by the
// mean of the colour after inverting and clamping: 0.2, 0.4, 0.6 inverted gives 0.6.
Rgb ColorMathMap::applyFlags(Rgb color, float& alpha) const {
  if (mPrepared.invert) color = Rgb(1, 1, 1) - color;
  if (mPrepared.clamp) color = {MapMath::clamp01(color.r), MapMath::clamp01(color.g), MapMath::clamp01(color.b)};
  alpha = mPrepared.alphaFromRgb ? color.getMean() : MapMath::clamp01(alpha);
  return color;
}

Optional<OptimizedMap> ColorMathMap::tryToOptimize() const {
  ensurePrepared();
  // Only a constant input can be worked out in advance.
  if (mPrepared.input.map) return {};
  RgbAlpha constant = mPrepared.input.constantColor;
  float alpha = constant.a * mPrepared.alphaMultiplier;
  Rgb color = applyFlags(constant.getRgb() * mPrepared.multiplier + mPrepared.addend, alpha);
  return OptimizedMap{{color, alpha}, {color.getMean(), alpha}, {}};
}

RgbAlpha ColorMathMap::evalColorImpl(IShadeContext const& context, MapCache* cache) const {
  RgbAlpha value = mPrepared.input.evalColor(context, cache);
  float alpha = value.a * mPrepared.alphaMultiplier;
  Rgb color = applyFlags(value.getRgb() * mPrepared.multiplier + mPrepared.addend, alpha);
  return MapMath::finite(RgbAlpha(color, alpha));
}
MonoAlpha ColorMathMap::evalMonoImpl(IShadeContext const& context, MapCache* cache) const {
  MonoAlpha value = mPrepared.input.evalMono(context, cache);
  float alpha = value.alpha * mPrepared.alphaMultiplier;
  Rgb grey = applyFlags(MapMath::grey(value.value * mPrepared.monoMultiplier + mPrepared.monoAddend), alpha);
  // The three channels are equal, so one of them is the result.
  return MapMath::finite(MonoAlpha{grey.r, alpha});
}
Dir ColorMathMap::evalBumpImpl(IShadeContext const& context, MapCache* cache) const {
  // The addend shifts all heights alike and has no slope; inverting turns hills into hollows,
  // hence the minus.
  Dir bump = mPrepared.input.evalBump(context, cache) * mPrepared.bumpMultiplier;
  return MapMath::finite(mPrepared.invert ? -bump : bump);
}

}
