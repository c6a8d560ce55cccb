/*
 * Defines what may follow the name in a property declaration besides the default value.
 * Property::apply recognises an option by its base PropertyOption and calls the matching
 * handlePropertyOption, which adds a validator or stores a trait in the definition's user data.
 */
#pragma once

#include "dataobjects/Validators.h"

namespace Kestal {
namespace DataObjects {
struct PropertyOption {};
template<class Own> struct CustomPropertyOption : PropertyOption {};  // applied as the trait Own::TRAIT
// names visible inside every group
struct PropertyOptions {
  struct MinimumValue : PropertyOption {
    // Kept as double for any property type; the handler converts it to the type of the property.
    double minimum;
    explicit MinimumValue(double m) : minimum(m) {}
  };
  struct ClampToRange : PropertyOption {
    double minimum, maximum;
    ClampToRange(double a, double b) : minimum(a), maximum(b) {}
  };
};
template<class V> void handlePropertyOption(PropertyDefinition& d, PropertyOptions::MinimumValue o) {
  d.addValidator(makeSharedPtr<MinimumValueValidator<V>>(V(o.minimum)));
}
template<class V> void handlePropertyOption(PropertyDefinition& d, PropertyOptions::ClampToRange o) {
  d.addValidator(makeSharedPtr<ClampValueToRangeValidator<V>>(V(o.minimum), V(o.maximum)));
}
// Takes only options that derive from CustomPropertyOption of themselves. The whole option object
// is stored under its TRAIT key.
template<class V, class Own>
requires std::is_base_of_v<CustomPropertyOption<Own>, Own>
void handlePropertyOption(PropertyDefinition& d, Own o) { d.getMutableUserData().setTrait(Own::TRAIT, o); }
template<class T> void UserData::setTrait(StringView key, T const& v) { mTraits.insert(String(key), Any(v)); }
}
// A trait only: it is kept with the definition and does not restrict the property's value.
struct Quantity : DataObjects::CustomPropertyOption<Quantity> {
  static constexpr StringView TRAIT{L"Orvan.Quantity"};
  uint32_t code;
  explicit Quantity(uint32_t c) : code(c) {}
};
}
