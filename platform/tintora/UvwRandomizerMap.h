#pragma once

#include "tintora/IMap.h"
#include "tintora/Randomizer.h"

namespace Kestal {
// Shows its input shifted, turned and scaled at random: as a whole for every object, part or material, or each tile for
// itself, so that nothing repeats. Off surfaces it is the input as it is.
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
    Property<RandomizedParam> rotation{"rotation"};                        // degrees around the middle of the tile
    Property<RandomizedParam> scaleU{"scaleU", RandomizedParam{1, 1, 0}};  // 2: twice as large
    Property<RandomizedParam> scaleV{"scaleV", RandomizedParam{1, 1, 0}};
    Property<bool> uniformScale{"uniformScale", true};  // scaleU for both
    Property<float> tileSize{"tileSize", 1};
    Property<bool> stochasticTiling{"stochasticTiling", false};  // every tile its own values; the seed does not count
    Property<float> blend{"blend", 0.25f};                       // share of the tile blended into its neighbours
    Property<bool> keepContrast{"keepContrast", true};  // blends along bright details instead of making them pale
    Property<int> channel{"channel", 0};
    Property<Vector2> tiles{"tiles", Vector2(1, 1)};  // in a tile of size 1
  } data;
  RgbAlpha evalColorImpl(IShadeContext const&, MapCache*) const override;
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override;
  Dir evalBumpImpl(IShadeContext const&, MapCache*) const override;
  void prepareForRendering() const override;

 private:
  struct Prepared {
    ColorOrMap::Evaluator input;
    Randomizer::Mode mode = Randomizer::Mode::Object;
    int seed = 0, channel = 0;
    StaticArray<RandomizedParam, 5> ranges;  // offsets, rotation, scales
    bool uniformScale = true, stochasticTiling = false, keepContrast = true;
    Vector2 tileSize;
    float blend = 0;
  };
  template<class Value> using Query = Value (ColorOrMap::Evaluator::*)(IShadeContext const&, MapCache*) const;
  template<class Value> Value blendTiles(IShadeContext const&, MapCache*, Query<Value>) const;
  mutable Prepared mPrepared;
};
void serializeValue(SerializationVisitor&, UvwRandomizerMap::RandomizedParam&);
}
