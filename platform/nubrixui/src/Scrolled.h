#pragma once

#include <QDoubleSpinBox>
#include <QKeyEvent>
#include <QSlider>
#include <QWheelEvent>

namespace Kestal::Nubrix {

// Controls in panels that scroll: the wheel changes their value only after a click into them.
template<class Control> class Scrolled : public Control {
 public:
  Scrolled() { this->setFocusPolicy(Qt::StrongFocus); }

 private:
  void wheelEvent(QWheelEvent* event) override { this->hasFocus() ? Control::wheelEvent(event) : event->ignore(); }
};

class NumberBox : public Scrolled<QDoubleSpinBox> {
 private:
  void keyPressEvent(QKeyEvent* event) override {
    Scrolled::keyPressEvent(event);
    if (event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter)
      clearFocus();  // the picture gets the keys back
  }
};

class Slider : public Scrolled<QSlider> {
 public:
  Slider() { setOrientation(Qt::Horizontal); }
};

}
