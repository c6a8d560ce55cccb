#pragma once

#include "nubrixcore/src/media/LoadedGrid.h"
#include "nubrixcore/testing/VolumeFile.h"

namespace Kestal::Nubrix {

// OpenVDB, which takes longer to load than a small render needs. So it stands behind this border, and nothing of its
// own crosses it: what includes it lies in `nubrixcore/volumes` and is loaded with the first volume. All functions
// throw OpenVdbException.
class VolumeLibrary {
 public:
  static VolumeLibrary& get();

  virtual SharedPtr<LoadedGrid const> readGrid(Io::Path const&, String const& name) = 0;  // null: there is none
  virtual Array<OpenVdbGridInfo> getGridsInfo(Io::Path const&) = 0;
  virtual void write(Io::Path const&, float voxelSize, int voxelsToEachSide,
                     std::function<Testing::VolumeVoxel(Pos const&)> const&) = 0;  // for tests

 protected:
  virtual ~VolumeLibrary() = default;
};

}
