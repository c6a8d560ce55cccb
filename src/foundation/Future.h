#pragma once

#include "foundation/Function.h"
#include "foundation/Optional.h"
#include "kestal/Scheduler.h"

namespace Kestal {

// A background job that computes one value and keeps it. It counts the handles that want the value: when none is left
// before the job starts, the scheduler gives it up.
template<class T> class SharedFutureTask : public Task {
 public:
  // `whenDone`: once the value can be asked for, or will never come.
  explicit SharedFutureTask(Function<T()> job, Function<void()> whenDone = {})
      : mJob(std::move(job)), mWhenDone(std::move(whenDone)), mContinuations(makeSharedPtr<CallbackList<T>>()) {}
  SharedPtr<Task> process() override {
    mResult = mJob();
    std::lock_guard lock(mContinuations->lock);
    for (auto& entry : mContinuations->entries) entry.function(*mResult);
    return {};
  }
  bool isValidForExecution() const override { return mInterest > 0; }

  // false: the job was given up, the value will never come
  bool addInterest() {
    std::lock_guard lock(mMutex);
    if (getState() == GivenUp) return false;
    ++mInterest;
    return true;
  }
  void removeInterest() {
    std::lock_guard lock(mMutex);
    --mInterest;
  }
  Optional<T>& getResult() { return mResult; }  // once the job has ended

 protected:
  void afterEnd() override {
    if (Function<void()> const notice = std::exchange(mWhenDone, {})) notice();
  }

 private:
  Function<T()> mJob;
  Function<void()> mWhenDone;
  SharedPtr<CallbackList<T>> mContinuations;
  std::atomic<int> mInterest{1};  // the handle made together with the task; changed under mMutex
  Optional<T> mResult;
};

// Handle of a job, or of none. One handle belongs to one thread at a time.
template<class T> class SharedFuture {
 public:
  SharedFuture() = default;
  explicit SharedFuture(SharedPtr<SharedFutureTask<T>> task) : mTask(std::move(task)) {}  // takes over one interest
  SharedFuture(SharedFuture const& other) : mTask(other.mTask) {
    if (mTask) mTask->addInterest();
  }
  SharedFuture(SharedFuture&& other) noexcept : mTask(std::move(other.mTask)) {}
  SharedFuture& operator=(SharedFuture other) noexcept {
    std::swap(mTask, other.mTask);
    return *this;
  }
  ~SharedFuture() {
    if (mTask) mTask->removeInterest();
  }

  explicit operator bool() const { return bool(mTask); }
  bool isDone() const {  // ended in whatever way
    int state = mTask->getState();
    return state == Task::Ended || state == Task::Failed || state == Task::GivenUp;
  }
  bool isFinishedWithValue() const { return mTask->getState() == Task::Ended; }
  T const& get() const {  // waits; Exception when the job ended without a value
    mTask->wait();
    return *mTask->getResult();
  }
  SharedPtr<SharedFutureTask<T>> const& getTask() const { return mTask; }

 protected:
  SharedPtr<SharedFutureTask<T>> mTask;
};

// The handle whose owner takes the value out of the job.
template<class T> class Future : public SharedFuture<T> {
 public:
  using SharedFuture<T>::SharedFuture;
  Future(Future&&) = default;
  Future& operator=(Future&&) = default;

  Optional<T> moveValue() {  // waits; empty when there is no value
    auto& task = this->mTask;
    if (!task) return {};
    task->wait();
    if (task->getState() != Task::Ended) return {};
    Optional<T> value(std::move(*task->getResult()));
    *this = Future();
    return value;
  }
};

// Finds a job again without keeping it or its value.
template<class T> class SharedFutureWeakRef {
 public:
  SharedFutureWeakRef() = default;
  SharedFutureWeakRef(SharedFuture<T> const& future) : mTask(future.getTask()) {}

  // Empty when the job is gone or given up. Changes nothing here, so that several threads may ask at once.
  SharedFuture<T> lock() const {
    SharedPtr<SharedFutureTask<T>> task = mTask.lock();
    return task && task->addInterest() ? SharedFuture<T>(std::move(task)) : SharedFuture<T>();
  }

 private:
  WeakPtr<SharedFutureTask<T>> mTask;
};

}
