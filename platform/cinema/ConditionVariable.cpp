/*
 * Implements an event on a mutex, a condition variable and a flag, in memory from the host's
 * allocator. Set raises the flag and wakes the waiters, and it stays up until Clear.
 */
#include "cinema/ConditionVariable.h"

#include <algorithm>
#include <chrono>
#include <new>

#include "cinema/HostInfo.h"
#include "cinema/Memory.h"

namespace maxon {

TimeValue TimeValue::Seconds(Float s) {
  TimeValue value;
  value.mSeconds = s;
  return value;
}

Float TimeValue::GetSeconds() const { return mSeconds; }

ConditionVariableInterface* ConditionVariableInterface::Alloc() {
  void* const block = HostAlloc(sizeof(ConditionVariableInterface));
  return block ? new (block) ConditionVariableInterface : nullptr;
}

void ConditionVariableInterface::Free(ConditionVariableInterface*& condition) {
  if (!condition) return;
  // Undoes the placement new of Alloc: destructor first, then the host's memory. A plain delete
  // would go to the wrong allocator.
  condition->~ConditionVariableInterface();
  HostFree(condition);
  condition = nullptr;
}

ConditionVariableInterface* ConditionVariableInterface::GetDefault() {
  static ConditionVariableInterface shared;
  return GetApiVersion() >= 21000 ? &shared : nullptr;
}

void ConditionVariableInterface::Set() {
  // Changing the flag under the lock keeps a waiter from missing the wake-up between its test and
  // its sleep.
  std::lock_guard guard(mLock);
  mSignalled = true;
  mWake.notify_all();
}

void ConditionVariableInterface::Clear() {
  std::lock_guard guard(mLock);
  mSignalled = false;
}

Bool ConditionVariableInterface::Wait(TimeValue const& limit) {
  constexpr Float Year = 365 * 86400;  // keeps "for ever" inside the clock's range; a NaN waits not at all
  Float const seconds = limit.GetSeconds() > 0 ? std::min(limit.GetSeconds(), Year) : 0;
  std::unique_lock guard(mLock);
  // The predicate absorbs spurious wake-ups and returns at once if the flag is already up. A limit
  // of zero just reports the flag.
  return mWake.wait_for(guard, std::chrono::duration<Float>(seconds), [this] { return mSignalled; });
}

}  // namespace maxon
