/*
 * Declares a spline with editable points, tangents and segments, held in three arrays. The Edit
 * functions give writable access and mark the object changed, while the const getters only read.
 */
#pragma once

#include "cinema/BaseObject.h"

struct SplineSegment {
  // Segments own consecutive runs of points: counts 4 and 3 mean points 0 to 3 and 4 to 6.
  Int32 count = 0;
  Bool closed = false;
};
struct SplineTangents {
  Vector left, right;
};
// also the line object 5137
class SplineObject : public BaseObject {
 public:
  static SplineObject* Alloc(Int32 points, Int32 kind);  // kind 4 = Bezier
  Int32 GetPointCount() const;
  Vector* EditPoints();
  SplineTangents* EditTangents();
  Int32 GetSegmentCount() const;
  Bool SetSegments(SplineSegment const*, Int32 count);
  Vector GetSplinePoint(Float t, Int32 segment = 0) const;  // t 0..1 along the segment's points

  void CopyClassState(BaseList2D& dest, COPYFLAGS, AliasTrans*) const override;
  Bool WriteClassState(HyperFile&) const override;
  Bool ReadClassState(HyperFile&, Int32 level) override;
  Int32 GetGeometry(Int32 tagType, void const*& first) const override;
  Vector const* GetPoints() const { return mPoints.Read(); }
  SplineTangents const* GetTangents() const { return mTangents.Read(); }
  SplineSegment GetSegment(Int32 index) const;
  Vector GetPointAlong(SplineSegment const&, Int32 first, Float t) const;  // `first`: the segment's first point
  Bool Resize(Int32 points);                                               // new points and tangents are zero

 private:
  SharedArray<Vector> mPoints;
  // Runs parallel to mPoints, one entry per point.
  SharedArray<SplineTangents> mTangents;
  // Empty as long as the points are not split.
  SharedArray<SplineSegment> mSegments;
};
