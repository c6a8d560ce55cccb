// Other kinds of material made from a general one.
#include "materials/LightConversion.h"
#include "materials/NubrixMaterial.h"
#include "materials/NubrixMaterialParameters.h"
#include "plugin/MaterialConversion.h"
#include "plugin/PluginIds.h"

namespace Kestal::Nubrix {

using namespace GeneralMaterial;

namespace {

// Called when the user picks the option added below. The remake fills the report, which is shown
// even if the result is null.
BaseMaterial* makePhysicalMaterial(BaseNubrixMaterial& data) {
  auto* const material = static_cast<BaseMaterial*>(data.GetNode());
  if (!material) return nullptr;
  ConversionReport report;
  BaseMaterial* const result = remakeAsPhysicalMaterial(*material, report);
  report.showInErrorWindow();
  return result;
}

}

// Extends the base class's list, so its options come first. The physical one is added only if
// isNubrixMaterialPluginId accepts that type.
Stack<BaseNubrixMaterial::ConversionOption> NubrixMaterial::getConversionOptions() {
  auto options = BaseNubrixMaterial::getConversionOptions();
  if (isNubrixMaterialPluginId(MaterialType::Physical)) options.push_back({"Physical material", &makePhysicalMaterial});
  offerLightMaterial(options, {Emission, Opacity, OpacityOn, EmissionDirectionality});
  return options;
}

}
