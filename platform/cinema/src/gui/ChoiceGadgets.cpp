// One of several: a list that opens, or buttons that release each other.
#include <QButtonGroup>
#include <QComboBox>
#include <QGridLayout>
#include <QKeyEvent>
#include <QRadioButton>
#include <QWheelEvent>
#include <algorithm>

#include "cinema/Description.h"
#include "cinema/PanelKeys.h"
#include "cinema/src/gui/Gadgets.h"
#include "cinema/src/gui/Hand.h"
#include "cinema/src/gui/Look.h"
#include "cinema/src/gui/ToQt.h"

namespace {

// The choices that a parameter's description brings, but for former ones.
void AddChoices(Gadget& gadget, BaseContainer const& entry) {
  BaseContainer const* const choices = entry.FindContainer(DescKey::Choices);
  BaseContainer const* const former = entry.FindContainer(PanelKey::FormerChoices);
  for (Int32 i = 0; choices && choices->DataAt(i); ++i)
    if (Int32 const id = choices->IdAt(i); !former || former->GetType(id) == DataType::None)
      gadget.AddOption(id, choices->DataAt(i)->GetString());
}

class Choice : public Gadget {
 public:
  // Scrolling a window must not change what passes below the pointer.
  struct Box : QComboBox {
    // As wide as its longest entry. Qt's own way to that resizes the list again when it stands in its place already.
    QSize sizeHint() const override {
      int width = 0;
      for (int i = 0; i < count(); ++i) width = std::max(width, fontMetrics().horizontalAdvance(itemText(i)));
      return {width + Look::Scaled(30), Look::Scaled(Look::RowHeight)};
    }
    QSize minimumSizeHint() const override { return {Look::Scaled(60), Look::Scaled(Look::RowHeight)}; }
    void wheelEvent(QWheelEvent* event) override { hasFocus() ? QComboBox::wheelEvent(event) : event->ignore(); }
    // Qt would choose the entry that begins with a letter, and take Ctrl+Z for one, too: they are shortcuts.
    void keyPressEvent(QKeyEvent* event) override {
      bool const isLetter = !event->text().isEmpty() && event->key() != Qt::Key_Space;
      isLetter ? event->ignore() : QComboBox::keyPressEvent(event);
    }
  };
  Choice(GadgetOrder const& order, Box* box) : Gadget(order, box), mBox(box) {
    box->setFocusPolicy(Qt::StrongFocus);
    box->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    box->setMinimumWidth(Look::Scaled(60));
    if (BaseContainer const* const former = order.settings.FindContainer(PanelKey::FormerChoices)) mFormer = *former;
    AddChoices(*this, order.settings);
    QObject::connect(box, &QComboBox::activated, [this](int index) { Report(mBox->itemData(index).toInt()); });
  }
  GeData GetValue() const override { return mBox->currentIndex() < 0 ? -1 : mBox->currentData().toInt(); }
  Bool SetValue(GeData const& value, Bool mixed) override {
    mWanted = value.GetInt32();
    mIsMixed = mixed;
    if (!mixed && mBox->findData(mWanted) < 0 && mFormer.GetType(mWanted) == DataType::String)
      mBox->addItem(ToQt(mFormer.GetString(mWanted)), mWanted);
    mBox->setCurrentIndex(mixed ? -1 : mBox->findData(mWanted));
    mBox->setPlaceholderText(mixed ? "various" : "");
    return true;
  }
  Bool AddOption(Int32 value, String const& text) override {
    mBox->addItem(ToQt(text), value);
    mBox->updateGeometry();
    // Qt chooses the first entry by itself.
    return SetValue(mWanted, mIsMixed);
  }
  Bool ClearOptions() override {
    mBox->clear();
    return true;
  }
  Bool Enter(GeData const& value) override { return Hand::Choose(*mBox, mBox->findData(value.GetInt32())); }
  String GetText() const override { return FromQt(mBox->currentText()); }

 private:
  Box* const mBox;
  Int32 mWanted = 0;  // may be set before its entry is there
  Bool mIsMixed = false;
  BaseContainer mFormer;  // choices that are offered no more; one that is still chosen shows
};

class Radio : public Gadget {
 public:
  static constexpr Int32 Columns = FourCC("cols");  // entry of the settings
  explicit Radio(GadgetOrder const& order) : Gadget(order, new QWidget) {
    mGrid = new QGridLayout(widget);
    mGrid->setContentsMargins(0, 0, 0, 0);
    mGrid->setHorizontalSpacing(Look::Scaled(12));
    mGrid->setVerticalSpacing(Look::Scaled(Look::RowGap));
    mColumns = std::max(1, order.settings.GetInt32(Columns));
    mButtons = new QButtonGroup(widget);
    AddChoices(*this, order.settings);
    QObject::connect(mButtons, &QButtonGroup::idClicked, [this](int index) { Report(mValues[index]); });
  }
  GeData GetValue() const override { return mButtons->checkedId() < 0 ? -1 : mValues[mButtons->checkedId()]; }
  Bool SetValue(GeData const& value, Bool mixed) override {
    mWanted = mixed ? -1 : value.GetInt32();
    mButtons->setExclusive(false);  // only so can all be off
    for (QAbstractButton* const button : mButtons->buttons())
      button->setChecked(mValues[mButtons->id(button)] == mWanted);
    mButtons->setExclusive(true);
    return true;
  }
  Bool AddOption(Int32 value, String const& text) override {
    auto* const button = new QRadioButton(ToQt(text));
    int const index = int(mValues.size());
    mValues.push_back(value);
    mButtons->addButton(button, index);
    mGrid->addWidget(button, index / mColumns, index % mColumns);
    button->setChecked(value == mWanted);
    return true;
  }
  Bool ClearOptions() override {
    for (QAbstractButton* const button : mButtons->buttons()) {
      mButtons->removeButton(button);
      button->hide();
      button->deleteLater();
    }
    mValues.clear();
    return true;
  }
  Bool Enter(GeData const& value) override {
    auto const found = std::ranges::find(mValues, value.GetInt32());
    if (found == mValues.end()) return false;
    QAbstractButton& button = *mButtons->button(int(found - mValues.begin()));
    Hand::Click(button, button.height() / 2, button.height() / 2);
    return button.isChecked();
  }
  Bool Press() override { return false; }
  String GetText() const override {
    return mButtons->checkedButton() ? FromQt(mButtons->checkedButton()->text()) : String();
  }

 private:
  QGridLayout* mGrid;
  QButtonGroup* mButtons;
  std::vector<Int32> mValues;  // Qt reserves ids below 0
  Int32 mColumns, mWanted = -1;
};

}

std::unique_ptr<Gadget> MakeChoice(GadgetOrder const& order) {
  return std::make_unique<Choice>(order, new Choice::Box);
}
std::unique_ptr<Gadget> MakeRadio(GadgetOrder const& order) { return std::make_unique<Radio>(order); }
