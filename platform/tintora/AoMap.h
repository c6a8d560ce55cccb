#pragma once

#include "kestal/NodeHandles.h"
#include "tintora/IMap.h"

namespace Kestal {
class AoMap : public EntityClass<AoMap, IMap> {
 public:
  enum class NormalMode : int { Outside, Inside, Both };
  enum class ExcludeMode : int { List = 0, SameObject = 1, OtherObjects = 2 };  // what is ignored
  struct Data : DataObject<Data> {
    Property<ColorOrMap> occludedColor{"occludedColor", Rgb()};
    Property<ColorOrMap> unoccludedColor{"unoccludedColor", Rgb(1, 1, 1)};
    Property<int> samples{"samples", 50};
    Property<float> falloff{"falloff", 1};
    Property<float> spread{"spread", 0.8f};
    Property<NormalMode> normalMode{"normalMode", NormalMode::Outside};
    Property<Dir> direction{"direction", Dir()};  // bias added to the normal
    Property<float> maxDistance{"maxDistance", 100};
    Property<ColorOrMap> distanceMap{"distanceMap", Rgb(1, 1, 1)};  // multiplies the distance
    Property<ExcludeMode> excludeMode{"excludeMode", ExcludeMode::List};
    Property<ExcludedNodes> excluded{"excluded"};
  } data;
  RgbAlpha evalColorImpl(IShadeContext const&, MapCache*) const override;
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override;
  Dir evalBumpImpl(IShadeContext const&, MapCache*) const override;
  void prepareForRendering() const override;
};
}
