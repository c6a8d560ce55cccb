/*
 * Turns the linear light of a finished rendering into display values, and can search for the way
 * back from a display colour. The DisplayChain constructor reads the settings once and folds them
 * into plain members; the methods after it are const and work from those members. apply runs its
 * steps in a fixed order: exposure, sharpening, bloom and glare, then vignette, tone mapping and
 * lookup table pixel by pixel. Gamma encoding is a separate step of ImageBuffer. The helpers at
 * the top blur, shrink and enlarge pictures, and bloom and glare are built from them at a quarter
 * of the resolution.
 */
#include "nubrixcore/src/PostProcess.h"

#include "nubrixcore/src/Hit.h"
#include "nubrixcore/src/RenderSettings.h"
#include "tintora/MapMath.h"

namespace Kestal::Nubrix {

namespace {

// Pivot of the contrast step in toneMap: a channel at this value keeps it at whatever contrast.
constexpr float MIDDLE_GREY = 0.18f;

template<class F> Rgb mapChannels(Rgb const& c, F const& f) { return {f(c.r), f(c.g), f(c.b), c.a}; }
Rgb toRgb(Float4 const& pixel) { return {pixel[0], pixel[1], pixel[2]}; }
Float4 toPixel(Rgb const& color, float alpha) { return {{color.r, color.g, color.b, alpha}}; }

// Linear RGB of a light of that temperature at equal brightness.
Rgb getTemperatureColor(float kelvin) {
  // The floor keeps each channel above zero, because the constructor divides by this colour and
  // very warm light has no blue that RGB can show.
  return mapChannels(convertXyzToRgb(blackbodyColor(kelvin)), [](float v) { return std::max(v, 0.01f); });
}

// The interpolation kind is looked up under the id right after the points, so each curve's two
// settings have to stay neighbours in that order.
Curve readCurve(SettingsReader const& settings, int pointsId) {
  return Curve(settings.get(pointsId).toVec2Array(), Curve::Interpolation(settings.getInt(pointsId + 1)));
}

// Blurs every row, or every column, with a box of that radius: three rounds come close to a bell curve.
void blurLines(ImageBuffer& image, float radius, bool columns) {
  int length = columns ? image.height : image.width, lines = columns ? image.width : image.height;
  int reach = int(radius);
  // The box covers 2 * reach + 1 whole pixels plus a share of one more at either end. A radius of
  // 1.5 gives reach 1 and edge 0.5: three whole pixels and two halves, hence a norm of 1/4.
  float edge = radius - float(reach), norm = 1 / (1 + 2 * radius);
  Stack<Float4> source;
  source.resize(length);
  for (int line = 0; line < lines; ++line) {
    auto pixel = [&](int i) -> Float4& { return columns ? image.at(line, i) : image.at(i, line); };
    // The line is copied first, since pixels are overwritten while their old values are still
    // needed further along.
    for (int i = 0; i < length; ++i) source[i] = pixel(i);
    auto held = [&](int i) -> Float4 const& { return source[std::clamp(i, 0, length - 1)]; };
    for (int channel = 0; channel < 3; ++channel) {
      double sum = 0;  // a running sum of floats would drift along the line
      for (int i = -reach; i <= reach; ++i) sum += held(i)[channel];
      for (int i = 0; i < length; ++i) {
        float ends = held(i - reach - 1)[channel] + held(i + reach + 1)[channel];
        pixel(i)[channel] = (float(sum) + edge * ends) * norm;
        // Slides the window to i + 1: one pixel enters on the right, one leaves on the left.
        // Beyond the ends the border pixel is repeated, so the window always has its full weight
        // and edges don't darken.
        sum += double(held(i + reach + 1)[channel]) - held(i - reach)[channel];
      }
    }
  }
}

// The radius is the standard deviation of the blur in pixels. Zero, negative and NaN radii leave
// the image as it is, and alpha is not touched.
void blur(ImageBuffer& image, float radius) {
  if (!(radius > 0) || image.pixels.empty()) return;
  // Box radius whose third repetition has the wanted standard deviation.
  float box = (std::sqrt(4 * radius * radius + 1) - 1) / 2;
  // A box of width w has the variance (w * w - 1) / 12, and variances of repeated blurs add up. A
  // radius of 2 therefore needs three boxes of radius 1.56.
  for (int round = 0; round < 3; ++round) {
    blurLines(image, box, false);
    blurLines(image, box, true);
  }
}

// Halves both sides, rounding up, by averaging blocks of 2 x 2 pixels. With an odd width of 5 the
// last of the 3 columns reads column 4 twice instead of running over the border. Alpha is not
// averaged.
ImageBuffer shrink(ImageBuffer const& image) {
  ImageBuffer half((image.width + 1) / 2, (image.height + 1) / 2);
  for (int y = 0; y < half.height; ++y)
    for (int x = 0; x < half.width; ++x) {
      int x2 = std::min(2 * x + 1, image.width - 1), y2 = std::min(2 * y + 1, image.height - 1);
      for (int channel = 0; channel < 3; ++channel)
        half.at(x, y)[channel] = (image.at(2 * x, 2 * y)[channel] + image.at(x2, 2 * y)[channel] +
                                  image.at(2 * x, y2)[channel] + image.at(x2, y2)[channel]) /
                                 4;
    }
  return half;
}

// Value between the pixels, the borders held.
Float4 sampleSmoothly(ImageBuffer const& image, float x, float y) {
  // Needs at least one pixel, or the upper limit of the clamp would fall below the lower one.
  x = std::clamp(x, 0.f, float(image.width - 1));
  y = std::clamp(y, 0.f, float(image.height - 1));
  int x0 = int(x), y0 = int(y), x1 = std::min(x0 + 1, image.width - 1), y1 = std::min(y0 + 1, image.height - 1);
  float u = x - float(x0), v = y - float(y0);
  Float4 result;
  for (int channel = 0; channel < 3; ++channel)
    result[channel] = MapMath::mix(MapMath::mix(image.at(x0, y0)[channel], image.at(x1, y0)[channel], u),
                                   MapMath::mix(image.at(x0, y1)[channel], image.at(x1, y1)[channel], u), v);
  return result;
}

void addScaled(ImageBuffer& target, ImageBuffer const& small, Rgb const& factor) {
  float scaleX = float(small.width) / float(target.width), scaleY = float(small.height) / float(target.height);
  for (int y = 0; y < target.height; ++y)
    for (int x = 0; x < target.width; ++x) {
      // Pixel centres lie at halves, so the shift by 0.5 goes on before scaling and off after it;
      // without it the halo would sit off its source. From 2 to 8 pixels, x = 4 reads at 4.5 *
      // 0.25 - 0.5 = 0.625.
      Float4 value = sampleSmoothly(small, (float(x) + 0.5f) * scaleX - 0.5f, (float(y) + 0.5f) * scaleY - 0.5f);
      Float4& pixel = target.at(x, y);
      pixel = toPixel(toRgb(pixel) + toRgb(value) * factor, pixel[3]);
    }
}

}

// Both corners are in coordinates of the full picture, max being exclusive, and must lie within
// this buffer. The part remembers its place and the full size, from which apply centres the
// vignette.
ImageBuffer ImageBuffer::cut(Pixel min, Pixel max) const {
  ImageBuffer part(max.x - min.x, max.y - min.y);
  part.origin = min;
  part.fullSize = fullSize;
  for (int y = 0; y < part.height; ++y)
    for (int x = 0; x < part.width; ++x) part.at(x, y) = at(min.x - origin.x + x, min.y - origin.y + y);
  return part;
}

// Plain gamma of 2.2: 0.18 becomes about 0.46. Negative values and NaN become 0, since they fail
// the comparison.
void ImageBuffer::encode(bool alphaToo) {
  for (Float4& pixel : pixels)
    for (int channel = 0; channel < (alphaToo ? 4 : 3); ++channel)
      pixel[channel] = pixel[channel] > 0 ? std::pow(pixel[channel], 1 / 2.2f) : 0;
}

DisplayChain::DisplayChain(ISettings const& source) {
  SettingsReader settings(source);
  float exposure = std::exp2(settings.getFloat(Setting::Exposure));
  if (settings.getBool(Setting::PhotographicExposure)) {
    float fNumber = settings.getFloat(Setting::FNumber),
          shutter = std::max(settings.getFloat(Setting::Shutter), 0.001f);
    // Replaces no other exposure but multiplies it. ISO 100, f-number 8 and a shutter value of 200
    // give 68300 / 1536000, about 0.044; doubling the shutter value halves the light.
    exposure *= 683 * settings.getFloat(Setting::Iso) / (120 * fNumber * fNumber * shutter);
  }
  // What a light of the chosen temperature tints becomes neutral.
  Rgb neutral = getTemperatureColor(6500), white = getTemperatureColor(settings.getFloat(Setting::WhiteBalance));
  Rgb balance{neutral.r / white.r, neutral.g / white.g, neutral.b / white.b};
  // Scales the balance back to a luminance of 1, so that a change of temperature shifts the hue
  // and not the brightness. At 6500 both colours are equal and the balance is 1 already.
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
  // The vignette counts as part of tone mapping and goes off with it, whereas the curves below are
  // read either way.
  mVignette = mToneMapping ? settings.getFloat(Setting::Vignette) : 0;
  if (settings.getBool(Setting::CurvesOn))
    mCurves = ColorCurve(StaticArray<Curve, 4, CurveChannel>{
        {readCurve(settings, Setting::Curve0), readCurve(settings, Setting::Curve1),
         readCurve(settings, Setting::Curve2), readCurve(settings, Setting::Curve3)}});
  // Without a table mLut stays empty, applyLut hands colours through, and strength and log mode
  // are not read.
  if (settings.getBool(Setting::LutOn) && !settings.getString(Setting::LutFile).empty()) {
    mLut = Lut(Io::Path(settings.getString(Setting::LutFile)));
    mWarning = mLut->getWarning();
    mLutStrength = settings.getFloat(Setting::LutStrength);
    mLutLog = settings.getBool(Setting::LutLog);
  }

  mSharpening = settings.getBool(Setting::Sharpening);
  mBlurRadius = settings.getFloat(Setting::BlurRadius);
  mSharpenAmount = settings.getFloat(Setting::SharpenAmount);
  mSharpenRadius = settings.getFloat(Setting::SharpenRadius);

  mBloomGlare = settings.getBool(Setting::BloomGlare);
  mBloomIntensity = settings.getFloat(Setting::BloomIntensity);
  mBloomThreshold = settings.getFloat(Setting::BloomThreshold);
  mBloomSize = settings.getFloat(settings.getBool(Setting::AdvancedGlare) ? Setting::GlareSize : Setting::BloomSize);
  mStreaks = settings.getInt(Setting::StreakCount);
  mStreakRotation = settings.getFloat(Setting::StreakRotation);
  mStreakBlur = settings.getFloat(Setting::StreakBlur);
  mColorIntensity = settings.getFloat(Setting::ColorIntensity);
  mColorShift = settings.getFloat(Setting::ColorShift);
  mGlareIntensity = settings.getFloat(Setting::GlareIntensity);

  // The three lists may differ in length; getLightFactor fills the gaps.
  mLightOn = Stack<bool>(settings.get(Setting::LightMixOn).toBoolArray());
  mLightIntensity = Stack<float>(settings.get(Setting::LightMixIntensity).toFloatArray());
  mLightColor = Stack<Rgb>(settings.get(Setting::LightMixColor).toRgbArray());
  mDenoiseAmount = settings.getFloat(Setting::DenoiseAmount);
}

bool DisplayChain::isLightMixNeutral() const {
  // Lights past the longest list have the factor 1 by default, so looking further would change
  // nothing.
  int count = std::max({mLightOn.size(), mLightIntensity.size(), mLightColor.size()});
  for (int i = 0; i < count; ++i)
    if (!(getLightFactor(i) == Rgb(1, 1, 1))) return false;
  return true;
}

// What a list does not reach counts as switched on, intensity 1 and white. With on = {true,
// false}, intensity = {2} and no colours, light 0 gets 2, light 1 nothing and light 2 gets 1.
Rgb DisplayChain::getLightFactor(int index) const {
  if (index < mLightOn.size() && !mLightOn[index]) return {};
  float intensity = index < mLightIntensity.size() ? mLightIntensity[index] : 1;
  return (index < mLightColor.size() ? mLightColor[index] : Rgb(1, 1, 1)) * intensity;
}

// Expects a colour that is already exposed. The order of the steps matters, as each works on the
// result of the one before.
Rgb DisplayChain::toneMap(Rgb color) const {
  if (mToneMapping) {
    color = color * mTint;
    if (mHighlights != 1)
      color = mapChannels(color, [&](float c) {
        float over = c - mKnee;
        // Continues from the knee without a jump and flattens towards a slope of 1 / mHighlights
        // squared. With knee 1 and compression 2, an input of 2 becomes 1 + 1.25 / 2 = 1.625. A
        // compression of 1 cancels out, hence the test above.
        return over > 0 ? mKnee + over * (1 + over / (mHighlights * mHighlights)) / (1 + over) : c;
      });
    if (mShoulder > 0)
      color = mapChannels(color, [&](float c) { return MapMath::mix(c, 1 - std::exp(-c), mShoulder); });
    if (mToe > 0)
      color = mapChannels(color, [&](float c) { return c > 0 ? MapMath::mix(c, c * c / (c + 0.05f), mToe) : c; });
    // Powers of negative values are undefined, so values up to 0 pass unchanged. At contrast 2,
    // 0.36 becomes 0.18 * 2 * 2 = 0.72.
    if (mContrast != 1)
      color =
          mapChannels(color, [&](float c) { return c > 0 ? MIDDLE_GREY * std::pow(c / MIDDLE_GREY, mContrast) : c; });
    if (mSaturation != 0) {
      float grey = getLuminance(color);
      // A saturation of -1 leaves pure grey, 0 no change. Positive values can push a weak channel
      // below zero, which the floor catches.
      color = mapChannels(color, [&](float c) { return std::max(grey + (c - grey) * (1 + mSaturation), 0.f); });
    }
  }
  // The curves are applied even when tone mapping is off.
  return mCurves ? (*mCurves)(color) : color;
}

Rgb DisplayChain::applyLut(Rgb const& color) const {
  if (!mLut) return color;
  Rgb const mapped = mLutLog ? mLut->mapLog(color) : (*mLut)(color);
  return color * (1 - mLutStrength) + mapped * mLutStrength;
}

float DisplayChain::getVignette(float x, float y) const {
  // A lens as long as the image is wide sees the middle of the side at a tangent of 0.5.
  float tangent = std::hypot(x, y) * 0.5f;
  // The fourth power of the cosine of the viewing angle, scaled by the strength. At strength 1 the
  // middle of the side has a squared cosine of 1 / 1.25 = 0.8 and keeps 0.64 of its light.
  return std::pow(1 / std::sqrt(1 + tangent * tangent), 4 * mVignette);
}

// Returns just the light to be added, at the size of the input; the input itself is not contained
// in it.
ImageBuffer DisplayChain::getBloomGlare(ImageBuffer const& image) const {
  ImageBuffer result(image.width, image.height);
  if (!mBloomGlare || image.pixels.empty()) return result;

  // What is brighter than the threshold, at a quarter of the resolution.
  ImageBuffer bright = image;
  for (Float4& pixel : bright.pixels)
    pixel = toPixel(mapChannels(toRgb(pixel), [&](float c) { return std::max(c - mBloomThreshold, 0.f); }), 0);
  // Shrinking has to follow the threshold: averaged first, small bright spots could sink below it.
  bright = shrink(shrink(bright));
  // The size is a percentage of the width. A picture 1920 wide is 480 wide here, so a size of 10
  // means 48 small pixels.
  float size = mBloomSize / 100 * float(bright.width);

  // Bloom: narrow, middle and wide halos on top of each other.
  ImageBuffer halo = bright;
  // The same halo is blurred further each time, so the widths build on each other: for a size of
  // 48 the rounds blur by 6, 12 and 24, which amounts to about 6, 13 and 27.
  for (float share : {0.25f, 0.5f, 1.f}) {
    blur(halo, size * share / 2);
    addScaled(result, halo, Rgb(1, 1, 1) * (0.1f * mBloomIntensity));
  }

  // Glare: lines through every bright spot, their colour running through the spectrum outwards.
  if (!(mGlareIntensity > 0)) return result;
  int reach = std::max(1, int(size * 2));
  struct Tint {
    Rgb color;
    float fade;
  };
  std::vector<Tint> tints;  // by the distance from the spot
  for (int step = 0; step <= reach; ++step) {
    float away = float(step) / float(reach), phase = 2 * HALF_TURN * (away + mColorShift);
    // The channels run a third of a turn apart. At colour intensity 0 the mix leaves white, and
    // the fade reaches 0 at the end of the line.
    tints.push_back({{MapMath::mix(1, 0.5f + 0.5f * std::cos(phase), mColorIntensity),
                      MapMath::mix(1, 0.5f + 0.5f * std::cos(phase - 2 * HALF_TURN / 3), mColorIntensity),
                      MapMath::mix(1, 0.5f + 0.5f * std::cos(phase + 2 * HALF_TURN / 3), mColorIntensity)},
                     (1 - away) * (1 - away)});
  }
  ImageBuffer streaks(bright.width, bright.height);
  for (int streak = 0; streak < mStreaks; ++streak) {
    // Half a turn is enough, since each line runs both ways from the spot: three streaks lie at 0,
    // 60 and 120 degrees.
    float angle = (mStreakRotation + 180 * float(streak) / float(mStreaks)) * HALF_TURN / 180;
    float dx = std::cos(angle), dy = std::sin(angle);
    for (int y = 0; y < bright.height; ++y)
      for (int x = 0; x < bright.width; ++x) {
        Rgb sum;
        for (int step = -reach; step <= reach; ++step) {
          auto const& [tint, fade] = tints[std::abs(step)];
          sum = sum +
                toRgb(sampleSmoothly(bright, float(x) + dx * float(step), float(y) + dy * float(step))) * tint * fade;
        }
        Float4& pixel = streaks.at(x, y);
        // Dividing by the reach keeps the weights along a long line at a sum of about two thirds,
        // whatever its length.
        pixel = toPixel(toRgb(pixel) + sum * (1 / float(reach)), 0);
      }
  }
  blur(streaks, mStreakBlur * size / 4);
  addScaled(result, streaks, Rgb(1, 1, 1) * (0.2f * mGlareIntensity));
  return result;
}

// Exposure comes first, because the bloom threshold and the sharpening are meant for exposed
// values. Alpha survives the steps, except that onlyGlow replaces the whole image.
void DisplayChain::apply(ImageBuffer& image, Steps steps) const {
  if (steps.toneMapping)
    for (Float4& pixel : image.pixels) pixel = toPixel(expose(toRgb(pixel)), pixel[3]);

  if (steps.effects && mSharpening) {
    // Softens the image itself first; the sharpening then adds what differs from a second, softer
    // copy.
    blur(image, mBlurRadius);
    ImageBuffer soft = image;
    blur(soft, mSharpenRadius);
    for (int i = 0; i < image.pixels.size(); ++i)
      for (int channel = 0; channel < 3; ++channel) {
        float& value = image.pixels[i][channel];
        value = std::max(value + (value - soft.pixels[i][channel]) * mSharpenAmount, 0.f);
      }
  }
  if (steps.onlyGlow) {
    image = getBloomGlare(image);
    return;
  }
  if (steps.effects && mBloomGlare) {
    ImageBuffer glow = getBloomGlare(image);
    for (int i = 0; i < image.pixels.size(); ++i)
      for (int channel = 0; channel < 3; ++channel) image.pixels[i][channel] += glow.pixels[i][channel];
  }

  bool hasVignette = steps.effects && mVignette > 0;
  for (int y = 0; y < image.height; ++y)
    for (int x = 0; x < image.width; ++x) {
      Float4& pixel = image.at(x, y);
      Rgb color = toRgb(pixel);
      if (hasVignette) {
        float halfWidth = float(image.fullSize.x) / 2, halfHeight = float(image.fullSize.y) / 2;
        // Both directions are divided by half the width, so the darkening stays circular in
        // pictures that are not square. Origin and full size make a cut part match the whole.
        color = color * getVignette((float(image.origin.x + x) + 0.5f - halfWidth) / halfWidth,
                                    (float(image.origin.y + y) + 0.5f - halfHeight) / halfWidth);
      }
      if (steps.toneMapping) color = toneMap(color);
      if (steps.effects) color = applyLut(color);
      pixel = toPixel(color, pixel[3]);
    }
}

// Inverts tone mapping, lookup table and exposure by trial, as the first two have no formula for
// the way back. Vignette, sharpening and glow are not undone. A colour that the chain cannot
// produce ends with the last guess after 24 rounds.
Rgb DisplayChain::unMap(Rgb const& wanted, Flags<ColorUnMap> excluded) const {
  bool withTone = !excluded.has(ColorUnMap::ToneMapping), withLut = !excluded.has(ColorUnMap::Lut) && mLut;
  auto forward = [&](Rgb color) {
    if (withTone) color = toneMap(color);
    return withLut ? applyLut(color) : color;
  };
  // The steps rise with the colour: stretching the guess by what is missing settles quickly.
  Rgb color = wanted;
  for (int round = 0; round < 24; ++round) {
    Rgb shown = forward(color);
    float error = std::abs(shown.r - wanted.r) + std::abs(shown.g - wanted.g) + std::abs(shown.b - wanted.b);
    if (error < 1e-5f) break;
    auto stretch = [](float value, float got, float target) {
      // Scales the guess by wanted over shown: 0.5 that shows as 0.25 but should show as 0.5
      // becomes 1. The limits of 0.25 and 4 damp wild jumps, and the floors let a guess of zero
      // grow and avoid dividing by zero.
      return target <= 0 ? 0 : std::max(value, 1e-4f) * std::clamp(target / std::max(got, 1e-5f), 0.25f, 4.f);
    };
    color = {stretch(color.r, shown.r, wanted.r), stretch(color.g, shown.g, wanted.g),
             stretch(color.b, shown.b, wanted.b)};
  }
  if (excluded.has(ColorUnMap::Exposure)) return color;
  return {color.r / mExposure.r, color.g / mExposure.g, color.b / mExposure.b};
}

}
