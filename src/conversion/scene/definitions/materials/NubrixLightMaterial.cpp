/*
 * Turns the sections of a light material into native material data for a render. Emission also
 * reads the opacity, while Opacity writes it as such; both share the same data.
 */
#include "conversion/scene/definitions/materials/NubrixLightMaterial.h"

#include "conversion/scene/definitions/Keeper.h"
#include "tintora/SlotMultiplyMap.h"

namespace Conversion::Materials::Nubrix {

using namespace Kestal;
using Kestal::Nubrix::NativeMtlData;

void LightMaterial::Emission::saveToNubrix(LightMaterial const& material, Keeper& keeper) const {
  // An unchanged emission leaves `emits` alone, too.
  if (!isChanged()) return;
  // With opacity, this becomes one factor of a product: a colour of 0.8 and an opacity of 0.5 give
  // 0.4.
  MaterialMapSlot color = keeper.getSlot(slot);
  // Where a lamp lets light through, it gives less.
  if (givesLight && material.opacity.isChanged())
    color = MaterialMapSlot(Rgb(1, 1, 1), makeEntity<SlotMultiplyMap>(keeper.getSlot(material.opacity.slot), color));

  NativeMtlData& data = keeper.data<NativeMtlData>();
  // Copied, changed and put back, so that values not set here survive.
  Kestal::Nubrix::EmissionData emission = data.emission.get();
  emission.color = color;
  emission.emissive = !givesLight;
  emission.twoSided = twoSided.get();
  emission.unsampled = unsampled.get();
  emission.directionality = float(directionality);
  data.emission = emission;
  keeper.raw.emits = true;
}

void LightMaterial::Opacity::saveToNubrix(LightMaterial const&, Keeper& keeper) const {
  if (!isChanged()) return;
  NativeMtlData& data = keeper.data<NativeMtlData>();
  Kestal::Nubrix::CommonMtlData common = data.common.get();
  common.opacity = keeper.getSlot(slot);
  data.common = common;
}

}
