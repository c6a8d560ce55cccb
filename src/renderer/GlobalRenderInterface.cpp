#include "renderer/GlobalRenderInterface.h"

#include <atomic>

#include "cinema/MultipassBitmap.h"
#include "cinema/RenderData.h"
#include "cinema/RenderDocument.h"
#include "dialogs/WxFrameBuffer.h"
#include "plugin/Plugin.h"
#include "renderer/InteractiveViewport.h"
#include "renderer/RenderSession.h"
#include "renderer/RenderVP.h"
#include "utils/Logging.h"
#include "utils/RenderSettingsParameters.h"

namespace Kestal::Nubrix {

namespace {

using Interface = GlobalRenderInterface;

Guarded<Interface::RunningPicture> gPicture;
Guarded<WeakPtr<RenderSession>> gViewSession;  // of the running render, when a view shows it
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

void Interface::unregisterPlugin() {
  gCall.reset();
  InteractiveViewport::forget();
}

// --- start ---

// Only interactive renders are built yet.
bool Interface::startRendering(Flags<StartFlag> flags) {
  if (getRunningState() && !(flags.has(StartFlag::Restart) && cancelRendering(StopFlag::Wait))) return false;
  BaseDocument* const document = GetActiveDocument();
  if (!document || !flags.has(StartFlag::Interactive)) return false;
  if (!getNubrixPlugin()->isUiAllowed()) {
    reportError("Interactive rendering needs a host with windows.");
    return false;
  }

  using Rendering = RenderSessionFlag;
  InteractiveHandler::LocalCopy started;
  if (flags.has(StartFlag::Viewport)) {
    BaseDraw* const view = InteractiveViewport::getTarget(true);
    if (view) started = InteractiveHandler::cloneDocumentLocal(*document);
    if (!started.document) return false;
    InteractiveViewport::prepare(*document, *view, *started.session, *started.document,
                                 *started.document->GetActiveRenderData());
    RenderVP::attachRenderingFlags(started.document, Flags(Rendering::Interactive) | Rendering::InteractiveViewport,
                                   nullptr);
    auto const viewSession = gViewSession.access();
    *viewSession = started.session;
  } else {
    started.session = getNubrixPlugin()->globalSession;
    started.document = started.session->interactiveHandler.cloneDocument(*document);
    if (!started.document) return false;
    RenderVP::attachRenderingFlags(
        started.document, Flags(Rendering::FinalRender) | Rendering::Interactive | Rendering::FrameBufferWindow,
        nullptr);
    WxFrameBuffer::getInstance()->open();
  }
  if (gCall->start(*started.document, flags)) return true;
  started.session->interactiveHandler.onRenderStopped();
  BaseDocument::Free(started.document);
  return false;
}

bool Interface::resumeLastRender(Flags<StartFlag>) { return false; }
bool Interface::resumeRenderFromFile(Flags<StartFlag>, Io::Path const&) { return false; }
bool Interface::resumeRenderFromFile(Flags<StartFlag>) { return false; }

// --- stop ---

bool Interface::cancelRendering(Flags<StopFlag> flags) {
  bool const wait = flags.has(StopFlag::Wait);
  if (gCall && gCall->IsRunning()) {
    if (SharedPtr<RenderSession> const session = getSession()) session->cancelRender(wait);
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

SharedPtr<RenderSession> Interface::getSession() {
  if (!isRunning(RenderingCheckFlag::InteractiveViewport)) return getNubrixPlugin()->globalSession;
  auto const session = gViewSession.access();
  return session->lock();
}

SharedPtr<RenderSession> Interface::getInteractiveSession() {
  SharedPtr<RenderSession> const session = getSession();
  return session && session->isInteractive() && session->isRendering() ? session : SharedPtr<RenderSession>();
}

Guarded<Interface::RunningPicture>::Access Interface::accessPicture() { return gPicture.access(); }
MultipassBitmap* Interface::cloneMultipassBitmap(BaseThread*, Flags<CloneBitmapFlag>) { return nullptr; }

}
