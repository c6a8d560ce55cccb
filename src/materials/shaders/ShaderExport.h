#pragma once

#include "nubrix/Forward.h"
#include "tintora/IMap.h"

namespace Kestal::Nubrix {

// A host shader as a map that needs no host, for exported scenes. Only images are translated; in place of anything else
// stands a map that says so.
EntityHolder<IMap> exportC4DShader(BaseShader&);

}
