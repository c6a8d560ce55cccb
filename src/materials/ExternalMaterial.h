#pragma once

#include "dataobjects/IMaterialHandle.h"
#include "tintora/IMap.h"

namespace Kestal::Nubrix {

struct AdditionalMaterialInfo {};

// Wraps another host material, which the core does not render: there is nothing to create from it.
class ExternalMaterial {
 public:
  static EntityHolder<IMaterialHandle> CreateMaterial(AdditionalMaterialInfo const&);  // empty
  static IMap* CreateDisplacementMap();                                                // null
};

}
