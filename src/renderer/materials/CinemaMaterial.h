#pragma once

#include "materials/utils/RawMaterialData.h"

namespace Kestal::Nubrix {

// The core's data of the host's standard material. `notHostShaded`: the host does not prepare its shaders.
RawMaterialData buildCinemaMaterial(MaterialPool&, BaseMaterial&, BaseThread*, bool notHostShaded);
// Shows a slot of the material as the light that it emits.
void debugMapInMaterial(MaterialMapSlot, NativeMtlData&);

}
