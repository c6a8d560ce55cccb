/*
 * Converts colours between RGB and hue, saturation and lightness, and builds the shading
 * adjustments on that. ShiftHsl goes out through RgbToHsl, moves the three values and comes back
 * through HslToRgb, while contrast works directly on RGB around mid-grey. Nothing here keeps
 * state.
 */
#include "cinema/src/nodes/ColourMath.h"

#include <algorithm>
#include <numbers>

Float Lightness(Vector const& c) { return (std::max({c.x, c.y, c.z}) + std::min({c.x, c.y, c.z})) / 2; }

Vector RgbToHsl(Vector const& c) {
  Float const high = std::max({c.x, c.y, c.z}), low = std::min({c.x, c.y, c.z}), range = high - low;
  Float const lightness = (high + low) / 2;
  if (range <= 0) return {0, 0, lightness};
  // The widest range this lightness allows. Outside 0..1 it can drop to zero or below, as for (2,
  // 1, 1), and saturation then becomes 0.
  Float const reach = 1 - std::abs(2 * lightness - 1);
  Float hue = high == c.x ? (c.y - c.z) / range : high == c.y ? (c.z - c.x) / range + 2 : (c.x - c.y) / range + 4;
  hue /= 6;
  // Taking off the floor wraps a negative hue: (1, 0, 0.5) gives -0.5 / 6, which becomes about
  // 0.917.
  return {hue - std::floor(hue), reach > 0 ? range / reach : 0, lightness};
}

Vector HslToRgb(Vector const& hsl) {
  Float const range = hsl.y * (1 - std::abs(2 * hsl.z - 1));
  auto const component = [&](Float shift) {
    // For hue 0, red gets place 0 and the full +0.5, green gets place 4 and -0.5.
    Float const place = (hsl.x + shift - std::floor(hsl.x + shift)) * 6;
    return hsl.z + range * (std::clamp(std::abs(place - 3) - 1, 0.0, 1.0) - 0.5);
  };
  return {component(0), component(2.0 / 3), component(1.0 / 3)};
}

Vector ShiftHsl(Vector const& colour, Float hue, Float saturation, Float lightness, Bool greyFirst) {
  // Returning early also spares colours above 1 the clamping below.
  if (hue == 0 && saturation == 0 && lightness == 0 && !greyFirst) return colour;
  Vector hsl = RgbToHsl(colour);
  // With hue and saturation at 0, the shifts below act as absolute values and tint the grey.
  if (greyFirst) hsl = {0, 0, (colour.x + colour.y + colour.z) / 3};
  hsl.x += hue / (2 * std::numbers::pi);
  hsl.y = std::clamp(hsl.y + saturation, 0.0, 1.0);
  hsl.z = std::clamp(hsl.z + lightness, 0.0, 1.0);
  return HslToRgb(hsl);
}

// The slope around mid-grey: -1 gives 0, a flat grey, 0 gives 1, no change, and 1 gives 3.
Float ContrastFactor(Float contrast) { return contrast < 0 ? 1 + contrast : 1 + 2 * contrast; }

Vector AdjustContrast(Vector const& colour, Float brightness, Float contrast) {
  Vector const half(0.5, 0.5, 0.5), bright = colour + Vector(brightness, brightness, brightness);
  return half + (bright - half) * ContrastFactor(contrast);
}

Vector Clamp01(Vector const& c) {
  return {std::clamp(c.x, 0.0, 1.0), std::clamp(c.y, 0.0, 1.0), std::clamp(c.z, 0.0, 1.0)};
}
