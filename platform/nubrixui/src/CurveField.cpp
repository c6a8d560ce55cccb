/*
 * Edits a curve as points in the unit square. The mouse handlers turn widget positions into curve
 * positions, change the points together with their tangents, and then tell passes a newly built
 * Curve to the callback and repaints. From press to release mHeld is the index of the dragged
 * point. show replaces everything from outside without calling back, so an owner may answer a
 * change with it and start no loop.
 */
#include "nubrixui/src/CurveField.h"

#include <QMouseEvent>
#include <QPainter>
#include <QPainterPath>

namespace Kestal::Nubrix {

namespace {
constexpr int SIDE = 150, EDGE = 5, REACH = 8;
}

CurveField::CurveField(std::function<void(Curve const&)> changed) : mChanged(std::move(changed)) {
  setMinimumHeight(SIDE);
  setToolTip("Click to add a point, drag it, take it away with the right button");
}

void CurveField::show(Curve const& curve, QColor const& color) {
  mPoints.assign(curve.getPoints().begin(), curve.getPoints().end());
  mTangentPoints.assign(curve.getTangentPoints().begin(), curve.getTangentPoints().end());
  // Fewer than two points become the straight line from (0, 0) to (1, 1). Tangents are matched to
  // points by index, so the old ones must go as well.
  if (mPoints.size() < 2) {
    mPoints = {{0, 0}, {1, 1}};
    mTangentPoints.clear();
  }
  mInterpolation = curve.getInterpolation();
  mColor = color;
  update();
}

QPointF CurveField::toWidget(Vector2 point) const {
  // The y axis is flipped, as widgets count downwards: at a height of 150, y = 0.25 lands at 150 -
  // 5 - 0.25 * 140 = 110.
  return {EDGE + point.x * (width() - 2.0 * EDGE), height() - EDGE - point.y * (height() - 2.0 * EDGE)};
}

Vector2 CurveField::toCurve(QPointF const& place) const {
  // The inverse of toWidget. Clamping holds a point at the border while the pointer is dragged
  // beyond the field.
  return {float(std::clamp((place.x() - EDGE) / (width() - 2.0 * EDGE), 0.0, 1.0)),
          float(std::clamp((height() - EDGE - place.y()) / (height() - 2.0 * EDGE), 0.0, 1.0))};
}

int CurveField::findPoint(QPointF const& place) const {
  // Distance is the sum of both axes: 5 across and 3 down still hits, 6 and 3 does not. Of several
  // near points the first wins.
  for (size_t i = 0; i < mPoints.size(); ++i)
    if ((toWidget(mPoints[i]) - place).manhattanLength() <= REACH) return int(i);
  return -1;
}

Curve CurveField::getCurve() const {
  return Curve({mPoints.data(), mPoints.size()}, {mTangentPoints.data(), mTangentPoints.size()}, mInterpolation);
}

void CurveField::tell() {
  mChanged(getCurve());
  update();
}

void CurveField::mousePressEvent(QMouseEvent* event) {
  int const found = findPoint(event->position());
  if (event->button() == Qt::RightButton) {
    if (found <= 0 || found + 1 >= int(mPoints.size())) return;  // the ends stay
    mPoints.erase(mPoints.begin() + found);
    if (!mTangentPoints.empty()) mTangentPoints.erase(mTangentPoints.begin() + found);
    return tell();
  }
  mHeld = found;
  if (found >= 0) return;
  Vector2 const added = toCurve(event->position());
  // A new point goes behind those with the same x, and at the end if none lies further right.
  auto const next = std::find_if(mPoints.begin(), mPoints.end(), [&](Vector2 const& p) { return p.x > added.x; });
  // Taken before the insertion, which may invalidate the iterator. The new point is held at once,
  // so the same press can drag it.
  mHeld = int(next - mPoints.begin());
  mPoints.insert(next, added);
  if (!mTangentPoints.empty()) mTangentPoints.insert(mTangentPoints.begin() + mHeld, {{added, added}});
  tell();
}

void CurveField::mouseMoveEvent(QMouseEvent* event) {
  if (mHeld < 0) return;
  constexpr float LEAST_STEP = 0.005f;
  Vector2 point = toCurve(event->position());
  // Points keep their order.
  if (mHeld > 0) point.x = std::max(point.x, mPoints[mHeld - 1].x + LEAST_STEP);
  if (mHeld + 1 < int(mPoints.size())) point.x = std::min(point.x, mPoints[mHeld + 1].x - LEAST_STEP);
  // Tangent points are positions, not offsets, so they shift by the same distance as their point.
  // This has to happen while mPoints still has the old place.
  if (!mTangentPoints.empty())
    for (Vector2& tangentPoint : mTangentPoints[mHeld].items) {
      tangentPoint.x += point.x - mPoints[mHeld].x;
      tangentPoint.y += point.y - mPoints[mHeld].y;
    }
  mPoints[mHeld] = point;
  tell();
}

void CurveField::mouseReleaseEvent(QMouseEvent*) { mHeld = -1; }

void CurveField::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  painter.fillRect(rect(), palette().color(QPalette::Shadow));
  painter.setPen(palette().color(QPalette::Button));
  for (float const line : {0.f, 0.25f, 0.5f, 0.75f, 1.f}) {
    painter.drawLine(toWidget({line, 0}), toWidget({line, 1}));
    painter.drawLine(toWidget({0, line}), toWidget({1, line}));
  }
  if (!isEnabled()) return;
  Curve const curve = getCurve();
  QPolygonF line;
  // One sample for every two pixels. The clamp keeps the line inside the field where the curve
  // itself leaves 0 to 1.
  for (int x = 0; x <= width() - 2 * EDGE; x += 2) {
    float const place = float(x) / float(width() - 2 * EDGE);
    line << toWidget({place, std::clamp(curve(place), 0.f, 1.f)});
  }
  painter.setRenderHint(QPainter::Antialiasing);
  painter.setPen(QPen(mColor, 1.6));
  painter.drawPolyline(line);
  painter.setBrush(mColor);
  for (Vector2 const& point : mPoints) painter.drawEllipse(toWidget(point), 3, 3);
}

}
