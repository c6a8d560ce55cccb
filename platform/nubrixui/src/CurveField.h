#pragma once

#include <QWidget>
#include <functional>
#include <vector>

#include "kestal/Curve.h"

namespace Kestal::Nubrix {

// A curve from 0 to 1 to draw with the mouse: a click adds a point, the right button takes one away.
class CurveField : public QWidget {
 public:
  explicit CurveField(std::function<void(Curve const&)> changed);
  void show(Curve const&, QColor const&);
  bool isHeld() const { return mHeld >= 0; }

 private:
  void paintEvent(QPaintEvent*) override;
  void mousePressEvent(QMouseEvent*) override;
  void mouseMoveEvent(QMouseEvent*) override;
  void mouseReleaseEvent(QMouseEvent*) override;
  QPointF toWidget(Vector2 point) const;
  Vector2 toCurve(QPointF const& place) const;
  int findPoint(QPointF const& place) const;  // -1: none is near
  Curve getCurve() const;
  void tell();

  std::function<void(Curve const&)> const mChanged;
  std::vector<Vector2> mPoints{{0, 0}, {1, 1}};
  std::vector<StaticArray<Vector2, 2>> mTangentPoints;  // none, or those of each point, which move with it
  Curve::Interpolation mInterpolation{};
  QColor mColor;
  int mHeld = -1;
};

}
