/*
 * Evaluates and draws directions for hair lobes as a product of two independent distributions, one
 * over the elevation along the fibre and one over the angle around it. getDensity() and sample()
 * have to use the same pair, or the drawn directions would not match their density. setShape() has
 * to fill the lobe first, since the others read the shape back from its general fields.
 */
#include "nubrixcore/src/materials/HairBsdf.h"

#include "nubrixcore/src/materials/Microfacet.h"

namespace Kestal::Nubrix::HairBsdf {
namespace {

using Microfacet::PI;

// Angles along the fibre are measured from its normal plane, angles around it from the outgoing direction.
float getElevation(Dir const& tangent, Dir const& d) { return std::asin(std::clamp(dot(tangent, d), -1.f, 1.f)); }

// Logistic distribution over -pi/2 … pi/2: close to a gaussian, and its integral has an inverse.
struct Logistic {
  float center, scale;
  static float cumulate(float x, float s) { return 1 / (1 + std::exp(-x / s)); }
  float low() const { return cumulate(-PI / 2 - center, scale); }
  float high() const { return cumulate(PI / 2 - center, scale); }
  float getDensity(float x) const {
    // The density is symmetric, so the absolute value changes nothing but keeps exp from
    // overflowing far from the center.
    float e = std::exp(-std::abs(x - center) / scale);
    return e / (scale * (1 + e) * (1 + e) * std::max(high() - low(), 1e-6f));
  }
  float sample(float random) const {
    // Kept off 0 and 1, where the logarithm below has no finite value; u = 0.5 gives the center.
    float u = std::clamp(low() + random * (high() - low()), 1e-6f, 1 - 1e-6f);
    return std::clamp(center - scale * std::log(1 / u - 1), -PI / 2 + 1e-3f, PI / 2 - 1e-3f);
  }
};
Logistic getElevations(Lobe const& lobe, Dir const& outgoing) {
  float center = -getElevation(lobe.tangent, outgoing) + lobe.alphaY;
  return {std::clamp(center, -PI / 2, PI / 2), std::max(lobe.alphaX, 0.01f) * 0.55f};
}

// Around the fibre: cos(phi / 2) / 4 over -pi … pi; light that went through the fibre leaves opposite, twice as narrow.
Path getPath(Lobe const& lobe) { return Path(int(lobe.ior)); }
float getAroundDensity(Path path, float angle) {
  if (path != Path::Transmitted) return std::cos(angle / 2) / 4;
  float fromBack = PI - std::abs(angle);
  return fromBack < PI / 2 ? std::cos(fromBack) / 2 : 0;
}

}

void setShape(Lobe& lobe, Path path, Dir const& tangent, float width, float shift) {
  lobe.tangent = tangent;
  lobe.alphaX = width;
  lobe.alphaY = shift;
  // Borrowed to carry the path; getPath() casts it back.
  lobe.ior = float(int(path));
}

float getDensity(Lobe const& lobe, Dir const& outgoing, Dir const& incoming) {
  Microfacet::Frame frame(lobe.tangent);
  float elevation = getElevation(lobe.tangent, incoming);
  float angle = std::atan2(dot(incoming, frame.y), dot(incoming, frame.x)) -
                std::atan2(dot(outgoing, frame.y), dot(outgoing, frame.x));
  // Brings the difference back to -pi … pi: 1.5 pi becomes -0.5 pi.
  angle -= 2 * PI * std::floor(angle / (2 * PI) + 0.5f);
  // A step in elevation covers less of the sphere near the poles, hence the division by its
  // cosine.
  return getElevations(lobe, outgoing).getDensity(elevation) * getAroundDensity(getPath(lobe), angle) /
         std::max(std::cos(elevation), 1e-3f);
}

Dir sample(Lobe const& lobe, Dir const& outgoing, Vector2 const& random) {
  Microfacet::Frame frame(lobe.tangent);
  float elevation = getElevations(lobe, outgoing).sample(random.x);
  // Inverts the integral of getAroundDensity(): random.y = 0.5 gives the outgoing side, or the
  // opposite one for transmitted light.
  float sine = std::clamp(2 * random.y - 1, -1.f, 1.f);
  float angle = getPath(lobe) == Path::Transmitted ? PI + std::asin(sine) : 2 * std::asin(sine);
  angle += std::atan2(dot(outgoing, frame.y), dot(outgoing, frame.x));
  float across = std::cos(elevation);
  return frame.toWorld({across * std::cos(angle), across * std::sin(angle), std::sin(elevation)});
}

}
