#pragma once

#include "dataobjects/Sun.h"
#include "tintora/SkyMap.h"

namespace Kestal::Nubrix {

// The renderer's sun object. Not built yet: documents have none.
class NubrixSun {
 public:
  static void fillSunParamsForSky(Sun const&, SkyMap::SkyMapData&) {}
};

}
