#pragma once

#include "nubrixui/PictureLook.h"

namespace Kestal::Nubrix {

// Colours and light mix of a picture from the history. They are shown, and the document stays as it is; or the document
// of the picture takes them, as one step to undo. Main thread.
void useLook(PictureLook const&, bool isForDocument);

}
