/*
 * Runs a function on a POSIX thread, which unlike std::thread lets the stack size be chosen. start
 * and join may alternate; a repeated call of either does nothing.
 */
#include "kestal/Thread.h"

#include <chrono>
#include <climits>
#include <thread>

#include "kestal/Exception.h"

namespace Kestal {

Thread::Thread(Function<void()> body, int64_t stackSize) : mBody(std::move(body)), mStackSize(stackSize) {}

Thread::~Thread() { join(); }

void Thread::start() {
  if (mIsStarted) return;
  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  // pthreads refuses stacks below PTHREAD_STACK_MIN, so smaller wishes are raised to it.
  pthread_attr_setstacksize(&attributes, std::max<int64_t>(mStackSize, PTHREAD_STACK_MIN));
  auto run = [](void* thread) -> void* {
    static_cast<Thread*>(thread)->mBody();
    return nullptr;
  };
  // The new thread uses this object directly, so the object must stay until join returns; the
  // destructor sees to that.
  int error = pthread_create(&mHandle, &attributes, run, this);
  pthread_attr_destroy(&attributes);
  if (error) throw Exception("The system has no room for another thread");
  mIsStarted = true;
}

void Thread::join() {
  if (!mIsStarted) return;
  pthread_join(mHandle, nullptr);
  mIsStarted = false;
}

void sleep(int64_t ms) { std::this_thread::sleep_for(std::chrono::milliseconds(ms)); }

// The standard library reports 0 when it does not know the count.
int getLogicalProcessorCount() { return std::max(1, int(std::thread::hardware_concurrency())); }

}
