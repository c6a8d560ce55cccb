/*
 * Keeps a time as a fraction, so that a frame such as 1/30 s needs no rounding. Sums and products
 * multiply the fractions out and pass through Reduced, which keeps the numbers small. Comparisons
 * use floored cross products, and the other order operators are all built on operator<.
 */
#include "cinema/BaseTime.h"

#include <cmath>
#include <numeric>

#include "cinema/Types.h"

namespace {

constexpr Float kExact = 9007199254740992.0;  // up to here every whole number has a Float of its own

Bool IsWhole(Float value) { return std::abs(value) < kExact && value == std::floor(value); }

BaseTime Reduced(Float numerator, Float denominator) {
  // Fractions, huge values, NaN and a zero denominator stay as they are, because gcd needs whole
  // numbers that fit Int64.
  if (!IsWhole(numerator) || !IsWhole(denominator) || denominator == 0) return {numerator, denominator};
  Int64 const common = std::gcd(Int64(numerator), Int64(denominator));
  // Moves the sign to the numerator: 3/-6 has the divisor -3 and becomes -1/2.
  Float const divisor = denominator < 0 ? -Float(common) : Float(common);
  return {numerator / divisor, denominator / divisor};
}

}  // namespace

BaseTime::BaseTime(Float seconds) : mNumerator(seconds) {}
BaseTime::BaseTime(Float numerator, Float denominator) : mNumerator(numerator), mDenominator(denominator) {}

Float BaseTime::GetNumerator() const { return mNumerator; }
Float BaseTime::GetDenominator() const { return mDenominator; }
Float BaseTime::Get() const { return mDenominator == 0 ? 0 : mNumerator / mDenominator; }

Int32 BaseTime::GetFrame(Float fps) const {
  Float const denominator = std::floor(mDenominator);
  if (denominator == 0) return 0;
  Float const frame = std::floor(mNumerator * fps) / denominator;
  // Written as a negation so that NaN lands here too and gives 0. Converting a value outside Int32
  // would be undefined.
  if (!(std::abs(frame) < 2147483648.0)) return frame > 0 ? INT32_MAX : frame < 0 ? INT32_MIN : 0;
  return Int32(frame);
}

BaseTime& BaseTime::Quantize(Float fps) {
  // 0.29 s at 100 fps gives 28.999999999999996, which the tolerance lifts to frame 29 instead of
  // 28.
  if (fps > 0) *this = Reduced(std::floor(Get() * fps + 1e-9), fps);
  return *this;
}

BaseTime BaseTime::operator+(BaseTime const& other) const {
  if (mDenominator == other.mDenominator) return Reduced(mNumerator + other.mNumerator, mDenominator);
  return Reduced(mNumerator * other.mDenominator + other.mNumerator * mDenominator, mDenominator * other.mDenominator);
}

BaseTime BaseTime::operator-(BaseTime const& other) const {
  return *this + BaseTime(-other.mNumerator, other.mDenominator);
}

BaseTime BaseTime::operator*(BaseTime const& other) const {
  return Reduced(mNumerator * other.mNumerator, mDenominator * other.mDenominator);
}

Bool BaseTime::operator==(BaseTime const& other) const {
  if (mNumerator == other.mNumerator && mDenominator == other.mDenominator) return true;
  // Parts below 1 are dropped: 0.5 and 0.25, both over 1, give 0 and 0 and count as equal.
  return std::floor(mNumerator * other.mDenominator) == std::floor(other.mNumerator * mDenominator);
}

Bool BaseTime::operator<(BaseTime const& other) const {
  return std::floor(mNumerator * other.mDenominator) < std::floor(other.mNumerator * mDenominator);
}

Bool BaseTime::operator>(BaseTime const& other) const { return other < *this; }
Bool BaseTime::operator<=(BaseTime const& other) const { return !(other < *this); }
Bool BaseTime::operator>=(BaseTime const& other) const { return !(*this < other); }
