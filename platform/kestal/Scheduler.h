#pragma once

#include <mutex>

#include "foundation/SharedPtr.h"

namespace Kestal {

enum class TaskPriority : int { Low = 1, Normal = 2 };        // the higher number runs first
enum class TaskNesting : int { Child = 0, Independent = 1 };  // Child counts into the task whose process() submits it

// virtual: destructors, process, isValidForExecution
class Task : public EnableSharedFromThis<Task> {
 public:
  virtual ~Task();
  virtual SharedPtr<Task> process() = 0;     // result: the task to go on with (itself allowed), empty = ready
  virtual bool isValidForExecution() const;  // true
  int getState() const;
  void wait();
  bool waitFor(int64_t ms);  // true when it ended
 protected:
  mutable std::mutex mMutex;  // also guards the interest count of a future task
};

class Scheduler : public Noncopyable {
 public:
  explicit Scheduler(int workers = 0);  // 0 = one per logical processor; every core instance owns one
  ~Scheduler();
  static Scheduler* defaultInstance();  // this and the next: stable for the process
  static Scheduler* highPriorityInstance();
  static Scheduler* getWorkerThreadScheduler();  // the caller's; null outside workers
  static int getWorkerThreadIndex();             // 0 … workers − 1, unique within its scheduler; 0 outside workers
  static bool isWorkerThread();
  void submit(SharedPtr<Task> const&, TaskPriority, TaskNesting);
  int parallelWorkerThreadsCount() const;
  void setParallelWorkerThreadsCount(int);  // at least 1; returns when the indices are dense again
  void setWorkerThreadsPriority(int);       // callers pass −2; no effect
  void shutdown();
  void startup();
};

// makes a foreign thread (Embree, oneTBB) count as that worker
class WorkerScope : public Noncopyable {
 public:
  WorkerScope(Scheduler&, int index);
  ~WorkerScope();
};

namespace Detail {
// halves a range above the grain, else calls body on each element in order
template<class Iterator, class Body> class ParallelForTask : public Task {
 public:
  // callers pass −1: any worker
  ParallelForTask(Iterator first, Iterator last, Body body, int64_t grain, int workerIndex)
      : mFirst(first), mLast(last), mBody(std::move(body)), mGrain(grain), mWorkerIndex(workerIndex) {}
  SharedPtr<Task> process() override {
    if (mLast - mFirst > mGrain) {
      Iterator middle = mFirst + (mLast - mFirst) / 2;
      Scheduler::getWorkerThreadScheduler()->submit(
          makeSharedPtr<ParallelForTask>(middle, mLast, mBody, mGrain, mWorkerIndex), TaskPriority::Normal,
          TaskNesting::Child);
      return makeSharedPtr<ParallelForTask>(mFirst, middle, mBody, mGrain, mWorkerIndex);
    }
    for (Iterator i = mFirst; i != mLast; ++i) mBody(*i);
    return {};
  }

 private:
  Iterator mFirst, mLast;
  Body mBody;
  int64_t mGrain;
  int mWorkerIndex;
};
}

}
