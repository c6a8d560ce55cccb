/*
 * Keeps what a test sets up and what it wants to read back: recorded calls, planned faults, faked
 * progress and statistics, and weak references to live cores. The data sits in one TestState
 * behind one lock, while atomic flags beside it answer the common "nothing set" case without
 * locking. A test starts recording or plants a fault or fake first, then lets the core run, then
 * collects the calls.
 */
#include <map>
#include <thread>

#include "nubrixcore/src/basics/CallRecorder.h"

namespace Kestal::Nubrix::Testing {

std::atomic<bool> isRecordingOn{false};

namespace {

struct TestState {
  SimpleLock lock;
  Stack<CoreCall> calls;
  std::map<int, int> faults;  // Fault → how often it still fails
  Optional<Progress> progress;
  std::map<int, int64_t> statistics;
  struct Instance {
    String name;
    WeakPtr<IRenderingCore> core;
  };
  Stack<Instance> instances;
};
// Created on first use and never deleted, so threads that still run while the process exits find a
// valid lock and lists.
TestState& getTestState() {
  static auto* state = new TestState;
  return *state;
}

std::atomic<bool> isRecordOnlyOn{false}, hasFakes{false}, hasFaults{false};

}

// Old calls go before the flag rises, both under the lock, so a recording begins empty.
void startRecording() {
  std::lock_guard guard(getTestState().lock);
  getTestState().calls.clear();
  isRecordingOn = true;
}

// Moves the list out and leaves an empty one in a single locked step, so no call is lost or
// returned twice. Recording stays on.
Stack<CoreCall> takeCalls() {
  std::lock_guard guard(getTestState().lock);
  return std::exchange(getTestState().calls, {});
}

// Does not test isRecordingOn itself. The text is joined before the lock is taken, which keeps the
// locked part short.
void addCall(String const& core, char const* operation, Stack<String> const& arguments) {
  uint64_t thread = std::hash<std::thread::id>()(std::this_thread::get_id());
  String text;
  for (String const& argument : arguments) {
    if (!text.empty()) text << StringView(L", ");
    text << StringView(argument);
  }
  std::lock_guard guard(getTestState().lock);
  getTestState().calls.push_back({core, String::fromAscii(operation), std::move(text), thread});
}

String toArgument(StringView text) { return String(text); }
String toArgument(int64_t number) { return String::fromAscii(std::to_string(number).c_str()); }
String toArgument(double number) {
  char text[32];
  // Six significant digits: 0.25 gives "0.25", 1234567 gives "1.23457e+06".
  std::snprintf(text, sizeof text, "%g", number);
  return String::fromAscii(text);
}
String toArgument(FrameRegion const& region) {
  return toArgument(region.min.x) + " " + toArgument(region.min.y) + " " + toArgument(region.max.x) + " " +
         toArgument(region.max.y);
}
String toArgument(OpaqueHandle const& handle) {
  char text[32];
  std::snprintf(text, sizeof text, "%p", handle.pointer);
  return String::fromAscii(text);
}

void recordOnly(bool isOn) { isRecordOnlyOn = isOn; }
bool isRecordOnly() { return isRecordOnlyOn; }

// Replaces the remaining count instead of adding to it. With times = 2 the next two takeFault
// calls for this fault return true and the third returns false.
void failNext(Fault fault, int times) {
  std::lock_guard guard(getTestState().lock);
  getTestState().faults[int(fault)] = times;
  hasFaults = true;
}

bool takeFault(Fault fault) {
  if (!hasFaults) return false;
  std::lock_guard guard(getTestState().lock);
  // A fault that was never planned gets an entry of 0 here and so counts as used up.
  int& left = getTestState().faults[int(fault)];
  if (left <= 0) return false;
  --left;
  return true;
}

void setProgress(Optional<Progress> progress) {
  std::lock_guard guard(getTestState().lock);
  getTestState().progress = progress;
  // Worked out from both kinds of fake, so removing the progress does not hide statistics that are
  // still faked.
  hasFakes = progress || !getTestState().statistics.empty();
}

void setStatistic(int id, Optional<int64_t> value) {
  std::lock_guard guard(getTestState().lock);
  TestState& state = getTestState();
  if (value)
    state.statistics[id] = *value;
  else
    state.statistics.erase(id);
  hasFakes = state.progress || !state.statistics.empty();
}

Optional<Progress> getFakedProgress() {
  if (!hasFakes) return {};
  std::lock_guard guard(getTestState().lock);
  return getTestState().progress;
}

Optional<int64_t> getFakedStatistic(int id) {
  if (!hasFakes) return {};
  std::lock_guard guard(getTestState().lock);
  auto at = getTestState().statistics.find(id);
  return at == getTestState().statistics.end() ? Optional<int64_t>() : Optional<int64_t>(at->second);
}

void addLiveInstance(String const& name, SharedPtr<IRenderingCore> const& core) {
  std::lock_guard guard(getTestState().lock);
  auto& instances = getTestState().instances;
  // Runs backwards because erasing moves the later entries down; going forwards would skip one.
  for (int i = instances.size(); i-- > 0;)
    if (!instances[i].core.lock()) instances.erase(i);
  instances.push_back({name, core});
}

SharedPtr<IRenderingCore> getLiveInstance(String const& name) {
  std::lock_guard guard(getTestState().lock);
  // An expired entry of the same name does not end the search, so a newer core with that name is
  // still found.
  for (auto const& instance : getTestState().instances)
    if (instance.name == name)
      if (auto core = instance.core.lock()) return core;
  return {};
}

// Expired entries may still be in the list, so its size would be too high.
int getLiveInstanceCount() {
  std::lock_guard guard(getTestState().lock);
  int count = 0;
  for (auto const& instance : getTestState().instances) count += bool(instance.core.lock());
  return count;
}

}
