// Other kinds of material made from a general one.
#include "conversion/MaterialConverter.h"
#include "conversion/PhysicalConversion.h"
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
  static constexpr std::pair<int, int> PARAMETERS[] = {
      {Emission.level, 14103},  {Emission.color, 14101},         {Emission.texture, 14102}, {Emission.mode, 14105},
      {Emission.amount, 14104}, {EmissionDirectionality, 14115}, {OpacityOn, 14002},        {Opacity.level, 14203},
      {Opacity.color, 14201},   {Opacity.texture, 14202},        {Opacity.mode, 14205},     {Opacity.amount, 14204}};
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
