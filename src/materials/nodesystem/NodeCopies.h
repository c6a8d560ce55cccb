#pragma once

#include "materials/nodesystem/NodeSystemUiNode.h"

namespace Kestal::Nubrix::NodeSystem {

// Copies editor nodes with their materials and shaders into a view of any document. The copies are connected as their
// originals are among each other, and with nothing else. Main thread, the host's threads are stopped.
Stack<NodeSystemUiNode*> copyNodes(Stack<NodeSystemUiNode*> const& originals, BaseList2D& view, UndoHandle&);

}
