#pragma once

#include <functional>

#include "cinema/String.h"

// Warnings and errors: console lines that go to the standard error, and that the program counts. Any thread.
struct ProblemCounts {
  Int32 warnings = 0, errors = 0;
};
void GePrintWarning(String const& text);
void GePrintError(String const& text);
ProblemCounts CountProblems();  // since the program has started
// Whoever gets them instead of the standard error, on any thread; null: that again.
void ForwardProblems(std::function<void(String const& text, Bool isError)>);
