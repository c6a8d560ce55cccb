#pragma once

#include "kestal/Scheduler.h"
#include "nubrixcore/src/FrameStore.h"
#include "nubrixcore/src/RenderSettings.h"

namespace Kestal::Nubrix {

// Smooths the beauty channel and the elements that ask for it: every pixel becomes the mean of those around it that
// have a similar surrounding, albedo and normal, judged by the noise that the samples show. Null: cancelled.
SharedPtr<DenoisedImages> denoise(FrameStore::Layout const&, RenderSettings const&, Scheduler&,
                                  std::atomic<bool> const& cancelled, Function<void(float)> const& progress);

}
