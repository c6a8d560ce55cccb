/*
 * Builds the node editor's window and keeps it in step with the host. CreateLayout makes menus,
 * buttons, canvas and parameter panel, then ends with updateNodeMaster, which picks the view by
 * its Selected bit and hands it to mGraph. Later CoreMessage repeats that choice when the host
 * reports a change, and processGadget does so when the user picks from the view list; both then
 * call selectedNodeChanged so that the panel follows. The hidden state and the history outlast a
 * closed window, whereas mPanel and mViewNames belong to one layout and are set anew with it.
 */
#include "dialogs/MaterialNodeSystemDialog.h"

#include <algorithm>

#include "cinema/CommandData.h"
#include "cinema/MainLoop.h"
#include "materials/nodesystem/MaterialNodesHook.h"
#include "materials/nodesystem/MenuUtils.h"
#include "menu/CommandIds.h"
#include "utils/GroupWeights.h"

namespace Kestal::Nubrix::NodeSystem {

namespace {

// The order matters: MaterialNodeSystemDialogSelection.cpp repeats Back, Forward and Parent as
// 1008 to 1010, and processGadget takes ButtonRow to Panel as one unbroken range. An entry put in
// before Back shifts those three numbers.
enum Gadget : Int32 {
  ButtonRow = 1000,
  Spacer,
  SpacerText,
  Views,
  Pan,
  Zoom,
  HidePanel,
  Navigators,
  Back,
  Forward,
  Parent,
  Body,
  Canvas,
  PanelGroup,
  Panel
};
constexpr Int32 FILL = BFH_SCALEFIT | BFV_SCALEFIT;

// Stands for a separator in the command lists below; createMenus draws a line where it meets this
// value.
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
                               HostCommand::FrameSelected,
                               EditorCommand::FrameAll,
                               LINE,
                               EditorCommand::ShowHidden,
                               EditorCommand::ArrangeAll,
                               LINE,
                               EditorCommand::DeleteUnusedShaders,
                               EditorCommand::DeleteUnusedMaterials};
constexpr Int32 NODE_MENU[] = {HostCommand::Copy,
                               HostCommand::Paste,
                               LINE,
                               EditorCommand::HidePreview,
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
// The entries only view the arrays above, which is sound because those are constants that live as
// long as the program.
constexpr Menu MENUS[] = {{"View", VIEW_MENU}, {"Node", NODE_MENU}, {"Tools", TOOLS_MENU}};

}

Bool MaterialNodeSystemDialog::CreateLayout() {
  constexpr Int32 BORDERS_CAN_BE_MOVED = 0x10000;
  SetTitle("Node material editor");
  createMenus();
  createButtons();
  BeginGroup(Body, FILL, 2, 1, {}, BORDERS_CAN_BE_MOVED);
  AddArea(Canvas, FILL);
  PlaceArea(mCanvas, Canvas);
  BeginGroup(PanelGroup, FILL, 2, 1);
  AddLineV();
  BaseContainer settings;
  settings.SetBool(FourCC("titl"), true);
  settings.SetBool(FourCC("fldg"), true);
  // The panel gets the addresses of members, not of locals, so that they stay valid after this
  // method returns.
  settings.SetPointer(FourCC("stor"), &mPanelStorage);
  settings.SetPointer(FourCC("fsto"), &mPanelFoldStorage);
  mPanel = static_cast<DescriptionCustomGui*>(AddGui(Panel, GuiId::Description, "Properties", FILL, 0, 0, settings));
  EndGroup();
  EndGroup();

  GroupWeights::setDefaults(mWeights, 55, 45);
  GroupWeightsLoad(Body, mWeights);
  Hide(PanelGroup, mIsPanelHidden);
  Hide(Navigators, mIsPanelHidden);
  // The new list gadget has no options yet. With the old names still here, updateViewList would
  // find nothing changed and leave the list empty.
  mViewNames.clear();
  // Comes last because it fills the Views gadget and may redraw the canvas, so both must exist by
  // now.
  updateNodeMaster();
  return true;
}

void MaterialNodeSystemDialog::createButtons() {
  // Pan and Zoom are no plain buttons: pressing them starts a drag in processGadget. HidePanel is
  // the one that stays down, hence its second icon; the others repeat the first.
  constexpr struct {
    Gadget id;
    char const* tip;
    Int32 icon, pressedIcon;
    bool isButton, isToggle;
  } BUTTONS[] = {{Pan, "Move the view: drag from here", 13563, 13563, false, false},
                 {Zoom, "Zoom: drag from here", 13564, 13564, false, false},
                 {HidePanel, "Hide the parameters", 465001731, 465001732, true, true},
                 {Back, "Back to the former selection", 300000126, 300000126, true, false},
                 {Forward, "Forward to the next selection", 300000127, 300000127, true, false},
                 {Parent, "To what uses this texture", 300000128, 300000128, true, false}};
  // Looks the row up by id and uses it without a check, so a gadget passed here must have a row in
  // BUTTONS. The result can be null, which is why the callers test it before use.
  auto const add = [&](Gadget id) {
    auto const& button = *std::ranges::find(BUTTONS, id, [](auto const& each) { return each.id; });
    BaseContainer settings;
    settings.SetBool(FourCC("butt"), button.isButton);
    settings.SetBool(FourCC("togg"), button.isToggle);
    settings.SetInt32(FourCC("ico1"), button.icon);
    settings.SetInt32(FourCC("ico2"), button.pressedIcon);
    return static_cast<BitmapButtonGui*>(AddGui(id, GuiId::BitmapButton, button.tip, 0, 0, 0, settings));
  };
  // The seven columns are the label, Pan, Zoom, HidePanel, Views, Spacer and Navigators. Another
  // gadget in this row needs a higher count.
  BeginMenuLineGroup(ButtonRow, BFH_SCALEFIT, 7, 1);
  AddLabel(0, BFH_SCALEFIT, {});  // takes the room beside the menus
  add(Pan);
  add(Zoom);
  if (BitmapButtonGui* const toggle = add(HidePanel)) toggle->SetToggle(mIsPanelHidden);
  AddChoice(Views, BFH_LEFT, 100);
  BeginGroup(Spacer, BFH_LEFT, 1, 1);
  AddLabel(SpacerText, BFH_LEFT, {});
  EndGroup();
  BeginGroup(Navigators, BFH_RIGHT, 3, 1);
  if (BitmapButtonGui* const back = add(Back)) back->SetPopup(openNavigationPopupMenu<Navigation::Back>, this);
  if (BitmapButtonGui* const forward = add(Forward))
    forward->SetPopup(openNavigationPopupMenu<Navigation::Forward>, this);
  if (BitmapButtonGui* const parent = add(Parent)) parent->SetPopup(openNavigationPopupMenu<Navigation::Parent>, this);
  EndGroup();
  EndGroup();
  // No computed width is negative, so the next resizeMenuButtons is sure to set up the new spacer.
  mSpacerWidth = -1;
}

// Widens the spacer until it starts where the canvas ends, which pushes the gadgets before it to
// the left. With a spacer from 880 to 900 and a canvas that ends at 600, the width becomes 900 -
// 600 = 300. The right edge stays put because the stretching label gives way, so a second run
// finds 300 again. With a hidden panel the width is 0.
void MaterialNodeSystemDialog::resizeMenuButtons() {
  Int32 x, y, w, h, canvasX, canvasWidth, width = 0;
  if (!mIsPanelHidden && GetItemRect(Spacer, &x, &y, &w, &h) && GetItemRect(Canvas, &canvasX, &y, &canvasWidth, &h))
    width = std::max(0, x + w - canvasX - canvasWidth);
  // This runs after each layout message, so an unchanged width must not lead to yet another
  // layout.
  if (width == mSpacerWidth) return;
  mSpacerWidth = width;
  ClearGroup(Spacer);
  AddLabel(SpacerText, BFH_LEFT, {}, GuiPixels(width));
  Relayout(Spacer);
}

Bool MaterialNodeSystemDialog::InitValues() {
  selectedNodeChanged({});
  return true;
}

void MaterialNodeSystemDialog::showActiveMaterial() {
  BaseList2D const* const view = mGraph.getView();
  BaseMaterial* const material = view ? view->GetDocument()->GetActiveMaterial() : nullptr;
  if (!material) return;
  // The canvas is about to change nodes that other threads may be reading.
  StopAllThreads();
  mCanvas.showWithSources(*material);
}

// Its commands can still be called: they find no view of a document that nobody sees.
void MaterialNodeSystemDialog::DestroyWindow() {
  // Cleared first: selectedNodeChanged below then updates the menu state and returns before it
  // touches the panel or the history.
  mPanel = nullptr;
  setView(nullptr);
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
    // The change may come from the host's own managers. Without the flag, a hidden panel would
    // make the canvas's selection replace the one just made there.
    selectedNodeChanged(SelectionChangeFlag::NotInAttributes);
  }
  if (id == PREVIEW_READY) scheduleDelayedRedraw();
  return GeDialog::CoreMessage(id, message);
}

void MaterialNodeSystemDialog::setView(BaseList2D* view) {
  if (mGraph.setView(view)) mCanvas.updateView(NodeSystemUi::UpdateViewFlag::Redraw, nullptr);
}

// The first view with the Selected bit wins, and the first of all stands in when none has it. A
// document without views gets one named "Default", selected at once. The list is filled before the
// view is set, so it names the view that appears.
void MaterialNodeSystemDialog::updateNodeMaster() {
  GeListHead* const views = MaterialNodesHook::getNodeSystemHead(GetActiveDocument());
  if (!views) return setView(nullptr);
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
  if (!active) active = first;
  updateViewList(*views, *active);
  setView(active);
}

// An open list would close if it were made anew.
void MaterialNodeSystemDialog::updateViewList(GeListHead const& views, BaseList2D const& active) {
  Stack<::String> names;
  int shown = 0;
  for (auto* view = static_cast<BaseList2D*>(views.GetFirst()); view; view = view->GetNext()) {
    // The position serves as the option's id, and processGadget counts to it in the same way.
    // Views with equal names therefore stay distinct.
    if (view == &active) shown = names.size();
    names.push_back(view->GetName());
  }
  if (!std::ranges::equal(names, mViewNames)) {
    ClearOptions(Views);
    for (int i = 0; i < names.size(); ++i) AddOption(Views, i, names[i]);
    mViewNames = std::move(names);
  }
  PutInteger(Views, shown);
}

bool MaterialNodeSystemDialog::processGadget(Int32 id, BaseContainer const& message) {
  constexpr Int32 LEFT_BUTTON = 1;
  Int32 const value = message.GetInt32(BFM_ACTION_VALUE);
  switch (id) {
    case Views: {
      GeListHead* const views = MaterialNodesHook::getNodeSystemHead(GetActiveDocument());
      int index = 0;
      // Leaves the bit on just the chosen view, since updateNodeMaster takes the first one that
      // has it. Value 2 selects the third view and clears the others.
      for (GeListNode* view = views ? views->GetFirst() : nullptr; view; view = view->GetNext())
        index++ == value ? view->SetBits(NodeBit::Selected) : view->ClearBits(NodeBit::Selected);
      updateNodeMaster();
      selectedNodeChanged({});
      break;
    }
    case Pan:
      mCanvas.startDraggingMove(LEFT_BUTTON);
      break;
    case Zoom:
      mCanvas.startDraggingScale(LEFT_BUTTON, {});
      break;
    case HidePanel:
      mIsPanelHidden = value;
      Hide(PanelGroup, mIsPanelHidden);
      Hide(Navigators, mIsPanelHidden);
      // The canvas has taken or given up the panel's room, so the spacer needs another width.
      resizeMenuButtons();
      break;
    case Back:
      // The history has the newest first, so going back means a higher index. At either end
      // navigate ignores the call.
      navigate(mShownEntry + 1);
      break;
    case Forward:
      navigate(mShownEntry - 1);
      break;
    case Parent:
      handleParentNavigationButton(false);
      break;
    default:
      // Other gadgets of this window end here as handled; an id outside the range is a command,
      // which Command passes on.
      return id >= ButtonRow && id <= Panel;
  }
  return true;
}

Bool MaterialNodeSystemDialog::Message(BaseContainer const& message, BaseContainer& result) {
  constexpr Int32 WAS_LAID_OUT = FourCC("bISI"), WEIGHTS_CHANGED = FourCC("wChg");
  if (message.GetId() == WAS_LAID_OUT) resizeMenuButtons();
  if (message.GetId() == WEIGHTS_CHANGED) {
    if (message.GetInt32(WEIGHTS_CHANGED) == Body) {
      // Takes the moved border into mWeights, the container that CreateLayout hands to
      // GroupWeightsLoad.
      ReadWeights(Body, mWeights);
      resizeMenuButtons();
    }
    return true;
  }
  return GeDialog::Message(message, result);
}

void MaterialNodeSystemDialog::scheduleDelayedRedraw() {
  constexpr Int32 DELAY = 500;
  SetTimer(DELAY);
}

void MaterialNodeSystemDialog::Timer(BaseContainer const&) {
  // A timer goes on firing until it is set to 0; this makes it a single redraw for each delay.
  SetTimer(0);
  mCanvas.Redraw();
}

}
