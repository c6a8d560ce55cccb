// Colours: a field that opens the picker, and the picker itself.
#include <QHBoxLayout>
#include <QMouseEvent>
#include <QPainter>
#include <QWidget>
#include <algorithm>
#include <functional>

#include "cinema/HostDialogs.h"
#include "cinema/HostScript.h"
#include "cinema/src/gui/Gadgets.h"
#include "cinema/src/gui/Hand.h"
#include "cinema/src/gui/HostDialog.h"
#include "cinema/src/gui/Look.h"
#include "cinema/src/gui/ToQt.h"

namespace {

// A gadget that shows a colour, with a brightness that dialogs keep apart.
class ColourGadget : public Gadget {
 public:
  using Gadget::Gadget;
  Vector color{1, 1, 1};
  // Scales the colour where the field paints it. It is never part of GetValue; PutColor sets it
  // and ReadColor hands it back separately.
  Float brightness = 1;

  GeData GetValue() const override { return color; }
  Bool SetValue(GeData const& value, Bool mixed) override {
    color = value.GetVector();
    isMixed = mixed;
    // Setting a value redraws but doesn't report; Choose and Ask do that themselves after a choice
    // by the user.
    Changed();
    return true;
  }

 protected:
  virtual void Changed() { widget->update(); }
  // The field then paints the plain base colour instead of one of the differing values. Any choice
  // ends this state, as it sets its value with mixed false.
  Bool isMixed = false;
};

class ColourField : public ColourGadget {
 public:
  struct Swatch : QWidget {
    Swatch() {
      setFocusPolicy(Qt::StrongFocus);
      setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    }
    QSize sizeHint() const override { return {Look::Scaled(Look::NumberWidth), Look::Scaled(Look::RowHeight)}; }
    void paintEvent(QPaintEvent*) override {
      QPainter painter(this);
      painter.setPen(palette().color(hasFocus() ? QPalette::Highlight : QPalette::Shadow));
      QColor const shown = owner->isMixed ? palette().color(QPalette::Base) : ToQt(owner->color * owner->brightness);
      painter.setBrush(isEnabled() ? shown : palette().color(QPalette::Base));
      painter.drawRect(rect().adjusted(0, 0, -1, -1));
    }
    void mouseReleaseEvent(QMouseEvent* event) override {
      // The button must be let go inside the field, so dragging off it before release calls the
      // choice off.
      if (event->button() == Qt::LeftButton && rect().contains(event->pos())) owner->Ask();
    }
    void keyPressEvent(QKeyEvent* event) override {
      event->key() == Qt::Key_Space ? owner->Ask() : QWidget::keyPressEvent(event);
    }
    // Painting and input use it unchecked, so the ColourField constructor sets it at once.
    ColourField* owner = nullptr;
  };
  ColourField(GadgetOrder const& order, Swatch* swatch) : ColourGadget(order, swatch) { swatch->owner = this; }

  Bool Enter(GeData const& value) override {
    // The answer has to be there before the press, which leads to the question it belongs to.
    HostScript::Get().Answer(Ask::Color, value);
    return Press();
  }

 private:
  void Ask() {
    // The dialog works on a copy: when it is cancelled, the colour stays and nothing is reported.
    // Otherwise the value is set before the report, so whoever reacts already reads the new one.
    Vector chosen = color;
    if (!AskColor(chosen)) return;
    SetValue(chosen, false);
    Report(chosen);
  }
};

// One strip or plane of the picker. `place` runs from 0 to 1 on both axes.
class Plane : public QWidget {
 public:
  // A width of 0 means a plane that takes the room left over, from 100 up; any other width is
  // fixed. `paint` gives the colour at a place, `moved` gets the place under the pointer. The
  // plane doesn't move its mark itself: the picker does so in Changed.
  Plane(int width, std::function<QColor(QPointF place)> paint, std::function<void(QPointF place)> moved)
      : mPaint(std::move(paint)), mMoved(std::move(moved)) {
    width ? setFixedWidth(Look::Scaled(width)) : setMinimumWidth(Look::Scaled(100));
    setMinimumHeight(Look::Scaled(90));
  }
  QPointF mark;

 private:
  void paintEvent(QPaintEvent*) override {
    // The colours are sampled 64 by 64 and stretched to the widget, so the cost of painting
    // doesn't grow with its size. Dividing by 63 makes the first and last samples exactly 0 and 1.
    constexpr int Steps = 64;
    QImage image(Steps, Steps, QImage::Format_RGB32);
    for (int y = 0; y < Steps; ++y)
      for (int x = 0; x < Steps; ++x) image.setPixelColor(x, y, mPaint({x / (Steps - 1.0), y / (Steps - 1.0)}));
    QPainter painter(this);
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    painter.drawImage(rect(), image);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(QPen(Qt::white, 1.5));
    painter.drawEllipse(QPointF(mark.x() * (width() - 1), mark.y() * (height() - 1)), 4, 4);
  }
  void mousePressEvent(QMouseEvent* event) override { mouseMoveEvent(event); }
  // A drag may leave the widget, and the place then stays on the border: at a width of 101, x =
  // 150 gives 1.5 and is cut to 1. The lower bound of 1 avoids a division by zero in a widget one
  // pixel wide.
  void mouseMoveEvent(QMouseEvent* event) override {
    mMoved({std::clamp(event->position().x() / std::max(1, width() - 1), 0.0, 1.0),
            std::clamp(event->position().y() / std::max(1, height() - 1), 0.0, 1.0)});
  }
  std::function<QColor(QPointF)> const mPaint;
  std::function<void(QPointF)> const mMoved;
};

// Saturation and value in a plane, the hue beside it.
class ColourPicker : public ColourGadget {
 public:
  explicit ColourPicker(GadgetOrder const& order) : ColourGadget(order, new QWidget) {
    auto* const row = new QHBoxLayout(widget);
    row->setContentsMargins(0, 0, 0, 0);
    row->setSpacing(Look::Scaled(6));
    // Saturation grows to the right and value upwards, hence 1 - y. The hue is read at each
    // painting, so the plane follows the strip after an update.
    mPlane = new Plane(
        0, [this](QPointF at) { return QColor::fromHsvF(mHue, float(at.x()), float(1 - at.y())); },
        [this](QPointF at) { Choose(mHue, float(at.x()), float(1 - at.y())); });
    // Moving the hue takes saturation and value from the plane's mark, which therefore must always
    // match the colour.
    mStrip = new Plane(
        14, [](QPointF at) { return QColor::fromHsvF(float(at.y()), 1, 1); },
        [this](QPointF at) { Choose(float(at.y()), float(mPlane->mark.x()), float(1 - mPlane->mark.y())); });
    row->addWidget(mPlane, 1);
    row->addWidget(mStrip);
    // Needs both planes, so it comes last. Within the constructor the call reaches this class's
    // own Changed.
    Changed();
  }
  Bool Enter(GeData const& value) override {
    QColor const wanted = ToQt(value.GetVector());
    // Greys have the hue -1, which becomes the top of the strip. The strip is clicked first,
    // because the click in the plane combines its place with the hue set by then. Cyan has hue
    // 0.5: on a strip 91 high that is row 45. Clicks fall on whole pixels, so the colour is met
    // only as closely as the widget's size allows.
    float const hue = std::max(0.f, wanted.hsvHueF());
    Hand::Click(*mStrip, mStrip->width() / 2, int(hue * float(mStrip->height() - 1)));
    Hand::Click(*mPlane, int(wanted.hsvSaturationF() * float(mPlane->width() - 1)),
                int((1 - wanted.valueF()) * float(mPlane->height() - 1)));
    return true;
  }

 private:
  void Changed() override {
    QColor const shown = ToQt(color);
    if (shown.hsvHueF() >= 0) mHue = shown.hsvHueF();  // greys keep the hue that was there
    mPlane->mark = {shown.hsvSaturationF(), 1 - shown.valueF()};
    mStrip->mark = {0.5, mHue};
    widget->update();
    mPlane->update();
    mStrip->update();
  }
  void Choose(float hue, float saturation, float value) {
    // Stored before the colour, which can't always give it back: with saturation 0 each hue yields
    // the same grey, and Changed then keeps this one.
    mHue = hue;
    SetValue(FromQt(QColor::fromHsvF(hue, saturation, value)), false);
    Report(color);
  }
  float mHue = 0;
  // Children of the widget through its layout; Qt deletes them with it.
  Plane *mPlane, *mStrip;
};

}

std::unique_ptr<Gadget> MakeColourField(GadgetOrder const& order) {
  return std::make_unique<ColourField>(order, new ColourField::Swatch);
}
std::unique_ptr<Gadget> MakeColourPicker(GadgetOrder const& order) { return std::make_unique<ColourPicker>(order); }

Bool GeDialog::AddColorField(Int32 id, Int32 flags, Int32 w, Int32 h, Int32) {
  return mHost->Add(GuiId::Colour, id, flags, w, h);
}
Bool GeDialog::AddColorPicker(Int32 id, Int32 flags, Int32, BaseContainer const& settings) {
  return mHost->Add(GadgetKind::ColourPicker, id, flags, 0, 0, {}, settings);
}
Bool GeDialog::PutColor(Int32 id, Vector const& color, Float brightness, Float, Int32) {
  // The field and the picker share this base, so one cast serves both. An unknown id or a gadget
  // of another kind gives null, and so false.
  auto* const gadget = dynamic_cast<ColourGadget*>(mHost->Find(id));
  if (!gadget) return false;
  gadget->brightness = brightness;
  return gadget->SetValue(color, false);
}
Bool GeDialog::ReadColor(Int32 id, Vector& color, Float& brightness) const {
  auto const* const gadget = dynamic_cast<ColourGadget*>(mHost->Find(id));
  // On failure both results stay as the caller had them.
  if (!gadget) return false;
  color = gadget->color;
  brightness = gadget->brightness;
  return true;
}
