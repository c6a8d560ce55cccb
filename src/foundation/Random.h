#pragma once

#include <cstdint>

namespace Kestal {
class Xorshift64StarRng {
 public:
  explicit Xorshift64StarRng(uint32_t seed) : mState(0x9E3779B97F4A7C15 ^ seed) {
    for (int i = 0; i < 4; ++i) step();
  }
  uint64_t next() {
    step();
    return mState * 0x2545F4914F6CDD1D;
  }
  uint64_t getState() const { return mState; }

 private:
  void step() {
    mState ^= mState >> 12;
    mState ^= mState << 25;
    mState ^= mState >> 27;
  }
  uint64_t mState;
};
}
