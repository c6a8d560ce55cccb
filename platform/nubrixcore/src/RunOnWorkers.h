#pragma once

#include <exception>
#include <ranges>

#include "kestal/Memory.h"
#include "kestal/Scheduler.h"

namespace Kestal::Nubrix {

// Runs body(0 … count - 1) on the workers, `grain` in a row, and returns when all are done. Only workers may evaluate
// maps. When a call throws, those not yet begun are left out and the first exception goes on from here.
template<class Body> void runOnWorkers(Scheduler& scheduler, int count, int grain, Body const& body) {
  if (count <= 0) return;
  int const partCount = (count + grain - 1) / grain;
  std::atomic<int> doneCount{0};
  std::atomic<bool> hasFailed{false};
  std::exception_ptr error;
  auto runPart = [&](int part) {
    if (hasFailed.load(std::memory_order_relaxed)) return;
    try {
      for (int i = part * grain; i < std::min(count, (part + 1) * grain); ++i) body(i);
      ++doneCount;
    } catch (...) {
      if (!hasFailed.exchange(true)) error = std::current_exception();
    }
  };
  auto const parts = std::views::iota(0, partCount);
  auto task = makeSharedPtr<Detail::ParallelForTask<decltype(parts.begin()), decltype(runPart)>>(
      parts.begin(), parts.end(), runPart, 1, -1);
  scheduler.submit(task, TaskPriority::Normal, TaskNesting::Independent);
  task->wait();
  if (error) std::rethrow_exception(error);
  if (doneCount != partCount) throw OutOfMemoryException();  // there was no memory for the task of a part
}

}
