#pragma once

#include "nubrixcore/Core.h"

namespace Kestal::Nubrix {

// Is there memory for the picture and its render passes, once all their pixels are rendered? The system promises any,
// and ends who uses it, with the picture so far. Where there is not, the user is told. The frame buffer is set up
// already; `former` is the size that it had before, and `hasLayers` says that the host keeps those, too.
bool hasMemoryForPicture(IRenderingCore&, Pixel former, bool hasLayers);

}
