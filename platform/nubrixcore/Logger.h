#pragma once

#include "foundation/Function.h"
#include "nubrixcore/Types.h"

namespace Kestal::Nubrix {

// 11, 22 information, 33 status, 44 detail, 55 warning, 66 error
struct LogMsg {
  uint8_t kind = 0;
  String text;
};
struct ErrorMsg {
  struct UserCallback {
    Function<void()> function;
    String label;
  };
  String message;
  int severity = 0;  // 0 warning, 1 error
  int code = 0;      // 0 none, positive: kinds known to the plug-in, 2 bad option, -7 out of memory
  String link;
  Stack<UserCallback> callbacks;
  uint32_t flags = 0;  // bit 0: set by the plug-in for code 10001
};
// virtual operations in this order
class ILogger {
 public:
  virtual ~ILogger() = default;
  virtual void logMsg(LogMsg const&) = 0;
  virtual void logErrorMsg(ErrorMsg const&) = 0;
  virtual void renderPhaseChange(RenderPhase) = 0;  // at every change
};
template<class Interface> class BaseLogger : public Interface {
 protected:
  uint8_t mState = 0;
};

}
