#pragma once

#include "cinema/BaseBitmap.h"
#include "cinema/GeData.h"

// Pictures of materials as the host's windows show them. They are painted on threads of their own when somebody looks,
// and again when the material has changed since. Main thread.
BaseBitmap* LookAtThumbnail(BaseMaterial* material);  // the last one, or null; belongs to the host
BaseBitmap* LookAtViewTexture(BaseMaterial* material);
Bool RequestThumbnail(BaseMaterial* material);  // a new one, changed or not
void EndPreviews();                             // StopAllThreads: breaks the running ones and waits for their end

void RegisterPreviewType();                   // the data type of materials' preview parameter
Int32 GetShownChange(GeData const& preview);  // the count of changes that such a parameter tells
