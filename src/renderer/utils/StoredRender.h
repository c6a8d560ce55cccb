#pragma once

#include "kestal/Bitmap.h"
#include "kestal/Path.h"
#include "nubrix/Forward.h"

namespace Kestal::Nubrix {

// Puts the samples that a file holds of a picture of this size into the core's frame buffer: the next render resumes
// from them. Answers why it cannot be; then the picture there stays as it is.
String loadStoredRender(IRenderingCore&, Io::Path const&, Pixel size);

}
