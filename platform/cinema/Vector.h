#pragma once

#include <cmath>

#include "cinema/Types.h"

namespace maxon {
// trivially copyable; new = (0,0,0)
template<typename T, long long STRIDE = 1> struct Vec3 {
  T x = 0, y = 0, z = 0;
  constexpr Vec3() = default;
  constexpr Vec3(T x, T y, T z) : x(x), y(y), z(z) {}
  // rounds between float and double
  template<typename U> constexpr explicit Vec3(Vec3<U, STRIDE> const& v) : x(T(v.x)), y(T(v.y)), z(T(v.z)) {}
  constexpr Vec3 operator-() const { return {-x, -y, -z}; }
  constexpr Vec3 operator+(Vec3 const& v) const { return {x + v.x, y + v.y, z + v.z}; }
  constexpr Vec3 operator-(Vec3 const& v) const { return {x - v.x, y - v.y, z - v.z}; }
  constexpr Vec3 operator*(Vec3 const& v) const { return {x * v.x, y * v.y, z * v.z}; }  // component by component
  constexpr Vec3 operator*(T f) const { return {x * f, y * f, z * f}; }
  constexpr Vec3 operator/(T f) const { return {x / f, y / f, z / f}; }
  friend constexpr Vec3 operator*(T f, Vec3 const& v) { return v * f; }
  constexpr Vec3& operator+=(Vec3 const& v) { return *this = *this + v; }
  constexpr Vec3& operator-=(Vec3 const& v) { return *this = *this - v; }
  constexpr Vec3& operator*=(T f) { return *this = *this * f; }
  constexpr Bool operator==(Vec3 const&) const = default;  // exact
  constexpr T GetSquaredLength() const { return x * x + y * y + z * z; }
  T GetLength() const { return std::sqrt(GetSquaredLength()); }
  // the zero vector stays zero
  Vec3 GetNormalized() const {
    T const length = GetLength();
    return length > 0 ? *this / length : *this;
  }
};
// new = unit matrix
template<typename V> struct Mat3 {
  V offset, xAxis = V(1, 0, 0), yAxis = V(0, 1, 0), zAxis = V(0, 0, 1);  // in this order in memory
  // direction: without the offset
  V TransformVector(V const& d) const { return xAxis * d.x + yAxis * d.y + zAxis * d.z; }
  V operator*(V const& p) const { return offset + TransformVector(p); }  // point
  // the right factor is applied first
  Mat3 operator*(Mat3 const& m) const {
    return {*this * m.offset, TransformVector(m.xAxis), TransformVector(m.yAxis), TransformVector(m.zAxis)};
  }
  Mat3 operator~() const;  // inverse, made for Matrix only; a singular matrix gives the unit matrix
  Bool operator==(Mat3 const&) const = default;
};
}
using Vector = maxon::Vec3<Float>;
using Matrix = maxon::Mat3<Vector>;
Float Dot(Vector const&, Vector const&);
Vector Cross(Vector const&, Vector const&);
Matrix MatrixMove(Vector const&);
Matrix MatrixScale(Vector const&);
Matrix HPBToMatrix(Vector const& hpb, Int32 order = 6);  // heading, pitch, bank in radians; 6 is the only order in use
Vector MatrixToHPB(Matrix const&);                       // bank 0 when the pitch is straight up or down
