#pragma once

#include "foundation/Stack.h"
#include "tintora/DistanceMap.h"

struct RTCDeviceTy;
struct RTCSceneTy;

namespace Kestal {

// Finds what is nearest among triangles, segments and points. Any thread may ask.
class SurfaceTree : Noncopyable {
 public:
  explicit SurfaceTree(ArrayView<TriangleGeometry const>);  // throws OutOfMemoryException
  ~SurfaceTree();

  struct Nearest {
    float distance;
    float height = 0;  // above the front of the surface, below zero behind it
  };
  Nearest find(Pos const& point, float reach) const;  // the reach when nothing is nearer
  bool isAround(Pos const& point) const;              // for closed surfaces, whatever their fronts

 private:
  // Some neighbours within a disc. Those of a smooth surface make a thin one, which tells much better than a box that
  // none of them is the nearest.
  struct Patch {
    int first = 0, last = 0;
    Pos centre, axis;
    float radius = 0, low = 0, high = 0;  // across and along the axis
  };
  struct Callbacks;
  void addPatches(int first, int last);
  Patch makePatch(int first, int last) const;

  Stack<TriangleGeometry> mItems;  // patch after patch
  Stack<Patch> mPatches;
  RTCDeviceTy* mDevice = nullptr;
  RTCSceneTy* mScene = nullptr;
};

}
