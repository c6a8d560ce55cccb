#pragma once

#include <exception>

#include "kestal/Memory.h"
#include "kestal/Scheduler.h"

namespace Kestal {

namespace Detail {
// Counts the parts where a task wants an iterator; Clang 14 cannot compile std::views::iota of this GCC.
struct PartNumber {
  int64_t number;
  int64_t operator*() const { return number; }
  PartNumber& operator++() { return ++number, *this; }
  PartNumber operator+(int64_t count) const { return {number + count}; }
  int64_t operator-(PartNumber other) const { return number - other.number; }
  bool operator==(PartNumber const&) const = default;
};
}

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
  auto task = makeSharedPtr<Detail::ParallelForTask<Detail::PartNumber, decltype(runPart)>>(
      Detail::PartNumber{0}, Detail::PartNumber{count}, runPart, 1, -1);
  scheduler.submit(task, TaskPriority::Normal, nesting);
  task->wait();
  if (error) std::rethrow_exception(error);
  if (doneCount != count) throw OutOfMemoryException();  // there was no memory for the task of a part
}

}
