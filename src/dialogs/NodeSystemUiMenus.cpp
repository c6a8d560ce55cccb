// Pop-up menus of the canvas, and the commands for selected nodes.
#include <limits>

#include "cinema/CommandData.h"
#include "cinema/MainLoop.h"
#include "cinema/Menus.h"
#include "dialogs/MaterialNodeSystemDialog.h"
#include "dialogs/NodeSystemUi.h"
#include "materials/nodesystem/MenuUtils.h"
#include "materials/nodesystem/ViewFraming.h"
#include "materials/shaders/SharedShader.h"
#include "materials/utils/ShaderTree.h"
#include "menu/CommandIds.h"

namespace Kestal::Nubrix::NodeSystem {

using namespace EditorNode;
using Connected = NodeSystemUiNode::ConnectedNodesFlag;
using Entity = ShaderSelectDialog::Entity;

namespace {

constexpr Int32 SEPARATOR = 0, TITLE = 1;

void appendCommands(BaseContainer& menu, std::initializer_list<Int32> commands) {
  for (Int32 const id : commands) menu.Append(id, id == SEPARATOR ? ::String() : ::String("CMD"));
}

BaseContainer makeShaderMenu() {
  BaseContainer menu;
  buildShaderCreationMenu(menu, {ShaderType::Shared});  // sharing is the editor's work
  return menu;
}
BaseContainer makeMaterialMenu() {
  BaseContainer menu;
  buildMaterialCreationMenu(menu, true);
  return menu;
}
void appendSubmenu(BaseContainer& menu, Int32 id, char const* title, BaseContainer const& entries) {
  BaseContainer submenu;
  submenu.Append(TITLE, ::String(title));
  for (Int32 i = 0; entries.DataAt(i); ++i) submenu.Append(entries.IdAt(i), *entries.DataAt(i));
  menu.Append(id, submenu);
}

Int32 showMenu(GeDialog& dialog, BaseContainer const& menu) {
  constexpr Int32 AT_MOUSE = std::numeric_limits<Int32>::max();
  return ShowPopupMenu(&dialog, AT_MOUSE, AT_MOUSE, menu);
}

}

// --- What can be made

NodeSystemUiNode* NodeSystemUi::backgroundPopupMenu(UndoHandleRef undo) {
  constexpr Int32 SHADERS = 900000, MATERIALS = 900001;
  BaseContainer menu;
  appendCommands(menu, {EditorCommand::Choose, SEPARATOR});
  appendSubmenu(menu, SHADERS, "New shader", makeShaderMenu());
  appendSubmenu(menu, MATERIALS, "New material", makeMaterialMenu());
  appendCommands(menu, {SEPARATOR, EditorCommand::ArrangeAll, EditorCommand::ShowHidden});
  Int32 const chosen = showMenu(mDialog, menu);
  if (chosen != EditorCommand::ArrangeAll && chosen != EditorCommand::ShowHidden)
    return processCreateMenuCommand(chosen, undo, Flags(Entity::Shaders) | Entity::Materials, nullptr);
  mDialog.Command(chosen, BaseContainer(BFM_ACTION));
  return nullptr;
}

NodeSystemUiNode* NodeSystemUi::backgroundPopupMenuForDraggedConnection(BaseList2D& target, PortInfo const& port,
                                                                        UndoHandleRef undo) {
  bool const takesShaders = port.dataType.subtype == NodeType::Shader;
  if (!port.isLink() || (!takesShaders && port.dataType.subtype != NodeType::Material)) return nullptr;
  BaseContainer menu;
  appendCommands(menu, {EditorCommand::Choose, SEPARATOR});
  BaseContainer const entries = takesShaders ? makeShaderMenu() : makeMaterialMenu();
  for (Int32 i = 0; entries.DataAt(i); ++i) menu.Append(entries.IdAt(i), *entries.DataAt(i));

  BaseLink link;
  link.SetLink(&target);
  auto const fits = [link, id = port.id, type = port.dataType](BaseList2D* candidate) {
    BaseList2D* const receiver = link.ForceGetLink();
    return candidate && receiver && nodesCanBeConnected(*candidate, *receiver, id, type);
  };
  return processCreateMenuCommand(showMenu(mDialog, menu), undo, takesShaders ? Entity::Shaders : Entity::Materials,
                                  fits);
}

NodeSystemUiNode* NodeSystemUi::processCreateMenuCommand(Int32 id, UndoHandleRef undo, Flags<Entity> entities,
                                                         Function<bool(BaseList2D*)> const& filter) {
  BaseDocument* const document = mGraph.getView() ? mGraph.getView()->GetDocument() : nullptr;
  if (!document) return nullptr;
  StopAllThreads();
  NodeSystemUiNode* node = nullptr;
  if (id == EditorCommand::Choose) {
    if (BaseList2D* const chosen = ShaderSelectDialog::executeModal(*document, entities, nullptr, filter))
      node = mGraph.getOrCreateNode(*chosen, undo);
  } else {
    switch (determineCommandHandling(id)) {
      case CommandHandling::MakeShader:
        node = mGraph.createShaderNode(id, undo);
        break;
      case CommandHandling::CallCommand: {
        std::unordered_set<BaseMaterial*> former;
        for (BaseMaterial* each = document->GetFirstMaterial(); each; each = each->GetNext()) former.insert(each);
        if (undo) undo->reset();  // the command has a step of its own; with the material the node goes out of sight
        CallCommand(id);
        for (BaseMaterial* each = document->GetFirstMaterial(); each && !node; each = each->GetNext())
          if (!former.contains(each)) node = mGraph.getOrCreateNode(*each, nullptr);
        break;
      }
      case CommandHandling::Nothing:
        break;
    }
  }
  if (!node) return nullptr;
  StopAllThreads();  // they went on while a window asked, and whoever wants the node edits what it stands for
  mGraph.select(&node->getNode(), SelectionMode::Replace);
  updateView(UpdateViewFlag::Redraw, nullptr);
  bool const isForPort = mDragged && mDragged->connection.targetNode;  // the user looks at that
  if (id == EditorCommand::Choose && !isForPort)
    revealBox(*mGraph.getViewNode(), node->getOuterBoundingBox(), getSize());
  return node;
}

// --- Commands for nodes

void NodeSystemUi::nodePopupMenu(NodeSystemUiNode& node) {
  updateMenuState(&node);
  BaseContainer menu;
  appendCommands(menu, {EditorCommand::HidePreview, EditorCommand::FoldPorts, SEPARATOR, EditorCommand::ShowConnected});
  if (mPointer.isConnector()) appendCommands(menu, {EditorCommand::ShowAtPort});
  appendCommands(menu, {SEPARATOR, EditorCommand::Arrange, SEPARATOR, EditorCommand::Hide, EditorCommand::Delete});
  processNodeMenuCommand(showMenu(mDialog, menu));
}

// Hidden ones that the port below the pointer is connected with.
NodeGraph::Nodes NodeSystemUi::getHiddenNodesAtPort(NodeSystemUiNode const& node) const {
  NodeGraph::Nodes hidden;
  if (mPointer.part == NodePart::Output) {
    for (NodeSystemUiNode* const each : node.getConnectedNodes(Connected::Downstream))
      if (each->isFlagSet(IsHidden)) hidden.push_back(each);
  } else if (PortInfo const* const port = node.getInputPortByIndex(mPointer.index)) {
    NodeSystemUiNode* const source = NodeSystemUiNode::cast(port->connectedNode.GetLink(node.getNode().GetDocument()));
    if (source && source->isFlagSet(IsHidden)) hidden.push_back(source);
  }
  return hidden;
}

void NodeSystemUi::updateMenuState(NodeSystemUiNode* node) {
  auto const enabled = [](bool isPossible) { return isPossible ? CommandEnabled : 0; };
  auto const checked = [&](Int32 flag) { return node && node->isFlagSet(flag) ? CommandChecked : enabled(node); };
  BaseList2D* const attached = node ? node->getAttachedNode() : nullptr;
  mCommandStates[EditorCommand::HidePreview] = checked(PreviewHidden);
  mCommandStates[EditorCommand::FoldPorts] = checked(PortsFolded);
  for (Int32 const id : {EditorCommand::ShowConnected, EditorCommand::Arrange, EditorCommand::Delete})
    mCommandStates[id] = enabled(node);
  mCommandStates[EditorCommand::ShowAtPort] =
      enabled(node && mPointer.isConnector() && !getHiddenNodesAtPort(*node).empty());
  mCommandStates[EditorCommand::Hide] =
      enabled(attached && !NodeGraph::isOrphanedShader(*attached));  // nothing would lead to it
}

Int32 NodeSystemUi::getMenuItemState(Int32 command) const {
  auto const state = mCommandStates.find(command);
  return state != mCommandStates.end() ? state->second : CommandEnabled;
}

bool NodeSystemUi::processNodeMenuCommand(Int32 id) {
  using Change = MaterialNodeSystemDialog::SelectionChangeFlag;
  if (id < EditorCommand::FoldPorts || id > EditorCommand::Delete) return false;
  NodeGraph::Nodes const selected = mGraph.getSelected();
  if (selected.empty()) return true;
  auto const show = [](NodeGraph::Nodes const& nodes) {
    for (NodeSystemUiNode* const node : nodes) node->getData().SetBool(IsHidden, false);
  };

  UndoHandle undo(*mGraph.getView(), UndoHandle::Mode::OwnGroup);
  switch (id) {
    case EditorCommand::FoldPorts:
    case EditorCommand::HidePreview: {
      Int32 const flag = id == EditorCommand::FoldPorts ? PortsFolded : PreviewHidden;
      bool const value = !selected[0]->isFlagSet(flag);
      for (NodeSystemUiNode* const node : selected) node->setFlag(flag, value);
      break;
    }
    case EditorCommand::ShowConnected:
      for (NodeSystemUiNode const* const node : selected)
        show(node->getConnectedNodes(Flags(Connected::Upstream) | Connected::Downstream));
      break;
    case EditorCommand::ShowAtPort:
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
  updateView(UpdateViewFlag::Redraw, id == EditorCommand::Delete ? undo.getRef() : nullptr);
  mDialog.selectedNodeChanged(Change::NotInHistory);
  return true;
}

// Materials and shaders themselves, with all that lies in them.
void NodeSystemUi::deleteAttachedNodes(NodeGraph::Nodes const& nodes, UndoHandle& undo) {
  StopAllThreads();
  for (NodeSystemUiNode const* const node : nodes) {
    BaseList2D* attached = node->getAttachedNode();  // null: it went with another one
    if (!attached) continue;
    bool const isShader = attached->IsInstanceOf(NodeType::Shader);
    BaseList2D* const owner = isShader ? getOwner(*attached) : nullptr;
    if (SharedShader* const shared = SharedShader::cast(owner)) {
      shared->selfdestruct(undo.getRef());
      continue;
    }
    undo.addUndo(UNDOTYPE::DELETEOBJ, attached);
    attached->Remove();
    BaseList2D::Free(attached);
    if (!owner) continue;
    owner->Message(NodeMessage::Changed);
    if (owner->IsInstanceOf(NodeType::Material)) static_cast<BaseMaterial*>(owner)->Update(true, true);
  }
  EventAdd();
}

}
