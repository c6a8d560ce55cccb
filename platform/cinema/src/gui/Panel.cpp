/*
 * Shows the parameters of one or several nodes as groups of controls that fold, and carries edits
 * back to them. SetNodes links the nodes and calls Refresh, which reads the items again when nodes
 * have changed, lets Arrange reuse or build lines, and then fills in values with ShowValues.
 * Gadgets report to Hear, and to Hold around a drag; an edit goes on to Store or Press, which end
 * in Refresh, so the screen follows what the nodes made of it. Until GetWidget has made the
 * widget, Refresh only sets a flag.
 */
#include "cinema/src/gui/Panel.h"

#include <QApplication>
#include <QHBoxLayout>
#include <QLabel>
#include <QPointer>
#include <QScrollArea>
#include <QScrollBar>
#include <algorithm>

#include "cinema/AtomArray.h"
#include "cinema/BaseDocument.h"
#include "cinema/Description.h"
#include "cinema/NodeMessages.h"
#include "cinema/NodeTypes.h"
#include "cinema/src/PluginTable.h"
#include "cinema/src/gui/Interface.h"
#include "cinema/src/gui/Look.h"
#include "cinema/src/gui/PanelHead.h"

namespace {

// Not owned: the constructor enters a panel and the destructor takes it out.
std::vector<Panel*> gPanels;

constexpr int Margin = 6;
constexpr int OpenRows = 28;  // as many as can be read at a glance

QVBoxLayout* MakeColumn(QWidget& widget, int x, int y) {
  auto* const column = new QVBoxLayout(&widget);
  column->setContentsMargins(Look::Scaled(x), Look::Scaled(y), Look::Scaled(x), Look::Scaled(y));
  column->setSpacing(Look::Scaled(Look::RowGap));
  return column;
}

// What stands beside an item shares its row and is not counted: a shown group with three shown
// parameters makes 4.
int CountRows(PanelItem const& item) {
  if (!item.IsShown()) return 0;
  int count = 1;
  for (PanelItem const& each : item.items) count += CountRows(each);
  return count;
}

}

// Its end is that of all controls, which must not outlive it.
struct PanelWidget : QScrollArea {
  explicit PanelWidget(::Panel& owner) : panel(owner) {
    setFrameShape(QFrame::NoFrame);
    setWidgetResizable(true);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    auto* const content = new QWidget;
    content->setObjectName("content");
    MakeColumn(*content, Margin, Margin)->addStretch(1);  // takes all the room that is left
    setWidget(content);
  }
  // Qt may delete the widget together with its window. The controls go here, before the base class
  // deletes the content they stand in; the null lets GetWidget build a new one.
  ~PanelWidget() override {
    panel.Clear();
    panel.mWidget = nullptr;
  }
  // At scale 1, content of 300 by 900 asks for 360 by 600 and scrolls.
  QSize sizeHint() const override {
    QSize const content = widget()->sizeHint();
    return {std::max(content.width(), Look::Scaled(360)), std::min(content.height(), Look::Scaled(600))};
  }
  QSize minimumSizeHint() const override { return {Look::Scaled(200), Look::Scaled(60)}; }
  ::Panel& panel;  // QFrame has one, too
};

Panel::Panel(HostDialog* dialog) : mDialog(dialog) { gPanels.push_back(this); }

Panel::~Panel() {
  // Out of the list first, so that RefreshAll no longer finds a panel that is going away.
  std::erase(gPanels, this);
  delete mWidget;
}

QWidget& Panel::GetWidget() {
  if (!mWidget) {
    mWidget = new PanelWidget(*this);
    // GetChange starts counting at 1, so 0 stands for items that were not read yet.
    mChange = 0;
    Refresh();
  }
  return *mWidget;
}
QWidget& Panel::GetContent() { return *static_cast<PanelWidget&>(GetWidget()).widget(); }

void Panel::HaveHead(Bool on) { mHasHead = on; }
// Only the address is kept: the container must live until Forget, another Remember or the end of
// the panel.
void Panel::Remember(BaseContainer& open) { mMemory = &open; }

// --- nodes ---

void Panel::SetNodes(AtomArray const& nodes) {
  // The order counts: the first node supplies the values shown, and the same nodes in another
  // order are taken for other ones.
  std::vector<BaseLink> links(std::size_t(nodes.GetCount()));
  for (Int32 i = 0; i < nodes.GetCount(); ++i) links[std::size_t(i)].SetLink(nodes.At(i));
  std::erase_if(links, [](BaseLink const& link) { return !link.ForceGetLink(); });
  // Other nodes, other controls: a plug-in's GUI is made for one parameter.
  mHasOtherNodes |= !std::ranges::equal(links, mNodes, &BaseLink::SameTarget);
  mNodes = std::move(links);
  Refresh();
}

AtomArray Panel::GetNodes() const {
  AtomArray nodes;
  for (BaseLink const& link : mNodes)
    if (BaseList2D* const node = link.ForceGetLink()) nodes.Append(node);
  return nodes;
}

// Null also when the first node is gone while later ones live; Refresh then clears the panel.
BaseList2D* Panel::GetNode() { return mNodes.empty() ? nullptr : mNodes.front().ForceGetLink(); }

UInt32 Panel::GetChange() const {
  // One more for each node, so that their number counts too: two nodes at 5 and 7 give 1 + 6 + 8 =
  // 15.
  UInt32 sum = 1;
  AtomArray const nodes = GetNodes();
  for (Int32 i = 0; i < nodes.GetCount(); ++i) sum += 1 + nodes.At(i)->GetDirty(Dirty::Data | Dirty::Description);
  return sum;
}

// What is hidden, named and offered may hang on any value.
std::shared_ptr<PanelItem const> Panel::GetItems() {
  UInt32 const change = GetChange();
  // Other nodes may happen to have the same sum, so the flag forces a new reading.
  if (change == std::exchange(mChange, change) && !mHasOtherNodes) return mItems;
  // A new object each time: whoever still walks the former items keeps them alive by his own
  // pointer.
  mItems = std::make_shared<PanelItem>(ReadPanelItems(GetNodes()));

  // The first groups start open, until there is enough to read.
  mUsuallyOpen.clear();
  int rows = 0;
  for (PanelItem const& item : mItems->items) {
    if (!item.IsShown() || item.settings.GetBool(DescKey::Last)) continue;
    rows += CountRows(item);
    // Groups of 10, 15 and 8 rows add up to 10, 25 and 33: the third stays folded. The first one
    // opens even if it alone has more than OpenRows.
    if (rows <= OpenRows || mUsuallyOpen.empty()) mUsuallyOpen.insert(item.id[0].id);
  }
  return mItems;
}

GeData Panel::ReadValue(PanelItem const& item, Bool& isMixed) const {
  GeData value;
  isMixed = false;
  AtomArray const nodes = GetNodes();
  // The first node gives the value; the others are only compared with it.
  for (Int32 i = 0; i < nodes.GetCount(); ++i) {
    GeData other;
    nodes.At(i)->GetParameter(item.id, i == 0 ? value : other);
    if (i > 0) isMixed |= !(other == value);
  }
  // What was never set is off.
  if (value.GetType() == DataType::None && item.id[0].dataType == DataType::Switch) return false;
  // Numbers may be stored in another form than they are described.
  Bool const isWhole = value.GetType() == DataType::Integer || value.GetType() == DataType::Integer64;
  // A real parameter stored as the integer 3 comes back as 3.0, so that its control gets the type
  // it is described with.
  return item.id[0].dataType == DataType::Real && isWhole ? GeData(value.GetFloat()) : value;
}

Bool Panel::IsEnabled(PanelItem const& item) const {
  // One node that refuses is enough to disable the control for all.
  AtomArray const nodes = GetNodes();
  for (Int32 i = 0; i < nodes.GetCount(); ++i) {
    GeData value;
    nodes.At(i)->GetParameter(item.id, value);
    if (!nodes.At(i)->GetEnabling(item.id, value, {}, &item.settings)) return false;
  }
  return true;
}

// --- edits ---

Bool Panel::Store(DescID const& id, GeData const& value) {
  AtomArray const nodes = GetNodes();
  auto* const first = GetNode();
  BaseDocument* const document = first ? first->GetDocument() : nullptr;
  // The document is fetched once, so that the step is closed where it was opened, whatever the
  // nodes do in between.
  if (document) document->StartUndo();
  Bool isStored = false;
  for (Int32 i = 0; i < nodes.GetCount(); ++i) {
    auto* const node = static_cast<BaseList2D*>(nodes.At(i));
    BaseDocument* const around = node->GetDocument();
    // Each node is asked, even after one has accepted. A node outside of a document takes the
    // value directly.
    isStored |= around ? around->UserSetParameter(node, id, value)
                       : node->SetParameter(id, value, DESCFLAGS_SET::UserInteraction);
  }
  if (document) document->EndUndo();
  // The id may lie in a gadget that this call removes, so nothing may read it from here on.
  Refresh();
  return isStored;
}

Bool Panel::Press(Int32 button) {
  AtomArray const nodes = GetNodes();
  Bool isDone = false;
  for (Int32 i = 0; i < nodes.GetCount(); ++i) {
    auto* const node = static_cast<BaseList2D*>(nodes.At(i));
    DescriptionCommand command{button};
    BaseDocument* const document = node->GetDocument();
    isDone |= document ? document->UserPressButton(node, button) : node->Message(NodeMessage::Command, &command);
  }
  Refresh();
  return isDone;
}

Bool Panel::Hear(Gadget& from, BaseContainer const& message) {
  if (message.GetId() != BFM_ACTION) return false;
  if (from.kind == GadgetKind::Button) return Press(from.id);
  GeData const value = message.GetData(BFM_ACTION_VALUE);
  // What is chosen already is no edit: undo would seem to do nothing.
  PanelControl const* const control = from.kind == GuiId::Choice ? FindControl(from.id) : nullptr;
  // Mixed values are excepted: with 1 and 2 in two nodes the control was given 1, and choosing 1
  // still has to change the second node.
  if (control && !control->isMixed && control->shown == value) return true;
  // Before Store, because the Refresh in there compares with what was shown last.
  ForgetShown(from);
  return Store(from.id, value);
}

// The control shows what the user wants. It is told what the node made of that, also when this is the old value.
void Panel::ForgetShown(Gadget const& gadget) {
  // A gadget that has been replaced would find its successor under the same id; the comparison of
  // addresses leaves that one alone.
  PanelControl* const control = FindControl(gadget.id);
  if (control && control->gadget.get() == &gadget) control->shown = {};
}

// All steps of a drag are one for the user.
void Panel::Hold(Gadget& gadget, Bool on) {
  // A repeated start or end is ignored, so that undo steps stay in pairs.
  if (on == Bool(mHeld)) return;
  ForgetShown(gadget);
  mHeld = on ? &gadget : nullptr;
  if (on) {
    AtomArray const nodes = GetNodes();
    for (Int32 i = 0; i < nodes.GetCount(); ++i)
      if (BaseDocument* const document = static_cast<BaseList2D*>(nodes.At(i))->GetDocument()) {
        // Once for each node, also when several share a document: three nodes in one document make
        // three starts and, by the three links, three ends.
        document->StartUndo();
        mHeldDocuments.emplace_back().SetLink(document);
      }
    return;
  }
  // Ends the steps of the documents noted at the start, as the panel may have got other nodes
  // since. The list is emptied first, so no step is ended twice.
  for (BaseLink const& link : std::exchange(mHeldDocuments, {}))
    if (auto* const document = static_cast<BaseDocument*>(link.ForceGetLink())) document->EndUndo();
  Refresh();
}

// --- screen ---

void Panel::RefreshAll() {
  // Walks a copy, since a refresh may make or delete panels; those deleted meanwhile are skipped.
  for (Panel* const panel : std::vector(gPanels))
    if (std::ranges::find(gPanels, panel) != gPanels.end()) panel->Refresh();
}

void Panel::Refresh() {
  // A control that is being built or filled may edit the node, or ask for another one.
  mMustRefresh = true;
  // A call from within leaves its request in the flag, and the loop below makes another pass for
  // it.
  if (!mWidget || mIsRefreshing) return;
  mIsRefreshing = true;
  constexpr int MostTimes = 3;
  // The flag is taken before the count is checked: a request left after the third pass is dropped,
  // so controls that edit in every pass cannot keep this going forever.
  for (int i = 0; std::exchange(mMustRefresh, false) && i < MostTimes; ++i) {
    if (mHasOtherNodes || !GetNode()) Clear();
    if (!GetNode()) continue;
    auto const items = GetItems();
    // Reset only after GetItems, which needs the flag to read anew. The same nodes keep their
    // scroll position.
    if (std::exchange(mHasOtherNodes, false)) mWidget->verticalScrollBar()->setValue(0);
    // Ahead of Arrange, which leaves place 0 to the head once there is one.
    if (mHasHead) ShowHead(*items);
    Arrange(GetContent(), mLines, items->items, 0);
    for (auto const& line : mLines) ShowValues(*line);
    if (mWidget->isVisible()) GetContent().layout()->activate();
  }
  mIsRefreshing = false;
}

void Panel::ShowHead(PanelItem const& items) {
  if (!mHead) {
    if (items.beside.empty()) return;
    // Copied into the panel first, because a PanelControl holds only a reference to its item.
    mName.item = items.beside.front();
    PanelControl const* const name = AddControl(mName, mName.item);
    if (!name) return;
    mHead = std::make_unique<PanelHead>(*name->gadget->widget);
    mName.widget = mHead->widget;
    static_cast<QVBoxLayout*>(GetContent().layout())->insertWidget(0, mName.widget);
    mName.widget->show();
  }
  mHead->Show(GetNodes());
  ShowValues(mName);
}

void Panel::Clear() {
  // The lines leave the panel before they are dropped, so that calls made on the way find an empty
  // list and not a half cleared one.
  for (auto const& line : std::exchange(mLines, {})) Drop(*line);
  if (mHead) Drop(mName);
  mHead = nullptr;
}

void Panel::Forget() {
  // Call this before a container lent by Remember ends; the panel then returns to its own.
  Clear();
  mNodes.clear();
  mMemory = &mOwnMemory;
}

// What is there and still fits stays, so that nothing moves away under the user's hands.
void Panel::Arrange(QWidget& content, Lines& lines, std::vector<PanelItem> const& items, int level) {
  auto* const column = static_cast<QVBoxLayout*>(content.layout());
  // A former line that is used again leaves a null pointer behind, so it cannot be taken twice.
  Lines former = std::exchange(lines, {});
  // One texture beside a number makes all parameter lines at this level leave room for one.
  Bool const leavesRoom =
      std::ranges::any_of(items, [](PanelItem const& item) { return item.IsShown() && item.HasSlot(); });
  int place = level == 0 && mHead ? 1 : 0;
  for (PanelItem const& item : items) {
    if (!item.IsShown()) continue;
    // A group is matched by id, name and what stands beside it, not by what lies in it, so it
    // outlives changes of its contents.
    auto const known = std::ranges::find_if(former, [&](auto const& line) {
      return line && line->item.LooksAs(item) && (item.IsGroup() || line->leavesRoom == leavesRoom);
    });
    if (known != former.end())
      lines.push_back(std::move(*known));
    else
      lines.push_back(item.IsGroup() ? MakeGroup(item, level) : MakeLine(item, leavesRoom));
    PanelLine& line = *lines.back();
    // From A, B, C to A, C: C is found at 2, wanted at 1, and moved there; B is dropped at the
    // end. A new widget has index -1 and is inserted the same way.
    if (column->indexOf(line.widget) != place) {
      column->removeWidget(line.widget);
      column->insertWidget(place, line.widget);
      line.widget->show();  // Qt would do so in the next turn
    }
    ++place;
    if (item.IsGroup()) UpdateGroup(line, item, level);
  }
  // For group, group, parameter only the second group shows its end.
  for (std::size_t i = 0; level > 0 && i < lines.size(); ++i)
    if (lines[i]->end) lines[i]->end->setVisible(i + 1 < lines.size() && !lines[i + 1]->item.IsGroup());
  for (auto const& line : former)
    if (line) Drop(*line);
}

std::unique_ptr<PanelLine> Panel::MakeGroup(PanelItem const& item, int level) {
  auto line = std::make_unique<PanelLine>();
  // The callbacks keep this address, which stays the same when the owning pointer moves from list
  // to list.
  PanelLine* const made = line.get();
  line->item = {.id = item.id, .group = item.group, .settings = item.settings, .beside = item.beside};
  line->isOn = IsOn(item);
  RememberStart(item, level);
  Look::FoldedGroup const group = Look::MakeGroup(
      item.settings.GetString(DescKey::Name), level, false,
      [=](QWidget& content) {
        MakeColumn(content, 0, level == 0 ? 4 : 2);
        made->content = &content;
      },
      [=, this](Bool isOpen) {
        // The choice is only written to the memory; UpdateGroup reads it back in the refresh and
        // does the folding.
        mMemory->SetBool(made->item.id[0].id, isOpen);
        Refresh();
      });
  line->widget = group.whole;
  if (level > 0) {
    auto* const end = new QFrame;
    end->setFrameShape(QFrame::HLine);
    end->setFrameShadow(QFrame::Plain);
    end->setForegroundRole(QPalette::Mid);
    end->setFixedHeight(Look::Scaled(7));
    group.whole->layout()->addWidget(line->end = end);
  }
  line->fold = group.fold;
  // Goes over the line's own copy, as the controls refer to it. Each is put in front of those
  // before.
  for (PanelItem const& beside : line->item.beside)
    if (PanelControl const* const control = AddControl(*line, beside))
      static_cast<QHBoxLayout*>(group.bar->layout())->insertWidget(0, control->gadget->widget);
  line->bar = group.bar;
  // Comes last and needs the bar: UpdateGroup looks for this control at the end of the list.
  ShowBarGui(*line);
  return line;
}

// A plug-in's GUI for the group itself stands at the end of its bar.
void Panel::ShowBarGui(PanelLine& line) {
  if (!PluginTable::FindStructure(line.item.settings.GetInt32(DescKey::Gui), PluginType::CustomGui)) return;
  if (PanelControl const* const control = AddControl(line, line.item))
    line.bar->layout()->addWidget(control->gadget->widget);
}

// Open or folded, until somebody folds it.
void Panel::RememberStart(PanelItem const& item, int level) {
  // What is remembered already wins over all defaults below.
  if (mMemory->GetType(item.id[0].id) != DataType::None) return;
  Bool isUsual = level > 0 || mUsuallyOpen.contains(item.id[0].id), isMixed = false;
  if (!item.beside.empty()) isUsual = ReadValue(item.beside.front(), isMixed).GetBool();
  // The description's own word comes first, then the switch, then the level and the room there is.
  mMemory->SetBool(item.id[0].id, item.settings.GetBool(DescKey::Open, isUsual));
}

// By its switch, when it has one.
Bool Panel::IsOn(PanelItem const& group) const {
  Bool isMixed = false;
  return !group.isHidden && (group.beside.empty() || ReadValue(group.beside.front(), isMixed).GetBool());
}

void Panel::UpdateGroup(PanelLine& line, PanelItem const& item, int level) {
  // A group is reused even when its settings differ, so they are brought up to date here, in
  // place, where controls refer to them.
  if (!(line.item.settings == item.settings)) {
    line.item.settings = item.settings;
    if (!line.controls.empty() && &line.controls.back().item == &line.item) {
      // This may run within a message from that very gadget, by way of Hear and Store, so it is
      // handed on and not deleted here.
      RemoveLater(std::move(line.controls.back().gadget));
      line.controls.pop_back();
    }
    ShowBarGui(line);
  }
  Bool const isOn = IsOn(item);
  if (isOn && !line.isOn) mMemory->SetBool(item.id[0].id, true);  // whoever switches it on wants to see it
  line.isOn = isOn;
  // A hidden group is folded without touching the memory, and comes back as it was.
  line.isOpen = !item.isHidden && mMemory->GetBool(item.id[0].id);
  line.fold(line.isOpen, !item.isHidden);
  // A folded group keeps the lines it has; they are arranged again when it opens.
  if (line.isOpen) Arrange(*line.content, line.lines, item.items, level + 1);
}

// --- values ---

// The control shows a picture of it, and it may have changed.
static Bool IsShaderLink(GeData const& value) {
  BaseLink const* const link = value.GetBaseLink();
  BaseList2D const* const target = link ? link->ForceGetLink() : nullptr;
  return target && target->IsInstanceOf(NodeType::Shader);
}

void Panel::ShowValues(PanelLine& line) {
  for (PanelControl& control : line.controls) {
    // Asked in every pass, even if the value is the same: enabling may depend on other parameters.
    Bool const isEnabled = IsEnabled(control.item);
    control.gadget->widget->setEnabled(isEnabled);
    if (control.label) control.label->setEnabled(isEnabled);
    Bool isMixed = false;
    GeData value = ReadValue(control.item, isMixed);
    if (value == control.shown && isMixed == control.isMixed && !IsShaderLink(value)) continue;
    // Noted before the control is told, so that a choice that echoes the value is recognised in
    // Hear as no edit.
    control.shown = value;
    control.isMixed = isMixed;
    control.gadget->SetValue(value, isMixed);
  }
  if (!line.isOpen) return;
  for (auto const& inner : line.lines) ShowValues(*inner);
}

PanelControl* Panel::FindControl(DescID const& id, Bool opensGroups) {
  std::function<PanelControl*(Lines&)> const find = [&](Lines& lines) -> PanelControl* {
    for (auto const& line : lines) {
      for (PanelControl& control : line->controls)
        if (control.item.id == id) return &control;
      if (PanelControl* const found = find(line->lines)) return found;
    }
    return nullptr;
  };
  // Makes the widget if need be, as there are no controls without it.
  GetWidget();
  for (PanelControl& control : mName.controls)
    if (control.item.id == id) return &control;
  PanelControl* found = find(mLines);
  if (found || !opensGroups) return found;

  // Opens what lies around it, from the outside.
  std::function<Bool(std::vector<PanelItem> const&)> const open = [&](std::vector<PanelItem> const& items) {
    for (PanelItem const& item : items) {
      auto const isIt = [&](PanelItem const& each) { return each.id == id; };
      if (isIt(item) || std::ranges::any_of(item.beside, isIt)) return true;
      if (!item.IsGroup() || !open(item.items)) continue;
      // Reached on the way back from the inside, once for each group around the parameter. A group
      // that is itself looked for is not opened.
      mMemory->SetBool(item.id[0].id, true);
      return true;
    }
    return false;
  };
  open(GetItems()->items);
  Refresh();
  // Null if the id is unknown or has no control. The pointer is good only until lines are rebuilt.
  return find(mLines);
}

DescID Panel::FindLine(Lines const& lines, std::function<Bool(QWidget const&)> const& isIt) {
  auto const line = std::ranges::find_if(lines, [&](auto const& each) { return isIt(*each->widget); });
  if (line == lines.end()) return {};
  for (PanelControl const& control : (*line)->controls)
    if (isIt(*control.gadget->widget) || (control.label && isIt(*control.label))) return control.item.id;
  DescID const inner = FindLine((*line)->lines, isIt);
  // On the bar of a group, away from its controls, nothing inside matches and the group's own id
  // is the answer.
  return inner.GetDepth() > 0 ? inner : (*line)->item.id;
}

BaseList2D* Panel::FindAsked(DescID& id) {
  QWidget const* const focus = QApplication::focusWidget();
  std::function<Bool(QWidget const&)> const isPointed = [](QWidget const& widget) { return widget.underMouse(); };
  std::function<Bool(QWidget const&)> const hasFocus = [&](QWidget const& widget) {
    return &widget == focus || widget.isAncestorOf(focus);
  };
  for (auto const& isIt : {isPointed, hasFocus})
    for (Panel* const panel : gPanels) {
      if (!panel->mWidget || !panel->mWidget->isVisible() || !panel->GetNode() || !isIt(*panel->mWidget)) continue;
      // Stays empty over the head or a margin, though the node is still returned.
      id = FindLine(panel->mLines, isIt);
      return panel->GetNode();
    }
  return nullptr;
}
