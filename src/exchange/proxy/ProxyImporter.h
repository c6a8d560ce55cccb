#pragma once

#include "cinema/PolygonObject.h"
#include "nubrixcore/MeshFile.h"
#include "utils/NodePtr.h"

namespace Kestal::Nubrix::Io {

// With normals, a UVW tag per channel and hidden edges, without materials. Null when out of memory. Any thread.
NodePtr<PolygonObject> convertMeshToPolygonObject(IMeshSnapshot&);

// The same mesh gets the proxy's textures, each on the polygons that it covers there. Those of more than one material
// are selections, too.
void takeTextures(PolygonObject& mesh, IMeshSnapshot&, BaseObject const& proxy, int materialCount);

}
