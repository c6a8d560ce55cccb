#pragma once

#include <QWidget>
#include <functional>

#include "kestal/Curve.h"

namespace Kestal::Nubrix {

// A curve from 0 to 1 to draw with the mouse: a click adds a point, the right button takes one away.
class CurveField : public QWidget {
 public:
  explicit CurveField(std::function<void(Stack<Vector2> const&)> changed);
  void show(Stack<Vector2> const& points, Curve::Interpolation, QColor const&);
  bool isHeld() const { return mHeld >= 0; }

 private:
  void paintEvent(QPaintEvent*) override;
  void mousePressEvent(QMouseEvent*) override;
  void mouseMoveEvent(QMouseEvent*) override;
  void mouseReleaseEvent(QMouseEvent*) override;
  QPointF toWidget(Vector2 point) const;
  Vector2 toCurve(QPointF const& place) const;
  int findPoint(QPointF const& place) const;  // -1: none is near
  void tell();

  std::function<void(Stack<Vector2> const&)> const mChanged;
  std::vector<Vector2> mPoints{{0, 0}, {1, 1}};
  Curve::Interpolation mInterpolation{};
  QColor mColor;
  int mHeld = -1;
};

}
