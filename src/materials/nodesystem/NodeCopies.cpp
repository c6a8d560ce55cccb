/*
 * Duplicates nodes in three passes: first the nodes, then the connections among them, and last a
 * clean-up of dynamic ports that stayed empty. A connection is made only if both of its ends have
 * been copied.
 */
#include "materials/nodesystem/NodeCopies.h"

#include <unordered_map>

#include "materials/nodesystem/ConnectionEditing.h"
#include "materials/nodesystem/INodePortsHandler.h"

namespace Kestal::Nubrix::NodeSystem {

Stack<NodeSystemUiNode*> copyNodes(Stack<NodeSystemUiNode*> const& originals, BaseList2D& view, UndoHandle& undo) {
  std::unordered_map<NodeSystemUiNode*, NodeSystemUiNode*> byOriginal;
  Stack<NodeSystemUiNode*> copies;
  // A node that cannot be duplicated is left out, and so are its connections.
  for (NodeSystemUiNode* const node : originals)
    if (NodeSystemUiNode* const copy = node->duplicate(view, undo.getRef())) copies.push_back(byOriginal[node] = copy);

  for (NodeSystemUiNode* const node : originals) {
    if (!byOriginal.contains(node)) continue;
    for (PortInfo const& port : node->getAllInputPorts()) {
      // The port still names the original source; the map leads from it to its copy. Sources
      // outside the copied set are not found.
      auto const source = byOriginal.find(NodeSystemUiNode::cast(port.connectedNode.ForceGetLink()));
      if (source != byOriginal.end()) createConnection({source->second, 0, byOriginal[node], port.row, port.id}, undo);
    }
  }
  // Has to wait for all connections, since a port is empty until its source is connected.
  for (NodeSystemUiNode* const copy : copies)
    if (BaseList2D* const attached = copy->getAttachedNode())
      if (auto const handler = INodePortsHandler::getHandlerFor(*attached, {})) handler->removeEmptyDynamicPorts();
  return copies;
}

}
