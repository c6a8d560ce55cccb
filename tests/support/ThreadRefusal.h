#pragma once

#include <pthread.h>

#include <cstddef>

// While it lives, no thread can start: each would get a stack larger than the address space.
class ThreadRefusal {
 public:
  ThreadRefusal() {
    pthread_getattr_default_np(&mFormer);
    pthread_attr_t huge;
    pthread_attr_init(&huge);
    pthread_attr_setstacksize(&huge, std::size_t(1) << 50);
    pthread_setattr_default_np(&huge);
    pthread_attr_destroy(&huge);
  }
  ThreadRefusal(ThreadRefusal const&) = delete;
  ~ThreadRefusal() {
    pthread_setattr_default_np(&mFormer);
    pthread_attr_destroy(&mFormer);
  }

 private:
  pthread_attr_t mFormer;
};
