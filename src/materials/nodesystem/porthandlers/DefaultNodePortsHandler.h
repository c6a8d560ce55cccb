#pragma once

#include "cinema/Description.h"
#include "materials/nodesystem/INodePortsHandler.h"

namespace Kestal::Nubrix::NodeSystem {

// Ports of a node that says everything in its description: the links that take shaders or materials, in its groups.
class DefaultNodePortsHandler : public INodePortsHandler {
 public:
  DefaultNodePortsHandler(BaseList2D& node, Flags<PortHandlerBehaviorFlag> behaviour)
      : INodePortsHandler(node, behaviour) {}

  Flags<PortFlag> getPropertyState(Int32 id) override;
  ::String explainDisabled(Int32 id) override;
  bool isGroupHidden(Int32 id) override;
  PortDataType getPropertyType(Int32 id) override;
  Optional<GeData> getPropertyValue(Int32 id) override;
  void setPropertyValue(Int32 id, GeData const&) override;
  bool isLinkAssignmentAllowed(Int32 id, BaseList2D& candidate) override;
  Flags<PortsHandlerFlag> getFlags() const override;

 protected:
  void generatePorts(ContainerWrapper) override;
  Description* getDescription();  // made at the first call; null: the node has none

 private:
  std::unique_ptr<Description> mDescription;
  bool mIsDescribed = false;
};

}
