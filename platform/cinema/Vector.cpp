/*
 * Inverts matrices, multiplies vectors and converts between axes and heading, pitch and bank.
 * MatrixToHPB undoes HPBToMatrix by reading the angles back from the axis components that one
 * writes.
 */
#include "cinema/Vector.h"

#include <algorithm>
#include <cmath>

template<> Matrix Matrix::operator~() const {
  Vector const across = Cross(yAxis, zAxis);
  // Divides by the determinant; when that is zero, f is infinite and the test below catches it.
  Float const f = 1 / Dot(xAxis, across);
  if (!std::isfinite(f)) return {};  // flat, or too small to have an inverse
  Vector const a = across * f, b = Cross(zAxis, xAxis) * f, c = Cross(xAxis, yAxis) * f;  // rows
  Matrix inverse{{}, {a.x, b.x, c.x}, {a.y, b.y, c.y}, {a.z, b.z, c.z}};
  // Needs the inverted axes first. Scale 2 with offset (4,0,0) gives axes of 0.5 and offset
  // (-2,0,0).
  inverse.offset = -inverse.TransformVector(offset);
  return inverse;
}

Float Dot(Vector const& a, Vector const& b) { return a.x * b.x + a.y * b.y + a.z * b.z; }

Vector Cross(Vector const& a, Vector const& b) {
  return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}

Matrix MatrixMove(Vector const& offset) { return {offset}; }

Matrix MatrixScale(Vector const& scale) { return {{}, {scale.x, 0, 0}, {0, scale.y, 0}, {0, 0, scale.z}}; }

Matrix HPBToMatrix(Vector const& hpb, Int32) {
  Float const ch = std::cos(hpb.x), sh = std::sin(hpb.x), cp = std::cos(hpb.y), sp = std::sin(hpb.y);
  Float const cb = std::cos(hpb.z), sb = std::sin(hpb.z);
  Vector const right(ch, 0, sh), up(sh * sp, cp, -ch * sp);  // before the bank turns them
  return {{}, right * cb - up * sb, right * sb + up * cb, {-sh * cp, sp, ch * cp}};
}

Vector MatrixToHPB(Matrix const& matrix) {
  Vector const x = matrix.xAxis.GetNormalized(), y = matrix.yAxis.GetNormalized(), z = matrix.zAxis.GetNormalized();
  // Rounding may push z.y slightly past 1, where asin would return NaN.
  Float const pitch = std::asin(std::clamp(z.y, -1.0, 1.0));
  // With z vertical, heading and bank turn about the same axis, so the whole turn is reported as
  // heading.
  if (std::hypot(z.x, z.z) < 1e-9) return {std::atan2(x.z, x.x), pitch, 0};
  return {std::atan2(-z.x, z.z), pitch, std::atan2(-x.y, y.y)};
}
