#include "materials/nodesystem/LayoutHelper.h"

namespace Kestal::Nubrix::NodeSystem {

// Not built yet: every node stays where it is.
void LayoutHelper::sortNodes(BaseList2D&, UndoHandleRef, ExcludedNodes const&, Flags<NodeSortingFlag>, Vector2) {}

}
