/*
 * Declares a map of one colour and one alpha, with two prepared results that evaluation returns
 * unchanged.
 */
#pragma once

#include "tintora/IMap.h"

namespace Kestal {
class ConstantColorMap : public EntityClass<ConstantColorMap, IMap> {
 public:
  struct ConstantColorMapData : DataObject<ConstantColorMapData> {
    Property<Rgb> color{"color", Rgb()};
    Property<float> alpha{"alpha", 1};
  } data;
  Optional<OptimizedMap> tryToOptimize() const override;
  RgbAlpha evalColorImpl(IShadeContext const&, MapCache*) const override;
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override;
  Dir evalBumpImpl(IShadeContext const&, MapCache*) const override;
  void prepareForRendering() const override;

 private:
  // An evaluation that comes before prepareForRendering yields NaN, which spreads through later
  // sums, where a zero would pass for a real black.
  static constexpr float unset = std::numeric_limits<float>::quiet_NaN();
  mutable RgbAlpha mColor{Rgb(unset, unset, unset), unset};  // NaN until prepared
  mutable MonoAlpha mMono{unset, unset};
};
}
