/*
 * Shows a modal progress window while a render comes to its end. A timer drives it: each tick
 * calls the pending step, reads the progress of the global session anew, and closes the window
 * once neither is left. Cancel and closing the window both go through AskClose, which stops what
 * is still running.
 */
#include "dialogs/StopRenderDialog.h"

#include "app/Plugin.h"
#include "cinema/HostDialogs.h"
#include "renderer/GlobalRenderInterface.h"
#include "renderer/RenderSession.h"
#include "renderer/utils/CameraHandler.h"

using namespace Kestal::Nubrix;
using Phase = Kestal::Nubrix::RenderPhase;

namespace {

constexpr Int32 PERCENTAGE = 1000, BAR = 1001, CANCEL = 2, REFRESH_MS = 200;

// Empty when the session, its core or the progress itself is missing, which the timer takes as the
// end of the render.
Kestal::Optional<Progress> getProgress() {
  Kestal::SharedPtr<RenderSession> const session = getNubrixPlugin()->globalSession;
  Kestal::SharedPtr<IRenderingCore> const core = session ? session->getCore() : nullptr;
  return core ? core->getStats().getProgress() : Kestal::Optional<Progress>();
}

}

void StopRenderDialog::open(Step const& endPasses) {
  // Other code can run while the modal window is open, so a second call may arrive before the
  // first has returned.
  static bool isOpened = false;
  if (isOpened) return;
  isOpened = true;
  StopRenderDialog(endPasses).Open();
  // The window turned the cursor to busy, and it would otherwise stay so.
  GeShowMouse(Cursor::Arrow);
  isOpened = false;
}

void StopRenderDialog::updateTitle() {
  auto const progress = getProgress();
  // With neither left, the window is about to close and keeps its last title.
  if (progress || mEndPasses)
    SetTitle(progress && progress->phase == Phase::Holding     ? "Waiting for Team Render clients..."
             : progress && progress->phase == Phase::Denoising ? "Denoising..."
             : mEndPasses                                      ? "Ending after this pass..."
                                                               : "");
}

Bool StopRenderDialog::CreateLayout() {
  updateTitle();
  BeginGroup(0, BFH_SCALEFIT | BFV_SCALEFIT, 2, 0);
  AddLabel(PERCENTAGE, BFH_LEFT, {}, GuiPixels(40));
  AddGui(BAR, GuiId::ProgressBar, {}, BFH_SCALEFIT, GuiPixels(300), GuiPixels(12), {});
  EndGroup();
  GeShowMouse(Cursor::Busy);
  return AddOkCancel(CANCEL);
}

Bool StopRenderDialog::InitValues() {
  PutText(PERCENTAGE, "0%");
  SetTimer(REFRESH_MS);
  return true;
}

void StopRenderDialog::Timer(BaseContainer const&) {
  // Once the step answers true it is emptied, so it is not called again and no longer keeps the
  // window open.
  if (mEndPasses && mEndPasses()) mEndPasses = {};
  updateTitle();
  auto const progress = getProgress();
  if (!progress && !mEndPasses) {
    Close(true);
  } else if (progress && (progress->phase == Phase::Denoising || mEndPasses)) {
    // Reached only while denoising or with a step pending. An unknown fraction counts as 0, and
    // percentages are cut off: 0.256 shows 25%.
    float const fraction = progress->fraction ? *progress->fraction : 0;
    constexpr Int32 PROGRESS = FourCC("stat"), IS_ON = 1, FRACTION = 3;
    PutText(PERCENTAGE, IntToString(Int32(100 * fraction)) + "%");
    BaseContainer message(PROGRESS);
    message.SetBool(IS_ON, true);
    message.SetFloat(FRACTION, fraction);
    TellGadget(BAR, message);
  }
}

Bool StopRenderDialog::Message(BaseContainer const& message, BaseContainer& result) {
  constexpr Int32 CURSOR_WANTED = FourCC("cinf"), CURSOR = 1;
  if (message.GetId() != CURSOR_WANTED) return GeModalDialog::Message(message, result);
  // Answers the host's question about the cursor, so that it stays busy over the window.
  result = BaseContainer(1);
  result.SetInt32(CURSOR, Cursor::Busy);
  return true;
}

Bool StopRenderDialog::Command(Int32 id, BaseContainer const& message) {
  if (id != CANCEL) return GeModalDialog::Command(id, message);
  if (AskClose()) Close(false);
  return true;
}

// True while there is something to stop: it is stopped, and the dialog closes with the end of it.
Bool StopRenderDialog::AskClose() {
  Kestal::SharedPtr<RenderSession> const session = getNubrixPlugin()->globalSession;
  auto const progress = getProgress();
  // Relies on the order of the phases: one that comes after Denoising is not stopped here.
  if (session && progress && progress->phase <= Phase::Denoising) {
    // Set before the render is cancelled, so that the flag is already there while it ends.
    session->cameraHandler.getPostProcessing().denoisingCancelled = true;
    session->cancelRender(true);
    CameraPostProcessingProperties::broadcastChanges();
    return true;
  }
  if (mEndPasses) {  // they have yet to begin
    GlobalRenderInterface::cancelRendering({});
    return true;
  }
  GeShowMouse(Cursor::Arrow);
  return false;
}
