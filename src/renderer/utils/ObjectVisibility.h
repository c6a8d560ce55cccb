#pragma once

#include "cinema/BaseDocument.h"

// Whether an object shows in a render. Modes: 0 on, 1 off, 2 as the parent. A null document means the object's own.
namespace Kestal::Nubrix::ObjectVisibility {
int resolveRenderMode(BaseObject&, int parentMode);
int resolveRenderMode(BaseObject&);  // also for objects in generator caches
bool isOnRenderedLayer(BaseObject&, BaseDocument*);  // also without a layer
bool isControlObject(BaseObject&);
bool showsLinkedObject(BaseObject& instance, BaseDocument*);  // whatever its mode: that is handed down
bool isVisible(BaseObject&, int mode, BaseDocument*);
bool isVisible(BaseObject&, BaseDocument*);
bool isVisibleAndRenderable(BaseObject&, int mode, BaseDocument*);
bool isVisibleAndRenderable(BaseObject&, BaseDocument*);
}
