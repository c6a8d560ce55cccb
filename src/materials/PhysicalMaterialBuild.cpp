// The physical material as core data.
#include <algorithm>

#include "cinema/BaseShader.h"
#include "cinema/NodeTypes.h"
#include "conversion/ContainerConverter.h"
#include "materials/PhysicalMaterial.h"
#include "materials/PhysicalMaterialParameters.h"
#include "materials/utils/ChannelReader.h"
#include "renderer/MaterialPool.h"
#include "utils/Converter.h"

namespace Kestal::Nubrix {

using namespace PhysicalMaterialParameter;

// What is switched off keeps the core's defaults.
RawMaterialData PhysicalMaterial::buildMaterial(BaseMaterial* material, MaterialPool* pool, BaseThread* thread) const {
  // Gathers the settings in two places, data for the physical ones and common for those that come
  // from ContainerConverter, and joins both to result only at the end. A material without
  // parameters therefore gives a result without data. PhysicalMaterial::importMaterial goes the
  // other way, so a change of ranges, units or conditions here needs its counterpart there.
  RawMaterialData result;
  BaseContainer const* const parameters = getParameters(material);
  if (!parameters) return result;
  BaseContainer const& c = *parameters;
  ChannelReader const channels(*pool, c, thread);
  // The complex indices are plain vectors with neither level nor texture, so they are read past
  // the ChannelReader.
  auto const readColor = [&](Int32 id) { return MaterialMapSlot(Converter::toRgb(c.GetVector(id))); };
  auto const readNumber = [&](ValueChannel const& channel) {
    return channels.readNumber(channel, MapSlotType::TextureTimesColor);
  };
  auto const readBump = [&](Int32 texture, Int32 strength) {
    return parseC4DBumpSlot(*pool, ContainerWrapper(material), texture, strength, thread);
  };
  PhysicalMtlData data;
  CommonMtlData common = ContainerConverter::toMtlData(*material);
  result.setVisibilityFromContainer(c);
  data.alphaInteraction = AlphaInteraction(c.GetInt32(Alpha));
  // The comparison gives 0 for AsRoughness and 1 for every other stored number, so no value
  // outside the two modes reaches the core.
  data.roughnessMode = PhysicalMtlData::RoughnessMode(c.GetInt32(RoughnessMode) != AsRoughness);
  data.thinWalled = bool(c.GetBool(ThinWalled));

  // Metal, something else, or both by a texture.
  EntityHolder<IMap> const metalness = channels.readNumber({0, MetalnessTexture}).mMap;
  // A texture overrules MetalMode: with one, the surface can be metal even if IsNonMetal is
  // stored. Without metal the complex index is ignored, although its switch may still be on.
  bool const canBeMetal = metalness || c.GetInt32(MetalMode) == IsMetal;
  bool const hasComplexIor = canBeMetal && c.GetBool(ComplexIorOn);
  data.metalness = metalness ? MaterialMapSlot(Rgb(1, 1, 1), metalness) : MaterialMapSlot(canBeMetal ? 1.f : 0.f);
  // Complex indices replace the base colour only on pure metal. With a metalness texture both are
  // read, since the parts that are not metal still need the colour.
  if (metalness || !hasComplexIor) data.baseColor = channels.readColor(BaseColor);
  if (hasComplexIor) {
    data.metalReflectionMode = PhysicalMtlData::MetalReflection::Mode::ComplexIor;
    data.complexIorN = readColor(ComplexIorN);
    data.complexIorK = readColor(ComplexIorK);
  } else if (canBeMetal) {
    data.edgeColor = channels.readColor(EdgeColor);
  }

  // The surface. The core has anisotropy from 0 to 1, and rotation in turns.
  bool const isSpecular = c.GetInt32(IorMode) == AsSpecular;
  // One IorMode governs base and coating, so both indices are read with this same type.
  MapSlotType const iorType = isSpecular ? MapSlotType::TextureTimesColor : MapSlotType::WhiteToValue;
  C4DColorMixedMapSlot anisotropy = channels.readNumber(Anisotropy);
  // Maps -1 to 0, 0 to 0.5 and 1 to 1. Only the colour is changed here, not the map.
  anisotropy.mColor = (anisotropy.mColor + Rgb(1, 1, 1)) * 0.5f;
  data.baseRoughness = readNumber(BaseRoughness);
  data.anisotropy = anisotropy;
  // Degrees become turns: 90 gives 0.25.
  data.anisotropyRotation = channels.readNumber(AnisotropyRotation).scaleColor(1 / 360.f);
  data.anisotropyMode = BsdfAnisotropyMode(c.GetInt32(AnisotropyDirection));
  data.anisotropyIndex = c.GetInt32(AnisotropyUvwSet);
  data.iorMode = PhysicalMtlData::IorMode(isSpecular);
  data.baseIor = channels.readIor(BaseIor, iorType);
  if (c.GetBool(BaseBumpOn)) data.baseBump = readBump(BaseBumpTexture, BaseBumpStrength);

  // What lies on it.
  if (c.GetBool(CoatingOn)) {
    data.coatingAmount = readNumber(CoatingAmount);
    data.coatingRoughness = readNumber(CoatingRoughness);
    data.coatingIor = channels.readIor(CoatingIor, iorType);
    data.coatingColor = channels.readColor(CoatingColor);
    if (c.GetBool(CoatingBumpOn)) data.coatingBump = readBump(CoatingBumpTexture, CoatingBumpStrength);
  }
  if (c.GetBool(SheenOn)) {
    data.sheenAmount = readNumber(SheenAmount);
    data.sheenColor = channels.readColor(SheenColor);
    data.sheenRoughness = readNumber(SheenRoughness);
  }

  // Light that passes, or goes in and comes out again.
  bool const refracts = c.GetBool(RefractionOn) && c.GetFloat(RefractionAmount.value) > 0;
  if (c.GetBool(RefractionOn)) {
    data.refractionAmount = readNumber(RefractionAmount);
    data.refractionFlag = bool(c.GetBool(GlassTraced));
    data.dispersionEnabled = bool(c.GetBool(DispersionOn));
    // Kept within 1 and 100, so a stored 0 reaches the core as 1.
    if (c.GetBool(DispersionOn)) data.abbeNumber = std::clamp(float(c.GetFloat(AbbeNumber)), 1.f, 100.f);
  }
  if (refracts && c.GetBool(RefractionColorOn))
    data.refractionColor = channels.readColor(RefractionColor.withoutLevel());
  if (c.GetBool(ThinWalled) && c.GetBool(TranslucencyOn)) {
    data.translucencyFraction = readNumber(TranslucencyFraction);
    data.translucencyColor = channels.readColor(TranslucencyColor);
  }
  if (c.GetBool(SubsurfaceOn)) {
    data.sssAmount = readNumber(SubsurfaceAmount);
    auto const scattering = channels.readSubsurface(SubsurfaceColor, SubsurfaceRadius);
    data.sssScatterColor = scattering.color;
    data.sssRadius = scattering.radius;
  }
  // A volume needs a surface that lets light in, by refraction or by opacity. The medium goes out
  // twice, as a value in result and as an entity that the core data refers to.
  if (c.GetBool(VolumeOn) && (refracts || c.GetBool(OpacityOn))) {
    result.medium = channels.readMedium(Medium);
    auto const medium = makeEntity<SimpleMediumParams>();
    medium->data = result.medium;
    data.medium = EntityHolder<IMediumParams>(medium);
  }

  if (c.GetBool(EmissionOn)) {
    EmissionData emission;
    emission.color = channels.readColor(Emission);
    emission.directionality = float(c.GetFloat(EmissionDirectionality));
    emission.emissive = true;
    data.emission = emission;
    result.emits = true;
  }
  if (c.GetBool(OpacityOn)) {
    MaterialMapSlot const opacity = channels.readOpacity(Opacity);
    common.opacity = opacity;
    // Clipping is asked for only where a map varies the opacity; with a constant it stays off
    // whatever the switch says.
    common.opacityClip = opacity.map && c.GetBool(OpacityClip);
  }
  // Must come after the opacity block, which still changes common.
  data.common = common;
  result.data = std::move(data);
  return result;
}

}
