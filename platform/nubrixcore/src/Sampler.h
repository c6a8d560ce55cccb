#pragma once

#include <array>
#include <bit>

#include "kestal/Geometry.h"

namespace Kestal::Nubrix {

namespace SobolTable {
inline constexpr int DIMENSIONS = 16;
using Matrix = std::array<uint32_t, 32>;

constexpr uint32_t reverseBits(uint32_t x) {
  x = (x >> 1 & 0x55555555) | (x & 0x55555555) << 1;
  x = (x >> 2 & 0x33333333) | (x & 0x33333333) << 2;
  x = (x >> 4 & 0x0f0f0f0f) | (x & 0x0f0f0f0f) << 4;
  return __builtin_bswap32(x);
}

// Primitive polynomial (degree, inner coefficients) and first direction numbers of the dimensions after the first.
struct Polynomial {
  int degree, coefficients, first[6];
};
inline constexpr Polynomial POLYNOMIALS[DIMENSIONS - 1] = {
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
};

// Direction numbers with reversed bits: the scrambling works from the top bit down.
constexpr std::array<Matrix, DIMENSIONS> build() {
  std::array<Matrix, DIMENSIONS> result{};
  for (int bit = 0; bit < 32; ++bit) result[0][bit] = 1u << bit;
  for (int dimension = 1; dimension < DIMENSIONS; ++dimension) {
    Polynomial const& p = POLYNOMIALS[dimension - 1];
    uint32_t v[32] = {};
    for (int i = 0; i < 32; ++i) {
      if (i < p.degree) {
        v[i] = uint32_t(p.first[i]) << (31 - i);
        continue;
      }
      v[i] = v[i - p.degree] ^ (v[i - p.degree] >> p.degree);
      for (int k = 1; k < p.degree; ++k)
        if (p.coefficients >> (p.degree - 1 - k) & 1) v[i] ^= v[i - k];
    }
    for (int i = 0; i < 32; ++i) result[dimension][i] = reverseBits(v[i]);
  }
  return result;
}
inline constexpr std::array<Matrix, DIMENSIONS> DIRECTIONS = build();
}

// The random numbers of one camera sample, always the same for equal seed, pixel and sample index, so that an image
// does not depend on which thread renders which tile. Kind 1: Owen-scrambled Sobol points in the first 16 dimensions,
// hashed numbers after them; kind 0: hashed numbers only. Lives on the path's stack, one per camera sample.
class Sampler {
 public:
  Sampler(int kind, uint32_t seed, Pixel pixel, uint32_t sampleIndex)
      : mIndex(sampleIndex),
        mPixelSeed(mix(seed ^ mix(uint32_t(pixel.x) ^ mix(uint32_t(pixel.y) + 0x68bc21eb)))),
        mStream(mix(mPixelSeed ^ mix(sampleIndex + 0x9e3779b9))),
        mDimension(kind == 1 ? 0 : SobolTable::DIMENSIONS) {}

  // [0, 1)
  float next() {
    uint32_t dimension = mDimension++;
    uint32_t bits = dimension < SobolTable::DIMENSIONS ? getSobol(dimension) : mix(mStream + 0x9e3779b9 * dimension);
    return float(bits >> 8) * 0x1p-24f;
  }
  Vector2 next2() {
    float x = next();
    return {x, next()};
  }
  // For choices that must not use up the path's own numbers.
  uint32_t getStreamSeed() const { return mStream; }

 private:
  static constexpr uint32_t mix(uint32_t x) {
    x ^= x >> 16;
    x *= 0x7feb352d;
    x ^= x >> 15;
    x *= 0x846ca68b;
    return x ^ (x >> 16);
  }
  uint32_t getSobol(uint32_t dimension) const {
    uint32_t x = 0;
    for (uint32_t rest = mIndex; rest; rest &= rest - 1) x ^= SobolTable::DIRECTIONS[dimension][std::countr_zero(rest)];
    // Each bit is flipped by a hash of the bits above it.
    uint32_t seed = mix(mPixelSeed + dimension * 0x632be5ab);
    x += seed;
    x ^= x * 0x6c50b47cu;
    x ^= x * 0xb82f1e52u;
    x ^= x * 0xc7afe638u;
    x ^= x * 0x8d22f6e6u;
    return SobolTable::reverseBits(x);
  }

  uint32_t mIndex, mPixelSeed, mStream, mDimension;
};

}
