#pragma once

namespace Kestal::Nubrix {

// N bits in whole words, which may be hashed: bit i is bit i % (bits of a word) of word i / (bits of a word).
template<int N, class Word> struct StaticBitField {
  static constexpr int bits = 8 * sizeof(Word);
  Word words[(N + bits - 1) / bits] = {};

  bool get(int i) const { return words[i / bits] >> (i % bits) & 1; }
  void set(int i, bool on = true) {
    Word bit = Word(1) << (i % bits);
    words[i / bits] = on ? words[i / bits] | bit : words[i / bits] & ~bit;
  }
  bool operator==(StaticBitField const&) const = default;
};

}
