#include "cinema/MainLoop.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <utility>
#include <vector>

#include "cinema/BaseDocument.h"
#include "cinema/BaseDraw.h"
#include "cinema/C4DThread.h"
#include "cinema/src/HostState.h"
#include "cinema/src/gui/desk/Desk.h"

namespace {

// What other threads leave for the main thread.
std::mutex gWorkLock;
std::condition_variable gWorkArrived;
std::deque<std::function<void()>> gTasks;
Bool gUpdateRequested = false;
std::atomic<Bool> gRedrawRequested{false};

struct BackgroundEntry {
  BackgroundHandler handler;
  void* data;
  Int32 typeClass, priority;
};
std::vector<BackgroundEntry> gBackground;  // highest priority first; main thread
std::vector<void (*)()> gStops;            // main thread

Bool IsWaiting() { return !gTasks.empty() || gUpdateRequested; }

}  // namespace

void PostToMainThread(std::function<void()> task) {
  std::lock_guard guard(gWorkLock);
  gTasks.push_back(std::move(task));
  gWorkArrived.notify_one();
}

void RequestDocumentUpdate() {
  std::lock_guard guard(gWorkLock);
  gUpdateRequested = true;
  gWorkArrived.notify_one();
}

void GeUpdateUI() { gRedrawRequested = true; }
void RedrawViews() {
  if (!gRedrawRequested.exchange(false) || !HasInterface()) return;
  DrawViews(0);
  Desk::Refresh();
}

void WaitForMainThreadWork(Int32 ms) {
  std::unique_lock guard(gWorkLock);
  gWorkArrived.wait_for(guard, std::chrono::milliseconds(ms), IsWaiting);
}

void RunPostedTasks() {
  // Tasks that arrive meanwhile wait for the next turn. One at a time, because a task may turn the loop itself.
  std::unique_lock guard(gWorkLock);
  for (std::size_t count = gTasks.size(); count > 0 && !gTasks.empty(); --count) {
    std::function<void()> task = std::move(gTasks.front());
    gTasks.pop_front();
    guard.unlock();
    task();
    task = nullptr;  // what it holds may post on its way out
    guard.lock();
  }
}

void RunRequestedUpdate() {
  static Bool running = false;
  if (running) return;  // an inner loop never starts an evaluation inside another: the request stays
  {
    std::lock_guard guard(gWorkLock);
    if (!std::exchange(gUpdateRequested, false)) return;
  }
  struct Restore {
    ~Restore() { running = false; }
  } const restore;
  running = true;
  BaseDocument* const document = GetActiveDocument();
  UpdateDocument(document, document ? document->GetInteraction() : EXECUTIONFLAGS{});
}

Bool GeAddBackgroundHandler(BackgroundHandler handler, void* data, Int32 typeClass, Int32 priority) {
  if (!handler) return false;
  auto const place = std::find_if(gBackground.begin(), gBackground.end(),
                                  [&](BackgroundEntry const& entry) { return entry.priority < priority; });
  gBackground.insert(place, {handler, data, typeClass, priority});
  return true;
}

void RemoveBackgroundHandlers(Int32 typeClass) {
  std::erase_if(gBackground, [&](BackgroundEntry const& entry) { return entry.typeClass == typeClass; });
}

void RunBackgroundHandlers() {
  constexpr Int32 IsRunning = 100, StartWork = 102;
  // A handler may remove itself and others: walk a copy, and skip those that are gone.
  auto const isListed = [](BackgroundEntry const& wanted) {
    return std::any_of(gBackground.begin(), gBackground.end(), [&](BackgroundEntry const& entry) {
      return entry.handler == wanted.handler && entry.data == wanted.data;
    });
  };
  for (BackgroundEntry const& entry : std::vector(gBackground))
    if (isListed(entry) && !entry.handler(entry.data, IsRunning, 0)) entry.handler(entry.data, StartWork, 0);
}

void OnStopAllThreads(void (*stop)()) { gStops.push_back(stop); }

void StopAllThreads() {
  if (!GeIsMainThread()) return;
  for (auto stop = gStops.rbegin(); stop != gStops.rend(); ++stop) (*stop)();
}

void ForgetMainThreadWork() {
  gBackground.clear();
  std::deque<std::function<void()>> forgotten;
  std::lock_guard guard(gWorkLock);
  forgotten.swap(gTasks);
  gUpdateRequested = false;
}
