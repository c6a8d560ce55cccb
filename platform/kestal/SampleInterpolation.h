#pragma once

#include "foundation/Optional.h"

namespace Kestal {

class SampleInterpolation {
 public:
  SampleInterpolation() = default;  // invalid
  explicit SampleInterpolation(int sample);
  static float calculateSubSampleIndex(float time, float step, float offset);  // (time − offset) / step; 0 for step 0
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
  int mFirst = -1, mSecond = -1;
  float mAmount = 0;
};

}
template<> struct std::hash<Kestal::SampleInterpolation> {
  size_t operator()(Kestal::SampleInterpolation const&) const;
};
