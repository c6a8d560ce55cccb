#pragma once

#include "nubrixcore/Core.h"

namespace Kestal::Nubrix {
bool importScene(Io::Path const&, IRenderingCore&);
}
