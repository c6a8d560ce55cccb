#pragma once

#include "cinema/ConditionVariable.h"

// Owns a host condition variable; without one (none to be had) every wait answers "time ran out".
class ConditionVariable {
 public:
  ConditionVariable();
  ConditionVariable(ConditionVariable&&) noexcept;
  ConditionVariable& operator=(ConditionVariable&&) noexcept;
  ~ConditionVariable();
  void set();
  void clear();
  bool wait(int ms);  // true when the time ran out, false when signalled
  bool wait(maxon::TimeValue const&);

 private:
  maxon::ConditionVariableInterface* mVariable;
};
