/*
 * Carries a task from its begin to its final state and lets others wait for that. A task ends when
 * its own run and its children are finished, so finishing climbs from child to parent through
 * mParent. Waiting threads sleep on mChanged; workers first try to help and are woken again when
 * new work is offered. A task may also be handed to a leader, whose state and end then stand for
 * its own.
 */
#include <chrono>

#include "kestal/Exception.h"
#include "kestal/Scheduler.h"

namespace Kestal {

namespace {

bool isFinal(int state) { return state == Task::Ended || state == Task::Failed || state == Task::GivenUp; }

}

Task::~Task() = default;

bool Task::isValidForExecution() const { return true; }

int Task::getState() const {
  Task const* leader = mLeader;
  return leader ? leader->getState() : mState.load();
}

void Task::wait() { waitUntil(nullptr); }

bool Task::waitFor(int64_t ms) {
  Deadline deadline = std::chrono::steady_clock::now() + std::chrono::milliseconds(ms);
  return waitUntil(&deadline);
}

// Workers take part in the work they wait for: a pool whose workers all wait would stand still.
bool Task::waitUntil(Deadline const* deadline) {
  // Null when the caller is not a worker thread; such a caller only sleeps.
  Scheduler* scheduler = Scheduler::getWorkerThreadScheduler();
  struct Helper {
    std::atomic<int>& count;
    explicit Helper(std::atomic<int>& count) : count(count) { ++count; }
    ~Helper() { --count; }
  } helper(mHelperCount);

  std::unique_lock lock(mMutex);
  while (!mLeader && !isFinal(mState)) {
    // Read before the mutex is released: an offer that arrives during helpWith makes the count
    // differ, so the wait below returns at once instead of missing it.
    int offers = mOfferCount;
    if (scheduler) {
      lock.unlock();
      bool hasHelped = scheduler->helpWith(*this);
      lock.lock();
      // The deadline is looked at between calls of helpWith, not during one.
      if (hasHelped && (!deadline || std::chrono::steady_clock::now() < *deadline)) continue;
    }
    auto isWorthALook = [&] { return mLeader || isFinal(mState) || mOfferCount != offers; };
    if (!deadline)
      mChanged.wait(lock, isWorthALook);
    else if (!mChanged.wait_until(lock, *deadline, isWorthALook))
      return false;
  }
  lock.unlock();
  // The deadline is a point in time, so the wait for the leader uses only what is left of it.
  return mLeader ? mLeader.load()->waitUntil(deadline) : true;
}

// The rest is called by the scheduler.

void Task::beginFor(Task* parent) {
  int state = New;
  if (!mState.compare_exchange_strong(state, Waiting)) KESTAL_STOP();
  // The 1 stands for the task's own run and each child adds one: with two children the count is 3,
  // and the task ends at the third finishOne.
  mUnfinishedCount = 1;
  if (!parent) return;
  ++parent->mUnfinishedCount;
  // The child keeps its parent alive until it has finished or been given up.
  mParent = parent->sharedFromThis();
}

// One step under the mutex: whoever gains interest in the task just then sees it run or given up.
bool Task::startOrGiveUp(bool mayRun) {
  SharedPtr<Task> parent;
  {
    std::lock_guard lock(mMutex);
    bool runs = mayRun && isValidForExecution();
    mState = runs ? Running : GivenUp;
    if (runs) return true;
    parent = std::move(mParent);
    mChanged.notify_all();
  }
  tellEnd();
  // A task given up still counts as finished for its parent, which could otherwise never reach 0.
  finishOne(std::move(parent));
  return false;
}

void Task::goOnWith(Task& next) {
  // A task that led itself would send getState round without end; a leader once set stays.
  if (&next == this || next.mLeader) return;
  std::lock_guard lock(next.mMutex);
  // The owning reference is set before mLeader, because getState follows the plain pointer without
  // taking the mutex.
  next.mLeaderOwner = sharedFromThis();
  next.mLeader = this;
  next.mChanged.notify_all();
}

// Takes one off the count and, at 0, ends the task and goes on with its parent, in a loop rather
// than by recursion. Waiters are woken before tellEnd, so they may return before afterEnd has run.
void Task::finishOne(SharedPtr<Task> task) {
  while (task && --task->mUnfinishedCount == 0) {
    SharedPtr<Task> parent;
    {
      std::lock_guard lock(task->mMutex);
      task->mState = task->mHasFailed ? Failed : Ended;
      parent = std::move(task->mParent);
      task->mChanged.notify_all();
    }
    task->tellEnd();
    task = std::move(parent);
  }
}

// Outside the mutex: whoever hears of it may ask the task.
void Task::tellEnd() {
  try {
    afterEnd();
  } catch (std::exception const&) {}  // as when it fails itself
}

// A task counts as descending from itself. The link to the parent is given up at the end, so a
// finished task descends from nothing else.
bool Task::descendsFrom(Task const& other) const {
  Task const* task = this;
  while (task && task != &other) task = task->mParent.get();
  return task != nullptr;
}

// Goes up through the ancestors too, since a thread waiting for one of them can help with this
// task as well.
void Task::offerToHelpers() {
  for (Task* task = this; task; task = task->mParent.get()) {
    if (task->mHelperCount == 0) continue;
    std::lock_guard lock(task->mMutex);
    ++task->mOfferCount;
    task->mChanged.notify_all();
  }
}

}
