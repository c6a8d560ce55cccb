/*
 * Shows a fraction as a bar that fills from the left. The fraction arrives as a message to the
 * gadget, which limits it, keeps it in the widget and has it painted at once; GetValue reads it
 * from there.
 */
#include <QPainter>
#include <QWidget>
#include <algorithm>

#include "cinema/src/gui/Gadgets.h"
#include "cinema/src/gui/Look.h"

namespace {

struct Bar : QWidget {
  Bar() { setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed); }
  QSize sizeHint() const override { return {Look::Scaled(200), Look::Scaled(12)}; }
  void paintEvent(QPaintEvent*) override {
    QPainter painter(this);
    painter.fillRect(rect(), palette().color(QPalette::Shadow));
    // One pixel of the background stays visible all around as a frame.
    QRect done = rect().adjusted(1, 1, -1, -1);
    // At a width of 200 the inside is 198; a fraction of 0.25 fills 49 of it, as the half pixel is
    // cut off.
    done.setWidth(int(fraction * done.width()));
    painter.fillRect(done, palette().color(QPalette::Highlight));
  }
  Float fraction = 0;
};

class ProgressBar : public Gadget {
 public:
  ProgressBar(GadgetOrder const& order, Bar* bar) : Gadget(order, bar), mBar(bar) {}
  GeData GetValue() const override { return mBar->fraction; }
  Bool Message(BaseContainer const& message, BaseContainer*) override {
    constexpr Int32 Progress = FourCC("stat"), IsOn = 1, Fraction = 3;
    if (message.GetId() != Progress) return false;
    // A message that turns the bar off empties it, whatever fraction it carries.
    mBar->fraction = message.GetBool(IsOn) ? std::clamp(message.GetFloat(Fraction), 0.0, 1.0) : 0;
    mBar->repaint();  // at once: whoever tells it is often busy on the main thread
    return true;
  }

 private:
  Bar* const mBar;
};

}

std::unique_ptr<Gadget> MakeProgressBar(GadgetOrder const& order) {
  return std::make_unique<ProgressBar>(order, new Bar);
}
