#pragma once

#include <cstdint>

namespace Kestal {

// xorshift64*: 64 pseudo-random bits at a time, the same sequence for the same seed.
class Xorshift64StarRng {
 public:
  explicit Xorshift64StarRng(uint32_t seed) : mState(scatter(seed)) {
    for (int i = 0; i < 4; ++i) step();
  }
  uint64_t next() {
    step();
    return mState * 0x2545F4914F6CDD1D;
  }
  uint64_t getState() const { return mState; }

 private:
  // Neighbouring seeds must not give similar sequences: six cycles of the TEA block cipher under a fixed key.
  static uint64_t scatter(uint32_t seed) {
    constexpr uint32_t key[] = {0x8F1BBCDC, 0x5A827999, 0xCA62C1D6, 0x6ED9EBA1};
    uint32_t y = seed ^ 0x243F6A88, z = seed ^ seed >> 16 ^ 0x85A308D3, sum = 0;
    for (int cycle = 0; cycle < 6; ++cycle) {
      sum += 0x9E3779B9;
      y += ((z << 4) + key[0]) ^ (z + sum) ^ ((z >> 5) + key[1]);
      z += ((y << 4) + key[2]) ^ (y + sum) ^ ((y >> 5) + key[3]);
    }
    return uint64_t(y) << 32 | z;
  }
  void step() {
    mState ^= mState >> 12;
    mState ^= mState << 25;
    mState ^= mState >> 27;
  }

  uint64_t mState;
};

}
