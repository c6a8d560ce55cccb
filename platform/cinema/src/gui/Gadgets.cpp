/*
 * Turns the number of a kind into a working control through one table, and holds what a gadget
 * does unless its class says otherwise. MakeGadget finds the row, calls its maker, sets the first
 * value and makes sure there is a gui object; a number without a row goes to the maker for
 * plug-ins. Dialog files look up their kinds by name in the same table. Changes travel from a
 * gadget to its owner as messages, and RemoveLater cuts that tie before widget and gadget are
 * freed.
 */
#include "cinema/src/gui/Gadgets.h"

#include <QPointer>
#include <QWidget>
#include <algorithm>

#include "cinema/src/gui/Hand.h"
#include "cinema/src/gui/Interface.h"

// The makers, each at the end of its gadget's source.
using GadgetMaker = std::unique_ptr<Gadget>(GadgetOrder const&);
// Through the alias each name declares a function. A new maker needs its name here and a row in
// the table.
GadgetMaker MakeGroup, MakeLabel, MakeParagraph, MakeTextField, MakeButton, MakeMenuButton, MakeSwitch, MakeNumber,
    MakeSlider, MakeChoice, MakeRadio, MakeColourField, MakeColourPicker, MakeLine, MakeProgressBar, MakeInnerDialog,
    MakePluginGui, MakeArea, MakeLink, MakeDescription, MakeVector, MakeTime, MakeUnit, MakePriority, MakeDate,
    MakeFileField, MakeNodeList, MakeGradient, MakeCurve, MakeLayers, MakeTree, MakeTable;
GadgetMaker MakeIconButton, MakeHyperLink, MakeHtmlViewer;

namespace {

struct GadgetRow {
  Int32 gui;             // GuiId or GadgetKind
  Int32 dataType;        // whose usual control it is; 0: none
  char const* resource;  // its name in dialog resources; empty: none
  GadgetMaker* make;
};
// Searches take the first row that fits, so order decides between rows with the same number or
// name. Kinds that share a maker can be told apart there by the kind in the order.
constexpr GadgetRow Rows[] = {
    {GadgetKind::Group, 0, "group", MakeGroup},
    {GadgetKind::Label, 0, "text", MakeLabel},
    {GadgetKind::Paragraph, 0, "multitext", MakeParagraph},
    {GadgetKind::Line, 0, "separator", MakeLine},
    {GadgetKind::LineV, 0, "", MakeLine},
    {GadgetKind::Button, 0, "button", MakeButton},
    {GadgetKind::MenuButton, 0, "", MakeMenuButton},
    {GuiId::Switch, DataType::Switch, "check", MakeSwitch},
    {GuiId::Text, 0, "", MakeTextField},
    {GuiId::TextField, DataType::String, "edit", MakeTextField},
    {GuiId::Integer, DataType::Integer, "", MakeNumber},
    {GuiId::IntegerSlider, 0, "", MakeSlider},
    {GuiId::Real, DataType::Real, "", MakeNumber},
    {GuiId::RealField, 0, "number", MakeNumber},
    {GuiId::RealSlider, 0, "slider", MakeSlider},
    {GuiId::Choice, 0, "combo", MakeChoice},
    {GuiId::IntegerList, 0, "", MakeChoice},
    {GadgetKind::Radio, 0, "radio", MakeRadio},
    {GuiId::Colour, DataType::Colour, "colorfield", MakeColourField},
    {GadgetKind::ColourPicker, 0, "", MakeColourPicker},
    {GuiId::Link, DataType::Link, "", MakeLink},
    {GadgetKind::ShaderSlot, 0, "", MakeLink},
    {GuiId::Description, 0, "", MakeDescription},
    {GuiId::FileName, DataType::Filename, "filename", MakeFileField},
    {GuiId::Vector, DataType::Vector, "", MakeVector},
    {GuiId::Time, DataType::Time, "", MakeTime},
    {GuiId::Date, 1009398, "", MakeDate},
    {1000481, 1000481, "", MakeGradient},  // custom data, with controls of the same number
    {1009060, 1009060, "", MakeCurve},
    {1011131, 1011131, "", MakeLayers},
    {1009290, 1009290, "", MakeNodeList},
    {200000027, 200000027, "", MakeNodeList},
    {200000275, 200000275, "", MakeUnit},
    {1009369, 1009369, "", MakePriority},
    {GuiId::TreeView, 0, "", MakeTree},
    {GadgetKind::Table, 0, "", MakeTable},
    {GuiId::ProgressBar, 0, "", MakeProgressBar},
    {GuiId::BitmapButton, 0, "", MakeIconButton},
    {GuiId::HyperLink, 0, "", MakeHyperLink},
    {GuiId::HtmlViewer, 0, "", MakeHtmlViewer},
    {GadgetKind::Area, 0, "userarea", MakeArea},
    {GadgetKind::InnerDialog, 0, "", MakeInnerDialog},
};

GadgetRow const* FindRow(Int32 kind) {
  // The number is first read as that of a control. Only if none has it is it read as a data type,
  // which then gets its usual control: DataType::Colour leads to the row of GuiId::Colour.
  auto row = std::ranges::find(Rows, kind, &GadgetRow::gui);
  if (row == std::end(Rows)) row = std::ranges::find(Rows, kind, &GadgetRow::dataType);
  return row != std::end(Rows) ? row : nullptr;
}

}

std::unique_ptr<Gadget> MakeGadget(GadgetOrder const& order) {
  GadgetRow const* const row = FindRow(order.kind);
  std::unique_ptr<Gadget> gadget = row ? row->make(order) : MakePluginGui(order);
  if (!gadget) return nullptr;
  // An order without a value leaves the control as its maker set it up.
  if (order.value.GetType() != DataType::None) gadget->SetValue(order.value);
  // A maker may bring a gui of its own; the others get the plain one, so that gui is not null in a
  // finished gadget.
  if (!gadget->gui) gadget->gui = std::make_unique<BaseCustomGui>(*gadget);
  return gadget;
}

Int32 FindGadgetKind(String const& resourceName) {
  std::string const name = resourceName.ToUtf8();
  auto const row = std::ranges::find_if(Rows, [&](GadgetRow const& each) { return name == each.resource; });
  // Rows without a name hold an empty text, which an empty request would match, hence the second
  // test.
  return row != std::end(Rows) && !name.empty() ? row->gui : 0;
}

void RemoveLater(std::unique_ptr<Gadget> gadget) {
  gadget->LetGo();
  // From here on Report and Hold do nothing, so a late event from the widget no longer reaches the
  // dialog.
  gadget->owner = nullptr;
  gadget->widget->hide();
  // The widget may go before, with the window around it.
  QPointer<QWidget> const widget = gadget->widget;
  // The shared_ptr makes the closure copyable, which a unique_ptr would prevent. The gadget lives
  // as long as the closure, so it is still there while its widget is deleted, and deleting null is
  // harmless if the widget went first.
  FreeLater([widget, gadget = std::shared_ptr<Gadget>(std::move(gadget))] { delete widget.data(); });
}

// Keeps the address of the owner, which must outlive the gadget unless RemoveLater has cleared it.
Gadget::Gadget(GadgetOrder const& order, QWidget* widget)
    : id(order.id), kind(order.kind), widget(widget), owner(&order.owner) {}
Gadget::~Gadget() = default;

// The presets for what a kind does not support: an empty value or false, so that a dialog may ask
// any gadget without knowing its kind.
GeData Gadget::GetValue() const { return {}; }
Bool Gadget::SetValue(GeData const&, Bool) { return false; }
void Gadget::Limit(BaseContainer const&) {}
Bool Gadget::AddOption(Int32, String const&) { return false; }
Bool Gadget::ClearOptions() { return false; }
Bool Gadget::Message(BaseContainer const&, BaseContainer*) { return false; }
void Gadget::LetGo() {}
HostDialog* Gadget::GetInner() const { return nullptr; }

Bool Gadget::Press() {
  Hand::Click(*widget);
  // Tells that the click was sent, not that the widget acted on it.
  return true;
}
Bool Gadget::Enter(GeData const&) { return false; }
String Gadget::GetText() const { return {}; }

void Gadget::Report(GeData const& value) {
  // Without an owner the gadget has been removed, and its changes concern nobody.
  if (!owner) return;
  BaseContainer message(BFM_ACTION);
  message.SetInt32(BFM_ACTION_ID, id);
  message.SetData(BFM_ACTION_VALUE, value);
  owner->Hear(*this, message);
}

void Gadget::Hold(Bool on) {
  if (owner) owner->Hold(*this, on);
}

// Refers to the gadget that owns it through gui and keeps no value of its own; reading and setting
// go straight to the gadget.
BaseCustomGui::BaseCustomGui(Gadget& gadget) : mGadget(gadget) {}
BaseCustomGui::~BaseCustomGui() = default;
Int32 BaseCustomGui::GetGuiId() const { return mGadget.kind; }
GeData BaseCustomGui::GetValue() const { return mGadget.GetValue(); }
void BaseCustomGui::SetValue(GeData const& value) { mGadget.SetValue(value); }
