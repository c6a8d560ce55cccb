#pragma once

#include <functional>

#include "cinema/Types.h"

void StopAllThreads();  // ends, waiting: viewport drawing, material previews, editor renders
void GeUpdateUI();      // redraws windows and views at the next turn
// any thread; runs at the next turn, never inside the call; nobody waits for it
void PostToMainThread(std::function<void()> task);
using BackgroundHandler = Bool (*)(void* data, Int32 command, Int32 flags);
Bool GeAddBackgroundHandler(BackgroundHandler handler, void* data, Int32 typeClass, Int32 priority);  // 1054118, -10
void RemoveBackgroundHandlers(Int32 typeClass);
