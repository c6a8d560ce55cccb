#include "renderer/GlobalRenderInterface.h"

#include <atomic>

#include "plugin/Plugin.h"
#include "renderer/RenderSession.h"

namespace Kestal::Nubrix {

static std::atomic<int> gHostRenders{0};  // that this renderer takes part in

bool GlobalRenderInterface::registerPlugin() { return true; }
void GlobalRenderInterface::unregisterPlugin() {}

SharedPtr<RenderSession> GlobalRenderInterface::getSession() { return getNubrixPlugin()->globalSession; }

int GlobalRenderInterface::getRunningState() { return gHostRenders > 0 ? int(RenderingCheckFlag::HostRender) : 0; }

void GlobalRenderInterface::notifyRenderingState(RenderNotificationData const& data) {
  gHostRenders += data.start ? 1 : -1;
}

}
