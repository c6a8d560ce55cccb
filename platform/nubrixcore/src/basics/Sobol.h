#pragma once

#include <array>
#include <bit>

#include "kestal/Geometry.h"

namespace Kestal::Nubrix {

constexpr uint32_t mixBits(uint32_t x) {
  x ^= x >> 16;
  x *= 0x7feb352d;
  x ^= x >> 15;
  x *= 0x846ca68b;
  return x ^ (x >> 16);
}
constexpr uint32_t reverseBits(uint32_t x) {
  x = (x >> 1 & 0x55555555) | (x & 0x55555555) << 1;
  x = (x >> 2 & 0x33333333) | (x & 0x33333333) << 2;
  x = (x >> 4 & 0x0f0f0f0f) | (x & 0x0f0f0f0f) << 4;
  return __builtin_bswap32(x);
}

// Sobol's evenly spread numbers, continued over pixels: the samples of neighbours are even together, so that what one
// lacks the next one has, and noise is gone sooner where they are averaged. In a square of 32 x 32 pixels, each 2 x 2,
// 4 x 4 … of them are as even as so many samples of a single one, however many each has.
//
// An index is a polynomial over 0 and 1: its bits are the coefficients. Each dimension has a polynomial of its own, and
// a number's bits tell what is left when the index is divided by its powers. Pixels add fractions to the index:
// 1/SHARED, 1/SHARED² …, of a polynomial that no other dimension has.
class Sobol {
 public:
  static constexpr uint32_t DIMENSIONS = 24, UNSHARED = 2;  // which is even within a pixel only

  // The number's first bit is the lowest.
  static uint32_t get(uint32_t dimension, uint32_t index, uint32_t place) {
    Dimension const& numbers = TABLES.dimensions[dimension];
    uint32_t result = numbers.ofPlace[0][place % 32] ^ numbers.ofPlace[1][place / 32];
    for (auto part = numbers.ofIndex.begin(); index; ++part, index >>= 4) result ^= (*part)[index & 15];
    return result;
  }
  // A pixel's place in its square; neighbours differ in the lowest bits.
  static constexpr int SQUARE_BITS = 5;
  static constexpr uint32_t SQUARE = 1 << SQUARE_BITS;
  static uint32_t getPlace(Pixel pixel) {
    return TABLES.places[uint32_t(pixel.y) % SQUARE][uint32_t(pixel.x) % SQUARE];
  }

 private:
  static constexpr uint64_t SHARED = 0b111;

  struct Dimension {
    std::array<std::array<uint32_t, 16>, 8> ofIndex{};  // what each four bits add
    std::array<std::array<uint32_t, 32>, 2> ofPlace{};  // and each five
  };
  struct Tables {
    std::array<Dimension, DIMENSIONS> dimensions{};
    std::array<std::array<uint16_t, SQUARE>, SQUARE> places{};
  };
  static Tables const TABLES;

  // Before the tables: Clang 14 takes only templates that it has read.
  template<size_t COUNT> static constexpr void fill(std::array<uint32_t, COUNT>& sums, uint32_t const* numbers) {
    for (uint32_t bits = 1; bits < COUNT; ++bits)
      sums[bits] = sums[bits & (bits - 1)] ^ reverseBits(numbers[std::countr_zero(bits)]);
  }
  static constexpr Tables makeTables() {
    // Primitive polynomials, and the first numbers of their dimensions.
    constexpr struct {
      uint32_t polynomial, first[7];
    } SEQUENCES[DIMENSIONS] = {
        {0b10, {1}},
        {0b11, {1}},
        {0b111, {1, 3}},
        {0b1011, {1, 3, 1}},
        {0b1101, {1, 1, 1}},
        {0b10011, {1, 1, 3, 3}},
        {0b11001, {1, 3, 5, 13}},
        {0b100101, {1, 1, 5, 5, 17}},
        {0b101001, {1, 1, 5, 5, 5}},
        {0b101111, {1, 1, 7, 11, 19}},
        {0b110111, {1, 1, 5, 1, 1}},
        {0b111011, {1, 1, 1, 3, 11}},
        {0b111101, {1, 3, 5, 5, 31}},
        {0b1000011, {1, 3, 3, 9, 7, 49}},
        {0b1011011, {1, 1, 1, 15, 21, 21}},
        {0b1100001, {1, 3, 1, 13, 27, 49}},
        {0b1100111, {1, 1, 1, 15, 7, 5}},
        {0b1101101, {1, 3, 1, 15, 13, 25}},
        {0b1110011, {1, 1, 5, 5, 19, 61}},
        {0b10000011, {1, 3, 7, 11, 23, 15, 103}},
        {0b10001001, {1, 3, 7, 13, 13, 15, 69}},
        {0b10001111, {1, 1, 5, 9, 29, 37, 83}},
        {0b10010001, {1, 3, 1, 7, 19, 43, 105}},
        {0b10011101, {1, 3, 5, 11, 7, 23, 57}},
    };
    Tables tables;
    for (uint32_t dimension = 0; dimension < DIMENSIONS; ++dimension) {
      auto const& [polynomial, first] = SEQUENCES[dimension];
      int const degree = std::bit_width(polynomial) - 1;

      // The numbers of the powers. Times the polynomial, a number moves by its degree.
      constexpr int POWERS = 40;
      uint32_t powers[POWERS] = {};
      for (int i = 0; i < POWERS; ++i) {
        if (i < degree) {
          powers[i] = first[i] << (31 - i);
          continue;
        }
        powers[i] = powers[i - degree] >> degree;
        for (int k = 0; k < degree; ++k)
          if (polynomial >> k & 1) powers[i] ^= powers[i - degree + k];
      }
      Dimension& numbers = tables.dimensions[dimension];
      for (int part = 0; part < 8; ++part) fill(numbers.ofIndex[part], &powers[part * 4]);
      if (dimension == UNSHARED) continue;

      // What such a high power of the polynomial divides has the number 0.
      uint64_t modulus = 1;
      while (modulus >> 32 == 0) modulus = multiply(modulus, polynomial);
      uint64_t fractions[] = {0b1, 0b10};
      uint32_t ofPlace[2 * SQUARE_BITS] = {};
      for (int i = 0; i < 2 * SQUARE_BITS; ++i) {
        uint64_t& fraction = fractions[i % 2];
        fraction = divideByShared(fraction, modulus);
        for (int k = 0; k < POWERS; ++k)
          if (fraction >> k & 1) ofPlace[i] ^= powers[k];
      }
      for (int part = 0; part < 2; ++part) fill(numbers.ofPlace[part], &ofPlace[part * SQUARE_BITS]);
    }

    // From the whole square to a single pixel, its quarters in any order: a regular one would show.
    for (uint32_t y = 0; y < SQUARE; ++y)
      for (uint32_t x = 0; x < SQUARE; ++x) {
        uint32_t quarter = 1;
        for (int level = SQUARE_BITS - 1; level >= 0; --level) {
          uint32_t const child = (x >> level & 1) | (y >> level & 1) << 1;
          tables.places[y][x] |= uint16_t(shuffle(child, mixBits(quarter)) << (2 * level));
          quarter = quarter << 2 | child;
        }
      }
    return tables;
  }

  static constexpr uint64_t multiply(uint64_t a, uint64_t b) {
    uint64_t product = 0;
    for (; b; b >>= 1, a <<= 1)
      if (b & 1) product ^= a;
    return product;
  }
  // Some multiple of the modulus makes it possible without a rest.
  static constexpr uint64_t divideByShared(uint64_t dividend, uint64_t modulus) {
    for (uint64_t times = 0;; ++times) {
      uint64_t rest = dividend ^ multiply(modulus, times), quotient = 0;
      for (int bit = 61; bit >= 0; --bit)
        if (rest >> (bit + 2) & 1) {
          rest ^= SHARED << bit;
          quotient |= uint64_t(1) << bit;
        }
      if (rest == 0) return quotient;
    }
  }
  // One of the 24 orders of 0 to 3.
  static constexpr uint32_t shuffle(uint32_t number, uint32_t random) {
    std::array<uint32_t, 4> order{0, 1, 2, 3};
    for (uint32_t i = 3; i > 0; random /= i + 1, --i) std::swap(order[i], order[random % (i + 1)]);
    return order[number];
  }
};

inline constexpr Sobol::Tables Sobol::TABLES = Sobol::makeTables();

}
