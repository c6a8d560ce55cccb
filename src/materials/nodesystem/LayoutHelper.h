#pragma once

#include "kestal/Geometry.h"
#include "kestal/NodeHandles.h"
#include "utils/DocumentUtils.h"

namespace Kestal::Nubrix::NodeSystem {

enum class NodeSortingFlag : int {
  StartAtMaterials = 1,  // those that no other uses stand in one column
  IgnoreOthers = 2,      // nodes that stay need no room; without it the moved ones are arranged around them
  ByBothEdges = 8        // the vertical order looks at left edges, too
};

// Arranges the editor nodes of a view that `moved` accepts, so that connections run from left to right. `spacing` lies
// between columns and between nodes above each other, in units.
namespace LayoutHelper {
constexpr Vector2 USUAL_SPACING{1, 0.5f};
void sortNodes(BaseList2D& view, UndoHandleRef, ExcludedNodes const& moved, Flags<NodeSortingFlag>,
               Vector2 spacing = USUAL_SPACING);
}

}
