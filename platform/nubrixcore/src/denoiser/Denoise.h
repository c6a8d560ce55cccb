#pragma once

#include "kestal/Scheduler.h"
#include "nubrixcore/src/basics/RenderSettings.h"
#include "nubrixcore/src/frame/FrameStore.h"

namespace Kestal::Nubrix {

// Smooths the beauty channel and the elements that ask for it, by what pixels around have in common: similar samples,
// albedo, normals and place. Takes 300 MB meanwhile. Null: cancelled.
SharedPtr<DenoisedImages> denoise(FrameStore::Layout const&, RenderSettings const&, Scheduler&,
                                  std::atomic<bool> const& cancelled, Function<void(float)> const& progress);

}
