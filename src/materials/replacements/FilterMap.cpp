// Changes the hue, brightness and curves of a texture.
#include <algorithm>
#include <cmath>
#include <numbers>

#include "cinema/CustomData.h"
#include "materials/maps/AbstractCinemaMap.h"
#include "materials/replacements/ShaderReplacements.h"
#include "renderer/MaterialPool.h"
#include "utils/CustomTypes.h"

namespace Kestal::Nubrix {

namespace {

namespace FilterParameter {
constexpr Int32 Texture = 1001, Hue = 1002, Saturation = 1003, Lightness = 1004, Colorize = 1005, Brightness = 1006,
                Contrast = 1007, ClipLow = 1008, ClipHigh = 1009, Clips = 1010, Gamma = 1011;
constexpr Int32 CurveStrength = 10001, Curves[] = {10002, 10003, 10004, 10005}, UsesCurves = 10006;  // all, r, g, b
}

constexpr float NOTHING = 1e-5f, TINY = 1.1920929e-7f;

// Takes distances from the neutral settings, so that steps without a visible effect can be left
// out of each evaluation.
bool isAny(std::initializer_list<float> changes) {
  return std::ranges::any_of(changes, [](float change) { return std::abs(change) >= NOTHING; });
}

// A straight line from 0 to 1, which changes nothing.
bool isTrivial(SplineData const& spline) {
  constexpr double NEAR = 0.001;
  if (spline.GetKnotCount() != 2) return false;
  SplineKnot const first = spline.GetKnot(0), last = spline.GetKnot(1);
  auto const isAt = [](SplineKnot const& knot, double place) {
    return std::abs(knot.position.x - place) <= NEAR && std::abs(knot.position.y - place) <= NEAR;
  };
  // A Bezier knot is straight if its tangent follows the diagonal, such as (0.25, 0.25); only the
  // tangent that points into the curve matters.
  auto const isStraight = [](SplineKnot const& knot, ::Vector const& tangent) {
    using enum CustomSplineKnotInterpolation;
    return knot.interpolation == Linear || (knot.interpolation == Bezier && std::abs(tangent.x - tangent.y) < NEAR);
  };
  return isAt(first, 0) && isAt(last, 1) && isStraight(first, first.rightTangent) && isStraight(last, last.leftTangent);
}

}

// Settings are read once in the constructor, which also decides which steps are needed. Each
// evaluation then runs those steps in a fixed order: shift, clip, adjust, bend. The order matters,
// because each one works on the result of the one before.
class FilterMap final : public EntityClass<FilterMap, AbstractCinemaMap> {
 public:
  FilterMap() = default;
  FilterMap(ColorOrMap const& texture, BaseContainer const& parameters);

  RgbAlpha evalColorImpl(IShadeContext const&, MapCache*) const override;
  // Filters the full colour first and averages afterwards, since hue and the curves of single
  // components cannot be applied to a grey value.
  MonoAlpha evalMonoImpl(IShadeContext const& context, MapCache* cache) const override {
    return {evalColorImpl(context, cache).getRgb().getMean(), 1};
  }
  // Bump comes straight from the texture; none of the filter's steps touches it.
  Dir evalBumpImpl(IShadeContext const& context, MapCache* cache) const override {
    return mTexture.evalBump(context, cache);
  }

 private:
  Rgb shift(Rgb const&) const;
  Rgb clip(Rgb const&) const;
  Rgb adjust(Rgb const&) const;
  Rgb bend(Rgb const&) const;

  ColorOrMap::Evaluator mTexture{ColorOrMap()};
  float mHue = 0, mSaturation = 0, mLightness = 0;  // hue in degrees
  float mBrightness = 0, mContrast = 0, mGamma = 1;
  float mClipLow = 0, mClipHigh = 1;
  SplineData mCurves[std::size(FilterParameter::Curves)];
  bool mColorizes = false;
  bool mShifts = false, mClips = false, mAdjusts = false, mBends = false;  // the steps that change anything
};

FilterMap::FilterMap(ColorOrMap const& texture, BaseContainer const& parameters) : mTexture(texture) {
  using namespace FilterParameter;
  auto const getFloat = [&](Int32 id, double preset) { return float(parameters.GetFloat(id, preset)); };
  // From radians to degrees: half of pi becomes 90.
  mHue = float(parameters.GetFloat(Hue) * 180 / std::numbers::pi);
  mSaturation = getFloat(Saturation, 0);
  mLightness = getFloat(Lightness, 0);
  mColorizes = parameters.GetBool(Colorize);
  // A full turn of 360 degrees counts as no change. Colorizing always needs the step, even with
  // all three values at 0, because it replaces the texture's own hue and saturation.
  mShifts = mColorizes || isAny({std::fmod(mHue, 360.f), mSaturation, mLightness});

  if (parameters.GetBool(Clips)) {
    mClipLow = getFloat(ClipLow, 0);
    // The neutral upper limit is 1, hence the subtraction in the next test.
    mClipHigh = getFloat(ClipHigh, 1);
    mClips = isAny({mClipLow, mClipHigh - 1});
  }

  mBrightness = getFloat(Brightness, 0);
  mContrast = getFloat(Contrast, 0);
  mGamma = getFloat(Gamma, 1);
  mAdjusts = isAny({mBrightness, mContrast, mGamma - 1});

  // Curves that are switched off or have no strength leave mBends false, so bend() is never
  // called.
  if (!parameters.GetBool(UsesCurves, true) || !isAny({getFloat(CurveStrength, 1)})) return;
  for (int i = 0; i < int(std::size(Curves)); ++i) {
    auto const* const curve = static_cast<SplineData const*>(parameters.FindCustomData(Curves[i], CustomType::Spline));
    if (!curve || isTrivial(*curve)) continue;  // a new curve is a straight line
    curve->CopyTo(&mCurves[i]);
    mBends = true;
  }
}

// The texture's own alpha is not passed on; the result is opaque.
RgbAlpha FilterMap::evalColorImpl(IShadeContext const& context, MapCache* cache) const {
  Rgb color = mTexture.evalColor(context, cache).getRgb();
  if (mShifts) color = shift(color);
  if (mClips) color = clip(color);
  if (mAdjusts) color = adjust(color);
  if (mBends) color = bend(color);
  return {color, 1};
}

// Hue, saturation, lightness
Rgb FilterMap::shift(Rgb const& color) const {
  float const mean = color.getMean();
  // Colorizing starts from grey: high equals low, so saturation and hue come from the settings
  // alone and only the lightness from the texture.
  Rgb const source = mColorizes ? Rgb(mean, mean, mean) : color;
  auto const [low, high] = std::minmax({source.r, source.g, source.b});
  // The widest spread that components can have at this lightness. For (0.6, 0.4, 0.2) it is 0.8,
  // and the actual spread of 0.4 makes a saturation of 0.5. At black and white it is 0, and the
  // saturation is taken as 0 instead of dividing.
  float const reach = 1 - std::abs(low + high - 1);
  float const saturation = std::clamp((reach > TINY ? (high - low) / reach : 0) + mSaturation, 0.f, 1.f);
  float const lightness = std::clamp((low + high) / 2 + mLightness, 0.f, 1.f);

  // The way back: saturation 0.5 and lightness 0.4 give a spread of 0.4 above a darkest component
  // of 0.2, which is the (0.6, 0.4, 0.2) from above if nothing was changed.
  float const strength = saturation * (1 - std::abs(2 * lightness - 1)), darkest = lightness - strength / 2;
  float const hue = high - low < TINY ? 0 : toHsv(source).h;  // rounding alone makes no hue
  return toRgb(Hsv{hue + mHue, 1, 1}) * strength + Rgb(darkest, darkest, darkest);
}

Rgb FilterMap::clip(Rgb const& color) const {
  // Limits of 0.1 and 0.6 turn 0.35 into 0.5. If both are equal, the tiny divisor makes a hard
  // step.
  float const width = mClipHigh - mClipLow, divisor = std::abs(width) < TINY ? TINY : width;
  auto const clipped = [&](float value) { return std::clamp((value - mClipLow) / divisor, 0.f, 1.f); };
  return {clipped(color.r), clipped(color.g), clipped(color.b)};
}

// Brightness, contrast, gamma
Rgb FilterMap::adjust(Rgb const& color) const {
  // Brightness is added before the contrast and so gets scaled with it: at contrast 0.5 the factor
  // is 2, and 0.5 with a brightness of 0.1 becomes 0.7. Gamma comes last, as a plain exponent, so
  // values above 1 darken the midtones.
  float const factor = mContrast < 0 ? mContrast + 1 : 2 * mContrast + 1;
  auto const adjusted = [&](float value) { return powApprox(factor * (value + mBrightness - 0.5f) + 0.5f, mGamma); };
  return {adjusted(color.r), adjusted(color.g), adjusted(color.b)};
}

// Curves end at black and white; colours beyond stay as they are.
Rgb FilterMap::bend(Rgb const& color) const {
  // The common curve runs first, and its result goes into the curve of the single component. The
  // range is checked for each curve, so a value that the first one lifts above 1 skips the second.
  auto const bent = [&](int curve, float value) {
    return value < 0 || value > 1 ? value : float(mCurves[curve].GetPoint(value).y);
  };
  return {bent(1, bent(0, color.r)), bent(2, bent(0, color.g)), bent(3, bent(0, color.b))};
}

EntityHolder<IMap> FilterShaderReplacement::buildMap(BaseNubrixShader::BuildShaderData const& request,
                                                     BaseShader* shader) const {
  BaseContainer const& parameters = *shader->GetDataInstance();
  BaseList2D* const texture = parameters.GetLink(FilterParameter::Texture, request.document, NodeType::Shader);
  ColorOrMap input;
  if (texture)
    input =
        request.pool->getShader(static_cast<BaseShader*>(texture), request.thread, request.flags, request.properties);
  // Without a linked texture the filter is still built, on a default input.
  return makeEntity<FilterMap>(input, parameters);
}

}
