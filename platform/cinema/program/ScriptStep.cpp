/*
 * Runs Python source on a second thread while the calling thread keeps pumping the host's main
 * loop. RunScriptFile reads a file and hands its text to RunScript. The two threads share one
 * atomic state: the worker sets it once RunInPython has returned, and the caller polls it until it
 * changes or the watchdog's time is over.
 */
#include "cinema/program/ScriptStep.h"

#include <atomic>
#include <fstream>
#include <iterator>
#include <memory>
#include <thread>

#include "cinema/Host.h"
#include "cinema/PythonLibrary.h"

namespace {

constexpr Int32 Statements = 257;

enum class ScriptState { Runs, Done, Failed };

ScriptState RunInPython(std::string const& source, std::string const& name) {
  PythonLibrary python;
  String const file = String::FromUtf8(name.data(), Int64(name.size()));
  if (python && python.SetVariable("__file__", GeData(file)) &&
      python.Run(String::FromUtf8(source.data(), Int64(source.size())), file, Statements))
    return ScriptState::Done;
  python.PrintError();
  return ScriptState::Failed;
}

}  // namespace

int RunScriptFile(std::string const& file, Watchdog& watchdog) {
  std::ifstream stream(file, std::ios::binary);
  std::string const source{std::istreambuf_iterator<char>(stream), {}};
  // Asked after the reading, because a read error shows in bad() only then. An empty file is no
  // error.
  if (!stream.is_open() || stream.bad()) return Fail(BadArguments, file + " cannot be read");
  return RunScript(source, file, watchdog);
}

int RunScript(std::string const& source, std::string const& name, Watchdog& watchdog) {
  constexpr Int32 Wait = 5;
  if (!StartPython()) return Fail(ScriptFailed, "Python did not start");

  // Shared, for a script that goes on after its time is over.
  auto const state = std::make_shared<std::atomic<ScriptState>>(ScriptState::Runs);
  // The lambda copies both strings as well as the pointer: a detached thread may outlive this call
  // and the caller's strings.
  std::thread script([=] { *state = RunInPython(source, name); });
  while (*state == ScriptState::Runs && !watchdog.IsTimeOver()) Host::Get()->Pump(Wait);
  // Read again after the loop, so a script that ended just as the time ran out still counts as
  // ended.
  if (*state == ScriptState::Runs) {
    script.detach();
    return Fail(Unfinished, "the script did not end in time");
  }
  script.join();
  return *state == ScriptState::Done ? Done : Fail(ScriptFailed, name + " ended with an exception");
}
