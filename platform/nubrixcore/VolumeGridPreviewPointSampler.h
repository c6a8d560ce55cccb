#pragma once

#include "nubrixcore/VolumeGridMediumParams.h"

namespace Kestal::Nubrix {
class VolumeGridPreviewPointSampler {
 public:
  struct Point {
    Pos position;
    Rgb color;
  };
  VolumeGridPreviewPointSampler();
  ~VolumeGridPreviewPointSampler();
  void samplePoints(EntityHolder<VolumeGridMediumParams> const&, VolumeGridMediumParams::DataMapping const& density,
                    VolumeGridMediumParams::DataMapping const& color, SampleInterpolationWithPaths const&,
                    BoundingBox<Pos> const&, float pointDensity, uint32_t seed, Stack<Point>& out /* appended to */);
  void reset();  // forgets loaded grids
};
}
