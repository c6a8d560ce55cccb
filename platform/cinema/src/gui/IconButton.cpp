// Buttons that show a picture. As a toggle they stay down, with another picture if they have one.
#include <QIcon>
#include <QImage>
#include <QPixmap>
#include <QPushButton>

#include "cinema/Icons.h"
#include "cinema/src/gui/Gadgets.h"
#include "cinema/src/gui/Look.h"
#include "cinema/src/gui/ToQt.h"

namespace {

// Entries of the settings.
constexpr Int32 IsButton = FourCC("butt"), IsToggle = FourCC("togg"), Size = FourCC("size"), Tip = FourCC("ttip");
constexpr Int32 HasNoBorder = FourCC("nbrd"), FirstIcon = FourCC("ico1"), SecondIcon = FourCC("ico2");

// Plain buttons and toggles share this class; the settings decide once, in the constructor, and
// Qt's checked state is the only record of the value.
class IconButton : public Gadget {
 public:
  IconButton(GadgetOrder const& order, QPushButton* button)
      : Gadget(order, button), mButton(button), mSize(Look::Scaled(order.settings.GetInt32(Size, Look::RowHeight))) {
    button->setCheckable(order.settings.GetBool(IsToggle));
    button->setToolTip(ToQt(order.settings.GetString(Tip, order.text)));
    button->setFixedSize(mSize + Look::Scaled(4), mSize);
    // With a size of 20 and a scale of 1 the button is 24 by 20 and its picture 16 by 16, which
    // leaves 4 pixels at each side and 2 above and below.
    button->setIconSize({mSize - Look::Scaled(4), mSize - Look::Scaled(4)});
    button->setFlat(!order.settings.GetBool(IsButton) || order.settings.GetBool(HasNoBorder));
    // An icon that is not found leaves its pixmap null, and SetPicture then uses the first one for
    // both states.
    for (Int32 const key : {FirstIcon, SecondIcon})
      if (NodeIcon icon; FindIcon(order.settings.GetInt32(key), icon)) SetPicture(ToQt(icon), key == SecondIcon);
    // A plain button has no state to tell, so it reports true; a toggle reports whether it is
    // down.
    auto const report = [this] { Report(!mButton->isCheckable() || mButton->isChecked()); };
    // What is no button is the handle of a drag, which its dialog starts while the mouse is down.
    order.settings.GetBool(IsButton, true) ? QObject::connect(button, &QPushButton::clicked, report)
                                           : QObject::connect(button, &QPushButton::pressed, report);
    gui = std::make_unique<BitmapButtonGui>(*this);
  }
  GeData GetValue() const override { return Bool(mButton->isChecked()); }
  // Neither clicked nor pressed comes from setChecked, so a value set by code is not reported
  // back. Qt ignores the call on a plain button, hence false there.
  Bool SetValue(GeData const& value, Bool) override {
    mButton->setChecked(value.GetBool());
    return mButton->isCheckable();
  }
  String GetText() const override { return FromQt(mButton->toolTip()); }

  void SetPicture(QImage const& image, Bool isSecond) {
    (isSecond ? mSecond : mFirst) = QPixmap::fromImage(image);
    QIcon icon;
    icon.addPixmap(mFirst, QIcon::Normal, QIcon::Off);
    // The icon is built anew from both pixmaps at each change, so an empty second image brings the
    // first one back for the checked state.
    icon.addPixmap(mSecond.isNull() ? mFirst : mSecond, QIcon::Normal, QIcon::On);
    mButton->setIcon(icon);
  }
  // For the right button
  void SetPopup(ButtonPopup open, void* user) {
    mButton->setContextMenuPolicy(Qt::CustomContextMenu);
    QObject::connect(mButton, &QWidget::customContextMenuRequested, [=] { open(user); });
  }

 private:
  QPushButton* const mButton;
  int const mSize;
  QPixmap mFirst, mSecond;
};

}

std::unique_ptr<Gadget> MakeIconButton(GadgetOrder const& order) {
  // The base class takes the button before the members of IconButton exist, so it is made out here
  // and handed in.
  return std::make_unique<IconButton>(order, new QPushButton);
}

void BitmapButtonGui::SetImage(BaseBitmap const* bmp, Bool second) {
  // The cast is unchecked: mGadget has to be an IconButton, as it is when that constructor makes
  // the GUI. Null clears the picture.
  static_cast<IconButton&>(mGadget).SetPicture(bmp ? ToQt(*bmp) : QImage(), second);
}
void BitmapButtonGui::SetImage(NodeIcon const& icon, Bool second) {
  static_cast<IconButton&>(mGadget).SetPicture(ToQt(icon), second);
}
void BitmapButtonGui::SetImage(Int32 iconId, Bool second) {
  NodeIcon icon;
  FindIcon(iconId, icon);
  SetImage(icon, second);
}
void BitmapButtonGui::SetToggle(Bool on) { mGadget.SetValue(on); }
void BitmapButtonGui::SetPopup(ButtonPopup open, void* user) { static_cast<IconButton&>(mGadget).SetPopup(open, user); }
