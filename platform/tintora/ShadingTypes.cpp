/*
 * Converts colours between linear RGB and the light shaders' space with a matrix and its inverse.
 * The inverse is computed from the matrix at compile time, so changing the matrix keeps both
 * directions in step.
 */
#include "tintora/ShadingTypes.h"

namespace Kestal {
namespace {

// linear RGB to the light shaders' colour space
constexpr float LIGHT_TO_WIDE[3][3] = {{0.5589849f, 0.35953513f, 0.00001391159f},
                                       {0.09372974f, 0.85622495f, 0.07109456f},
                                       {0.01867498f, 0.09677353f, 1.2241799f}};

struct Inverse {
  float m[3][3];
};
// Cofactors over the determinant, in double to limit rounding. A singular matrix would divide by
// zero and fail to compile.
constexpr Inverse invert(float const (&a)[3][3]) {
  Inverse result{};
  double determinant = 0;
  for (int i = 0; i < 3; ++i)
    determinant += double(a[0][i]) *
                   (double(a[1][(i + 1) % 3]) * a[2][(i + 2) % 3] - double(a[1][(i + 2) % 3]) * a[2][(i + 1) % 3]);
  for (int row = 0; row < 3; ++row)
    for (int column = 0; column < 3; ++column) {
      // Rows follow `column` and columns follow `row`, which transposes; the cyclic order supplies
      // the cofactor signs.
      int r1 = (column + 1) % 3, r2 = (column + 2) % 3, c1 = (row + 1) % 3, c2 = (row + 2) % 3;
      result.m[row][column] = float((double(a[r1][c1]) * a[r2][c2] - double(a[r1][c2]) * a[r2][c1]) / determinant);
    }
  return result;
}
constexpr Inverse WIDE_TO_LIGHT = invert(LIGHT_TO_WIDE);

}

WideRGB lightToWide(Rgb const& c) {
  auto const& m = LIGHT_TO_WIDE;
  return {{m[0][0] * c.r + m[0][1] * c.g + m[0][2] * c.b, m[1][0] * c.r + m[1][1] * c.g + m[1][2] * c.b,
           m[2][0] * c.r + m[2][1] * c.g + m[2][2] * c.b, 0}};
}

Rgb wideToLight(WideRGB const& w) {
  auto const& m = WIDE_TO_LIGHT.m;
  return {m[0][0] * w.v[0] + m[0][1] * w.v[1] + m[0][2] * w.v[2],
          m[1][0] * w.v[0] + m[1][1] * w.v[1] + m[1][2] * w.v[2],
          m[2][0] * w.v[0] + m[2][1] * w.v[1] + m[2][2] * w.v[2]};
}

// White converts to about 0.919, 1.021, 1.340. Dividing by it keeps a white reflectance at 1 in
// each channel, so it neither tints nor adds light.
WideRGB reflectanceToWide(Rgb const& c) {
  WideRGB white = lightToWide({1, 1, 1}), wide = lightToWide(c);
  return {{wide.v[0] / white.v[0], wide.v[1] / white.v[1], wide.v[2] / white.v[2], 0}};
}

}
