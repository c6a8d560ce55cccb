/*
 * Turns rendered linear pixels into what the screen shows, with settings read once when the chain
 * is made. An image first gets exposure and sharpening, then the glow gathered from that result,
 * then vignette, tone mapping and colour table pixel by pixel; `encode` puts the display curve on
 * separately. Work on parts has to keep this order, since the glow is gathered from pixels that
 * the last steps overwrite. `unMap` goes the other way, from a shown colour to the light behind
 * it, by searching.
 */
#include "nubrixcore/src/frame/PostProcess.h"

#include <array>
#include <bit>
#include <filesystem>
#include <limits>

#include "nubrixcore/src/basics/Hit.h"
#include "nubrixcore/src/basics/RenderSettings.h"
#include "tintora/MapMath.h"

namespace Kestal::Nubrix {

namespace {

constexpr float MIDDLE_GREY = 0.18f;

template<class F> Rgb mapChannels(Rgb const& c, F const& f) { return {f(c.r), f(c.g), f(c.b), c.a}; }
Rgb toRgb(Float4 const& pixel) { return {pixel[0], pixel[1], pixel[2]}; }
Float4 toPixel(Rgb const& color, float alpha) { return {{color.r, color.g, color.b, alpha}}; }

// Linear RGB of a light of that temperature at equal brightness.
Rgb getTemperatureColor(float kelvin) {
  // The floor keeps each channel above zero, because the constructor divides by this colour.
  return mapChannels(convertXyzToRgb(blackbodyColor(kelvin)), [](float v) { return std::max(v, 0.01f); });
}

// Relies on the interpolation setting having the number right after that of the points.
Curve readCurve(SettingsReader const& settings, int pointsId) {
  return Curve::fromList(settings.get(pointsId).toVec2Array(), Curve::Interpolation(settings.getInt(pointsId + 1)));
}

}

// `min` and `max` count in the full image, `max` excluded, and have to lie within this buffer:
// with an origin of 100, a `min.x` of 120 starts at column 20 here. The part keeps its place and
// the full size, from which the vignette finds the image's middle.
ImageBuffer ImageBuffer::cut(Pixel min, Pixel max) const {
  ImageBuffer part(max.x - min.x, max.y - min.y);
  part.origin = min;
  part.fullSize = fullSize;
  for (int y = 0; y < part.height; ++y)
    for (int x = 0; x < part.width; ++x) part.at(x, y) = at(min.x - origin.x + x, min.y - origin.y + y);
  return part;
}

namespace {

// The curve of gamma 2.2 in straight pieces, 64 for each power of two: off by less than a hundred-thousandth.
class DisplayCurve {
 public:
  DisplayCurve() {
    for (uint32_t i = 0; i < mValues.size(); ++i)
      mValues[i] = std::pow(std::bit_cast<float>((FIRST + i) << DROPPED_BITS), 1 / 2.2f);
  }
  float operator()(float value) const {
    // Written this way round so that NaN becomes 0 as well.
    if (!(value > 0)) return 0;
    // The upper bits, exponent and six of the mantissa, number the piece directly: 1.0 gives 127 *
    // 64 = 8128, which is entry 8128 - 6208 = 1920.
    uint32_t const bits = std::bit_cast<uint32_t>(value), place = bits >> DROPPED_BITS;
    // Values outside the table take the slow way; the + 1 is there because the mix also reads the
    // next entry.
    if (place < FIRST || place - FIRST + 1 >= mValues.size()) return std::pow(value, 1 / 2.2f);
    float const share = float(bits & ((1u << DROPPED_BITS) - 1)) * (1.f / (1u << DROPPED_BITS));
    return MapMath::mix(mValues[place - FIRST], mValues[place - FIRST + 1], share);
  }

 private:
  static constexpr uint32_t DROPPED_BITS = 17, FIRST = (127 - 30) << 6;  // from 2^-30 to 2^10
  std::array<float, (40 << 6) + 1> mValues;
};

}

void ImageBuffer::encode(bool alphaToo) {
  // Filled once, even if several threads arrive together, and only read from then on.
  static DisplayCurve const curve;
  forParts(height, 8, [&](int first, int end) {
    for (int i = first * width; i < end * width; ++i)
      for (int channel = 0; channel < (alphaToo ? 4 : 3); ++channel) pixels[i][channel] = curve(pixels[i][channel]);
  });
}

struct DisplayChain::ReadLut {
  std::string file;
  std::filesystem::file_time_type time;
  Lut table;
};

DisplayChain::DisplayChain(ISettings const& source, DisplayChain const* former) {
  SettingsReader settings(source);
  float exposure = std::exp2(settings.getFloat(Setting::Exposure));
  if (settings.getBool(Setting::PhotographicExposure)) {
    float fNumber = settings.getFloat(Setting::FNumber),
          shutter = std::max(settings.getFloat(Setting::Shutter), 0.001f);
    // Replaces the exposure in stops instead of adding to it. Iso 100, f-number 8 and a shutter of
    // 200 give 68300 / (120 * 64 * 200), about 0.044; a greater shutter value darkens.
    exposure = 683 * settings.getFloat(Setting::Iso) / (120 * fNumber * fNumber * shutter);
  }
  // What a light of the chosen temperature tints becomes neutral.
  Rgb neutral = getTemperatureColor(6500), white = getTemperatureColor(settings.getFloat(Setting::WhiteBalance));
  Rgb balance{neutral.r / white.r, neutral.g / white.g, neutral.b / white.b};
  // Scaled to a luminance of 1, so that white keeps its brightness. At 6500 the ratios are exactly
  // 1 already; leaving them alone avoids rounding, as `applyFirst` skips its work only for exact
  // ones.
  if (settings.getFloat(Setting::WhiteBalance) != 6500) balance = balance * (1 / getLuminance(balance));
  mExposure = balance * exposure;

  mToneMapping = settings.getBool(Setting::ToneMapping);
  mTint = settings.get(Setting::Tint).toRgb();
  mHighlights = settings.getFloat(Setting::HighlightCompression);
  mKnee = settings.getFloat(Setting::HighlightKnee);
  mShoulder = settings.getFloat(Setting::FilmicHighlights);
  mToe = settings.getFloat(Setting::FilmicShadows);
  mContrast = settings.getFloat(Setting::Contrast);
  mSaturation = settings.getFloat(Setting::Saturation);
  // Zero unless tone mapping is on, although `applyRest` counts the vignette among the effects.
  mVignette = mToneMapping ? settings.getFloat(Setting::Vignette) : 0;
  if (settings.getBool(Setting::CurvesOn))
    mCurves = ColorCurve(StaticArray<Curve, 4, CurveChannel>{
        {readCurve(settings, Setting::Curve0), readCurve(settings, Setting::Curve1),
         readCurve(settings, Setting::Curve2), readCurve(settings, Setting::Curve3)}});
  if (settings.getBool(Setting::LutOn) && !settings.getString(Setting::LutFile).empty()) {
    Io::Path const path(settings.getString(Setting::LutFile));
    std::error_code error;
    std::string const file = path.nativeStr().toUtf8();
    auto const time = std::filesystem::last_write_time(file, error);
    // A table that came with a warning is reused too while name and time stay the same; only the
    // chain that read the file carries the warning.
    if (former && former->mLut && former->mLut->file == file && former->mLut->time == time) {
      mLut = former->mLut;
    } else {
      mLut = makeSharedPtr<ReadLut>(ReadLut{file, time, Lut(path)});
      mWarning = mLut->table.getWarning();
    }
    mLutStrength = settings.getFloat(Setting::LutStrength);
    mLutLog = settings.getBool(Setting::LutLog);
  }

  mSharpening = settings.getBool(Setting::Sharpening);
  mBlurRadius = settings.getFloat(Setting::BlurRadius);
  mSharpenAmount = settings.getFloat(Setting::SharpenAmount);
  mSharpenRadius = settings.getFloat(Setting::SharpenRadius);

  mHasGlow = settings.getBool(Setting::BloomGlare);
  mGlow.threshold = settings.getFloat(Setting::BloomThreshold);
  mGlow.size = settings.getFloat(settings.getBool(Setting::AdvancedGlare) ? Setting::GlareSize : Setting::BloomSize);
  mGlow.bloom = settings.getFloat(Setting::BloomIntensity);
  mGlow.glare = settings.getFloat(Setting::GlareIntensity);
  mGlow.streaks = settings.getInt(Setting::StreakCount);
  mGlow.rotation = settings.getFloat(Setting::StreakRotation);
  mGlow.streakBlur = settings.getFloat(Setting::StreakBlur);
  mGlow.colorIntensity = settings.getFloat(Setting::ColorIntensity);
  mGlow.colorShift = settings.getFloat(Setting::ColorShift);

  mLightOn = Stack<bool>(settings.get(Setting::LightMixOn).toBoolArray());
  mLightIntensity = Stack<float>(settings.get(Setting::LightMixIntensity).toFloatArray());
  mLightColor = Stack<Rgb>(settings.get(Setting::LightMixColor).toRgbArray());
  mDenoiseAmount = settings.getFloat(Setting::DenoiseAmount);
}

// Lights beyond the longest list have the factor 1 by default, so looking no further is enough.
bool DisplayChain::isLightMixNeutral() const {
  int count = std::max({mLightOn.size(), mLightIntensity.size(), mLightColor.size()});
  for (int i = 0; i < count; ++i)
    if (!(getLightFactor(i) == Rgb(1, 1, 1))) return false;
  return true;
}

// Missing entries mean on, intensity 1 and white. Being switched off wins over the other two.
Rgb DisplayChain::getLightFactor(int index) const {
  if (index < mLightOn.size() && !mLightOn[index]) return {};
  float intensity = index < mLightIntensity.size() ? mLightIntensity[index] : 1;
  return (index < mLightColor.size() ? mLightColor[index] : Rgb(1, 1, 1)) * intensity;
}

// Each step works on the result of the one before, so changing their order changes the look. The
// curves at the end apply even when tone mapping is off.
Rgb DisplayChain::toneMap(Rgb color) const {
  if (mToneMapping) {
    color = color * mTint;
    if (mHighlights != 1)
      color = mapChannels(color, [&](float c) {
        // Only the excess over the knee is bent, starting with a slope of 1 so that no kink shows.
        // An excess equal to `mHighlights` becomes 1: with knee 0.5 and highlights 4, 4.5 turns
        // into 0.5 + 4 * 1.25 / 5 = 1.5.
        float over = c - mKnee;
        return over > 0 ? mKnee + over * (1 + over / (mHighlights * mHighlights)) / (1 + over) : c;
      });
    if (mShoulder > 0)
      color = mapChannels(color, [&](float c) { return MapMath::mix(c, 1 - std::exp(-c), mShoulder); });
    if (mToe > 0)
      color = mapChannels(color, [&](float c) { return c > 0 ? MapMath::mix(c, c * c / (c + 0.05f), mToe) : c; });
    // Middle grey stays where it is; at contrast 2, 0.36 becomes 0.18 * 4 = 0.72. Negative values
    // are passed by, since a fractional power of them is NaN.
    if (mContrast != 1)
      color =
          mapChannels(color, [&](float c) { return c > 0 ? MIDDLE_GREY * std::pow(c / MIDDLE_GREY, mContrast) : c; });
    if (mSaturation != 0) {
      float grey = getLuminance(color);
      // A setting of -1 leaves pure grey. Above 0, weak channels can fall below zero and are cut
      // there.
      color = mapChannels(color, [&](float c) { return std::max(grey + (c - grey) * (1 + mSaturation), 0.f); });
    }
  }
  return mCurves ? (*mCurves)(color) : color;
}

Rgb DisplayChain::applyLut(Rgb const& color) const {
  if (!mLut) return color;
  Rgb const mapped = mLutLog ? mLut->table.mapLog(color) : mLut->table(color);
  return color * (1 - mLutStrength) + mapped * mLutStrength;
}

// Light falls off with the fourth power of the cosine. At x = 1 and strength 1 the squared cosine
// is 1 / 1.25, which leaves 0.64.
float DisplayChain::getVignette(float x, float y) const {
  // A lens as long as the image is wide sees the middle of the side at a tangent of 0.5.
  float tangent = std::hypot(x, y) * 0.5f;
  return std::pow(1 / std::sqrt(1 + tangent * tangent), 4 * mVignette);
}

// The reaches add up, as the second blur reads pixels that the first has already mixed from their
// neighbours.
int DisplayChain::getMargin(Steps steps) const {
  return steps.effects && mSharpening ? getBlurReach(mBlurRadius) + getBlurReach(mSharpenRadius) : 0;
}

// Needs the whole image, since the glow is gathered from its own rows alone.
void DisplayChain::apply(ImageBuffer& image, Steps steps) const {
  applyFirst(image, steps);
  if (!hasGlow(steps)) return applyRest(image, steps, nullptr);
  ImageBuffer bright = Glow::makeBright(image.fullSize);
  mGlow.gather(image, 0, image.height, bright);
  ImageBuffer const glow = mGlow.make(bright);
  applyRest(image, steps, &glow);
}

void DisplayChain::applyFirst(ImageBuffer& image, Steps steps) const {
  if (steps.toneMapping && !(mExposure == Rgb(1, 1, 1)))
    forParts(image.height, 16, [&](int first, int end) {
      for (int i = first * image.width; i < end * image.width; ++i)
        image.pixels[i] = toPixel(expose(toRgb(image.pixels[i])), image.pixels[i][3]);
    });

  if (!steps.effects || !mSharpening) return;
  blur(image, mBlurRadius);
  // Copied after the first blur, so that sharpening compares with a softer version of the blurred
  // image.
  ImageBuffer soft = image;
  blur(soft, mSharpenRadius);
  forParts(image.height, 16, [&](int first, int end) {
    for (int i = first * image.width; i < end * image.width; ++i)
      for (int channel = 0; channel < 3; ++channel) {
        float& value = image.pixels[i][channel];
        value = std::max(value + (value - soft.pixels[i][channel]) * mSharpenAmount, 0.f);
      }
  });
}

void DisplayChain::applyRest(ImageBuffer& image, Steps steps, ImageBuffer const* glow) const {
  if (steps.onlyGlow) std::fill(image.pixels.begin(), image.pixels.end(), Float4());
  if (glow) Glow::add(image, *glow);
  if (steps.onlyGlow) return;

  bool const hasVignette = steps.effects && mVignette > 0;
  if (!hasVignette && !steps.toneMapping && !(steps.effects && mLut)) return;
  float const halfWidth = float(image.fullSize.x) / 2, halfHeight = float(image.fullSize.y) / 2;
  forParts(image.height, 8, [&](int first, int end) {
    for (int y = first; y < end; ++y)
      for (int x = 0; x < image.width; ++x) {
        Float4& pixel = image.at(x, y);
        Rgb color = toRgb(pixel);
        // Reckoned from the pixel's centre in the full image, so parts match the whole. Both
        // directions divide by half the width, which keeps the falloff round.
        if (hasVignette)
          color = color * getVignette((float(image.origin.x + x) + 0.5f - halfWidth) / halfWidth,
                                      (float(image.origin.y + y) + 0.5f - halfHeight) / halfWidth);
        if (steps.toneMapping) color = toneMap(color);
        if (steps.effects) color = applyLut(color);
        pixel = toPixel(color, pixel[3]);
      }
  });
}

// Glow, sharpening and vignette are not taken back, for they depend on a pixel's surroundings or
// place.
Rgb DisplayChain::unMap(Rgb const& wanted, Flags<ColorUnMap> excluded) const {
  bool withTone = !excluded.has(ColorUnMap::ToneMapping), withLut = !excluded.has(ColorUnMap::Lut) && mLut;
  auto forward = [&](Rgb color) {
    if (withTone) color = toneMap(color);
    return withLut ? applyLut(color) : color;
  };
  // The steps rise with the colour: stretching the guess by what is missing settles quickly.
  auto const getError = [&](Rgb const& shown) {
    return std::abs(shown.r - wanted.r) + std::abs(shown.g - wanted.g) + std::abs(shown.b - wanted.b);
  };
  Rgb color = wanted, best = wanted;
  float least = std::numeric_limits<float>::infinity();
  for (int round = 0; round < 24; ++round) {
    Rgb const shown = forward(color);
    float const error = getError(shown);
    // A later round can be worse than an earlier one, for saturation lets one channel change the
    // others.
    if (error < least) {
      least = error;
      best = color;
    }
    if (error < 1e-5f) break;
    auto stretch = [](float value, float got, float target) {
      // A channel showing 0.25 where 0.5 is wanted is doubled. The lower limits let it climb from
      // black and avoid dividing by 0; the clamp keeps a flat stretch of the curve from throwing
      // the guess far off.
      return target <= 0 ? 0 : std::max(value, 1e-4f) * std::clamp(target / std::max(got, 1e-5f), 0.25f, 4.f);
    };
    color = {stretch(color.r, shown.r, wanted.r), stretch(color.g, shown.g, wanted.g),
             stretch(color.b, shown.b, wanted.b)};
  }
  // A colour that the steps cannot show: beyond the end of a colour table, more light changes nothing. It would only
  // outshine the neighbours in the pixels of an edge, so each channel goes back to where that begins.
  constexpr float UNREACHED = 1e-3f, EQUAL = 1e-4f;
  // Halves towards the smallest value whose error is hardly above the least; ten rounds narrow a
  // channel of 8 to steps of 8 / 1024. `high` is the start or a value that passed the test, so it
  // is kept. Green and blue are searched with the earlier channels already lowered.
  if (least > UNREACHED)
    for (float Rgb::*channel : {&Rgb::r, &Rgb::g, &Rgb::b}) {
      float const most = best.*channel;
      float low = 0, high = most;
      for (int round = 0; round < 10; ++round) {
        best.*channel = (low + high) / 2;
        (getError(forward(best)) <= least + EQUAL ? high : low) = best.*channel;
      }
      best.*channel = high;
    }
  if (excluded.has(ColorUnMap::Exposure)) return best;
  // Exposure comes first on the way forward and so last on the way back.
  return {best.r / mExposure.r, best.g / mExposure.g, best.b / mExposure.b};
}

}
