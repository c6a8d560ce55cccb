/*
 * Carries out the node editor's commands on the selected nodes and keeps the state that a menu
 * shows for each. updateStates is called for a clicked node and remembers the place in it;
 * getState reads the results, and run uses the remembered place for the command that concerns a
 * port. Hiding and deleting record undo steps, while folding and showing change the nodes without
 * any of their own here. After a command the graph follows the change.
 */
#include "materials/nodesystem/NodeCommands.h"

#include "cinema/BaseMaterial.h"
#include "cinema/BaseShader.h"
#include "cinema/CommandData.h"
#include "cinema/MainLoop.h"
#include "cinema/NodeMessages.h"
#include "materials/shaders/SharedShader.h"
#include "materials/utils/ShaderTree.h"
#include "menu/CommandIds.h"

namespace Kestal::Nubrix::NodeSystem {

using namespace EditorNode;
using Connected = NodeSystemUiNode::ConnectedNodesFlag;

void NodeCommands::updateStates(NodeSystemUiNode* node, NodePosition const& pointer) {
  // Stored first, since getHiddenNodesAtPort reads it below and again when the command runs.
  mPointer = pointer;
  auto const enabled = [](bool isPossible) { return isPossible ? CommandEnabled : 0; };
  auto const checked = [&](Int32 flag) { return node && node->isFlagSet(flag) ? CommandChecked : enabled(node); };
  BaseList2D* const attached = node ? node->getAttachedNode() : nullptr;
  mStates[EditorCommand::HidePreview] = checked(PreviewHidden);
  mStates[EditorCommand::FoldPorts] = checked(PortsFolded);
  for (Int32 const id : {EditorCommand::ShowConnected, EditorCommand::Arrange, EditorCommand::Delete})
    mStates[id] = enabled(node);
  mStates[EditorCommand::ShowAtPort] = enabled(node && mPointer.isConnector() && !getHiddenNodesAtPort(*node).empty());
  mStates[EditorCommand::Hide] =
      enabled(attached && !NodeGraph::isOrphanedShader(*attached));  // nothing would lead to it
}

Int32 NodeCommands::getState(Int32 id) const {
  auto const state = mStates.find(id);
  // Commands without an entry count as enabled, which goes for all of them before the first
  // updateStates.
  return state != mStates.end() ? state->second : CommandEnabled;
}

// Hidden ones that the port below the pointer is connected with.
NodeGraph::Nodes NodeCommands::getHiddenNodesAtPort(NodeSystemUiNode const& node) const {
  NodeGraph::Nodes hidden;
  // An output can lead to several nodes, an input has one source at most. A port that is not found
  // gives an empty list.
  if (mPointer.part == NodePart::Output) {
    for (NodeSystemUiNode* const each : node.getConnectedNodes(Connected::Downstream))
      if (each->isFlagSet(IsHidden)) hidden.push_back(each);
  } else if (PortInfo const* const port = node.getInputPortByIndex(mPointer.index)) {
    NodeSystemUiNode* const source = NodeSystemUiNode::cast(port->connectedNode.GetLink(node.getNode().GetDocument()));
    if (source && source->isFlagSet(IsHidden)) hidden.push_back(source);
  }
  return hidden;
}

// --- What they do

bool NodeCommands::run(Int32 id) {
  // The ids of these commands have to lie between FoldPorts and Delete, with no foreign one among
  // them: an id in this range counts as handled even if no case below matches it.
  if (id < EditorCommand::FoldPorts || id > EditorCommand::Delete) return false;
  NodeGraph::Nodes const selected = mGraph.getSelected();
  // The command is ours even if there is nothing to do, so the caller must not pass it on.
  if (selected.empty()) return true;
  auto const show = [](NodeGraph::Nodes const& nodes) {
    for (NodeSystemUiNode* const node : nodes) node->getData().SetBool(IsHidden, false);
  };

  UndoHandle undo(*mGraph.getView(), UndoHandle::Mode::OwnGroup);
  switch (id) {
    case EditorCommand::FoldPorts:
    case EditorCommand::HidePreview: {
      Int32 const flag = id == EditorCommand::FoldPorts ? PortsFolded : PreviewHidden;
      // The first node decides for all, so that a mixed selection becomes uniform: with one folded
      // and two open nodes, the folded one being first, all three are open afterwards.
      bool const value = !selected[0]->isFlagSet(flag);
      for (NodeSystemUiNode* const node : selected) node->setFlag(flag, value);
      break;
    }
    case EditorCommand::ShowConnected:
      for (NodeSystemUiNode const* const node : selected)
        show(node->getConnectedNodes(Flags(Connected::Upstream) | Connected::Downstream));
      break;
    case EditorCommand::ShowAtPort:
      // The port is the one from the last updateStates, taken as belonging to the first selected
      // node.
      show(getHiddenNodesAtPort(*selected[0]));
      break;
    case EditorCommand::Arrange:
      mGraph.arrange(selected, undo.getRef(), false);
      break;
    case EditorCommand::Hide:  // the Delete key does it: Ctrl+Z must not take back the edit before instead
      for (NodeSystemUiNode* const node : selected) {
        undo.addUndo(UNDOTYPE::CHANGE_SMALL, &node->getNode());
        node->getData().SetBool(IsHidden, true);
      }
      break;
    case EditorCommand::Delete:
      deleteAttachedNodes(selected, undo);
      break;
  }
  // Only deleting passes its undo on, so that what the graph changes in consequence belongs to the
  // same group.
  mGraph.follow(id == EditorCommand::Delete ? undo.getRef() : nullptr);
  return true;
}

// Materials and shaders themselves, with all that lies in them.
void NodeCommands::deleteAttachedNodes(NodeGraph::Nodes const& nodes, UndoHandle& undo) {
  // The host's threads may be reading the materials and shaders that are about to be freed.
  StopAllThreads();
  for (NodeSystemUiNode const* const node : nodes) {
    BaseList2D* attached = node->getAttachedNode();  // null: it went with another one
    if (!attached) continue;
    bool const isShader = attached->IsInstanceOf(NodeType::Shader);
    // Has to be asked before Remove, which cuts the connection to the owner. Materials get null
    // here and need no message afterwards.
    BaseList2D* const owner = isShader ? getOwner(*attached) : nullptr;
    if (SharedShader* const shared = SharedShader::cast(owner)) {
      // A shared shader takes itself apart, with the undo, instead of losing its content to the
      // lines below.
      shared->selfdestruct(undo.getRef());
      continue;
    }
    // The step has to come before Remove, while the node's place is still known.
    undo.addUndo(UNDOTYPE::DELETEOBJ, attached);
    attached->Remove();
    BaseList2D::Free(attached);
    if (!owner) continue;
    owner->Message(NodeMessage::Changed);
    // The material's preview would still show the deleted shader otherwise.
    if (owner->IsInstanceOf(NodeType::Material)) static_cast<BaseMaterial*>(owner)->Update(true, true);
  }
  EventAdd();
}

}
