/*
 * Corrects the colour, value or bump of an input by a chain of grading steps.
 * prepareForRendering() collects the settings, from this map or a linked one, into mPrepared and
 * folds temperature, green tint and exposure into one filter. Both forms of correct() then run the
 * same chain, and the bump takes its slopes from it too, so that it fits the corrected heights.
 */
#include "tintora/ColorCorrectMap.h"

#include "tintora/Lut.h"
#include "tintora/MapMath.h"

namespace Kestal {
namespace {

// Light of a colour temperature as a filter; 6500 K is neutral.
Rgb getTemperatureFilter(float kelvin) {
  // Returned as exact ones, since the division by the luminance below could leave a rounding
  // error.
  if (kelvin == 6500) return {1, 1, 1};
  auto toLight = [](float k) {
    Rgb light = convertXyzToRgb(blackbodyColor(k));
    // Warm light can have a blue of zero or less in RGB; the floor keeps the filter positive and
    // the division valid.
    return Rgb(std::max(light.r, 1e-3f), std::max(light.g, 1e-3f), std::max(light.b, 1e-3f));
  };
  Rgb light = toLight(std::clamp(kelvin, 1000.f, 40000.f)), neutral = toLight(6500);
  Rgb filter(light.r / neutral.r, light.g / neutral.g, light.b / neutral.b);
  // Scaled to luminance 1, so the temperature shifts the tint of white but not its brightness.
  return filter * (1 / MapMath::luminance(filter));
}

template<class F> Rgb forEach(Rgb const& c, F const& f) { return {f(c.r), f(c.g), f(c.b)}; }

}

void ColorCorrectMap::prepareForRendering() const {
  // Linked maps lend their values; a circle of links ends at this map's own.
  ColorCorrectMap const* source = this;
  // Keeps the linked map alive while source points to it.
  EntityHolder<ColorCorrectMap> holder;
  for (int i = 0; i < 16 && source->data.settingsSource.get() == SettingsSource::Linked; ++i) {
    auto linked = source->data.linked.get();
    if (!linked) break;
    holder = linked;
    source = holder.get();
  }
  auto const& d = source->data;
  Prepared p;
  // The input is this map's own even when the other settings are borrowed.
  p.input = ColorOrMap::Evaluator(data.input.get());
  p.multiplier = ColorOrMap::Evaluator(d.multiplier.get());
  float green = d.greenTint.get(), exposure = std::exp2(d.exposure.get());
  p.filter = getTemperatureFilter(d.temperature.get()) * Rgb(1, 1 + green, 1) * exposure;
  p.hue = d.hueShift.get();
  p.saturation = d.saturation.get();
  p.brightness = d.brightness.get();
  p.contrast = d.contrast.get();
  p.gamma = d.gamma.get();
  p.invert = d.invert.get();
  if (d.curvesOn.get()) p.curves = d.curves.get();
  if (d.lutOn.get()) p.lut = makeSharedPtr<Lut>(d.lutFile.get());
  p.lutLog = d.lutLog.get();
  p.lutStrength = d.lutStrength.get();
  mPrepared = std::move(p);
}

String ColorCorrectMap::getLutWarning() const {
  ensurePrepared();
  return mPrepared.lut ? mPrepared.lut->getWarning() : String();
}

// Every step leaves the colour untouched, bit for bit, while its value is neutral.
Rgb ColorCorrectMap::correct(Rgb c, Rgb const& multiplier) const {
  Prepared const& p = mPrepared;
  c = c * p.filter * multiplier;
  if (p.hue != 0) {
    Hsv hsv = toHsv(c);
    hsv.h += 360 * p.hue;
    // Wraps into one turn, for negative shifts too: 30 - 90 = -60, whose floor is -1 turn, gives
    // 300.
    hsv.h -= 360 * std::floor(hsv.h / 360);
    c = toRgb(hsv);
  }
  if (p.saturation != 0) c = MapMath::mix(MapMath::grey(MapMath::luminance(c)), c, 1 + p.saturation);
  if (p.brightness != 0) c = c + MapMath::grey(p.brightness);
  if (p.contrast != 1) c = forEach(c, [&](float v) { return (v - 0.5f) * p.contrast + 0.5f; });
  // Zero and negative values pass unchanged, as pow() of a negative base with a fractional
  // exponent gives NaN. Gamma 2 turns 0.25 into 0.5.
  if (p.gamma != 1) c = forEach(c, [&](float v) { return v > 0 ? std::pow(v, 1 / std::max(p.gamma, 0.01f)) : v; });
  if (p.invert) c = Rgb(1, 1, 1) - c;
  if (p.curves) c = (*p.curves)(c);
  if (p.lut) c = MapMath::mix(c, p.lutLog ? p.lut->mapLog(c) : (*p.lut)(c), p.lutStrength);
  return c;
}
float ColorCorrectMap::correct(float value, float multiplier) const {
  Rgb const corrected = correct(MapMath::grey(value), MapMath::grey(multiplier));
  // The mean of three equal numbers can be off in the last bit, so a grey result is returned as it
  // is.
  bool const isGrey = corrected.r == corrected.g && corrected.g == corrected.b;
  return isGrey ? corrected.r : corrected.getMean();
}

RgbAlpha ColorCorrectMap::evalColorImpl(IShadeContext const& context, MapCache* cache) const {
  RgbAlpha color = mPrepared.input.evalColor(context, cache);
  Rgb const multiplier = mPrepared.multiplier.evalColor(context, cache).getRgb();
  return MapMath::finite(RgbAlpha(correct(color.getRgb(), multiplier), color.a));
}
MonoAlpha ColorCorrectMap::evalMonoImpl(IShadeContext const& context, MapCache* cache) const {
  MonoAlpha mono = mPrepared.input.evalMono(context, cache);
  Rgb const corrected = correct(MapMath::grey(mono.value), mPrepared.multiplier.evalColor(context, cache).getRgb());
  bool isGrey = corrected.r == corrected.g && corrected.g == corrected.b;
  return MapMath::finite(MonoAlpha{isGrey ? corrected.r : corrected.getMean(), mono.alpha});
}
// As steep as the corrected heights are.
Dir ColorCorrectMap::evalBumpImpl(IShadeContext const& context, MapCache* cache) const {
  Prepared const& p = mPrepared;
  if (!p.input.map && !p.multiplier.map) return {};
  float const height = p.input.evalMono(context, cache).value, factor = p.multiplier.evalMono(context, cache).value;
  // Chain rule: the input's slope times how steeply correct() rises at this height. A multiplier
  // map adds its own share in the same way.
  Dir bump = p.input.evalBump(context, cache) *
             MapMath::getSlope(height, [&](float changed) { return correct(changed, factor); });
  if (p.multiplier.map)
    bump = bump + p.multiplier.evalBump(context, cache) *
                      MapMath::getSlope(factor, [&](float changed) { return correct(height, changed); });
  return MapMath::finite(bump);
}

}
