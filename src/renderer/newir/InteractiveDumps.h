#pragma once

#include "renderer/newir/DocumentCheck.h"

namespace Kestal::Nubrix::InteractiveDumps {

// For developers: what an interactive render does, line by line in the debug log of the development environment. Only
// the edits are printed by the renderer itself; the others are called from a debugger.
void printEdits(DocumentEdits const&);
void printCopies(RenderedCopy const&);
void printObjects(char const* prefix, BaseObject* first);  // with all below them and their caches

// For tests and the debugger: every ray object and light is that of an object of the copy, or of a cache in it.
bool isConsistent(RenderedCopy const&, RenderFrameData const&);

}
