#pragma once

#include "tintora/IMap.h"

namespace Kestal {
// the plug-in has a map of the same name in Kestal::Nubrix
class NormalMap : public EntityClass<NormalMap, IMap> {
 public:
  struct NormalMapData : DataObject<NormalMapData> {
    Property<ColorOrMap> normalMap{"normalMap", Rgb(0.5f, 0.5f, 1)};
    Property<float> normalMultiplier{"normalMultiplier", 1, ClampToRange(-999, 999)};
    // as hosts read images of normals: V runs down, blue is the height from 0 on, and the length of a normal counts
    Property<bool> asInHost{"asInHost", false};
    Property<int> mapChannel{"mapChannel", 0, MinimumValue(0)};
    Property<bool> flipR{"flipR", false};
    Property<bool> flipG{"flipG", false};
    Property<bool> swapRg{"swapRg", false};
    Property<float> gammaCorrection{"gammaCorrection", 1};
    Property<ColorOrMap> additionalBumpMap{"additionalBumpMap"};
    Property<float> additionalBumpMultiplier{"additionalBumpMultiplier", 1, ClampToRange(-999, 999)};
    Property<float> finalMultiplier{"finalMultiplier", 1, ClampToRange(0.01f, 100)};
  } data;
  RgbAlpha evalColorImpl(IShadeContext const&, MapCache*) const override;
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override;
  Dir evalBumpImpl(IShadeContext const&, MapCache*) const override;
  void prepareForRendering() const override;

 private:
  struct Prepared {
    ColorOrMap::Evaluator input, additional;
    float multiplier = 1, gamma = 1, additionalMultiplier = 1, finalMultiplier = 1;
    int channel = 0;
    bool asInHost = false, flipR = false, flipG = false, swapRg = false;
  };
  Rgb decode(IShadeContext const&, MapCache*) const;
  mutable Prepared mPrepared;
};
}
