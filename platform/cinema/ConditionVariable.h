#pragma once

#include "cinema/Types.h"

namespace maxon {
class TimeValue {
 public:
  static TimeValue Seconds(Float s);
  Float GetSeconds() const;
};
class ConditionVariableInterface {
 public:
  static ConditionVariableInterface* Alloc();
  static void Free(ConditionVariableInterface*&);   // Alloc may give null
  static ConditionVariableInterface* GetDefault();  // shared, never signalled; null in hosts older than R21
  void Set();
  void Clear();                       // signalled until cleared; wakes all waiters
  Bool Wait(TimeValue const& limit);  // true = signalled, false = time ran out
};
}
