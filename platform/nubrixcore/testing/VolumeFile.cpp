#include "nubrixcore/testing/VolumeFile.h"

#include <openvdb/openvdb.h>

namespace Kestal::Nubrix::Testing {

void writeVolume(Io::Path const& path, float voxelSize, int reach,
                 std::function<VolumeVoxel(Pos const&)> const& getVoxel) {
  openvdb::initialize();
  auto const density = openvdb::FloatGrid::create();
  auto const velocity = openvdb::Vec3SGrid::create();
  density->setName("density");
  velocity->setName("vel");
  density->setTransform(openvdb::math::Transform::createLinearTransform(voxelSize));
  velocity->setTransform(openvdb::math::Transform::createLinearTransform(voxelSize));
  for (int x = -reach; x <= reach; ++x)
    for (int y = -reach; y <= reach; ++y)
      for (int z = -reach; z <= reach; ++z) {
        VolumeVoxel const voxel = getVoxel(Pos(float(x), float(y), float(z)) * voxelSize);
        if (voxel.density == 0) continue;
        density->tree().setValue({x, y, z}, voxel.density);
        velocity->tree().setValue({x, y, z}, {voxel.velocity.x, voxel.velocity.y, voxel.velocity.z});
      }
  openvdb::io::File(path.nativeStr().toUtf8()).write({density, velocity});
}

}
