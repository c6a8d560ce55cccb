#pragma once

#include "cinema/program/EndRequest.h"
#include "cinema/src/gui/Interface.h"

// While it lives, nothing that is open at the desk is lost when somebody ends the program from outside, or when its
// screen goes: the program saves copies first. Main thread, one at a time.
class DeskGuard {
 public:
  DeskGuard();
  ~DeskGuard();

 private:
  EndRequest const mRequest;
  HostTimer mTimer;  // also turns where a question waits for its answer
};
