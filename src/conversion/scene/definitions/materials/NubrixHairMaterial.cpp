/*
 * Hands dye, melanin and pheomelanin to the renderer's hair data as slots that can have textures,
 * and the melanin variation as a plain number.
 */
#include "conversion/scene/definitions/materials/NubrixHairMaterial.h"

#include "conversion/scene/definitions/Keeper.h"

namespace Conversion::Materials::Nubrix {

void HairMaterial::Color::saveToNubrix(HairMaterial const&, Keeper& keeper) const {
  auto& data = keeper.data<Kestal::Nubrix::HairMtlData>();
  data.tint = keeper.getSlot(dye);
  data.melanin = keeper.getSlot(melanin);
  data.pheomelanin = keeper.getSlot(pheomelanin);
  data.pheomelaninExtra = float(melaninVariation);
}

}
