/*
 * Turns one random engine into numbers, choices and vectors; the same seed gives the same results
 * as long as the calls and their order stay the same. Each draw moves the engine on, so a call
 * added or left out shifts all that follow. The constructor spends the first draw on whether the
 * object is wild, which number and integer consult later.
 */
#pragma once

#include <cmath>
#include <iterator>
#include <limits>
#include <random>

#include "cinema/Vector.h"

// Random choices that a seed repeats. In most documents they are wild: among the numbers are then those that break
// arithmetic, and parameters leave their bounds.
class Dice {
 public:
  explicit Dice(UInt64 seed, Float wildPart = 0.6) : seed(seed), mEngine(seed) { mIsWild = chance(wildPart); }

  UInt64 const seed;

  bool isWild() const { return mIsWild; }
  bool chance(Float part) { return unit() < part; }
  Int32 roll(Int64 count) { return count > 0 ? Int32(mEngine() % UInt64(count)) : 0; }  // 0 … count - 1
  // The list must not be empty: roll(0) gives 0, and the first element would be read where there
  // is none.
  template<class List> auto& pick(List&& list) { return *(std::begin(list) + roll(std::size(list))); }

  Float between(Float low, Float high) { return low + unit() * (high - low); }
  Vector within(Float size) { return {between(-size, size), between(-size, size), between(-size, size)}; }
  Float number() {
    constexpr Float INFINITE = std::numeric_limits<Float>::infinity(),
                    NO_NUMBER = std::numeric_limits<Float>::quiet_NaN();
    constexpr Float DANGEROUS[] = {
        0,     -0.0,   1,     -1,     0.5, 1e-310,       1e-30,        1e9,      1e19,      1e30,
        -1e30, 3.5e38, 1e300, -1e300, 180, 2147483648.0, 4294967296.0, INFINITE, -INFINITE, NO_NUMBER};
    if (mIsWild && chance(0.3)) return pick(DANGEROUS);
    if (chance(0.4)) return between(-2, 2);
    if (chance(0.4)) return between(-500, 500);
    // From e^-12, about 0.000006, to e^12, about 163000, with small and large magnitudes equally
    // likely.
    return std::exp(between(-12, 12)) * (chance(0.2) ? -1 : 1);
  }
  Vector vector() {
    Float const x = number();
    if (chance(0.15)) return {x, x, x};
    Float const y = number();
    return {x, y, number()};
  }
  Int32 integer() {
    constexpr Int32 DANGEROUS[] = {-1, -2, 100, 1000, 65536, 1 << 24, INT32_MAX, INT32_MIN};
    return mIsWild && chance(0.3) ? pick(DANGEROUS) : roll(12);
  }

 private:
  // The upper 53 bits, scaled to at least 0 and below 1: chance(1) always holds, chance(0) never.
  Float unit() { return Float(mEngine() >> 11) * 0x1p-53; }

  std::mt19937_64 mEngine;
  bool mIsWild = false;
};
