/*
 * Turns the reflection and refraction settings of a material into constants or maps that the core
 * can evaluate. The factories read the layer's slots through the ChannelReader; glossiness and
 * anisotropy then go through read, which wraps a texture in a map or converts a plain number at
 * once. ReflectionColorMap joins several inputs and uses one formula, combine, both for folding
 * constants and for shading. ReflectionCoverMap splits the colour of a covering layer into a tint
 * and a share of the light.
 */
#include "materials/maps/CinemaMaterialMaps.h"

#include <algorithm>
#include <cmath>

#include "materials/utils/CinemaMaterialParameters.h"
#include "tintora/MapMath.h"

namespace Kestal::Nubrix {

namespace {

using CinemaMaterial::Layer;

ColorOrMap simplify(C4DColorMixedMapSlot const& slot) {
  return slot.toColorOrMap(C4DColorMixedMapSlot::ConversionFlag::Simplify);
}

// The map over a texture; without one, what it would answer.
template<class Map> MaterialMapSlot read(C4DColorMixedMapSlot const& slot) {
  // The white factor leaves the map's answer as it is. Without a texture the conversion is done
  // once, here, on the mean of the colour, and no map is created.
  if (slot.mMap) return MaterialMapSlot(Rgb(1, 1, 1), makeEntity<Map>(simplify(slot)));
  return Map::readNumber(slot.mColor.getMean());
}

}

// --- RefractionMap

Rgb RefractionMap::readColor(Rgb const& color, float mono) {
  // Each channel is scaled by mono and then takes the eighth root, which lifts dark values
  // strongly: 1/256 becomes about 0.5. The fourth lane is filled but not read.
  constexpr float EXPONENT = 0.125f;
  Float4 const result = powApprox(Float4{{color.r * mono, color.g * mono, color.b * mono, 1}},
                                  Float4{{EXPONENT, EXPONENT, EXPONENT, EXPONENT}});
  return {result[0], result[1], result[2]};
}

// --- ReflectionGlossinessMap

float ReflectionGlossinessMap::readNumber(float roughness) { return 1 - std::sqrt(std::max(roughness, 0.f)); }
// Each channel is converted by itself: a roughness of 0.25 becomes 1 - 0.5 = 0.5. A negative
// roughness counts as 0, so that the root stays defined.
Rgb ReflectionGlossinessMap::readColor(Rgb const& color, float) {
  return {readNumber(color.r), readNumber(color.g), readNumber(color.b)};
}
MaterialMapSlot ReflectionGlossinessMap::makeColorOrMap(Layer const& layer, ChannelReader const& channels) {
  return read<ReflectionGlossinessMap>(channels.readNumber(layer.roughness));
}

// --- ReflectionAnisotropyMap

float ReflectionAnisotropyMap::readNumber(float a) { return 0.5f + 0.1f * a + 0.3f * a * a; }
// The curve is applied to the mean of the channels, as read does for a constant: 0 gives 0.5 and 1
// gives 0.9.
Rgb ReflectionAnisotropyMap::readColor(Rgb const& color, float) { return MapMath::grey(readNumber(color.getMean())); }
MaterialMapSlot ReflectionAnisotropyMap::makeColorOrMap(Layer const& layer, ChannelReader const& channels) {
  return read<ReflectionAnisotropyMap>(channels.readNumber(layer.anisotropy, MapSlotType::TextureTimesColor));
}

// --- ReflectionColorMap

MaterialMapSlot ReflectionColorMap::makeColorOrMap(Layer const& layer, ChannelReader const& channels) {
  BaseContainer const& c = channels.getParameters();
  auto map = makeEntity<ReflectionColorMap>(
      simplify(channels.readColor(layer.color)), simplify(channels.readAmounts(layer.mask)),
      simplify(channels.readNumber(layer.specular)), simplify(channels.readNumber(layer.reflection)));
  // Once either flag is set, the colour channel supplies the colour, and combine uses the layer's
  // own colour only as a number that scales it.
  if (c.GetBool(layer.takesColor[0]) || c.GetBool(layer.takesColor[1]))
    map->setBaseColor(simplify(channels.readColor(CinemaMaterial::Color)));
  // Just one brightness applies, that of the larger value; when both are equal, that of the
  // reflection. Textures in the two slots play no part in this choice.
  bool const isSpecular = c.GetFloat(layer.specular.value) > c.GetFloat(layer.reflection.value);
  map->setReflectionBrightness(
      float(c.GetFloat(isSpecular ? CinemaMaterial::SpecularBrightness : CinemaMaterial::ReflectionBrightness)));
  return MaterialMapSlot(Rgb(1, 1, 1), map);
}

template<class GetColor, class GetNumber>
Rgb ReflectionColorMap::combine(GetColor getColor, GetNumber getNumber) const {
  // The limit comes before the brightness, so the product may exceed 1: strengths of 0.3 and 0.8
  // with a brightness of 1.5 give 1.2.
  float const strength = std::clamp(std::max(getNumber(mStrength1), getNumber(mStrength2)), 0.f, 1.f) * mBrightness;
  // Leaving here spares the evaluation of the colour and mask inputs.
  if (strength == 0) return {};
  Rgb const color = mBaseColor ? getColor(*mBaseColor) * getNumber(mColor) : getColor(mColor);
  return color * getColor(mMask) * strength;
}

Optional<OptimizedMap> ReflectionColorMap::tryToOptimize() const {
  if (mColor.map || mMask.map || mStrength1.map || mStrength2.map || (mBaseColor && mBaseColor->map)) return {};
  Rgb const color = combine([](auto const& constant) { return constant.constantColor.getRgb(); },
                            [](auto const& constant) { return constant.constantMono.value; });
  // The number is 0 because evalMonoImpl answers 0 too; both must change together.
  return OptimizedMap{{color, 1}, {0, 1}, {}};
}

RgbAlpha ReflectionColorMap::evalColorImpl(IShadeContext const& context, MapCache* cache) const {
  return {combine([&](auto const& input) { return input.evalColor(context, cache).getRgb(); },
                  [&](auto const& input) { return input.evalMono(context, cache).value; }),
          1};
}

// --- ReflectionCoverMap

RgbAlpha ReflectionCoverMap::evalColorImpl(IShadeContext const& context, MapCache* cache) const {
  // Dividing by the largest channel keeps the hue and leaves the intensity to evalMonoImpl: (0.2,
  // 0.4, 0.1) becomes (0.5, 1, 0.25). Black stays black instead of being divided by 0.
  Rgb const color = mColor.evalColor(context, cache);
  float const largest = MapMath::largest(color);
  return {largest > 0 ? color * (1 / largest) : Rgb(), 1};
}

MonoAlpha ReflectionCoverMap::evalMonoImpl(IShadeContext const& context, MapCache* cache) const {
  float const largest = MapMath::largest(mColor.evalColor(context, cache)), ior = mIor.evalMono(context, cache);
  // From this index of refraction on, the angle no longer matters and the largest channel alone is
  // the share.
  if (ior >= CinemaMaterial::MIRROR) return {MapMath::clamp01(largest), 1};
  float const cosine = dot(context.getNormal(NormalType::Shading), context.getRay().direction);
  return {MapMath::clamp01(largest * MapMath::getFresnel(cosine, ior)), 1};
}

}
