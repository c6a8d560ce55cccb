#pragma once

#include <vector>

#include "cinema/Execution.h"

// Builds what the generators and deformers of these objects and their followers make, parents before children, also
// inside new caches. An unchanged generator keeps its cache. False when the thread broke.
Bool BuildCaches(BaseObject* first, HierarchyHelp& help);

// The same for one object and what lies below it.
Bool BuildCache(BaseObject& object, HierarchyHelp& help);

// The meshes and lines that show an object now, without its children: those of its cache, else the object itself.
std::vector<BaseObject*> CollectMeshes(BaseObject& object);
