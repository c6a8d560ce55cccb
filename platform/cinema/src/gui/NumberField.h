#pragma once

#include <QAbstractSpinBox>
#include <QElapsedTimer>
#include <functional>

#include "cinema/src/gui/NumberFormat.h"

// A field with arrows for one number. It holds the value, which the text only shows: rounding it for the eye changes
// nothing.
class NumberField : public QAbstractSpinBox {
 public:
  explicit NumberField(std::function<void(Float)> changed);  // by the user
  NumberFormat format;

  Float GetNumber() const { return mNumber; }
  QLineEdit& GetEdit() const { return *lineEdit(); }
  void SetNumber(Float number, bool isMixed = false);
  void Change(Float number);  // as the user does
  Bool Type(Float number);    // by the keyboard, for the script; false: beyond what can be typed
  QSize sizeHint() const override;
  QSize minimumSizeHint() const override;

 private:
  void Show();
  void TakeText();
  void stepBy(int steps) override;
  StepEnabled stepEnabled() const override;
  void wheelEvent(QWheelEvent* event) override;
  void keyPressEvent(QKeyEvent* event) override;
  bool eventFilter(QObject* watched, QEvent* event) override;

  std::function<void(Float)> const mChanged;
  Float mNumber = 0;
  bool mIsMixed = false;
  QElapsedTimer mSinceDouble;  // click, or one that followed it at once
};
