#pragma once

#include "cinema/Types.h"
#include "tintora/ShadingTypes.h"

// Parameters of the ray-switch material.
namespace Kestal::Nubrix::RaySwitchMaterialParameter {

constexpr Int32 getMaterialId(RayType type) { return 16111 + 10 * int(type); }
constexpr Int32 DisplacedBy = 16150, ShownInViewport = 4910;  // both: a ray type

}
