/*
 * Evaluates curves and colour gradients by finding the two points around a position and blending
 * between them. A Curve segment is linear, smooth with slopes taken from the neighbouring points,
 * or Bezier with stored tangent points, where the parameter for x is searched first. Both lookups
 * bisect, so points must stand in ascending order; ColorGradient has sort for that, while Curve
 * keeps the order it is given. Serialization works on copies and replaces the object only when
 * reading.
 */
#include "kestal/Curve.h"

#include "kestal/ColorGradient.h"
#include "kestal/Serializer.h"

namespace Kestal {

namespace {

float mix(float a, float b, float t) { return a + (b - a) * t; }

float evaluateBezier(float a, float b, float c, float d, float t) {
  float s = 1 - t;
  return s * s * s * a + 3 * s * s * t * b + 3 * s * t * t * c + t * t * t * d;
}

// The parameter at which the curve's x is the given one. Tangents are held inside the segment, so that there is one.
float findBezierParameter(float x, float a, float b, float c, float d) {
  // With the inner values between the outer ones x never falls as t rises, which the bisection
  // below relies on.
  b = std::clamp(b, a, d);
  c = std::clamp(c, a, d);
  float low = 0, high = 1;
  // 24 halvings narrow the parameter to about 6e-8, near the resolution of a float close to 1.
  for (int i = 0; i < 24; ++i) {
    float middle = (low + high) / 2;
    (evaluateBezier(a, b, c, d, middle) < x ? low : high) = middle;
  }
  return (low + high) / 2;
}

// Two points with the same x count as flat, which avoids a division by zero.
float getSlope(Vector2 const& a, Vector2 const& b) { return b.x > a.x ? (b.y - a.y) / (b.x - a.x) : 0; }

// Slope in a point such that the smooth curve nowhere passes beyond its points.
float getSmoothSlope(ArrayView<Vector2 const> points, int i) {
  int last = int(points.size()) - 1;
  if (i == 0) return getSlope(points[0], points[1]);
  if (i == last) return getSlope(points[last - 1], points[last]);
  float before = getSlope(points[i - 1], points[i]), after = getSlope(points[i], points[i + 1]);
  // The harmonic mean stays near the flatter side: slopes 1 and 3 give 1.5. At a peak, a valley or
  // beside a flat segment the product is not positive and the slope is 0, which also keeps
  // opposite slopes from making the divisor zero.
  return before * after <= 0 ? 0 : 2 * before * after / (before + after);
}

}

Curve::Curve(ArrayView<Vector2 const> points, Interpolation interpolation)
    : mPoints(points), mInterpolation(interpolation) {}

Curve::Curve(ArrayView<Vector2 const> points, ArrayView<StaticArray<Vector2, 2> const> tangentPoints,
             Interpolation interpolation)
    : mPoints(points), mTangentPoints(tangentPoints), mInterpolation(interpolation) {}

Curve Curve::fromList(ArrayView<Vector2 const> list, Interpolation interpolation) {
  // Points stand in their order from left to right; the first tangent point lies on the left of them all.
  size_t const count = list.size() / 3;
  // With tangents, n points make a list of 3n entries. Six entries whose third lies to the right
  // of the first are read as six plain points; otherwise they are two points and four tangent
  // points.
  if (list.size() % 3 != 0 || count < 2 || list[count].x > list[0].x) return Curve(list, interpolation);
  Stack<StaticArray<Vector2, 2>> tangentPoints;
  for (size_t i = count; i < list.size(); i += 2) tangentPoints.push_back({{list[i], list[i + 1]}});
  return Curve({list.data(), count}, tangentPoints, interpolation);
}

Stack<Vector2> Curve::toList() const {
  Stack<Vector2> list(mPoints);
  if (mPoints.size() < 2 || mTangentPoints.size() != mPoints.size()) return list;
  for (auto const& ofPoint : mTangentPoints)
    for (Vector2 const& tangentPoint : ofPoint) list.push_back(tangentPoint);
  // The left tangent point of the first point takes no part in evaluation, so moving it leaves the
  // curve's shape alone. It must not lie right of the first point, or fromList would take the
  // whole list for plain points.
  Vector2& first = list[mPoints.size()];
  first.x = std::min(first.x, mPoints[0].x);
  return list;
}

float Curve::operator()(float x) const {
  if (mPoints.empty()) return x;
  // The negation also catches NaN, which yields the first point's value.
  if (!(x > mPoints.front().x)) return mPoints.front().y;
  if (x >= mPoints.back().x) return mPoints.back().y;

  // Here x lies strictly between the first and last point, so there are at least two. Where points
  // share an x, the search passes them all and the last of them starts the segment.
  Vector2 const* next =
      std::upper_bound(mPoints.begin(), mPoints.end(), x, [](float x, Vector2 const& point) { return x < point.x; });
  // Points out of order give no sensible place, but one among the points.
  int i = std::clamp(int(next - mPoints.begin()) - 1, 0, int(mPoints.size()) - 2);
  Vector2 const &a = mPoints[i], &b = mPoints[i + 1];
  float width = b.x - a.x, t = (x - a.x) / width;
  // Catches segments of no width, where t is infinite or NaN, and points out of order.
  if (!(t >= 0 && t <= 1)) return a.y;
  // Bezier without a tangent pair for each point falls through to the linear blend at the end.
  if (mInterpolation == Interpolation::Bezier && mTangentPoints.size() == mPoints.size()) {
    Vector2 const &leaving = mTangentPoints[i][1], &arriving = mTangentPoints[i + 1][0];
    t = findBezierParameter(x, a.x, leaving.x, arriving.x, b.x);
    return evaluateBezier(a.y, leaving.y, arriving.y, b.y, t);
  }
  if (mInterpolation == Interpolation::Smooth) {
    // Inner control points at thirds of the width make x linear in t, so this case needs no search
    // for the parameter.
    float third = width / 3;
    return evaluateBezier(a.y, a.y + getSmoothSlope(mPoints, i) * third, b.y - getSmoothSlope(mPoints, i + 1) * third,
                          b.y, t);
  }
  return mix(a.y, b.y, t);
}

Rgb ColorCurve::operator()(Rgb const& color) const {
  Curve const& all = mCurves[CurveChannel::All];
  return {all(mCurves[CurveChannel::Red](color.r)), all(mCurves[CurveChannel::Green](color.g)),
          all(mCurves[CurveChannel::Blue](color.b)), color.a};
}

void serializeValue(SerializationVisitor& visitor, Curve& curve) {
  Stack<Vector2> points(curve.getPoints());
  Stack<StaticArray<Vector2, 2>> tangentPoints(curve.getTangentPoints());
  Curve::Interpolation interpolation = curve.getInterpolation();
  visitor.value(L"points", points);
  visitor.value(L"tangentPoints", tangentPoints);
  visitor.value(L"interpolation", interpolation);
  if (visitor.getDeserializer()) curve = Curve(points, tangentPoints, interpolation);
}

void serializeValue(SerializationVisitor& visitor, ColorCurve& curves) {
  StaticArray<Curve, 4, CurveChannel> channels;
  // The visiting order is that of CurveChannel: All, Red, Green, Blue.
  for (int i = 0; i < 4; ++i) {
    channels[CurveChannel(i)] = curves.getCurve(CurveChannel(i));
    visitor.value({}, channels[CurveChannel(i)]);
  }
  if (visitor.getDeserializer()) curves = ColorCurve(std::move(channels));
}

void ColorGradient::sort() {
  // Stable, so points at the same position keep their order, which decides the colours on the two
  // sides of a hard step.
  std::stable_sort(points.begin(), points.end(),
                   [](ControlPoint const& a, ControlPoint const& b) { return a.position < b.position; });
}

Hsv ColorGradient::getColorAt(float position) const {
  if (points.empty()) return {};
  ControlPoint const* next =
      std::upper_bound(points.begin(), points.end(), position,
                       [](float position, ControlPoint const& point) { return position < point.position; });
  if (next == points.begin()) return next->color;
  ControlPoint const& before = next[-1];
  if (next == points.end()) return before.color;
  // In sorted points the divisor is above zero, because next lies strictly right of position and
  // before does not. Hue is blended as a plain number: a quarter of the way from 350 to 10 is 265,
  // not a step across 360.
  float t = (position - before.position) / (next->position - before.position);
  return {mix(before.color.h, next->color.h, t), mix(before.color.s, next->color.s, t),
          mix(before.color.v, next->color.v, t)};
}

}
