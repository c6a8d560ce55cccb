/*
 * Copies and pastes nodes of the editor by way of two stores. On copying, materials and the nodes
 * that lead into them go to the host's clipboard, and the remaining nodes are duplicated into a
 * private document with a single view. On pasting, the host's copy count tells whether that
 * document is still the latest copy; materials are pasted by the host and then get nodes in the
 * graph. What arrives is selected, arranged if materials are among it, and moved to the wanted
 * place as one group.
 */
#include "materials/nodesystem/NodeClipboard.h"

#include <algorithm>
#include <cmath>
#include <unordered_set>

#include "cinema/AtomArray.h"
#include "cinema/AttributePanel.h"
#include "cinema/BaseMaterial.h"
#include "cinema/CommandData.h"
#include "materials/CopyPasteHandler.h"
#include "materials/nodesystem/MaterialNodesHook.h"
#include "materials/nodesystem/NodeCopies.h"
#include "plugin/PluginRegister.h"

namespace Kestal::Nubrix::NodeSystem {

namespace {

Stack<BaseMaterial*> pasteInHost(BaseDocument const& document) {
  // The host's command does not tell what it has made, so the materials are compared before and
  // after. Those that were not there before are the pasted ones, in the order of the document.
  std::unordered_set<BaseMaterial*> former;
  for (BaseMaterial* each = document.GetFirstMaterial(); each; each = each->GetNext()) former.insert(each);
  CallCommand(HostCommand::Paste);
  Stack<BaseMaterial*> pasted;
  for (BaseMaterial* each = document.GetFirstMaterial(); each; each = each->GetNext())
    if (!former.contains(each)) pasted.push_back(each);
  return pasted;
}

// A little aside where others lie already, so that nobody takes several for one.
void moveTo(Vector2 middle, NodeGraph::Nodes const& moved, NodeGraph::Nodes const& all) {
  constexpr float NEAR = 0.1f, STEP = 0.2f;
  Box box;
  for (NodeSystemUiNode const* const node : moved) box.extend(node->getOuterBoundingBox());
  // One delta for the whole group keeps the nodes in place relative to each other.
  Vector2 delta = middle - (box.min + box.max) * 0.5f;
  auto const isCovered = [&](NodeSystemUiNode const* node) {
    // The corner is where the node would lie after the move; nothing is moved until a free place
    // is found. With another node at (3, 2) and the corner on it, the distance 0 is below 0.1 and
    // the group steps aside to (3.2, 2.2). If a node lies there, too, it goes on to (3.4, 2.4).
    Vector2 const corner = node->getOuterBoundingBox().min + delta;
    return std::ranges::any_of(all, [&](NodeSystemUiNode const* other) {
      Vector2 const distance = other->getOuterBoundingBox().min - corner;
      bool const isOther = std::ranges::find(moved, other) == moved.end();
      return isOther && std::abs(distance.x) < NEAR && std::abs(distance.y) < NEAR;
    });
  };
  while (std::ranges::any_of(moved, isCovered)) delta = delta + Vector2(STEP, STEP);
  for (NodeSystemUiNode* const node : moved) node->translate(delta, {});
}

// The host copies what is selected there.
void copyInHost(AtomArray const& materials) {
  constexpr Int32 ONLY = 0, ALSO = 1, MATERIALS = 3;
  for (Int32 i = 0; i < materials.GetCount(); ++i) {
    auto* const material = static_cast<BaseMaterial*>(materials.At(i));
    // The first material replaces the selection and the others join it, so that exactly these are
    // selected when Copy runs.
    material->GetDocument()->SetActiveMaterial(material, i ? ALSO : ONLY);
  }
  ActiveObjectManager_SetObjects(MATERIALS, materials);
  CallCommand(HostCommand::Copy);
}

NodePtr<BaseDocument> makeDocumentOf(Stack<NodeSystemUiNode*> const& textures) {
  NodePtr<BaseDocument> document(BaseDocument::Alloc());
  GeListHead* const views = MaterialNodesHook::getNodeSystemHead(document.get());
  // Without a hook or a view there is no document either. pasteTextures relies on this: a document
  // that is kept has a view.
  BaseList2D* const view = views ? BaseList2D::Alloc(HiddenType::EditorView) : nullptr;
  if (!view) return nullptr;
  view->GetDataInstance()->SetInt32(EditorNode::Kind, EditorNode::View);
  // The view goes into the document before anything is copied into it, and the document owns it
  // from here on.
  views->InsertLast(view);
  UndoHandle none(UndoHandle::Initialization::NoDocument, UndoHandle::Mode::CallerGroup);
  Stack<NodeSystemUiNode*> const copies = copyNodes(textures, *view, none);
  NodesByAttached nodes;
  // The map has to be complete before the first update, since a copy may be connected with one
  // that comes later.
  for (NodeSystemUiNode* const copy : copies) nodes[copy->getAttachedNode()] = copy;
  for (NodeSystemUiNode* const copy : copies) copy->update(nodes, nullptr);  // they know their connections
  return document;
}

}

void NodeClipboard::copy(Stack<NodeSystemUiNode*> const& nodes) {
  AtomArray materials;
  NodeGraph::Nodes copiedByHost, textures;
  for (NodeSystemUiNode* const node : nodes) {
    BaseList2D* const attached = node->getAttachedNode();
    if (!attached || !attached->IsInstanceOf(NodeType::Material)) continue;
    materials.Append(attached);
    copiedByHost.push_back(node);
  }
  // What leads into a copied material travels with it through the host. Without this such shaders
  // would be copied a second time as loose textures.
  copiedByHost = NodeGraph::getWithSources(copiedByHost);
  for (NodeSystemUiNode* const node : nodes)
    if (std::ranges::find(copiedByHost, node) == copiedByHost.end()) textures.push_back(node);
  // With nothing to copy, the former content stays.
  if (textures.empty() && !materials.GetCount()) return;

  auto const release = [this] {
    mDocument.reset();
    mIsReleasedAtEnd = false;
  };
  // The finalizer is registered with the first copy only; `release` clears the flag, so that a
  // copy after it registers again. It uses this object, which has to exist until then.
  if (!std::exchange(mIsReleasedAtEnd, true))
    getPluginRegister().registerFinalizer(release, PluginFinalizerPhase::ActivityEnd);
  mDocument = textures.empty() ? nullptr : makeDocumentOf(textures);
  mHasMaterials = materials.GetCount();
  if (mHasMaterials) copyInHost(materials);
  // Counted after copyInHost, so that our own copy does not look like a newer one from elsewhere.
  mHostCopies = CopyPasteHandler::getInstance().getCopyCount();
}

void NodeClipboard::paste(NodeGraph& graph, Vector2 middle, UndoHandle& undo) const {
  CopyPasteHandler const& host = CopyPasteHandler::getInstance();
  // If the count was 5 after our copy and is 6 now, something else was copied since, and the
  // textures kept here are out of date.
  bool const isNewest = mHostCopies == host.getCopyCount();
  NodeGraph::Nodes pasted;
  if (isNewest && mDocument) pasted = pasteTextures(*graph.getView(), undo);
  // The host has a step of its own for materials: with them their nodes go out of sight.
  NodeGraph::Nodes materials;
  // If our copy is the newest but had textures only, the host may still hold materials from an
  // earlier copy; those are not pasted.
  if (host.holdsMaterials() && (!isNewest || mHasMaterials))
    for (BaseMaterial* const material : pasteInHost(*graph.getView()->GetDocument()))
      if (NodeSystemUiNode* const node = graph.getOrCreateNode(*material, nullptr)) materials.push_back(node);
  for (NodeSystemUiNode* const node : materials) pasted.push_back(node);
  if (pasted.empty()) return;

  graph.select(nullptr, NodeGraph::SelectionMode::Replace);
  for (NodeSystemUiNode* const node : pasted) graph.select(&node->getNode(), NodeGraph::SelectionMode::Add);
  if (!materials.empty()) graph.arrange(pasted, nullptr, true);
  // Comes last, because arranging changes the boxes from which the move is calculated.
  moveTo(middle, pasted, graph.getNodes());
}

NodeGraph::Nodes NodeClipboard::pasteTextures(BaseList2D& view, UndoHandle& undo) const {
  auto* const copied = static_cast<BaseList2D*>(MaterialNodesHook::getNodeSystemHead(mDocument.get())->GetFirst());
  NodeGraph::Nodes textures;
  // The kept nodes are only the originals of another copy, so the same content can be pasted
  // repeatedly.
  for (BaseList2D* each = copied->GetDown(); each; each = each->GetNext())
    textures.push_back(NodeSystemUiNode::cast(each));
  return copyNodes(textures, view, undo);
}

}
