#pragma once

#include "cinema/PolygonObject.h"
#include "nubrixcore/MeshFile.h"
#include "utils/NodePtr.h"

namespace Kestal::Nubrix::Io {

// With normals, a UVW tag per channel and hidden edges, without materials. Null when out of memory. Any thread.
NodePtr<PolygonObject> convertMeshToPolygonObject(IMeshSnapshot&);

}
