#pragma once

#include <functional>

#include "cinema/Types.h"

void StopAllThreads();                  // ends, waiting: viewport drawing, material previews, editor renders
void OnStopAllThreads(void (*stop)());  // for those who run such threads: called by StopAllThreads, newest first
void GeUpdateUI();                      // redraws windows and views at the next turn
// any thread; runs at the next turn, never inside the call; nobody waits for it
void PostToMainThread(std::function<void()> task);
void RequestDocumentUpdate();  // any thread; the next turn evaluates the active document and tells everybody
using BackgroundHandler = Bool (*)(void* data, Int32 command, Int32 flags);
Bool GeAddBackgroundHandler(BackgroundHandler handler, void* data, Int32 typeClass, Int32 priority);  // 1054118, -10
void RemoveBackgroundHandlers(Int32 typeClass);
