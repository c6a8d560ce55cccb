#pragma once

#include <exception>
#include <numeric>
#include <vector>

#include "kestal/Scheduler.h"

namespace Kestal::Nubrix {

// Runs body(0 … count - 1) on the workers, `grain` in a row, and returns when all are done. Only workers may evaluate
// maps. When a call throws, those not yet begun are left out and the first exception goes on from here.
template<class Body> void runOnWorkers(Scheduler& scheduler, int count, int grain, Body const& body) {
  if (count <= 0) return;
  std::vector<int> indices(count);
  std::iota(indices.begin(), indices.end(), 0);
  int const *first = indices.data(), *last = first + count;

  std::atomic<bool> hasFailed{false};
  std::exception_ptr error;
  auto guarded = [&](int i) {
    if (hasFailed.load(std::memory_order_relaxed)) return;
    try {
      body(i);
    } catch (...) {
      if (!hasFailed.exchange(true)) error = std::current_exception();
    }
  };
  auto task = makeSharedPtr<Detail::ParallelForTask<int const*, decltype(guarded)>>(first, last, guarded, grain, -1);
  scheduler.submit(task, TaskPriority::Normal, TaskNesting::Independent);
  task->wait();
  if (error) std::rethrow_exception(error);
}

}
