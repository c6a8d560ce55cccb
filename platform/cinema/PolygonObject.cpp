/*
 * Holds a polygon mesh as two shared arrays, points and corner indices, with two edge selections
 * beside them, and derives boxes for runs of polygons and smooth normals for corners. Edits mark
 * the object dirty, and the cached runs are rebuilt once that counter has moved. Normals are not
 * cached: each request computes the faces, sorts the corners by point, and then sums within fans.
 * Writing and reading go through the four parts in the same order, which has to stay the same on
 * both sides.
 */
#include "cinema/PolygonObject.h"

#include <limits>
#include <numbers>
#include <span>

#include "cinema/BaseSelect.h"
#include "cinema/BaseTag.h"
#include "cinema/HostInfo.h"
#include "cinema/NodeTypes.h"
#include "cinema/src/SelectionStream.h"
#include "cinema/src/render/ParallelFor.h"

PolygonObject::PolygonObject() : mHiddenEdges(BaseSelect::Alloc()), mPhongBreaks(BaseSelect::Alloc()) {}

PolygonObject::~PolygonObject() {
  BaseSelect::Free(mHiddenEdges);
  BaseSelect::Free(mPhongBreaks);
}

PolygonObject* PolygonObject::Alloc(Int32 points, Int32 polygons) {
  auto* object = static_cast<PolygonObject*>(BaseObject::Alloc(Opolygon));
  if (object && !object->Resize(points, polygons)) BaseList2D::Free(object);
  return object;
}

Bool PolygonObject::Resize(Int32 points, Int32 polygons) {
  // The points are resized in a copy first. If the polygons then cannot be resized, mPoints keeps
  // its old length and the object is not marked dirty.
  SharedArray<Vector> newPoints = mPoints;
  if (!newPoints.Resize(points) || !mPolygons.Resize(polygons)) return false;
  mPoints = std::move(newPoints);
  SetDirty(Dirty::Data);
  return true;
}

Int32 PolygonObject::GetPointCount() const { return mPoints.GetCount(); }
Vector const* PolygonObject::GetPoints() const { return mPoints.Read(); }
Vector* PolygonObject::EditPoints() {
  // The counter moves when the pointer is handed out, not when the caller writes through it. Runs
  // built in between do not notice later writes, so fetch the pointer anew for each round of
  // edits.
  SetDirty(Dirty::Data);
  return mPoints.Edit();
}
Int32 PolygonObject::GetPolygonCount() const { return mPolygons.GetCount(); }
PolygonCorners const* PolygonObject::GetPolygons() const { return mPolygons.Read(); }
PolygonCorners* PolygonObject::EditPolygons() {
  SetDirty(Dirty::Data);
  return mPolygons.Edit();
}

std::vector<PolygonRun> const& PolygonObject::GetRuns() const {
  UInt32 const state = GetDirty(Dirty::Data);
  // An empty list never counts as cached, so an object without polygons or with a bad corner is
  // examined again on each call.
  if (state == mRunsState && !mRuns.empty()) return mRuns;
  mRunsState = state;
  // Cleared before the check below, so that a bad corner yields an empty list and not old boxes.
  // The cast to UInt32 catches both ends with one comparison: with 8 points, corner -1 becomes
  // 4294967295 and fails just as 8 does.
  mRuns.clear();
  // Generators of plug-ins may be wrong: nobody follows such corners.
  for (PolygonCorners const& polygon : std::span(GetPolygons(), std::size_t(GetPolygonCount())))
    for (Int32 const corner : {polygon.a, polygon.b, polygon.c, polygon.d})
      if (UInt32(corner) >= UInt32(GetPointCount())) return mRuns;
  auto const add = [&](Int32 first, Int32 end) {
    constexpr Float infinite = std::numeric_limits<Float>::infinity();
    // The box starts inside out, low at plus and high at minus infinity, so the first point sets
    // all six bounds.
    PolygonRun run{first, end, Vector(infinite, infinite, infinite), -Vector(infinite, infinite, infinite)};
    for (PolygonCorners const& polygon : std::span(GetPolygons() + first, GetPolygons() + end))
      for (Int32 const corner : {polygon.a, polygon.b, polygon.c, polygon.d}) {
        Vector const& point = GetPoints()[corner];
        run.low = {std::min(run.low.x, point.x), std::min(run.low.y, point.y), std::min(run.low.z, point.z)};
        run.high = {std::max(run.high.x, point.x), std::max(run.high.y, point.y), std::max(run.high.z, point.z)};
      }
    mRuns.push_back(run);
  };
  constexpr Int32 length = 32;
  Int32 const count = GetPolygonCount();
  // Entry 0 covers the whole mesh and the short runs follow it. For 70 polygons the list is 0-70,
  // 0-32, 32-64, 64-70, with each end exclusive.
  if (count > 0) add(0, count);
  for (Int32 first = 0; first < count; first += length) add(first, std::min(first + length, count));
  return mRuns;
}

BaseSelect* PolygonObject::GetEdgeH() const { return mHiddenEdges; }
BaseSelect* PolygonObject::GetPhongBreak() const { return mPhongBreaks; }

std::shared_ptr<void const> PolygonObject::ShareData() const {
  // The pair holds both arrays, and the shared_ptr remembers how to destroy it although callers
  // see only void.
  return std::make_shared<std::pair<SharedArray<Vector>, SharedArray<PolygonCorners>>>(mPoints, mPolygons);
}

Int32 PolygonObject::GetGeometry(Int32 tagType, void const*& first) const {
  if (tagType == NodeType::PointData) return first = GetPoints(), GetPointCount();
  if (tagType == NodeType::PolygonData) return first = GetPolygons(), GetPolygonCount();
  // Tells an unknown type apart from an empty array, which gives 0; `first` is left untouched.
  return -1;
}

// Smooth normals: around each point the faces fall into fans, cut where an edge breaks the shading. A corner sums the
// faces of its own fan, without those too far turned from its own face.
namespace {
// A corner is numbered 4 * polygon + k. That number is its place in the output and also the index
// of the edge that starts there in the break selection. The mesh is borrowed, so it must not
// change during Compute.
class PhongNormals {
 public:
  PhongNormals(Vector const* points, PolygonCorners const* polygons, Int32 pointCount, Int32 polygonCount,
               BaseSelect const& breaks, Float limit)
      : mPoints(points),
        mPolygons(polygons),
        mPointCount(pointCount),
        mPolygonCount(polygonCount),
        mBreaks(breaks),
        mMinimumCosine(std::cos(limit)) {}

  void Compute(maxon::Vec3<Float32>* out) {
    constexpr Int32 worthThreads = 100000;
    Int32 const threads = mPolygonCount < worthThreads ? 1 : std::max(1, GetCpuCount());
    mFaces.resize(mPolygonCount);
    ParallelFor(mPolygonCount, threads, [&](Int64 polygon) { mFaces[polygon] = FaceNormal(Int32(polygon)); });
    ListCornersByPoint();
    // Each corner is listed under one point, so a task writes only the entries of mFans and `out`
    // that belong to its own point, and threads need no lock.
    ParallelFor(mPointCount, threads, [&](Int64 point) {
      if (!mFans.empty()) FormFans(Int32(point));
      for (Int32 i = mFirst[point]; i < mFirst[point + 1]; ++i) out[mCorners[i]] = Sum(Int32(point), i);
    });
    // A triangle lists just three corners, so its fourth slot is still unset; it stands for the
    // same point as c and takes the same normal.
    ParallelFor(mPolygonCount, threads, [&](Int64 polygon) {
      if (IsTriangle(Int32(polygon))) out[4 * polygon + 3] = out[4 * polygon + 2];
    });
  }

 private:
  Int32 Point(Int32 corner) const {
    PolygonCorners const& p = mPolygons[corner / 4];
    Int32 const all[] = {p.a, p.b, p.c, p.d};
    return all[corner % 4];
  }
  Bool IsTriangle(Int32 polygon) const { return mPolygons[polygon].c == mPolygons[polygon].d; }
  Int32 CountSides(Int32 polygon) const { return IsTriangle(polygon) ? 3 : 4; }
  Bool IsValid(Int32 polygon) const {
    for (Int32 k = 0; k < 4; ++k)
      if (UInt32(Point(4 * polygon + k)) >= UInt32(mPointCount)) return false;
    return true;
  }

  Vector FaceNormal(Int32 polygon) const {
    // A polygon with a corner outside the points gets a zero face and is never listed, so its four
    // output normals stay as they were allocated: zero.
    if (!IsValid(polygon)) return {};
    PolygonCorners const& p = mPolygons[polygon];
    // The diagonals of a quad involve all four points, which gives a mean direction even when the
    // quad is not flat. For a flat unit square both formulas point the same way.
    Vector const normal = IsTriangle(polygon) ? Cross(mPoints[p.b] - mPoints[p.a], mPoints[p.c] - mPoints[p.a])
                                              : Cross(mPoints[p.c] - mPoints[p.a], mPoints[p.d] - mPoints[p.b]);
    return normal.GetNormalized();
  }

  void ListCornersByPoint() {
    // Counting sort: counts go one place to the right, so the running sum makes mFirst[p] the
    // start and mFirst[p + 1] the end of point p. Counts of 2, 0 and 3 become 0, 2, 2, 5.
    mFirst.assign(std::size_t(mPointCount) + 1, 0);
    ForEachCorner([&](Int32 corner) { ++mFirst[Point(corner) + 1]; });
    for (Int32 i = 0; i < mPointCount; ++i) mFirst[i + 1] += mFirst[i];
    mCorners.resize(mFirst[mPointCount]);
    // A copy of the starts moves on as corners are placed, so mFirst itself stays intact for the
    // later steps.
    std::vector<Int32> next(mFirst.begin(), mFirst.end() - 1);
    ForEachCorner([&](Int32 corner) { mCorners[next[Point(corner)]++] = corner; });
    // Without any break mFans stays empty, and all faces at a point count as one fan, even those
    // that touch only in that point.
    if (mBreaks.GetCount() > 0) mFans.resize(mCorners.size());
  }
  template<class F> void ForEachCorner(F const& f) {
    for (Int32 polygon = 0; polygon < mPolygonCount; ++polygon)
      if (IsValid(polygon))
        for (Int32 k = 0; k < CountSides(polygon); ++k) f(4 * polygon + k);
  }

  // Two faces at a point belong together when they share an edge that starts there and neither side breaks it.
  void FormFans(Int32 point) {
    Int32 const first = mFirst[point], end = mFirst[point + 1];
    // Each corner starts as a fan of its own, and a shared edge relabels the whole fan of j, so
    // that links chain. If corner 2 joins both 0 and 1, the labels go from 0,1,2 to 0,1,0 and then
    // to 1,1,1.
    for (Int32 i = first; i < end; ++i) mFans[i] = i;
    for (Int32 i = first; i < end; ++i)
      for (Int32 j = i + 1; j < end; ++j)
        if (ShareSmoothEdge(mCorners[i], mCorners[j])) {
          Int32 const from = mFans[j], to = mFans[i];
          for (Int32 k = first; k < end; ++k)
            if (mFans[k] == from) mFans[k] = to;
        }
  }
  Bool ShareSmoothEdge(Int32 a, Int32 b) const {
    struct Edge {
      Int32 other, index;
    };
    auto const edges = [&](Int32 corner) {
      // The two edges that meet in this corner: the one leaving it and the one arriving. Adding
      // `sides` keeps the remainder from going negative. Corner 20, the first of triangle 5, has
      // edges 20 and 22.
      Int32 const polygon = corner / 4, sides = CountSides(polygon), k = corner % 4, before = (k + sides - 1) % sides;
      return std::array<Edge, 2>{Edge{Point(4 * polygon + (k + 1) % sides), corner},
                                 Edge{Point(4 * polygon + before), 4 * polygon + before}};
    };
    // Both corners lie on the same point, so equal far ends mean the same edge. Each face has its
    // own index for it, and a break on either one cuts.
    for (Edge const& one : edges(a))
      for (Edge const& two : edges(b))
        if (one.other == two.other && !mBreaks.IsSelected(one.index) && !mBreaks.IsSelected(two.index)) return true;
    return false;
  }

  maxon::Vec3<Float32> Sum(Int32 point, Int32 corner) const {
    Vector const& own = mFaces[mCorners[corner] / 4];
    Vector sum;
    for (Int32 i = mFirst[point]; i < mFirst[point + 1]; ++i) {
      Vector const& face = mFaces[mCorners[i] / 4];
      // The angle is measured against the corner's own face, not from neighbour to neighbour. With
      // a limit of 40 degrees and faces at 0, 30 and 60, the middle one sums all three and the
      // outer ones two each.
      if ((mFans.empty() || mFans[i] == mFans[corner]) && Dot(own, face) >= mMinimumCosine) sum += face;
    }
    // The sum is zero when faces cancel each other or none qualified; the face's own normal then
    // stands in, so no zero vector is normalized.
    return maxon::Vec3<Float32>(sum == Vector() ? own : sum.GetNormalized());
  }

  Vector const* mPoints;
  PolygonCorners const* mPolygons;
  Int32 mPointCount, mPolygonCount;
  BaseSelect const& mBreaks;
  Float mMinimumCosine;
  std::vector<Vector> mFaces;
  std::vector<Int32> mFirst, mCorners,
      mFans;  // corners of each point, and the fan of each such corner; no fans: no breaks
};
}

maxon::Vec3<Float32>* PolygonObject::CreatePhongNormals() const {
  using Normal = maxon::Vec3<Float32>;
  BaseTag* phong = GetTag(NodeType::PhongTag);
  // Null also comes back without polygons or when the allocation fails, so it does not prove that
  // the tag is missing.
  if (!phong || GetPolygonCount() == 0) return nullptr;
  auto* normals = static_cast<Normal*>(HostAllocClear(Int64(GetPolygonCount()) * 4 * Int64(sizeof(Normal))));
  if (!normals) return nullptr;
  BaseContainer const& settings = *phong->GetDataInstance();
  // With the limit switched off, pi lets every angle pass. The small addition keeps faces that
  // meet exactly at the limit, or flat ones at limit 0, from being lost to rounding.
  Float const limit =
      settings.GetBool(1001) ? std::clamp(settings.GetFloat(1002), 0.0, std::numbers::pi) + 1e-6 : std::numbers::pi;
  PhongNormals(GetPoints(), GetPolygons(), GetPointCount(), GetPolygonCount(), *mPhongBreaks, limit).Compute(normals);
  return normals;
}

void PolygonObject::CopyClassState(BaseList2D& node, COPYFLAGS flags, AliasTrans* trans) const {
  BaseObject::CopyClassState(node, flags, trans);
  auto& dest = static_cast<PolygonObject&>(node);
  dest.mPoints = mPoints;
  dest.mPolygons = mPolygons;
  // Contents are copied into the selections that the destination already has; copying the pointers
  // would make both destructors free the same ones.
  CopySelection(*mHiddenEdges, *dest.mHiddenEdges);
  CopySelection(*mPhongBreaks, *dest.mPhongBreaks);
  dest.SetDirty(Dirty::Data);
}
Bool PolygonObject::WriteClassState(HyperFile& file) const {
  return BaseObject::WriteClassState(file) && mPoints.Write(file) && mPolygons.Write(file) &&
         WriteSelection(file, *mHiddenEdges) && WriteSelection(file, *mPhongBreaks);
}
Bool PolygonObject::ReadClassState(HyperFile& file, Int32 level) {
  if (!BaseObject::ReadClassState(file, level) || !mPoints.Read(file) || !mPolygons.Read(file)) return false;
  if (!ReadSelection(file, *mHiddenEdges) || !ReadSelection(file, *mPhongBreaks)) return false;
  // This method does not mark the object dirty after replacing the arrays, so the runs are dropped
  // by hand; GetRuns rebuilds whenever the list is empty.
  mRuns.clear();
  // Corners from a damaged file must not lead readers outside the points.
  for (Int32 i = 0; i < GetPolygonCount(); ++i) {
    PolygonCorners const& p = GetPolygons()[i];
    for (Int32 corner : {p.a, p.b, p.c, p.d})
      if (UInt32(corner) >= UInt32(GetPointCount())) return false;
  }
  return true;
}
