/*
 * Tells whether two data mappings are equal, boils one down to a hash and passes one through a
 * serialization visitor. The hash covers only part of what the comparison looks at, so equal
 * hashes still have to be followed by operator==. A member added to DataMapping needs a decision
 * in all three places.
 */
#include "nubrixcore/VolumeGridMediumParams.h"

#include <algorithm>
#include <cmath>

namespace Kestal {

namespace Nubrix {

using DataMapping = VolumeGridMediumParams::DataMapping;

// Different point counts make gradients unequal. Positions may differ by up to 1e-4, so equality
// does not carry over: 0 equals 0.00008 and that equals 0.00016, but 0 does not equal 0.00016.
static bool areGradientsEqual(ColorGradient const& a, ColorGradient const& b) {
  return std::equal(
      a.points.begin(), a.points.end(), b.points.begin(), b.points.end(),
      [](auto const& p, auto const& q) { return p.color == q.color && std::abs(p.position - q.position) <= 1e-4f; });
}
bool DataMapping::operator==(DataMapping const& other) const {
  if (enabled != other.enabled || grid.kind != other.grid.kind || mode != other.mode) return false;
  if (grid.kind != 0 && grid.name != other.grid.name) return false;
  return areGradientsEqual(gradient, other.gradient) && curve == other.curve &&
         std::abs(scale - other.scale) <= 1e-4f && multiplier == other.multiplier && tint == other.tint &&
         map == other.map && flag == other.flag;
}

// Gradient positions and scale are compared with a tolerance; nearly equal ones have different
// bytes, so neither is hashed.
uint64_t getHash(DataMapping const& mapping) {
  HashBuilder hash;
  hash.addBytes(&mapping.enabled, 1);
  StringView name = mapping.grid.name;
  hash.addBytes(name.begin(), name.size() * 4);
  hash.addBytes(&mapping.mode, 4);
  for (float number : {mapping.multiplier, mapping.tint.r, mapping.tint.g, mapping.tint.b}) {
    if (number == 0 || std::isnan(number)) number = 0;  // one form for what counts as equal
    hash.addBytes(&number, 4);
  }
  return hash.value;
}

void serializeValue(SerializationVisitor& visitor, DataMapping& mapping) {
  visitor.value(L"enabled", mapping.enabled);
  visitor.value(L"gridKind", mapping.grid.kind);
  visitor.value(L"gridName", mapping.grid.name);
  visitor.value(L"mode", mapping.mode);
  visitor.value(L"gradient", mapping.gradient.points);
  visitor.value(L"curve", mapping.curve);
  visitor.value(L"scale", mapping.scale);
  visitor.value(L"multiplier", mapping.multiplier);
  visitor.value(L"tint", mapping.tint);
  visitor.value(L"mapColor", mapping.mapColor);
  visitor.value(L"map", mapping.map);
  visitor.value(L"flag", mapping.flag);
}

}

template class EntityClass<Nubrix::VolumeGridMediumParams, Nubrix::IMediumParams>;

}
