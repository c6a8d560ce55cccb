#pragma once

#include <atomic>
#include <mutex>
#include <shared_mutex>
#include <thread>

#include "kestal/Memory.h"

namespace Kestal {

// not recursive; std::lock_guard and std::unique_lock fit all of them
class SimpleLock : public std::mutex, public KestalAllocated {};
class RecursiveLock : public std::recursive_mutex, public KestalAllocated {};
// std::shared_lock for readers
class ReaderWriterLock : public std::shared_mutex, public KestalAllocated {
 public:
  void lockRead() { lock_shared(); }
  void unlockRead() { unlock_shared(); }
  void lockWrite() { lock(); }
  void unlockWrite() { unlock(); }
};
// For work that is shorter than putting a thread to sleep.
class SpinLock {
 public:
  void lock() {
    for (int looks = 0; mIsTaken.exchange(true, std::memory_order_acquire); ++looks)
      looks < 100 ? __builtin_ia32_pause() : std::this_thread::yield();  // its holder may be waiting for a processor
  }
  void unlock() { mIsTaken.store(false, std::memory_order_release); }

 private:
  std::atomic<bool> mIsTaken{false};
};

}
