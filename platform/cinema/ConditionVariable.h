#pragma once

#include <condition_variable>
#include <mutex>

#include "cinema/Types.h"

namespace maxon {
class TimeValue {
 public:
  static TimeValue Seconds(Float s);
  Float GetSeconds() const;

 private:
  Float mSeconds = 0;
};
// An event that stays signalled until it is cleared. Any thread.
class ConditionVariableInterface {
 public:
  static ConditionVariableInterface* Alloc();
  static void Free(ConditionVariableInterface*&);   // Alloc may give null
  static ConditionVariableInterface* GetDefault();  // shared, never signalled; null in hosts older than R21
  void Set();
  void Clear();                       // signalled until cleared; wakes all waiters
  Bool Wait(TimeValue const& limit);  // true = signalled, false = time ran out

 private:
  ConditionVariableInterface() = default;
  ~ConditionVariableInterface() = default;
  std::mutex mLock;
  std::condition_variable mWake;
  Bool mSignalled = false;
};
}
