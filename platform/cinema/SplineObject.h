#pragma once

#include "cinema/BaseObject.h"

struct SplineSegment {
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
};
