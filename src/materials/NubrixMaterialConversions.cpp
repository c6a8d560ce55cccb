// Other kinds of material made from a general one.
#include "conversion/MaterialConverter.h"
#include "conversion/PhysicalConversion.h"
#include "materials/LightMaterialParameters.h"
#include "materials/NubrixMaterial.h"
#include "materials/NubrixMaterialParameters.h"
#include "plugin/MaterialConversion.h"
#include "plugin/PluginIds.h"

namespace Kestal::Nubrix {

using namespace GeneralMaterial;

namespace {

BaseMaterial* makePhysicalMaterial(BaseNubrixMaterial& data) {
  auto* const material = static_cast<BaseMaterial*>(data.GetNode());
  if (!material) return nullptr;
  ConversionReport report;
  BaseMaterial* const result = remakeThroughCore(*material, [&](CoreMaterial const& core) -> CoreMaterial {
    auto const native = dynamicPointerCast<NativeMtlHandle>(core);
    if (!native) return {};
    return convertLegacyMaterialToPhysical(native, &report);
  });
  report.showInErrorWindow();
  return result;
}

BaseMaterial* makeLightMaterial(BaseNubrixMaterial& data) {
  namespace Light = LightMaterialParameter;
  static constexpr std::pair<int, int> PARAMETERS[] = {{Emission.color, Light::Emission.color},
                                                       {Emission.texture, Light::Emission.texture},
                                                       {Emission.level, Light::Emission.level},
                                                       {Emission.amount, Light::Emission.amount},
                                                       {Emission.mode, Light::Emission.mode},
                                                       {EmissionDirectionality, Light::Directionality},
                                                       {OpacityOn, Light::OpacityOn},
                                                       {Opacity.color, Light::Opacity.color},
                                                       {Opacity.texture, Light::Opacity.texture},
                                                       {Opacity.level, Light::Opacity.level},
                                                       {Opacity.amount, Light::Opacity.amount},
                                                       {Opacity.mode, Light::Opacity.mode}};
  auto* const material = static_cast<BaseMaterial*>(data.GetNode());
  return material ? convertMaterialSubset(*material, MaterialType::Light, PARAMETERS) : nullptr;
}

}

// Offered once the plug-in has these materials.
Stack<BaseNubrixMaterial::ConversionOption> NubrixMaterial::getConversionOptions() {
  auto options = BaseNubrixMaterial::getConversionOptions();
  if (isNubrixMaterialPluginId(MaterialType::Physical)) options.push_back({"Physical material", &makePhysicalMaterial});
  if (isNubrixMaterialPluginId(MaterialType::Light)) options.push_back({"Light material", &makeLightMaterial});
  return options;
}

}
