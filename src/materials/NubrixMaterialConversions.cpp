// Other kinds of material made from a general one.
#include "conversion/PhysicalConversion.h"
#include "materials/LightConversion.h"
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

}

Stack<BaseNubrixMaterial::ConversionOption> NubrixMaterial::getConversionOptions() {
  auto options = BaseNubrixMaterial::getConversionOptions();
  if (isNubrixMaterialPluginId(MaterialType::Physical)) options.push_back({"Physical material", &makePhysicalMaterial});
  offerLightMaterial(options, {Emission, Opacity, OpacityOn, EmissionDirectionality});
  return options;
}

}
