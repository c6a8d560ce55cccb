#pragma once

#include <list>
#include <unordered_map>

#include "foundation/Future.h"

namespace Kestal {

// values kept beyond their users, the latest first; in every cache of the system it has capacity 0 and stays empty
template<class K, class V> class LruCache {
 public:
  explicit LruCache(int64_t capacity) : mCapacity(capacity) {}
  bool erase(K const& key) {
    auto place = mPlaces.find(key);
    if (place == mPlaces.end()) return false;
    mItems.erase(place->second);
    mPlaces.erase(place);
    return true;
  }
  int64_t getCapacity() const { return mCapacity; }

 private:
  std::list<std::pair<K, V>> mItems;
  std::unordered_map<K, typename std::list<std::pair<K, V>>::iterator> mPlaces;
  int64_t mCapacity;
};

namespace Detail {

template<class K, class T, class Strong, class Weak> class WeakRefCacheBase : public KestalAllocated {
 public:
  explicit WeakRefCacheBase(int64_t capacity) : mRetained(capacity) {}

  // The job is not stopped, it is only found no more.
  void invalidate(K const& key) {
    {
      std::lock_guard writing(lock);
      map.erase(key);
    }
    if (mRetained.getCapacity() == 0) return;
    std::lock_guard retaining(mRetainedLock);
    mRetained.erase(key);
  }

  std::unordered_map<K, Weak> map;  // an entry is changed or replaced under the write lock only

 private:
  LruCache<K, Strong> mRetained;

 public:
  ReaderWriterLock lock;  // of the map

 private:
  SimpleLock mRetainedLock;
};

}

// `whenDone` is called on a worker, once the value can be asked for.
template<class T>
SharedFuture<T> startJob(Scheduler& scheduler, TaskPriority priority, Function<T()> job, Function<void()> whenDone) {
  auto const task = makeSharedPtr<SharedFutureTask<T>>(std::move(job), std::move(whenDone));
  SharedFuture<T> future(task);
  scheduler.submit(task, priority, TaskNesting::Independent);
  return future;
}

// Jobs by key: whoever asks for a key while its job runs or its value is in use gets the same job.
template<class K, class T>
class WeakFutureCache : public Detail::WeakRefCacheBase<K, T, SharedFuture<T>, SharedFutureWeakRef<T>> {
 public:
  explicit WeakFutureCache(TaskPriority priority)
      : WeakFutureCache::WeakRefCacheBase(0), priority(priority), scheduler(Scheduler::highPriorityInstance()) {}

  // `whenDone`: as above, only when the job starts here.
  SharedFuture<T> getOrStart(K const& key, Function<T()> job, Function<void()> whenDone = {}) {
    {
      std::shared_lock reading(this->lock);
      if (SharedFuture<T> future = find(key)) return future;
    }
    std::lock_guard writing(this->lock);
    if (SharedFuture<T> future = find(key)) return future;  // started meanwhile
    SharedFuture<T> future = startJob(*scheduler, priority, std::move(job), std::move(whenDone));
    this->map[key] = future;
    return future;
  }

  TaskPriority priority;
  Scheduler* scheduler;

 private:
  SharedFuture<T> find(K const& key) const {
    auto entry = this->map.find(key);
    return entry == this->map.end() ? SharedFuture<T>() : entry->second.lock();
  }
};

}
