#pragma once

#include "materials/utils/RawMaterialData.h"

namespace Kestal::Nubrix {

// The core's data of the host's standard material: colour, transparency, reflectance, luminance and alpha.
RawMaterialData buildCinemaMaterial(MaterialPool&, BaseMaterial&, BaseThread*);
// Shows a slot of the material as the light that it emits.
void debugMapInMaterial(MaterialMapSlot, NativeMtlData&);

}
