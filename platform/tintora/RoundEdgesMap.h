#pragma once

#include "kestal/NodeHandles.h"
#include "tintora/IMap.h"

namespace Kestal {
class RoundEdgesMap : public EntityClass<RoundEdgesMap, IMap> {
 public:
  enum class Algorithm : int { Rays = 0, Mesh = 1 };
  enum class ExcludeMode : uint8_t { None = 0, SameObject = 1, List = 2, OtherObjects = 3 };
  struct Data : DataObject<Data> {
    Property<Algorithm> algorithm{"algorithm", Algorithm::Rays};
    Property<float> strength{"strength", 1};
    Property<ColorOrMap> radius{"radius", Rgb(10, 10, 10)};
    Property<float> radiusScale{"radiusScale", 1};
    Property<ExcludeMode> excludeMode{"excludeMode", ExcludeMode::None};
    Property<ExcludedNodes> excluded{"excluded"};
    Property<ColorOrMap> additionalInput{"additionalInput"};
    Property<float> additionalStrength{"additionalStrength", 1};
    Property<int> samples{"samples", 10};
    Property<bool> sameMaterialOnly{"sameMaterialOnly", false};
  } data;
  RgbAlpha evalColorImpl(IShadeContext const&, MapCache*) const override;
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override;
  Dir evalBumpImpl(IShadeContext const&, MapCache*) const override;
  void prepareForRendering() const override;
};
}
