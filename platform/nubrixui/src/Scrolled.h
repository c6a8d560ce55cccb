#pragma once

#include <QDoubleSpinBox>
#include <QKeyEvent>
#include <QLineEdit>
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
 public:
  NumberBox() { lineEdit()->installEventFilter(this); }
  bool isTyped() const { return hasFocus() && lineEdit()->isModified(); }  // and not entered yet

 private:
  void keyPressEvent(QKeyEvent* event) override {
    // Where nothing was typed, undo means the picture.
    if (event->modifiers() & Qt::ControlModifier && !isTyped() &&
        (event->key() == Qt::Key_Z || event->key() == Qt::Key_Y))
      return event->ignore();
    Scrolled::keyPressEvent(event);
    if (event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter)
      clearFocus();  // the picture gets the keys back
  }
  // A double click takes the whole number, so that the next digit replaces it.
  bool eventFilter(QObject* watched, QEvent* event) override {
    if (event->type() != QEvent::MouseButtonDblClick) return Scrolled::eventFilter(watched, event);
    selectAll();
    return true;
  }
  void focusOutEvent(QFocusEvent* event) override {
    Scrolled::focusOutEvent(event);
    lineEdit()->setModified(false);
  }
};

class Slider : public Scrolled<QSlider> {
 public:
  Slider() { setOrientation(Qt::Horizontal); }
};

}
