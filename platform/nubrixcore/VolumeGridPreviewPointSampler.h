#pragma once

#include "nubrixcore/VolumeGridMediumParams.h"

namespace Kestal::Nubrix {

// Shows a volume as a cloud of points, the more the denser it is. One thread at a time.
class VolumeGridPreviewPointSampler {
 public:
  struct Point {
    Pos position;
    Rgb color;
  };
  VolumeGridPreviewPointSampler();
  ~VolumeGridPreviewPointSampler();
  // Up to 40000 x pointDensity points of the box, which is in object space; the same ones for the same arguments. None
  // when the density is disabled; without a colour they are black, as smoke that swallows all light. Colours stay below
  // 1. Throws OpenVdbException.
  void samplePoints(EntityHolder<VolumeGridMediumParams> const&, VolumeGridMediumParams::DataMapping const& density,
                    VolumeGridMediumParams::DataMapping const& color, SampleInterpolationWithPaths const&,
                    BoundingBox<Pos> const&, float pointDensity, uint32_t seed, Stack<Point>& out /* appended to */);
  void reset();  // forgets loaded grids

 private:
  Stack<SharedPtr<LoadedGrid const>> mGrids;
};

}
