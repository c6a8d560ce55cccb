#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>

#include "kestal/Locks.h"

namespace Kestal::Nubrix {

// Wakes threads when something has happened. A waiter knows the count from before it looked around, so that it misses
// nothing that happens while it looks:
//   for (uint64_t seen = events.getCount(); !isDone(); seen = events.waitForNext(seen, limit)) …
class EventCounter : public Noncopyable {
 public:
  uint64_t getCount() const { return mCount; }
  void add() {
    std::lock_guard lock(mLock);
    ++mCount;
    mChanged.notify_all();
  }
  // Answers the count as soon as it is another than `seen`, or when the time is over.
  uint64_t waitForNext(uint64_t seen, int64_t ms) {
    std::unique_lock<std::mutex> lock(mLock);
    mChanged.wait_for(lock, std::chrono::milliseconds(ms), [&] { return mCount != seen; });
    return mCount;
  }

 private:
  SimpleLock mLock;
  std::condition_variable mChanged;
  std::atomic<uint64_t> mCount{0};
};

}
