/*
 * Declares a map that spreads a list of colours or maps over objects, materials or whatever else
 * the Randomizer mode tells apart. The list entries carry a weight for the draw, and the variation
 * settings then shift the chosen colour.
 */
#pragma once

#include "tintora/IMap.h"
#include "tintora/Randomizer.h"

namespace Kestal {
class MultiMap : public EntityClass<MultiMap, IMap> {
 public:
  struct MapSlot {
    ColorOrMap value;
    // A weight relative to the other entries, not a percentage: 1 and 3 are shown in a ratio of
    // one to three.
    float frequency = 1;
    bool operator==(MapSlot const&) const = default;
  };
  struct Data : DataObject<Data> {
    Property<Randomizer::Mode> mode{"mode", Randomizer::Mode::Object};
    Property<float> gammaVariation{"gammaVariation", 0};
    Property<int> seed{"seed", 0};
    // A share of the full circle each way: 0.5 shifts the hue by up to 180 degrees.
    Property<float> hueVariation{"hueVariation", 0};
    Property<float> saturationVariation{"saturationVariation", 0};
    Property<float> mixAmount{"mixAmount", 1};  // blend towards the chosen slot from the mean of all
    ListProperty<MapSlot> entries{"entries"};
  } data;
  RgbAlpha evalColorImpl(IShadeContext const&, MapCache*) const override;
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override;
  Dir evalBumpImpl(IShadeContext const&, MapCache*) const override;
  void prepareForRendering() const override;

 private:
  struct Prepared {
    Randomizer::Mode mode = Randomizer::Mode::Object;
    int seed = 0;
    float gammaVariation = 0, hueVariation = 0, saturationVariation = 0, mixAmount = 1;
    Stack<ColorOrMap::Evaluator> entries;
    // As long as entries, with the total as its last element.
    Stack<float> frequencies;  // running sums
  };
  // Sets random only when there is an entry to return.
  int pick(IShadeContext const&, uint32_t& random) const;
  mutable Prepared mPrepared;
};
void serializeValue(SerializationVisitor&, MultiMap::MapSlot&);
}
