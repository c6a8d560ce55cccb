#pragma once

#include "foundation/Function.h"

namespace Kestal {
class Thread : public Noncopyable {
 public:
  explicit Thread(Function<void()>, int64_t stackSize = 1 << 20);
  ~Thread();  // joins
  void start();
  void join();
};
void sleep(int64_t ms);
int getLogicalProcessorCount();
}
