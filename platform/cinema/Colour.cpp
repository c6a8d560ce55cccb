/*
 * Applies the sRGB curve in either direction to a colour and converts between RGB and HSV. These
 * are pure functions without shared state; ColorProfileConvert calls TransformColor once per
 * pixel.
 */
#include "cinema/Colour.h"

#include <algorithm>
#include <cmath>

namespace {

Float Encode(Float v) { return v <= 0.0031308 ? v * 12.92 : 1.055 * std::pow(v, 1 / 2.4) - 0.055; }
Float Decode(Float v) { return v <= 0.04045 ? v / 12.92 : std::pow((v + 0.055) / 1.055, 2.4); }

// The curve of positive values, mirrored for negative ones.
Vector PerComponent(Vector const& c, Float (*curve)(Float)) {
  // A power with a fractional exponent is NaN for a negative base, hence the detour over the
  // positive value.
  auto const mirrored = [curve](Float v) { return v < 0 ? -curve(-v) : curve(v); };
  return {mirrored(c.x), mirrored(c.y), mirrored(c.z)};
}

}  // namespace

Vector TransformColor(Vector const& c, Int32 kind) {
  // The view is treated as sRGB, so SrgbToView has nothing to do and falls through to the
  // unchanged colour.
  if (kind == LinearToSrgb || kind == LinearToView) return PerComponent(c, Encode);
  if (kind == SrgbToLinear) return PerComponent(c, Decode);
  return c;
}

Vector RgbToHsv(Vector const& c) {
  Float const value = std::max({c.x, c.y, c.z}), range = value - std::min({c.x, c.y, c.z});
  // Greys have no hue and black no saturation; leaving here also avoids dividing by zero.
  if (range <= 0 || value <= 0) return {0, 0, value};
  Float const sixths = value == c.x   ? (c.y - c.z) / range
                       : value == c.y ? 2 + (c.z - c.x) / range
                                      : 4 + (c.x - c.y) / range;
  // Hues between magenta and red come out negative: (1, 0, 0.5) gives -0.5, which wraps to 5.5 /
  // 6.
  return {(sixths < 0 ? sixths + 6 : sixths) / 6, range / value, value};
}

Vector HsvToRgb(Vector const& hsv) {
  // Only the fraction of the hue counts, so 1 is red like 0.
  Float const sixths = (hsv.x - std::floor(hsv.x)) * 6;
  // distance of the hue from each primary, in sixths of the circle
  auto const component = [&](Float offset) {
    Float const k = std::fmod(offset + sixths, 6.0);
    return hsv.z * (1 - hsv.y * std::clamp(std::min(k, 4 - k), 0.0, 1.0));
  };
  return {component(5), component(3), component(1)};
}
