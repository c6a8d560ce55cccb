/*
 * Offers to turn a glowing material into a light material, by pairing the ids of its glow and
 * opacity parameters with those of the light material.
 */
#include "materials/LightConversion.h"

#include "conversion/MaterialConverter.h"
#include "materials/LightMaterialParameters.h"
#include "plugin/PluginIds.h"

namespace Kestal::Nubrix {

namespace {

BaseMaterial* makeLightMaterial(BaseMaterial& material, GlowParameters const& glow) {
  namespace Light = LightMaterialParameter;
  Stack<std::pair<int, int>> ids;
  // Pairs the two color channels field by field, so their ids need not be spaced alike.
  for (auto const id : COLOR_CHANNEL_IDS) {
    ids.push_back({glow.emission.*id, Light::Emission.*id});
    ids.push_back({glow.opacity.*id, Light::Opacity.*id});
  }
  ids.push_back({glow.opacityOn, Light::OpacityOn});
  if (glow.directionality) ids.push_back({glow.directionality, Light::Directionality});
  return convertMaterialSubset(material, MaterialType::Light, ids);
}

}

void offerLightMaterial(Stack<BaseNubrixMaterial::ConversionOption>& options, GlowParameters const& glow) {
  // Holds a copy of glow, since the choice may be run long after this call has returned.
  auto const convert = [glow](BaseNubrixMaterial& data) -> BaseMaterial* {
    auto* const material = static_cast<BaseMaterial*>(data.GetNode());
    return material ? makeLightMaterial(*material, glow) : nullptr;
  };
  if (BaseNubrixMaterial::isNubrixMaterialPluginId(MaterialType::Light)) options.push_back({"Light material", convert});
}

}
