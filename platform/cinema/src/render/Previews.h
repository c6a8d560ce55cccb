#pragma once

#include "cinema/BaseBitmap.h"

// Pictures of materials, rendered on a thread of their own. Any thread may ask.
BaseBitmap* GetFinishedPreview(BaseMaterial* material);  // the last one, or null; belongs to the host
Bool RequestPreview(BaseMaterial* material);             // a new one replaces it when it is done
