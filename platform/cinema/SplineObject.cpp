/*
 * Keeps a spline as points, one pair of tangents per point and an optional split into segments,
 * and computes positions along it. GetSplinePoint adds up the counts of the earlier segments to
 * find where its own begins, and GetPointAlong then blends two neighbouring points. Array access
 * there is unchecked, so it relies on equal point and tangent counts and on segments that need no
 * more points than exist.
 */
#include "cinema/SplineObject.h"

#include "cinema/NodeTypes.h"

namespace {
constexpr Int32 splineKindId = 1000, splineClosedId = 1002, bezierSpline = 4;
}

SplineObject* SplineObject::Alloc(Int32 points, Int32 kind) {
  auto* spline = static_cast<SplineObject*>(BaseObject::Alloc(NodeType::Spline));
  if (!spline) return nullptr;
  spline->GetDataInstance()->SetInt32(splineKindId, kind);
  if (!spline->Resize(points)) BaseList2D::Free(spline);
  return spline;
}

Bool SplineObject::Resize(Int32 points) {
  // The points are resized in a copy and moved in last, so a failed tangent resize leaves mPoints
  // as it was.
  SharedArray<Vector> newPoints = mPoints;
  if (!newPoints.Resize(points) || !mTangents.Resize(points)) return false;
  mPoints = std::move(newPoints);
  SetDirty(Dirty::Data);
  return true;
}

Int32 SplineObject::GetPointCount() const { return mPoints.GetCount(); }
// Dirty is set when the pointer is handed out, so writes through a pointer kept for later go
// unannounced.
Vector* SplineObject::EditPoints() {
  SetDirty(Dirty::Data);
  return mPoints.Edit();
}
SplineTangents* SplineObject::EditTangents() {
  SetDirty(Dirty::Data);
  return mTangents.Edit();
}

// Without stored segments all points form one.
Int32 SplineObject::GetSegmentCount() const { return std::max(1, mSegments.GetCount()); }
SplineSegment SplineObject::GetSegment(Int32 index) const {
  Bool const closesLast = const_cast<SplineObject*>(this)->GetDataInstance()->GetBool(splineClosedId);
  // Stands for all points when no segments are stored; the index is not checked in that case.
  SplineSegment segment{GetPointCount(), false};
  if (mSegments.GetCount() > 0) {
    if (index < 0 || index >= mSegments.GetCount()) return {};
    segment = mSegments.Read()[index];
  }
  // The object's closed setting reaches the last segment only; earlier ones keep their own flag.
  if (index == GetSegmentCount() - 1) segment.closed |= closesLast;
  return segment;
}

// Bad counts are refused before anything is stored. A count of 0 removes the split, and points
// behind the last segment are allowed.
Bool SplineObject::SetSegments(SplineSegment const* segments, Int32 count) {
  // 64 bits, so that adding many Int32 counts cannot overflow before the comparison.
  Int64 points = 0;
  for (Int32 i = 0; i < count; ++i) {
    if (!segments || segments[i].count < 0) return false;
    points += segments[i].count;
  }
  if (count < 0 || points > GetPointCount()) return false;
  if (!mSegments.Assign({segments, segments + count})) return false;
  SetDirty(Dirty::Data);
  return true;
}

Vector SplineObject::GetSplinePoint(Float t, Int32 index) const {
  if (index < 0 || index >= GetSegmentCount()) return {};
  Int32 first = 0;
  for (Int32 i = 0; i < index; ++i) first += GetSegment(i).count;
  return GetPointAlong(GetSegment(index), first, t);
}

Vector SplineObject::GetPointAlong(SplineSegment const& segment, Int32 first, Float t) const {
  if (segment.count == 0) return {};
  // A closed segment has one more span, from its last point back to its first.
  Int32 const spans = segment.closed ? segment.count : segment.count - 1;
  Float const place = std::clamp(t, 0.0, 1.0) * spans;
  // Keeps t = 1 in the last span: with 4 closed points place is 4, span becomes 3 and s becomes 1,
  // which yields the first point again. A single open point has no spans and is returned itself.
  Int32 const span = std::clamp(Int32(place), 0, std::max(0, spans - 1));
  Int32 const from = first + span, to = first + (span + 1) % segment.count;
  Vector const *points = mPoints.Read(), a = points[from], b = points[to];
  Float const s = spans > 0 ? place - span : 0, r = 1 - s;
  if (const_cast<SplineObject*>(this)->GetDataInstance()->GetInt32(splineKindId) != bezierSpline) return a * r + b * s;

  // Tangents are offsets from their points, so adding them gives the two inner control points of
  // the cubic.
  Vector const leave = a + mTangents.Read()[from].right, arrive = b + mTangents.Read()[to].left;
  return a * (r * r * r) + leave * (3 * r * r * s) + arrive * (3 * r * s * s) + b * (s * s * s);
}

Int32 SplineObject::GetGeometry(Int32 tagType, void const*& first) const {
  if (tagType == NodeType::PointData) return first = mPoints.Read(), mPoints.GetCount();
  if (tagType == NodeType::SegmentData) return first = mSegments.Read(), mSegments.GetCount();
  return -1;
}

void SplineObject::CopyClassState(BaseList2D& node, COPYFLAGS flags, AliasTrans* trans) const {
  BaseObject::CopyClassState(node, flags, trans);
  auto& dest = static_cast<SplineObject&>(node);
  dest.mPoints = mPoints;
  dest.mTangents = mTangents;
  dest.mSegments = mSegments;
  dest.SetDirty(Dirty::Data);
}
Bool SplineObject::WriteClassState(HyperFile& file) const {
  // ReadClassState reads in this same order; change both together.
  return BaseObject::WriteClassState(file) && mPoints.Write(file) && mTangents.Write(file) && mSegments.Write(file);
}
Bool SplineObject::ReadClassState(HyperFile& file, Int32 level) {
  if (!BaseObject::ReadClassState(file, level) || !mPoints.Read(file) || !mTangents.Read(file) || !mSegments.Read(file))
    return false;
  // Loaded data has to meet the rules of SetSegments, and the tangents must match the points in
  // number.
  Int64 points = 0;
  for (Int32 i = 0; i < mSegments.GetCount(); ++i) {
    if (mSegments.Read()[i].count < 0) return false;
    points += mSegments.Read()[i].count;
  }
  return points <= GetPointCount() && mTangents.GetCount() == GetPointCount();
}
