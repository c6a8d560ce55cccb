#pragma once

#include <list>
#include <unordered_map>

#include "foundation/Future.h"

namespace Kestal {
template<class K, class V> class LruCache {
 public:
  explicit LruCache(int64_t capacity) : mCapacity(capacity) {}
  bool erase(K const& key) {
    auto i = mPlaces.find(key);
    if (i == mPlaces.end()) return false;
    mItems.erase(i->second);
    mPlaces.erase(i);
    return true;
  }
  int64_t getCapacity() const { return mCapacity; }

 private:
  std::list<std::pair<K, V>> mItems;
  std::unordered_map<K, typename std::list<std::pair<K, V>>::iterator> mPlaces;
  int64_t mCapacity;
};
template<class K, class T> class WeakFutureCache : public KestalAllocated {
 public:
  explicit WeakFutureCache(TaskPriority p) : priority(p), scheduler(Scheduler::highPriorityInstance()) {}
  std::unordered_map<K, SharedFutureWeakRef<T>> map;
  ReaderWriterLock lock;
  TaskPriority priority;
  Scheduler* scheduler;
  void invalidate(K const& key) {
    {
      std::unique_lock l(lock);
      map.erase(key);
    }
    std::lock_guard l(mRetainedLock);
    if (mRetained.getCapacity()) mRetained.erase(key);
  }

 private:
  LruCache<K, SharedFuture<T>> mRetained{0};
  SimpleLock mRetainedLock;
};
}
