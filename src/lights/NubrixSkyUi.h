#pragma once

#include "cinema/Forward.h"
#include "foundation/Optional.h"

namespace Kestal::Nubrix {

// The sky parameters that several nodes share. Not built yet.
class NubrixSkyUi {
 public:
  // The sun linked in a sky, else the fallback: there are no suns.
  static BaseObject* getSunForNode(BaseList2D*, Optional<BaseObject*> const& /* fallback */) { return nullptr; }
};

}
