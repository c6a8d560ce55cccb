/*
 * Shows the active document's passes beside a catalogue of those that can be added, with the
 * parameters of one node next to them. CreateLayout makes the widgets and InitValues fills them;
 * after that a document change, a button or a tree callback leads to updateTree and
 * updateDescription, which look up the document's list anew. What the description finally gets is
 * settled in showParameters. The widget pointers are null until the layout exists and again after
 * DestroyWindow, so the refreshing methods test them first.
 */
#include "dialogs/MultipassDialog.h"

#include "cinema/BaseDocument.h"
#include "cinema/NodeMessages.h"
#include "plugin/PluginIds.h"
#include "renderer/Multipass.h"
#include "utils/GroupWeights.h"
#include "utils/NodeUtils.h"

namespace Kestal::Nubrix {

namespace {

// Entries without a number take the one before plus one: ActiveTree is 1001, Buttons 1863. Six
// more fit behind Buttons before 1870 would be used twice.
enum Gadget : Int32 {
  Outer = 1000,
  ActiveTree,
  Description,
  AvailableTree,
  AvailableLabel,
  ActiveLabel,
  Collapse,
  Add,
  Delete,
  Trees = 1850,
  Lists = 1860,
  AvailablePanel,
  AvailableTitle,
  Buttons,
  ActivePanel = 1870,
  ActiveTitle,
  ActiveFrame
};

constexpr Int32 FILL = BFH_SCALEFIT | BFV_SCALEFIT;

// The off keys are stored as false, not left out. They are written last, so a key in both lists
// ends up false.
BaseContainer makeSwitches(std::initializer_list<Int32> on, std::initializer_list<Int32> off) {
  BaseContainer settings;
  for (Int32 const key : on) settings.SetBool(key, true);
  for (Int32 const key : off) settings.SetBool(key, false);
  return settings;
}

}

// --- the document's passes ---

BaseList2D* MultipassDialog::getCurrentMultipassNode() {
  BaseDocument* const document = GetActiveDocument();
  return document ? document->FindSceneHook(HiddenType::PassesHook) : nullptr;
}

// The hook hands out its list in answer to a message. Without a document, a hook or an answer the
// result is null, and callers have to reckon with that.
GeListHead* MultipassDialog::getPassesHead() {
  BaseList2D* const hook = getCurrentMultipassNode();
  RetrievePrivateData answer;
  return hook && hook->Message(NodeMessage::PrivateData, &answer) ? static_cast<GeListHead*>(answer.data) : nullptr;
}

void MultipassDialog::addPasses(StaticPassesTreeView::PassTreeDrag& added) {
  GeListHead* const passes = getPassesHead();
  if (!passes) return;
  // The null target is what appends the passes. After does not change the place then, but
  // InsertObject returns at once for a mode that is not Before, After or Under.
  activeTreeFunctions.InsertObject(passes, this, nullptr, PassDrag::Catalogue, &added, MultipassTreeView::After, true);
  updateTree();
}

// --- layout ---

Bool MultipassDialog::CreateLayout() {
  constexpr Int32 MOVABLE_BORDERS = 0x10000;
  SetTitle("Nubrix Multi-Pass");
  BeginGroup(Outer, FILL, 2, 1, {}, MOVABLE_BORDERS);
  SetGap(3, 3);
  BeginGroup(Trees, FILL, 2, 1);
  SetGap(0, 0);
  BeginGroup(Lists, FILL, 3, 1);
  SetGap(0, 0);
  createStaticTreeLayout();
  BeginGroup(Buttons, 0, 1, 2);
  SetPadding(4, 0, 4, 0);
  AddPushButton(Add, FitH, ">", 22);
  AddPushButton(Delete, FitH, "x", 22);
  EndGroup();
  createTreeLayout();
  EndGroup();
  AddLineV();
  EndGroup();
  createDescriptionLayout();
  EndGroup();

  GroupWeights::setDefaults(groupWeights, 50, 50);
  GroupWeightsLoad(Outer, groupWeights);
  // The collapsed state outlives DestroyWindow, so a window that is opened again has to hide the
  // catalogue and its buttons anew.
  Hide(AvailablePanel, collapsed);
  return Hide(Buttons, collapsed);
}

void MultipassDialog::createStaticTreeLayout() {
  constexpr Int32 COLUMN = 0;
  BeginGroup(AvailablePanel, FILL, 1, 2);
  BeginGroup(AvailableTitle, BFH_SCALEFIT, 1, 1);
  SetPadding(4, 1, 4, 0);
  AddLabel(AvailableLabel, BFH_SCALEFIT, "Available passes");
  EndGroup();
  BaseContainer const settings = makeSwitches(
      {FourCC("tver"), FourCC("tvfl"), FourCC("tvhh"), FourCC("noau"), FourCC("tvab"), FourCC("tvck"), FourCC("brdr")},
      {FourCC("tvnm")});
  availableTree =
      static_cast<TreeViewGui*>(AddGui(AvailableTree, GuiId::TreeView, "Available passes", FILL, 175, 0, settings));
  if (availableTree) {
    BaseContainer columns;
    columns.SetInt32(COLUMN, FourCC("tree"));
    availableTree->SetColumns(columns);
    availableTree->SetColumnTitle(COLUMN, "Pass Type");
  }
  EndGroup();
}

void MultipassDialog::createTreeLayout() {
  BeginGroup(ActivePanel, FILL, 1, 3);
  BeginGroup(ActiveTitle, BFH_SCALEFIT, 2, 1);
  SetPadding(4, 1, 4, 0);
  SetGap(4, 0);
  AddLabel(ActiveLabel, BFH_SCALEFIT, "Active passes");
  AddPushButton(Collapse, BFH_RIGHT, collapsed ? ">>" : "<<", 30);
  EndGroup();
  BeginGroup(ActiveFrame, FILL, 1, 2);
  BaseContainer const settings =
      makeSwitches({FourCC("tvod"), FourCC("ctdr"), FourCC("tvnm"), FourCC("tvhh"), FourCC("tvfl"), FourCC("tvab"),
                    FourCC("tvck"), FourCC("tver"), FourCC("brdr")},
                   {FourCC("noau"), FourCC("tvcd"), FourCC("tvad"), FourCC("tvnb")});
  activeTree = static_cast<TreeViewGui*>(AddGui(ActiveTree, GuiId::TreeView, {}, FILL, 215, 0, settings));
  if (activeTree) {
    // The order must match the Column enumeration of the tree view, and FILTER_COLUMN in
    // isPointerAtTop: 0 enabled, 1 filter, 2 name.
    constexpr struct {
      Int32 kind;
      char const* title;
    } COLUMNS[] = {{FourCC("cbox"), "Enbl"}, {FourCC("cbox"), "Fltr"}, {FourCC("tree"), "Name"}};
    BaseContainer columns;
    for (Int32 i = 0; i < Int32(std::size(COLUMNS)); ++i) columns.SetInt32(i, COLUMNS[i].kind);
    activeTree->SetColumns(columns);
    for (Int32 i = 0; i < Int32(std::size(COLUMNS)); ++i) activeTree->SetColumnTitle(i, COLUMNS[i].title);
  }
  EndGroup();
  EndGroup();
}

void MultipassDialog::createDescriptionLayout() {
  BaseContainer settings = makeSwitches({FourCC("fldg")}, {FourCC("titl"), FourCC("noun"), FourCC("onid")});
  // The widget gets the addresses of two members, so the dialog must outlive it.
  settings.SetPointer(FourCC("stor"), &descriptionStorage);
  settings.SetPointer(FourCC("fsto"), &descriptionFoldStorage);
  description = static_cast<DescriptionCustomGui*>(
      AddGui(Description, GuiId::Description, "Pass Properties", FILL, 0, 0, settings));
}

Bool MultipassDialog::InitValues() {
  availableNodes = StaticPassesTreeView::getNodes();
  updateTree();
  startDescription();
  return true;
}

// Of a document that was not shown before. Until something is selected or deselected the list as a whole is shown: half
// of the window would be empty.
void MultipassDialog::startDescription() {
  // CoreMessage compares this with the current list to notice that another one has to be shown.
  startedFor = getPassesHead();
  showsList = true;
  updateDescription();
}

void MultipassDialog::DestroyWindow() {
  activeTree = availableTree = nullptr;
  description = nullptr;
  // Otherwise showParameters would take the node for already shown when the window is opened
  // again, and the new description would stay empty.
  shown.SetLink(nullptr);
}

// --- what is shown ---

bool MultipassDialog::updateTree() {
  // A missing list is passed on as a null root. The catalogue is refreshed only after the active
  // tree has accepted its root, and its own failure does not change the result.
  if (!activeTree || !activeTree->Show(getPassesHead(), &activeTreeFunctions, this)) return false;
  activeTree->Reload();
  if (availableTree && availableTree->Show(&availableNodes, &availableTreeFunctions, this)) availableTree->Reload();
  return true;
}

void MultipassDialog::updateDescription() {
  if (!activeTree || !description) return;
  GeListHead* const passes = getPassesHead();
  GeListNode* selected = nullptr;
  // The list itself comes before its passes, and among these the first selected one wins. With
  // nothing selected the list is the fallback while showsList holds; after that the description is
  // emptied.
  if (passes && passes->GetMain()->HasBits(NodeBit::Selected)) selected = passes->GetMain();
  if (passes)
    for (Detail::C4DNodeIterator<GeListNode> pass(passes->GetFirst()); pass && !selected; ++pass)
      if ((*pass)->HasBits(NodeBit::Selected)) selected = *pass;
  if (passes && !selected && showsList) selected = passes->GetMain();
  showParameters(static_cast<BaseList2D*>(selected));
}

void MultipassDialog::updateDescription(BaseList2D* node) {
  // The caller has made a choice, even if it is null, so the list is no longer the fallback for an
  // empty selection.
  showsList = false;
  showParameters(node);
}

void MultipassDialog::showParameters(BaseList2D* node) {
  if (!activeTree || !description) return;
  if (!node) activeTree->ClearFocus();
  // Document changes come here again and again with the same node, which need not be set anew.
  // Null is not caught here, so emptying reaches the widget each time.
  if (node && shown.ForceGetLink() == node) return;
  shown.SetLink(node);
  description->SetObject(node);
}

bool MultipassDialog::isPointerAtTop(void* item) const {
  constexpr Int32 FILTER_COLUMN = 1, EDGE = 4;
  Int32 x, y;
  // The y is read only after PointerInCell has succeeded and filled it. A y of 4 still counts as
  // the edge, 5 does not.
  return activeTree && activeTree->PointerInCell(item, FILTER_COLUMN, &x, &y) && y <= EDGE;
}

Bool MultipassDialog::CoreMessage(Int32 id, BaseContainer const& msg) {
  constexpr Int32 DOCUMENT_CHANGED = 604;
  if (id == DOCUMENT_CHANGED) {
    updateTree();
    // The same list keeps what the user chose; another one starts over with the list as a whole.
    getPassesHead() == startedFor ? updateDescription() : startDescription();
    BaseList2D* const hook = getCurrentMultipassNode();
    if (hook && hook->GetDataInstance()->GetBool(Multipass::PassListParameter::Enabled))
      Multipass::NubrixMultipassHook::synchronizeCinemaPasses(
          hook, Multipass::NubrixMultipassHook::CinemaSynchronization::Rebuild);
  }
  return GeDialog::CoreMessage(id, msg);
}

// --- what the user does ---

Bool MultipassDialog::Command(Int32 id, BaseContainer const& msg) {
  switch (id) {
    case Add: {
      StaticPassesTreeView::PassTreeDrag selected(availableNodes);
      addPasses(selected);
      return true;
    }
    case Delete:
      // Without a list this is null, and DeletePressed then returns at once.
      activeTreeFunctions.DeletePressed(getPassesHead(), this);
      updateTree();
      return true;
    case Collapse:
      toggleAvailable();
      return true;
    default:
      return GeDialog::Command(id, msg);
  }
}

Bool MultipassDialog::Message(BaseContainer const& msg, BaseContainer& result) {
  constexpr Int32 WEIGHTS_CHANGED = FourCC("wChg");
  // The same code is the id of the message and the key of the group it is about. Changes in groups
  // other than Outer go to the base class.
  if (msg.GetId() == WEIGHTS_CHANGED && msg.GetInt32(WEIGHTS_CHANGED) == Outer) return ReadWeights(Outer, groupWeights);
  return GeDialog::Message(msg, result);
}

// Without the catalogue its room goes to the parameters, and comes back from there.
void MultipassDialog::toggleAvailable() {
  Int32 x, y, width, height, whole, parameters;
  bool canMeasure =
      GetItemRect(Outer, &x, &y, &whole, &height) && GetItemRect(Description, &x, &y, &parameters, &height);
  collapsed = !collapsed;
  if (collapsed && canMeasure) {
    // Measured before the buttons are hidden below. Their right edge is the room that becomes
    // free; it is kept in a member because expanding needs the same number again.
    canMeasure = GetItemRect(Buttons, &x, &y, &width, &height);
    collapsedPanelWidth = canMeasure ? x + width : -1;
  }
  if (canMeasure && collapsedPanelWidth > 0) {
    // With a whole width of 1000, parameters of 500 and a right edge of 230, collapsing gives
    // weights of 270 and 730. Expanding takes the 230 off again: 730 - 230 = 500, so both sides
    // get 500. The lower limit of 1 keeps a weight from becoming zero or negative in a narrow
    // window. If measuring failed, the weights stay as they are and the panels are still switched.
    Int32 const wanted = parameters + (collapsed ? collapsedPanelWidth : -collapsedPanelWidth);
    GroupWeights::set(groupWeights, GroupWeights::Columns,
                      {Float(std::max(1, whole - wanted)), Float(std::max(1, wanted))});
    GroupWeightsLoad(Outer, groupWeights);
  }
  Hide(AvailablePanel, collapsed);
  Hide(Buttons, collapsed);
  PutText(Collapse, collapsed ? ">>" : "<<");
  updateTree();
}

}
