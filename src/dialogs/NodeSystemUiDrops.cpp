// What is dropped on the canvas becomes nodes at the pointer, in one undo step.
#include "cinema/AtomArray.h"
#include "cinema/BaseMaterial.h"
#include "cinema/MainLoop.h"
#include "dialogs/MaterialNodeSystemDialog.h"
#include "dialogs/NodeSystemUi.h"
#include "materials/nodesystem/LayoutHelper.h"
#include "plugin/HostVersion.h"

namespace Kestal::Nubrix::NodeSystem {

namespace {

// Kinds of what is dragged
constexpr Int32 NODES = 201, FILE_NAME = 202, COLOR = 203, BROWSER_ITEMS = 1017705, ASSETS = 200001016;

// The content browser went when the asset browser came; one release has both.
bool isKnown(Int32 type) {
  // Worked through: release 23 takes BROWSER_ITEMS but not ASSETS, 24 takes both, and 25 takes
  // ASSETS alone.
  constexpr int BOTH = 24;
  int const release = getHostVersion().getRelease();
  return type == NODES || type == FILE_NAME || type == COLOR || (type == BROWSER_ITEMS && release <= BOTH) ||
         (type == ASSETS && release >= BOTH);
}

// Null comes first in the test, since callers pass array entries on unchecked and IsInstanceOf
// needs an object.
bool isPossible(C4DAtom* node) {
  return node && (node->IsInstanceOf(NodeType::Shader) || node->IsInstanceOf(NodeType::Material));
}

// Null entries count in neither sum. A material and a null give 1 of 1, so AllFit; a material,
// some other object and a null give 1 of 2, so SomeFit. An array with nothing usable, the empty
// one included, is Forbidden, because that is tested before the two sums are compared.
Int32 checkAtomArrayDrag(AtomArray const& nodes) {
  int possible = 0, all = 0;
  for (Int32 i = 0; i < nodes.GetCount(); ++i) {
    possible += isPossible(nodes.At(i));
    all += nodes.At(i) != nullptr;
  }
  return !possible ? Cursor::Forbidden : possible == all ? Cursor::AllFit : Cursor::SomeFit;
}

}

// While something hovers, this only answers with a cursor from checkDrag; the document is changed
// once the drop flag is set. False means that the drag is not for this area.
bool NodeSystemUi::receiveDrag(BaseContainer const& message) {
  constexpr Int32 IS_DROPPED = 5, IS_LOST = 7;
  Int32 type = 0;
  void* object = nullptr;
  // The order matters: GetDragObject fills type and object, and isKnown reads the type. Later
  // casts of the object rest on the type alone, so a kind that is not known has to stop here.
  if (message.GetBool(IS_LOST) || !getRoot() || !CheckDropArea(message, true, true) ||
      !GetDragObject(message, &type, &object) || !isKnown(type))
    return false;
  if (!message.GetBool(IS_DROPPED)) return SetDragDestination(checkDrag(type, object));

  // Threads may still be reading the document, so they are stopped before the undo group opens and
  // nodes are made.
  StopAllThreads();
  UndoHandle undo(*getRoot(), UndoHandle::Mode::OwnGroup);
  Int32 x = 0, y = 0;
  // The pointer is lent to the node creation through mDragged for this one call. It is cleared
  // before the test for an empty result, so that both ways out leave no dragged connection behind.
  if (mDialog.GetDragPosition(message, &x, &y)) mDragged = DraggedConnection{.pointer = {float(x), float(y)}};
  DroppedNodes const dropped = processDrag(type, object, undo.getRef());
  mDragged.reset();
  if (dropped.empty()) return true;

  // Gathers just the nodes that this drop returned; together with IgnoreOthers that keeps the
  // layout off the rest of the graph.
  ExcludedNodes moved;
  moved.inclusive = true;
  for (NodeSystemUiNode* const node : dropped) moved.insert(OpaqueHandle(&node->getNode()));
  LayoutHelper::sortNodes(
      *getRoot(), undo.getRef(), moved,
      Flags(NodeSortingFlag::StartAtMaterials) | NodeSortingFlag::IgnoreOthers | NodeSortingFlag::ByBothEdges);
  updateView(UpdateViewFlag::Redraw, undo.getRef());
  return true;
}

// The object must be of the class that belongs to the type. Files and colours have nothing to look
// into, so the default accepts them as they are.
Int32 NodeSystemUi::checkDrag(Int32 type, void const* object) {
  switch (type) {
    case NODES:
      return checkAtomArrayDrag(*static_cast<AtomArray const*>(object));
    case BROWSER_ITEMS:
      return checkContentBrowserDrag(*static_cast<SDKBrowserDragInfo const*>(object));
    case ASSETS:
      return checkAssetBrowserDrag(*static_cast<maxon::DragAndDropDataAssetArray const*>(object));
    default:
      return Cursor::DropAccepted;
  }
}

// The default branch stands for ASSETS and is right only because receiveDrag let isKnown sort out
// the rest. A kind added to isKnown needs a case here too, or its object would be cast to an asset
// array.
NodeSystemUi::DroppedNodes NodeSystemUi::processDrag(Int32 type, void const* object, UndoHandleRef undo) {
  switch (type) {
    case NODES:
      return processAtomArrayDrag(*static_cast<AtomArray const*>(object), undo);
    case FILE_NAME:
      return processTextureFileDrag(*static_cast<Filename const*>(object), undo);
    case COLOR:
      return processRgbColorDrag(*static_cast<::Vector const*>(object), undo);
    case BROWSER_ITEMS:
      return processContentBrowserDrag(*static_cast<SDKBrowserDragInfo const*>(object), undo);
    default:
      return processAssetBrowserDrag(*static_cast<maxon::DragAndDropDataAssetArray const*>(object), undo);
  }
}

// An empty result tells receiveDrag that nothing was made, and it then leaves out layout and
// redraw.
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

// Takes shaders and materials of this document as they are and brings in copies of materials that
// belong to none. Entries that cannot be used are skipped, and the others still arrive.
NodeSystemUi::DroppedNodes NodeSystemUi::processAtomArrayDrag(AtomArray const& nodes, UndoHandleRef undo) {
  BaseDocument* const document = getRoot()->GetDocument();
  DroppedNodes dropped;
  for (Int32 i = 0; i < nodes.GetCount(); ++i) {
    if (!isPossible(nodes.At(i))) continue;
    auto* node = static_cast<BaseList2D*>(nodes.At(i));
    // A material without a document is cloned, so the dragged original stays untouched. A shader
    // without one gets no copy and drops out at the document comparison below, as does anything
    // from another document.
    if (!node->GetDocument() && node->IsInstanceOf(NodeType::Material)) {
      auto* const copy = static_cast<BaseMaterial*>(node->GetClone(COPYFLAGS::None));
      if (!copy) continue;
      // The copy is inserted before its undo entry is added, because the host expects NEWOBJ for
      // something that is already in the document.
      document->InsertMaterial(copy);
      ensureUniqueMaterialName(*copy, nullptr);
      if (undo) undo->addUndo(UNDOTYPE::NEWOBJ, copy);
      node = copy;
    }
    if (node->GetDocument() != document) continue;
    NodeSystemUiNode* const shown = getOrCreateNode(*node, undo);
    if (!shown) continue;
    // The first node that really arrives replaces the selection and later ones join it: three
    // nodes give Replace, Add, Add. Testing dropped instead of i keeps this right when the first
    // entries were skipped.
    selectNode(&shown->getNode(), dropped.empty() ? SelectionMode::Replace : SelectionMode::Add);
    dropped.push_back(shown);
  }
  return dropped;
}

}
