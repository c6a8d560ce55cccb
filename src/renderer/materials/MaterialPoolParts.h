#pragma once

#include "nubrix/utils/VDPool.h"
#include "renderer/MaterialPool.h"
#include "renderer/materials/AwaitedImages.h"
#include "renderer/materials/MaterialDependencies.h"
#include "renderer/materials/MaterialGroups.h"
#include "renderer/materials/ShaderMaps.h"
#include "renderer/materials/UsedMaterials.h"
#include "renderer/utils/EnhancedRayObject.h"

namespace Kestal::Nubrix {

// What the pool consists of. Only its own sources include this: whoever edits a part rebuilds the users of that part.
struct MaterialPool::Parts {
  explicit Parts(MaterialPool& pool)
      : shaders(pool),
        materialOverride(pool),
        slots(pool, specialMaterials),
        variants(slots, specialMaterials),
        groups(pool, slots, variants, materialOverride) {}

  VirtualTexData defaultTexData[3];
  SharedMaterialTLS sharedTls;

  MaterialDependencies dependencies;
  AwaitedImages images;
  ShaderMaps shaders;
  SpecialMaterials specialMaterials;
  UsedMaterials usedMaterials;
  MaterialOverride materialOverride;
  MaterialSlots slots;
  MaterialVariants variants;
  MaterialGroups groups;
};

}
