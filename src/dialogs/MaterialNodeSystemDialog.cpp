#include "dialogs/MaterialNodeSystemDialog.h"

#include "materials/nodesystem/MaterialNodesHook.h"
#include "materials/nodesystem/MenuUtils.h"
#include "menu/CommandIds.h"

namespace Kestal::Nubrix::NodeSystem {

namespace {

constexpr Int32 CANVAS = 1012;

constexpr Int32 LINE = 0;
constexpr Int32 VIEW_MENU[] = {EditorCommand::NewView,
                               EditorCommand::RenameView,
                               EditorCommand::RemoveView,
                               LINE,
                               EditorCommand::ShowPreviews,
                               EditorCommand::HidePreviews,
                               EditorCommand::UnfoldAll,
                               EditorCommand::FoldAll,
                               LINE,
                               EditorCommand::FrameAll,
                               LINE,
                               EditorCommand::ShowHidden,
                               EditorCommand::ArrangeAll,
                               LINE,
                               EditorCommand::DeleteUnusedShaders,
                               EditorCommand::DeleteUnusedMaterials};
constexpr Int32 NODE_MENU[] = {EditorCommand::HidePreview,
                               EditorCommand::FoldPorts,
                               LINE,
                               EditorCommand::ShowConnected,
                               LINE,
                               EditorCommand::Arrange,
                               LINE,
                               EditorCommand::Hide,
                               EditorCommand::Delete};
constexpr Int32 TOOLS_MENU[] = {EditorCommand::SaveUnsharedCopy};
struct Menu {
  char const* title;
  ArrayView<Int32 const> commands;
};
constexpr Menu MENUS[] = {{"View", VIEW_MENU}, {"Node", NODE_MENU}, {"Tools", TOOLS_MENU}};

}

// Not built yet: the parameters beside the canvas, the list of views, and the history of selections.
Bool MaterialNodeSystemDialog::CreateLayout() {
  SetTitle("Node material editor");
  createMenus();
  AddArea(CANVAS, BFH_SCALEFIT | BFV_SCALEFIT);
  PlaceArea(mCanvas, CANVAS);
  updateNodeMaster();
  return true;
}

Bool MaterialNodeSystemDialog::InitValues() {
  selectedNodeChanged({});
  return true;
}

// Its commands can still be called: they find no view of a document that nobody sees.
void MaterialNodeSystemDialog::DestroyWindow() {
  mCanvas.setRoot(nullptr);
  selectedNodeChanged({});
}

void MaterialNodeSystemDialog::createMenus() {
  BaseContainer shaders, materials;
  buildShaderCreationMenu(shaders, {ShaderType::Shared});
  buildMaterialCreationMenu(materials, true);
  BeginMenuBar();
  BeginMenu("Create");
  BeginMenu("New shader");
  createMenuLayout(*this, shaders);
  EndMenu();
  BeginMenu("New material");
  createMenuLayout(*this, materials);
  EndMenu();
  MenuAddCommand(EditorCommand::Choose);
  EndMenu();
  for (auto const& [title, commands] : MENUS) {
    BeginMenu(title);
    for (Int32 const id : commands) id == LINE ? AddMenuLine() : MenuAddCommand(id);
    EndMenu();
  }
  EndMenuBar();
}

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
