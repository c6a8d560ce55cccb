// The host's render phases, as the renderer's node answers them on the video-post thread.
#include "cinema/PrefsLib.h"
#include "cinema/RenderData.h"
#include "cinema/RenderDocument.h"
#include "conversion/scene/Conversion.h"
#include "dialogs/WxFrameBuffer.h"
#include "exchange/ExchangeRegister.h"
#include "gui/GlobalPreferences.h"
#include "kestal/MainThread.h"
#include "plugin/Plugin.h"
#include "renderer/RenderParameters.h"
#include "renderer/RenderVP.h"
#include "utils/Logging.h"

using Kestal::Nubrix::getNubrixPlugin;
using Kestal::Nubrix::RenderSession;
using Kestal::Nubrix::RenderSessionFlag;
using Kestal::Nubrix::TeamRender::TeamRenderHandler;
using Callback = RenderSession::RenderCallbackPhase;
using CopyFlag = Kestal::Nubrix::FrameBufferHandler::CopyFlag;
using CopyFlags = Kestal::Flags<CopyFlag>;

namespace {

// The numbers are bit sets: 31 is 30 plus bit 1, and 15 is 31 without bit 16. The loop in
// RenderScene copies with one of the latter two, the last copy after it uses 30.
constexpr CopyFlags EVERYTHING(30), EVERYTHING_PREVIEWED(31), SHOWN_PREVIEWED(15);

bool hasFlag(VideoPostStruct const& call, RENDERFLAGS flag) { return Int32(call.renderFlags) & Int32(flag); }

// A single frame has equal times and is no range: 0 to 0 gives false, 0 to 90 gives true.
bool isFrameRange(BaseContainer const& renderData) {
  constexpr Int32 FIRST = 5017, LAST = 5018;
  return renderData.GetTime(LAST) > renderData.GetTime(FIRST);
}

// The frame-buffer window shows one frame after the other, and nothing keeps them.
void warnOfLostFrames(BaseContainer const& renderData) {
  using namespace Kestal::Nubrix;
  constexpr Int32 SAVE_IMAGE = 5076, IMAGE_FILE = 5041, PREFERENCES_PAGE = 1035133;
  constexpr int WARNING = 0, FRAMES_ARE_OVERWRITTEN = 10003;
  // The switch alone does not count as saving; without a file name the frames still have nowhere
  // to go.
  bool const saved = renderData.GetBool(SAVE_IMAGE) && renderData.GetFilename(IMAGE_FILE).IsSet();
  if (saved || GlobalPreferences::getValue(GlobalPreferences::VfbHistory).GetBool()) return;
  ErrorMsg message{{}, WARNING, FRAMES_ARE_OVERWRITTEN, {}, {}, 0};
  message.callbacks.push_back({[] { PrefsLib::OpenDialog(PREFERENCES_PAGE); }, "Open preferences"});
  logMessage(message);
}

// Copies of the running picture: small and often at first, whole ones less often.
struct CopyIntervals {
  int refresh, full;
  explicit CopyIntervals(RenderSession& session) {
    constexpr int REFRESH_INTERVAL = 118, RARE = 15000;
    refresh = session.isInteractive() ? 1000 : std::max(10, session.settings->get(REFRESH_INTERVAL).toInt());
    // A setting of 200 gives 200 and 5000, 4000 gives 4000 and 20000, 10000 gives 10000 and the
    // upper bound of 30000. Above 15000 the whole copy gets an interval of 1, so in practice it is
    // due at each refresh. A setting of 0 is raised to 10.
    full = session.isInteractive() ? 5000 : refresh > RARE ? 1 : std::max(5000, std::min(5 * refresh, 30000));
  }
};

}

// Phases come in pairs, with open telling the start from the end. A phase without a case here is
// answered with Ok, so the host goes on.
Int32 RenderVP::Execute(BaseVideoPost* videoPost, VideoPostStruct* call) {
  ExchangeRegister::rendererExecute(*call);
  switch (call->phase) {
    case ::RenderPhase::FrameSequence:
      if (call->open) return onFrameSequenceStart(videoPost, call);
      mIsAnimation = false;
      mSession->callRenderCallbaks(1, Callback::SequenceEnded);
      return RenderResult::Ok;
    case ::RenderPhase::SubFrame:
      if (call->open) {
        mSession->beforeFrame(videoPost, call);
        return RenderResult::Ok;
      }
      mSession->reset();
      mSession->ensureParsingAborted();
      // RenderSession::followDocument asks for this state: in an initialised session it then
      // leaves the light mix alone, so frames of one film don't differ in look.
      if (call->subFrame > 0 || call->motionBlurSample > 0 || mIsAnimation)
        mSession->cameraHandler.getPostProcessing().disableByAnimation();
      mSession->afterFrame();
      return RenderResult::Ok;
    case ::RenderPhase::Render:
      return call->open ? onRenderStart(call) : onRenderStop(call);
    case ::RenderPhase::Inner:
      return call->open ? onInnerStart(call) : onInnerStop(call);
    default:
      return RenderResult::Ok;
  }
}

Int32 RenderVP::onFrameSequenceStart(BaseVideoPost* videoPost, VideoPostStruct* call) {
  constexpr int MATERIALS_AND_LIGHTS = 3;
  // A sequence opened again on a living session changes nothing and sends no second
  // SequenceStarted.
  if (mSession->isInitialised()) return RenderResult::Ok;
  BaseContainer const& c = *videoPost->GetDataInstance();
  bool const preview = mRenderingFlags.has(RenderSessionFlag::Preview);
  bool const interactive = mRenderingFlags.has(RenderSessionFlag::Interactive);
  if (!c.GetBool(Kestal::Nubrix::RenderParameters::ConvertForeignNodes, true) && !preview && !interactive &&
      !hasFlag(*call, RENDERFLAGS::NoDocumentClone))
    Conversion::convertScene(call->document, MATERIALS_AND_LIGHTS);

  bool const windowsAllowed = !preview && getNubrixPlugin()->isUiAllowed();
  bool const windowWanted = mRenderingFlags.has(RenderSessionFlag::FrameBufferWindow);
  // Three things must agree: windows are possible at all, somebody asks for one, and neither the
  // flag nor a net render forbids it. initializeRendering swaps the session on this answer.
  mUseFrameBufferWindow = windowsAllowed &&
                          (hasFlag(*call, RENDERFLAGS::PictureViewer) || windowWanted ||
                           mRenderingFlags.has(RenderSessionFlag::FinalRender)) &&
                          !hasFlag(*call, RENDERFLAGS::NoFrameBufferWindow) && !call->netContext;
  BaseContainer const renderData = call->render ? call->render->GetRenderData() : BaseContainer();
  mIsAnimation = isFrameRange(renderData);
  if (windowsAllowed && windowWanted && !interactive && (mIsAnimation || IsTakeRenderRunning()))
    warnOfLostFrames(renderData);

  Int32 const result = initializeRendering(videoPost, call) ? RenderResult::Ok : RenderResult::Failed;
  // The result is held back until the callbacks have run, so they hear of the start after a
  // failure too.
  mSession->callRenderCallbaks(0, Callback::SequenceStarted);
  return result;
}

bool RenderVP::initializeRendering(BaseVideoPost* videoPost, VideoPostStruct* call) {
  // The swap has to come first, because everything below works on mSession, which may be the
  // global session from here on.
  if (mUseFrameBufferWindow) RenderSession::replaceWithGlobalSession(mSession, false);
  // Added before initialize, which takes its log prefix from these flags.
  if (TeamRenderHandler::isTrClient(*call)) mRenderingFlags = mRenderingFlags | RenderSessionFlag::TeamRenderClient;
  if (!mSession->initialize(videoPost, mRenderingFlags, mAttachedContainer, mSourceDocumentMarker, mRenderCameraUuid))
    return false;
  mVolumeData = call->vd;
  return true;
}

Int32 RenderVP::onRenderStart(VideoPostStruct* call) {
  call->vd->SkipHostRender();
  call->vd->StatusSetSpin(false);
  updateStatus("");
  return RenderResult::Ok;
}

Int32 RenderVP::onRenderStop(VideoPostStruct* call) {
  if (call->vd) call->vd->StatusSetSpin(false);
  updateStatus("");
  return RenderResult::Ok;
}

Int32 RenderVP::onInnerStart(VideoPostStruct* call) {
  mVolumeData = call->vd;
  updateStatus("Preparing scene data...");
  call->vd->StatusSetSpin(true);
  mSession->prepareVolumeData();
  if (mSession->isGlobalSession())
    Kestal::executeInMainThread([session = mSession] {
      if (session->isInitialised())
        session->materialPool.getSharedTls().setCurrentThreadId(
            Kestal::Nubrix::AdditionalRenderingThreadId::MainThreadTask);
    });
  mSession->prepareRayObjects();
  Int32 const result = mSession->prepareScene();
  call->vd->StatusSetSpin(false);
  mSession->callRenderCallbaks(0, Callback::ScenePrepared);
  // A result other than zero ends the host's thread as well. False means not to wait for it.
  if (result && call->thread) call->thread->End(false);
  return result;
}

// The actual rendering happens here, and the call returns when the core has ended. The volume data
// may be dropped only afterwards, since RenderScene and abortRendering use it without a test.
Int32 RenderVP::onInnerStop(VideoPostStruct* call) {
  updateStatus("Starting renderer...");
  Int32 const result = RenderScene(call);
  mSession->materialPool.getSharedTls().cleanVds();
  mVolumeData = nullptr;
  return result;
}

void RenderVP::updateProgress() {
  // Read once, so that the test and the calls below see the same pointer even if the member is
  // cleared meanwhile.
  VolumeData* const vd = mVolumeData;
  if (!vd) return;
  constexpr float SMALLEST_SHOWN = 0.00001f;
  float progress = mSession->getProgress();
  // An unknown progress of -1 falls below the limit too: the status spins, and the callbacks get 0
  // instead of -1.
  bool const known = progress >= SMALLEST_SHOWN;
  if (!known) progress = 0;
  vd->StatusSetSpin(!known);
  if (known) vd->StatusSetBar(progress);
  mSession->callRenderCallbaks(progress, Callback::Rendering);
}

void RenderVP::abortRendering() {
  updateStatus("Aborting renderer...");
  mVolumeData.load()->StatusSetSpin(true);
  mSession->cancelRender(true);
}

// Starts the core and looks after it until it ends: progress, copies of the picture, the user's break.
Int32 RenderVP::RenderScene(VideoPostStruct* call) {
  BaseThread* const thread = call->thread;
  // Without a thread nobody can break, and the loop ends only with the core or a failed copy.
  auto isBroken = [&] { return thread && thread->TestBreak(); };
  if (isBroken()) return RenderResult::UserBreak;
  if (!mSession->renderScene(*call)) return RenderResult::Failed;

  CopyIntervals const intervals(*mSession);
  Kestal::Timer refreshTimer(intervals.refresh), fullTimer(intervals.full);
  int const pause = mSession->isInteractive() ? 10 : 50;
  // The pause is the loop's step, so a round left early by continue sleeps as well.
  for (; mSession->isRendering(); GeSleep(pause)) {
    if (isBroken()) {
      abortRendering();
      break;
    }
    updateProgress();
    mSession->updateInteractive(thread);
    if (!refreshTimer.check()) continue;

    // Only the global session alternates. With intervals of 1000 and 5000 roughly one copy in five
    // is whole; other sessions copy everything at each refresh.
    CopyFlags const flags = !mSession->isGlobalSession() || fullTimer.check() ? EVERYTHING_PREVIEWED : SHOWN_PREVIEWED;
    Int32 const copied = mSession->updateBitmap(flags);
    // Timers restart after the copying, so a slow copy does not use up the next interval.
    if (flags == EVERYTHING_PREVIEWED) fullTimer.reset();
    refreshTimer.reset();
    if (!copied) continue;
    abortRendering();
    // A user's break still gets the last copy below, so the picture so far is kept. Other failures
    // return at once without it.
    if (copied == RenderResult::UserBreak) break;
    mSession->cleanupInteractive();
    mSession->callRenderCallbaks(1, Callback::FrameDone);
    return copied;
  }
  mSession->cleanupInteractive();

  updateStatus("Copying output buffer...");
  mVolumeData.load()->StatusSetSpin(true);
  Int32 const result = mSession->updateBitmap(EVERYTHING);
  mSession->callRenderCallbaks(1, Callback::FrameDone);
  // A failed copy takes precedence. After a good one the core's own state decides, so a stop that
  // did not come through the host's thread is reported as a break too.
  if (!result && mSession->core->getUserStopState() != Kestal::Nubrix::UserStopState::EndedByItself)
    return RenderResult::UserBreak;
  return result;
}
