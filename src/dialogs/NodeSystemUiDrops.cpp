// What is dropped on the canvas becomes nodes at the pointer, in one undo step.
#include "cinema/AtomArray.h"
#include "cinema/BaseMaterial.h"
#include "cinema/MainLoop.h"
#include "dialogs/MaterialNodeSystemDialog.h"
#include "dialogs/NodeSystemUi.h"
#include "materials/nodesystem/LayoutHelper.h"

namespace Kestal::Nubrix::NodeSystem {

namespace {

constexpr Int32 NODES = 201;  // kinds of what is dragged

bool isPossible(C4DAtom* node) {
  return node && (node->IsInstanceOf(NodeType::Shader) || node->IsInstanceOf(NodeType::Material));
}

Int32 checkAtomArrayDrag(AtomArray const& nodes) {
  int possible = 0, all = 0;
  for (Int32 i = 0; i < nodes.GetCount(); ++i) {
    possible += isPossible(nodes.At(i));
    all += nodes.At(i) != nullptr;
  }
  return !possible ? Cursor::Forbidden : possible == all ? Cursor::AllFit : Cursor::SomeFit;
}

}

// Not built yet: files, colours, and what the host's browsers hold.
bool NodeSystemUi::receiveDrag(BaseContainer const& message) {
  constexpr Int32 IS_DROPPED = 5, IS_LOST = 7;
  Int32 type = 0;
  void* object = nullptr;
  if (message.GetBool(IS_LOST) || !getRoot() || !CheckDropArea(message, true, true) ||
      !GetDragObject(message, &type, &object) || type != NODES)
    return false;
  auto const& nodes = *static_cast<AtomArray const*>(object);
  if (!message.GetBool(IS_DROPPED)) return SetDragDestination(checkAtomArrayDrag(nodes));

  StopAllThreads();
  UndoHandle undo(*getRoot(), UndoHandle::Mode::OwnGroup);
  Int32 x = 0, y = 0;
  if (mDialog.GetDragPosition(message, &x, &y)) mDragged = DraggedConnection{.pointer = {float(x), float(y)}};
  DroppedNodes const dropped = processAtomArrayDrag(nodes, undo.getRef());
  mDragged.reset();
  if (dropped.empty()) return true;

  ExcludedNodes moved;
  moved.inclusive = true;
  for (NodeSystemUiNode* const node : dropped) moved.insert(OpaqueHandle(&node->getNode()));
  LayoutHelper::sortNodes(
      *getRoot(), undo.getRef(), moved,
      Flags(NodeSortingFlag::StartAtMaterials) | NodeSortingFlag::IgnoreOthers | NodeSortingFlag::ByBothEdges);
  updateView(UpdateViewFlag::Redraw, undo.getRef());
  return true;
}

NodeSystemUi::DroppedNodes NodeSystemUi::processAtomArrayDrag(AtomArray const& nodes, UndoHandleRef undo) {
  BaseDocument* const document = getRoot()->GetDocument();
  DroppedNodes dropped;
  for (Int32 i = 0; i < nodes.GetCount(); ++i) {
    if (!isPossible(nodes.At(i))) continue;
    auto* node = static_cast<BaseList2D*>(nodes.At(i));
    if (!node->GetDocument() && node->IsInstanceOf(NodeType::Material)) {
      auto* const copy = static_cast<BaseMaterial*>(node->GetClone(COPYFLAGS::None));
      if (!copy) continue;
      document->InsertMaterial(copy);
      ensureUniqueMaterialName(*copy, nullptr);
      if (undo) undo->addUndo(UNDOTYPE::NEWOBJ, copy);
      node = copy;
    }
    if (node->GetDocument() != document) continue;
    NodeSystemUiNode* const shown = getOrCreateNode(*node, undo);
    if (!shown) continue;
    selectNode(&shown->getNode(), dropped.empty() ? SelectionMode::Replace : SelectionMode::Add);
    dropped.push_back(shown);
  }
  return dropped;
}

}
