/*
 * Builds a small closed spline and draws shapes into a view out of single lines and circles. The
 * spline that ConstructNubrixLogoSpline returns can be handed to DrawSpline, which samples each
 * segment from 0 to 1 and joins the samples.
 */
#include "utils/DrawUtils.h"

#include <cmath>
#include <numbers>

#include "cinema/BaseDraw.h"
#include "cinema/SplineObject.h"

// A round body with rays, and an eye.
SplineObject* DrawUtils::ConstructNubrixLogoSpline() {
  constexpr int RAYS = 9, CORNERS = 4, BEZIER = 4, CLOSED = 1002;
  constexpr SplineSegment SEGMENTS[] = {{RAYS * CORNERS, true}, {4, true}};
  struct Corner {
    double part, radius;  // of the way to the next ray, from the middle of this one
  };
  // Each ray has four corners, placed in ninths of a turn from its middle. Ray 0 has them at -12,
  // -2, 2 and 12 degrees and ray 1 starts at 28, so the body's edge shows for 16 degrees between
  // them.
  constexpr Corner RAY[CORNERS] = {{-0.3, 0.6}, {-0.05, 1}, {0.05, 1}, {0.3, 0.6}};
  auto const place = [](double turn, double radius) {
    double const angle = 2 * std::numbers::pi * turn;
    return Vector(std::sin(angle), 0, std::cos(angle)) * radius;
  };

  SplineObject* spline = SplineObject::Alloc(SEGMENTS[0].count + SEGMENTS[1].count, BEZIER);
  // The spline is owned here until it is returned, so it must be freed when its segments cannot be
  // set.
  if (!spline || !spline->SetSegments(SEGMENTS, 2)) {
    BaseList2D::Free(spline);
    return nullptr;
  }
  spline->GetDataInstance()->SetBool(CLOSED, true);
  Vector* point = spline->EditPoints();
  for (int ray = 0; ray < RAYS; ++ray)
    for (Corner const& corner : RAY) *point++ = place((ray + corner.part) / RAYS, corner.radius);

  constexpr double EYE = 0.4, ROUND = 0.5523;  // tangents of a quarter circle, by its radius
  // The four points of the eye follow the 36 of the rays, so their tangents begin at index 36.
  SplineTangents* tangents = spline->EditTangents() + SEGMENTS[0].count;
  for (int quarter = 0; quarter < SEGMENTS[1].count; ++quarter) {
    *point++ = place(quarter / 4., EYE);
    // The direction to the next quarter is at right angles to this point's own, which makes it the
    // circle's tangent here. Its length is 0.4 * 0.5523, about 0.221.
    Vector const onwards = place((quarter + 1) / 4., EYE * ROUND);
    *tangents++ = {-onwards, onwards};
  }
  return spline;
}

bool DrawUtils::DrawSpline(BaseDraw* view, SplineObject* spline, int steps) {
  if (!view || !spline || steps <= 0) return false;
  for (Int32 segment = 0; segment < spline->GetSegmentCount(); ++segment) {
    Vector from = spline->GetSplinePoint(0, segment);
    for (int i = 1; i <= steps; ++i) {
      Vector const to = spline->GetSplinePoint(double(i) / steps, segment);
      view->DrawLine(from, to, 0);
      from = to;
    }
  }
  return true;
}

bool DrawUtils::DrawLight(BaseDraw* view, double size, Vector const& position) {
  if (!view) return false;
  // About 1/√2, so that the six diagonal lines are as long as the three along the axes.
  constexpr double D = 0.707;
  constexpr Vector RAYS[] = {{1, 0, 0}, {0, 1, 0},  {0, 0, 1}, {D, D, 0}, {D, -D, 0},
                             {D, 0, D}, {D, 0, -D}, {0, D, D}, {0, D, -D}};
  for (Vector const& ray : RAYS) view->DrawLine(position - ray * size, position + ray * size, 0);
  return true;
}

bool DrawUtils::DrawSphere(BaseDraw* view, double radius) {
  if (!view) return false;
  Vector const x(radius, 0, 0), y(0, radius, 0), z(0, 0, radius);
  for (Matrix const& circle : {Matrix{{}, x, y, z}, Matrix{{}, x, z, y}, Matrix{{}, y, z, x}}) view->DrawCircle(circle);
  return true;
}
