#pragma once

#include <unordered_map>

#include "cinema/BaseLink.h"
#include "cinema/GeData.h"
#include "foundation/Stack.h"
#include "utils/ContainerWrapper.h"

// A material or shader links to others through its parameters: the node editor shows them as ports. Main thread.
namespace Kestal::Nubrix::NodeSystem {

class INodePortsHandler;
class NodeSystemUiNode;
using NodesByAttached = std::unordered_map<BaseList2D const*, NodeSystemUiNode*>;  // by the material or shader

enum class PortFlag : int {
  Disabled = 1,           // takes no connection now
  Hidden = 2,             // by the material or shader
  Folded = 4,             // a group that hides its ports; kept while the node lives
  LinkedNodeMissing = 8,  // links to something that no node of the view shows yet
  SwitchedOff = 16        // has no effect now
};

struct PortDataType {
  Int32 type = DataType::None;  // as in descriptions; none: no port
  Int32 subtype = -1;           // of links: the family that it takes; -1: the node decides for each candidate

  PortDataType() = default;
  PortDataType(Int32 type, Int32 subtype) : type(type), subtype(subtype) {}
  explicit PortDataType(BaseList2D const& source);  // what a material or shader gives to others
  bool operator==(PortDataType const&) const = default;

  // Of an output: whether an input takes it. Without the nodes the types alone decide.
  bool canBeAssignedTo(Int32 inputId, PortDataType const& input, NodeSystemUiNode* source,
                       NodeSystemUiNode* target) const;
};

// One input of an editor node. Ports stand in one list, groups before what they hold.
struct PortInfo {
  Int32 id = 0;  // of the parameter or group
  PortDataType dataType;
  ::String name;
  int parentIndex = -1;       // of the group around it, in the same list; -1: none
  BaseLink connectedNode;     // the editor node that feeds it
  Int32 connectionSlot = -1;  // kept as documents have it
  Flags<PortFlag> flags;
  int depth = 0;
  int row = -1;  // among the ports that are shown; -1: folded away

  bool isGroup() const { return dataType.type == DataType::Group; }
  bool isLink() const { return dataType.type == DataType::Link; }

  // Describes the node's ports anew. Those that were there keep their connection, slot and flags.
  static void addPorts(Stack<PortInfo>&, INodePortsHandler&);
  // The material or shader that the parameter links to; of a shared one the copy that stands for all. Null: none.
  BaseList2D* resolveLinkedNode(BaseDocument const&, INodePortsHandler&) const;
  // Connects the port with the editor node of what it links to, and gives that; null: none.
  NodeSystemUiNode* resolveLinkedWidget(BaseDocument const&, INodePortsHandler&, NodesByAttached const&);
};

// An editor node that undo, edits or the end of its document may take away meanwhile: null from then on.
class EditorNodeLink {
 public:
  EditorNodeLink(NodeSystemUiNode* node = nullptr);
  operator NodeSystemUiNode*() const;
  NodeSystemUiNode* operator->() const { return *this; }

 private:
  BaseLink mNode;
};

// From the output of one editor node into an input of another.
struct ConnectionInfo {
  EditorNodeLink sourceNode;
  int sourceIndex = -1;  // of the output
  EditorNodeLink targetNode;
  int targetRow = -1;
  Int32 targetPortId = -1;

  bool isComplete() const { return sourceIndex >= 0 && targetRow >= 0 && sourceNode && targetNode; }
  bool isSame(ConnectionInfo const& other) const {  // wherever its port is shown
    return sourceNode == other.sourceNode && sourceIndex == other.sourceIndex && targetNode == other.targetNode &&
           targetPortId == other.targetPortId;
  }
};

// Whether a parameter of the target may link to the source. Circles are refused.
bool nodesCanBeConnected(BaseList2D& source, BaseList2D& target, Int32 inputId, PortDataType const& input);

}
