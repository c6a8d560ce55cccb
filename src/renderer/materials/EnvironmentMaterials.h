#pragma once

#include "dataobjects/IMaterialHandle.h"
#include "materials/utils/MaterialRayVisibility.h"
#include "tintora/MaterialMapSlot.h"

namespace Kestal::Nubrix {

struct EnvironmentMap {
  ColorOrMap map;
  bool flag = false;  // it generates caustics
  MaterialRayVisibility visibility;
};

// What a material gives to the space around the scene: its glow, or else its surface, as a picture of the environment,
// and the medium inside it without its surface (empty: it has none).
EnvironmentMap createEnvironmentMap(MaterialPool&, BaseMaterial*, BaseThread*);
EntityHolder<IMaterialHandle> createVolumeMaterial(MaterialPool&, BaseMaterial*, BaseThread*);

}
