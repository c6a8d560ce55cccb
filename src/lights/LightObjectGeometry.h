#pragma once

#include "cinema/Vector.h"
#include "foundation/Stack.h"
#include "kestal/Geometry.h"
#include "nubrix/Forward.h"

namespace Kestal::Nubrix {

// Emitter meshes of lights for the core, and their outlines for the viewport.
class LightObjectGeometry {
 public:
  struct Polyline {
    int pointCount = 0;
  };
  void clear() { points.clear(), polylines.clear(); }
  void generateBlock(float width, float height, float depth);
  void generateCylinder(float radius, int segments, float length);
  void generateSphere(float radius, int segments, float startAngle);

  // Whether a sphere stays one: the core lights worse with others, so they take a mesh.
  static bool isUniform(Matrix const& scaling);
  static void fillRectangleGeometry(IGeometryGroup&, float width, float height);
  static void fillCircleGeometry(IGeometryGroup&, float radius, int segments);
  static void fillCubeGeometry(IGeometryGroup&, float width, float height, float depth);
  static void fillSphereGeometry(IGeometryGroup&, float radius, float startAngle, int segments);
  static void fillCylinderGeometry(IGeometryGroup&, float radius, float length, int segments);

  Stack<Vector> points;  // one polyline after the other
  Stack<Polyline> polylines;

 private:
  void reallocate(int pointCount, int polylineCount);
};
CompressedPos toCompressedPos(Vector const&);

}
