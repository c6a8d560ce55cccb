#pragma once

#include <array>
#include <bit>

#include "kestal/Geometry.h"

namespace Kestal::Nubrix {

// The random numbers of one camera sample, always the same for equal seed, pixel and sample index, so that an image
// does not depend on which thread renders which tile. Kind 1: the samples of a pixel answer the first questions (calls
// of next, next2 or next3) by one Owen-scrambled Sobol sequence, evenly spread in each answer and in several together.
// Kind 0, and later questions: hashes. Lives on the path's stack, one per camera sample.
class Sampler {
 public:
  Sampler(int kind, uint32_t seed, Pixel pixel, uint32_t sampleIndex)
      : mIndex(sampleIndex),
        mPixelSeed(mix(seed ^ mix(uint32_t(pixel.x) ^ mix(uint32_t(pixel.y) + 0x68bc21eb)))),
        mStream(mix(mPixelSeed ^ mix(sampleIndex + STEP))),
        mIsEven(kind == 1) {}

  // [0, 1)
  float next() { return answer<1>(mQuestion++, mIndex, mStream).x; }
  Vector2 next2() {
    Pos const numbers = answer<2>(mQuestion++, mIndex, mStream);
    return {numbers.x, numbers.y};
  }
  // For a place and a choice that it depends on.
  Pos next3() { return answer<3>(mQuestion++, mIndex, mStream); }
  // A question with several answers that are even together, as places on the lights. It may stay open while others are
  // asked, and without any answer. The parts also divide the choice among them.
  uint32_t open() { return mQuestion++; }
  Pos answer(uint32_t question, int part, int parts) const {
    Pos const numbers = answer<3>(question, mIndex * uint32_t(parts) + uint32_t(part), mStream + uint32_t(part) * STEP);
    return {numbers.x, numbers.y, std::min((numbers.z + float(part)) / float(parts), ALMOST_ONE)};
  }
  // For one of several ways that a path takes from here: together they are as even as that many samples.
  Sampler getBranch(int branch, int branches) const {
    Sampler result = *this;
    result.mIndex = mIndex * uint32_t(branches) + uint32_t(branch);
    result.mStream = mix(mStream + uint32_t(branch + 1) * STEP);
    return result;
  }
  uint32_t getIndex() const { return mIndex; }
  // For choices that must not use up the path's own numbers.
  uint32_t getStreamSeed() const { return mStream; }

  // Parts the samples of a pixel into two halves that both answer the first question evenly: by the first bit of a
  // dimension that no question uses.
  static bool isOdd(uint32_t sampleIndex) { return getSobol(UNUSED, sampleIndex) & 1; }

 private:
  static constexpr uint32_t QUESTIONS = 7, DIMENSIONS = 21, UNUSED = 2, STEP = 0x9e3779b9;
  static constexpr float ALMOST_ONE = 0x1.fffffep-1f;
  // The dimensions of each question; the lower they are, the sooner they are even together. A path mostly asks for its
  // place in the pixel, then at each surface for lights and a direction. What comes by the next surface is the
  // noisiest, so that the first direction and the light there follow right after the pixel.
  static constexpr uint8_t ORDER[QUESTIONS][3] = {{0, 1, UNUSED}, {7, 8, 16},   {3, 4, 15}, {5, 6, 18},
                                                  {11, 12, 19},   {13, 14, 20}, {9, 10, 17}};

  template<int COUNT> Pos answer(uint32_t question, uint32_t index, uint32_t stream) const {
    auto get = [&](uint32_t i) {
      if (i >= COUNT) return 0.f;
      uint32_t const step = (question * 3 + i) * STEP;
      uint32_t const bits = mIsEven && question < QUESTIONS
                                ? reverseBits(scramble(getSobol(ORDER[question][i], index), mix(mPixelSeed + step)))
                                : mix(stream + step);
      return float(bits >> 8) * 0x1p-24f;
    };
    return {get(0), get(1), get(2)};
  }

  static constexpr uint32_t mix(uint32_t x) {
    x ^= x >> 16;
    x *= 0x7feb352d;
    x ^= x >> 15;
    x *= 0x846ca68b;
    return x ^ (x >> 16);
  }
  static constexpr uint32_t reverseBits(uint32_t x) {
    x = (x >> 1 & 0x55555555) | (x & 0x55555555) << 1;
    x = (x >> 2 & 0x33333333) | (x & 0x33333333) << 2;
    x = (x >> 4 & 0x0f0f0f0f) | (x & 0x0f0f0f0f) << 4;
    return __builtin_bswap32(x);
  }
  // Each bit is flipped by a hash of the bits below it.
  static constexpr uint32_t scramble(uint32_t x, uint32_t seed) {
    x += seed;
    x ^= x * 0x6c50b47cu;
    x ^= x * 0xb82f1e52u;
    x ^= x * 0xc7afe638u;
    return x ^ x * 0x8d22f6e6u;
  }

  // What each four bits of an index add to a dimension; the first bit of a number is the lowest.
  using Dimension = std::array<std::array<uint32_t, 16>, 8>;
  static std::array<Dimension, DIMENSIONS> const SOBOL;
  static uint32_t getSobol(uint32_t dimension, uint32_t index) {
    uint32_t result = 0;
    for (auto part = SOBOL[dimension].begin(); index; ++part, index >>= 4) result ^= (*part)[index & 15];
    return result;
  }
  static constexpr std::array<Dimension, DIMENSIONS> makeSobol() {
    // Primitive polynomial (degree, inner coefficients) and first direction numbers of the dimensions after the first.
    constexpr struct {
      int degree, coefficients;
      uint32_t first[7];
    } POLYNOMIALS[DIMENSIONS] = {
        {},
        {1, 0, {1}},
        {2, 1, {1, 3}},
        {3, 1, {1, 3, 1}},
        {3, 2, {1, 1, 1}},
        {4, 1, {1, 1, 3, 3}},
        {4, 4, {1, 3, 5, 13}},
        {5, 2, {1, 1, 5, 5, 17}},
        {5, 4, {1, 1, 5, 5, 5}},
        {5, 7, {1, 1, 7, 11, 19}},
        {5, 11, {1, 1, 5, 1, 1}},
        {5, 13, {1, 1, 1, 3, 11}},
        {5, 14, {1, 3, 5, 5, 31}},
        {6, 1, {1, 3, 3, 9, 7, 49}},
        {6, 13, {1, 1, 1, 15, 21, 21}},
        {6, 16, {1, 3, 1, 13, 27, 49}},
        {6, 19, {1, 1, 1, 15, 7, 5}},
        {6, 22, {1, 3, 1, 15, 13, 25}},
        {6, 25, {1, 1, 5, 5, 19, 61}},
        {7, 1, {1, 3, 7, 11, 23, 15, 103}},
        {7, 4, {1, 3, 7, 13, 13, 15, 69}},
    };
    std::array<Dimension, DIMENSIONS> result{};
    for (uint32_t dimension = 0; dimension < DIMENSIONS; ++dimension) {
      auto const& [degree, coefficients, first] = POLYNOMIALS[dimension];
      uint32_t directions[32] = {};
      for (int i = 0; i < 32; ++i) {
        uint32_t& direction = directions[i];
        if (!degree || i < degree) {
          direction = (degree ? first[i] : 1) << (31 - i);
          continue;
        }
        direction = directions[i - degree] ^ directions[i - degree] >> degree;
        for (int k = 1; k < degree; ++k)
          if (coefficients >> (degree - 1 - k) & 1) direction ^= directions[i - k];
      }
      for (int part = 0; part < 8; ++part)
        for (uint32_t bits = 1; bits < 16; ++bits)
          result[dimension][part][bits] =
              result[dimension][part][bits & (bits - 1)] ^ reverseBits(directions[part * 4 + std::countr_zero(bits)]);
    }
    return result;
  }

  uint32_t mIndex, mPixelSeed, mStream, mQuestion = 0;
  bool mIsEven;
};

inline constexpr std::array<Sampler::Dimension, Sampler::DIMENSIONS> Sampler::SOBOL = Sampler::makeSobol();

}
