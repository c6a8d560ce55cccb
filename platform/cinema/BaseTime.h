#pragma once

#include "cinema/Types.h"

class BaseTime {
 public:
  BaseTime() = default;  // 0/1
  explicit BaseTime(Float seconds);
  BaseTime(Float numerator, Float denominator);  // kept as given
  Float GetNumerator() const;
  Float GetDenominator() const;
  Float Get() const;  // seconds; 0 when the denominator is 0
  // floor(numerator * fps) / floor(denominator), truncated; 0 when that denominator is 0
  Int32 GetFrame(Float fps) const;
  BaseTime& Quantize(Float fps);  // in place: down to the last whole frame (tolerance 1e-9 frame)
  BaseTime operator+(BaseTime const&) const;
  BaseTime operator-(BaseTime const&) const;
  BaseTime operator*(BaseTime const&) const;  // whole-numbered results in lowest terms
  Bool operator==(BaseTime const&) const;     // same numerator and denominator, or floor(n1*d2) == floor(n2*d1)
  Bool operator<(BaseTime const&) const;
  Bool operator>(BaseTime const&) const;  // by the same floored products
  Bool operator<=(BaseTime const&) const;
  Bool operator>=(BaseTime const&) const;

 private:
  Float mNumerator = 0, mDenominator = 1;
};
struct DateTime {
  Int32 year = 0, month = 0, day = 0, hour = 0, minute = 0, second = 0;
  Bool operator==(DateTime const&) const = default;
};
