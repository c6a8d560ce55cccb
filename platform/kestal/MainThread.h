#pragma once

#include "foundation/Function.h"

namespace Kestal {
enum class MainThreadFlag : int { Next = 0, Deferred = 1, Idle = 2 };
void executeInMainThread(Function<void()> const&, MainThreadFlag = MainThreadFlag::Next);
void resetMainThreadId();  // the caller's thread becomes the main thread; before: the one that loaded the library
bool isMainThread();
int processMainThreadTasks();  // runs what is queued now, returns how many; main thread only
}
