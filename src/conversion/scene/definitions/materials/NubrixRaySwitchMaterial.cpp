#include "conversion/scene/definitions/materials/NubrixRaySwitchMaterial.h"

#include "conversion/scene/definitions/Keeper.h"
#include "renderer/MaterialPool.h"

namespace Conversion::Materials::Nubrix {

// The pool puts the core's materials into the switcher, as for a material of a document.
void RaySwitchMaterial::Links::saveToNubrix(RaySwitchMaterial const&, Keeper& keeper) const {
  keeper.raw.data = Kestal::Nubrix::RaySwitcherMtlData();
  for (MaterialLink const* const link : {&normal, &reflected, &refracted, &direct}) {
    BaseMaterial* const seen = link->get();
    keeper.raw.submaterials.push_back(seen);
    if (seen) keeper.pool.getOrCreateMaterialSlot(seen, keeper.thread);
  }
}

}
