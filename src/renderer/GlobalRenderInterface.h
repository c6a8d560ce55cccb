#pragma once

#include "cinema/NodeMessages.h"
#include "foundation/SharedPtr.h"
#include "nubrix/Forward.h"
#include "plugin/BasePlugin.h"

namespace Kestal::Nubrix {

// Starts and stops renders for the plug-in's own windows and commands. Starting is not built yet: every render is the
// host's.
class GlobalRenderInterface : public CustomNubrixPlugin {
 public:
  enum class RenderingCheckFlag : int {
    FinalRender = 1,
    Interactive = 2,
    InteractiveViewport = 4,
    TeamRender = 8,
    HostRender = 16,  // not started here
    Any = 31
  };
  static bool registerPlugin();
  static void unregisterPlugin();
  static SharedPtr<RenderSession> getSession();
  static int getRunningState();  // one of the flags, 0 while nothing renders
  static bool isRunning(Flags<RenderingCheckFlag> kinds) {
    return bool(Flags<RenderingCheckFlag>(getRunningState()) & kinds);
  }
  static void notifyRenderingState(RenderNotificationData const&);
  static void redrawInteractiveViewport() {}  // no view shows a render yet
};

}
