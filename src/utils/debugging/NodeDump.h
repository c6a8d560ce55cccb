#pragma once

#include "cinema/BaseDocument.h"
#include "utils/Logger.h"

// Readable lists of what nodes hold, for developers. The text goes where the logger sends it.
namespace Kestal::Nubrix {

// The node's parameters that its description names, with their values; linked nodes follow, indented one step further.
// A node at level 0 stands between two rules.
void dumpContainer(BaseList2D& node, Logger& logger, int level = 0);
void dumpDocument(BaseDocument* document, Logger& logger);  // every object and material

}
