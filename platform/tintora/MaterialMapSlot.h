#pragma once

#include "foundation/Variant.h"
#include "tintora/IMap.h"

namespace Kestal {

// field order = constructor order
struct alignas(16) MaterialMapSlot {
  enum class Interpolation : int { Replace = 0, Mix = 1, Add = 2, Subtract = 3 };
  Variant<Rgb, float> value;
  EntityHolder<IMap> map;
  bool enabled;
  Rgb tint;
  float amount;
  Interpolation interpolation;
  float mix;
  MaterialMapSlot(Variant<Rgb, float> value = Rgb(), EntityHolder<IMap> map = {}, bool enabled = true,
                  Rgb tint = {1, 1, 1}, float amount = 1, Interpolation interpolation = Interpolation::Mix,
                  float mix = 1)
      : value(value),
        map(std::move(map)),
        enabled(enabled),
        tint(tint),
        amount(amount),
        interpolation(interpolation),
        mix(mix) {}
  MaterialMapSlot(Rgb const& color) : MaterialMapSlot(Variant<Rgb, float>(color)) {}
  MaterialMapSlot(float number) : MaterialMapSlot(Variant<Rgb, float>(number)) {}
  bool operator==(MaterialMapSlot const&) const = default;  // maps by identity; a colour and a number differ

  // public fields: the plug-in's layer maps read them
  class alignas(16) Evaluator {
   public:
    Evaluator();
    explicit Evaluator(MaterialMapSlot const&);
    Float4 multiplier;       // tint x amount; [3] = mean(tint) x amount, for mono
    float weight = 0;        // mix
    RgbAlpha constantColor;  // value x amount
    float constantMono = 0;
    int type = 0;            // interpolation
    EntityHolder<IMap> map;  // only when enabled
    Rgb evalColor(IShadeContext const&, MapCache*) const;
    float evalMono(IShadeContext const&, MapCache*) const;
    void foldConstantMap();  // a map that is only a constant moves into the constants; the results stay the same
  };
};
void serializeValue(SerializationVisitor&, MaterialMapSlot&);

}
