/*
 * Polls a locked list of threads and deletes finished ones, until the list is empty; addThread
 * starts it again.
 */
#include "utils/ThreadDeleter.h"

namespace Kestal::Nubrix {

ThreadDeleter::~ThreadDeleter() { End(true); }

void ThreadDeleter::addThread(AutoPtr<C4DThread> thread) {
  std::lock_guard lock(mLock);
  mThreads.push_back(std::move(thread));
  if (mActive) return;
  End(true);  // the last run may still be on its way out
  mActive = Start();
}

void ThreadDeleter::Main() {
  while (!TestBreak()) {
    AutoPtr<C4DThread> finished;
    {
      std::lock_guard lock(mLock);
      for (int i = 0; i < mThreads.size() && !finished; ++i) {
        if (mThreads[i]->IsRunning()) continue;
        finished = std::move(mThreads[i]);
        mThreads.erase(i);
      }
      if (mThreads.empty()) {
        // Cleared under the lock, which this run never takes again, so addThread can wait for its
        // end while holding it.
        mActive = false;
        break;
      }
    }
    finished.reset();
    GeSleep(100);
  }
}

}
