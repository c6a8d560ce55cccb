#pragma once

#include <array>
#include <bit>

#include "kestal/Geometry.h"

namespace Kestal::Nubrix {

// The random numbers of one camera sample, always the same for equal seed, pixel and sample index, so that an image
// does not depend on which thread renders which tile. Kind 1: the answers to every question (a call of next, next2 or
// next3) are spread evenly over the samples of a pixel, each time in another order, so that no two questions go
// together. Kind 0, and late questions: hashes. Lives on the path's stack, one per camera sample.
class Sampler {
 public:
  Sampler(int kind, uint32_t seed, Pixel pixel, uint32_t sampleIndex)
      : mIndex(reverseBits(sampleIndex)),
        mPixelSeed(mix(seed ^ mix(uint32_t(pixel.x) ^ mix(uint32_t(pixel.y) + 0x68bc21eb)))),
        mStream(mix(mPixelSeed ^ mix(sampleIndex + STEP))),
        mQuestion(kind == 1 ? 0 : EVEN_QUESTIONS) {}

  // [0, 1)
  float next() {
    uint32_t const question = mQuestion++;
    if (question >= EVEN_QUESTIONS) return toFloat(mix(mStream + question * STEP));
    return toFloat(scramble(mIndex, mix(mPixelSeed + question * STEP)));
  }
  Vector2 next2() {
    Pos const point = getPoint(2);
    return {point.x, point.y};
  }
  // For a place and a choice that it depends on.
  Pos next3() { return getPoint(3); }
  // For choices that must not use up the path's own numbers.
  uint32_t getStreamSeed() const { return mStream; }

  // Parts the samples of a pixel into two halves that both answer the first question evenly: by the first bit of the
  // third dimension.
  static bool isOdd(uint32_t sampleIndex) { return std::popcount(sampleIndex & 0xdb6db6db) & 1; }

 private:
  static constexpr uint32_t EVEN_QUESTIONS = 12, STEP = 0x9e3779b9;

  static float toFloat(uint32_t bits) { return float(bits >> 8) * 0x1p-24f; }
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
  // The first dimensions of the Sobol sequence, scrambled after Owen.
  Pos getPoint(int dimensions) {
    if (mQuestion >= EVEN_QUESTIONS) {
      float const x = next(), y = next();
      return {x, y, dimensions > 2 ? next() : 0};
    }
    // The first question keeps the order of the samples: isOdd counts on it.
    uint32_t const question = mQuestion++, seed = mix(mPixelSeed + question * STEP);
    uint32_t const place = reverseBits(question ? scramble(mIndex, seed) : mIndex);
    auto scrambled = [seed](uint32_t x, int dimension) {
      return toFloat(reverseBits(scramble(x, std::rotl(seed, 8 * dimension))));
    };
    return {scrambled(place, 1), scrambled(getSecondDimension(place), 2),
            dimensions > 2 ? scrambled(getThirdDimension(place), 3) : 0};
  }
  // Each bit of the result is the parity of those bits whose number has all the ones of its own.
  static constexpr uint32_t getSecondDimension(uint32_t place) {
    place ^= place >> 1 & 0x55555555;
    place ^= place >> 2 & 0x33333333;
    place ^= place >> 4 & 0x0f0f0f0f;
    place ^= place >> 8 & 0x00ff00ff;
    return place ^ place >> 16;
  }
  static uint32_t getThirdDimension(uint32_t place) {
    return THIRD[0][place & 255] ^ THIRD[1][place >> 8 & 255] ^ THIRD[2][place >> 16 & 255] ^ THIRD[3][place >> 24];
  }
  // What each byte of a place adds to the third dimension, whose polynomial is x² + x + 1.
  using Bytes = std::array<std::array<uint32_t, 256>, 4>;
  static constexpr Bytes makeThird() {
    uint32_t directions[32] = {1u << 31, 3u << 30};
    for (int i = 2; i < 32; ++i) directions[i] = directions[i - 1] ^ directions[i - 2] ^ directions[i - 2] >> 2;
    Bytes bytes{};
    for (int i = 0; i < 4; ++i)
      for (uint32_t value = 1; value < 256; ++value)
        bytes[i][value] = bytes[i][value & (value - 1)] ^ reverseBits(directions[i * 8 + std::countr_zero(value)]);
    return bytes;
  }
  static Bytes const THIRD;

  uint32_t mIndex;  // bits reversed
  uint32_t mPixelSeed, mStream, mQuestion;
};

inline constexpr Sampler::Bytes Sampler::THIRD = Sampler::makeThird();

}
