/*
 * Builds the shapes of the lights in two forms: triangle meshes that the fill methods add to a
 * geometry group, and polylines that the generate methods leave in points and polylines. Circle
 * and SphereRows supply the angles for both. The meshes refer to points and normals by separate
 * indices. Each generate method first sizes both stacks exactly and then writes the points in
 * polyline order, because a polyline stores just its point count.
 */
#include "lights/LightObjectGeometry.h"

#include <cmath>
#include <numbers>

#include "dataobjects/FillList.h"
#include "dataobjects/GeometryObjects.h"
#include "nubrixcore/Scene.h"

namespace Kestal::Nubrix {

namespace {

using Triangle = TriangleObject::Triangle;

constexpr float PI = std::numbers::pi_v<float>;
// isWhole compares with this value exactly, so a caller gets both poles only with the same float.
constexpr float WHOLE_SPHERE = -PI / 2;  // start angle

struct Circle {
  // At least one segment, as angle divides by the count and the fill methods take indices modulo
  // it.
  explicit Circle(int segments) : segments(std::max(segments, 1)) {}
  float angle(int i) const { return float(i * (2 * std::numbers::pi / segments)); }
  ::Vector point(int i, float radius, float z) const {
    return {radius * std::cos(angle(i)), radius * std::sin(angle(i)), z};
  }
  int segments;
};

// Rows of latitude from the start angle up; the poles are extra.
struct SphereRows {
  // A whole sphere with 4 segments has a step of 45 degrees and rows 1 to 3, at -45, 0 and 45
  // degrees. A sector that starts at 0 has rows 0 and 1, at 0 and 45; row 2 would lie on the pole
  // and is left out.
  SphereRows(float start, int segments)
      : start(start),
        step(PI / segments),
        isWhole(start == WHOLE_SPHERE),
        end(isWhole ? segments : int(std::ceil((PI / 2 - start) / step))) {}
  float latitude(int row) const { return row * step + start; }
  int first() const { return isWhole; }
  int count() const { return end - first(); }
  // The order of these fields matters: they are initialised as declared, and end is worked out
  // from step and isWhole.
  float start, step;
  bool isWhole;
  int end;
};

::Vector pointOnSphere(Circle const& circle, int column, float radius, float latitude) {
  ::Vector const p = circle.point(column, radius * std::cos(latitude), 0);
  return {p.x, p.y, radius * std::sin(latitude)};
}

void addMesh(IGeometryGroup& group, Stack<::Vector> const& points, Stack<Dir> const& normals,
             Stack<Triangle> const& triangles) {
  TriangleObject::MbSnapshot snapshot;
  snapshot.vertices = efficientlyFillList(points, toCompressedPos);
  snapshot.normals = efficientlyFillList(normals, [](Dir const& normal) { return CompressedNormal(normal); });
  auto mesh = makeEntity<TriangleObject>();
  mesh->data.mbSnapshots.appendItem(snapshot);
  mesh->data.triangles = efficientlyFillList(triangles, [](Triangle const& triangle) { return triangle; });
  group.addObject(mesh);
}

// Four corners of one face of a box with the half sizes a, b, c.
void generateRectanglePoints(Stack<::Vector>& points, float a, float b, float c, int face, int first) {
  struct Corner {
    int8_t x, y, z;
  };
  constexpr Corner FACES[6][4] = {
      {{1, 1, 1}, {-1, 1, 1}, {-1, -1, 1}, {1, -1, 1}},     {{1, 1, 1}, {1, -1, 1}, {1, -1, -1}, {1, 1, -1}},
      {{1, 1, 1}, {1, 1, -1}, {-1, 1, -1}, {-1, 1, 1}},     {{1, -1, -1}, {-1, -1, -1}, {-1, 1, -1}, {1, 1, -1}},
      {{-1, 1, -1}, {-1, -1, -1}, {-1, -1, 1}, {-1, 1, 1}}, {{-1, -1, 1}, {-1, -1, -1}, {1, -1, -1}, {1, -1, 1}}};
  if (face < 0 || face > 5) return;
  for (Corner const& corner : FACES[face]) points[first++] = {corner.x * a, corner.y * b, corner.z * c};
}

}

CompressedPos toCompressedPos(::Vector const& v) { return {float(v.x), float(v.y), float(v.z)}; }

void LightObjectGeometry::reallocate(int pointCount, int polylineCount) {
  points.resize(pointCount);
  polylines.resize(polylineCount);
}

// Emitters point along -z.
void LightObjectGeometry::fillRectangleGeometry(IGeometryGroup& group, float width, float height) {
  float const a = width * 0.5f, b = height * 0.5f;
  addMesh(group, {{a, b, 0}, {-a, b, 0}, {-a, -b, 0}, {a, -b, 0}}, {{0, 0, -1}},
          {{{0, 2, 1}, {0, 0, 0}}, {{2, 0, 3}, {0, 0, 0}}});
}

void LightObjectGeometry::fillCircleGeometry(IGeometryGroup& group, float radius, int segments) {
  Circle const circle(segments);
  int const n = circle.segments;
  Stack<::Vector> rim;
  Stack<Triangle> triangles;
  // The extra point n lies on point 0 and is the common corner of the triangles, so no centre is
  // needed: with n = 4, triangles 1, 4, 2 and 2, 4, 3 fill the square.
  for (int i = 0; i <= n; ++i) rim.push_back(circle.point(i, radius, 0));
  for (int i = 0; i < n; ++i) triangles.push_back(Triangle{{i, n, (i + 1) % n}, {0, 0, 0}});
  addMesh(group, rim, {{0, 0, -1}}, triangles);
}

void LightObjectGeometry::fillCubeGeometry(IGeometryGroup& group, float width, float height, float depth) {
  float const a = width * 0.5f, b = height * 0.5f, c = depth * 0.5f;
  // The row number is also the index of the face's normal below, so both lists must keep the same
  // order. Corners 0 to 3 lie at +z, 4 to 7 at -z.
  constexpr int FACES[6][2][3] = {{{0, 1, 2}, {2, 3, 0}}, {{4, 5, 6}, {6, 7, 4}}, {{7, 0, 3}, {3, 4, 7}},
                                  {{2, 1, 6}, {6, 5, 2}}, {{1, 0, 7}, {7, 6, 1}}, {{5, 4, 3}, {3, 2, 5}}};
  Stack<Triangle> triangles;
  for (int face = 0; face < 6; ++face)
    for (int const(&corner)[3] : FACES[face])
      triangles.push_back(Triangle{{corner[0], corner[1], corner[2]}, {face, face, face}});
  addMesh(group, {{a, b, c}, {-a, b, c}, {-a, -b, c}, {a, -b, c}, {a, -b, -c}, {-a, -b, -c}, {-a, b, -c}, {a, b, -c}},
          {{0, 0, 1}, {0, 0, -1}, {1, 0, 0}, {-1, 0, 0}, {0, 1, 0}, {0, -1, 0}}, triangles);
}

bool LightObjectGeometry::isUniform(Matrix const& m) {
  auto const getRow = [](double x, double y, double z) { return getLength(Dir(float(x), float(y), float(z))); };
  float const lengths[] = {getRow(m.xAxis.x, m.yAxis.x, m.zAxis.x), getRow(m.xAxis.y, m.yAxis.y, m.zAxis.y),
                           getRow(m.xAxis.z, m.yAxis.z, m.zAxis.z)};
  constexpr float TOLERANCE = 1e-4f;
  return std::abs(lengths[0] - lengths[1]) <= TOLERANCE && std::abs(lengths[0] - lengths[2]) <= TOLERANCE;
}

// The side only, no caps.
void LightObjectGeometry::fillCylinderGeometry(IGeometryGroup& group, float radius, float length, int segments) {
  Circle const circle(segments);
  int const n = circle.segments;
  Stack<::Vector> points;
  Stack<Dir> normals;
  Stack<Triangle> triangles;
  // Point i lies at the +z end and point n + i opposite it, while one normal serves both.
  for (float const z : {length / 2, -length / 2})
    for (int i = 0; i < n; ++i) points.push_back(circle.point(i, radius, z));
  for (int i = 0; i < n; ++i) normals.push_back({std::cos(circle.angle(i)), std::sin(circle.angle(i)), 0});
  for (int i = 0; i < n; ++i) {
    int const next = (i + 1) % n;
    triangles.push_back(Triangle{{n + next, next, i}, {next, next, i}});
    triangles.push_back(Triangle{{i, n + i, n + next}, {i, i, next}});
  }
  addMesh(group, points, normals, triangles);
}

void LightObjectGeometry::fillSphereGeometry(IGeometryGroup& group, float radius, float startAngle, int segments) {
  Circle const circle(segments);
  SphereRows const rows(startAngle, circle.segments);
  // first has two uses: it is the first row, and the number of points before the rows, since a
  // whole sphere puts a pole at index 0.
  int const n = circle.segments, first = rows.first(), last = rows.count() - 1;
  if (last < 0) return;  // a sector that is closed, or no room for a row between the poles

  Stack<Dir> normals;
  if (rows.isWhole) normals.push_back({0, 0, 1});
  for (int row = first; row < rows.end; ++row)
    for (int column = 0; column <= n; ++column) {
      ::Vector const p = pointOnSphere(circle, column, 1, rows.latitude(row));
      // z is turned round here, so the rows climb towards -z and a sector opens the way the
      // emitters point.
      normals.push_back({float(p.x), float(p.y), float(-p.z)});
    }
  normals.push_back({0, 0, -1});
  Stack<::Vector> points;
  for (Dir const& normal : normals) points.push_back(::Vector(normal.x, normal.y, normal.z) * radius);

  Stack<Triangle> triangles;
  auto const add = [&](int a, int b, int c) { triangles.push_back(Triangle{{a, b, c}, {a, b, c}}); };
  // Rows hold n + 1 points. For a whole sphere with n = 4, row 1 and column 2 give 1 + 5 + 2 = 8.
  auto const at = [&](int row, int column) { return first + row * (n + 1) + column; };
  int const pole = points.size() - 1;
  for (int column = 0; column < n; ++column) {
    if (rows.isWhole) add(column + 2, 0, column + 1);
    for (int row = 0; row < last; ++row) {
      add(at(row, column), at(row + 1, column + 1), at(row, column + 1));
      add(at(row + 1, column + 1), at(row, column), at(row + 1, column));
    }
    add(at(last, column), pole, at(last, column + 1));
  }
  addMesh(group, points, normals, triangles);
}

// Outlines point along +z, like the object.
void LightObjectGeometry::generateBlock(float width, float height, float depth) {
  // Four corners and the first again close an outline: a box takes 30 points in six polylines, a
  // flat block 5 in one.
  int const faces = depth == 0 ? 1 : 6;
  reallocate(5 * faces, faces);
  for (int face = 0; face < faces; ++face) {
    generateRectanglePoints(points, width * 0.5f, height * 0.5f, depth * 0.5f, face, 5 * face);
    points[5 * face + 4] = points[5 * face];
    polylines[face].pointCount = 5;
  }
}

void LightObjectGeometry::generateCylinder(float radius, int segments, float length) {
  Circle const circle(segments);
  int const n = circle.segments;
  bool const hasSide = length != 0;
  // Two rings of n + 1 points and a zigzag of 2n: 18 points for n = 4. Without a length one ring
  // of n + 1 is left.
  reallocate((hasSide ? 4 * n : n - 1) + 2, hasSide ? 3 : 1);
  int next = 0;
  for (float const z : {length / 2, -length / 2}) {
    for (int i = 0; i <= n; ++i) points[next++] = circle.point(i, radius, z);
    if (!hasSide) break;
  }
  polylines[0].pointCount = n + 1;
  if (!hasSide) return;
  polylines[1].pointCount = n + 1;
  polylines[2].pointCount = 2 * n;
  for (int i = 0; i < n; ++i) {
    ::Vector const top = points[i], bottom = points[n + 1 + i];
    // The swap on odd columns makes one line of all the sides: bottom 0, top 0, top 1, bottom 1,
    // bottom 2.
    points[next++] = i % 2 ? top : bottom;
    points[next++] = i % 2 ? bottom : top;
  }
}

void LightObjectGeometry::generateSphere(float radius, int segments, float startAngle) {
  Circle const circle(segments);
  SphereRows const rows(startAngle, circle.segments);
  int const n = circle.segments, rings = std::max(rows.count(), 0), meridian = rings + 1 + rows.isWhole;
  // A whole sphere with 4 segments has 3 rings of 5 points and 4 meridians of 5, so 35 points in 7
  // polylines.
  reallocate(rings * (n + 1) + meridian * n, rings + n);
  int next = 0;
  for (int ring = 0; ring < rings; ++ring) {
    for (int column = 0; column <= n; ++column)
      points[next++] = pointOnSphere(circle, column, radius, rows.latitude(rows.first() + ring));
    polylines[ring].pointCount = n + 1;
  }
  for (int column = 0; column < n; ++column) {
    if (rows.isWhole) points[next++] = {0, 0, -radius};
    // Meridians copy the ring points, so the rings must be written first.
    for (int ring = 0; ring < rings; ++ring) points[next++] = points[ring * (n + 1) + column];
    points[next++] = {0, 0, radius};
    polylines[rings + column].pointCount = meridian;
  }
}

}
