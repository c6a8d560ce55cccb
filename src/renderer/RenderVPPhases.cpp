// The host's render phases, as the renderer's node answers them on the video-post thread, and the frames that this
// machine gives out to the render network.
#include "app/Plugin.h"
#include "cinema/MultipassBitmap.h"
#include "cinema/NetRender.h"
#include "cinema/PrefsLib.h"
#include "cinema/RenderData.h"
#include "cinema/RenderDocument.h"
#include "conversion/scene/SceneConverter.h"
#include "dialogs/WxFrameBuffer.h"
#include "exchange/ExchangeRegister.h"
#include "gui/GlobalPreferences.h"
#include "kestal/MainThread.h"
#include "nubrix/utils/VDPool.h"
#include "nubrixcore/SettingIds.h"
#include "plugin/PluginIds.h"
#include "renderer/InteractiveViewport.h"
#include "renderer/MaterialPool.h"
#include "renderer/RenderFrameData.h"
#include "renderer/RenderParameters.h"
#include "renderer/RenderSession.h"
#include "renderer/RenderVP.h"
#include "renderer/materials/AwaitedImages.h"
#include "renderer/tr/TeamRenderHandler.h"
#include "renderer/utils/CameraHandler.h"
#include "renderer/utils/FrameBufferHandler.h"
#include "renderer/utils/RenderCourse.h"
#include "renderer/utils/RenderWarnings.h"
#include "renderer/utils/SynchronizedSettings.h"
#include "utils/Converter.h"
#include "utils/EventCounter.h"
#include "utils/Logging.h"
#include "utils/PictureViewer.h"
#include "utils/RenderSettingsParameters.h"
#include "utils/TelemetryUtils.h"
#include "utils/debugging/RayObjectLister.h"

using Kestal::Nubrix::C4DTelemetry;
using Kestal::Nubrix::getNubrixPlugin;
using Kestal::Nubrix::InteractiveViewport;
using Kestal::Nubrix::PictureViewerUtils;
using Kestal::Nubrix::RenderSession;
using Kestal::Nubrix::RenderSessionFlag;
using Kestal::Nubrix::SynchronizedSettings;
using Kestal::Nubrix::Target;
using Kestal::Nubrix::TeamRender::TeamRenderHandler;
namespace FrameCopy = Kestal::Nubrix::FrameCopy;
namespace RenderCourse = Kestal::Nubrix::RenderCourse;
namespace RenderWarnings = Kestal::Nubrix::RenderWarnings;
using Callback = RenderSession::RenderCallbackPhase;
using CopyFlag = Kestal::Nubrix::FrameBufferHandler::CopyFlag;
using CopyFlags = Kestal::Flags<CopyFlag>;

namespace {

// Tests by mask, so a flag made of several bits counts as set as soon as one of them is.
bool hasFlag(VideoPostStruct const& call, RENDERFLAGS flag) { return Int32(call.renderFlags) & Int32(flag); }

// Compares times: a range from frame 0 to frame 0 is a still, one from 0 to 90 an animation. An
// empty container gives two equal times and so counts as a still too.
bool isFrameRange(BaseContainer const& renderData) {
  using namespace Kestal::Nubrix::RenderSettingsParameter;
  return renderData.GetTime(LastFrame) > renderData.GetTime(FirstFrame);
}

// The frame-buffer window shows one frame after the other, and nothing keeps them.
void warnOfLostFrames(BaseContainer const& renderData) {
  using namespace Kestal::Nubrix;
  constexpr int FRAMES_ARE_OVERWRITTEN = 10003;
  // Saving counts only together with a file name: with the switch on and the name empty, the
  // frames are still treated as lost.
  bool const saved = renderData.GetBool(RenderSettingsParameter::SavesImage) &&
                     renderData.GetFilename(RenderSettingsParameter::ImageFile).IsSet();
  if (saved || GlobalPreferences::getValue(GlobalPreferences::VfbHistory).GetBool()) return;
  ReportDetails details{.code = FRAMES_ARE_OVERWRITTEN};
  details.buttons.push_back({[] { PrefsLib::OpenDialog(HiddenType::Preferences); }, "Open preferences"});
  reportWarning({}, details);
}

// When the running picture is copied and shown. While interactive: at once after an edit, then less and less often.
struct PictureTimers {
  // All in milliseconds. The constructor sets the first two; `window` starts at 30 and paces the
  // update of the frame-buffer window, not the copying.
  Kestal::Timer copy, wholeCopy, window{30};

  explicit PictureTimers(RenderSession& session) {
    constexpr int RARE = 15000;
    constexpr int OF_THUMBNAILS = 50;  // the host ends them early and shows what was copied last
    // The interactive 1000 ms hold until the first edit restarts the timer. A final render takes
    // the user's interval with a floor of 10 ms, so that a setting of 0 does not cause a copy on
    // every turn of the loop.
    int const interval = session.isInteractive() ? 1000
                         : session.isPreview()
                             ? OF_THUMBNAILS
                             : std::max(10, session.settings->get(Kestal::Nubrix::Setting::RefreshInterval).toInt());
    copy = Kestal::Timer(interval);
    // A full copy comes after five times the interval, held between 5 and 30 seconds: 100 ms gives
    // 5000, 2000 gives 10000, 10000 gives 30000. Above 15 seconds the timer gets 1 ms, so it is
    // due again by the next copy and these rare copies are all full ones.
    wholeCopy = Kestal::Timer(interval > RARE ? 1 : std::clamp(5 * interval, 5000, 30000));
  }
  // An interval of 0 makes the next copy due at once. From there restartSlower stretches both
  // timers again, so edits show quickly and a long refinement costs less copying.
  void restartAfterEdit() {
    copy = Kestal::Timer(0);
    window = Kestal::Timer(SOON);
  }
  // Grows the interval by half until it reaches 500 ms: 0 is raised to 25, then follow 37, 55, 82,
  // 123, 184, 276, 414 and 500. An interval already at 500 or more, such as the interactive start
  // value of 1000, is restarted unchanged.
  static void restartSlower(Kestal::Timer& timer) {
    constexpr int64_t RAREST = 500;
    int64_t const interval = timer.getInterval();
    timer = Kestal::Timer(interval < RAREST ? std::clamp(interval * 3 / 2, SOON, RAREST) : interval);
  }

 private:
  static constexpr int64_t SOON = 25;
};

// Waits until edits, the core's phases or a stop are noted in the session, `ms` at most. The host tells nobody that it
// wants a break, so it is asked meanwhile.
uint64_t waitForNews(RenderSession& session, uint64_t seen, int ms, BaseThread* thread) {
  // Upper limit of a single wait, and so roughly how long a break can go unnoticed here even when
  // the whole pause is a second.
  constexpr int BREAK_MS = 50;
  Kestal::Timer limit(ms);
  uint64_t count = seen;
  // Ends on news, on the time limit or on a break. In the last two cases the count comes back
  // unchanged, which tells the caller that nothing new was noted.
  while (count == seen && !limit.check() && !(thread && thread->TestBreak()))
    count = session.events->waitForNext(seen, std::min(ms, BREAK_MS));
  return count;
}

}

// A phase comes with `open` set at its start and cleared at its end. The scene is prepared when
// Inner opens and rendered when it closes; the outer phases set up and take down what the session
// needs for the sequence and its frames.
Int32 RenderVP::Execute(BaseVideoPost* videoPost, VideoPostStruct* call) {
  ExchangeRegister::rendererExecute(*call);
  switch (call->phase) {
    case ::RenderPhase::FrameSequence:
      if (call->open) return onFrameSequenceStart(videoPost, call);
      mIsAnimation = false;
      mSession->afterSequence(*call);
      mSession->callRenderCallbaks(1, Callback::SequenceEnded);
      return RenderResult::Ok;
    case ::RenderPhase::Frame:
      // A stop noted during one frame has to end the whole sequence, else an animation would go on
      // with its next frame.
      if (call->open && mSession->isStopNoted()) return RenderResult::UserBreak;
      if (call->open && mIsAnimation && mUseFrameBufferWindow && getTarget(mRenderingFlags) == Target::Window)
        PictureViewerUtils::nextFrame(*call->document);
      return RenderResult::Ok;
    case ::RenderPhase::SubFrame:
      if (call->open) {
        if (mIsAnimation) mSession->frameBufferHandler.hasOtherPicture = true;
        mSession->beforeFrame(videoPost, call);
        if (mIsAnimation) mSession->cameraHandler.getPostProcessing().disableByAnimation();  // all frames look the same
        return RenderResult::Ok;
      }
      mSession->reset();
      mSession->ensureParsingAborted();
      // The first pass of a frame has both numbers at 0 and leaves post-processing as it is; a
      // later sub-frame or motion blur sample switches it off.
      if (call->subFrame > 0 || call->motionBlurSample > 0)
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
  // A session that is already initialised, as NetFrameInit can leave it, is kept as it is. This
  // way out also skips the SequenceStarted callback.
  if (mSession->isInitialised()) return RenderResult::Ok;
  BaseContainer const& c = *videoPost->GetDataInstance();
  bool const preview = mRenderingFlags.has(RenderSessionFlag::Preview);
  bool const interactive = mRenderingFlags.has(RenderSessionFlag::Interactive);
  // Never the user's document: the host's copy, or the one that was made for the window.
  bool const inWindow = getTarget(mRenderingFlags) == Target::Window;
  bool const isCopy = !hasFlag(*call, RENDERFLAGS::NoDocumentClone) || inWindow;
  // A missing setting reads as true and skips the conversion; it takes an explicit false to get
  // here.
  if (!c.GetBool(Kestal::Nubrix::RenderParameters::ConvertForeignNodes, true) && !preview && !interactive && isCopy)
    SceneConverter::convertScene(
        *call->document,
        Kestal::Flags(SceneConverter::ConversionType::Objects) | SceneConverter::ConversionType::Materials, {}, false);

  bool const windowsAllowed = !preview && getNubrixPlugin()->isUiAllowed();
  bool const isFinal =
      hasFlag(*call, RENDERFLAGS::PictureViewer) || mRenderingFlags.has(RenderSessionFlag::FinalRender);
  // The window keeps every final picture, wherever else it goes.
  mUseFrameBufferWindow =
      windowsAllowed && isFinal && !hasFlag(*call, RENDERFLAGS::NoFrameBufferWindow) && !call->netContext;
  if (windowsAllowed && hasFlag(*call, RENDERFLAGS::PictureViewer)) PictureViewerUtils::storeLastNode(*call->document);
  // Without a Render the container stays empty, isFrameRange answers false and the call is handled
  // as a still.
  BaseContainer const renderData = call->render ? call->render->GetRenderData() : BaseContainer();
  mIsAnimation = isFrameRange(renderData);
  if (windowsAllowed && inWindow && !interactive && (mIsAnimation || IsTakeRenderRunning()))
    warnOfLostFrames(renderData);

  // This can put the global session in place of mSession, so the warning and the callback below
  // must come after it to reach the session that renders. The callback is sent on failure too.
  Int32 const result = initializeRendering(videoPost, call) ? RenderResult::Ok : RenderResult::Failed;
  if (result == RenderResult::Ok) RenderWarnings::warnOfLostPasses(*mSession, *call, windowsAllowed);
  mSession->callRenderCallbaks(0, Callback::SequenceStarted);
  return result;
}

bool RenderVP::initializeRendering(BaseVideoPost* videoPost, VideoPostStruct* call) {
  // The exchange must precede initialize, which would otherwise fill the session that is about to
  // be dropped.
  if (mUseFrameBufferWindow) RenderSession::replaceWithGlobalSession(mSession, false);
  if (TeamRenderHandler::isTrClient(*call)) mRenderingFlags = mRenderingFlags | RenderSessionFlag::TeamRenderClient;
  if (!mSession->initialize(videoPost, mRenderingFlags, mAttachedContainer, mSourceDocumentMarker, mRenderCameraUuid))
    return false;
  mVolumeData = call->vd;
  return true;
}

Int32 RenderVP::onRenderStart(VideoPostStruct* call) {
  // The picture comes from the core instead, which RenderScene starts when the inner phase closes.
  call->vd->SkipHostRender();
  call->vd->StatusSetSpin(false);
  updateStatus("");
  // Cleared first, so that a frame without telemetry does not report through the protocol of the
  // frame before; both senders do nothing while it is null.
  mRenderProtocol.reset();
  if (auto& telemetry = getNubrixPlugin()->telemetryProtocol; telemetry && isTelemetryActiveForThisRenderKind())
    mRenderProtocol = telemetry->getRenderProtocol();
  return RenderResult::Ok;
}

Int32 RenderVP::onRenderStop(VideoPostStruct* call) {
  if (call->vd) call->vd->StatusSetSpin(false);
  updateStatus("");
  return RenderResult::Ok;
}

Int32 RenderVP::onInnerStart(VideoPostStruct* call) {
  // Stays false until the end of this method, so that onInnerStop does not start the core on a
  // scene whose preparation failed.
  mIsScenePrepared = false;
  mVolumeData = call->vd;
  updateStatus("Preparing scene data...");
  call->vd->StatusSetSpin(true);
  mSession->prepareVolumeData();
  // The task captures a copy of mSession instead of `this`, so it still addresses the session of
  // this phase if the member is exchanged.
  if (mSession->isGlobalSession())
    Kestal::executeInMainThread([session = mSession] {
      // Asked on the main thread itself, for the session can have been closed before the task gets
      // its turn.
      if (session->isInitialised())
        session->materialPool.getSharedTls().setCurrentThreadId(
            Kestal::Nubrix::AdditionalRenderingThreadId::MainThreadTask);
    });
  mSession->prepareRayObjects();
  // The lister is given a pointer into the session here; onInnerStop takes it back by passing
  // null.
  getNubrixPlugin()->getRayObjectLister()->UpdateRayObjectData(&mSession->frameData);
  Int32 const result = mSession->prepareScene();
  RenderWarnings::warnOfSolidTranslucency(*mSession);
  RenderWarnings::warnOfSharedRelief(*mSession);
  call->vd->StatusSetSpin(false);
  mSession->callRenderCallbaks(0, Callback::ScenePrepared);
  if (result && call->thread) call->thread->End(false);
  // Sent even after a failed preparation, because onInnerStop sends the end message in either case
  // and the two belong together.
  sendRenderBeginTelemetry(call->document);
  mIsScenePrepared = result == RenderResult::Ok;
  return result;
}

Int32 RenderVP::onInnerStop(VideoPostStruct* call) {
  updateStatus("Starting renderer...");
  // A failed preparation skips the rendering, yet the steps below still run: neither the lister
  // nor mVolumeData may keep its pointer past this phase.
  Int32 const result = mIsScenePrepared ? RenderScene(call) : Int32(RenderResult::Failed);
  if (mSession->isInteractiveViewport()) updateStatus("");  // also when it was stopped before it began
  mSession->cleanupInteractive();
  getNubrixPlugin()->getRayObjectLister()->UpdateRayObjectData(nullptr);
  mSession->materialPool.getSharedTls().cleanVds();
  mVolumeData = nullptr;
  sendRenderEndTelemetry();
  return result;
}

void RenderVP::showPasses(bool isOver) const {
  constexpr Int32 MAIN = 1;
  Kestal::String const passes = RenderCourse::describe(*mSession, isOver);
  if (passes.empty()) return;
  showInHost(passes);
  Render* const render = mSession->frameData.videoPostStruct->render;
  if (render) RenderCourse::offerWholePicture(*mSession, render->GetBuffer(MAIN, -1));
}

void RenderVP::updateProgress() {
  // Loaded once, so that the null test and the calls below see the same pointer; onInnerStop sets
  // the member to null.
  VolumeData* const vd = mVolumeData;
  if (!vd) return;
  constexpr float SMALLEST_SHOWN = 0.00001f;
  float progress = mSession->getProgress();
  // Below 0.00001 the progress counts as unknown: the host shows its spinner instead of a bar and
  // the callbacks get exactly 0. At 0.25 the spinner stops and the bar stands at a quarter.
  bool const known = progress >= SMALLEST_SHOWN;
  if (!known) progress = 0;
  vd->StatusSetSpin(!known);
  if (known) vd->StatusSetBar(progress);
  if (mSession->frameData.rendering && !mSession->isInteractiveViewport()) showPasses(false);
  mSession->callRenderCallbaks(progress, Callback::Rendering);
}

void RenderVP::abortRendering() {
  updateStatus("Aborting renderer...");
  mVolumeData.load()->StatusSetSpin(true);
  mSession->cancelRender(true);
}

// Starts the core, looks after it until it ends, and brings the finished picture to the host.
Int32 RenderVP::RenderScene(VideoPostStruct* call) {
  // Last way out before the core starts, while there is nothing to cancel yet.
  if (mSession->isStopNoted() || (call->thread && call->thread->TestBreak())) return RenderResult::UserBreak;
  if (!mSession->renderScene(*call)) return RenderResult::Failed;
  if (TeamRenderHandler::isSingleImageClient(*call)) {  // the picture is the server's
    mSession->teamRenderHandler.clientRenderLoop(*mSession, call->thread);
    mSession->callRenderCallbaks(1, Callback::FrameDone);
    return RenderResult::Ok;
  }

  // A failed copy ends here without the final one. A break by the user answers 0 and goes on
  // below, so that what was rendered so far still reaches the host.
  Int32 const failure = watchRender(call->thread);
  if (failure) {
    mSession->callRenderCallbaks(1, Callback::FrameDone);
    return failure;
  }

  updateStatus("Copying output buffer...");
  mVolumeData.load()->StatusSetSpin(true);
  Int32 const result = mSession->updateBitmap(FrameCopy::EVERYTHING);
  mSession->callRenderCallbaks(1, Callback::FrameDone);
  if (!mSession->isInteractiveViewport()) showPasses(true);
  // The copy's own failure has precedence. If the copy went well, any stop state but EndedByItself
  // turns the result into UserBreak.
  if (!result && mSession->core->getUserStopState() != Kestal::Nubrix::UserStopState::EndedByItself)
    return RenderResult::UserBreak;
  return result;
}

// Progress, edits, copies of the picture and the user's break, until nothing renders. Answers the result of a copy that
// failed, else 0.
Int32 RenderVP::watchRender(BaseThread* thread) {
  // Milliseconds between two turns of the loop; news in the session cuts a pause short.
  constexpr int OFTEN = 10, SOMETIMES = 50, AT_REST = 1000, BESIDE_OPEN_VIEWS = 500;
  bool const interactive = mSession->isInteractive(), inViewport = mSession->isInteractiveViewport();
  PictureTimers timers(*mSession);
  bool isLightKnown = false, isExposureKnown = false;
  int pause = interactive || mSession->isPreview() ? OFTEN : SOMETIMES;
  // One off from `seen`, so that the first picture at rest counts as not yet copied. The numbers
  // are unsigned and compared only for equality, so a count of 0 may wrap.
  uint64_t seen = mSession->events->getCount(), copiedAt = seen - 1;
  for (; mSession->isRendering(); seen = waitForNews(*mSession, seen, pause, thread)) {
    if (thread && thread->TestBreak()) {
      abortRendering();
      break;
    }
    updateProgress();
    if (mSession->updateInteractive(thread)) {
      timers.restartAfterEdit();
      getNubrixPlugin()->getRayObjectLister()->UpdateRayObjectData(&mSession->frameData);
    }
    // Between the last pass and the next edit only events change the picture.
    bool const rests =
        interactive && !mSession->frameData.rendering && !mSession->materialPool.getImages().isGreyShown();
    // Long pauses at rest do not delay edits, because an event ends the wait. Beside open views
    // the pause is 500 ms instead of 1000, since followTarget below depends on these turns.
    if (interactive) pause = !rests ? OFTEN : inViewport ? BESIDE_OPEN_VIEWS : AT_REST;
    // No event since the last copy, so a resting picture is the one already shown. `continue`
    // still passes through waitForNews, so the loop does not spin.
    if (rests && copiedAt == seen) {
      if (inViewport) InteractiveViewport::followTarget();
      continue;
    }
    if (interactive && !inViewport && timers.window.check()) {
      WxFrameBuffer::getInstance()->update();
      PictureTimers::restartSlower(timers.window);
    }

    // With this setting a copy is tried even where hasPicture would say no, and FORCE_ENOUGH_DATA
    // below hands that wish on.
    bool const forced =
        interactive && mSession->frameData.settings->GetBool(Kestal::Nubrix::RenderParameters::InteractiveEveryPass);
    bool const hasPicture = !interactive || forced || mSession->hasPicture();
    // At rest the timer is not asked: this point is then reached only with a new event count, and
    // the change has to be shown however long the interval has become.
    if (!hasPicture || !(rests || timers.copy.check())) continue;
    // Asked again at each copy until it answers true; then the matter is settled for this render.
    if (!isLightKnown) isLightKnown = RenderWarnings::warnOfDarkness(*mSession);
    if (!isExposureKnown) isExposureKnown = RenderWarnings::warnOfWhiteness(*mSession);
    CopyFlags flags = FrameCopy::EVERYTHING;
    if (interactive && !inViewport) flags = CopyFlag::VFB_CHANNEL;
    if (!interactive && mSession->isGlobalSession() && !timers.wholeCopy.check()) flags = FrameCopy::SHOWN;
    flags = flags | CopyFlag::PREVIEW;
    if (forced) flags = flags | CopyFlag::FORCE_ENOUGH_DATA;

    Int32 const copied = mSession->updateBitmap(flags);
    copiedAt = seen;
    // Compared by mask, because PREVIEW and FORCE_ENOUGH_DATA may be set besides; a plain
    // comparison could miss a full copy.
    if ((flags & FrameCopy::EVERYTHING) == FrameCopy::EVERYTHING) timers.wholeCopy.reset();
    if (interactive)
      PictureTimers::restartSlower(timers.copy);
    else
      timers.copy.reset();
    if (inViewport) InteractiveViewport::redraw();
    mSession->setAtRest(rests);
    // 0 means that the copy went well. Otherwise the core is stopped, and a UserBreak becomes Ok
    // so that RenderScene still makes its last copy and derives the break from the core's stop
    // state.
    if (!copied) continue;
    abortRendering();
    return copied == RenderResult::UserBreak ? RenderResult::Ok : copied;
  }
  // A render can end before its first copy or before the question was settled, so it is asked once
  // more here.
  if (!isLightKnown) RenderWarnings::warnOfDarkness(*mSession);
  if (!isExposureKnown) RenderWarnings::warnOfWhiteness(*mSession);
  RenderWarnings::warnOfUnderexposure(*mSession);
  return RenderResult::Ok;
}

// --- reports ---

bool RenderVP::isTelemetryActiveForThisRenderKind() const {
  VideoPostStruct const* call = mSession->frameData.videoPostStruct;
  return call && call->document && mSession->isInitialised() && !mSession->isPreview();
}

void RenderVP::sendRenderBeginTelemetry(BaseDocument* document) {
  if (!mRenderProtocol) return;
  namespace Settings = Kestal::Nubrix::RenderSettingsParameter;
  // Of the rendered copy: the user edits the open document meanwhile.
  RenderData* const rendered = document ? document->GetActiveRenderData() : nullptr;
  // Without render data the container is empty, and width and height are reported as 0.
  BaseContainer const size = rendered ? rendered->GetData() : BaseContainer();
  Kestal::Telemetry::RenderSettingsMessage const settings(C4DTelemetry::C4DRenderSettingsProvider(*mSession->settings));
  mRenderProtocol->sendRenderBeginMessage(settings, C4DTelemetry::gatherSceneStatisticsMessageData(document),
                                          mSession->settings->get(Kestal::Nubrix::Setting::ThreadCount).toInt(),
                                          mSession->isTeamRendering(), size.GetInt32(Settings::Width),
                                          size.GetInt32(Settings::Height));
}

void RenderVP::sendRenderEndTelemetry() {
  if (!mRenderProtocol) return;
  Kestal::Telemetry::RenderFrameRecord const frame = C4DTelemetry::gatherRenderFrameData(*mSession->core);
  mRenderProtocol->sendRenderEndMessage(
      C4DTelemetry::convertToTelemetryRenderEndState(mSession->core->getUserStopState()), {&frame, 1});
}

// --- render network ---

// Whole frames of an animation are the host's to give out.
Bool RenderVP::NetFrameInit(BaseVideoPost* videoPost, BaseDocument* document, RenderJob* job, Int32 machineCount,
                            NetRenderData* data, BaseBitmap* bitmap, BaseThread* thread, Int32&) {
  if (!job->IsSingleFrame()) return true;
  if (!document || !bitmap || !mSession) return false;
  // Nobody else brings this document to the frame's time: only those of the clients are rendered.
  document->SetTime(data->settings.GetTime(Kestal::Nubrix::RenderSettingsParameter::FirstFrame));
  document->ExecutePasses(thread, true, true, false, BUILDFLAGS::ExternalRenderer);
  // The wish for a final render can come with the job's flags or from the node's own; either is
  // enough.
  bool const startedHere = (SessionFlags(data->flags) | mRenderingFlags).has(RenderSessionFlag::FinalRender);
  if (startedHere) {
    // Done before anything is stored in the session, so that the start mark and the initialisation
    // land in the one that stays.
    RenderSession::replaceWithGlobalSession(mSession, true);
    EventAdd();
  }
  mSession->markTeamRenderStart();
  mRenderingFlags = mRenderingFlags | RenderSessionFlag::TeamRenderServer;
  if (!mSession->initialize(videoPost, mRenderingFlags, mAttachedContainer, mSourceDocumentMarker, mRenderCameraUuid))
    return false;
  mSession->frameBufferHandler.deallocateCopiers();

  using Category = SynchronizedSettings::PropertyCategory;
  // Two categories are taken over, ordinary and post-processing settings; the others stay as the
  // reset leaves them.
  mSession->settings->reset();
  mSession->settings->update(Kestal::Flags(Category::Ordinary) | Category::PostProcessing);
  mSession->setRenderStamp(
      Converter::convertString(videoPost->GetDataInstance()->GetString(Kestal::Nubrix::RenderParameters::RenderStamp)));
  if (startedHere) Kestal::Nubrix::PictureViewerUtils::storeLastNode(*document);
  // The bitmap has to be a MultipassBitmap, since static_cast does not test it.
  return mSession->teamRenderHandler.startServer(
      *mSession, {document, videoPost, job, machineCount, data, static_cast<MultipassBitmap*>(bitmap), thread});
}

void RenderVP::NetFrameFree(BaseVideoPost* videoPost) {
  if (!mSession) return;
  // After a failed initialize there is nothing to finalize, but the start mark was already set and
  // still has to be ended.
  if (mSession->isInitialised()) mSession->teamRenderHandler.finalize(videoPost);
  mSession->markTeamRenderEnd();
  Kestal::Nubrix::logInfo("[TR] NetFrameFree finished");
}

// Without a session the message counts as not handled and `out` is left untouched.
Bool RenderVP::NetFrameMessage(BaseVideoPost*, C4DUuid const& sender, NetRenderBuffer const& in, NetRenderBuffer* out) {
  return mSession && mSession->teamRenderHandler.handleMessage(sender, in, out);
}
