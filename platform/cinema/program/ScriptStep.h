#pragma once

#include <string>

#include "cinema/program/ExitCode.h"
#include "cinema/program/Watchdog.h"

// Run Python on a thread of its own, while the main loop turns.
int RunScriptFile(std::string const& file, Watchdog& watchdog);
int RunScript(std::string const& source, std::string const& name, Watchdog& watchdog);
