#pragma once

#include "kestal/Scheduler.h"
#include "nubrixcore/src/SceneStore.h"

namespace Kestal::Nubrix {

// Splits and moves the meshes whose materials displace them. Each group is displaced once for every set of materials
// that its instances use; maps are evaluated for the first instance with that set, on the scheduler's workers, so the
// caller must be none of them. Returns early when cancelled.
void displaceGeometry(FrozenScene&, Scheduler&, std::atomic<bool> const& cancelled);

}
