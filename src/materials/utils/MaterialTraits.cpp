/*
 * Decides from channel parameters alone whether a material looks like glass or gives off light.
 * The glass test reads the host's colours, makes them linear, scales them by their brightness and
 * estimates how much light is left for refraction after reflection. Both host checks answer false
 * for null and for other material types.
 */
#include "materials/utils/MaterialTraits.h"

#include <algorithm>
#include <cmath>

#include "cinema/Colour.h"
#include "cinema/NodeTypes.h"
#include "utils/ColorSpace.h"

namespace Kestal::Nubrix {

namespace {

// Unpolarised reflectance, averaged over four angles.
float getMeanReflectance(float ior) {
  float sum = 0;
  constexpr float COSINES[] = {1, 0.923f, 0.7f, 0.382f};
  for (float const cosine : COSINES) {
    // Snell's law. A negative value means total reflection, which needs an ior below 1; isGlass
    // clamps to 1 before it calls.
    float const refractedSquared = 1 - (1 - cosine * cosine) / (ior * ior);
    if (refractedSquared < 0) {
      sum += 1;
      continue;
    }
    float const refracted = std::sqrt(refractedSquared);
    // At cosine 1 and ior 1.5 both terms square to 0.04, the familiar 4 percent of glass.
    float const s = (cosine - ior * refracted) / (cosine + ior * refracted);
    float const p = (refracted - ior * cosine) / (refracted + ior * cosine);
    sum += 0.5f * (s * s + p * p);
  }
  return sum / std::size(COSINES);
}

BaseContainer const* getStandardMaterial(BaseMaterial* material) {
  return material && material->GetType() == NodeType::StandardMaterial ? material->GetDataInstance() : nullptr;
}

}

bool isGlass(double ior, ::Vector const& reflection, ::Vector const& refraction) {
  constexpr float VISIBLE = 0.05f;
  float const reflected = float(std::max({reflection.x, reflection.y, reflection.z}));
  float const refracted = float(std::max({refraction.x, refraction.y, refraction.z}));
  // An ior of 1 reflects nothing, so there the refraction colour alone has to exceed 0.05.
  return (1 - reflected * getMeanReflectance(std::max(float(ior), 1.f))) * refracted > VISIBLE;
}

bool isCinemaGlassMaterial(BaseMaterial* material) {
  constexpr Int32 TRANSPARENCY = 2, IOR = 1005;
  BaseContainer const* const container = getStandardMaterial(material);
  // The container test comes first because it also covers a null material.
  if (!container || !material->GetChannelState(TRANSPARENCY)) return false;
  bool const isDisplay = hasDisplayColors(InitRenderStruct(material->GetDocument()));
  auto const getColour = [&](Int32 colour, Int32 brightness) {
    ::Vector const value = container->GetVector(colour);
    return (isDisplay ? TransformColor(value, SrgbToLinear) : value) * container->GetFloat(brightness);
  };
  return isGlass(container->GetFloat(IOR), getColour(2500, 2501), getColour(2400, 2401));
}

bool isCinemaLightEmitingMaterial(BaseMaterial* material) {
  constexpr Int32 LUMINANCE = 1;
  return getStandardMaterial(material) && material->GetChannelState(LUMINANCE);
}

}
