#pragma once

#include <atomic>

#include "kestal/Curve.h"
#include "nubrixcore/Settings.h"
#include "nubrixcore/src/frame/ImageFilters.h"
#include "tintora/Lut.h"
#include "tintora/ShadeContext.h"

namespace Kestal::Nubrix {

inline float getLuminance(Rgb const& c) { return 0.2126f * c.r + 0.7152f * c.g + 0.0722f * c.b; }

// The display chain with the post-processing settings as they were when it was made. Never changes afterwards: a new
// chain takes its place, so any thread may use the one it holds.
class DisplayChain : public Polymorphic {
 public:
  // A colour table that `former` has read already is not read again.
  explicit DisplayChain(ISettings const&, DisplayChain const* former = nullptr);

  struct Steps {
    bool toneMapping = false;  // exposure, white balance and tone mapping
    bool effects = false;      // blur, sharpening, bloom, glare, vignette, LUT
    bool onlyGlow = false;     // of all this only what bloom and glare add
  };
  // Applies the steps to a whole image, in their fixed order.
  void apply(ImageBuffer&, Steps) const;

  // The same for a part of an image, whose pixels depend on others. What bloom and glare add comes from the whole image
  // after its first steps; the part itself needs `getMargin` more pixels on each side.
  bool hasGlow(Steps steps) const { return mHasGlow && (steps.effects || steps.onlyGlow); }
  int getMargin(Steps) const;
  void applyFirst(ImageBuffer&, Steps) const;  // exposure and sharpening
  Glow const& getGlow() const { return mGlow; }
  void applyRest(ImageBuffer&, Steps, ImageBuffer const* glow) const;

  // The colour that the chain turns into the given one.
  Rgb unMap(Rgb const&, Flags<ColorUnMap> excluded) const;

  // Light mix: factor of the LightSelect element `index`, or of all other light at index = their number.
  bool isLightMixNeutral() const;
  Rgb getLightFactor(int index) const;

  float getDenoiseAmount() const { return mDenoiseAmount; }
  String const& getWarning() const { return mWarning; }  // a colour table that has just turned out to be unreadable

 private:
  Rgb expose(Rgb const& color) const { return color * mExposure; }
  Rgb toneMap(Rgb) const;
  Rgb applyLut(Rgb const&) const;
  float getVignette(float x, float y) const;

  Rgb mExposure{1, 1, 1};  // white balance included
  bool mToneMapping = true;
  Rgb mTint{1, 1, 1};
  float mHighlights = 1, mKnee = 0, mShoulder = 0, mToe = 0, mContrast = 1, mSaturation = 0, mVignette = 0;
  Optional<ColorCurve> mCurves;
  struct ReadLut;
  SharedPtr<ReadLut const> mLut;
  float mLutStrength = 1;
  bool mLutLog = false;

  bool mSharpening = false;
  float mBlurRadius = 0, mSharpenAmount = 0, mSharpenRadius = 0;

  bool mHasGlow = false;
  Glow mGlow;

  Stack<bool> mLightOn;
  Stack<float> mLightIntensity;
  Stack<Rgb> mLightColor;
  float mDenoiseAmount = 1;
  String mWarning;
};

}
