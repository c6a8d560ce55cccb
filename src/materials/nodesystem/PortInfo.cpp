/*
 * Builds the list of a node's ports from the description its handler gives, finds the editor nodes
 * they link to and decides which connections are possible. The description is a tree, the list is
 * flat: a group stands before its contents, which refer to it by index. Rebuilding carries
 * connections and folding over by port id, and the links are resolved separately against the nodes
 * known by what they are attached to. Whether two ends fit is judged by data type first, then by
 * the material or shader at each end.
 */
#include "materials/nodesystem/PortInfo.h"

#include <algorithm>

#include "cinema/NodeTypes.h"
#include "materials/nodesystem/INodePortsHandler.h"
#include "materials/nodesystem/NodeSystemUiNode.h"
#include "materials/shaders/SharedShader.h"

namespace Kestal::Nubrix::NodeSystem {

// --- Which ports there are

namespace {

constexpr Int32 LABEL = 1;  // of a group; ids up to it are no ports
// What the material or shader says, the rest is the editor's.
constexpr Flags STATED = Flags(PortFlag::Disabled) | PortFlag::Hidden | PortFlag::SwitchedOff;

// Turns the description of a node's ports into their list.
class PortListBuilder {
 public:
  PortListBuilder(INodePortsHandler& handler, Stack<PortInfo>& former) : mHandler(handler), mFormer(former) {}

  // Works with addGroup() in recursion. The parent is an index into ports, or -1 at the top.
  void addEntries(BaseContainer const& entries, int parent) {
    for (Int32 i = 0; GeData const* const entry = entries.DataAt(i); ++i) {
      Int32 const id = entries.IdAt(i);
      if (id <= LABEL) continue;
      int const first = ports.size();
      BaseContainer const* const group = const_cast<GeData*>(entry)->FindContainer();
      // A group is added before its contents, so the entry's own port is at first in either case.
      // False means that there is none, or that the port there has already taken over its state
      // under its own id.
      if (group ? addGroup(id, *group, parent) : addPort(id, entry->GetString(), parent)) takeOver(id, ports[first]);
    }
  }

  // A group around everything else says nothing.
  void removeRoot() {
    // Ports after the first that all have a parent can only lie in the first one, directly or
    // deeper down.
    bool const isRoot =
        ports.size() >= 2 && ports[0].isGroup() &&
        std::all_of(ports.begin() + 1, ports.end(), [](PortInfo const& p) { return p.parentIndex >= 0; });
    if (!isRoot) return;
    ports.erase(0);
    // Erasing the first moves the others down by one, so a parent 3 becomes 2, and 0 becomes -1,
    // the top.
    for (PortInfo& port : ports) --port.parentIndex;
  }

  Stack<PortInfo> ports;

 private:
  bool addPort(Int32 id, ::String const& name, int parent) {
    PortDataType const type = mHandler.getPropertyType(id);
    if (type.type != DataType::Link) return false;
    add(id, type, name, parent);
    return true;
  }

  // False: nothing has to be set for the group itself.
  bool addGroup(Int32 id, BaseContainer const& group, int parent) {
    ::String const label = group.GetString(LABEL, "group");
    int const first = ports.size();
    if (label.IsEmpty()) {  // its ports stand among the others
      addEntries(group, parent);
      // The group has no port that could carry its state, so each port from it is hidden instead.
      // This has to follow addEntries(), where takeOver() sets the flag anew.
      if (ports.size() > first && mHandler.isGroupHidden(id))
        for (int i = first; i < ports.size(); ++i) ports[i].flags = ports[i].flags | PortFlag::Hidden;
      return false;
    }

    add(id, {DataType::Group, -1}, label, parent);
    addEntries(group, first);
    Flags<PortsHandlerFlag> const handling = mHandler.getFlags();
    // Counts everything below the group, not just direct children: a subgroup with two ports makes
    // 3, so the group is not collapsed.
    int const added = ports.size() - first - 1;
    if (added == 0 && handling.has(PortsHandlerFlag::RemoveEmptyGroups)) {
      ports.pop_back();
      return false;
    }
    if (added == 1 && handling.has(PortsHandlerFlag::CollapseSingleChildGroups)) {
      // The one port moves into the place of the group, so no index of another port changes. It
      // keeps its own id, and with it its connection, but takes the group's name and parent.
      ports.erase(first);
      PortInfo& port = ports[first];
      port.name = label;
      port.parentIndex = parent;
      // Added to the port's own state, so either of the two can disable or hide it.
      port.flags = port.flags | (mHandler.getPropertyState(id) & STATED);
      return false;
    }
    return true;
  }

  void add(Int32 id, PortDataType type, ::String const& name, int parent) {
    PortInfo& port = ports.emplace_back();
    port.id = id;
    port.dataType = type;
    port.name = name;
    port.parentIndex = parent;
  }

  void takeOver(Int32 id, PortInfo& port) {
    // Matched by id alone, so a port keeps its connection and folding when it is renamed or moves
    // to another group.
    auto const former = std::ranges::find(mFormer, id, &PortInfo::id);
    if (former != mFormer.end()) {
      port.connectedNode = former->connectedNode;
      port.connectionSlot = former->connectionSlot;
      port.flags = former->flags;
    }
    // A port that was folded and disabled, and is now stated as hidden, ends up folded and hidden.
    port.flags = (port.flags & ~STATED) | (mHandler.getPropertyState(id) & STATED);
  }

  INodePortsHandler& mHandler;
  Stack<PortInfo>& mFormer;
};

}

// The old list is read while the new one is built, so it may be replaced only at the end. Ports
// whose id is not in the description any more are dropped with their links.
void PortInfo::addPorts(Stack<PortInfo>& ports, INodePortsHandler& handler) {
  BaseContainer description;
  handler.getPorts(description);
  PortListBuilder builder(handler, ports);
  builder.addEntries(description, -1);
  builder.removeRoot();
  ports = std::move(builder.ports);
}

// --- What they link to

BaseList2D* PortInfo::resolveLinkedNode(BaseDocument const& document, INodePortsHandler& handler) const {
  Optional<GeData> const value = handler.getPropertyValue(id);
  BaseList2D* const linked = value ? value->GetLink(&document) : nullptr;
  // Editor nodes are attached to the copy that stands for all, so a link to a shared shader has to
  // be led there before it is looked up.
  if (SharedShader::cast(linked)) return SharedShader::getRepresentingSubshader(*linked);
  bool const isShown = linked && (linked->IsInstanceOf(NodeType::Shader) || linked->IsInstanceOf(NodeType::Material));
  return isShown ? linked : nullptr;
}

NodeSystemUiNode* PortInfo::resolveLinkedWidget(BaseDocument const& document, INodePortsHandler& handler,
                                                NodesByAttached const& nodes) {
  // Cleared first, so the flag tells the result of this call and does not outlive the arrival of
  // the missing node.
  flags = flags & ~Flags(PortFlag::LinkedNodeMissing);
  BaseList2D* const linked = isLink() ? resolveLinkedNode(document, handler) : nullptr;
  auto const found = nodes.find(linked);
  NodeSystemUiNode* const node = found != nodes.end() ? found->second : nullptr;
  if (linked && !node) flags = flags | PortFlag::LinkedNodeMissing;
  // Without a node the link is emptied, so no connection to a former one remains.
  connectedNode.SetLink(node ? &node->getNode() : nullptr);
  return node;
}

// --- Editor nodes in connections

EditorNodeLink::EditorNodeLink(NodeSystemUiNode* node) {
  if (node) mNode.SetLink(&node->getNode());
}
EditorNodeLink::operator NodeSystemUiNode*() const {
  BaseList2D* const node = mNode.ForceGetLink();
  // A node that is in no document counts as null, even if the link still finds it.
  return node && node->GetDocument() ? NodeSystemUiNode::cast(node) : nullptr;
}

// --- What fits together

PortDataType::PortDataType(BaseList2D const& source) : type(DataType::Link), subtype(source.GetKind()) {}

bool PortDataType::canBeAssignedTo(Int32 inputId, PortDataType const& input, NodeSystemUiNode* source,
                                   NodeSystemUiNode* target) const {
  if (type != input.type) return false;
  if (type != DataType::Link) return true;
  // A negative subtype of the input accepts any kind.
  if (input.subtype >= 0 && input.subtype != subtype) return false;
  BaseList2D* const from = source ? source->getAttachedNode() : nullptr;
  BaseList2D* const to = target ? target->getAttachedNode() : nullptr;
  // With one end still open, as there is no node or nothing attached, the types alone decide.
  return !from || !to || nodesCanBeConnected(*from, *to, inputId, input);
}

bool nodesCanBeConnected(BaseList2D& source, BaseList2D& target, Int32 inputId, PortDataType const& input) {
  if (&source == &target) return false;
  // Between shaders a link must not close a circle. Inputs of other kinds are refused here.
  if (target.IsInstanceOf(NodeType::Shader))
    return input.subtype == NodeType::Shader && source.IsInstanceOf(NodeType::Shader) &&
           canLinkWithoutRecursion(static_cast<BaseShader&>(target), static_cast<BaseShader&>(source));
  if (input.subtype >= 0 && !source.IsInstanceOf(input.subtype)) return false;
  if (input.subtype == NodeType::Shader) return true;
  AutoPtr<INodePortsHandler> const handler = INodePortsHandler::getHandlerFor(target, {});
  // What is left depends on the target, and without a handler for it the answer is no.
  return handler && handler->isLinkAssignmentAllowed(inputId, source);
}

}
