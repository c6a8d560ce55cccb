#pragma once

#include "cinema/BaseDocument.h"
#include "kestal/NodeHandles.h"
#include "tintora/DistanceMap.h"

namespace Kestal::Nubrix {

// What objects look like to somebody who measures the distance to them: triangles, lines and points in the world, those
// of generators, deformers and instances included.
ListPropertyValue<TriangleGeometry> collectDistanceGeometry(BaseDocument&, ExcludedNodes const& objects);

}
