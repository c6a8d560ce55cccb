#pragma once

#include "kestal/Memory.h"
#include "kestal/Scheduler.h"

namespace Kestal::Nubrix {

// Calls body(first, last) for parts of 0 … count, on all workers when called on one of them and the work is worth it.
template<class Body> void parallelFor(int64_t count, int64_t grain, Body const& body) {
  Scheduler* const scheduler = Scheduler::getWorkerThreadScheduler();
  if (!scheduler || count <= grain || scheduler->parallelWorkerThreadsCount() == 1) {
    if (count > 0) body(int64_t(0), count);
    return;
  }
  struct PartIterator {
    int64_t part;
    int64_t operator*() const { return part; }
    PartIterator operator+(int64_t n) const { return {part + n}; }
    int64_t operator-(PartIterator o) const { return part - o.part; }
    PartIterator& operator++() { return ++part, *this; }
    bool operator!=(PartIterator o) const { return part != o.part; }
  };
  int64_t const parts = (count + grain - 1) / grain;
  std::atomic<int64_t> doneCount{0};
  auto runPart = [&](int64_t part) {
    body(part * grain, std::min(count, (part + 1) * grain));
    ++doneCount;
  };
  SharedPtr<Task> task = makeSharedPtr<Detail::ParallelForTask<PartIterator, decltype(runPart)>>(
      PartIterator{0}, PartIterator{parts}, runPart, 1, -1);
  scheduler->submit(task, TaskPriority::Normal, TaskNesting::Child);
  task->wait();
  // A task that fails keeps its exception to itself; parts fail only for want of memory.
  if (doneCount != parts) throw OutOfMemoryException();
}

}
