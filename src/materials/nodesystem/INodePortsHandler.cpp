/*
 * Picks the handler for the type of a node and hands out port descriptions, which are kept per
 * type where the handler allows it. The table is shared by all handlers, and each access to it
 * holds the lock.
 */
#include "materials/nodesystem/INodePortsHandler.h"

#include <mutex>

#include "cinema/NodeTypes.h"
#include "kestal/Locks.h"
#include "materials/nodesystem/porthandlers/LayerShaderPortsHandler.h"
#include "materials/nodesystem/porthandlers/VariationShaderPortHandler.h"

namespace Kestal::Nubrix::NodeSystem {

namespace {

SpinLock gLock;
std::unordered_map<Int32, BaseContainer> gDescriptions;  // by type

}

AutoPtr<INodePortsHandler> INodePortsHandler::getHandlerFor(BaseList2D& node,
                                                            Flags<PortHandlerBehaviorFlag> behaviour) {
  // Types without a handler of their own get the default one.
  switch (node.GetType()) {
    case NodeType::LayerShader:
      return makeAutoPtr<LayerShaderPortsHandler>(static_cast<LayerShader&>(node), behaviour);
    case NodeType::VariationShader:
      return makeAutoPtr<VariationShaderPortHandler>(node, behaviour);
  }
  return makeAutoPtr<DefaultNodePortsHandler>(node, behaviour);
}

void INodePortsHandler::getPorts(ContainerWrapper ports) {
  {
    std::lock_guard const lock(gLock);
    if (auto const known = gDescriptions.find(mNode.GetType()); known != gDescriptions.end()) {
      *ports = known->second;
      return;
    }
  }
  *ports = BaseContainer(OWN_PORTS);
  // Runs without the lock, so two threads may describe the same type at once; the later result
  // then replaces the earlier one. The id starts as OWN_PORTS, and only a description that
  // generatePorts marks as PORTS_OF_TYPE is kept for other nodes.
  generatePorts(ports);
  if (ports->GetId() != PORTS_OF_TYPE) return;
  std::lock_guard const lock(gLock);
  gDescriptions[mNode.GetType()] = *ports;
}

::String INodePortsHandler::explainDisabled(Int32) {
  return "takes no connection, because it has no effect with the present settings";
}

void INodePortsHandler::flushCache() {
  std::lock_guard const lock(gLock);
  gDescriptions.clear();
}

BaseList2D* INodePortsHandler::getLinkPropertyValue(Int32 id) {
  Optional<GeData> const value = getPropertyValue(id);
  return value ? value->GetLink(mNode.GetDocument()) : nullptr;
}

}
