/*
 * Holds a bump map with a switch and a factor, on and 1 by default.
 */
#pragma once

#include "tintora/IMap.h"

namespace Kestal::Nubrix {
// no map: no bump
struct BumpData : DataObject<BumpData> {
  Property<ColorOrMap> map{"map"};
  Property<bool> enabled{"enabled", true};
  Property<float> intensity{"intensity", 1};
};
}
