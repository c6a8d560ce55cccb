#pragma once

#include "cinema/BaseBitmap.h"

// Pictures of materials, rendered on a thread of their own. Any thread may ask.
BaseBitmap* GetFinishedPreview(BaseMaterial* material);  // the last one, or null; belongs to the host
Bool RequestPreview(BaseMaterial* material);             // a new one replaces it when it is done
void EndPreviews();                                      // StopAllThreads: breaks the running one and waits for its end
void RegisterPreviewType();                              // the data type of materials' preview parameter
