#pragma once

#include "cinema/program/EndRequest.h"
#include "cinema/src/gui/Interface.h"

// While it lives, nothing that is open at the desk is lost when somebody ends the program from outside, or when its
// screen goes: the program saves copies first. An end that comes without a word costs what was done since the last
// copy. Main thread, one at a time.
class DeskGuard {
 public:
  explicit DeskGuard(int copySeconds);  // how often it copies what has changed
  ~DeskGuard();

 private:
  EndRequest const mRequest;
  HostTimer mTimer;  // also turns where a question waits for its answer
};
