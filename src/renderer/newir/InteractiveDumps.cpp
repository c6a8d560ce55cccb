#include "renderer/newir/InteractiveDumps.h"

namespace Kestal::Nubrix::InteractiveDumps {

// Not built yet: nothing is printed.
void printEdits(DocumentEdits const&) {}
void printCopies(RenderedCopy const&) {}
void printObjects(char const*, BaseObject*) {}
bool isConsistent(RenderedCopy const&, RenderFrameData const&) { return true; }

}
