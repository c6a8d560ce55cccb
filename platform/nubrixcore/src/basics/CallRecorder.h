/*
 * Turns calls of the core's interfaces into text for tests: recordCall formats each argument
 * through a toArgument overload and hands the texts to addCall, with the names of core and
 * operation. An argument type without a matching overload fails to compile, whether or not
 * anything records.
 */
#pragma once

#include <atomic>

#include "nubrixcore/testing/CoreTest.h"

namespace Kestal::Nubrix::Testing {

// The renderer's side of CoreTest.h.
extern std::atomic<bool> isRecordingOn;
bool takeFault(Fault);  // true: this call has to fail
bool isRecordOnly();
Optional<Progress> getFakedProgress();
Optional<int64_t> getFakedStatistic(int id);
void addLiveInstance(String const& name, SharedPtr<IRenderingCore> const&);

String toArgument(StringView);
String toArgument(int64_t);
String toArgument(double);
String toArgument(FrameRegion const&);
String toArgument(OpaqueHandle const&);
inline String toArgument(bool flag) { return flag ? String("true") : String("false"); }
// Without this overload an int would convert equally well to int64_t, double and bool, and the
// call would be ambiguous.
inline String toArgument(int number) { return toArgument(int64_t(number)); }
inline String toArgument(float number) { return toArgument(double(number)); }
inline String toArgument(Io::Path const& path) { return path.genericStr(); }
inline String toArgument(Pixel const& size) { return toArgument(size.x) + "x" + StringView(toArgument(size.y)); }
inline String toArgument(Optional<FrameRegion> const& region) { return region ? toArgument(*region) : String("none"); }
void addCall(String const& core, char const* operation, Stack<String> const& arguments);

// Notes a call of the core's interfaces; costs one branch while nothing records.
template<class... A> void recordCall(String const& core, char const* operation, A const&... arguments) {
  // Relaxed is enough, as the flag orders no other memory here; arguments become text only behind
  // it.
  if (isRecordingOn.load(std::memory_order_relaxed)) [[unlikely]]
    addCall(core, operation, Stack<String>{toArgument(arguments)...});
}

}
