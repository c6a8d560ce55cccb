#pragma once

#include "cinema/BaseBitmap.h"

// Fills the bitmap with a picture of the material: rendered by the material itself, or flat when it does not care.
// Result as in MatPreviewGenerateImage: 0 done, 1 failed, 6 break.
Int32 RenderPreviewInto(BaseBitmap& bitmap, BaseMaterial* material, BaseThread* thread);
