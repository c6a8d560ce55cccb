/*
 * Mixes two inputs with a blend mode, by an amount that may itself be a map. The arithmetic lives
 * in mixColors and mixNumbers, which work on values already evaluated; so the shading methods, the
 * folding to a constant and the bump share the same formulas. prepareForRendering fills mPrepared
 * first, and tryToOptimize sees to that itself.
 */
#include "tintora/MixMap.h"

#include "tintora/MapMath.h"

namespace Kestal {
namespace {

// What full strength gives for one channel.
float combine(MixMap::Mode mode, float a, float b) {
  using Mode = MixMap::Mode;
  switch (mode) {
    case Mode::Add:
      return a + b;
    case Mode::Multiply:
      return a * b;
    case Mode::Subtract:
      return a - b;
    case Mode::Difference:
      return std::abs(a - b);
    case Mode::Screen:
      return 1 - (1 - a) * (1 - b);
    case Mode::Overlay:
      // Input A picks the formula, and both halves meet at a = 0.5, where each gives b. With b =
      // 0.25, a = 0.25 gives 0.125 and a = 0.75 gives 0.625.
      return a < 0.5f ? 2 * a * b : 1 - 2 * (1 - a) * (1 - b);
    case Mode::Lighten:
      return std::max(a, b);
    case Mode::Darken:
      return std::min(a, b);
    // Normal and Blend both end here: full strength shows B alone.
    default:
      return b;
  }
}

}

void MixMap::prepareForRendering() const {
  // Follows the field order of Prepared, where A comes before B, unlike in Data. A mix-up of
  // multipliers and offsets would still compile.
  mPrepared = {data.mode.get(),
               ColorOrMap::Evaluator(data.amount.get()),
               ColorOrMap::Evaluator(data.inputA.get()),
               ColorOrMap::Evaluator(data.inputB.get()),
               data.clamp.get(),
               data.multiplierA.get(),
               data.offsetA.get(),
               data.multiplierB.get(),
               data.offsetB.get()};
}

RgbAlpha MixMap::mixColors(RgbAlpha const& amount, RgbAlpha const& a, RgbAlpha const& b) const {
  Prepared const& p = mPrepared;
  auto mixChannel = [&](float t, float x, float y) {
    // Multiplier and offset act before the mode, and the adjusted A is also what amount 0 shows.
    x = x * p.multiplierA + p.offsetA;
    y = y * p.multiplierB + p.offsetB;
    // Clamping waits until after the mix. Add with 0.8 and 0.6 at amount 0.5 goes halfway from 0.8
    // to 1.4, which is 1.1 and is cut to 1; a sum cut first would give 0.9.
    float result = MapMath::mix(x, combine(p.mode, x, y), t);
    return p.clamp ? MapMath::clamp01(result) : result;
  };
  // Alpha has no amount of its own, so it takes the mean of the three channels. Mode, multipliers,
  // offsets and clamp leave it alone.
  float t = (amount.r + amount.g + amount.b) / 3;
  Rgb color(mixChannel(amount.r, a.r, b.r), mixChannel(amount.g, a.g, b.g), mixChannel(amount.b, a.b, b.b));
  return MapMath::finite(RgbAlpha(color, MapMath::mix(a.a, b.a, t)));
}
MonoAlpha MixMap::mixNumbers(float amount, MonoAlpha const& a, MonoAlpha const& b) const {
  Prepared const& p = mPrepared;
  float x = a.value * p.multiplierA + p.offsetA, y = b.value * p.multiplierB + p.offsetB;
  float result = MapMath::mix(x, combine(p.mode, x, y), amount);
  return MapMath::finite(
      MonoAlpha{p.clamp ? MapMath::clamp01(result) : result, MapMath::mix(a.alpha, b.alpha, amount)});
}

Optional<OptimizedMap> MixMap::tryToOptimize() const {
  // The constants are read from mPrepared below, so it must be filled before this goes on.
  ensurePrepared();
  Prepared const& p = mPrepared;
  // One input with a map is enough to make the result vary over the surface, so there is nothing
  // to fold.
  if (p.amount.map || p.inputA.map || p.inputB.map) return {};
  return OptimizedMap{mixColors(p.amount.constantColor, p.inputA.constantColor, p.inputB.constantColor),
                      mixNumbers(p.amount.constantMono.value, p.inputA.constantMono, p.inputB.constantMono),
                      {}};
}

RgbAlpha MixMap::evalColorImpl(IShadeContext const& context, MapCache* cache) const {
  Prepared const& p = mPrepared;
  return mixColors(p.amount.evalColor(context, cache), p.inputA.evalColor(context, cache),
                   p.inputB.evalColor(context, cache));
}
MonoAlpha MixMap::evalMonoImpl(IShadeContext const& context, MapCache* cache) const {
  Prepared const& p = mPrepared;
  return mixNumbers(p.amount.evalMono(context, cache).value, p.inputA.evalMono(context, cache),
                    p.inputB.evalMono(context, cache));
}
Dir MixMap::evalBumpImpl(IShadeContext const& context, MapCache* cache) const {
  // Each input is as steep as its own heights change the mixed ones.
  Prepared const& p = mPrepared;
  // The heights at this point are taken once; the lambdas below then vary one of them and hold the
  // other two.
  float const amount = p.amount.evalMono(context, cache).value;
  MonoAlpha const a = p.inputA.evalMono(context, cache), b = p.inputB.evalMono(context, cache);
  Dir bump;
  auto add = [&](ColorOrMap::Evaluator const& input, float height, auto const& mixWith) {
    // An input without a map is flat and adds nothing, so its slope is not computed either.
    if (input.map) bump = bump + input.evalBump(context, cache) * MapMath::getSlope(height, mixWith);
  };
  add(p.amount, amount, [&](float changed) { return mixNumbers(changed, a, b).value; });
  // Going through mixNumbers brings in mode, multipliers and clamp. With Multiply at amount 1 and
  // no adjustments the mixed height is a * b, so A's bump counts by b: at b = 0.5 it is half as
  // steep.
  add(p.inputA, a.value, [&](float changed) { return mixNumbers(amount, {changed, a.alpha}, b).value; });
  add(p.inputB, b.value, [&](float changed) { return mixNumbers(amount, a, {changed, b.alpha}).value; });
  return MapMath::finite(bump);
}

}
