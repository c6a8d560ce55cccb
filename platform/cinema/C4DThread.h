#pragma once

#include <memory>

#include "cinema/Types.h"

// What every thread has in common: it can be asked to break, and waited for. Only a C4DThread makes one.
class BaseThread {
 public:
  Bool TestBreak() const;      // End was called, TestDBreak answers true, or the host stops
  void End(Bool wait = true);  // asks for a break; wait: until Main has returned
  Bool IsRunning() const;      // from Start until Main has returned

 private:
  friend class C4DThread;
  struct State;
  BaseThread();
  ~BaseThread();
  std::unique_ptr<State> const mState;
};

// A thread whose work is Main. It may be started any number of times, also right after End. A class whose Main uses its
// own members calls End in its own destructor: when this one runs, those members are gone.
class C4DThread : public BaseThread {
 public:
  C4DThread();
  virtual ~C4DThread();  // End(true)
  virtual void Main() = 0;
  virtual char const* GetThreadName();  // "C4DThread"; read once per start
  virtual Bool TestDBreak();            // false
  // 1 asynchronous, 0 on the caller; 0 normal, 1001, 1002 lower; false: runs already or no thread to be had
  Bool Start(Int32 mode = 1, Int32 priority = 0);
};
BaseThread* GetCurrentThread();  // null on the main thread and on foreign threads
Int32 GetCurrentThreadId();      // unique for every thread of the process, never -1
Bool GeIsMainThread();
void GeSleep(Int32 ms);  // 10 to 100 ms polls are common: keep it within 2 ms
