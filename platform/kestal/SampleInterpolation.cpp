/*
 * Turns a point in time into one sample or two neighbouring ones with a blend share.
 * calculateSubSampleIndex gives a fractional position, and `calculate` brings it into range by the
 * mode and splits it into whole number and remainder. Invalid results have no sample numbers at
 * all.
 */
#include "kestal/SampleInterpolation.h"

#include <algorithm>
#include <cmath>

#include "kestal/Base.h"

namespace Kestal {

SampleInterpolation::SampleInterpolation(int sample) : mFirst(sample) {}

float SampleInterpolation::calculateSubSampleIndex(float time, float step, float offset) {
  return step == 0 ? 0 : (time - offset) / step;
}

SampleInterpolation SampleInterpolation::calculate(float subSample, int count, int mode) {
  enum { HOLD = 0, NOTHING = 1, REPEAT = 2, BACK_AND_FORTH = 3 };
  if (count <= 0 || !std::isfinite(subSample)) return {};
  // A double holds every int exactly, which a float does not above 2^24.
  double position = subSample, last = count - 1;
  bool isInside = position >= 0 && position <= last;
  if (mode == NOTHING && !isInside) return {};
  if (mode == HOLD) position = std::clamp(position, 0.0, last);
  // With 4 samples, −0.5 becomes 3.5: halfway from sample 3 to sample 0.
  if (mode == REPEAT) position -= std::floor(position / count) * count;
  // The path repeats after 2 * last steps: with 4 samples, position 4 gives 3 − |4 − 3| = 2. A
  // single sample would make fmod divide by 0.
  if (mode == BACK_AND_FORTH && !isInside)
    position = last > 0 ? last - std::abs(std::fmod(std::abs(position), 2 * last) - last) : 0;

  // Rounding in repeat mode can give exactly `count`, for a tiny negative position. The limit then
  // yields the last sample with amount 1, which blends fully into sample 0.
  SampleInterpolation result(std::min(int(position), count - 1));
  result.mAmount = float(position - result.mFirst);
  // Only repeat mode gets beyond the last sample, so only there does the remainder wrap to 0.
  if (result.mAmount > 0) result.mSecond = (result.mFirst + 1) % count;
  return result;
}

SampleInterpolation SampleInterpolation::shifted(int offset) const {
  SampleInterpolation result = *this;
  // NONE must not be shifted, or it would pass for a real sample number.
  if (isValid()) result.mFirst += offset;
  if (isInterpolated()) result.mSecond += offset;
  return result;
}

bool SampleInterpolation::isValid() const { return mFirst != NONE; }
bool SampleInterpolation::isInterpolated() const { return mSecond != NONE; }
int SampleInterpolation::firstSample() const { return mFirst; }
Optional<int> SampleInterpolation::secondSample() const {
  return isInterpolated() ? Optional<int>(mSecond) : Optional<int>();
}
float SampleInterpolation::amount() const { return mAmount; }
float SampleInterpolation::floatValue() const { return float(mFirst) + mAmount; }

}

size_t std::hash<Kestal::SampleInterpolation>::operator()(Kestal::SampleInterpolation const& value) const {
  Kestal::HashBuilder hash;
  // A missing second sample is hashed like sample 0; `==` still tells them apart.
  hash.add(uint64_t(value.firstSample())).add(uint64_t(value.secondSample().value_or(0)));
  float amount = value.amount();
  return hash.addBytes(&amount, sizeof amount).value;
}
