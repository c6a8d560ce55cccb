#include "cinema/src/gui/NumberField.h"

#include <QApplication>
#include <QKeyEvent>
#include <QLineEdit>
#include <QWheelEvent>
#include <algorithm>
#include <cmath>

#include "cinema/src/gui/Hand.h"
#include "cinema/src/gui/Look.h"
#include "cinema/src/gui/ToQt.h"

NumberField::NumberField(std::function<void(Float)> changed) : mChanged(std::move(changed)) {
  setFocusPolicy(Qt::StrongFocus);
  setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
  connect(this, &QAbstractSpinBox::editingFinished, [this] { TakeText(); });
  lineEdit()->installEventFilter(this);
  Show();
}

QSize NumberField::sizeHint() const { return {Look::Scaled(Look::NumberWidth), Look::Scaled(Look::RowHeight)}; }
QSize NumberField::minimumSizeHint() const { return {Look::Scaled(40), Look::Scaled(Look::RowHeight)}; }

void NumberField::SetNumber(Float number, bool isMixed) {
  mNumber = number;
  mIsMixed = isMixed;
  // What the user is typing stays until it is finished.
  if (!lineEdit()->isModified() || !hasFocus()) Show();
}

void NumberField::Change(Float number) {
  if (format.isWhole) number = std::round(number);
  bool const isNew = mIsMixed || number != mNumber;
  mNumber = number;
  mIsMixed = false;
  Show();
  if (isNew) mChanged(number);
}

Bool NumberField::Type(Float number) {
  if (number < format.hardMin || number > format.hardMax) return false;
  // All digits, where the field would show fewer.
  Hand::Type(*lineEdit(), FloatToString(number * format.factor, format.isWhole ? 0 : 15));
  return true;
}

void NumberField::Show() {
  lineEdit()->setText(mIsMixed ? QString() : ToQt(format.Write(mNumber)));
  lineEdit()->setPlaceholderText(mIsMixed ? "various" : "");
  lineEdit()->setCursorPosition(0);
}

void NumberField::TakeText() {
  if (!lineEdit()->isModified()) return;
  Float number = 0;
  if (format.Parse(FromQt(lineEdit()->text()), number))
    Change(std::clamp(number, format.hardMin, format.hardMax));
  else
    Show();
}

void NumberField::stepBy(int steps) {
  TakeText();
  // A value beyond the range was typed on purpose: arrows lead back, never jump.
  Float const low = std::min(format.softMin, mNumber), high = std::max(format.softMax, mNumber);
  Change(std::clamp(mNumber + steps * format.step, low, high));
}

QAbstractSpinBox::StepEnabled NumberField::stepEnabled() const {
  return (mIsMixed || mNumber > format.softMin ? StepDownEnabled : StepNone) |
         (mIsMixed || mNumber < format.softMax ? StepUpEnabled : StepNone);
}

void NumberField::wheelEvent(QWheelEvent* event) { hasFocus() ? QAbstractSpinBox::wheelEvent(event) : event->ignore(); }

void NumberField::keyPressEvent(QKeyEvent* event) {
  // With nothing typed these mean the document.
  bool const isForeign = (event->matches(QKeySequence::Undo) && !lineEdit()->isUndoAvailable()) ||
                         (event->matches(QKeySequence::Redo) && !lineEdit()->isRedoAvailable());
  if (isForeign) return event->ignore();

  // Enter first takes the number; only without a new one it means the dialog. The base forgets at Enter that something
  // was typed.
  bool const isEnter = event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter;
  bool const isTyped = isEnter && lineEdit()->isModified();
  if (isTyped) TakeText();
  QAbstractSpinBox::keyPressEvent(event);
  if (isTyped) event->accept();
  if (isEnter && !window()->isModal()) clearFocus();  // the window's shortcuts work again, undo above all
}

bool NumberField::eventFilter(QObject* watched, QEvent* event) {
  // A double click takes the number and its unit, so that the next digit replaces both; a third one leaves it so.
  bool const isDouble = event->type() == QEvent::MouseButtonDblClick;
  bool const isThird = event->type() == QEvent::MouseButtonPress && mSinceDouble.isValid() &&
                       mSinceDouble.elapsed() < QApplication::doubleClickInterval();
  if (!isDouble && !isThird) return QAbstractSpinBox::eventFilter(watched, event);
  mSinceDouble.start();
  lineEdit()->selectAll();
  return true;
}
