#pragma once

#include "cinema/C4DThread.h"
#include "foundation/AutoPtr.h"
#include "foundation/Stack.h"
#include "kestal/Locks.h"

namespace Kestal::Nubrix {

// Frees host threads handed to it once they have finished, one per pass.
class ThreadDeleter : public C4DThread {
 public:
  ~ThreadDeleter() override;
  template<class T> void registerThread(AutoPtr<T> thread) { addThread(AutoPtr<C4DThread>(thread.release())); }
  void Main() override;
  char const* GetThreadName() override { return "ThreadDeleter"; }

 private:
  void addThread(AutoPtr<C4DThread>);
  Stack<AutoPtr<C4DThread>> mThreads;
  bool mActive = false;  // the thread will look at the list again
  SimpleLock mLock;      // guards both
};

}
