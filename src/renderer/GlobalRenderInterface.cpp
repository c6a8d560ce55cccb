#include "renderer/GlobalRenderInterface.h"

#include <atomic>

#include "cinema/MultipassBitmap.h"
#include "plugin/Plugin.h"
#include "renderer/RenderSession.h"

namespace Kestal::Nubrix {

static std::atomic<int> gHostRenders{0};  // that this renderer takes part in
static Guarded<GlobalRenderInterface::RunningPicture> gPicture;

bool GlobalRenderInterface::registerPlugin() { return true; }
void GlobalRenderInterface::unregisterPlugin() {}

// Not built yet: every render is the host's.
bool GlobalRenderInterface::startRendering(Flags<StartFlag>) { return false; }
bool GlobalRenderInterface::resumeLastRender(Flags<StartFlag>) { return false; }
bool GlobalRenderInterface::resumeRenderFromFile(Flags<StartFlag>, Io::Path const&) { return false; }
bool GlobalRenderInterface::resumeRenderFromFile(Flags<StartFlag>) { return false; }
bool GlobalRenderInterface::cancelRendering(Flags<StopFlag>) { return !getRunningState(); }
bool GlobalRenderInterface::tryStopRendering(Flags<StopFlag>) { return !getRunningState(); }
bool GlobalRenderInterface::askForTermination() { return true; }
MultipassBitmap* GlobalRenderInterface::cloneMultipassBitmap(BaseThread*, Flags<CloneBitmapFlag>) { return nullptr; }
void GlobalRenderInterface::notifyDocumentClone(BaseDocument*) {}

Guarded<GlobalRenderInterface::RunningPicture>::Access GlobalRenderInterface::accessPicture() {
  return gPicture.access();
}

SharedPtr<RenderSession> GlobalRenderInterface::getSession() { return getNubrixPlugin()->globalSession; }

SharedPtr<RenderSession> GlobalRenderInterface::getInteractiveSession() {
  SharedPtr<RenderSession> const session = getSession();
  return session && session->isInteractive() && session->isRendering() ? session : SharedPtr<RenderSession>();
}

int GlobalRenderInterface::getRunningState() { return gHostRenders > 0 ? int(RenderingCheckFlag::HostRender) : 0; }

void GlobalRenderInterface::notifyRenderingState(RenderNotificationData const& data) {
  gHostRenders += data.start ? 1 : -1;
}

}
