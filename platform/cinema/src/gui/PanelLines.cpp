// One parameter of a panel: its label, its control, and the texture behind it.
#include <QEvent>
#include <QHBoxLayout>
#include <QLabel>
#include <QPointer>
#include <QToolButton>
#include <algorithm>
#include <map>

#include "cinema/BaseList2D.h"
#include "cinema/CustomGui.h"
#include "cinema/Description.h"
#include "cinema/PanelKeys.h"
#include "cinema/src/PluginTable.h"
#include "cinema/src/gui/HostDialog.h"
#include "cinema/src/gui/Interface.h"
#include "cinema/src/gui/Look.h"
#include "cinema/src/gui/Panel.h"
#include "cinema/src/gui/ToQt.h"

namespace {

constexpr int Gap = 6;

// What GUIs of plug-ins keep from one time to the next, by the type of the node and the parameter.
constexpr Int32 GetKeptData = FourCC("layG"), KeptData = FourCC("slda");
std::map<std::pair<Int32, Int32>, BaseContainer> gKeptData;

// Texts, buttons, and check boxes that stand beside each other.
Bool HasOwnText(PanelItem const& item) {
  return item.id[0].dataType == DataType::StaticText || item.settings.GetInt32(DescKey::Columns) > 1;
}

// A paragraph is as high as its text in the width that it has; Qt only guesses that.
class TextHeight : public QObject {
 public:
  explicit TextHeight(QLabel& text) : QObject(&text) {
    text.setAlignment(Qt::AlignLeft | Qt::AlignVCenter);
    text.installEventFilter(this);
  }

 private:
  bool eventFilter(QObject* target, QEvent* event) override {
    auto& text = static_cast<QLabel&>(*target);
    if (event->type() == QEvent::Resize || event->type() == QEvent::LayoutRequest)
      text.setFixedHeight(std::max(Look::Scaled(Look::RowHeight), text.heightForWidth(text.width())));
    return false;
  }
};

// A control of a plug-in's that has more to show gets an arrow at the start of its label.
void AddOpener(QWidget& label, Gadget const& gadget) {
  constexpr Int32 CanBeOpened = 1, Opened = 2, Closed = 1;  // in the registration; layout modes
  auto const* const record =
      static_cast<CustomGuiPlugin*>(PluginTable::FindStructure(gadget.kind, PluginType::CustomGui));
  HostDialog* const inner = gadget.GetInner();
  if (!record || !inner || !(record->info & CanBeOpened)) return;
  auto* const arrow = new QToolButton(&label);
  arrow->setAutoRaise(true);
  arrow->setArrowType(Qt::RightArrow);
  arrow->setFocusPolicy(Qt::NoFocus);
  arrow->setFixedSize(Look::Scaled(Look::RowHeight) / 2 + 2, Look::Scaled(Look::RowHeight));
  QObject::connect(arrow, &QToolButton::clicked, [arrow, dialog = inner->weak_from_this()] {
    Bool const isOpen = arrow->arrowType() == Qt::RightArrow;
    arrow->setArrowType(isOpen ? Qt::DownArrow : Qt::RightArrow);
    if (auto const opened = dialog.lock(); opened && opened->owner)
      opened->Call([&](GeDialog& gui) {
        static_cast<iCustomGui&>(gui).SetLayoutMode(isOpen ? Opened : Closed);
        return true;
      });
  });
}

// What explains a parameter, in as many lines as it takes. What stands beside another one has no label: it tells its
// name, too.
QString WriteTip(BaseContainer const& settings) {
  QString text = ToQt(settings.GetString(PanelKey::Tip));
  if (settings.GetBool(DescKey::Beside)) {
    QString const name = ToQt(settings.GetString(DescKey::Name));
    text = text.isEmpty() ? name : name + ": " + text;
  }
  return text.isEmpty() ? text : Qt::convertFromPlainText(text, Qt::WhiteSpaceNormal);
}

Int32 UsualGui(Int32 dataType) { return Description::GetDefaults(dataType).GetInt32(DescKey::Gui); }

}

std::unique_ptr<PanelLine> Panel::MakeLine(PanelItem const& item, Bool leavesRoom) {
  auto line = std::make_unique<PanelLine>();
  line->item = item;
  line->leavesRoom = leavesRoom;
  line->widget = new QWidget;
  line->widget->setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Minimum);
  auto* const row = new QHBoxLayout(line->widget);
  row->setContentsMargins(0, 0, 0, 0);
  row->setSpacing(Look::Scaled(Gap));

  // The label stands in one column with all others, unless the control shows the name itself.
  String const name = item.settings.GetString(DescKey::Name);
  Int32 const dataType = item.id[0].dataType;
  Bool const isWide = dataType == DataType::Separator;
  QLabel* label = nullptr;
  if (!isWide && !name.IsEmpty()) {
    label = Look::MakeLabel(HasOwnText(item) ? String() : name);
    label->setFixedSize(Look::Scaled(Look::LabelWidth), Look::Scaled(Look::RowHeight));
    label->setAlignment(Qt::AlignRight | Qt::AlignVCenter);
    row->addWidget(label, 0, Qt::AlignTop);
  }

  // Textures stand below each other at the end of the lines; a check box leaves the room to what it switches.
  Bool const isButton = dataType == DataType::Button;
  Bool const hasSwitched =
      dataType == DataType::Switch && !item.beside.empty() && item.beside.front().settings.GetBool(DescKey::Beside);
  if (PanelControl* const control = AddControl(*line, line->item)) {
    control->label = label;
    if (label) AddOpener(*label, *control->gadget);
    row->addWidget(control->gadget->widget, !isButton && !hasSwitched);
  }
  for (PanelItem const& beside : line->item.beside)
    if (PanelControl* const control = AddControl(*line, beside)) {
      Bool const isWhole = beside.settings.GetBool(DescKey::Beside);
      row->addWidget(control->gadget->widget, isWhole || beside.id[0].dataType == DataType::Switch);
    }
  if (label) label->setToolTip(WriteTip(item.settings));
  if (isButton) row->addStretch(1);
  if (leavesRoom && !item.HasSlot() && !isWide) row->addSpacing(Look::Scaled(Look::SlotWidth + Gap));
  return line;
}

PanelControl* Panel::AddControl(PanelLine& line, PanelItem const& item) {
  Bool const isSlot = line.item.HasSlot() && &item != &line.item;
  BaseList2D* const node = GetNode();
  BaseContainer settings = item.settings;
  auto const kept = gKeptData.find({node ? node->GetType() : 0, item.id[0].id});
  if (kept != gKeptData.end()) settings.SetContainer(KeptData, kept->second);

  Bool isMixed = false;
  GadgetOrder order{.kind = isSlot ? GadgetKind::ShaderSlot : settings.GetInt32(DescKey::Gui),
                    .id = item.id[0].id,
                    .owner = *this,
                    .settings = settings,
                    .value = ReadValue(item, isMixed),
                    .dialog = mDialog};
  Int32 const dataType = item.id[0].dataType;
  if (HasOwnText(item)) order.text = settings.GetString(DescKey::Name);
  if (order.kind == GuiId::Integer && settings.FindContainer(DescKey::Choices)) order.kind = GuiId::Choice;
  if (order.kind == GadgetKind::Label) order.kind = GadgetKind::Paragraph;
  std::unique_ptr<Gadget> gadget = MakeGadget(order);
  if (!gadget) {
    order.kind = UsualGui(dataType);
    gadget = MakeGadget(order);
  }
  if (!gadget) return nullptr;
  if (gadget->kind == GadgetKind::Paragraph) new TextHeight(static_cast<QLabel&>(*gadget->widget));
  if (QString const tip = WriteTip(settings); !tip.isEmpty()) gadget->widget->setToolTip(tip);
  PanelControl& control = line.controls.emplace_back(PanelControl{item, std::move(gadget)});
  control.shown = order.value;
  if (isMixed) control.shown = {};  // will be shown as that
  return &control;
}

void Panel::Drop(PanelLine& line) {
  for (auto const& inner : std::exchange(line.lines, {})) Drop(*inner);
  BaseList2D* const node = GetNode();
  for (PanelControl& control : line.controls) {
    if (control.gadget.get() == mHeld) Hold(*control.gadget, false);
    BaseContainer kept;
    if (node && control.gadget->Message(BaseContainer(GetKeptData), &kept) && kept.GetId() == 1)
      gKeptData[{node->GetType(), control.item.id[0].id}] = kept;
    RemoveLater(std::move(control.gadget));
  }
  line.controls.clear();
  line.widget->hide();
  FreeLater([widget = QPointer<QWidget>(line.widget)] { delete widget.data(); });
}
