#pragma once

#include <QWidget>
#include <functional>

#include "cinema/Types.h"

Float RoundKnot(Float part);  // from 0 to 1, no finer than a pixel can tell

// Knots that the mouse adds, moves and removes: below a gradient, or on a curve. A click beside all of them adds one,
// Delete and the right button remove the chosen one.
class KnotView : public QWidget {
 public:
  KnotView();
  std::function<void()> changed, chose;  // by the user
  std::function<void(bool)> held;        // by the mouse

  int GetChosen() const { return mChosen; }  // -1: none
  void Choose(int knot);

  // For the script, by the mouse.
  void RemoveAll();
  Bool AddOne();  // where no other is in the way; false: there is no room

 protected:
  virtual int CountKnots() const = 0;
  virtual QPointF PlaceOf(int knot) const = 0;
  virtual int MoveKnot(int knot, QPointF place) = 0;  // where it is now in the row of all
  virtual int AddKnot(QPointF place) = 0;             // -1: none can be there
  virtual void RemoveKnot(int knot) = 0;
  virtual void OpenKnot(int) {}  // a double click

  void mousePressEvent(QMouseEvent* event) override;
  void mouseMoveEvent(QMouseEvent* event) override;
  void mouseReleaseEvent(QMouseEvent* event) override;

 private:
  int FindKnot(QPointF place) const;
  void Remove(int knot);
  void mouseDoubleClickEvent(QMouseEvent* event) override;
  void keyPressEvent(QKeyEvent* event) override;

  int mChosen = -1;
  bool mIsHeld = false;
};
