/*
 * Keeps the children of one view in step with the document's materials and shaders, and makes,
 * finds, arranges and selects them. The main pass is follow: it sorts the children into working
 * nodes, nodes whose shader is shown by another copy, and dead ones, then updates links and makes
 * nodes for targets that have none. New nodes start in createEmptyNode, which puts them into the
 * view before anything is attached. Selection is kept as a bit on the host nodes together with
 * their order, and getSelected relies on that order.
 */
#include "materials/nodesystem/NodeGraph.h"

#include <algorithm>
#include <unordered_set>

#include "cinema/MainLoop.h"
#include "cinema/Menus.h"
#include "materials/nodesystem/LayoutHelper.h"
#include "materials/shaders/SharedShader.h"

namespace Kestal::Nubrix::NodeSystem {

using namespace EditorNode;

// --- The view

BaseList2D* NodeGraph::getView() const {
  // A view that still exists but has left its document, as after a deletion kept for undo, counts
  // as none.
  BaseList2D* const view = mView.ForceGetLink();
  return view && view->GetDocument() ? view : nullptr;
}

bool NodeGraph::setView(BaseList2D* view) {
  if (getView() == view) return false;
  mView.SetLink(view);
  return true;
}

ViewPlacement NodeGraph::getPlacement() const {
  NodeSystemUiNode const* const view = getViewNode();
  return view ? view->getViewPlacement() : ViewPlacement();
}

// --- Its nodes

NodeGraph::Nodes NodeGraph::getNodes() const {
  Nodes nodes;
  BaseList2D* const view = getView();
  for (BaseList2D* each = view ? view->GetDown() : nullptr; each; each = each->GetNext())
    if (NodeSystemUiNode* const node = NodeSystemUiNode::cast(each)) nodes.push_back(node);
  return nodes;
}

// The list is its own queue: sources are appended while it is walked, hence the index instead of
// iterators. `known` ends loops and drops repeats: if B and C feed A and D feeds both, A gives A,
// B, C, D.
NodeGraph::Nodes NodeGraph::getWithSources(Nodes nodes) {
  std::unordered_set<NodeSystemUiNode*> known(nodes.begin(), nodes.end());
  for (int i = 0; i < nodes.size(); ++i)
    for (NodeSystemUiNode* const source : nodes[i]->getConnectedNodes(NodeSystemUiNode::ConnectedNodesFlag::Upstream))
      if (known.insert(source).second) nodes.push_back(source);
  return nodes;
}

void NodeGraph::arrange(Nodes const& nodes, UndoHandleRef undo, bool ignoresOthers) const {
  ExcludedNodes moved;
  // Turns the set from nodes to leave out into the nodes to move. There must be a view, as it is
  // used below without a test.
  moved.inclusive = true;
  for (NodeSystemUiNode const* const node : nodes) moved.insert(OpaqueHandle(&node->getNode()));
  auto flags = Flags(NodeSortingFlag::StartAtMaterials) | NodeSortingFlag::ByBothEdges;
  if (ignoresOthers) flags = flags | NodeSortingFlag::IgnoreOthers;
  LayoutHelper::sortNodes(*getView(), undo, moved, flags);
}

bool NodeGraph::isOrphanedShader(BaseList2D& node) {
  GeListNode const* const owner = node.GetMain();
  return node.IsInstanceOf(NodeType::Shader) && !node.GetUp() && owner &&
         owner->GetType() == HiddenType::MaterialNodesHook;
}

// --- Following materials and shaders

bool NodeGraph::follow(UndoHandleRef undo) {
  if (!getView()) return false;
  BaseList2D& view = *getView();
  // Comes first because getSelected stops at the first unselected node.
  bool isChanged = moveSelectedToFront(view);
  NodesByAttached nodes;
  Nodes shown, ofOtherCopies;
  for (BaseList2D *each = view.GetDown(), *next; each; each = next) {
    // Taken early, as `each` may be freed below.
    next = each->GetNext();
    NodeSystemUiNode* const node = NodeSystemUiNode::cast(each);
    if (node && !node->isBroken()) {
      shown.push_back(node);
      // If two nodes stand for the same thing, the one further in front takes the links; the other
      // stays in the view.
      if (BaseList2D* const attached = node->getAttachedNode()) nodes.try_emplace(attached, node);
    } else if (node && node->findShownCopy()) {
      // Decided after this loop, when it is known which shaders already have a working node.
      ofOtherCopies.push_back(node);
    } else if (undo) {
      // The host needs DELETEOBJ while the node is still in its place.
      undo->addUndo(UNDOTYPE::DELETEOBJ, each);
      each->Remove();
      BaseList2D::Free(each);
      isChanged = true;
    }
  }

  for (NodeSystemUiNode* const node : ofOtherCopies) {
    BaseList2D* const attached = node->findShownCopy();
    // A shader that already has a node gets no second one; this node then stays broken.
    if (!attached || !nodes.try_emplace(attached, node).second) continue;
    node->attachNode(attached);
    shown.push_back(node);
    isChanged = true;
  }

  Stack<BaseList2D*> missing;
  // Waits until `nodes` is complete, or links to nodes further back would count as missing.
  for (NodeSystemUiNode* const node : shown) isChanged |= node->update(nodes, &missing);
  if (missing.empty()) return isChanged;

  // A new node may miss further ones.
  StopAllThreads();
  Nodes created;
  // update() below appends to `missing`, so the size is read anew on each pass: a new material
  // node can ask for its shader, and that one for the next.
  for (int i = 0; i < missing.size(); ++i) {
    BaseList2D* const attached = missing[i];
    // A shader that two ports link to is listed twice and gets its node the first time.
    if (nodes.contains(attached)) continue;
    NodeSystemUiNode* const node = createNodeFor(*attached, undo);
    if (!node) continue;
    nodes[attached] = node;
    shown.push_back(node);
    created.push_back(node);
    node->update(nodes, &missing);
  }
  if (created.empty()) return isChanged;
  // Ports updated before their source had its node are still marked as missing it; this second
  // pass connects them.
  for (NodeSystemUiNode* const node : shown) node->unbreakPorts(nodes);
  arrange(created, undo, false);
  return true;
}

// Undo brings nodes back selected, wherever they were.
bool NodeGraph::moveSelectedToFront(BaseList2D& view) {
  // Keeps the selected ones in their order: a, B, c, D with B and D selected becomes B, D, a, c.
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

NodeSystemUiNode* NodeGraph::createEmptyNode() {
  BaseList2D* const view = getView();
  BaseList2D* created = view ? BaseList2D::Alloc(HiddenType::EditorView) : nullptr;
  NodeSystemUiNode* const node = NodeSystemUiNode::cast(created);
  if (!node) return BaseList2D::Free(created), nullptr;
  // At the end, so that an unselected newcomer doesn't split the run of selected nodes in front.
  created->InsertAsLastChild(view);
  Vector2 const corner = mGetNewCorner ? mGetNewCorner() : Vector2();
  node->getData().SetFloat(X, corner.x);
  node->getData().SetFloat(Y, corner.y);
  return node;
}

void NodeGraph::removeNode(NodeSystemUiNode& node) {
  BaseList2D* host = &node.getNode();
  host->Remove();
  BaseList2D::Free(host);
}

NodeSystemUiNode* NodeGraph::createNodeFor(BaseList2D& attached, UndoHandleRef undo) {
  NodeSystemUiNode* const node = createEmptyNode();
  if (!node) return nullptr;
  node->attachNode(&attached);
  if (node->isBroken()) return removeNode(*node), nullptr;  // in a copy of something shared: a damaged document
  if (undo) undo->addUndo(UNDOTYPE::NEWOBJ, &node->getNode());
  return node;
}

NodeSystemUiNode* NodeGraph::getOrCreateNode(BaseList2D& attached, UndoHandleRef undo) {
  // Nodes stand for the representing shader inside a shared one, so searching for the shared one
  // itself would find nothing and make a second node.
  BaseList2D* const shown =
      SharedShader::cast(&attached) ? SharedShader::getRepresentingSubshader(attached) : &attached;
  if (!shown || !getView()) return nullptr;
  Nodes const nodes = getNodes();
  auto const found = std::ranges::find(nodes, shown, &NodeSystemUiNode::getAttachedNode);
  if (found == nodes.end()) return createNodeFor(*shown, undo);

  if ((*found)->isFlagSet(IsHidden))
    for (NodeSystemUiNode* const node : getWithSources({*found})) {
      if (!node->isFlagSet(IsHidden)) continue;
      // Recorded before the change, since undo has to keep the old state. Hidden sources are shown
      // too, so that the node doesn't appear without what feeds it.
      if (undo) undo->addUndo(UNDOTYPE::CHANGE_SMALL, &node->getNode());
      node->getData().SetBool(IsHidden, false);
    }
  return *found;
}

NodeSystemUiNode* NodeGraph::createShaderNode(Int32 menuId, UndoHandleRef undo, Filename const* file) {
  NodeSystemUiNode* const node = createEmptyNode();
  if (!node) return nullptr;
  auto* const hook = static_cast<BaseList2D*>(node->getNode().GetMain());
  BaseShader* shader = nullptr;
  // The menu puts the shader into the hook, which is reached through the node; so the node exists
  // first and is taken back when no shader comes.
  if (!hook || !HandleShaderMenu(hook, shader, menuId, file)) return removeNode(*node), nullptr;
  node->attachNode(shader);
  if (undo) {
    undo->addUndo(UNDOTYPE::NEWOBJ, shader);
    undo->addUndo(UNDOTYPE::NEWOBJ, &node->getNode());
  }
  EventAdd();
  return node;
}

// --- Selection

NodeGraph::Nodes NodeGraph::getSelected() const {
  Nodes selected;
  for (NodeSystemUiNode* const node : getNodes()) {
    // Ends the search early, which holds only while the selected nodes lie in front of the others.
    if (!node->isSelected()) break;
    if (node->isShown()) selected.push_back(node);  // nobody means to edit what is hidden
  }
  return selected;
}

void NodeGraph::select(BaseList2D* node, SelectionMode mode) {
  BaseList2D* const view = node ? node->GetUp() : getView();
  if (!view || (!node && mode != SelectionMode::Replace)) return;
  bool const isSelected = node && node->HasBits(NodeBit::Selected);

  if (isSelected && mode == SelectionMode::Toggle) {
    node->ClearBits(NodeBit::Selected);
    // The node leaves the front run: with A, B and C selected, toggling A gives B, C, A. If none
    // stays selected, it keeps its place.
    BaseList2D* last = nullptr;
    for (BaseList2D* each = view->GetDown(); each; each = each->GetNext())
      if (each->HasBits(NodeBit::Selected)) last = each;
    if (last) node->InsertAfter(last);
  } else {
    // One of several that are selected keeps the others: they are to be dragged together.
    if (mode == SelectionMode::Replace && !isSelected)
      for (BaseList2D* each = view->GetDown(); each; each = each->GetNext()) each->ClearBits(NodeBit::Selected);
    if (node) {
      // The node becomes the last selected one by moving to the front, even if it was selected
      // before.
      if (node->GetPred()) node->InsertUnder(view);
      node->SetBits(NodeBit::Selected);
    }
  }
  mSelectionChanged();
}

}
