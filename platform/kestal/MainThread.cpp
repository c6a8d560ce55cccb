#include "kestal/MainThread.h"

#include <deque>
#include <thread>

#include "kestal/Environment.h"

namespace Kestal {

namespace {

std::atomic<std::thread::id> mainThreadId = std::this_thread::get_id();  // of the thread that loads the library

// Tasks stay in the queue until their turn, so that a pump inside a task finds those that came after it.
struct MainThreadQueue {
  struct Entry {
    int64_t number;
    MainThreadFlag flag;
    Function<void()> task;
  };

  std::mutex mutex;
  std::deque<Entry> entries;
  int64_t nextNumber = 0;
  int pumpDepth = 0;  // main thread only

  static MainThreadQueue& get() {
    static auto* queue = new MainThreadQueue;
    return *queue;
  }

  // The first task older than number end that is idle work or not; empty when there is none.
  Function<void()> take(int64_t end, bool isIdle) {
    std::lock_guard lock(mutex);
    for (auto entry = entries.begin(); entry != entries.end() && entry->number < end; ++entry) {
      if ((entry->flag == MainThreadFlag::Idle) != isIdle) continue;
      if (entry->flag == MainThreadFlag::Deferred && pumpDepth > 1) continue;
      Function<void()> task = std::move(entry->task);
      entries.erase(entry);
      return task;
    }
    return {};
  }
};

void runMainThreadTask(Function<void()> const& task) {
  auto report = [](char const* text) { DebugLogger(__FILE__, __LINE__, "runMainThreadTask", "MAIN") << text; };
  try {
    task();
  } catch (std::exception const& failure) { report(failure.what()); } catch (...) {
    report("unknown exception");
  }
}

}

void executeInMainThread(Function<void()> const& task, MainThreadFlag flag) {
  if (!task) return;
  MainThreadQueue& queue = MainThreadQueue::get();
  std::lock_guard lock(queue.mutex);
  queue.entries.push_back({queue.nextNumber++, flag, task});
}

void resetMainThreadId() { mainThreadId = std::this_thread::get_id(); }

bool isMainThread() { return mainThreadId.load() == std::this_thread::get_id(); }

int processMainThreadTasks() {
  if (!isMainThread()) return 0;
  MainThreadQueue& queue = MainThreadQueue::get();
  int64_t end;
  {
    std::lock_guard lock(queue.mutex);
    end = queue.nextNumber;
  }

  ++queue.pumpDepth;
  int count = 0;
  for (bool isIdle : {false, true})
    while (Function<void()> task = queue.take(end, isIdle)) {
      runMainThreadTask(task);
      ++count;
    }
  --queue.pumpDepth;
  return count;
}

}
