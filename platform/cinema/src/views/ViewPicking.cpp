// Which objects stand at a pixel of a view.
#include <algorithm>
#include <optional>
#include <span>
#include <unordered_map>

#include "cinema/AtomArray.h"
#include "cinema/BaseDocument.h"
#include "cinema/src/views/ViewScene.h"

namespace {
using Line = std::pair<Vector, Vector>;

// The nearest depth at which each object was found.
class Finds {
 public:
  void Add(BaseObject* object, std::optional<Float> depth) {
    // Without a depth the object was not hit and gets no entry.
    if (!depth) return;
    auto const [known, isNew] = mDepths.try_emplace(object, *depth);
    // An object can come more than once, as several meshes or records; its nearest hit counts.
    if (!isNew) known->second = std::min(known->second, *depth);
  }
  std::vector<BaseObject*> FrontMostFirst() const {
    std::vector<std::pair<Float, BaseObject*>> sorted;
    for (auto const& [object, depth] : mDepths) sorted.emplace_back(depth, object);
    // Pairs compare by depth first, so ascending order puts the nearest object in front.
    std::ranges::sort(sorted);
    std::vector<BaseObject*> objects;
    for (auto const& [depth, object] : sorted) objects.push_back(object);
    return objects;
  }

 private:
  std::unordered_map<BaseObject*, Float> mDepths;
};

class Picking {
 public:
  // The half moves the test to the middle of the pixel.
  Picking(BaseDraw const& view, Int32 x, Int32 y, Int32 radius)
      : mView(view.GetProjection()), mX(x + 0.5), mY(y + 0.5), mRadius(radius) {}

  // Depth of the first polygon under the pixel.
  std::optional<Float> MeshDepth(ShownMesh const& shown) const {
    Matrix const toObject = ~shown.place;
    // The ray starts at depth 0 and its direction reaches to depth 1, so a factor along it is a
    // depth in the view. The matrix keeps that factor, which makes hits of differently scaled
    // objects comparable.
    Vector const from = toObject * mView.ToWorld(mX, mY, 0), direction = toObject * mView.ToWorld(mX, mY, 1) - from;
    // A shown surface without a mesh is the floor.
    if (!shown.mesh) return FloorDepth(from, direction);
    Vector const* const points = shown.mesh->GetPoints();
    std::optional<Float> nearest;
    BaseView::Projection fromObject = mView;
    fromObject.toCamera = mView.toCamera * shown.place;
    std::span<PolygonRun const> const runs = shown.mesh->GetRuns();
    // The first run encloses all others: if its box misses the pixel, no polygon needs a test. The
    // loop below therefore starts with the second.
    if (runs.empty() || !MayReach(runs.front(), fromObject)) return nearest;
    for (PolygonRun const& run : runs.subspan(1)) {
      if (!MayReach(run, fromObject)) continue;
      for (PolygonCorners const& polygon :
           std::span(shown.mesh->GetPolygons() + run.first, shown.mesh->GetPolygons() + run.end)) {
        Vector const &a = points[polygon.a], &b = points[polygon.b], &c = points[polygon.c], &d = points[polygon.d];
        Take(nearest, TriangleDepth(from, direction, a, b, c));
        // If c and d are the same point, this second half has no volume and gives no hit.
        Take(nearest, TriangleDepth(from, direction, a, c, d));
      }
    }
    return nearest;
  }

  std::optional<Float> WireDepth(ShownMesh const& shown) const {
    std::optional<Float> nearest;
    // Wires are hit near their edges only; the space between them lets the pick through.
    for (auto const& [a, b] : GetEdges(shown)) Take(nearest, LineDepth(a, b));
    return nearest;
  }

  // Lines are thin: close to them is enough.
  std::optional<Float> RecordDepth(DrawRecord const& record) const {
    std::optional<Float> nearest;
    // The points of a texture are places on the screen, not in the world, so it has no depth to
    // compare.
    if (record.kind == DrawKind::Texture) return nearest;
    for (std::size_t i = 0; i < record.points.size(); ++i) {
      // Grips, points and the first point of a line are tested as a line from the point to itself,
      // which LineDepth treats as a single place.
      Bool const isLine = record.kind == DrawKind::Line && i > 0;
      Take(nearest, LineDepth(record.points[isLine ? i - 1 : i], record.points[i]));
    }
    return nearest;
  }

 private:
  // False: all of the run is drawn beside the pixel.
  Bool MayReach(PolygonRun const& run, BaseView::Projection const& fromObject) const {
    // The box may be larger than what the run covers, so true only means that the polygons have to
    // be tested.
    ScreenBox const box = GetScreenBox(run, fromObject);
    return box.left <= mX && box.right >= mX && box.top <= mY && box.bottom >= mY;
  }

  static void Take(std::optional<Float>& nearest, std::optional<Float> depth) {
    if (depth && (!nearest || *depth < *nearest)) nearest = depth;
  }

  // The ray's own unit is the depth, in every space.
  std::optional<Float> FloorDepth(Vector const& from, Vector const& direction) const {
    Float const depth = -from.y / direction.y;
    Vector const place = from + direction * depth;
    // A ray parallel to the floor divides by zero and gives infinity or NaN. The negated
    // comparison turns down both, which a plain greater-than would not do for NaN.
    if (!(std::max(std::abs(place.x), std::abs(place.z)) <= FloorReach) || mView.IsBehind(depth)) return std::nullopt;
    return depth;
  }
  std::optional<Float> TriangleDepth(Vector const& from, Vector const& direction, Vector const& a, Vector const& b,
                                     Vector const& c) const {
    // Solves for the place in the triangle and the depth at once, with u and v as the shares of b
    // and c. The sign of the volume is divided out, so both sides of a polygon can be hit.
    Vector const ab = b - a, ac = c - a, p = Cross(direction, ac);
    Float const volume = Dot(ab, p);
    // Zero means that the triangle has no area or that the ray runs parallel to it.
    if (volume == 0) return std::nullopt;
    Vector const toFrom = from - a, q = Cross(toFrom, ab);
    Float const u = Dot(toFrom, p) / volume, v = Dot(direction, q) / volume, depth = Dot(ac, q) / volume;
    if (u < 0 || v < 0 || u + v > 1 || mView.IsBehind(depth)) return std::nullopt;
    return depth;
  }

  std::optional<Float> LineDepth(Vector const& a, Vector const& b) const {
    Line line;
    if (!ProjectLine(mView, a, b, line)) return std::nullopt;
    Vector const &from = line.first, way = line.second - from;
    Float const length = way.x * way.x + way.y * way.y;
    // The place on the line closest to the mouse, from 0 at its start to 1 at its end; a line of
    // no length uses its start. From (0, 0) to (10, 0) with the mouse at (4, 3) this is 0.4, at a
    // distance of 3 pixels.
    Float const along =
        length > 0 ? std::clamp(((mX - from.x) * way.x + (mY - from.y) * way.y) / length, 0.0, 1.0) : 0.0;
    Vector const closest = from + way * along;
    if (std::hypot(closest.x - mX, closest.y - mY) > mRadius) return std::nullopt;
    return closest.z;
  }

  BaseView::Projection const mView;
  Float const mX, mY, mRadius;
};
}

Bool ViewportSelect::PickObject(BaseDraw* bd, BaseDocument* doc, Int32 x, Int32 y, Int32 radius, Int32,
                                AtomArray& hits) {
  // Emptied before the checks, so that a failed call leaves no hits of an earlier one.
  hits.Flush();
  if (!bd || !doc || !bd->IsOpenView(doc)) return false;
  Picking const picking(*bd, x, y, radius);
  Finds finds;
  RayWalk const walk(doc, ShownIn::Views);
  // Meshes and records add to the same finds, so an object that has both still appears once.
  for (ShownMesh const& shown : GetShownMeshes(walk))
    finds.Add(shown.object, shown.isWire ? picking.WireDepth(shown) : picking.MeshDepth(shown));

  // Lights and the like consist of what they drew. The records may name objects that are gone.
  std::unordered_map<BaseList2D const*, BaseObject*> drawn;
  // Maps the address a record names to an object that exists now. Owners are only looked up here,
  // never followed, so a stale one is simply not found.
  VisitDrawnObjects(*doc, [&](BaseObject& object) { drawn.emplace(&object, &object); });
  for (DrawRecord const& record : bd->GetRecords())
    if (auto const owner = drawn.find(record.owner); owner != drawn.end())
      finds.Add(owner->second, picking.RecordDepth(record));

  for (BaseObject* const object : finds.FrontMostFirst()) hits.Append(object);
  return hits.GetCount() > 0;
}
