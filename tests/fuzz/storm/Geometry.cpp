/*
 * Fills objects and tags with small random contents, among them empty, degenerate and, in wild
 * documents, damaged ones. The two entry points find the kind by dynamic_cast and leave other
 * kinds alone. An object should be filled before its tags, because fillTag takes the number of
 * entries from the polygons that its owner has by then.
 */
#include "Geometry.h"

#include "cinema/BaseSelect.h"
#include "cinema/PolygonObject.h"
#include "cinema/SplineObject.h"

namespace {

// Four of the seven entries are ordinary; the others make points coincide, nearly coincide or lie
// extremely far apart.
constexpr Float SIZES[] = {100, 100, 100, 100, 0, 1e-9, 1e12};

// One size holds for all points of an object. Only some wild objects are damaged, and then about a
// tenth of their points.
void fillPoints(Dice& dice, Vector* points, Int32 count) {
  Float const size = dice.pick(SIZES);
  bool const isDamaged = dice.isWild() && dice.chance(0.3);
  for (Int32 i = 0; i < count; ++i) points[i] = isDamaged && dice.chance(0.1) ? dice.vector() : dice.within(size);
}

void fillMesh(Dice& dice, PolygonObject& mesh) {
  // Without points there can be no polygons, since each corner is an index below the number of
  // points.
  Int32 const points = dice.chance(0.1) ? 0 : 1 + dice.roll(60), polygons = points ? dice.roll(80) : 0;
  if (!mesh.Resize(points, polygons)) return;
  fillPoints(dice, mesh.EditPoints(), points);

  // Triangles, quadrangles, and some that meet themselves.
  PolygonCorners* const corners = mesh.EditPolygons();
  // Equal third and fourth corners mean a triangle, such as 5, 7, 9, 9. The indices are drawn
  // independently, so corners may also coincide by chance.
  for (Int32 i = 0; i < polygons; ++i) {
    Int32 const a = dice.roll(points), b = dice.roll(points), c = dice.roll(points);
    corners[i] = {a, b, c, dice.chance(0.5) ? c : dice.roll(points)};
    if (dice.chance(0.1)) corners[i] = {a, a, a, a};
    if (dice.chance(0.1)) corners[i] = {a, b, a, b};
  }
  // A polygon has four edges, and the range may end beyond them: two polygons have the edges 0 to
  // 7, yet the end can be as high as 17.
  for (BaseSelect* edges : {mesh.GetPhongBreak(), mesh.GetEdgeH()})
    if (dice.chance(0.3)) edges->SelectRange(0, dice.roll(4 * polygons + 10));
}

void fillSpline(Dice& dice, SplineObject& spline) {
  Int32 const points = dice.roll(40);
  if (!spline.Resize(points)) return;
  fillPoints(dice, spline.EditPoints(), points);
  // Each segment takes at least one of the points left, so the loop ends and the counts add up to
  // exactly all points: 10 may become 6, 3 and 1.
  std::vector<SplineSegment> segments;
  for (Int32 left = points; left > 0; left -= segments.back().count)
    segments.push_back({1 + dice.roll(left), dice.chance(0.5)});
  spline.SetSegments(segments.data(), Int32(segments.size()));
}

void fillInstances(Dice& dice, InstanceObject& instances) {
  std::vector<Matrix> places(std::size_t(dice.roll(6)));
  for (Matrix& place : places) {
    place = Matrix(dice.within(200), {1, 0, 0}, {0, 1, 0}, {0, 0, 1});
    // Random axes may be skewed, mirrored or of no length, unlike the plain shifts above.
    if (dice.isWild() && dice.chance(0.2)) place = Matrix(dice.vector(), dice.vector(), dice.vector(), dice.vector());
  }
  instances.SetInstances(places, {});
}

CornerVectors dealCorners(Dice& dice) {
  if (dice.isWild() && dice.chance(0.05)) return {dice.vector(), dice.vector(), dice.vector(), dice.vector()};
  return {dice.within(1), dice.within(1), dice.within(1), dice.within(1)};
}

}

void fillGeometry(Dice& dice, BaseObject& object) {
  if (auto* mesh = dynamic_cast<PolygonObject*>(&object)) fillMesh(dice, *mesh);
  if (auto* spline = dynamic_cast<SplineObject*>(&object)) fillSpline(dice, *spline);
  if (auto* instances = dynamic_cast<InstanceObject*>(&object)) fillInstances(dice, *instances);
}

void fillTag(Dice& dice, BaseTag& tag, BaseObject const& owner) {
  // As many entries as the object has polygons, mostly.
  auto const* const mesh = dynamic_cast<PolygonObject const*>(&owner);
  // For a mesh of 12 polygons the count is mostly 12, otherwise anything from 0 to 16, so tags too
  // short and too long occur as well.
  Int32 const polygons = mesh ? mesh->GetPolygonCount() : dice.roll(20),
              count = dice.chance(0.7) ? polygons : dice.roll(polygons + 5);
  auto fillCorners = [&](auto& corners) {
    if (!corners.Resize(count)) return;
    for (Int32 i = 0; i < count; ++i) corners.EditData()[i] = dealCorners(dice);
  };
  if (auto* uvw = dynamic_cast<UVWTag*>(&tag)) fillCorners(*uvw);
  if (auto* normals = dynamic_cast<NormalTag*>(&tag)) fillCorners(*normals);
  if (auto* weights = dynamic_cast<VertexMapTag*>(&tag); weights && weights->Resize(count))
    for (Int32 i = 0; i < count; ++i) weights->EditData()[i] = Float32(dice.number());
  // The start is at most 9 and the end at least 10, so the range is never reversed; it takes no
  // heed of the owner's size.
  if (auto* selection = dynamic_cast<SelectionTag*>(&tag))
    selection->GetBaseSelect()->SelectRange(dice.roll(10), 10 + dice.roll(50));
}
