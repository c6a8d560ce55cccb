/*
 * Holds a value that may change while the shutter is open, and compares and serializes it in both
 * forms.
 */
#pragma once

#include "foundation/Array.h"
#include "kestal/Geometry.h"

namespace Kestal {

// n samples cover the shutter evenly; without samples the value holds
template<class T> struct AnimatedType {
  Array<T> samples;
  T value{};
  AnimatedType() = default;
  AnimatedType(T const& value) : value(value) {}
  // As soon as one side has samples, only the samples count and the value is ignored.
  bool operator==(AnimatedType const& o) const {
    return samples.empty() && o.samples.empty() ? value == o.value : samples == o.samples;
  }
};
template<class Visitor, class T> void serializeValue(Visitor& visitor, AnimatedType<T>& animated) {
  visitor.value(L"samples", animated.samples);
  visitor.value(L"value", animated.value);
}

}
