#pragma once

#include "dataobjects/ListProperty.h"
#include "tintora/DistanceMap.h"

struct RTCDeviceTy;
struct RTCSceneTy;

namespace Kestal {

// Finds what is nearest among triangles, segments and points. Any thread may ask.
class SurfaceTree : Noncopyable {
 public:
  explicit SurfaceTree(ListPropertyValue<TriangleGeometry> items);  // throws OutOfMemoryException
  ~SurfaceTree();

  struct Nearest {
    float distance;
    float height = 0;  // above the front of the surface, below zero behind it
  };
  Nearest find(Pos const& point, float reach) const;  // the reach when nothing is nearer
  bool isAround(Pos const& point) const;              // for closed surfaces, whatever their fronts

 private:
  struct Callbacks;
  ListPropertyValue<TriangleGeometry> mItems;
  RTCDeviceTy* mDevice = nullptr;
  RTCSceneTy* mScene = nullptr;
};

}
