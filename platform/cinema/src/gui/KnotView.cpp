/*
 * Turns the mouse and Delete into changes of a row of knots that the subclass keeps; the state
 * here is the index of the chosen knot and whether the left button is down. A change goes to the
 * subclass first, then to Choose, then to `changed`, so listeners find the new choice already set.
 * The script's methods click through Hand and take the user's path.
 */
#include "cinema/src/gui/KnotView.h"

#include <QMouseEvent>
#include <algorithm>
#include <cmath>
#include <utility>

#include "cinema/src/gui/Hand.h"
#include "cinema/src/gui/Look.h"

Float RoundKnot(Float part) {
  // Steps of 0.005: 0.5012 gives 100.24, rounds to 100 and comes back as 0.5.
  constexpr Float Steps = 200;
  return std::round(std::clamp(part, 0.0, 1.0) * Steps) / Steps;
}

KnotView::KnotView() { setFocusPolicy(Qt::StrongFocus); }

void KnotView::Choose(int knot) {
  mChosen = knot < CountKnots() ? knot : -1;
  update();
  if (chose) chose();
}

int KnotView::FindKnot(QPointF place) const {
  // The chosen one lies above the others.
  auto const lies = [&](int knot) {
    QPointF const way = PlaceOf(knot) - place;
    return way.x() * way.x() + way.y() * way.y() < Look::Scaled(7) * Look::Scaled(7);
  };
  if (mChosen >= 0 && mChosen < CountKnots() && lies(mChosen)) return mChosen;
  for (int i = CountKnots() - 1; i >= 0; --i)
    if (lies(i)) return i;
  return -1;
}

void KnotView::Remove(int knot) {
  if (knot < 0 || knot >= CountKnots()) return;
  RemoveKnot(knot);
  // The knots behind the removed one have moved up, so the old index would mean another knot.
  Choose(-1);
  changed();
}

void KnotView::mousePressEvent(QMouseEvent* event) {
  int const found = FindKnot(event->position());
  if (event->button() == Qt::RightButton) return Remove(found);
  if (event->button() != Qt::LeftButton) return event->ignore();
  mIsHeld = true;
  held(true);
  if (found >= 0) return Choose(found);
  int const added = AddKnot(event->position());
  // With -1 nothing is chosen, and mouseMoveEvent does nothing while the button stays down.
  Choose(added);
  if (added >= 0) changed();
}

void KnotView::mouseMoveEvent(QMouseEvent* event) {
  if (!mIsHeld || mChosen < 0) return;
  // A knot that passes its neighbour changes its index; the choice follows it.
  Choose(MoveKnot(mChosen, event->position()));
  changed();
}

void KnotView::mouseReleaseEvent(QMouseEvent*) {
  if (std::exchange(mIsHeld, false)) held(false);
}

void KnotView::mouseDoubleClickEvent(QMouseEvent* event) {
  if (int const found = FindKnot(event->position()); found >= 0 && event->button() == Qt::LeftButton) OpenKnot(found);
}

void KnotView::keyPressEvent(QKeyEvent* event) {
  if (event->key() == Qt::Key_Delete || event->key() == Qt::Key_Backspace)
    Remove(mChosen);
  else
    QWidget::keyPressEvent(event);
}

void KnotView::RemoveAll() {
  constexpr Int32 RightButton = 2;
  // Counted once, so the loop ends even if a click removes nothing.
  for (int count = CountKnots(); count > 0; --count) {
    QPoint const place = PlaceOf(0).toPoint();
    Hand::Click(*this, place.x(), place.y(), RightButton);
  }
}

Bool KnotView::AddOne() {
  int const count = CountKnots(), y = height() - Look::Scaled(6);
  for (int x = Look::Scaled(8); x < width(); x += Look::Scaled(8))
    if (FindKnot(QPointF(x, y)) < 0) {
      Hand::Click(*this, x, y);
      break;
    }
  return CountKnots() == count + 1;
}
