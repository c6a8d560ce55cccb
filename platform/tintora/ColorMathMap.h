/*
 * Declares a map that works on one input colour or map with multipliers, an added constant and
 * switches for inverting, clamping and taking alpha from the colour. The editable values live in
 * data, and mPrepared has room for plain copies of them beside an evaluator for the input.
 */
#pragma once

#include "tintora/IMap.h"

namespace Kestal {
class ColorMathMap : public EntityClass<ColorMathMap, IMap> {
 public:
  struct ColorMathMapData : DataObject<ColorMathMapData> {
    Property<ColorOrMap> input{"input"};
    struct {
      Property<Rgb> rgb{"multiplier_rgb", Rgb(1, 1, 1)};
      Property<Dir> bump{"multiplier_bump", Dir(1, 1, 1)};
      Property<float> alpha{"multiplier_alpha", 1};
    } multiplier;
    Property<Rgb> additiveConstant{"additiveConstant", Rgb()};
    Property<bool> invert{"invert", false};
    Property<bool> clamp{"clamp", false};
    Property<bool> alphaFromRgb{"alphaFromRgb", false};
  } data;
  Optional<OptimizedMap> tryToOptimize() const override;
  RgbAlpha evalColorImpl(IShadeContext const&, MapCache*) const override;
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override;
  Dir evalBumpImpl(IShadeContext const&, MapCache*) const override;
  void prepareForRendering() const override;

 private:
  Rgb applyFlags(Rgb, float& alpha) const;
  struct Prepared {
    ColorOrMap::Evaluator input;
    Rgb multiplier, addend;
    float monoMultiplier = 1, monoAddend = 0, alphaMultiplier = 1;
    Dir bumpMultiplier;
    bool invert = false, clamp = false, alphaFromRgb = false;
  };
  /* Mutable because prepareForRendering is const. IMap::ensurePrepared runs that call under its
     lock, before an evaluator asks for the first value. */
  mutable Prepared mPrepared;
};
}
