#pragma once

#include "nubrixcore/Core.h"

namespace Kestal::Nubrix {

// Fills the core with a scene that IRenderingCore::exportScene has written, with its settings, image size and elements.
// False: the file is missing, damaged or none of ours; the core's logger hears why, and the core keeps what it had.
bool importScene(Io::Path const&, IRenderingCore&);

}
