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
};
}
