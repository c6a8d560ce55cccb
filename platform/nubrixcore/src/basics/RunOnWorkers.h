#pragma once

#include <algorithm>

#include "kestal/ParallelFor.h"

namespace Kestal::Nubrix {

// Runs body(0 … count - 1) on the workers, `grain` in a row, and returns when all are done. Only workers may evaluate
// maps. An exception ends the work and goes on from here.
template<class Body> void runOnWorkers(Scheduler& scheduler, int count, int grain, Body const& body) {
  runParts(scheduler, (count + grain - 1) / grain, TaskNesting::Independent, [&](int64_t part) {
    int const first = int(part) * grain;
    for (int i = first; i < std::min(count, first + grain); ++i) body(i);
  });
}

}
