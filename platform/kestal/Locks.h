#pragma once

#include <mutex>
#include <shared_mutex>

#include "kestal/Memory.h"

namespace Kestal {

// not recursive; std::lock_guard and std::unique_lock fit all three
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

}
