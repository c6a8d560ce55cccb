/*
 * Splits the chosen nodes into two groups when copying and joins them again when pasting.
 * Materials, with what leads into them, go through the host's own Copy and Paste; the remaining
 * nodes are copied into a private document that serves as a buffer. The host's count of copies,
 * noted at the end of copying, tells at pasting whether something else was copied since. Textures
 * go into the view directly, whereas pasted materials are found by comparing the document before
 * and after.
 */
#include "dialogs/NodeClipboard.h"

#include <unordered_set>

#include "app/Plugin.h"
#include "cinema/AtomArray.h"
#include "cinema/AttributePanel.h"
#include "cinema/BaseMaterial.h"
#include "cinema/CommandData.h"
#include "materials/CopyPasteHandler.h"
#include "materials/nodesystem/MaterialNodesHook.h"
#include "materials/nodesystem/NodeCopies.h"

namespace Kestal::Nubrix::NodeSystem {

namespace {

// The host copies what is selected there.
void copyInHost(AtomArray const& materials) {
  constexpr Int32 ONLY = 0, ALSO = 1, MATERIALS = 3;
  for (Int32 i = 0; i < materials.GetCount(); ++i) {
    auto* const material = static_cast<BaseMaterial*>(materials.At(i));
    // The first material replaces the former selection and the later ones join it, so the command
    // below copies exactly these.
    material->GetDocument()->SetActiveMaterial(material, i ? ALSO : ONLY);
  }
  ActiveObjectManager_SetObjects(MATERIALS, materials);
  CallCommand(HostCommand::Copy);
}

NodePtr<BaseDocument> makeDocumentOf(Stack<NodeSystemUiNode*> const& textures) {
  NodePtr<BaseDocument> document(BaseDocument::Alloc());
  GeListHead* const views = MaterialNodesHook::getNodeSystemHead(document.get());
  BaseList2D* const view = views ? BaseList2D::Alloc(HiddenType::EditorView) : nullptr;
  // One check covers both failures, a missing list and a failed allocation; the document made so
  // far goes with its pointer.
  if (!view) return nullptr;
  view->GetDataInstance()->SetInt32(EditorNode::Kind, EditorNode::View);
  views->InsertLast(view);
  UndoHandle none(UndoHandle::Initialization::NoDocument, UndoHandle::Mode::CallerGroup);
  Stack<NodeSystemUiNode*> const copies = copyNodes(textures, *view, none);
  // The map has to hold every copy before the first update, since a copy may be connected to one
  // that comes later in the list.
  NodesByAttached nodes;
  for (NodeSystemUiNode* const copy : copies) nodes[copy->getAttachedNode()] = copy;
  for (NodeSystemUiNode* const copy : copies) copy->update(nodes, nullptr);  // they know their connections
  return document;
}

}

void NodeClipboard::copy(Stack<NodeSystemUiNode*> const& nodes) {
  AtomArray materials;
  Stack<NodeSystemUiNode*> open;
  for (NodeSystemUiNode* const node : nodes) {
    BaseList2D* const attached = node->getAttachedNode();
    if (!attached || !attached->IsInstanceOf(NodeType::Material)) continue;
    materials.Append(attached);
    open.push_back(node);
  }

  // The host takes these along.
  std::unordered_set<NodeSystemUiNode*> known(open.begin(), open.end());
  // The list grows while it is walked, hence the index instead of iterators. The set lets each
  // node in once, so shared sources and loops end. With material M, its source T and a lone U
  // selected, M and T become known and only U is kept as a texture.
  for (int i = 0; i < open.size(); ++i)
    for (NodeSystemUiNode* const source : open[i]->getConnectedNodes(NodeSystemUiNode::ConnectedNodesFlag::Upstream))
      if (known.insert(source).second) open.push_back(source);
  Stack<NodeSystemUiNode*> textures;
  for (NodeSystemUiNode* const node : nodes)
    if (!known.contains(node)) textures.push_back(node);
  // Leaves before anything is replaced, so the former content stays.
  if (textures.empty() && !materials.GetCount()) return;

  static bool isFreedAtEnd = false;
  if (!std::exchange(isFreedAtEnd, true))
    getNubrixPlugin()->registerFinalizer([this] { mDocument.reset(); }, PluginFinalizerPhase::ActivityEnd);
  mDocument = textures.empty() ? nullptr : makeDocumentOf(textures);
  mHasMaterials = materials.GetCount();
  if (mHasMaterials) copyInHost(materials);
  // Read after copyInHost, so that a copy made there is already in the number.
  mHostCopies = CopyPasteHandler::getInstance().getCopyCount();
}

NodeClipboard::Pasted NodeClipboard::paste(BaseList2D& view, UndoHandle& undo) const {
  CopyPasteHandler const& host = CopyPasteHandler::getInstance();
  bool const isNewest = mHostCopies == host.getCopyCount();
  Pasted pasted;
  if (isNewest && mDocument) {
    auto* const copied = static_cast<BaseList2D*>(MaterialNodesHook::getNodeSystemHead(mDocument.get())->GetFirst());
    Stack<NodeSystemUiNode*> textures;
    for (BaseList2D* each = copied->GetDown(); each; each = each->GetNext())
      textures.push_back(NodeSystemUiNode::cast(each));
    pasted.textures = copyNodes(textures, view, undo);
  }
  // With an unchanged count and no materials in the last copy from here, those in the host are
  // older than the textures and stay out.
  if (!host.holdsMaterials() || (isNewest && !mHasMaterials)) return pasted;

  BaseDocument const& document = *view.GetDocument();
  // The command hands back no list, so the new materials are those whose pointers were not there
  // before.
  std::unordered_set<BaseMaterial*> former;
  for (BaseMaterial* each = document.GetFirstMaterial(); each; each = each->GetNext()) former.insert(each);
  CallCommand(HostCommand::Paste);
  for (BaseMaterial* each = document.GetFirstMaterial(); each; each = each->GetNext())
    if (!former.contains(each)) pasted.materials.push_back(each);
  return pasted;
}

}
