#include "dialogs/NodeSystemUi.h"

#include <algorithm>
#include <cmath>
#include <unordered_set>

#include "cinema/MainLoop.h"
#include "cinema/Menus.h"
#include "dialogs/MaterialNodeSystemDialog.h"
#include "materials/nodesystem/LayoutHelper.h"
#include "materials/nodesystem/ViewFraming.h"
#include "materials/shaders/SharedShader.h"

namespace Kestal::Nubrix::NodeSystem {

using namespace EditorNode;

NodeSystemUi* NodeSystemUi::mLastMouseMoveUi = nullptr;

NodeSystemUi::~NodeSystemUi() {
  if (mLastMouseMoveUi == this) mLastMouseMoveUi = nullptr;
}

Bool NodeSystemUi::GetMinSize(Int32& w, Int32& h) {
  w = h = GuiPixels(250);
  return true;
}

// --- The view

BaseList2D* NodeSystemUi::getRoot() const {
  BaseList2D* const view = mView.ForceGetLink();
  return view && view->GetDocument() ? view : nullptr;
}

void NodeSystemUi::setRoot(BaseList2D* view) {
  if (getRoot() == view) return;
  mView.SetLink(view);
  updateView(UpdateViewFlag::Redraw, nullptr);
}

ViewPlacement NodeSystemUi::getPlacement() const {
  NodeSystemUiNode const* const view = NodeSystemUiNode::cast(getRoot());
  return view ? view->getViewPlacement() : ViewPlacement();
}

Stack<NodeSystemUiNode*> NodeSystemUi::getNodes() const {
  Stack<NodeSystemUiNode*> nodes;
  BaseList2D* const view = getRoot();
  for (BaseList2D* each = view ? view->GetDown() : nullptr; each; each = each->GetNext())
    if (NodeSystemUiNode* const node = NodeSystemUiNode::cast(each)) nodes.push_back(node);
  return nodes;
}

Stack<NodeSystemUiNode*> NodeSystemUi::getSelectedNodes() const {
  Stack<NodeSystemUiNode*> selected;
  for (NodeSystemUiNode* const node : getNodes()) {
    if (!node->isSelected()) break;
    if (node->isShown()) selected.push_back(node);  // nobody means to edit what is hidden
  }
  return selected;
}

// --- Following materials and shaders

void NodeSystemUi::updateView(Flags<UpdateViewFlag> flags, UndoHandleRef undo) {
  BaseList2D* const view = getRoot();
  bool isChanged = flags.has(UpdateViewFlag::Redraw);
  if (view) isChanged |= updateNodes(*view, undo);
  if (isChanged) Redraw();
}

bool NodeSystemUi::updateNodes(BaseList2D& view, UndoHandleRef undo) {
  bool isChanged = moveSelectedToFront(view);
  NodesByAttached nodes;
  Stack<NodeSystemUiNode*> shown;
  for (BaseList2D *each = view.GetDown(), *next; each; each = next) {
    next = each->GetNext();
    NodeSystemUiNode* const node = NodeSystemUiNode::cast(each);
    if (node && !node->isBroken()) {
      shown.push_back(node);
      if (BaseList2D* const attached = node->getAttachedNode()) nodes.try_emplace(attached, node);
    } else if (undo) {
      undo->addUndo(UNDOTYPE::DELETEOBJ, each);
      each->Remove();
      BaseList2D::Free(each);
      isChanged = true;
    }
  }

  Stack<BaseList2D*> missing;
  for (NodeSystemUiNode* const node : shown) isChanged |= node->update(nodes, &missing);
  if (missing.empty()) return isChanged;

  // A new node may miss further ones.
  StopAllThreads();
  ExcludedNodes created;
  created.inclusive = true;
  for (int i = 0; i < missing.size(); ++i) {
    BaseList2D* const attached = missing[i];
    if (nodes.contains(attached)) continue;
    NodeSystemUiNode* const node = createNodeFor(*attached, undo);
    if (!node) continue;
    nodes[attached] = node;
    shown.push_back(node);
    created.insert(OpaqueHandle(&node->getNode()));
    node->update(nodes, &missing);
  }
  if (created.nodes.empty()) return isChanged;
  for (NodeSystemUiNode* const node : shown) node->unbreakPorts(nodes);
  LayoutHelper::sortNodes(view, undo, created, Flags(NodeSortingFlag::StartAtMaterials) | NodeSortingFlag::ByBothEdges);
  return true;
}

// Undo brings nodes back selected, wherever they were.
bool NodeSystemUi::moveSelectedToFront(BaseList2D& view) {
  bool isChanged = false;
  BaseList2D* last = nullptr;  // of the selected ones in front
  for (BaseList2D *each = view.GetDown(), *next; each; each = next) {
    next = each->GetNext();
    if (!each->HasBits(NodeBit::Selected)) continue;
    if (each->GetPred() != last) {
      last ? each->InsertAfter(last) : each->InsertUnder(&view);
      isChanged = true;
    }
    last = each;
  }
  return isChanged;
}

// --- New nodes

NodeSystemUiNode* NodeSystemUi::createEmptyNode() {
  BaseList2D* const view = getRoot();
  BaseList2D* created = view ? BaseList2D::Alloc(HiddenType::EditorView) : nullptr;
  NodeSystemUiNode* const node = NodeSystemUiNode::cast(created);
  if (!node) return BaseList2D::Free(created), nullptr;
  created->InsertAsLastChild(view);

  // The node's middle comes there, or its output, if an input waits for it.
  Vector2 const pixel = mDragged ? mDragged->pointer : Vector2(GetWidth() * 0.5f, GetHeight() * 0.5f);
  bool const isAwaited = mDragged && mDragged->connection.targetNode;
  Vector2 const place = getPlacement().toUnits(pixel) - (isAwaited ? Vector2(0.925f, 0.95f) : Vector2(0.5f, 0.4375f));
  node->getData().SetFloat(X, place.x);
  node->getData().SetFloat(Y, place.y);
  return node;
}

void NodeSystemUi::removeNode(NodeSystemUiNode& node) {
  BaseList2D* host = &node.getNode();
  host->Remove();
  BaseList2D::Free(host);
}

NodeSystemUiNode* NodeSystemUi::createNodeFor(BaseList2D& attached, UndoHandleRef undo) {
  NodeSystemUiNode* const node = createEmptyNode();
  if (!node) return nullptr;
  node->attachNode(&attached);
  if (node->isBroken()) return removeNode(*node), nullptr;  // in a copy of something shared: a damaged document
  if (undo) undo->addUndo(UNDOTYPE::NEWOBJ, &node->getNode());
  return node;
}

NodeSystemUiNode* NodeSystemUi::getOrCreateNode(BaseList2D& attached, UndoHandleRef undo) {
  BaseList2D* const shown =
      SharedShader::cast(&attached) ? SharedShader::getRepresentingSubshader(attached) : &attached;
  if (!shown || !getRoot()) return nullptr;
  Stack<NodeSystemUiNode*> const nodes = getNodes();
  auto const found = std::ranges::find(nodes, shown, &NodeSystemUiNode::getAttachedNode);
  if (found == nodes.end()) return createNodeFor(*shown, undo);

  // With all that leads into it
  if ((*found)->isFlagSet(IsHidden)) {
    std::unordered_set<NodeSystemUiNode*> known{*found};
    Stack<NodeSystemUiNode*> upstream{*found};
    for (int i = 0; i < upstream.size(); ++i) {
      NodeSystemUiNode* const node = upstream[i];
      if (node->isFlagSet(IsHidden)) {
        if (undo) undo->addUndo(UNDOTYPE::CHANGE_SMALL, &node->getNode());
        node->getData().SetBool(IsHidden, false);
      }
      for (NodeSystemUiNode* const source : node->getConnectedNodes(NodeSystemUiNode::ConnectedNodesFlag::Upstream))
        if (known.insert(source).second) upstream.push_back(source);
    }
  }
  return *found;
}

NodeSystemUiNode* NodeSystemUi::createShaderNode(Int32 menuId, UndoHandleRef undo, Filename const* file) {
  NodeSystemUiNode* const node = createEmptyNode();
  if (!node) return nullptr;
  auto* const hook = static_cast<BaseList2D*>(node->getNode().GetMain());
  BaseShader* shader = nullptr;
  if (!hook || !HandleShaderMenu(hook, shader, menuId, file)) return removeNode(*node), nullptr;
  node->attachNode(shader);
  if (undo) {
    undo->addUndo(UNDOTYPE::NEWOBJ, shader);
    undo->addUndo(UNDOTYPE::NEWOBJ, &node->getNode());
  }
  EventAdd();
  return node;
}

bool NodeSystemUi::isOrphanedShader(BaseList2D& node) {
  GeListNode const* const owner = node.GetMain();
  return node.IsInstanceOf(NodeType::Shader) && !node.GetUp() && owner &&
         owner->GetType() == HiddenType::MaterialNodesHook;
}

// --- Selection

void NodeSystemUi::selectNode(BaseList2D* node, SelectionMode mode) {
  BaseList2D* const view = node ? node->GetUp() : getRoot();
  if (!view || (!node && mode != SelectionMode::Replace)) return;
  bool const isSelected = node && node->HasBits(NodeBit::Selected);

  if (isSelected && mode == SelectionMode::Toggle) {
    node->ClearBits(NodeBit::Selected);
    BaseList2D* last = nullptr;
    for (BaseList2D* each = view->GetDown(); each; each = each->GetNext())
      if (each->HasBits(NodeBit::Selected)) last = each;
    if (last) node->InsertAfter(last);
  } else {
    // One of several that are selected keeps the others: they are to be dragged together.
    if (mode == SelectionMode::Replace && !isSelected)
      for (BaseList2D* each = view->GetDown(); each; each = each->GetNext()) each->ClearBits(NodeBit::Selected);
    if (node) {
      if (node->GetPred()) node->InsertUnder(view);
      node->SetBits(NodeBit::Selected);
    }
  }
  mDialog.selectedNodeChanged({});
}

void NodeSystemUi::showWithSources(BaseMaterial& material) {
  NodeSystemUiNode* const view = NodeSystemUiNode::cast(getRoot());
  NodeSystemUiNode* const node = view ? getOrCreateNode(material, nullptr) : nullptr;
  if (!node) return;
  updateView(UpdateViewFlag::Redraw, nullptr);  // makes the nodes of its textures
  selectNode(&node->getNode(), SelectionMode::Replace);
  Box box;
  std::unordered_set<NodeSystemUiNode*> known{node};
  Stack<NodeSystemUiNode*> open{node};
  for (int i = 0; i < open.size(); ++i) {
    if (open[i]->isShown()) box.extend(open[i]->getOuterBoundingBox());
    for (NodeSystemUiNode* const source : open[i]->getConnectedNodes(NodeSystemUiNode::ConnectedNodesFlag::Upstream))
      if (known.insert(source).second) open.push_back(source);
  }
  revealBox(*view, box, getSize());
  Redraw();
}

// --- The clipboard

void NodeSystemUi::paste() {
  if (!getRoot()) return;
  StopAllThreads();
  UndoHandle undo(*getRoot(), UndoHandle::Mode::OwnGroup);
  auto const [textures, materials] = mClipboard.paste(*getRoot(), undo);
  Stack<NodeSystemUiNode*> pasted = textures;
  for (BaseMaterial* const material : materials)
    if (NodeSystemUiNode* const node = getOrCreateNode(*material, nullptr)) pasted.push_back(node);
  if (pasted.empty()) return;

  clearSelection();
  for (NodeSystemUiNode* const node : pasted) selectNode(&node->getNode(), SelectionMode::Add);
  if (!materials.empty()) {
    ExcludedNodes moved;
    moved.inclusive = true;
    for (NodeSystemUiNode* const node : pasted) moved.insert(OpaqueHandle(&node->getNode()));
    LayoutHelper::sortNodes(
        *getRoot(), nullptr, moved,
        Flags(NodeSortingFlag::StartAtMaterials) | NodeSortingFlag::IgnoreOthers | NodeSortingFlag::ByBothEdges);
  }
  moveTo(pasted, getPlacement().toUnits(mPointerPixel ? *mPointerPixel : getSize() * 0.5f));
  // The host has a step of its own for materials: with them their nodes go out of sight.
  updateView(UpdateViewFlag::Redraw, textures.empty() ? nullptr : undo.getRef());
}

// A little aside where others lie already, so that nobody takes several for one.
void NodeSystemUi::moveTo(Stack<NodeSystemUiNode*> const& moved, Vector2 middle) const {
  constexpr float NEAR = 0.1f, STEP = 0.2f;
  Box box;
  for (NodeSystemUiNode const* const node : moved) box.extend(node->getOuterBoundingBox());
  Vector2 delta = middle - (box.min + box.max) * 0.5f;
  auto const isCovered = [&](NodeSystemUiNode const* node) {
    Vector2 const corner = node->getOuterBoundingBox().min + delta;
    return std::ranges::any_of(getNodes(), [&](NodeSystemUiNode const* other) {
      Vector2 const distance = other->getOuterBoundingBox().min - corner;
      bool const isOther = std::ranges::find(moved, other) == moved.end();
      return isOther && std::abs(distance.x) < NEAR && std::abs(distance.y) < NEAR;
    });
  };
  while (std::ranges::any_of(moved, isCovered)) delta = delta + Vector2(STEP, STEP);
  for (NodeSystemUiNode* const node : moved) node->translate(delta, {});
}

}
