#pragma once

#include "cinema/NodeMessages.h"

// Message 1001078 to the scene hooks, on the calling thread.
void SendDocumentEvent(BaseDocument&, Int32 type, BaseList2D* node = nullptr, AtomArray* clip = nullptr);
// The same, then to every other node: loaded, merged, undone, redone.
void SendDocumentEventToAll(BaseDocument&, Int32 type);
