#pragma once

#include <atomic>

#include "cinema/C4DThread.h"
#include "foundation/Function.h"
#include "foundation/SharedPtr.h"
#include "kestal/Locks.h"
#include "utils/ConditionVariable.h"

namespace Kestal::Nubrix {

// Runs a callback on a host thread of its own, after a delay, when a condition allows it, or both. Can be re-armed,
// cancelled, or made to run the callback at once on the caller's thread.
class DelayedExecutionThread {
 public:
  enum class WaitFor : int { DelayOrCondition = 0, DelayAndCondition = 1 };
  enum class ImmediateExecution : int { SkipIfBusy = 0, CancelIfBusy = 1, WaitIfBusy = 2 };

  DelayedExecutionThread() = default;
  DelayedExecutionThread(DelayedExecutionThread&&);
  ~DelayedExecutionThread();

  // Not while the thread runs. A condition answers <= 0 for ready, n > 0 for "ask again in n ms".
  void setCallback(Function<void()>);
  void setCondition(Function<int()>, WaitFor);
  template<class Parent> void setCallback(void (Parent::*callback)(), SharedPtr<Parent> const& parent) {
    setCallback([weak = WeakPtr<Parent>(parent), callback] {
      if (SharedPtr<Parent> alive = weak.lock()) ((*alive).*callback)();
    });
  }
  template<class Parent> void setCondition(int (Parent::*condition)(), WaitFor mode, SharedPtr<Parent> const& parent) {
    setCondition(
        [weak = WeakPtr<Parent>(parent), condition] {
          SharedPtr<Parent> alive = weak.lock();
          return alive ? ((*alive).*condition)() : 0;
        },
        mode);
  }

  void start();
  int restart(int delayMs, bool retarget);  // delay < 0: only ask the condition again
  void askAgain() { mWake.set(); }          // the condition, whose answer may be another now; keeps all requests
  void tryCancel(bool wait);
  int cancelAndReset();
  bool executeImmediately(ImmediateExecution);

 private:
  class ThreadImplementation : public C4DThread {
   public:
    void Main() override { owner->main(); }
    char const* GetThreadName() override { return "DelayedExecutionThread"; }
    DelayedExecutionThread* owner = nullptr;  // set before each start
  };
  void main();

  ThreadImplementation mThread;
  Function<void()> mCallback;
  Function<int()> mCondition;
  std::atomic<int> mState{0};
  std::atomic<bool> mSkip{false};
  WaitFor mWaitFor = WaitFor::DelayOrCondition;
  SimpleLock mLock;         // held while the callback runs
  ConditionVariable mWake;  // ends a wait: look again
};

}
