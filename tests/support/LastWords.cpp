// A test program that crashes says where. Nobody can repeat a rare crash under a debugger.
#include "support/LastWords.h"

#include <backtrace.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <csignal>
#include <cstdio>
#include <cstdlib>

// Sanitizers show the calls themselves.
extern "C" __attribute__((weak)) void __sanitizer_set_death_callback(void (*)());

namespace {

void (*gWords)() = nullptr;
backtrace_state* gProgram = nullptr;
std::atomic<pid_t> gFailing{0};  // thread

void ignoreProblem(void*, char const*, int) {}

void showLine(char const* name, char const* file, int line) {
  char text[1024];
  int const size = std::snprintf(text, sizeof text, "  %s %s:%d\n", name ? name : "?", file ? file : "?", line);
  [[maybe_unused]] auto const written = write(STDOUT_FILENO, text, std::min<std::size_t>(size, sizeof text - 1));
}

int showCall(void*, uintptr_t address, char const* file, int line, char const* function) {
  auto const showSymbol = [](void*, uintptr_t, char const* name, uintptr_t, uintptr_t) { showLine(name, nullptr, 0); };
  if (file)
    showLine(function, file, line);
  else
    backtrace_syminfo(gProgram, address, showSymbol, ignoreProblem, nullptr);
  return 0;
}

void waitForEnd() {
  while (true) pause();
}

// Allocates nothing, since it may be called amid an allocation.
void tell(int signal) {
  pid_t failing = 0;
  if (gFailing.compare_exchange_strong(failing, gettid())) {
    alarm(60);  // ends the program should this hang
    if (gWords) gWords();
    backtrace_full(gProgram, 0, showCall, ignoreProblem, nullptr);
  } else if (failing != gettid()) {
    waitForEnd();  // the first crash may have brought this one about
  }
  std::signal(signal, SIG_DFL);
  std::raise(signal);
}

[[maybe_unused]] bool const isReady = [] {
  if (__sanitizer_set_death_callback) return false;
  gProgram = backtrace_create_state(nullptr, true, ignoreProblem, nullptr);
  for (int const signal : {SIGABRT, SIGSEGV, SIGBUS, SIGFPE, SIGILL}) std::signal(signal, tell);
  // The other threads go on meanwhile: they must not end the program as if all were well.
  std::atexit([] {
    if (gFailing) waitForEnd();
  });
  return true;
}();

}

void sayAtCrash(void (*words)()) {
  gWords = words;
  if (__sanitizer_set_death_callback) __sanitizer_set_death_callback(words);
}
