#pragma once

#include "foundation/AutoPtr.h"
#include "utils/ContainerWrapper.h"

namespace Kestal::Nubrix::NodeSystem {

enum class PortHandlerBehaviorFlag : int { KeepLayerOnUnlink = 1 };
enum class PortsHandlerFlag : int { CollapseSingleChildGroups = 1, RemoveEmptyGroups = 2, LinksOutsideContainer = 4 };

// The parameters of a host material or shader as the ports of a node editor. Handlers are not built yet: no node has
// one.
class INodePortsHandler {
 public:
  virtual ~INodePortsHandler() = default;
  static AutoPtr<INodePortsHandler> getHandlerFor(BaseList2D&, Flags<PortHandlerBehaviorFlag>) { return {}; }
  virtual Flags<PortsHandlerFlag> getFlags() const = 0;
  // ids below 2 are no ports; sub-containers are groups
  virtual void getPorts(ContainerWrapper) = 0;
  virtual BaseList2D* getLinkPropertyValue(int id) = 0;
  virtual void setPropertyValue(int id, GeData const&) = 0;
};

}
