/*
 * Wraps a host condition variable with a single owner; a moved-from or unallocated object ignores
 * set and clear.
 */
#include "utils/ConditionVariable.h"

#include <utility>

using Interface = maxon::ConditionVariableInterface;

ConditionVariable::ConditionVariable() : mVariable(Interface::Alloc()) {}
ConditionVariable::ConditionVariable(ConditionVariable&& other) noexcept
    : mVariable(std::exchange(other.mVariable, nullptr)) {}
ConditionVariable& ConditionVariable::operator=(ConditionVariable&& other) noexcept {
  if (this == &other) return *this;
  Interface::Free(mVariable);
  mVariable = std::exchange(other.mVariable, nullptr);
  return *this;
}
ConditionVariable::~ConditionVariable() { Interface::Free(mVariable); }

void ConditionVariable::set() {
  if (mVariable) mVariable->Set();
}
void ConditionVariable::clear() {
  if (mVariable) mVariable->Clear();
}

// The host takes seconds: 50 becomes 0.05.
bool ConditionVariable::wait(int ms) { return wait(maxon::TimeValue::Seconds(ms * 0.001)); }

bool ConditionVariable::wait(maxon::TimeValue const& limit) {
  // Without a variable of its own it waits on the host's default one; with neither, the answer is
  // true at once. The host's result is inverted, so true means that the limit passed.
  Interface* variable = mVariable ? mVariable : Interface::GetDefault();
  return !variable || !variable->Wait(limit);
}
