#pragma once

#include <cstdio>
#include <vector>

#include "cinema/BaseTime.h"
#include "cinema/String.h"

void GePrint(String const& text);     // one console line; any thread
void GeDebugOut(String const& text);  // one line, shown while the variable CINEMA_DEBUG_OUTPUT is set
void SetConsoleStream(std::FILE*);    // where the lines also go: at first the standard output; null: nowhere
std::vector<String> GetConsole();
void ClearConsole();                                          // read back
DateTime GetDateTimeNow();                                    // local time
String FormatTime(char const* format, DateTime const& time);  // %Y %m %d %H %M %S
Int32 GeGetTimer();                                           // milliseconds, wraps
Float GetTimeValue();                                         // seconds with fraction; seeds
// [0, 1); the same seed repeats the sequence
class HostRandom {
 public:
  explicit HostRandom(UInt32 seed = 0);
  Float Next();

 private:
  UInt64 mState;
};
