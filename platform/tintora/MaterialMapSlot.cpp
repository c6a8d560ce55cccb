/*
 * Evaluates a material's slot, which joins a constant value with an optional map by one of four
 * rules. The evaluator multiplies tint and amount in advance, so a lookup only scales the map's
 * result and mixes it with the constant. Folding can replace a simple map by its result before
 * rendering.
 */
#include "tintora/MaterialMapSlot.h"

namespace Kestal {
namespace {

// t: tinted map value x amount, a: the map's alpha x mix, c: the slot's constant
template<class T> T mixSlot(int type, T const& t, float a, T const& c) {
  // For t 0.8, a 0.5 and c 0.2, type 0 gives 0.8, type 1 gives 0.4 + 0.1 = 0.5, type 2 gives 0.2 +
  // 0.4 = 0.6 and type 3 gives 0.4 - 0.2 = 0.2.
  switch (type) {
    case 0:
      return t;
    case 1:
      return t * a + c * (1 - a);
    case 2:
      return c + t * a;
    case 3:
      return t * a - c;
    default:
      KESTAL_STOP();
  }
}

Rgb colorOf(Variant<Rgb, float> const& value) {
  if (auto* color = value.getIf<Rgb>()) return *color;
  if (auto* number = value.getIf<float>()) return {*number, *number, *number};
  return {};
}

}

MaterialMapSlot::Evaluator::Evaluator() = default;

MaterialMapSlot::Evaluator::Evaluator(MaterialMapSlot const& slot)
    : multiplier{{slot.tint.r * slot.amount, slot.tint.g * slot.amount, slot.tint.b * slot.amount,
                  slot.tint.getMean() * slot.amount}},
      weight(slot.mix),
      type(int(slot.interpolation)) {
  // The amount scales the constant as well as the map, but the tint applies to the map alone.
  Rgb value = colorOf(slot.value) * slot.amount;
  constantColor = RgbAlpha(value, 1);
  constantMono = value.getMean();
  if (slot.enabled) map = slot.map;
}

Rgb MaterialMapSlot::Evaluator::evalColor(IShadeContext const& context, MapCache* cache) const {
  if (!map) return constantColor.getRgb();
  map->ensurePrepared();
  RgbAlpha value = map->evalColorImpl(context, cache);
  Rgb tinted(multiplier[0] * value.r, multiplier[1] * value.g, multiplier[2] * value.b);
  return mixSlot(type, tinted, value.a * weight, constantColor.getRgb());
}

float MaterialMapSlot::Evaluator::evalMono(IShadeContext const& context, MapCache* cache) const {
  if (!map) return constantMono;
  map->ensurePrepared();
  MonoAlpha value = map->evalMonoImpl(context, cache);
  // The fourth multiplier is the tint's mean times the amount, the mono partner of the three used
  // for colour.
  return mixSlot(type, multiplier[3] * value.value, value.alpha * weight, constantMono);
}

void MaterialMapSlot::Evaluator::foldConstantMap() {
  Optional<OptimizedMap> simple = map ? map->tryToOptimize() : Optional<OptimizedMap>();
  // An unknown type is left alone, because mixSlot would stop on it.
  if (!simple || type < 0 || type > 3) return;
  // A simpler map takes the old one's place; multipliers, weight and constant still apply to it.
  if (simple->map) {
    map = simple->map;
    return;
  }
  Rgb tinted(multiplier[0] * simple->color.r, multiplier[1] * simple->color.g, multiplier[2] * simple->color.b);
  // The old constant goes into the mix and is then overwritten by the result. With the map gone,
  // evaluation returns this value directly, and another call changes nothing.
  constantColor = RgbAlpha(mixSlot(type, tinted, simple->color.a * weight, constantColor.getRgb()), 1);
  constantMono = mixSlot(type, multiplier[3] * simple->mono.value, simple->mono.alpha * weight, constantMono);
  map.reset();
}

void serializeValue(SerializationVisitor& visitor, MaterialMapSlot& slot) {
  visitor.value(L"value", slot.value);
  visitor.value(L"map", slot.map);
  visitor.value(L"enabled", slot.enabled);
  visitor.value(L"tint", slot.tint);
  visitor.value(L"amount", slot.amount);
  visitor.value(L"interpolation", slot.interpolation);
  visitor.value(L"mix", slot.mix);
}

}
