#pragma once

#include "nubrix/Forward.h"
#include "tintora/UnsupportedMap.h"

namespace Kestal::Nubrix {

// A host shader as a map that needs no host, for exported scenes. None is translated yet: the map says so.
inline EntityHolder<IMap> exportC4DShader(BaseShader&) { return makeEntity<UnsupportedMap>(); }

}
