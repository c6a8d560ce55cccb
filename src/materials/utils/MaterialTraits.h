#pragma once

#include "cinema/BaseMaterial.h"

namespace Kestal::Nubrix {

// What kind of look a material has, without building it.
bool isGlass(double ior, Vector const& reflection, Vector const& refraction);  // linear colours
bool isCinemaGlassMaterial(BaseMaterial*);                                     // both: the host's standard material
bool isCinemaLightEmitingMaterial(BaseMaterial*);

}
