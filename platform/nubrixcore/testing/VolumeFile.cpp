/*
 * Forwards its arguments unchanged to the object that VolumeLibrary::get() returns, which does the
 * actual writing.
 */
#include "nubrixcore/testing/VolumeFile.h"

#include "nubrixcore/src/media/VolumeLibrary.h"

namespace Kestal::Nubrix::Testing {

void writeVolume(Io::Path const& path, float voxelSize, int reach,
                 std::function<VolumeVoxel(Pos const&)> const& getVoxel) {
  VolumeLibrary::get().write(path, voxelSize, reach, getVoxel);
}

}
