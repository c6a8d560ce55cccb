/*
 * Waits on its own thread for a delay, a condition or both, then runs the callback. Callers and
 * thread talk through the atomic mState: restart puts a request in, and main swaps it for TAKEN
 * and, when no new delay has come, for ENDING before it returns. mWake cuts a wait short, and
 * mLock is held around the callback so that others can tell whether it is running or keep it from
 * starting. Cancelling sets the thread's break flag, which main tests at each look and again under
 * mLock.
 */
#include "utils/DelayedExecutionThread.h"

#include <algorithm>

#include "kestal/Exception.h"
#include "kestal/Timer.h"

namespace Kestal::Nubrix {

namespace {
// Values of the request word besides "run after n ms".
constexpr int TAKEN = -1, ENDING = -2, ASK_AGAIN = -3;
// Longest single wait: without a condition, a delay of 120 ms is looked at near 0, 50, 100 and 150
// ms, and the callback runs at the last.
constexpr int POLL_MS = 50;
}

// Takes over the callback, condition and pending request but no running thread, so the source must
// be idle.
DelayedExecutionThread::DelayedExecutionThread(DelayedExecutionThread&& other)
    : mCallback(std::move(other.mCallback)),
      mCondition(std::move(other.mCondition)),
      mState(other.mState.exchange(0)),
      mWaitFor(other.mWaitFor),
      mWake(std::move(other.mWake)) {}

DelayedExecutionThread::~DelayedExecutionThread() { tryCancel(true); }

void DelayedExecutionThread::setCallback(Function<void()> callback) { mCallback = std::move(callback); }

void DelayedExecutionThread::setCondition(Function<int()> condition, WaitFor waitFor) {
  mCondition = std::move(condition);
  mWaitFor = waitFor;
}

void DelayedExecutionThread::start() {
  mThread.owner = this;
  mWake.clear();
  mThread.Start();
}

int DelayedExecutionThread::restart(int delayMs, bool retarget) {
  int const target = delayMs < 0 ? ASK_AGAIN : delayMs;
  if (mThread.IsRunning()) {
    std::unique_lock lock(mLock, std::defer_lock);
    if (retarget) lock.lock();
    int const former = mState.exchange(target);
    mWake.set();
    // ENDING means that main has made its last look at mState, so the thread has to finish and be
    // started anew.
    if (former != ENDING) {
      // mLock is held, so the callback is not running; one that is already due finds mSkip and
      // goes back to waiting.
      if (retarget) mSkip = true;
      return former;
    }
    if (retarget) lock.unlock();
    mThread.End(true);  // it is on its way out and takes no request any more
  }
  if (target == ASK_AGAIN) return mState;
  int const former = mState.exchange(target);
  start();
  return former;
}

void DelayedExecutionThread::tryCancel(bool wait) {
  if (!mThread.IsRunning()) return;
  mThread.End(false);
  // Comes after the break flag: main clears mWake before it tests the flag, so the reverse order
  // could lose the wake-up.
  mWake.set();
  if (wait) mThread.End(true);
}

int DelayedExecutionThread::cancelAndReset() {
  tryCancel(true);
  mCallback = {};
  mCondition = {};
  mWaitFor = WaitFor::DelayOrCondition;
  return mState.exchange(0);
}

bool DelayedExecutionThread::executeImmediately(ImmediateExecution mode) {
  if (!mThread.IsRunning()) {
    if (mCallback) mCallback();
    return true;
  }
  switch (mode) {
    case ImmediateExecution::SkipIfBusy:
    case ImmediateExecution::CancelIfBusy: {
      std::unique_lock lock(mLock, std::try_to_lock);
      if (!lock) {
        if (mode == ImmediateExecution::CancelIfBusy) tryCancel(true);
        return false;
      }
      // Done with mLock held, so the thread cannot enter the callback before it finds the break.
      tryCancel(false);
      break;
    }
    case ImmediateExecution::WaitIfBusy:
      tryCancel(false);
      break;
    default:
      KESTAL_STOP();
  }
  mThread.End(true);
  std::lock_guard lock(mLock);
  if (mCallback) mCallback();
  return true;
}

void DelayedExecutionThread::main() {
  while (true) {
    // Wait until the delay, the condition or both say that it is time.
    Timer timer;
    int64_t deadline = 0, nextAsk = 0;
    bool ready = false;
    while (true) {
      mWake.clear();  // before looking, so that it wakes for all that comes later
      if (mThread.TestBreak()) return;
      int64_t const now = timer.getElapsed();
      int const request = mState.exchange(TAKEN);
      if (request >= 0) deadline = now + request;
      if (request >= 0 || request == ASK_AGAIN) ready = false;
      if (request == 0 || request == ASK_AGAIN) nextAsk = now;

      if (mCondition && !ready && nextAsk <= now) {
        mSkip = false;
        int const delay = mCondition();
        ready = delay <= 0;
        nextAsk = now + delay;
      }
      bool const isOver = deadline <= now;
      if (mWaitFor == WaitFor::DelayOrCondition ? isOver || ready : isOver && ready) break;
      int64_t const untilAsk = mCondition && !ready ? nextAsk - now : POLL_MS;
      // A signal instead of a timeout makes a condition that is not ready be asked again at once.
      if (!mWake.wait(int(std::clamp<int64_t>(untilAsk, 1, POLL_MS)))) nextAsk = 0;
    }

    {
      std::lock_guard lock(mLock);
      if (mThread.TestBreak()) return;
      if (mSkip.exchange(false)) continue;
      if (mCallback) mCallback();
    }
    if (mThread.TestBreak()) return;
    // The exchange fails if a new delay arrives in between, and the outer loop then serves it; a
    // request only to ask again lapses, as the callback has just had its turn.
    for (int state = mState; state == TAKEN || state == ASK_AGAIN;)
      if (mState.compare_exchange_weak(state, ENDING)) return;
  }
}

}
