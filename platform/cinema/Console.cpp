/*
 * Sends console lines to a stream or a forwarding function, keeps the latest for reading back, and
 * counts warnings and errors. Printing passes through PrintLine, and one lock guards the kept
 * lines, the stream, the counts and the forwarder. The rest are small helpers for local time,
 * timers and repeatable random numbers, which don't use that lock.
 */
#include "cinema/Console.h"

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <deque>
#include <mutex>

#include "cinema/Problems.h"
#include "cinema/src/HostState.h"

namespace {

constexpr std::size_t KeptLines = 10000;

std::mutex gConsoleLock;
std::deque<String> gConsole;
std::FILE* gStream = stdout;

ProblemCounts gProblems;
std::function<void(String const&, Bool)> gForward;

// Whoever has the lines sent elsewhere wants the problems among them.
void PrintLine(String const& text, std::FILE* standardStream, Int32* counter) try {
  std::string const line = text.ToUtf8() + "\n";
  std::lock_guard guard(gConsoleLock);
  if (counter) ++*counter;
  // A forwarded problem replaces the stream output but is still kept below. The forwarder runs
  // while the lock is held, so it must not print or call other functions here that take the lock.
  if (counter && gForward) {
    // The counter's address tells errors from warnings, so callers have to pass a member of
    // gProblems itself.
    gForward(text, counter == &gProblems.errors);
  } else if (std::FILE* const stream = gStream == stdout ? standardStream : gStream) {
    std::fwrite(line.data(), 1, line.size(), stream);
    std::fflush(stream);
  }
  gConsole.push_back(text);
  // One line was added, so dropping one is enough to hold the limit.
  if (gConsole.size() > KeptLines) gConsole.pop_front();
} catch (std::bad_alloc const&) {
  // Who prints because memory ran out must get to its end.
  std::fputs("There was not enough memory for a message.\n", stderr);
}

}  // namespace

void GePrint(String const& text) { PrintLine(text, stdout, nullptr); }
void GePrintWarning(String const& text) { PrintLine(text, stderr, &gProblems.warnings); }
void GePrintError(String const& text) { PrintLine(text, stderr, &gProblems.errors); }

void ForwardProblems(std::function<void(String const&, Bool)> forward) {
  std::lock_guard guard(gConsoleLock);
  gForward = std::move(forward);
}

ProblemCounts CountProblems() {
  std::lock_guard guard(gConsoleLock);
  return gProblems;
}

// For developers: what it says mostly stands on the console too.
void GeDebugOut(String const& text) {
  // The variable is read on the first call only; setting it later has no effect.
  static bool const isWanted = std::getenv("CINEMA_DEBUG_OUTPUT");
  if (!isWanted) return;
  std::string const line = text.ToUtf8() + "\n";
  std::fwrite(line.data(), 1, line.size(), stderr);
}

void SetConsoleStream(std::FILE* stream) {
  // The stream is not owned here and must stay open until another takes its place.
  std::lock_guard guard(gConsoleLock);
  gStream = stream;
}

std::vector<String> GetConsole() {
  std::lock_guard guard(gConsoleLock);
  return {gConsole.begin(), gConsole.end()};
}

void ClearConsole() {
  std::lock_guard guard(gConsoleLock);
  gConsole.clear();
}

DateTime GetDateTimeNow() {
  std::time_t const now = std::time(nullptr);
  std::tm local{};
  localtime_r(&now, &local);
  // The C library counts years from 1900 and months from 0.
  return {local.tm_year + 1900, local.tm_mon + 1, local.tm_mday, local.tm_hour, local.tm_min, local.tm_sec};
}

String FormatTime(char const* format, DateTime const& time) {
  std::tm parts{};
  parts.tm_year = time.year - 1900;
  parts.tm_mon = time.month - 1;
  parts.tm_mday = time.day;
  parts.tm_hour = time.hour;
  parts.tm_min = time.minute;
  parts.tm_sec = time.second;
  char text[256];
  // strftime returns 0 when the result does not fit into the buffer, which gives an empty string.
  // Weekday and day of the year are not filled in, so formats should keep to date and time of day.
  return String::FromUtf8(text, Int64(std::strftime(text, sizeof text, format, &parts)));
}

// The detour over UInt32 makes the count wrap: 2147483648 comes out as -2147483648. Compare times
// by their unsigned difference.
Int32 GeGetTimer() { return Int32(UInt32(GetHostClock())); }

Float GetTimeValue() {
  return std::chrono::duration<Float>(std::chrono::system_clock::now().time_since_epoch()).count();
}

HostRandom::HostRandom(UInt32 seed) : mState(seed) {}

// SplitMix64: a plain counter, well mixed.
Float HostRandom::Next() {
  UInt64 mixed = mState += 0x9E3779B97F4A7C15u;
  mixed = (mixed ^ (mixed >> 30)) * 0xBF58476D1CE4E5B9u;
  mixed = (mixed ^ (mixed >> 27)) * 0x94D049BB133111EBu;
  mixed ^= mixed >> 31;
  // The shift leaves 53 bits, as many as a double holds exactly, so the largest result is 1 -
  // 2^-53 and never 1.
  return Float(mixed >> 11) * 0x1p-53;
}
