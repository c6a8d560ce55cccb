#include "kestal/Scheduler.h"

#include <deque>
#include <map>
#include <thread>
#include <vector>

#include "kestal/Environment.h"
#include "kestal/Exception.h"
#include "kestal/Thread.h"

namespace Kestal {

namespace {

// What the calling thread works for.
struct WorkerContext {
  Scheduler* scheduler;
  int index;
  Task* task;
};
[[gnu::tls_model("initial-exec")]] thread_local constinit WorkerContext workerContext{};

// The pool's mutex is held for some hundred nanoseconds and a call for work is often followed by the next: it pays to
// look again before a thread goes to sleep.
constexpr int LOOKS_AT_MUTEX = 100, LOOKS_FOR_WORK = 2000;

template<class Condition> bool waitBriefly(int looks, Condition isMet) {
  for (int i = 0; i < looks; ++i) {
    if (isMet()) return true;
    __builtin_ia32_pause();
  }
  return false;
}

void logFailure(std::exception const& failure) try {
  if (isDevelopmentEnviro()) DebugLogger(__FILE__, __LINE__, "run", "TASK") << failure.what();
} catch (std::exception const&) {}  // no memory for the text

std::unique_lock<std::mutex> lockBriefly(std::mutex& mutex) {
  std::unique_lock lock(mutex, std::try_to_lock);
  if (!lock && !waitBriefly(LOOKS_AT_MUTEX, [&] { return lock.try_lock(); })) lock.lock();
  return lock;
}

}

struct Scheduler::Pool {
  // Waiting tasks of one priority. Children go first and the youngest of them before the others: what was begun gets
  // ready, and few pieces wait at a time however finely a job is split.
  struct Level {
    std::vector<SharedPtr<Task>> children;
    std::deque<SharedPtr<Task>> independents;

    SharedPtr<Task> take() {
      SharedPtr<Task> task;
      if (!children.empty()) {
        task = std::move(children.back());
        children.pop_back();
      } else if (!independents.empty()) {
        task = std::move(independents.front());
        independents.pop_front();
      }
      return task;
    }

    template<class Wanted> SharedPtr<Task> takeIf(Wanted isWanted) {
      if (auto i = std::find_if(children.rbegin(), children.rend(), isWanted); i != children.rend()) {
        SharedPtr<Task> task = std::move(*i);
        children.erase(std::next(i).base());
        return task;
      }
      auto i = std::find_if(independents.begin(), independents.end(), isWanted);
      if (i == independents.end()) return {};
      SharedPtr<Task> task = std::move(*i);
      independents.erase(i);
      return task;
    }
  };

  std::mutex mutex;  // guards everything but the atomic numbers and the last member
  std::condition_variable hasWork;
  std::map<TaskPriority, Level, std::greater<>> levels;
  std::vector<std::thread> threads;  // by worker index
  int sleepingCount = 0;
  int calledCount = 0;  // of the sleeping workers, those that were called and are not awake yet
  bool isShutDown = false;

  std::atomic<int> waitingCount = 0;
  std::atomic<int> comingCount = 0;  // workers that will look for work under the mutex: called, new and just ready ones
  std::atomic<int> workerCount;
  std::mutex resizing;  // held while threads end

  void add(SharedPtr<Task> const& task, TaskPriority priority, bool isChild) {
    Level& level = levels[priority];
    isChild ? level.children.push_back(task) : level.independents.push_back(task);
    ++waitingCount;
  }

  SharedPtr<Task> take() {
    for (auto& [priority, level] : levels)
      if (SharedPtr<Task> task = level.take()) return counted(std::move(task));
    return {};
  }

  template<class Wanted> SharedPtr<Task> takeIf(Wanted isWanted) {
    for (auto& [priority, level] : levels)
      if (SharedPtr<Task> task = level.takeIf(isWanted)) return counted(std::move(task));
    return {};
  }

  SharedPtr<Task> counted(SharedPtr<Task> taken) {
    --waitingCount;
    return taken;
  }

  // Takes the workers from index first on out of the pool, the last one first, and waits for their end.
  void endThreads(std::unique_lock<std::mutex>& lock, int first) {
    hasWork.notify_all();
    while (int(threads.size()) > first) {
      std::thread thread = std::move(threads.back());
      threads.pop_back();
      lock.unlock();
      thread.get_id() == std::this_thread::get_id() ? thread.detach() : thread.join();
      lock.lock();
    }
  }
};

Scheduler::Scheduler(int workers) : mPool(std::make_unique<Pool>()) {
  mPool->workerCount = workers > 0 ? workers : getLogicalProcessorCount();
}

Scheduler::~Scheduler() { shutdown(); }

Scheduler* Scheduler::defaultInstance() {
  static auto* scheduler = new Scheduler;
  return scheduler;
}

Scheduler* Scheduler::highPriorityInstance() {
  static auto* scheduler = new Scheduler;
  return scheduler;
}

Scheduler* Scheduler::getWorkerThreadScheduler() { return workerContext.scheduler; }
int Scheduler::getWorkerThreadIndex() { return workerContext.index; }
bool Scheduler::isWorkerThread() { return workerContext.scheduler != nullptr; }

void Scheduler::submit(SharedPtr<Task> const& task, TaskPriority priority, TaskNesting nesting) {
  bool isChild = nesting == TaskNesting::Child && workerContext.task;
  task->beginFor(isChild ? workerContext.task : nullptr);

  std::unique_lock lock = lockBriefly(mPool->mutex);
  if (mPool->isShutDown) {
    lock.unlock();
    task->startOrGiveUp(false);
    return;
  }
  bool mustCall;
  try {
    mPool->add(task, priority, isChild);
    mustCall = callWorker();
    if (mPool->threads.empty()) throw Exception("The system has no room for another thread");
  } catch (...) {
    // Nobody may wait for a task that will not run.
    mPool->takeIf([&](auto const& waiting) { return waiting == task; });
    lock.unlock();
    task->startOrGiveUp(false);
    throw;
  }
  task->offerToHelpers();
  lock.unlock();
  if (mustCall) mPool->hasWork.notify_one();
}

// Sees to it that somebody comes for the waiting tasks. Of the sleeping workers one at a time is enough: it calls the
// next one when it finds more than it can take. New threads take long to start, so every task may have one. True: the
// condition is to be notified once the mutex is free.
bool Scheduler::callWorker() {
  int index = int(mPool->threads.size());
  if (mPool->waitingCount == 0) return false;
  if (mPool->sleepingCount > mPool->calledCount) {
    if (mPool->comingCount > 0) return false;
    ++mPool->comingCount;
    ++mPool->calledCount;
    return true;
  }
  if (index < mPool->workerCount && mPool->comingCount < mPool->waitingCount) {
    try {
      mPool->threads.emplace_back([this, index] { work(index); });
      ++mPool->comingCount;
    } catch (std::exception const&) {}  // no more threads, or no memory for one: the others do the work
  }
  return false;
}

void Scheduler::work(int index) {
  workerContext = {this, index, nullptr};
  std::unique_lock lock(mPool->mutex);
  auto mustEnd = [&] { return mPool->isShutDown || index >= mPool->workerCount; };
  while (true) {
    --mPool->comingCount;
    bool isLast = mustEnd();
    SharedPtr<Task> task = isLast ? SharedPtr<Task>() : mPool->take();
    if (task || isLast) {
      bool mustCall = callWorker();
      lock.unlock();
      if (mustCall) mPool->hasWork.notify_one();
      if (isLast) return;
      run(task);
      task.reset();
      ++mPool->comingCount;
      waitBriefly(LOOKS_FOR_WORK, [&] { return mPool->waitingCount > 0; });
      lock = lockBriefly(mPool->mutex);
      continue;
    }
    ++mPool->sleepingCount;
    mPool->hasWork.wait(lock, [&] { return mPool->calledCount > 0 || mustEnd(); });
    --mPool->sleepingCount;
    mPool->calledCount > 0 ? --mPool->calledCount : ++mPool->comingCount;
  }
}

void Scheduler::run(SharedPtr<Task> const& task) {
  if (!task->startOrGiveUp(true)) return;

  struct CurrentTask {
    Task* outer;
    explicit CurrentTask(Task* task) : outer(std::exchange(workerContext.task, task)) {}
    ~CurrentTask() { workerContext.task = outer; }
  };
  try {
    CurrentTask current(task.get());
    for (SharedPtr<Task> step = task; step;) {
      SharedPtr<Task> next = step->process();
      if (next) task->goOnWith(*next);
      step = std::move(next);
    }
  } catch (std::exception const& failure) {
    task->mHasFailed = true;
    logFailure(failure);
  } catch (...) { task->mHasFailed = true; }
  Task::finishOne(task);
}

bool Scheduler::helpWith(Task const& awaited) {
  std::unique_lock lock = lockBriefly(mPool->mutex);
  SharedPtr<Task> task = mPool->takeIf([&](auto const& waiting) { return waiting->descendsFrom(awaited); });
  lock.unlock();
  if (task) run(task);
  return bool(task);
}

int Scheduler::parallelWorkerThreadsCount() const { return mPool->workerCount; }

void Scheduler::setParallelWorkerThreadsCount(int count) {
  std::lock_guard resizing(mPool->resizing);
  std::unique_lock lock(mPool->mutex);
  mPool->workerCount = std::max(count, 1);
  mPool->endThreads(lock, mPool->workerCount);
}

void Scheduler::setWorkerThreadsPriority(int) {}

void Scheduler::shutdown() {
  std::lock_guard resizing(mPool->resizing);
  std::unique_lock lock(mPool->mutex);
  mPool->isShutDown = true;
  std::vector<SharedPtr<Task>> waiting;
  while (SharedPtr<Task> task = mPool->take()) waiting.push_back(std::move(task));
  lock.unlock();
  for (SharedPtr<Task>& task : waiting) task->startOrGiveUp(false);
  lock.lock();
  mPool->endThreads(lock, 0);
}

void Scheduler::startup() {
  std::lock_guard resizing(mPool->resizing);
  std::lock_guard lock(mPool->mutex);
  mPool->isShutDown = false;
}

WorkerScope::WorkerScope(Scheduler& scheduler, int index)
    : mOuterScheduler(workerContext.scheduler), mOuterIndex(workerContext.index), mOuterTask(workerContext.task) {
  workerContext = {&scheduler, index, nullptr};
}

WorkerScope::~WorkerScope() { workerContext = {mOuterScheduler, mOuterIndex, mOuterTask}; }

}
