/*
 * Converts colours between RGB, HSV, sRGB and XYZ, and finds the colour of a glowing body from its
 * temperature. These are free functions without shared state; the hue conversions both work in
 * sectors of 60 degrees, six to the circle.
 */
#include "kestal/Color.h"

namespace Kestal {

Hsv toHsv(Rgb const& c) {
  float largest = std::max({c.r, c.g, c.b}), smallest = std::min({c.r, c.g, c.b});
  float range = largest - smallest;
  if (range <= 0) return {0, 0, largest};
  // The largest channel picks the part of the circle, and the other two place the hue within it.
  // (1, 0, 0.5) gives -0.5, which wraps to 5.5 and so to 330 degrees.
  float sector = largest == c.r   ? (c.g - c.b) / range
                 : largest == c.g ? 2 + (c.b - c.r) / range
                                  : 4 + (c.r - c.g) / range;
  if (sector < 0) sector += 6;
  return {sector * 60, largest > 0 ? range / largest : 0, largest};
}

Rgb toRgb(Hsv const& hsv) {
  // Each channel is the same trapezoid over the hue, shifted. At h = 120 the sectors are 1, 5 and
  // 3 for red, green and blue: green loses nothing, the others lose v · s.
  auto channel = [&](float shift) {
    float sector = std::fmod(hsv.h / 60 + shift, 6.0f);
    if (sector < 0) sector += 6;
    return hsv.v - hsv.v * hsv.s * std::clamp(std::min(sector, 4 - sector), 0.0f, 1.0f);
  };
  return {channel(5), channel(3), channel(1)};
}

float toSrgb(float linear) {
  return linear <= 0.0031308f ? linear * 12.92f : 1.055f * std::pow(linear, 1 / 2.4f) - 0.055f;
}

float powApprox(float base, float exponent) { return base > 0 ? std::pow(base, exponent) : 0; }

Float4 powApprox(Float4 const& base, Float4 const& exponent) {
  Float4 result;
  for (int i = 0; i < 4; ++i) result[i] = powApprox(base[i], exponent[i]);
  return result;
}

Rgb convertXyzToRgb(Pos const& c) {
  return {3.2406f * c.x - 1.5372f * c.y - 0.4986f * c.z, -0.9689f * c.x + 1.8758f * c.y + 0.0415f * c.z,
          0.0557f * c.x - 0.2040f * c.y + 1.0570f * c.z};
}

// Two-sided bell curves that fit the CIE 1931 colour matching functions to about one percent.
static double bell(double nm, double centre, double left, double right) {
  double t = (nm - centre) / (nm < centre ? left : right);
  return std::exp(-t * t / 2);
}

Pos blackbodyColor(float kelvin) {
  // Written as a negation so that NaN gives black too.
  if (!(kelvin > 0)) return {};
  constexpr double secondRadiationConstant = 1.438777e7;  // nm · K
  double x = 0, y = 0, z = 0;
  for (int nm = 380; nm <= 780; nm += 5) {
    // Relative to the longest wavelength, so that the coldest bodies do not vanish in the exponent.
    double exponent = secondRadiationConstant / kelvin;
    // Constant factors may be left out because x and z are divided by y at the end. expm1 keeps
    // its precision where the exponent is small, as for very hot bodies.
    double power = std::pow(780.0 / nm, 5) * std::exp(exponent / 780 - exponent / nm) / -std::expm1(-exponent / nm);
    x += power * (1.056 * bell(nm, 599.8, 37.9, 31.0) + 0.362 * bell(nm, 442.0, 16.0, 26.7) -
                  0.065 * bell(nm, 501.1, 20.4, 26.2));
    y += power * (0.821 * bell(nm, 568.8, 46.9, 40.5) + 0.286 * bell(nm, 530.9, 16.3, 31.1));
    z += power * (1.217 * bell(nm, 437.0, 11.8, 36.0) + 0.681 * bell(nm, 459.0, 26.0, 13.8));
  }
  return {float(x / y), 1, float(z / y)};
}

}
