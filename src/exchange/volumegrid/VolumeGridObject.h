#pragma once

#include "dataobjects/IMaterialHandle.h"
#include "nubrix/Forward.h"

namespace Kestal::Nubrix {

// The object that shows a sequence of volume files. Not built yet: no document has one.
class VolumeGridObject {
 public:
  static bool isVolumeGrid(BaseObject const*) { return false; }
  static EntityHolder<IMaterialHandle> createMaterial(MaterialPool&, BaseDocument*, BaseThread*, BaseObject*) {
    return {};
  }
};

}
