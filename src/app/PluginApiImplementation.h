#pragma once

#include "api/NubrixPluginInterface.h"
#include "kestal/Base.h"

namespace Kestal::Nubrix {

// Installs the table of functions for other host plug-ins; false: the host has one already.
bool registerPluginApi();
NubrixPluginApi::Table const& getPluginApiLibrary();

// While a callback of a render runs on this thread: the render waits for it, so a cancel from here must not wait for
// the render.
class CallbackCall : public Noncopyable {
 public:
  CallbackCall() { ++sCount; }
  ~CallbackCall() { --sCount; }
  static bool isRunning() { return sCount > 0; }

 private:
  static inline thread_local int sCount = 0;
};

}
