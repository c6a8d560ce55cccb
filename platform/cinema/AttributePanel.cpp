/*
 * Flattens the items of a Panel into rows and lets code act on them within the limits of a user.
 * Find rebuilds the rows from the panel each time, so Edit and Press judge hidden and enabled by
 * the present state, and a row pointer lasts only until the next rebuild. Enter and GetPlace have
 * the panel reveal the control first, while GetText and GetCutTexts take it as it is. The last
 * part puts a panel into a dialog as a gadget, whose DescriptionCustomGui passes its nodes to the
 * same AttributePanel.
 */
#include "cinema/AttributePanel.h"

#include <QCoreApplication>
#include <QWidget>
#include <algorithm>
#include <functional>

#include "cinema/AtomArray.h"
#include "cinema/BaseList2D.h"
#include "cinema/CustomGui.h"
#include "cinema/Description.h"
#include "cinema/HostGuis.h"
#include "cinema/src/gui/CutTexts.h"
#include "cinema/src/gui/HostDialog.h"
#include "cinema/src/gui/Interface.h"
#include "cinema/src/gui/Panel.h"

AttributePanel::AttributePanel(Panel& panel) : mPanel(panel) {}

void AttributePanel::SetObjects(AtomArray const& nodes) { mPanel.SetNodes(nodes); }

std::vector<AttributePanel::Row> const& AttributePanel::GetRows() {
  mRows.clear();
  auto const items = mPanel.GetItems();
  std::function<void(PanelItem const&)> const add = [&](PanelItem const& item) {
    // Groups and items without an id give no row, but the walk still goes on to what lies beside
    // and below them.
    if (item.id.GetDepth() > 0 && !item.IsGroup()) {
      Row row{.id = item.id,
              .group = item.group,
              .name = item.settings.GetString(DescKey::Name),
              .guiId = item.settings.GetInt32(DescKey::Gui),
              .hidden = item.isHidden,
              .enabled = mPanel.IsEnabled(item)};
      row.value = mPanel.ReadValue(item, row.mixed);
      PanelControl const* const control = mPanel.FindControl(item.id);
      HostDialog const* const inner = control ? control->gadget->GetInner() : nullptr;
      // Null unless the inner dialog is owned by an iCustomGui, so callers must test gui before
      // use.
      row.gui = inner ? dynamic_cast<iCustomGui*>(inner->owner) : nullptr;
      mRows.push_back(std::move(row));
    }
    for (PanelItem const& each : item.beside) add(each);
    for (PanelItem const& each : item.items) add(each);
  };
  add(*items);
  return mRows;
}

AttributePanel::Row const* AttributePanel::Find(DescID const& id) {
  // Called to refill mRows; the result points into that vector.
  GetRows();
  auto const row = std::ranges::find(mRows, id, &Row::id);
  return row != mRows.end() ? &*row : nullptr;
}

Bool AttributePanel::Edit(DescID const& id, GeData const& value) {
  Row const* const row = Find(id);
  return row && !row->hidden && row->enabled && mPanel.Store(id, value);
}

Bool AttributePanel::Press(Int32 button) {
  Row const* const row = Find(button);
  return row && !row->hidden && row->enabled && mPanel.Press(button);
}

void AttributePanel::Maximise(DescID const& id, Bool on) {
  constexpr Int32 Minimised = 1, Maximised = 2;
  // The control is revealed before the rows are built, because a row gets its gui only from a
  // control that exists at that moment.
  Row const* const row = mPanel.FindControl(id, true) ? Find(id) : nullptr;
  if (row && row->gui && row->gui->SupportLayoutSwitch()) row->gui->SetLayoutMode(on ? Maximised : Minimised);
}

Bool AttributePanel::Reveal(DescID const& id) { return mPanel.FindControl(id, true); }

Bool AttributePanel::Enter(DescID const& id, GeData const& value) {
  PanelControl* const control = mPanel.FindControl(id, true);
  // The user sees where it lies before the hand goes there.
  QCoreApplication::sendPostedEvents(nullptr, QEvent::LayoutRequest);
  return control && IsReachable(*control->gadget->widget) && control->gadget->Enter(value);
}

String AttributePanel::GetText(DescID const& id) {
  PanelControl const* const control = mPanel.FindControl(id);
  return control ? control->gadget->GetText() : String();
}

std::vector<String> AttributePanel::GetCutTexts(DescID const& id) {
  PanelControl const* const control = mPanel.FindControl(id);
  std::vector<String> texts = control ? FindCutTexts(*control->gadget->widget) : std::vector<String>();
  // The label is a widget apart from the gadget, so its cut texts are searched separately and
  // follow the gadget's.
  if (control && control->label)
    for (String const& text : FindCutTexts(*control->label)) texts.push_back(text);
  return texts;
}

Bool AttributePanel::GetPlace(DescID const& id, Int32* x, Int32* y, Int32* w, Int32* h) {
  PanelControl const* const control = mPanel.FindControl(id, true);
  // On false the four results stay unwritten.
  if (!control || !control->gadget->widget->isVisible()) return false;
  QWidget const& widget = *control->gadget->widget;
  QPoint const place = widget.mapTo(widget.window(), QPoint());
  *x = place.x();
  *y = place.y();
  *w = widget.width();
  *h = widget.height();
  return true;
}

// --- in dialogs ---

namespace {

class DescriptionGadget : public Gadget {
 public:
  // The base class takes the widget while the parameter still owns the panel. After the move the
  // parameter is null, so face has to be bound to the member, hence this->panel.
  DescriptionGadget(GadgetOrder const& order, std::unique_ptr<Panel> panel)
      : Gadget(order, &panel->GetWidget()), panel(std::move(panel)), face(*this->panel) {
    // The caller's containers keep what is open.
    constexpr Int32 Title = FourCC("titl"), OpenGroups = FourCC("stor");
    this->panel->HaveHead(order.settings.GetBool(Title, true));
    if (auto* const open = static_cast<BaseContainer*>(order.settings.GetPointer(OpenGroups)))
      this->panel->Remember(*open);
    gui = std::make_unique<DescriptionCustomGui>(*this);
  }
  // The lent containers go with the dialog.
  void LetGo() override { panel->Forget(); }

  // Declared before face, which keeps a reference to it: members are made in this order and
  // destroyed in reverse.
  std::unique_ptr<Panel> const panel;
  AttributePanel face;
};

}

std::unique_ptr<Gadget> MakeDescription(GadgetOrder const& order) {
  return std::make_unique<DescriptionGadget>(order, std::make_unique<Panel>(order.dialog));
}

void DescriptionCustomGui::SetObject(BaseList2D* node) {
  AtomArray nodes;
  // Null passes on an empty list instead of a list with a null entry.
  if (node) nodes.Append(node);
  SetObjectList(nodes);
}
void DescriptionCustomGui::SetObjectList(AtomArray const& nodes) { GetPanel().SetObjects(nodes); }
// The cast relies on this GUI having been made for a DescriptionGadget, as that class does in its
// constructor.
AttributePanel& DescriptionCustomGui::GetPanel() { return static_cast<DescriptionGadget&>(mGadget).face; }
