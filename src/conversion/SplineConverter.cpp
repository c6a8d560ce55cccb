/*
 * Translates between the host's spline data and Curve, in both directions, and makes the default
 * spline. Knots keep tangents relative to their position, a Curve keeps them as absolute points,
 * so each direction adds or subtracts the position.
 */
#include "conversion/SplineConverter.h"

#include "utils/CustomTypes.h"

namespace Kestal::Nubrix {

Expected<GeData> getDefaultSpline() {
  SplineData* spline = SplineData::Alloc();
  if (!spline) return String("Failed to allocate default spline");
  spline->MakeLinearSplineBezier();
  GeData value(CustomType::Spline, *spline);
  SplineData::Free(spline);
  return value;
}

Expected<Curve> splineToCurve(GeData const& value) {
  auto const* spline = static_cast<SplineData const*>(value.GetCustomData(CustomType::Spline));
  if (!spline) return String("Cannot create spline data.");

  Curve::Interpolation interpolation = Curve::Interpolation::Bezier;
  // A Curve has one interpolation for all its points, so the first knot decides. A spline without
  // knots stays Bezier.
  if (spline->GetKnotCount() > 0) {
    CustomSplineKnotInterpolation const kind = spline->GetKnot(0).interpolation;
    if (kind == CustomSplineKnotInterpolation::Linear) interpolation = Curve::Interpolation::Linear;
    if (kind == CustomSplineKnotInterpolation::Cubic) interpolation = Curve::Interpolation::Smooth;
  }
  Stack<Vector2> points;
  Stack<StaticArray<Vector2, 2>> tangentPoints;
  auto toPoint = [](::Vector const& v) { return Vector2(float(v.x), float(v.y)); };
  for (int i = 0; i < spline->GetKnotCount(); ++i) {
    SplineKnot const knot = spline->GetKnot(i);
    points.push_back(toPoint(knot.position));
    // A knot at (0.5, 0.5) with a right tangent of (0.1, 0) gives the point (0.6, 0.5). The z part
    // is dropped.
    tangentPoints.push_back({{toPoint(knot.position + knot.leftTangent), toPoint(knot.position + knot.rightTangent)}});
  }
  if (interpolation != Curve::Interpolation::Bezier) return Curve(points, interpolation);
  return Curve(points, tangentPoints, interpolation);
}

GeData curveToSpline(Curve const& curve) {
  SplineData spline;
  // Leaves the curve's points as the spline's only knots.
  spline.FlushKnots();
  ArrayView<StaticArray<Vector2, 2> const> const tangentPoints = curve.getTangentPoints();
  CustomSplineKnotInterpolation kind = CustomSplineKnotInterpolation::Bezier;
  if (curve.getInterpolation() == Curve::Interpolation::Linear) kind = CustomSplineKnotInterpolation::Linear;
  if (curve.getInterpolation() == Curve::Interpolation::Smooth) kind = CustomSplineKnotInterpolation::Cubic;
  for (size_t i = 0; i < curve.getPoints().size(); ++i) {
    SplineKnot knot;
    Vector2 const point = curve.getPoints()[i];
    knot.position = {point.x, point.y, 0};
    knot.interpolation = kind;
    // There may be fewer tangent pairs than points; a knot without a pair keeps the tangents it
    // was constructed with.
    if (i < tangentPoints.size()) {
      auto const& [left, right] = tangentPoints[i].items;
      // Back to offsets: the point (0.6, 0.5) at a knot on (0.5, 0.5) becomes (0.1, 0).
      knot.leftTangent = ::Vector(left.x, left.y, 0) - knot.position;
      knot.rightTangent = ::Vector(right.x, right.y, 0) - knot.position;
    }
    spline.InsertKnot(knot);
  }
  return GeData(CustomType::Spline, spline);
}

}
