#pragma once

#include <cmath>
#include <numbers>

#include "tintora/IMap.h"
#include "tintora/ShadeContext.h"

// Small arithmetic that the maps of this folder share.
namespace Kestal::MapMath {

inline constexpr float PI = std::numbers::pi_v<float>;

inline float clamp01(float v) { return v > 0 ? (v < 1 ? v : 1) : 0; }  // NaN gives 0
inline float mix(float a, float b, float t) { return a + (b - a) * t; }
inline Rgb mix(Rgb const& a, Rgb const& b, float t) { return a * (1 - t) + b * t; }
inline Dir mix(Dir const& a, Dir const& b, float t) { return a * (1 - t) + b * t; }
inline RgbAlpha mix(RgbAlpha const& a, RgbAlpha const& b, float t) {
  return {mix(a.getRgb(), b.getRgb(), t), a.a * (1 - t) + b.a * t};
}
inline MonoAlpha mix(MonoAlpha const& a, MonoAlpha const& b, float t) {
  return {a.value * (1 - t) + b.value * t, a.alpha * (1 - t) + b.alpha * t};
}

inline float finite(float v) { return std::isfinite(v) ? v : 0; }
inline RgbAlpha finite(RgbAlpha const& c) { return {{finite(c.r), finite(c.g), finite(c.b)}, finite(c.a)}; }
inline MonoAlpha finite(MonoAlpha const& m) { return {finite(m.value), finite(m.alpha)}; }
inline Dir finite(Dir const& d) { return std::isfinite(d.x + d.y + d.z) ? d : Dir(); }

inline Rgb grey(float v) { return {v, v, v}; }
inline MonoAlpha meanOf(RgbAlpha const& c) { return {(c.r + c.g + c.b) / 3, c.a}; }
inline float largest(Rgb const& c) { return std::max(std::max(c.r, c.g), c.b); }
// Of stored colours, as image programs weigh them.
inline float brightness(Rgb const& c) { return 0.299f * c.r + 0.587f * c.g + 0.114f * c.b; }
inline float luminance(Rgb const& c) { return 0.2126f * c.r + 0.7152f * c.g + 0.0722f * c.b; }

inline Dir normalized(Dir const& d) {
  float length = getLength(d);
  return length > 0 ? d * (1 / length) : d;
}

// How much a function of a height changes with it. Looks towards the middle of all heights: black and white may be
// where the function ends.
template<class F> float getSlope(float height, F const& f) {
  constexpr float STEP = 0.004f;
  float const next = height + (height > 0.5f ? -STEP : STEP);
  return (f(next) - f(height)) / (next - height);
}

// Share of unpolarised light that an even boundary reflects.
inline float getFresnel(float cosine, float ior) {
  float c = std::min(std::abs(cosine), 1.f), t = ior * ior - 1 + c * c;
  if (!(t > 0)) return 1;
  float g = std::sqrt(t), a = (g - c) / (g + c), b = (c * (g + c) - 1) / (c * (g - c) + 1);
  return clamp01(a * a * (1 + b * b) / 2);
}

// Completes a unit direction to a frame of three that stand square on each other.
struct Frame {
  Dir u, v, axis;
  explicit Frame(Dir const& axis) : axis(axis) {
    float const side = std::copysign(1.f, axis.z), a = -1 / (side + axis.z), b = axis.x * axis.y * a;
    u = {1 + side * axis.x * axis.x * a, side * b, -side * axis.x};
    v = {b, side + axis.y * axis.y * a, -axis.y};
  }
  Dir toWorld(float x, float y, float z) const { return u * x + v * y + axis * z; }
};

// Well mixed 32 bits from three cell numbers and a seed.
inline uint32_t hashCell(int x, int y, int z, uint32_t seed = 0) {
  uint32_t h = uint32_t(x) * 0x8da6b343u ^ uint32_t(y) * 0xd8163841u ^ uint32_t(z) * 0xcb1ab31fu ^ seed * 0x9e3779b9u;
  h ^= h >> 16;
  h *= 0x7feb352du;
  h ^= h >> 15;
  h *= 0x846ca68bu;
  return h ^ h >> 16;
}
// Colours that tell ids apart; images and masks rely on the exact values.
inline uint64_t addHashByte(uint64_t h, uint8_t byte) {
  h = (h ^ byte * 0x100000001ull) * 0x100000001b3ull;
  h ^= h >> 12;
  h ^= h << 25;
  return h ^ h >> 27;
}
inline Rgb hashColor(uint64_t id) {
  uint64_t h = 0xcbf29ce484222325ull;
  for (int i = 0; i < 64; i += 8) h = addHashByte(h, uint8_t(id >> i));
  return Rgb(float(h & 0xff), float(h >> 8 & 0xff), float(h >> 16 & 0xff)) * (1 / 255.f);
}
inline uint64_t hashText(StringView text) {
  uint64_t h = 0xcbf29ce484222325ull;
  for (wchar_t c : text)
    for (int i = 0; i < 32; i += 8) h = addHashByte(h, uint8_t(uint32_t(c) >> i));
  return h;
}
inline float toUnit(uint32_t bits) { return float(bits >> 8) * 0x1p-24f; }

}
