// Numbers: a field with arrows, and a slider behind it where there is a range for one.
#include <QHBoxLayout>
#include <QLineEdit>
#include <QMouseEvent>
#include <QPainter>
#include <algorithm>
#include <climits>
#include <cmath>
#include <functional>

#include "cinema/Description.h"
#include "cinema/src/gui/Gadgets.h"
#include "cinema/src/gui/Hand.h"
#include "cinema/src/gui/Look.h"
#include "cinema/src/gui/NumberField.h"
#include "cinema/src/gui/ToQt.h"

namespace {

// A thin bar, filled up to the value, with a grip.
class Slider : public QWidget {
 public:
  // Holds no number of its own: it draws what the field has and sends what the mouse does to the
  // field's Change, so typing, arrows and dragging report the same way.
  Slider(NumberField& field, std::function<void(bool)> held) : mField(field), mHeld(std::move(held)) {
    setFixedHeight(Look::Scaled(Look::RowHeight));
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
  }
  bool IsHeld() const { return mIsHeld; }
  // The middle of the grip, which travels the width less its own size: in a width of 106 the
  // lowest value lies at 3 and the highest at 103.
  int PlaceOf(Float number) const {
    NumberFormat const& format = mField.format;
    return Grip / 2 + int(std::lround(Part(number, format) * (width() - Grip)));
  }
  QSize sizeHint() const override { return {Look::Scaled(120), Look::Scaled(Look::RowHeight)}; }
  QSize minimumSizeHint() const override { return {Look::Scaled(30), Look::Scaled(Look::RowHeight)}; }

 private:
  static constexpr int Grip = 6;
  // A number typed beyond the soft range leaves the grip at the end. The range must not be empty,
  // or this divides by zero; Number hides the slider without a proper one.
  static Float Part(Float number, NumberFormat const& format) {
    return std::clamp((number - format.softMin) / (format.softMax - format.softMin), 0.0, 1.0);
  }
  void paintEvent(QPaintEvent*) override {
    QPainter painter(this);
    int const middle = height() / 2, place = PlaceOf(mField.GetNumber());
    painter.fillRect(0, middle - 1, width(), 3, palette().color(QPalette::Shadow));
    painter.fillRect(0, middle - 1, place, 3, palette().color(QPalette::Highlight));
    painter.fillRect(place - Grip / 2, middle - 6, Grip, 13,
                     palette().color(underMouse() || mIsHeld ? QPalette::BrightText : QPalette::ButtonText));
  }
  void mousePressEvent(QMouseEvent* event) override {
    if (event->button() != Qt::LeftButton) return event->ignore();
    mIsHeld = true;
    // Before the first Follow, so that the jump to the click already counts as part of the drag.
    mHeld(true);
    Follow(*event);
  }
  void mouseMoveEvent(QMouseEvent* event) override {
    if (mIsHeld) Follow(*event);
  }
  void mouseReleaseEvent(QMouseEvent*) override {
    // A release that ends no drag, as of a button that was ignored, reports nothing.
    if (std::exchange(mIsHeld, false)) mHeld(false);
    update();
  }
  void enterEvent(QEnterEvent*) override { update(); }
  void leaveEvent(QEvent*) override { update(); }

  void Follow(QMouseEvent const& event) {
    NumberFormat const& format = mField.format;
    // Turns PlaceOf around: the mouse is taken as the middle of the grip, and beyond the ends the
    // value stays at the limit.
    Float const part = std::clamp((event.position().x() - Grip / 2) / std::max(1, width() - Grip), 0.0, 1.0);
    // No finer than a pixel can tell, in round numbers.
    Float const range = format.softMax - format.softMin;
    // The power of ten at or below what one pixel is worth, taken in shown units. For 0 to 100 %
    // on 200 pixels a pixel is worth 0.5, so the grain is 0.1 %, stored as 0.001, and 0.3337
    // becomes 0.334.
    Float const grain =
        std::pow(10, std::floor(std::log10(range * format.factor / std::max(1, width())))) / format.factor;
    Float const number = std::round((format.softMin + part * range) / grain) * grain;
    // Rounding to the grain can step over a limit that is no multiple of it.
    mField.Change(std::clamp(number, format.softMin, format.softMax));
    update();
  }

  NumberField& mField;
  std::function<void(bool)> const mHeld;
  bool mIsHeld = false;
};

class Number : public Gadget {
 public:
  Number(GadgetOrder const& order, bool wantsSlider) : Gadget(order, new QWidget) {
    auto* const row = new QHBoxLayout(widget);
    row->setContentsMargins(0, 0, 0, 0);
    row->setSpacing(Look::Scaled(6));
    mField = new NumberField([this](Float number) { Changed(number); });
    row->addWidget(mField);
    widget->setFocusProxy(mField);
    // A plain number gets a slider too when its description names a maximum for one.
    if (wantsSlider || order.settings.GetType(DESC_MAXSLIDER) != DataType::None) {
      mSlider = new Slider(*mField, [this](bool on) { Hold(on); });
      row->addWidget(mSlider, 1);
    }
    row->addStretch();  // numbers stay short, and the slider may be hidden
    // Has to come before Limit, because NumberFormat::Read keeps this flag and chooses the step by
    // it.
    mField->format.isWhole = kind == GuiId::Integer || kind == GuiId::IntegerSlider;
    Limit(order.settings);
    mField->SetNumber(0, false);  // with its unit, also while there is no value
  }
  GeData GetValue() const override { return ToValue(mField->GetNumber()); }
  Bool SetValue(GeData const& value, Bool mixed) override {
    // While the user drags, values from outside are passed over, or the grip would jump away under
    // the mouse.
    if (mSlider && mSlider->IsHeld()) return true;
    // The value's own type decides from here on, so that GetValue gives back the same kind of
    // number.
    mField->format.isWhole = value.GetType() == DataType::Integer || value.GetType() == DataType::Integer64;
    mField->SetNumber(value.GetFloat(), mixed);
    if (mSlider) mSlider->update();
    return true;
  }
  void Limit(BaseContainer const& entry) override {
    mField->format.Read(entry);
    // Limits may change later, so the slider is hidden rather than removed and comes back with a
    // usable range.
    if (mSlider) mSlider->setVisible(mField->format.HasRange());
  }
  // Types into the field as a user would; false when the number lies outside the hard range.
  Bool Enter(GeData const& value) override { return mField->Type(value.GetFloat()); }
  String GetText() const override { return FromQt(mField->GetEdit().text()); }

 private:
  GeData ToValue(Float number) const {
    if (!mField->format.isWhole) return number;
    // Whole numbers beyond 32 bits, such as 3000000000, go out as Int64, since the cast to Int32
    // could not hold them.
    Bool const isSmall = number >= INT_MIN && number <= INT_MAX;
    return isSmall ? GeData(Int32(number)) : GeData(Int64(number));
  }
  // Reached through the field's callback for typing, arrows and slider alike, once a number really
  // is new; the slider is repainted because the change may have come from the field.
  void Changed(Float number) {
    if (mSlider) mSlider->update();
    Report(ToValue(number));
  }
  NumberField* mField;
  Slider* mSlider = nullptr;
};

}

std::unique_ptr<Gadget> MakeNumber(GadgetOrder const& order) { return std::make_unique<Number>(order, false); }
std::unique_ptr<Gadget> MakeSlider(GadgetOrder const& order) { return std::make_unique<Number>(order, true); }
