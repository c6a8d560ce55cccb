/*
 * Measures intervals and calls functions periodically. A single alarm thread serves the repeated
 * callbacks: it sleeps until the earliest due time and runs short actions, which pass the real
 * call on to the main thread or a worker and enter the next alarm. The alarms share the State of
 * their RepeatedCallback, so they may outlive it. A round number in that State tells outdated
 * alarms and calls to do nothing.
 */
#include "kestal/Timer.h"

#include <chrono>
#include <condition_variable>
#include <functional>
#include <map>
#include <memory>
#include <thread>

#include "kestal/MainThread.h"
#include "kestal/Scheduler.h"

namespace Kestal {

namespace {

using Clock = std::chrono::steady_clock;

constexpr int64_t NANOSECONDS_PER_MS = 1000000;

int64_t getNanoseconds() {
  return std::chrono::duration_cast<std::chrono::nanoseconds>(Clock::now().time_since_epoch()).count();
}

// One thread that calls short functions when they are due. It lives as long as the process.
class Alarm {
 public:
  static Alarm& get() {
    // Never deleted, because the detached thread goes on using it.
    static auto* alarm = new Alarm;
    return *alarm;
  }

  void add(Clock::time_point due, std::function<void()> action) {
    {
      std::lock_guard lock(mMutex);
      mActions.emplace(due, std::move(action));
    }
    mChanged.notify_one();
  }

 private:
  Alarm() {
    std::thread([this] { run(); }).detach();
  }

  void run() {
    std::unique_lock lock(mMutex);
    while (true) {
      if (mActions.empty()) {
        // Waking without cause does no harm, here or below: the loop looks at the map afresh. That
        // also lets a newly added earlier action shorten the wait.
        mChanged.wait(lock);
        continue;
      }
      Clock::time_point due = mActions.begin()->first;
      if (Clock::now() < due) {
        mChanged.wait_until(lock, due);
        continue;
      }
      std::function<void()> action = std::move(mActions.extract(mActions.begin()).mapped());
      // The action may add the next alarm, which takes this mutex.
      lock.unlock();
      action();
      // Destroys what the action holds while the mutex is still free; at the end of the block it
      // would be held again.
      action = nullptr;
      lock.lock();
    }
  }

  std::mutex mMutex;
  std::condition_variable mChanged;
  std::multimap<Clock::time_point, std::function<void()>> mActions;
};

class CallbackTask : public Task {
 public:
  explicit CallbackTask(std::function<void()> callback) : mCallback(std::move(callback)) {}
  SharedPtr<Task> process() override {
    mCallback();
    return {};
  }

 private:
  std::function<void()> mCallback;
};

}

Timer::Timer(int64_t intervalMs, int flags) : mStart(getNanoseconds()), mInterval(intervalMs), mFlags(flags) {}

// An atomic cannot be copied by default. The copy runs on from the same start.
Timer::Timer(Timer const& other) : mStart(other.mStart.load()), mInterval(other.mInterval), mFlags(other.mFlags) {}

Timer& Timer::operator=(Timer const& other) {
  mStart = other.mStart.load();
  mInterval = other.mInterval;
  mFlags = other.mFlags;
  return *this;
}

// Without Periodic the answer stays yes until reset. With it the new interval begins at the moment
// of the check: 100 ms asked about at 250 is next over at 350, and missed intervals are not made
// up.
bool Timer::check() {
  int64_t start = mStart, now = getNanoseconds();
  if (now - start < mInterval * NANOSECONDS_PER_MS) return false;
  // Of several threads that ask at once, one gets the yes.
  return !(mFlags & Periodic) || mStart.compare_exchange_strong(start, now);
}

int64_t Timer::getElapsed() const { return (getNanoseconds() - mStart) / NANOSECONDS_PER_MS; }
void Timer::reset() { mStart = getNanoseconds(); }
int64_t Timer::getInterval() const { return mInterval; }

struct RepeatedCallback::State {
  enum Mode : int { OnMainThread = 0, OnWorker = 1 };

  Function<void()> callback;
  int mode;
  std::atomic<int> round{0};  // counts starts and stops: an alarm of an earlier round does nothing
  std::atomic<bool> isCallPending{false};

  // Enters one alarm, which enters the next one itself, so the chain ends at the first alarm that
  // finds another round. A tick whose predecessor is still pending posts nothing but keeps the
  // chain going. The next period counts from when the alarm ran, so delays do not pile up into a
  // burst.
  static void scheduleNext(SharedPtr<State> const& state, int round, std::chrono::milliseconds period) {
    Alarm::get().add(Clock::now() + period, [state, round, period] {
      if (state->round != round) return;
      if (!state->isCallPending.exchange(true)) post(state, round);
      scheduleNext(state, round, period);
    });
  }

  static void post(SharedPtr<State> const& state, int round) {
    // Over when the call is gone, also when it never ran: its scheduler may have been shut down.
    std::shared_ptr<void> pending(nullptr, [state](void*) { state->isCallPending = false; });
    auto call = [state, round, pending = std::move(pending)] {
      // Checked again because stop or a new start may have come while the call was queued.
      if (state->round == round) state->callback();
    };
    if (state->mode == OnMainThread)
      executeInMainThread(std::move(call));
    else
      Scheduler::defaultInstance()->submit(makeSharedPtr<CallbackTask>(std::move(call)), TaskPriority::Normal,
                                           TaskNesting::Independent);
  }
};

RepeatedCallback::RepeatedCallback(Function<void()> callback, int mode) : mState(makeSharedPtr<State>()) {
  mState->callback = std::move(callback);
  mState->mode = mode;
}

RepeatedCallback::~RepeatedCallback() { stop(); }

void RepeatedCallback::start(int64_t periodMs) {
  // Raising the round also retires the chain of an earlier start. The minimum of 1 ms keeps the
  // alarm thread from spinning on a period of 0.
  State::scheduleNext(mState, ++mState->round, std::chrono::milliseconds(std::max<int64_t>(periodMs, 1)));
}

// Prevents calls that have not begun; one that is already running goes on.
void RepeatedCallback::stop() { ++mState->round; }

}
