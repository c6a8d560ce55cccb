#pragma once

#include "kestal/Locks.h"

namespace Kestal {

// Data that several threads use. `access` is the only way to it and keeps its lock as long as the result lives: give it
// a name for more than one expression.
template<class T, class Lock = SimpleLock> class Guarded : public Noncopyable {
 public:
  class Access : public Noncopyable {
   public:
    explicit Access(Guarded& guarded) : mGuard(guarded.mLock), mData(guarded.mData) {}
    T& operator*() const& { return mData; }
    T& operator*() const&& = delete;  // its lock would end before a loop over the data
    T* operator->() const { return &mData; }

   private:
    std::lock_guard<Lock> mGuard;
    T& mData;
  };

  Access access() { return Access(*this); }

 private:
  Lock mLock;
  T mData;
};

}
