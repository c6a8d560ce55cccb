#include "dialogs/MaterialNodeSystemDialog.h"

#include "materials/nodesystem/MaterialNodesHook.h"

namespace Kestal::Nubrix::NodeSystem {

namespace {
constexpr Int32 CANVAS = 1012;
}

// Not built yet: the parameters beside the canvas, menus, the list of views, and the history of selections.
Bool MaterialNodeSystemDialog::CreateLayout() {
  SetTitle("Node material editor");
  AddArea(CANVAS, BFH_SCALEFIT | BFV_SCALEFIT);
  PlaceArea(mCanvas, CANVAS);
  updateNodeMaster();
  return true;
}

Bool MaterialNodeSystemDialog::InitValues() {
  selectedNodeChanged({});
  return true;
}

Bool MaterialNodeSystemDialog::Command(Int32 id, BaseContainer const&) { return mCanvas.processNodeMenuCommand(id); }

Bool MaterialNodeSystemDialog::CoreMessage(Int32 id, BaseContainer const& message) {
  constexpr Int32 EVALUATED = FourCC("drcl"), CHANGED = 604, PREVIEW_READY = -1008;
  if (id == EVALUATED || id == CHANGED) {
    updateNodeMaster();
    mCanvas.updateView(NodeSystemUi::UpdateViewFlag::Redraw, nullptr);
    selectedNodeChanged(SelectionChangeFlag::NotInAttributes);
  }
  if (id == PREVIEW_READY) scheduleDelayedRedraw();
  return GeDialog::CoreMessage(id, message);
}

void MaterialNodeSystemDialog::updateNodeMaster() {
  GeListHead* const views = MaterialNodesHook::getNodeSystemHead(GetActiveDocument());
  if (!views) return mCanvas.setRoot(nullptr);
  if (!views->GetFirst()) {
    BaseList2D* const view = BaseList2D::Alloc(HiddenType::EditorView);
    if (!view) return;
    view->GetDataInstance()->SetInt32(EditorNode::Kind, EditorNode::View);
    view->SetName("Default");
    view->SetBits(NodeBit::Selected);
    views->InsertLast(view);
  }
  auto* const first = static_cast<BaseList2D*>(views->GetFirst());
  BaseList2D* active = first;
  while (active && !active->HasBits(NodeBit::Selected)) active = active->GetNext();
  mCanvas.setRoot(active ? active : first);
}

void MaterialNodeSystemDialog::selectedNodeChanged(Flags<SelectionChangeFlag>) {
  Stack<NodeSystemUiNode*> const selected = mCanvas.getSelectedNodes();
  mCanvas.updateMenuState(selected.empty() ? nullptr : selected[0]);
}

void MaterialNodeSystemDialog::scheduleDelayedRedraw() {
  constexpr Int32 DELAY = 500;
  SetTimer(DELAY);
}

void MaterialNodeSystemDialog::Timer(BaseContainer const&) {
  SetTimer(0);
  mCanvas.Redraw();
}

}
