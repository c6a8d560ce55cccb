#pragma once

#include <atomic>

#include "foundation/Function.h"

namespace Kestal {

// monotonic, runs from construction; copyable; check and reset may race
class Timer {
 public:
  enum Flag : int { Periodic = 1 };
  explicit Timer(int64_t intervalMs = 0, int flags = 0);
  Timer(Timer const&);
  Timer& operator=(Timer const&);
  bool check();  // interval over? with Periodic it restarts itself when it says yes
  int64_t getElapsed() const;
  void reset();
  int64_t getInterval() const;

 private:
  std::atomic<int64_t> mStart;
  int64_t mInterval;
  int mFlags;
};

// Calls a function again and again; the first time after one period. A call that is still running or waiting is never
// joined by a second one.
class RepeatedCallback : public Noncopyable {
 public:
  RepeatedCallback(Function<void()>, int mode);  // 0 on the main thread, 1 on a worker
  ~RepeatedCallback();  // neither this nor stop waits: both may run under a lock that the callback takes, or inside it
  void start(int64_t periodMs);
  void stop();

 private:
  struct State;
  SharedPtr<State> mState;
};

}
