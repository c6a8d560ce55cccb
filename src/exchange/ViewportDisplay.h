#pragma once

#include "cinema/BaseTag.h"
#include "cinema/ObjectData.h"
#include "foundation/Stack.h"
#include "kestal/Geometry.h"
#include "utils/NodePtr.h"

// What objects that stand for files have in common in the host's views.
namespace Kestal::Nubrix::ViewportDisplay {

// Renders evaluate copies, on their own threads or with flags.
bool isForViews(HierarchyHelp const*);
NodePtr<BaseTag> makeWireTag();  // shows the edges only; null: no memory
void getDimension(BoundingBox<Pos> const&, ::Vector* centre, ::Vector* radius);
// The first `count` points, in the object's space; `colors` has three numbers for each, or is null.
void drawPoints(BaseDraw&, BaseObject const&, Stack<Pos> const&, int count, Float size, float const* colors = nullptr);

}
