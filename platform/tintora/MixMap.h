/*
 * Declares a map that lays input B over input A. Data holds the settings, and Prepared a copy with
 * evaluators that the const methods use while shading. When none of the three inputs has a map,
 * tryToOptimize can replace the whole node by one constant.
 */
#pragma once

#include "tintora/IMap.h"

namespace Kestal {
class MixMap : public EntityClass<MixMap, IMap> {
 public:
  enum class Mode : int {
    Normal = 0,
    Add = 1,
    Multiply = 2,
    Subtract = 3,
    Difference = 4,
    Screen = 5,
    // Has no formula of its own: it gives the same result as Normal.
    Blend = 6,
    Overlay = 7,
    Lighten = 8,
    Darken = 9
  };
  struct Data : DataObject<Data> {
    Property<Mode> mode{"mode", Mode::Normal};
    // As a colour it acts per channel: (1, 0, 0) mixes red and leaves green and blue at the
    // adjusted A.
    Property<ColorOrMap> amount{"amount", Rgb(1, 1, 1)};
    Property<bool> clamp{"clamp", true};  // result to 0..1
    Property<ColorOrMap> inputB{"inputB", Rgb(1, 1, 1)};
    Property<float> multiplierB{"multiplierB", 1};
    // Added after the multiplier: an input of 0.5 with multiplier 2 and offset -0.25 becomes 0.75.
    Property<float> offsetB{"offsetB", 0};
    Property<ColorOrMap> inputA{"inputA", Rgb()};
    Property<float> multiplierA{"multiplierA", 1};
    Property<float> offsetA{"offsetA", 0};
  } data;
  Optional<OptimizedMap> tryToOptimize() const override;
  RgbAlpha evalColorImpl(IShadeContext const&, MapCache*) const override;
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override;
  Dir evalBumpImpl(IShadeContext const&, MapCache*) const override;
  void prepareForRendering() const override;

 private:
  struct Prepared {
    Mode mode = Mode::Normal;
    ColorOrMap::Evaluator amount, inputA, inputB;
    bool clamp = true;
    float multiplierA = 1, offsetA = 0, multiplierB = 1, offsetB = 0;
  };
  RgbAlpha mixColors(RgbAlpha const& amount, RgbAlpha const& a, RgbAlpha const& b) const;
  MonoAlpha mixNumbers(float amount, MonoAlpha const& a, MonoAlpha const& b) const;
  // Written by the const prepareForRendering, hence mutable; the evaluating methods just read it.
  mutable Prepared mPrepared;
};
}
