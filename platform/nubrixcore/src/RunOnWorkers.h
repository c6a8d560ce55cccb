#pragma once

#include <numeric>
#include <vector>

#include "kestal/Scheduler.h"

namespace Kestal::Nubrix {

// Runs body(0 … count - 1) on the workers, `grain` in a row, and returns when all are done. Only workers may evaluate
// maps.
template<class Body> void runOnWorkers(Scheduler& scheduler, int count, int grain, Body const& body) {
  if (count <= 0) return;
  std::vector<int> indices(count);
  std::iota(indices.begin(), indices.end(), 0);
  int const *first = indices.data(), *last = first + count;
  auto task = makeSharedPtr<Detail::ParallelForTask<int const*, Body>>(first, last, body, grain, -1);
  scheduler.submit(task, TaskPriority::Normal, TaskNesting::Independent);
  task->wait();
}

}
