#pragma once

#include <atomic>
#include <condition_variable>
#include <memory>
#include <mutex>

#include "foundation/SharedPtr.h"

namespace Kestal {

enum class TaskPriority : int { Low = 1, Normal = 2 };        // the higher number runs first
enum class TaskNesting : int { Child = 0, Independent = 1 };  // Child counts into the task whose process() submits it

// One piece of work, submitted once. It ends when process(), the tasks that this went on with, and all children have
// ended. A worker that waits works on the awaited task and its children meanwhile.
class Task : public EnableSharedFromThis<Task> {
 public:
  enum State : int { New, Waiting, Ended, Failed, Running, GivenUp };  // failed: by an exception; given up: never ran
  virtual ~Task();
  virtual SharedPtr<Task> process() = 0;     // result: the task to go on with (itself allowed), empty = ready
  virtual bool isValidForExecution() const;  // true; asked once before process(), while the task's mutex is locked
  int getState() const;
  void wait();
  bool waitFor(int64_t ms);  // true when it ended

 protected:
  virtual void afterEnd() {}  // it has ended in whatever way, as others see; on the thread that ended it
  mutable std::mutex mMutex;  // also guards the interest count of a future task

 private:
  friend class Scheduler;
  using Deadline = std::chrono::steady_clock::time_point;

  bool waitUntil(Deadline const*);
  void beginFor(Task* parent);
  bool startOrGiveUp(bool mayRun);
  void goOnWith(Task& next);
  static void finishOne(SharedPtr<Task>);
  void tellEnd();
  bool descendsFrom(Task const& other) const;
  void offerToHelpers();

  std::condition_variable mChanged;
  std::atomic<int> mState{0};
  std::atomic<int> mUnfinishedCount{0};  // its own work and its children
  std::atomic<int> mHelperCount{0};      // workers that wait for it
  int mOfferCount = 0;                   // work that its helpers might take; guarded by mMutex
  bool mHasFailed = false;
  SharedPtr<Task> mParent;               // until it ends
  std::atomic<Task*> mLeader = nullptr;  // the task that goes on with this one and answers for it
  SharedPtr<Task> mLeaderOwner;
};

// A pool of worker threads and the tasks that wait for them. Workers start when there is work for them; when the system
// allows no more, those that run do the work. All operations may be called from any thread.
class Scheduler : public Noncopyable {
 public:
  explicit Scheduler(int workers = 0);  // 0 = one per logical processor; every core instance owns one
  ~Scheduler();
  static Scheduler* defaultInstance();  // this and the next: stable for the process
  static Scheduler* highPriorityInstance();
  static Scheduler* getWorkerThreadScheduler();  // the caller's; null outside workers
  static int getWorkerThreadIndex();             // 0 … workers − 1, unique within its scheduler; 0 outside workers
  static bool isWorkerThread();
  // A task that was submitted before: StopException. Without memory, or a single thread, it throws and gives the task
  // up.
  void submit(SharedPtr<Task> const&, TaskPriority, TaskNesting);
  int parallelWorkerThreadsCount() const;
  void setParallelWorkerThreadsCount(int);  // at least 1; returns when the indices are dense again
  void setWorkerThreadsPriority(int);       // callers pass −2; no effect
  void shutdown();                          // running tasks end, waiting ones and those submitted later are given up
  void startup();

 private:
  friend class Task;
  friend class WorkerScope;
  struct Pool;

  bool callWorker();
  void work(int index);
  void run(SharedPtr<Task> const&);
  bool helpWith(Task const& awaited);

  std::unique_ptr<Pool> mPool;
};

// makes a foreign thread (Embree, oneTBB) count as that worker
class WorkerScope : public Noncopyable {
 public:
  WorkerScope(Scheduler&, int index);
  ~WorkerScope();

 private:
  Scheduler* mOuterScheduler;
  int mOuterIndex;
  Task* mOuterTask;
};

namespace Detail {
// halves a range above the grain, else calls body on each element in order
template<class Iterator, class Body> class ParallelForTask : public Task {
 public:
  // callers pass −1: any worker
  ParallelForTask(Iterator first, Iterator last, Body body, int64_t grain, int workerIndex)
      : mFirst(first), mLast(last), mBody(std::move(body)), mGrain(grain > 0 ? grain : 1), mWorkerIndex(workerIndex) {}
  SharedPtr<Task> process() override {
    if (mLast - mFirst > mGrain) {
      Iterator middle = mFirst + (mLast - mFirst) / 2;
      int workerIndex = mWorkerIndex < 0 ? Scheduler::getWorkerThreadIndex() : mWorkerIndex;
      Scheduler::getWorkerThreadScheduler()->submit(
          makeSharedPtr<ParallelForTask>(middle, mLast, mBody, mGrain, workerIndex), TaskPriority::Normal,
          TaskNesting::Child);
      return makeSharedPtr<ParallelForTask>(mFirst, middle, mBody, mGrain, workerIndex);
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
