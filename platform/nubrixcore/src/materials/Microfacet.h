#pragma once

#include <numbers>

#include "kestal/Color.h"

// GGX microfacets with height-correlated masking and the Fresnel equations. Directions are unit and point away from the
// surface; local frames have the normal as z.
namespace Kestal::Nubrix::Microfacet {

inline constexpr float PI = std::numbers::pi_v<float>;

struct Frame {
  Dir x, y, z;
  explicit Frame(Dir const& n) : z(n) {
    // Two axes without a branch on the normal's direction (Duff et al. 2017).
    float sign = std::copysign(1.f, n.z), a = -1 / (sign + n.z), b = n.x * n.y * a;
    x = {1 + sign * n.x * n.x * a, sign * b, -sign * n.x};
    y = {b, sign + n.y * n.y * a, -n.y};
  }
  // x as close to the tangent as the normal allows
  Frame(Dir const& n, Dir const& tangent) : Frame(n) {
    Dir across = tangent - n * dot(tangent, n);
    float length = dot(across, across);
    if (!(length > 1e-12f)) return;
    x = across * (1 / std::sqrt(length));
    y = cross(n, x);
  }
  Dir toLocal(Dir const& d) const { return {dot(d, x), dot(d, y), dot(d, z)}; }
  Dir toWorld(Dir const& d) const { return x * d.x + y * d.y + z * d.z; }
};

inline Dir normalized(Dir const& d) { return d * (1 / std::sqrt(std::max(dot(d, d), 1e-30f))); }
inline Dir reflected(Dir const& d, Dir const& n) { return n * (2 * dot(d, n)) - d; }

// Share of light that an even boundary reflects; eta = index on the far side / index on the near side.
inline float fresnel(float cosine, float eta) {
  if (eta >= 100) return 1;
  float c = std::min(std::abs(cosine), 1.f), t = eta * eta - 1 + c * c;
  if (t <= 0) return 1;
  float g = std::sqrt(t), a = (g - c) / (g + c), b = (c * (g + c) - 1) / (c * (g - c) + 1);
  return 0.5f * a * a * (1 + b * b);
}

inline float shadowing(Dir const& v, float ax, float ay) {  // Smith's lambda
  float z2 = v.z * v.z;
  return z2 > 0 ? 0.5f * (std::sqrt(1 + (ax * ax * v.x * v.x + ay * ay * v.y * v.y) / z2) - 1) : 1e10f;
}
inline float getDistribution(Dir const& h, float ax, float ay) {
  float x = h.x / ax, y = h.y / ay, s = x * x + y * y + h.z * h.z;
  return 1 / (PI * ax * ay * s * s);
}
// Density of the visible normals h around a viewer v.
inline float getVisibleDensity(Dir const& v, Dir const& h, float ax, float ay) {
  return std::max(dot(v, h), 0.f) * getDistribution(h, ax, ay) / ((1 + shadowing(v, ax, ay)) * v.z);
}
// Masking of both directions given that the viewer's is in the density already.
inline float getMaskingWeight(Dir const& v, Dir const& l, float ax, float ay) {
  float viewer = shadowing(v, ax, ay);
  return (1 + viewer) / (1 + viewer + shadowing(l, ax, ay));
}
// Heitz 2018
inline Dir sampleVisibleNormal(Dir const& v, float ax, float ay, Vector2 const& random) {
  Dir stretched = normalized({ax * v.x, ay * v.y, v.z});
  float across = stretched.x * stretched.x + stretched.y * stretched.y;
  Dir t1 = across > 0 ? Dir(-stretched.y, stretched.x, 0) * (1 / std::sqrt(across)) : Dir(1, 0, 0);
  Dir t2 = cross(stretched, t1);
  float radius = std::sqrt(random.x), angle = 2 * PI * random.y;
  float p1 = radius * std::cos(angle), p2 = radius * std::sin(angle), s = 0.5f * (1 + stretched.z);
  p2 = (1 - s) * std::sqrt(std::max(1 - p1 * p1, 0.f)) + s * p2;
  Dir n = t1 * p1 + t2 * p2 + stretched * std::sqrt(std::max(1 - p1 * p1 - p2 * p2, 0.f));
  return normalized({ax * n.x, ay * n.y, std::max(n.z, 1e-6f)});
}

inline Dir sampleCosine(Vector2 const& random) {
  float radius = std::sqrt(random.x), angle = 2 * PI * random.y;
  return {radius * std::cos(angle), radius * std::sin(angle), std::sqrt(std::max(1 - random.x, 0.f))};
}

// Fabric: normals that stand away from the surface (inverted gaussian), without masking.
inline constexpr float LEAST_SHEEN_ROUGHNESS = 0.05f;
inline float getSheenValue(float cosOut, float cosIn, float cosHalf, float roughness) {
  float inverse = 1 / std::max(roughness, LEAST_SHEEN_ROUGHNESS),
        sine = std::sqrt(std::max(1 - cosHalf * cosHalf, 0.f));
  float distribution = (2 + inverse) * std::pow(sine, inverse) / (2 * PI);
  return distribution / (4 * std::max(cosOut + cosIn - cosOut * cosIn, 1e-4f));
}

// Directional albedos that keep layers from sending on more light than they get; tables made at the first use.
float getGgxAlbedo(float cosine, float alpha);                // without Fresnel: below 1 where masking swallows light
float getMeanGgxAlbedo(float alpha);                          // the same over light from all sides
float getMeanFresnel(float cosine, float alpha, float eta);   // mean Fresnel term over the reflected light
float getFacetFresnel(float cosine, float alpha, float eta);  // the same over all light that comes to the facets
float getSheenAlbedo(float cosine, float roughness);          // may be above 1 at the edge

}
