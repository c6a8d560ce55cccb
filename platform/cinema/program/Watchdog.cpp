/*
 * Ends the process when the time limit and 15 more seconds have passed: with a limit of 60 that is
 * second 75. A thread sleeps on a condition variable until then. The two flags and the end time
 * change under one lock, and each change wakes the thread to judge them anew.
 */
#include "cinema/program/Watchdog.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>

#include "cinema/program/ExitCode.h"

namespace {
constexpr std::chrono::seconds Grace(15);
}

Watchdog::Watchdog(int seconds)
    : mLimit(seconds > 0 ? Clock::now() + std::chrono::seconds(seconds) : Clock::time_point::max()),
      mEnd(seconds > 0 ? mLimit + Grace : mLimit) {
  if (seconds > 0) mThread = std::thread([this] { Watch(); });
}

Watchdog::~Watchdog() {
  {
    std::lock_guard guard(mLock);
    mIsDone = true;
  }
  mWake.notify_one();
  if (mThread.joinable()) mThread.join();
}

void Watchdog::Watch() {
  std::unique_lock guard(mLock);
  while (!mIsDone && (mIsSaving || Clock::now() < mEnd)) {
    if (mIsSaving)
      mWake.wait(guard);
    else
      mWake.wait_until(guard, mEnd);
  }
  // _Exit runs no destructors or exit handlers, so a hanging thread cannot hold the process back
  // here.
  if (!mIsDone) std::_Exit(Fail(ExitCode::Unfinished, "the time limit is over"));
}

void Watchdog::SetSaving(bool isSaving) {
  {
    std::lock_guard guard(mLock);
    mIsSaving = isSaving;
    // Only ever moves the end later. Without a limit there is no thread, and the end stays at the
    // clock's maximum.
    if (mThread.joinable()) mEnd = std::max(mEnd, Clock::now() + Grace);
  }
  mWake.notify_one();
}
