#pragma once

#include <algorithm>

#include "nubrixcore/src/basics/Sobol.h"

namespace Kestal::Nubrix {

// The random numbers of one camera sample, always the same for equal seed, pixel and sample index, so that an image
// does not depend on which thread renders which tile. Kind 1: the samples of a pixel answer the first questions (calls
// of next, next2 or next3) by one Owen-scrambled Sobol sequence, evenly spread in each answer and in several together,
// also with those of the pixels around. Kind 0, and later questions: hashes. Lives on the path's stack, one per camera
// sample.
class Sampler {
 public:
  Sampler(int kind, uint32_t seed, Pixel pixel, uint32_t sampleIndex)
      : mIndex(sampleIndex),
        mPlace(Sobol::getPlace(pixel)),
        mSquareSeed(mixBits(seed ^ mixBits(uint32_t(pixel.x >> Sobol::SQUARE_BITS) ^
                                           mixBits(uint32_t(pixel.y >> Sobol::SQUARE_BITS) + 0x68bc21eb)))),
        mStream(mixBits(mSquareSeed ^ mixBits(sampleIndex * Sobol::SQUARE * Sobol::SQUARE + mPlace + STEP))),
        mIsEven(kind == 1) {}

  // [0, 1)
  float next() { return answer<1>(mQuestion++, mIndex, mStream).x; }
  Vector2 next2() {
    Pos const numbers = answer<2>(mQuestion++, mIndex, mStream);
    return {numbers.x, numbers.y};
  }
  // The place on the lens and the time, for cameras that blur: one question that leaves the others as they are.
  Pos getShot() const { return answer<3>(SHOT, mIndex, mStream); }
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
    result.mStream = mixBits(mStream + uint32_t(branch + 1) * STEP);
    return result;
  }
  uint32_t getIndex() const { return mIndex; }
  // For choices that must not use up the path's own numbers.
  uint32_t getStreamSeed() const { return mStream; }

  // Parts the samples of a pixel into two halves that both answer the first question evenly: by the first bit of a
  // dimension that no question uses.
  static bool isOdd(uint32_t sampleIndex) { return Sobol::get(UNUSED, sampleIndex, 0) & 1; }

 private:
  static constexpr uint32_t QUESTIONS = 8, SHOT = 0, UNUSED = Sobol::UNSHARED, STEP = 0x9e3779b9;
  static constexpr float ALMOST_ONE = 0x1.fffffep-1f;
  // The dimensions of each question; the lower they are, the sooner they are even together. After the shot, a path
  // mostly asks for its place in the pixel, then at each surface for lights and a direction. What comes by the next
  // surface is the noisiest, so that the first direction and the light there follow right after the pixel.
  static constexpr uint8_t ORDER[QUESTIONS][3] = {{9, 10, 17}, {0, 1, UNUSED}, {7, 8, 16},   {3, 4, 15},
                                                  {5, 6, 18},  {11, 12, 19},   {13, 14, 20}, {21, 22, 23}};

  template<int COUNT> Pos answer(uint32_t question, uint32_t index, uint32_t stream) const {
    auto get = [&](uint32_t i) {
      if (i >= COUNT) return 0.f;
      uint32_t const step = (question * 3 + i) * STEP;
      auto const getEven = [&] {
        return reverseBits(scramble(Sobol::get(ORDER[question][i], index, mPlace), mixBits(mSquareSeed + step)));
      };
      return float((mIsEven && question < QUESTIONS ? getEven() : mixBits(stream + step)) >> 8) * 0x1p-24f;
    };
    return {get(0), get(1), get(2)};
  }

  // Each bit is flipped by a hash of the bits below it.
  static constexpr uint32_t scramble(uint32_t x, uint32_t seed) {
    x += seed;
    x ^= x * 0x6c50b47cu;
    x ^= x * 0xb82f1e52u;
    x ^= x * 0xc7afe638u;
    return x ^ x * 0x8d22f6e6u;
  }

  uint32_t mIndex, mPlace, mSquareSeed, mStream, mQuestion = SHOT + 1;
  bool mIsEven;
};

}
