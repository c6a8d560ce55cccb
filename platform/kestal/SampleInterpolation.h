#pragma once

#include <limits>

#include "foundation/Optional.h"

namespace Kestal {

class SampleInterpolation {
 public:
  SampleInterpolation() = default;  // invalid
  explicit SampleInterpolation(int sample);
  static float calculateSubSampleIndex(float time, float step, float offset);  // (time − offset) / step; 0 for step 0
  // mode: outside 0 … count − 1 the end samples are held (0), nothing is valid (1), the samples start again and the
  // last blends into the first (2), they run back and forth (3)
  static SampleInterpolation calculate(float subSample, int count, int mode);
  SampleInterpolation shifted(int) const;
  bool isValid() const;
  bool isInterpolated() const;
  int firstSample() const;
  Optional<int> secondSample() const;
  float amount() const;      // share of the second sample
  float floatValue() const;  // first sample + amount
  bool operator==(SampleInterpolation const&) const = default;

 private:
  static constexpr int NONE = std::numeric_limits<int>::min();  // samples may have numbers below 0

  int mFirst = NONE, mSecond = NONE;
  float mAmount = 0;
};

}
template<> struct std::hash<Kestal::SampleInterpolation> {
  size_t operator()(Kestal::SampleInterpolation const&) const;
};
