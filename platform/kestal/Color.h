#pragma once

#include "kestal/Geometry.h"

namespace Kestal {

// == looks at r, g, b; images keep alpha in a
struct alignas(16) Rgb {
  float r = 0, g = 0, b = 0, a = 0;
  constexpr Rgb() = default;
  constexpr Rgb(float r, float g, float b, float a = 0) : r(r), g(g), b(b), a(a) {}
  bool operator==(Rgb const& o) const { return r == o.r && g == o.g && b == o.b; }
  Rgb operator+(Rgb const& o) const { return {r + o.r, g + o.g, b + o.b, a + o.a}; }
  Rgb operator-(Rgb const& o) const { return {r - o.r, g - o.g, b - o.b, a - o.a}; }
  Rgb operator*(Rgb const& o) const { return {r * o.r, g * o.g, b * o.b, a * o.a}; }
  Rgb operator*(float f) const { return {r * f, g * f, b * f, a * f}; }
  float getMean() const { return (r + g + b) / 3; }
};
// what a map answers
struct alignas(16) RgbAlpha {
  float r = 0, g = 0, b = 0, a = 0;
  RgbAlpha() = default;
  RgbAlpha(Rgb const& color, float alpha) : r(color.r), g(color.g), b(color.b), a(alpha) {}
  Rgb getRgb() const { return {r, g, b}; }
};
struct MonoAlpha {
  float value = 0, alpha = 0;
};
// h in degrees 0 … 360
struct Hsv {
  float h = 0, s = 0, v = 0;
  bool operator==(Hsv const&) const = default;
};
Hsv toHsv(Rgb const&);
Rgb toRgb(Hsv const&);
float toSrgb(float linear);                   // 0 … 1 in, 0 … 1 out
float powApprox(float base, float exponent);  // std::pow; a base of 0 or less gives 0
Float4 powApprox(Float4 const&, Float4 const&);
Rgb convertXyzToRgb(Pos const&);  // linear sRGB; colours outside it have negative parts
Pos blackbodyColor(float kelvin);  // CIE 1931 XYZ, Planck's law summed over 380 … 780 nm, y = 1; black for kelvin ≤ 0

}
