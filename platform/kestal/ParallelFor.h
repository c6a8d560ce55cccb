#pragma once

#include <exception>
#include <ranges>

#include "kestal/Memory.h"
#include "kestal/Scheduler.h"

namespace Kestal {

// Runs body(0 … count - 1) on the scheduler's workers and returns when all are done. When a call throws, those not yet
// begun are left out and the first exception goes on from here.
template<class Body> void runParts(Scheduler& scheduler, int64_t count, TaskNesting nesting, Body const& body) {
  if (count <= 0) return;
  std::atomic<int64_t> doneCount{0};
  std::atomic<bool> hasFailed{false};
  std::exception_ptr error;
  auto runPart = [&](int64_t part) {
    if (hasFailed.load(std::memory_order_relaxed)) return;
    try {
      body(part);
      ++doneCount;
    } catch (...) {
      if (!hasFailed.exchange(true)) error = std::current_exception();
    }
  };
  auto const parts = std::views::iota(int64_t(0), count);
  auto task = makeSharedPtr<Detail::ParallelForTask<decltype(parts.begin()), decltype(runPart)>>(
      parts.begin(), parts.end(), runPart, 1, -1);
  scheduler.submit(task, TaskPriority::Normal, nesting);
  task->wait();
  if (error) std::rethrow_exception(error);
  if (doneCount != count) throw OutOfMemoryException();  // there was no memory for the task of a part
}

}
