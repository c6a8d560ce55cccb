#pragma once

#include "foundation/Optional.h"
#include "foundation/Stack.h"
#include "kestal/Geometry.h"

namespace Kestal::Nubrix::GeometryUtils {

struct Sphere {
  Pos centre;
  float radius = 0;
};
// The smallest sphere around the points; points that are not finite are left out. Reorders the points.
Sphere getMinimalSphere(Stack<Pos>& points);

namespace Detail {
class WelzlCalculator {
 public:
  explicit WelzlCalculator(Stack<Pos> const& points) : mPoints(points) {}
  Optional<Sphere> run();
  void calculateCurrentSphere();  // from the support set; none for an empty one
  static Sphere calculateCircumsphere(Pos const&, Pos const&, Pos const&, Pos const&);

 private:
  void encloseAll();

  Stack<Pos> const& mPoints;
  Stack<int> mSupport;  // at most four
  Optional<Sphere> mSphere;
};
}

}
