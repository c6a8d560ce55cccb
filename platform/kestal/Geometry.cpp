/*
 * Packs unit directions into two floats and back, normalizes directions, and applies, chains and
 * inverts affine transforms. The packing relies on unit length to leave out z, keeping just its
 * sign, so a direction goes through getNormalized before it is packed.
 */
#include "kestal/Geometry.h"

namespace Kestal {

CompressedNormal::CompressedNormal(Dir const& unit) {
  float scale = 1 / std::sqrt(std::abs(unit.z) + 1);
  p = unit.x * scale;
  // unit.y * scale stays within -1 to 1, so the offset 2 keeps q away from zero and leaves its
  // sign free for z: (0.6, 0, -0.8) gives p = 0.447, q = -2.
  q = unit.y * scale + 2;
  if (unit.z < 0) q = -q;
}

Dir CompressedNormal::toDir() const {
  float b = std::abs(q) - 2;
  // For a unit vector p² + b² is 1 - |z|, so this is |z|: 1 - 0.2 = 0.8.
  float height = 1 - p * p - b * b;
  float scale = std::sqrt(1 + height);
  return {p * scale, b * scale, std::copysign(height, q)};
}

Dir getNormalized(Dir const& dir) {
  Dir d = dir;
  // Components that are not finite outweigh the others: (inf, 5, 0) becomes (1, 0, 0).
  if (!std::isfinite(d.x) || !std::isfinite(d.y) || !std::isfinite(d.z))
    d = {float(!std::isfinite(d.x)), float(!std::isfinite(d.y)), float(!std::isfinite(d.z))};
  float squared = dot(d, d);
  // Finite numbers may overflow when squared: (3e30, 4e30, 0) is first reduced to (0.75, 1, 0).
  if (std::isinf(squared)) {
    float largest = std::max({std::abs(d.x), std::abs(d.y), std::abs(d.z)});
    d = {d.x / largest, d.y / largest, d.z / largest};
    squared = dot(d, d);
  }
  // Too short to hold a direction; zero becomes (1, 0, 0).
  if (squared < 1.1920929e-7f) {
    d.x = 1;
    squared = dot(d, d);
  }
  if (std::abs(squared - 1) < 1e-4f) return d;
  return d * (1 / std::sqrt(squared));
}

Pos AffineTm::transformPoint(Pos const& p) const {
  auto row = [&](int i) { return m[i][0] * p.x + m[i][1] * p.y + m[i][2] * p.z + m[i][3]; };
  return {row(0), row(1), row(2)};
}

Dir AffineTm::transformDir(Dir const& d) const {
  auto row = [&](int i) { return m[i][0] * d.x + m[i][1] * d.y + m[i][2] * d.z; };
  return {row(0), row(1), row(2)};
}

AffineTm AffineTm::operator*(AffineTm const& right) const {
  AffineTm result;
  for (int i = 0; i < 3; ++i)
    for (int j = 0; j < 4; ++j) {
      result.m[i][j] = m[i][0] * right.m[0][j] + m[i][1] * right.m[1][j] + m[i][2] * right.m[2][j];
      // The implied fourth row is 0 0 0 1, so only this column receives the left translation.
      if (j == 3) result.m[i][j] += m[i][3];
    }
  return result;
}

AffineTm AffineTm::inverse() const {
  auto cofactor = [&](int row, int column) {
    // Cyclic indices already give each cofactor its sign.
    int r1 = (row + 1) % 3, r2 = (row + 2) % 3, c1 = (column + 1) % 3, c2 = (column + 2) % 3;
    return double(m[r1][c1]) * m[r2][c2] - double(m[r1][c2]) * m[r2][c1];
  };
  double determinant = m[0][0] * cofactor(0, 0) + m[0][1] * cofactor(0, 1) + m[0][2] * cofactor(0, 2);
  double scale = determinant ? 1 / determinant : 0;
  AffineTm result;
  for (int i = 0; i < 3; ++i) {
    double translation = 0;
    for (int j = 0; j < 3; ++j) {
      // Row and column are swapped here: the inverse is the transposed cofactor matrix over the
      // determinant.
      double value = cofactor(j, i) * scale;
      result.m[i][j] = float(value);
      translation -= value * m[j][3];
    }
    result.m[i][3] = float(translation);
  }
  return result;
}

}
