#pragma once

#include "conversion/scene/definitions/materials/NubrixMaterial.h"
#include "conversion/scene/definitions/materials/TarvAdvancedMaterial.h"

// What the converters of Tarv's materials share.
namespace Conversion {

constexpr Float MIRROR = 999;  // the refraction index of what reflects without the Fresnel effect

MixMode convertMixMode(Materials::Tarv::TextureMixMode);

// TarvSpecularLayers.cpp: one reflection from the layers that are on; without any it stays as it is.
void fillReflection(Materials::Nubrix::NubrixMaterial::Reflection&, Materials::Tarv::AdvancedMaterial const&);

}
