// What is pressed: buttons, check boxes, and buttons that open a menu.
#include <QCheckBox>
#include <QPushButton>

#include "cinema/Menus.h"
#include "cinema/src/gui/Gadgets.h"
#include "cinema/src/gui/Hand.h"
#include "cinema/src/gui/HostDialog.h"
#include "cinema/src/gui/ToQt.h"

namespace {

// Its value is its label: strings replace the text and other types are refused.
class Button : public Gadget {
 public:
  Button(GadgetOrder const& order, QPushButton* button) : Gadget(order, button), mButton(button) {
    button->setText(ToQt(order.text));
    // Goes through the virtual Used, so that a derived button changes what a click does without a
    // connection of its own.
    QObject::connect(button, &QPushButton::clicked, [this] { Used(); });
  }
  Bool SetValue(GeData const& value, Bool) override {
    if (value.GetType() != DataType::String) return false;
    mButton->setText(ToQt(value.GetString()));
    return true;
  }
  String GetText() const override { return FromQt(mButton->text()); }

 protected:
  virtual void Used() { Report(true); }
  QPushButton* const mButton;
};

// Reports the chosen entry of its menu.
class MenuButton : public Button {
 public:
  MenuButton(GadgetOrder const& order, QPushButton* button) : Button(order, button), mDialog(order.dialog) {}
  // A container becomes the menu; everything else is left to Button, so a string still changes the
  // label.
  Bool SetValue(GeData const& value, Bool mixed) override {
    BaseContainer const* const menu = const_cast<GeData&>(value).FindContainer();
    if (!menu) return Button::SetValue(value, mixed);
    mMenu = *menu;
    return true;
  }

 private:
  void Used() override {
    // The lower left corner on the screen, so that the menu opens right under the button.
    QPoint const below = mButton->mapToGlobal(QPoint(0, mButton->height()));
    Int32 const chosen = ShowPopupMenu(mDialog ? mDialog->owner : nullptr, below.x(), below.y(), mMenu);
    // 0 means that the menu was dismissed, and nothing is reported.
    if (chosen) Report(chosen);
  }
  HostDialog* const mDialog;
  BaseContainer mMenu;
};

class Switch : public Gadget {
 public:
  // A click on a mixed state switches on.
  struct Box : QCheckBox {
    // Replaces Qt's cycle, in which a box with three states can be clicked into the mixed one.
    // Here mixed and off both go to on, and on goes to off.
    void nextCheckState() override { setCheckState(checkState() == Qt::Checked ? Qt::Unchecked : Qt::Checked); }
  };
  Switch(GadgetOrder const& order, Box* box) : Gadget(order, box), mBox(box) {
    box->setText(ToQt(order.text));
    // Qt sends clicked only for a press, not for setCheckState, so SetValue does not report its
    // own change.
    QObject::connect(box, &QCheckBox::clicked, [this](bool on) { Report(Bool(on)); });
  }
  // A mixed state reads as off.
  GeData GetValue() const override { return Bool(mBox->checkState() == Qt::Checked); }
  // A string is the label, any other value the state. If mixed is set, the value itself does not
  // matter.
  Bool SetValue(GeData const& value, Bool mixed) override {
    if (value.GetType() == DataType::String)
      mBox->setText(ToQt(value.GetString()));
    else
      mBox->setCheckState(mixed ? Qt::PartiallyChecked : value.GetBool() ? Qt::Checked : Qt::Unchecked);
    return true;
  }
  Bool Press() override {
    // Half the height from the left edge as well as from the top: a widget 20 high is clicked at
    // (10, 10).
    Hand::Click(*mBox, mBox->height() / 2, mBox->height() / 2);  // on the box, which the text may not reach behind
    return true;
  }
  Bool Enter(GeData const& value) override {
    if (value.GetType() == DataType::String) return false;
    // Goes through a real click, so the change is reported as if by hand. A box that already reads
    // as the wanted value is not clicked and reports nothing.
    return value.GetBool() == GetValue().GetBool() || Press();
  }
  String GetText() const override { return FromQt(mBox->text()); }

 private:
  Box* const mBox;
};

}

std::unique_ptr<Gadget> MakeButton(GadgetOrder const& order) {
  return std::make_unique<Button>(order, new QPushButton);
}
std::unique_ptr<Gadget> MakeMenuButton(GadgetOrder const& order) {
  return std::make_unique<MenuButton>(order, new QPushButton);
}
std::unique_ptr<Gadget> MakeSwitch(GadgetOrder const& order) {
  return std::make_unique<Switch>(order, new Switch::Box);
}

Bool GeDialog::AddMenuButton(Int32 id, Int32 flags, Int32 w, Int32 h) {
  return mHost->Add(GadgetKind::MenuButton, id, flags, w, h);
}
Bool GeDialog::SetButtonMenu(Int32 id, BaseContainer const& menu) {
  Gadget* const gadget = mHost->Find(id);
  // False for an unknown id, and for a plain button, which takes no container.
  return gadget && gadget->SetValue(menu);
}
