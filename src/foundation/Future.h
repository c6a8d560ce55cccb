#pragma once

#include "foundation/Function.h"
#include "foundation/Optional.h"
#include "kestal/Scheduler.h"

namespace Kestal {
template<class T> class SharedFuture;
template<class T> class SharedFutureTask : public Task {
 public:
  explicit SharedFutureTask(Function<T()> job)
      : mJob(std::move(job)), mContinuations(makeSharedPtr<CallbackList<T>>()) {}
  SharedPtr<Task> process() override {
    mResult = mJob();
    std::lock_guard l(mContinuations->lock);
    for (auto& e : mContinuations->entries) e.function(*mResult);
    return {};
  }
  bool isValidForExecution() const override { return mInterest > 0; }
  bool changeInterest(int by) {
    std::lock_guard l(mMutex);
    if (by > 0 && getState() == 5) return false;
    mInterest += by;
    return true;
  }
  Optional<T>& getResult() { return mResult; }

 private:
  Function<T()> mJob;
  SharedPtr<CallbackList<T>> mContinuations;
  std::atomic<int> mInterest{1};
  Optional<T> mResult;
};
template<class T> class SharedFuture {
 public:
  // takes over one interest
  SharedFuture() = default;
  explicit SharedFuture(SharedPtr<SharedFutureTask<T>> task) : mTask(std::move(task)) {}
  SharedFuture(SharedFuture const& o) : mTask(o.mTask) {
    if (mTask) mTask->changeInterest(1);
  }
  SharedFuture(SharedFuture&& o) noexcept : mTask(std::move(o.mTask)) {}
  SharedFuture& operator=(SharedFuture o) noexcept {
    std::swap(mTask, o.mTask);
    return *this;
  }
  ~SharedFuture() {
    if (mTask) mTask->changeInterest(-1);
  }
  explicit operator bool() const { return bool(mTask); }
  bool isDone() const {
    int s = mTask->getState();
    return s == 2 || s == 3;
  }
  bool isFinishedWithValue() const { return mTask->getState() == 2; }
  T const& get() const {
    mTask->wait();
    return *mTask->getResult();
  }
  SharedPtr<SharedFutureTask<T>> const& getTask() const { return mTask; }

 protected:
  SharedPtr<SharedFutureTask<T>> mTask;
};
template<class T> class Future : public SharedFuture<T> {
 public:
  using SharedFuture<T>::SharedFuture;
  Future(Future&&) = default;
  Future& operator=(Future&&) = default;
  Optional<T> moveValue() {
    auto& task = this->mTask;
    if (!task) return {};
    task->wait();
    if (task->getState() != 2) return {};
    Optional<T> v = std::move(*task->getResult());
    *this = Future();
    return v;
  }
};
template<class T> class SharedFutureWeakRef {
 public:
  SharedFutureWeakRef() = default;
  SharedFutureWeakRef(SharedFuture<T> const& f) : mTask(f.getTask()) {}
  SharedFuture<T> lock() const {
    auto t = mTask.lock();
    return t && t->changeInterest(1) ? SharedFuture<T>(t) : SharedFuture<T>();
  }

 private:
  WeakPtr<SharedFutureTask<T>> mTask;
};
}
