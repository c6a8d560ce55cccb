#pragma once

#include <functional>
#include <thread>

#include "kestal/Base.h"

namespace Kestal {

// Does one piece of work after the other on a thread of its own, or at once when the system gives no thread. The work
// throws nothing. Whoever owns it calls it on one thread.
class WorkQueue : public Noncopyable {
 public:
  ~WorkQueue() { finish(); }
  void run(std::function<void()> work);
  void finish();  // waits until everything is done

 private:
  std::thread mThread;  // of the newest work, which waits for the one before
};

}
