#include "renderer/GlobalRenderInterface.h"

#include <atomic>

#include "cinema/MultipassBitmap.h"
#include "cinema/RenderData.h"
#include "cinema/RenderDocument.h"
#include "dialogs/WxFrameBuffer.h"
#include "plugin/Plugin.h"
#include "renderer/RenderSession.h"
#include "renderer/RenderVP.h"
#include "utils/Logging.h"
#include "utils/RenderSettingsParameters.h"

namespace Kestal::Nubrix {

namespace {

using Interface = GlobalRenderInterface;

Guarded<Interface::RunningPicture> gPicture;
std::atomic<int> gHostRenders{0};  // that this renderer takes part in

// Renders the copy of a document, and frees it.
class RenderCall final : public C4DThread {
 public:
  ~RenderCall() override { End(true); }
  bool start(BaseDocument& copy, Flags<Interface::StartFlag> flags) {
    gPicture.access()->flags = flags;
    mDocument = &copy;
    return Start();
  }
  char const* GetThreadName() override { return "VfbRenderThread"; }
  void Main() override;

 private:
  BaseDocument* mDocument = nullptr;
};
AutoPtr<RenderCall> gCall;  // main thread

void RenderCall::Main() {
  BaseContainer const settings = mDocument->GetActiveRenderData()->GetData();
  Int32 const width = settings.GetInt32(RenderSettingsParameter::Width),
              height = settings.GetInt32(RenderSettingsParameter::Height);
  if (MultipassBitmap* bitmap = MultipassBitmap::Alloc(width, height, ColourMode::RgbaFloat)) {
    gPicture.access()->bitmap = bitmap;
    RenderDocument(mDocument, settings, nullptr, nullptr, bitmap,
                   RENDERFLAGS::ExternalRender | RENDERFLAGS::NoDocumentClone, this);
    gPicture.access()->bitmap = nullptr;
    MultipassBitmap::Free(bitmap);
  }
  BaseDocument::Free(mDocument);
}

}

bool Interface::registerPlugin() {
  gCall = makeAutoPtr<RenderCall>();
  return true;
}

void Interface::unregisterPlugin() { gCall.reset(); }

// --- start ---

// Only interactive renders into the frame-buffer window are built yet.
bool Interface::startRendering(Flags<StartFlag> flags) {
  if (getRunningState() && !(flags.has(StartFlag::Restart) && cancelRendering(StopFlag::Wait))) return false;
  BaseDocument* const document = GetActiveDocument();
  if (!document || !flags.has(StartFlag::Interactive) || flags.has(StartFlag::Viewport)) return false;
  if (!getNubrixPlugin()->isUiAllowed()) {
    reportError("Interactive rendering needs a host with windows.");
    return false;
  }

  InteractiveHandler& handler = getNubrixPlugin()->globalSession->interactiveHandler;
  BaseDocument* copy = handler.cloneDocument(*document);
  if (!copy) return false;
  using Rendering = RenderSessionFlag;
  RenderVP::attachRenderingFlags(
      copy, Flags(Rendering::FinalRender) | Rendering::Interactive | Rendering::FrameBufferWindow, nullptr);
  WxFrameBuffer::getInstance()->open();
  if (gCall->start(*copy, flags)) return true;
  handler.onRenderStopped();
  BaseDocument::Free(copy);
  return false;
}

bool Interface::resumeLastRender(Flags<StartFlag>) { return false; }
bool Interface::resumeRenderFromFile(Flags<StartFlag>, Io::Path const&) { return false; }
bool Interface::resumeRenderFromFile(Flags<StartFlag>) { return false; }

// --- stop ---

bool Interface::cancelRendering(Flags<StopFlag> flags) {
  bool const wait = flags.has(StopFlag::Wait);
  if (gCall && gCall->IsRunning()) {
    getNubrixPlugin()->globalSession->cancelRender(wait);
    gCall->End(wait);
  }
  return !getRunningState();
}

// Not built yet: it ends at once.
bool Interface::tryStopRendering(Flags<StopFlag> flags) { return cancelRendering(flags); }
bool Interface::askForTermination() { return true; }

// --- state ---

int Interface::getRunningState() {
  if (gCall && gCall->IsRunning()) {
    Flags<StartFlag> const flags = gPicture.access()->flags;
    if (!flags.has(StartFlag::Interactive)) return int(RenderingCheckFlag::FinalRender);
    return int(flags.has(StartFlag::Viewport) ? RenderingCheckFlag::InteractiveViewport
                                              : RenderingCheckFlag::Interactive);
  }
  return gHostRenders > 0 ? int(RenderingCheckFlag::HostRender) : 0;
}

void Interface::notifyRenderingState(RenderNotificationData const& data) { gHostRenders += data.start ? 1 : -1; }
void Interface::notifyDocumentClone(BaseDocument*) {}

SharedPtr<RenderSession> Interface::getSession() { return getNubrixPlugin()->globalSession; }

SharedPtr<RenderSession> Interface::getInteractiveSession() {
  SharedPtr<RenderSession> const session = getSession();
  return session && session->isInteractive() && session->isRendering() ? session : SharedPtr<RenderSession>();
}

Guarded<Interface::RunningPicture>::Access Interface::accessPicture() { return gPicture.access(); }
MultipassBitmap* Interface::cloneMultipassBitmap(BaseThread*, Flags<CloneBitmapFlag>) { return nullptr; }

}
