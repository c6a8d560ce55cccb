#pragma once

#include "renderer/newir/DocumentCheck.h"

namespace Kestal::Nubrix::InteractiveDumps {

// For developers: what an interactive render does, line by line in the debug log of the development environment.
void printEdits(DocumentEdits const&);
void printCopies(RenderedCopy const&);
void printObjects(char const* prefix, BaseObject* first);  // with all below them and their caches

// For tests and the debugger: the ray objects and lights are those of the copy's visible objects.
bool isConsistent(RenderedCopy const&, RenderFrameData const&);

}
