// What is dropped on the canvas becomes nodes at the pointer, in one undo step.
#include "cinema/AtomArray.h"
#include "cinema/BaseMaterial.h"
#include "cinema/MainLoop.h"
#include "dialogs/MaterialNodeSystemDialog.h"
#include "dialogs/NodeSystemUi.h"
#include "materials/nodesystem/LayoutHelper.h"

namespace Kestal::Nubrix::NodeSystem {

namespace {

constexpr Int32 NODES = 201, FILE_NAME = 202, COLOR = 203;  // kinds of what is dragged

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

// Not built yet: what the host's browsers hold.
bool NodeSystemUi::receiveDrag(BaseContainer const& message) {
  constexpr Int32 IS_DROPPED = 5, IS_LOST = 7;
  Int32 type = 0;
  void* object = nullptr;
  if (message.GetBool(IS_LOST) || !getRoot() || !CheckDropArea(message, true, true) ||
      !GetDragObject(message, &type, &object) || (type != NODES && type != FILE_NAME && type != COLOR))
    return false;
  if (!message.GetBool(IS_DROPPED))
    return SetDragDestination(type == NODES ? checkAtomArrayDrag(*static_cast<AtomArray const*>(object))
                                            : Cursor::DropAccepted);

  StopAllThreads();
  UndoHandle undo(*getRoot(), UndoHandle::Mode::OwnGroup);
  Int32 x = 0, y = 0;
  if (mDialog.GetDragPosition(message, &x, &y)) mDragged = DraggedConnection{.pointer = {float(x), float(y)}};
  DroppedNodes dropped;
  if (type == NODES)
    dropped = processAtomArrayDrag(*static_cast<AtomArray const*>(object), undo.getRef());
  else if (type == FILE_NAME)
    dropped = processTextureFileDrag(*static_cast<Filename const*>(object), undo.getRef());
  else
    dropped = processRgbColorDrag(*static_cast<::Vector const*>(object), undo.getRef());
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

NodeSystemUi::DroppedNodes NodeSystemUi::processTextureFileDrag(Filename const& file, UndoHandleRef undo) {
  constexpr Int32 USE_FILE = 99990;  // in the host's menu of shaders
  NodeSystemUiNode* const node = createShaderNode(USE_FILE, undo, &file);
  if (!node) return {};
  selectNode(&node->getNode(), SelectionMode::Replace);
  return {node};
}

NodeSystemUi::DroppedNodes NodeSystemUi::processRgbColorDrag(::Vector const& color, UndoHandleRef undo) {
  constexpr Int32 COLOR_OF_SHADER = 1000;
  NodeSystemUiNode* const node = createShaderNode(NodeType::ColourShader, undo);
  if (!node) return {};
  node->getAttachedNode()->SetParameter(DescID(COLOR_OF_SHADER), GeData(color));
  selectNode(&node->getNode(), SelectionMode::Replace);
  return {node};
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
