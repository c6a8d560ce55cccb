#pragma once

#include <unordered_map>

#include "kestal/Scheduler.h"
#include "nubrixcore/src/scene/SceneStore.h"

namespace Kestal::Nubrix {

// The displaced meshes of a scene. An interactive session keeps them from render to render.
struct KeptDisplacements {
  struct Mesh {
    SharedPtr<GroupGeometry> source, result;
    Stack<CompiledMaterial const*> materials;
    int instance = 0;  // the first one that uses it, and how it stood
    AffineTm objectToWorld;
  };
  CameraModel camera;  // this and the next: the meshes were made for them
  RenderSettings settings;
  std::unordered_multimap<GroupStore const*, Mesh> meshes;  // by their group: copies share the source

  void forget(std::vector<CompiledMaterial const*> const&);  // the meshes of materials that are no more
};

// Splits and moves the meshes whose materials displace them. Each group is displaced once for every set of materials
// that its instances use; maps are evaluated for the first instance with that set, on the scheduler's workers, so the
// caller must be none of them. Returns early when cancelled.
void displaceGeometry(FrozenScene&, Scheduler&, std::atomic<bool> const& cancelled);

}
