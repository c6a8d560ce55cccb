#pragma once

#include "cinema/BaseObject.h"

// c == d: triangle; edges 0 a-b, 1 b-c, 2 c-d (triangle c-a), 3 d-a
struct PolygonCorners {
  Int32 a = 0, b = 0, c = 0, d = 0;
};
// Polygons that follow each other, and the box of their points in the object's own space.
struct PolygonRun {
  Int32 first = 0, end = 0;
  Vector low, high;
};
// 5100
class PolygonObject : public BaseObject {
 public:
  static PolygonObject* Alloc(Int32 points, Int32 polygons);  // zero-filled
  Bool Resize(Int32 points, Int32 polygons);
  Int32 GetPointCount() const;
  Vector const* GetPoints() const;
  Vector* EditPoints();
  Int32 GetPolygonCount() const;
  PolygonCorners const* GetPolygons() const;
  PolygonCorners* EditPolygons();
  // All polygons as one run, then in short ones, so that views need not look at each. Good until the next edit; empty
  // without polygons, or with a corner outside the points. Main thread.
  std::vector<PolygonRun> const& GetRuns() const;
  // keeps points and polygons as they are now: the pointers above stay valid as long as it lives
  std::shared_ptr<void const> ShareData() const;
  BaseSelect* GetEdgeH() const;
  BaseSelect* GetPhongBreak() const;  // hidden edges, phong breaks; index = 4 * polygon + edge; never null
  // four per polygon, host memory, caller's; null without a phong tag (5612)
  maxon::Vec3<Float32>* CreatePhongNormals() const;

  PolygonObject();
  ~PolygonObject() override;
  void CopyClassState(BaseList2D& dest, COPYFLAGS, AliasTrans*) const override;
  Bool WriteClassState(HyperFile&) const override;
  Bool ReadClassState(HyperFile&, Int32 level) override;
  Int32 GetGeometry(Int32 tagType, void const*& first) const override;

 private:
  SharedArray<Vector> mPoints;
  SharedArray<PolygonCorners> mPolygons;
  BaseSelect *mHiddenEdges, *mPhongBreaks;
  mutable std::vector<PolygonRun> mRuns;
  mutable UInt32 mRunsState = 0;  // the counter of edits that they belong to
};
