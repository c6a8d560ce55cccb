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
  enum RunningState : int { Idle = 0, HostRender = 16 };
  static bool registerPlugin();
  static void unregisterPlugin();
  static SharedPtr<RenderSession> getSession();
  static int getRunningState();
  static void notifyRenderingState(RenderNotificationData const&);
};

}
