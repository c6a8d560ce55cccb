#pragma once

#include <algorithm>

#include "kestal/ParallelFor.h"

namespace Kestal::Nubrix {

// Calls body(first, last) for parts of 0 … count, on all workers when called on one of them and the work is worth it.
template<class Body> void parallelFor(int64_t count, int64_t grain, Body const& body) {
  Scheduler* const scheduler = Scheduler::getWorkerThreadScheduler();
  if (!scheduler || count <= grain || scheduler->parallelWorkerThreadsCount() == 1) {
    if (count > 0) body(int64_t(0), count);
    return;
  }
  runParts(*scheduler, (count + grain - 1) / grain, TaskNesting::Child,
           [&](int64_t part) { body(part * grain, std::min(count, (part + 1) * grain)); });
}

}
