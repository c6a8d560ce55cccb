#pragma once

#include "cinema/Execution.h"

// Builds what the generators and deformers of these objects and their followers make, parents before children, also
// inside new caches. An unchanged generator keeps its cache. False when the thread broke.
Bool BuildCaches(BaseObject* first, HierarchyHelp& help);
