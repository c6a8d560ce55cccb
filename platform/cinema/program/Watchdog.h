#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <thread>

// The time limit of the program. Steps end themselves when it is reached. What does not react is ended soon after it: a
// plug-in that hangs must not hang its caller.
class Watchdog {
 public:
  using Clock = std::chrono::steady_clock;

  explicit Watchdog(int seconds);  // 0: there is no limit
  ~Watchdog();
  Watchdog(Watchdog const&) = delete;
  bool IsTimeOver() const { return Clock::now() >= mLimit; }

  // For what brings the picture so far into its file: it may take as long as it needs, and what comes after it gets its
  // time again.
  template<class Work> auto WhileSaving(Work const& work) {
    struct Saving {
      explicit Saving(Watchdog& owner) : watchdog(owner) { watchdog.SetSaving(true); }
      ~Saving() { watchdog.SetSaving(false); }
      Watchdog& watchdog;
    } const saving(*this);
    return work();
  }

 private:
  void Watch();
  void SetSaving(bool isSaving);

  Clock::time_point const mLimit;
  std::mutex mLock;
  std::condition_variable mWake;
  Clock::time_point mEnd;  // of the process
  bool mIsSaving = false, mIsDone = false;
  std::thread mThread;
};
