/*
 * Finds which triangle is nearest at each sample of a picture, using several threads. Draw
 * projects the surfaces in parallel, drops those outside the area, then hands out bands of rows,
 * and a painter draws the projected surfaces into each band. Polygons whose points are all usable
 * go straight to Fill; the others are projected again in Float and cut at NearestDepth first.
 * FillRow compares nearness and writes depth and face number together. Resize must come before
 * Draw, as it makes the buffers.
 */
#include "cinema/src/views/ViewSamples.h"

#include <algorithm>
#include <limits>

#include "cinema/HostInfo.h"
#include "cinema/src/render/ParallelFor.h"

namespace {
// Far below zero, since nearness is minus the depth in parallel views: a start at 0 would hide
// whatever has a positive depth.
constexpr Float32 Furthest = std::numeric_limits<Float32>::lowest();

// x is no number where a point is behind the camera or far beside the view: its polygons are cut.
struct ScreenPoint {
  Float32 x, y, nearness;
};
struct ExactPoint {
  Float x, y, nearness;
};

Int32 RoundUp(Float value) {  // of numbers that fit
  Int32 const whole = Int32(value);
  return whole + (value > whole);
}

// A surface with its points on the screen.
struct Projected {
  ViewSurface const* surface = nullptr;
  std::vector<ScreenPoint> points;
  std::vector<PixelArea> runs;  // what each run may touch
};

// Run 0 bounds the whole shape, so one box can reject it; the result then has no surface and Draw
// erases it. The other boxes let painters skip runs outside their band.
Projected Project(ViewSurface const& surface, BaseView::Projection const& view, PixelArea const& area) {
  constexpr Float FarBeside = 8192;
  ViewShape const& shape = *surface.shape;
  BaseView::Projection fromObject = view;
  fromObject.toCamera = view.toCamera * surface.place;
  Projected result;
  if (shape.runs.empty() || GetPixels(GetScreenBox(shape.runs.front(), fromObject), area).IsEmpty()) return result;
  result.surface = &surface;
  result.runs.reserve(shape.runs.size());
  for (PolygonRun const& run : shape.runs) result.runs.push_back(GetPixels(GetScreenBox(run, fromObject), area));

  result.points.resize(std::size_t(shape.pointCount));
  for (Int32 i = 0; i < shape.pointCount; ++i) {
    Vector const p = fromObject.toCamera * shape.points[i];
    // In perspective 1 / z, unlike z itself, changes evenly across the screen, so Fill can step it
    // by a constant for each column.
    Float const nearness = view.parallel ? -p.z : 1 / p.z, scale = view.pixelsPerUnit * (view.parallel ? 1 : nearness);
    Float const x = view.centreX + p.x * scale, y = view.centreY - p.y * scale;
    // Below 8192 the steps of a Float32 are at most 1/2048 pixel. Polygons that reach farther go
    // through DrawCut, which keeps Float.
    Bool const isUsable = (view.parallel || p.z >= NearestDepth) && std::abs(x) < FarBeside && std::abs(y) < FarBeside;
    result.points[i] = {isUsable ? Float32(x) : std::numeric_limits<Float32>::quiet_NaN(), Float32(y),
                        Float32(nearness)};
  }
  return result;
}

// Draws into an area that no other thread touches.
class FacePainter {
 public:
  FacePainter(ViewSamples& samples, BaseView::Projection const& view, PixelArea const& area)
      : mSamples(samples), mView(view), mArea(area) {}

  void Draw(Projected const& projected) {
    ViewShape const& shape = *projected.surface->shape;
    ScreenPoint const* const points = projected.points.data();
    for (std::size_t i = 1; i < shape.runs.size(); ++i) {
      if (projected.runs[i].CutTo(mArea).IsEmpty()) continue;
      for (Int32 polygon = shape.runs[i].first; polygon < shape.runs[i].end; ++polygon) {
        auto const& [a, b, c, d] = shape.polygons[polygon];
        // Two numbers for each polygon, one for each triangle: with firstFace 12, polygon 3 gets
        // 18 and 19.
        UInt32 const face = projected.surface->firstFace + 2 * UInt32(polygon);
        // One unusable point is enough, as NaN passes through the sum and is the one value that
        // differs from itself.
        Float32 const sum = points[a].x + points[b].x + points[c].x + points[d].x;
        if (sum != sum) {
          DrawCut(*projected.surface, {a, b, c}, face);
          if (c != d) DrawCut(*projected.surface, {a, c, d}, face + 1);
          continue;
        }
        Fill(points[a], points[b], points[c], face);
        if (c != d) Fill(points[a], points[c], points[d], face + 1);
      }
    }
  }

 private:
  // The part of a triangle in front of the camera has up to four corners.
  void DrawCut(ViewSurface const& surface, std::array<Int32, 3> const& corners, UInt32 face) {
    Vector points[3];
    for (Int32 i = 0; i < 3; ++i) points[i] = mView.toCamera * (surface.place * surface.shape->points[corners[i]]);
    ExactPoint cut[4];
    Int32 count = 0;
    auto const add = [&](Vector const& p) {
      Float const scale = mView.pixelsPerUnit * (mView.parallel ? 1 : 1 / p.z);
      cut[count++] = {mView.centreX + p.x * scale, mView.centreY - p.y * scale, mView.parallel ? -p.z : 1 / p.z};
    };
    // Goes round the edges, keeps corners in front and adds a point where an edge crosses
    // NearestDepth. One corner in front gives three points, two give four, and none gives none, so
    // nothing is filled.
    for (Int32 i = 0; i < 3; ++i) {
      Vector const &from = points[i], &to = points[(i + 1) % 3];
      Bool const starts = mView.parallel || from.z >= NearestDepth, ends = mView.parallel || to.z >= NearestDepth;
      if (starts) add(from);
      if (starts != ends) {
        Vector edge = from + (to - from) * ((NearestDepth - from.z) / (to.z - from.z));
        // Set outright, as rounding could leave it slightly off the plane, and add divides by it.
        edge.z = NearestDepth;
        add(edge);
      }
    }
    for (Int32 i = 2; i < count; ++i) Fill(cut[0], cut[i - 1], cut[i], face);
  }

  // Row by row, from the upper corner to the lower one. Neighbours compute the edge between them alike, so that no
  // sample belongs to both or to none.
  template<class P> void Fill(P const& first, P const& second, P const& third, UInt32 face) {
    P const *a = &first, *b = &second, *c = &third;
    if (b->y < a->y) std::swap(a, b);
    if (c->y < b->y) std::swap(b, c);
    if (b->y < a->y) std::swap(a, b);
    Float const left = std::min({a->x, b->x, c->x}), right = std::max({a->x, b->x, c->x});
    if (!(c->y > mArea.top && a->y < mArea.bottom && right > mArea.left && left < mArea.right)) return;

    struct Rows {
      Int32 first, end;
    } rows[ViewSamples::PerPixel];
    Bool isSeen = false;
    for (Int32 place = 0; place < mSamples.CountPlaces(); ++place) {
      auto const& [x, y] = mSamples.GetPlace(place);
      // A row counts when its sample lies from a->y up to, but not including, c->y. From 10.2 to
      // 12.6 at y 0.125 the bounds are RoundUp(10.075) = 11 and RoundUp(12.475) = 13: rows 11 and
      // 12.
      rows[place] = {RoundUp(std::max<Float>(a->y - y, mArea.top)), RoundUp(std::min<Float>(c->y - y, mArea.bottom))};
      if (RoundUp(std::max<Float>(left - x, mArea.left)) >= RoundUp(std::min<Float>(right - x, mArea.right)))
        rows[place].end = rows[place].first;
      isSeen |= rows[place].first < rows[place].end;
    }
    if (!isSeen) return;

    Float const abX = Float(b->x) - a->x, abY = Float(b->y) - a->y, acX = Float(c->x) - a->x, acY = Float(c->y) - a->y;
    Float const abNear = Float(b->nearness) - a->nearness, acNear = Float(c->nearness) - a->nearness;
    Float const area = abX * acY - acX * abY;
    // Put as what must hold, so that NaN fails along with zero and infinity. Past this line acY is
    // above 0, since otherwise all three corners would share one y and the area would be 0.
    if (!(std::abs(area) > 0 && std::abs(area) < std::numeric_limits<Float>::max())) return;
    // Slopes of the plane through the corners. With ab = (4, 0), ac = (0, 4), area 16, abNear 2
    // and acNear 0, perColumn is 2 * 4 / 16 = 0.5 and perRow is 0.
    Float const perColumn = (abNear * acY - acNear * abY) / area, perRow = (acNear * abX - abNear * acX) / area;
    Float const bcY = Float(c->y) - b->y;
    Float const alongAC = acX / acY, alongAB = abY > 0 ? abX / abY : 0,
                alongBC = bcY > 0 ? (Float(c->x) - b->x) / bcY : 0;
    for (Int32 place = 0; place < mSamples.CountPlaces(); ++place) {
      auto const& [placeX, placeY] = mSamples.GetPlace(place);
      for (Int32 row = rows[place].first; row < rows[place].end; ++row) {
        Float const y = row + placeY;
        Float const one = a->x + (y - a->y) * alongAC,
                    other = y < b->y ? a->x + (y - a->y) * alongAB : b->x + (y - b->y) * alongBC;
        auto const toColumn = [&, left = placeX](Float x) {
          return RoundUp(std::clamp<Float>(x - left, mArea.left, mArea.right));
        };
        // The left end is included, the right one is not: from x 3.2 to 6.9 at place 0.5 the
        // columns are 3 to 6, and a neighbour beginning at 6.9 starts with 7.
        Int32 const start = toColumn(std::min(one, other)), end = toColumn(std::max(one, other));
        Float const nearness = a->nearness + (start + placeX - a->x) * perColumn + (y - a->y) * perRow;
        FillRow(place, row, start, end, Float32(nearness), Float32(perColumn), face);
      }
    }
  }

  // Optimised so that several pixels are compared at once.
  __attribute__((optimize("O3"))) void FillRow(Int32 place, Int32 row, Int32 start, Int32 end, Float32 nearness,
                                               Float32 perColumn, UInt32 face) {
    Float32* const __restrict nearest = mSamples.GetNearness(place, row) + start;
    UInt32* const __restrict faces = mSamples.GetFaces(place, row) + start;
    // No branches: both values are written at each step, changed or not. Nothing + 1 wraps to 0
    // and no number is below that, so at equal depth a sample without a face stays as it is.
    for (Int32 i = 0; i < end - start; ++i) {
      Float32 const here = nearness + perColumn * Float32(i);
      // Of two in one place the first wins, whichever is drawn sooner; none where only the depth is known.
      Bool const isNearer = (here > nearest[i]) | ((here == nearest[i]) & (face + 1 < faces[i] + 1));
      nearest[i] = isNearer ? here : nearest[i];
      faces[i] = isNearer ? face : faces[i];
    }
  }

  ViewSamples& mSamples;
  BaseView::Projection const& mView;
  PixelArea const mArea;
};
}

PixelArea PixelArea::CutTo(PixelArea const& other) const {
  return {std::max(left, other.left), std::max(top, other.top), std::min(right, other.right),
          std::min(bottom, other.bottom)};
}
PixelArea PixelArea::Join(PixelArea const& other) const {
  if (IsEmpty()) return other;
  if (other.IsEmpty()) return *this;
  return {std::min(left, other.left), std::min(top, other.top), std::max(right, other.right),
          std::max(bottom, other.bottom)};
}
// Clamped before the conversion, since endless boxes don't fit an Int32. The added 1 makes the end
// exclusive: right 7.3 gives 8, so column 7 is in. An inverted box comes out empty.
PixelArea GetPixels(ScreenBox const& box, PixelArea const& all) {
  auto const within = [](Float value, Int32 low, Int32 high) { return Int32(std::clamp<Float>(value, low, high)); };
  return {within(box.left, all.left, all.right), within(box.top, all.top, all.bottom),
          within(box.right + 1, all.left, all.right), within(box.bottom + 1, all.top, all.bottom)};
}

// Whole shares are added: 120000 pixels and 45000 polygons make 2 + 2 = 4 threads, unless there
// are fewer processors.
Int32 CountThreads(Int64 pixels, Int64 polygons) {
  constexpr Int64 PixelsForOne = 50000, PolygonsForOne = 20000;
  return Int32(std::clamp<Int64>(pixels / PixelsForOne + polygons / PolygonsForOne, 1, std::max(1, GetCpuCount())));
}

void ViewSamples::Resize(Int32 width, Int32 height, Bool isCoarse) {
  mWidth = width, mHeight = height, mIsCoarse = isCoarse;
  mNearness.assign(std::size_t(CountPlaces()) * width * height, Furthest);
  mFaces.assign(mNearness.size(), Nothing);
}
// As the depths stay, a later Draw writes a face just where it is nearer than before; one at the
// same depth leaves Nothing.
void ViewSamples::ForgetFaces(PixelArea const& area) {
  for (Int32 place = 0; place < CountPlaces(); ++place)
    for (Int32 y = area.top; y < area.bottom; ++y)
      std::fill(GetFaces(place, y) + area.left, GetFaces(place, y) + area.right, Nothing);
}
void ViewSamples::Copy(ViewSamples const& from, PixelArea const& area) {
  if (area.IsEmpty()) return;
  for (Int32 place = 0; place < CountPlaces(); ++place)
    for (Int32 y = area.top; y < area.bottom; ++y) {
      std::copy_n(from.GetNearness(place, y) + area.left, area.right - area.left, GetNearness(place, y) + area.left);
      std::copy_n(from.GetFaces(place, y) + area.left, area.right - area.left, GetFaces(place, y) + area.left);
    }
}

void ViewSamples::Draw(std::span<ViewSurface const* const> surfaces, BaseView::Projection const& view,
                       PixelArea const& area) {
  if (area.IsEmpty() || surfaces.empty()) return;
  Int64 polygons = 0;
  for (ViewSurface const* const surface : surfaces) polygons += surface->shape->polygonCount;
  Int32 const threads = CountThreads(area.GetSize(), polygons);
  std::vector<Projected> projected(surfaces.size());
  ParallelFor(Int64(surfaces.size()), threads, [&](Int64 i) { projected[i] = Project(*surfaces[i], view, area); });
  std::erase_if(projected, [](Projected const& each) { return !each.surface; });

  // Each thread has rows of its own.
  constexpr Int32 BandHeight = 32;
  // Rounded up, so that the remainder gets a band too: 100 rows give 131 / 32 = 4 bands, the last
  // with 4 rows.
  ParallelFor((area.GetHeight() + BandHeight - 1) / BandHeight, threads, [&](Int64 band) {
    Int32 const top = area.top + Int32(band) * BandHeight;
    FacePainter painter(*this, view, {area.left, top, area.right, std::min(top + BandHeight, area.bottom)});
    for (Projected const& each : projected) painter.Draw(each);
  });
}
