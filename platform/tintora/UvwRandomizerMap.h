#pragma once

#include "tintora/IMap.h"
#include "tintora/Randomizer.h"

namespace Kestal {
class UvwRandomizerMap : public EntityClass<UvwRandomizerMap, IMap> {
 public:
  // step 0: any value between
  struct RandomizedParam {
    float from = 0, to = 0, step = 0;
    bool operator==(RandomizedParam const&) const = default;
  };
  struct Data : DataObject<Data> {
    Property<ColorOrMap> input{"input"};
    Property<Randomizer::Mode> mode{"mode", Randomizer::Mode::Object};
    Property<int> seed{"seed", 0};
    Property<RandomizedParam> offsetU{"offsetU"};
    Property<RandomizedParam> offsetV{"offsetV"};
    Property<RandomizedParam> rotation{"rotation"};  // degrees
    Property<RandomizedParam> scaleU{"scaleU", RandomizedParam{1, 1, 0}};
    Property<RandomizedParam> scaleV{"scaleV", RandomizedParam{1, 1, 0}};
    Property<bool> uniformScale{"uniformScale", true};  // scaleU for both
    Property<float> tileSize{"tileSize", 1};
    Property<bool> stochasticTiling{"stochasticTiling", false};  // every tile its own values
    Property<float> blend{"blend", 0.25f};                       // share of the tile blended into its neighbours
    Property<bool> keepContrast{"keepContrast", true};
    Property<int> channel{"channel", 0};
    Property<Vector2> tiles{"tiles", Vector2(1, 1)};
  } data;
  RgbAlpha evalColorImpl(IShadeContext const&, MapCache*) const override;
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override;
  Dir evalBumpImpl(IShadeContext const&, MapCache*) const override;
  void prepareForRendering() const override;
};
}
