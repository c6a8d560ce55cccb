/*
 * Declares a thread that owns its function and is joined on destruction, with a stack of 1 MiB by
 * default.
 */
#pragma once

#include <pthread.h>

#include "foundation/Function.h"

namespace Kestal {
class Thread : public Noncopyable {
 public:
  explicit Thread(Function<void()>, int64_t stackSize = 1 << 20);
  ~Thread();  // joins
  void start();
  void join();

 private:
  Function<void()> mBody;
  int64_t mStackSize;
  pthread_t mHandle{};
  bool mIsStarted = false;
};
void sleep(int64_t ms);
int getLogicalProcessorCount();
}
