#pragma once

#include <QApplication>
#include <QMouseEvent>
#include <utility>

#include "cinema/AtomArray.h"
#include "cinema/src/gui/Drag.h"
#include "cinema/src/gui/desk/LetterKeys.h"

// A list or tree of the desk whose rows are dragged, also into fields of the attributes. Those would turn away from the
// field at the press, so the document hears of a selection when the button is released, and of none after a drag.
template<class View> class WithDraggedRows : public WithLetterKeys<View> {
 protected:
  WithDraggedRows() {
    QObject::connect(this, &View::itemSelectionChanged, [this] {
      if (!mIsPressed) TellSelection();
    });
  }
  virtual void TellSelection() = 0;  // to the document
  virtual void ShowSelection() = 0;  // of the document
  virtual AtomArray FindDragged(QPoint pressed) const = 0;

  // The rows stay as they are until the button is released, wherever that was.
  bool IsPressed() const { return mIsPressed && QApplication::mouseButtons() & Qt::LeftButton; }

  void mousePressEvent(QMouseEvent* event) override {
    mPressed = event->pos();
    bool const isOnRow = this->itemAt(mPressed);
    mIsPressed = isOnRow && event->button() == Qt::LeftButton;
    View::mousePressEvent(event);
    if (isOnRow && !mIsPressed) TellSelection();
  }
  void mouseMoveEvent(QMouseEvent* event) override {
    if (!IsPressed() || (event->pos() - mPressed).manhattanLength() < QApplication::startDragDistance()) return;
    AtomArray dragged = FindDragged(mPressed);
    constexpr Int32 Nodes = 201;
    if (!dragged.GetCount()) return;
    RunDrag({Nodes, &dragged});
    mIsPressed = false;
    ShowSelection();
  }
  void mouseReleaseEvent(QMouseEvent* event) override {
    if (IsDragging()) return;
    View::mouseReleaseEvent(event);
    if (std::exchange(mIsPressed, false)) TellSelection();  // also when it was selected before
  }

 private:
  QPoint mPressed;
  bool mIsPressed = false;
};
