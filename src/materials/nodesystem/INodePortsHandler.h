#pragma once

#include "foundation/AutoPtr.h"
#include "foundation/Optional.h"
#include "materials/nodesystem/PortInfo.h"

namespace Kestal::Nubrix::NodeSystem {

enum class PortHandlerBehaviorFlag : int { KeepLayerOnUnlink = 1 };
// LinksOutsideContainer: whoever replaces links in a document has to ask for the ports, too.
enum class PortsHandlerFlag : int { CollapseSingleChildGroups = 1, RemoveEmptyGroups = 2, LinksOutsideContainer = 4 };

// Reads and writes what the ports of one material or shader stand for. Made for a moment: it points at the node. Ids
// are those of parameters and groups.
class INodePortsHandler : public Noncopyable {
 public:
  virtual ~INodePortsHandler() = default;
  static AutoPtr<INodePortsHandler> getHandlerFor(BaseList2D&, Flags<PortHandlerBehaviorFlag>);

  // A text is a port with its label; a container is a group, its entry 1 the label. Other ids below 2 mean nothing.
  void getPorts(ContainerWrapper);
  BaseList2D* getLinkPropertyValue(Int32 id);  // null: no link, or an empty one
  static void flushCache();                    // of descriptions that all nodes of a type share

  virtual Flags<PortFlag> getPropertyState(Int32 id) = 0;  // disabled, hidden, switched off
  virtual ::String explainDisabled(Int32 id);              // what a disabled port waits for
  virtual bool isGroupHidden(Int32 id) = 0;
  virtual PortDataType getPropertyType(Int32 id) = 0;
  virtual Optional<GeData> getPropertyValue(Int32 id) = 0;     // empty: it cannot be read
  virtual void setPropertyValue(Int32 id, GeData const&) = 0;  // without undo
  virtual void removeEmptyDynamicPorts() {}                    // those that were made for a connection
  virtual bool isLinkAssignmentAllowed(Int32 id, BaseList2D& candidate) = 0;
  virtual Flags<PortsHandlerFlag> getFlags() const = 0;

 protected:
  static constexpr Int32 OWN_PORTS = 1000, PORTS_OF_TYPE = 1001;  // a description's own id: whom it holds for

  INodePortsHandler(BaseList2D& node, Flags<PortHandlerBehaviorFlag> behaviour) : mNode(node), mBehaviour(behaviour) {}
  virtual void generatePorts(ContainerWrapper) = 0;  // into an empty container that says OWN_PORTS

  BaseList2D& mNode;
  Flags<PortHandlerBehaviorFlag> const mBehaviour;
};

}
