#include "renderer/materials/CinemaMaterial.h"

#include "renderer/MaterialPool.h"

namespace Kestal::Nubrix {

// Not built yet: the host's standard materials look like any material that nothing translates.
RawMaterialData buildCinemaMaterial(MaterialPool& pool, BaseMaterial&, BaseThread*, bool /* notHostShaded */) {
  RawMaterialData data;
  if (!pool.showsUnsupportedAsDefault()) data.data = UnsupportedMtlData();
  return data;
}

void debugMapInMaterial(MaterialMapSlot slot, NativeMtlData& material) {
  for (auto* channel : {&material.diffuse, &material.translucency, &material.reflect, &material.refract,
                        &material.translucencyFraction})
    *channel = Rgb();
  EmissionData emission = material.emission.get();
  emission.color = slot;
  emission.directionality = 0.f;
  emission.twoSided = false;
  emission.shadowless = false;
  emission.emissive = false;
  emission.unsampled = false;
  material.emission = emission;
}

}
