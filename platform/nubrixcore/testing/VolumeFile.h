#pragma once

#include <functional>

#include "kestal/Geometry.h"
#include "kestal/Path.h"

namespace Kestal::Nubrix::Testing {

// Writes a volume file with the grids "density" and "vel" around the origin. Voxels where the density is 0 are left out
// of both.
struct VolumeVoxel {
  float density = 0;
  Dir velocity;
};
void writeVolume(Io::Path const&, float voxelSize, int voxelsToEachSide, std::function<VolumeVoxel(Pos const&)> const&);

}
