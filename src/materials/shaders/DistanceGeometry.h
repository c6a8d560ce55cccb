#pragma once

#include "cinema/BaseDocument.h"
#include "foundation/Function.h"
#include "kestal/NodeHandles.h"
#include "tintora/DistanceMap.h"

namespace Kestal::Nubrix {

// What objects look like to somebody who measures the distance to them: triangles, lines and points in the world, those
// of generators, deformers and instances included.
// `followed`: is told of each object that an instance shows.
ListPropertyValue<TriangleGeometry> collectDistanceGeometry(BaseDocument&, ExcludedNodes const& objects,
                                                            Function<void(BaseObject&)> const& followed = {});

}
