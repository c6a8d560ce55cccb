/*
 * Defines the small value types for pixels, positions, directions, boxes and matrices, with the
 * arithmetic that they share. Pos, Dir and WorldPos are separate types, so that a transform can
 * tell a point, which is moved by the translation, from a direction, which is not. The operators
 * accept two operands of the same type only; vectorCast is the explicit way from one type to
 * another. The compressed types just store numbers and have to be converted before any arithmetic.
 */
#pragma once

#include <algorithm>
#include <cmath>
#include <concepts>
#include <limits>

#include "kestal/Base.h"

namespace Kestal {

// Also serves as a size, with the width in x and the height in y.
struct Pixel {
  int x = 0, y = 0;
  constexpr Pixel() = default;
  constexpr Pixel(int x, int y) : x(x), y(y) {}
  bool operator==(Pixel const&) const = default;
};
struct Vector2 {
  float x = 0, y = 0;
  constexpr Vector2() = default;
  constexpr Vector2(float x, float y) : x(x), y(y) {}
  bool operator==(Vector2 const&) const = default;
};
struct Pos {
  float x = 0, y = 0, z = 0;
  constexpr Pos() = default;
  constexpr Pos(float x, float y, float z) : x(x), y(y), z(z) {}
  bool operator==(Pos const&) const = default;
};
// keeps its numbers as given; unit length comes from getNormalized
struct Dir {
  float x = 0, y = 0, z = 0;
  constexpr Dir() = default;
  constexpr Dir(float x, float y, float z) : x(x), y(y), z(z) {}
  bool operator==(Dir const&) const = default;
};
// hit positions and ray origins
struct WorldPos {
  double x = 0, y = 0, z = 0;
  constexpr WorldPos() = default;
  constexpr WorldPos(double x, double y, double z) : x(x), y(y), z(z) {}
  bool operator==(WorldPos const&) const = default;
};
struct CompressedPos {
  float x = 0, y = 0, z = 0;
  constexpr CompressedPos() = default;
  constexpr CompressedPos(float x, float y, float z) : x(x), y(y), z(z) {}
  bool operator==(CompressedPos const&) const = default;
};
struct CompressedNormal {
  // The defaults unpack to (0, 0, 1).
  float p = 0, q = 2;
  CompressedNormal() = default;
  explicit CompressedNormal(Dir const& unit);
  Dir toDir() const;
  bool operator==(CompressedNormal const&) const = default;
};
// The alignment keeps every element of an array on a 16-byte boundary, as aligned four-float
// vector instructions need.
struct alignas(16) Float4 {
  float v[4] = {};
  float& operator[](int i) { return v[i]; }
  float operator[](int i) const { return v[i]; }
  bool operator==(Float4 const&) const = default;
};

// CompressedPos is left out although it has x, y and z, so the operators below reject it.
template<class V>
concept Vector3 = std::same_as<V, Pos> || std::same_as<V, Dir> || std::same_as<V, WorldPos>;
template<Vector3 V> V operator+(V const& a, V const& b) { return {a.x + b.x, a.y + b.y, a.z + b.z}; }
template<Vector3 V> V operator-(V const& a, V const& b) { return {a.x - b.x, a.y - b.y, a.z - b.z}; }
template<Vector3 V> V operator-(V const& a) { return {-a.x, -a.y, -a.z}; }
// For WorldPos the factor is widened, and the product keeps double precision.
template<Vector3 V> V operator*(V const& a, float f) { return {a.x * f, a.y * f, a.z * f}; }
template<Vector3 V> V operator*(V const& a, V const& b) { return {a.x * b.x, a.y * b.y, a.z * b.z}; }
// The result has the precision of the components: double for WorldPos, float for Pos and Dir.
template<Vector3 V> auto dot(V const& a, V const& b) { return a.x * b.x + a.y * b.y + a.z * b.z; }
// Right-handed: (1, 0, 0) and (0, 1, 0) give (0, 0, 1). Swapping the operands flips the sign.
template<Vector3 V> V cross(V const& a, V const& b) {
  return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}
template<Vector3 V> auto getLength(V const& a) { return std::sqrt(dot(a, a)); }
// between the types with x, y, z
template<class To, class From> To vectorCast(From const& v) {
  // The casts are needed because braces reject the narrowing from double to float, as from
  // WorldPos to Pos.
  return {decltype(To::x)(v.x), decltype(To::y)(v.y), decltype(To::z)(v.z)};
}
Dir getNormalized(Dir const&);

// three rows; the fourth column is the translation
struct AffineTm {
  // Starts as the identity, whereas Matrix33 and Matrix44 start as zeros.
  float m[3][4] = {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}};
  Pos transformPoint(Pos const&) const;
  Dir transformDir(Dir const&) const;
  // The right operand acts first: (a * b).transformPoint(p) is a applied to b's result, up to
  // rounding.
  AffineTm operator*(AffineTm const&) const;
  AffineTm inverse() const;  // all zeros when the matrix flattens space
  bool operator==(AffineTm const&) const = default;
};
struct Matrix33 {
  float m[3][3] = {};
  Dir getColumn(int i) const { return {m[0][i], m[1][i], m[2][i]}; }
};
// row by row
struct Matrix44 {
  float m[4][4] = {};
};

// new: empty, +infinity to −infinity
template<class T> struct BoundingBox {
  static constexpr float infinity = std::numeric_limits<float>::infinity();
  T min{infinity, infinity, infinity}, max{-infinity, -infinity, -infinity};
  void extend(T const& p) {
    // The old bound has to come first: comparisons with NaN are false, so std::min and std::max
    // then return it, and a NaN coordinate leaves the box as it was.
    min = {std::min(min.x, p.x), std::min(min.y, p.y), std::min(min.z, p.z)};
    max = {std::max(max.x, p.x), std::max(max.y, p.y), std::max(max.z, p.z)};
  }
  // An empty box adds +infinity to -infinity, which is NaN, so it counts as not finite.
  bool isFinite() const { return std::isfinite(min.x + min.y + min.z + max.x + max.y + max.z); }
};

}
