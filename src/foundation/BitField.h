#pragma once

namespace Kestal::Nubrix {
template<int N, class Word> struct StaticBitField {
  static constexpr int bits = 8 * sizeof(Word);
  Word words[(N + bits - 1) / bits] = {};
  bool get(int i) const { return words[i / bits] >> (i % bits) & 1; }
  void set(int i, bool on = true) {
    Word b = Word(1) << (i % bits);
    words[i / bits] = on ? words[i / bits] | b : words[i / bits] & ~b;
  }
  bool operator==(StaticBitField const&) const = default;
};
}
