#pragma once

#include "cinema/Vector.h"

// What lights and the sun show of themselves in the host's views, drawn with the matrix and the pen that are set there.
// Main thread. False: there is nothing to draw, or to draw in.
class DrawUtils {
 public:
  static SplineObject* ConstructNubrixLogoSpline();             // lies in the xz plane, from -1 to 1; the caller's
  static bool DrawSpline(BaseDraw*, SplineObject*, int steps);  // every segment as so many lines
  static bool DrawLight(BaseDraw*, double size, Vector const& position);  // a star
  static bool DrawSphere(BaseDraw*, double radius);
};
