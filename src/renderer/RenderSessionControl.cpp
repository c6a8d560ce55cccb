// Frames, the render thread, and stopping it.
#include "cinema/DocumentFile.h"
#include "cinema/HostInfo.h"
#include "cinema/RenderData.h"
#include "foundation/StringUtils.h"
#include "kestal/FileUtils.h"
#include "nubrix/utils/VDPool.h"
#include "nubrixcore/RenderLimits.h"
#include "renderer/RenderRequests.h"
#include "renderer/RenderSessionParts.h"
#include "renderer/RenderVP.h"
#include "renderer/utils/RenderWarnings.h"
#include "utils/Converter.h"
#include "utils/EventCounter.h"
#include "utils/Logging.h"

namespace Kestal::Nubrix {

namespace {

using Phase = RenderPhase;
// Handed to Start as the thread priority in RenderingThread::start.
constexpr int LOW_PRIORITY = 1001;
constexpr int PASSES = 2, RENDER_TIME = 6;  // values of the core's statistics
constexpr int OUT_OF_MEMORY = -7;
using StopType = TeamRender::TeamRenderHandler::StopType;

// The exported scene carries no links back to host nodes: each instance reports NO_SOURCE and an
// empty name.
class SceneExportConfig : public ISceneExportConfig {
 public:
  int getInternalAxisConvention() const override { return 1; }
  OpaqueHandle getTrueSourceNode(IInstance const&) const override { return NO_SOURCE; }
  Optional<String> getSourceNodeName(OpaqueHandle const&) const override { return {}; }
};

// Saves the rendered document among the backups; the path, or empty when that failed.
Io::Path saveBackup(BaseDocument& document) try {
  constexpr int CRASH_SAVE = 0x44;
  // The try block spans the whole body, so a standard exception thrown while paths are converted
  // or folders created also ends as the empty path. endOutOfMemory relies on this, as it is
  // already dealing with one failure when it calls here.
  Io::Path folder;
  Converter::convertPath(GeGetStartupWritePath(), folder);
  folder = folder / Io::Path("nubrix") / Io::Path("backups");
  if (!Io::createDirs(folder)) return {};

  Io::Path name;
  Converter::convertPath(document.GetDocumentName(), name);
  // An earlier backup of the same document is not overwritten, because the name is made unique
  // within the folder. A document without a name is saved under "untitled.c4d".
  Io::Path const file = Io::getUniqueFileName(folder / (name.empty() ? Io::Path("untitled.c4d") : name));
  Filename hostFile;
  Converter::convertPath(file, hostFile);
  return SaveDocument(&document, hostFile, CRASH_SAVE, DocumentFormat::Binary) ? file : Io::Path();
} catch (std::exception const&) { return {}; }

}

// Must be called before start. The thread keeps its own copy of the limit for the texts it logs
// and reports; the limit that ends the render is the one in the core's settings.
void RenderingThread::initialize(ISettings const& settings) { mPassLimit = settings.get(Setting::PassLimit).toInt(); }

bool RenderingThread::start() {
  End(true);  // has rendered, but may not have returned yet
  // Raised before Start, so that isThreadRunning already answers true while the new thread waits
  // for its first time slice. If Start fails, Main and its guard never run, so the flag has to be
  // lowered here.
  mIsRendering = true;
  if (Start(1, LOW_PRIORITY)) return true;
  mIsRendering = false;
  return false;
}

Bool RenderingThread::TestDBreak() {
  if (!mIsRendering) return false;
  // The shared pointer keeps this core alive during the question even if replaceCore exchanges it
  // meanwhile.
  SharedPtr<IRenderingCore> const core = mSession.getCore();
  return core && core->getUserStopState() != UserStopState::EndedByItself;
}

void RenderingThread::Main() {
  // The guard runs on each way out of Main. It lowers the flag before it counts the event: a
  // thread woken in waitUntil then finds the render ended. In the reverse order it could look too
  // early and sleep on until the timeout.
  struct AtEnd {
    RenderingThread& thread;
    ~AtEnd() {
      thread.mIsRendering = false;
      thread.mSession.events->add();
    }
  } const atEnd{*this};
  mSession.materialPool.getSharedTls().setCurrentThreadId(AdditionalRenderingThreadId::Render);
  mSession.frameBufferHandler.nothingRendered = false;
  mSession.frameBufferHandler.waitForReaders();
  // Reads and lowers the mark in one step. A picture left by something else is cleared before
  // rendering, except on Resume, where the present content is what the render builds on.
  bool const isOther = mSession.frameBufferHandler.hasOtherPicture.exchange(false);
  // The handler for bad_alloc has to stand before the one for std::exception, its base class, or
  // running out of memory would be reported as an ordinary failure without a backup.
  try {
    if (isOther && !mSession.flags.load().has(RenderSessionFlag::Resume)) mSession.core->getFrameBuffer().clear({});
    if (mSession.exportPath)
      exportScene();
    else
      mSession.core->render();
  } catch (std::bad_alloc const&) { mSession.endOutOfMemory(); } catch (std::exception const& failure) {
    mSession.endFailed(failure.what());
  }
  mSession.frameData.rendering = false;

  uint64_t const passes = mSession.core->getStats().getPassCount();
  String const limit = mPassLimit > 0 ? "/" + toStr(mPassLimit) : String();
  if (mSession.flags.load().has(RenderSessionFlag::Resume)) warnOfNothingToDo(passes);
  if (!mSession.exportPath) mSession.core->getLogger()->logMsg({33, "Rendered " + toStr(passes) + limit + " passes"});
  // At least 1, because getFrameTotalTime takes 0 to mean that the frame is still being rendered
  // and would go on reading the timer.
  mSession.mFrameTotalTime = std::max<int64_t>(1, mSession.mFrameTimer.getElapsed());
  // What follows is for an interactive render that reached its own limit and now waits for an
  // edit; a cancelled or final render is done here.
  if (!mSession.isInteractive() || mSession.core->getUserStopState() != UserStopState::EndedByItself) return;
  mSession.core->setClearImage(false);
  if (BaseVideoPost* videoPost = mSession.frameData.videoPost)
    videoPost->GetNodeData<RenderVP>()->updateStatus("IR waiting for change - max passes reached");
}

// The picture that was to be resumed had reached its limits before.
void RenderingThread::warnOfNothingToDo(uint64_t passes) const {
  // No camera samples were taken in this run although the picture has passes, so all of them come
  // from the earlier render. With 200 passes and a limit of 200 the advice is to raise the pass
  // limit; with a limit of 500, or none, it must have been time or noise that ended it.
  bool const isIdle = mSession.core->getStats().getValue(StatId::CameraSamples) == 0 &&
                      mSession.core->getUserStopState() == UserStopState::EndedByItself;
  if (!isIdle || passes == 0) return;
  bool const hasAllPasses = mPassLimit > 0 && passes >= uint64_t(mPassLimit);
  char const* const advice = hasAllPasses ? "raise the pass limit." : "raise the time limit, or lower the noise limit.";
  reportError("This picture is finished: it has " + toStr(passes) + " passes. To render on, " +
              String::fromAscii(advice));
}

void RenderingThread::exportScene() {
  IFrameBuffer& frameBuffer = mSession.core->getFrameBuffer();
  Pixel const former = frameBuffer.getSize();
  BaseContainer const& request = mSession.renderContainer;
  Pixel const size{request.GetInt32(RenderRequest::ExportWidth), request.GetInt32(RenderRequest::ExportHeight)};
  frameBuffer.setSizeAndRegion(size, {{0, 0}, size});
  mSession.core->exportScene(*mSession.exportPath, SceneExportConfig());
  mSession.core->getLogger()->logMsg({33, "Exported the scene to " + mSession.exportPath->nativeStr()});
  frameBuffer.setSizeAndRegion(former, {{0, 0}, former});
}

// Called from the bad_alloc handlers of the render thread, prepareScene and updateInteractive. The
// scene is dropped first because the backup and the message need memory themselves.
void RenderSession::endOutOfMemory() {
  core->getScene().clear();  // gives memory back at once
  String text =
      "There is not enough system memory to render. The rendering was stopped to prevent crash, but program might "
      "become unstable now.";
  VideoPostStruct* call = frameData.videoPostStruct;
  if (call && call->document) {
    if (Io::Path const backup = saveBackup(*call->document); !backup.empty())
      text << L"\nTo prevent data loss, backup of your scene was saved in\n" << backup.nativeStr();
    else
      text << L"\nNo backup of your scene could be saved.";
  }
  reportError(text, {.link = Core::getHelpLink(OUT_OF_MEMORY)});
  if (call && call->vd) call->vd->EndHostRender(RenderResult::Failed);
}

// Unlike endOutOfMemory, this keeps the scene and saves no backup. Without a video post call, or
// without its volume data, only the message is given.
void RenderSession::endFailed(char const* reason) {
  reportError("The rendering failed: " + String::fromAscii(reason));
  VideoPostStruct* call = frameData.videoPostStruct;
  if (call && call->vd) call->vd->EndHostRender(RenderResult::Failed);
}

void RenderSession::beforeFrame(BaseVideoPost* videoPost, VideoPostStruct* call) {
  core->getScene().clear();
  core->getStats().reset();  // callbacks would take the former render's passes for those of this one
  frameData.init(videoPost, call, materialPool.getDefaultMaterial());
  if (isInteractive()) {
    settings->set(Setting::Interactive, true);
    core->prepareInteractive();
    // From here an interactive session counts as rendering even while its thread is idle between
    // edits, until beginStop or cleanupInteractive lowers the flag.
    mRunning = true;
  }
  core->setClearImage(!flags.load().has(RenderSessionFlag::Resume));
  // Each frame gets a fresh thread object. Destroying the former one waits for its Main to return.
  replaceThread(makeAutoPtr<RenderingThread>(*this));
}

void RenderSession::afterFrame() {
  if (isInteractive()) core->endInteractiveFrame();
  frameData.clear();
  materialPool.reset();
  sky.reset();
}

void RenderSession::reset() {
  replaceThread(makeAutoPtr<RenderingThread>(*this));
  mFrameTimer.reset();
  mDenoisingProgress = 0;
}

// The former thread leaves in the parameter, which is destroyed after the lock is released. Its
// destructor waits for Main, and holding the lock that long would block everyone who calls
// isThreadRunning.
void RenderSession::replaceThread(AutoPtr<RenderingThread> thread) {
  std::lock_guard lock(mThreadLock);
  std::swap(mThread, thread);
}

// As with the thread, the former core is let go outside the lock. Whoever got it from getCore
// keeps it alive until done with it.
void RenderSession::replaceCore(SharedPtr<IRenderingCore> next) {
  std::lock_guard lock(mCoreLock);
  std::swap(core, next);
}

SharedPtr<IRenderingCore> RenderSession::getCore() const {
  std::lock_guard lock(mCoreLock);
  return core;
}

// The session keeps ownership: the pointer is valid only until replaceThread puts another thread
// in its place.
BaseThread* RenderSession::getRenderingThread() const {
  std::lock_guard lock(mThreadLock);
  return mThread.get();
}

bool RenderSession::isThreadRunning() const {
  std::lock_guard lock(mThreadLock);
  return mThread && mThread->isRendering();
}

bool RenderSession::renderScene(VideoPostStruct const&) {
  // Zero makes getFrameTotalTime read the running timer until Main stores the final time.
  mFrameTotalTime = 0;
  mDenoisingProgress = 0;
  if (!core) {
    mRunning = false;
    return false;
  }
  if (!isInteractive()) return continueRender();
  mThread->initialize(*settings);  // the interactive handler starts it
  return true;
}

// False when the system has no room for another thread.
bool RenderSession::continueRender() {
  mThread->initialize(*settings);
  bool const isClient = flags.load().has(RenderSessionFlag::TeamRenderClient);  // its server ends it
  if (!isClient && !hasLimit(*settings)) {
    core->getLogger()->logMsg({33, "No limit is set: the render goes on until it is stopped"});
    RenderWarnings::warnOfEndlessFilm(*this);
  }
  // Raised before the start because Main lowers it at its end: raised afterwards, it could stay on
  // for good after a very short render.
  frameData.rendering = true;
  if (mThread->start()) return true;
  frameData.rendering = false;
  endFailed("the system allows no more threads.");
  return false;
}

// Asks after every event.
template<class Condition> void RenderSession::waitUntil(Condition isTrue) {
  constexpr int AT_LATEST_MS = 1000;
  // The count is read before the condition is asked, so an event that falls between the question
  // and the wait is not missed. The timeout covers changes that no event announces.
  for (uint64_t seen = events->getCount(); !isTrue(); seen = events->waitForNext(seen, AT_LATEST_MS)) {}
}

// A request before the core has begun to render is lost, so each phase brings another.
void RenderSession::cancelAndWait(IRenderingCore& running) {
  waitUntil([&] {
    running.cancel();
    return !isThreadRunning();
  });
}

// False when nothing renders. The host's own thread goes on only in renders that end by themselves.
bool RenderSession::beginStop(TeamRender::TeamRenderHandler::StopType type) {
  frameData.building = false;
  teamRenderHandler.stopServer(type);
  // The exchange lets only one of several stopping threads end the host's thread. A later caller
  // still gets true while the render thread is at work, so it can go on to wait for it.
  if (!isInteractive() || !mRunning.exchange(false)) return isRendering();
  frameData.endVideoPostThread();
  events->add();
  return true;
}

void RenderSession::cancelRender(bool wait) {
  // The local reference keeps the core alive through the wait, whatever replaceCore does
  // meanwhile.
  SharedPtr<IRenderingCore> const running = getCore();
  if (!beginStop(wait ? StopType::CancelAndWait : StopType::Cancel) || !running) return;
  if (wait)
    cancelAndWait(*running);
  else
    running->cancel();
  frameData.nextEpoch();
}

// True means that there is nothing more to stop or wait for. While a server is still serving, a
// call without wait returns false at once and has to be repeated.
bool RenderSession::tryStopRender(bool wait) {
  SharedPtr<IRenderingCore> const running = getCore();
  if (!beginStop(StopType::LetDenoise) || !running) return true;
  auto const isServing = [this] { return teamRenderHandler.getServerState().value_or(0) != 0; };
  if (isServing()) {  // until its clients have sent what they rendered
    if (wait) waitUntil([&] { return !isServing(); });
    return wait;
  }
  // The passes end soon; denoising goes on.
  waitUntil([&] { return finishPasses(*running); });
  Optional<Progress> const progress = running->getStats().getProgress();
  // False tells the caller that denoising is still under way, even if it asked to wait; the wait
  // below covers only the phases after it.
  if (progress && progress->phase <= Phase::Denoising) return false;
  if (wait) waitUntil([this] { return !isThreadRunning(); });
  return true;
}

// A single step of tryStopRender that does not block: false means that the passes are still
// running and the caller has to ask again.
bool RenderSession::endPasses() {
  SharedPtr<IRenderingCore> const running = getCore();
  return !beginStop(StopType::LetDenoise) || !running || teamRenderHandler.getServerState().value_or(0) ||
         finishPasses(*running);
}

bool RenderSession::finishPasses(IRenderingCore& running) {
  running.finish();
  Optional<Progress> const progress = running.getStats().getProgress();
  // The end of the thread counts as well as the phase, since a render without denoising may end
  // before any later phase is seen.
  if (isThreadRunning() && !(progress && progress->phase >= Phase::Denoising)) return false;
  frameData.nextEpoch();
  return true;
}

void RenderSession::interruptRender() {
  if (!isRendering()) return;
  mEnoughBitmapData = mIsAtRest = false;
  cancelAndWait(*core);
  // The core can be parsing while no render thread runs, so the end of the thread alone does not
  // prove it idle.
  ensureParsingAborted();
  core->getStats().reset();  // nobody must take its passes for those of the next render
  frameData.nextEpoch();
}

void RenderSession::ensureParsingAborted() {
  Optional<Progress> const progress = core->getStats().getProgress();
  if (progress && progress->phase == Phase::Parsing) core->abortParsing();
}

// An edit that cannot be repeated in the copy ends the render, as one that cannot be rendered does.
bool RenderSession::updateInteractive(BaseThread* thread) {
  try {
    return isInteractive() && interactiveHandler.tryPerformUpdate(thread);
  } catch (std::bad_alloc const&) {
    // The render is stopped first, because endOutOfMemory clears the scene that the core would
    // otherwise still be using.
    interruptRender();
    endOutOfMemory();
  } catch (std::exception const& failure) {
    interruptRender();
    endFailed(failure.what());
  }
  return false;
}

void RenderSession::cleanupInteractive() {
  if (!isInteractive()) return;
  // The links between the document and its copy are taken over before the handler learns of the
  // end. They replace the map of an earlier render.
  if (VideoPostStruct const* call = frameData.videoPostStruct; call && call->document) {
    auto const translationMap = mParts->translationMap.access();
    translationMap->emplace(*call->document, interactiveHandler.accessCopy()->links);
  }
  interactiveHandler.onRenderStopped();
  mRunning = false;
}

// The larger share of the pass and time limits, or -1 without a core or a limit. With 49 passes
// and half of the next out of 100, and 45 of 60 units of time, the shares are 0.495 and 0.75, so
// the result is 0.75. The call also refreshes mDenoisingProgress.
float RenderSession::getProgress() {
  if (!core) return -1;
  int const passLimit = settings->get(Setting::PassLimit).toInt(),
            timeLimit = settings->get(Setting::TimeLimit).toInt();
  Stats& stats = core->getStats();
  Optional<Progress> const progress = stats.getProgress();
  float const fraction = progress && progress->fraction ? *progress->fraction : 0;

  float result = -1;
  if (passLimit >= 1) result = std::max(-1.f, (stats.getValue(PASSES) + fraction) / passLimit);
  if (timeLimit >= 1) result = std::max(result, float(stats.getValue(RENDER_TIME)) / timeLimit);
  if (!progress)
    mDenoisingProgress = 0;
  else
    mDenoisingProgress = progress->phase < Phase::Denoising ? 0 : progress->phase == Phase::Denoising ? fraction : 1;
  return result;
}

int RenderSession::updateBitmap(Flags<FrameBufferHandler::CopyFlag> copyFlags) {
  using CopyFlag = FrameBufferHandler::CopyFlag;
  bool const preview = copyFlags.has(CopyFlag::PREVIEW);
  VideoPostStruct* call = frameData.videoPostStruct;
  int const result = frameBufferHandler.copy(preview && call ? call->thread : nullptr, copyFlags);
  if (result) return result;
  // Without a picture a preview copy still succeeds, but mEnoughBitmapData stays as it was, so
  // nobody takes the empty bitmap for a result.
  if (preview && !copyFlags.has(CopyFlag::FORCE_ENOUGH_DATA) && !hasPicture()) return 0;
  mEnoughBitmapData = true;
  if (isInteractive()) interactiveHandler.continueCheck();
  return 0;
}

bool RenderSession::hasPicture() const {
  if (core->getStats().getPassCount()) return true;
  Optional<Progress> const progress = core->getStats().getProgress();
  // Before the first pass is complete, a first impression in the frame buffer is enough.
  return progress && progress->phase >= Phase::FirstPass && core->getFrameBuffer().hasFirstImpression();
}

bool RenderSession::isRendering() const {
  Optional<int> const serverState = teamRenderHandler.getServerState();
  return (serverState && *serverState) || mRunning || isThreadRunning();
}

bool RenderSession::isRenderingOrParsing() const {
  if (isRendering()) return true;
  SharedPtr<IRenderingCore> const running = getCore();
  Optional<Progress> const progress = running ? running->getStats().getProgress() : Optional<Progress>();
  return progress && progress->phase == Phase::Parsing;
}

bool RenderSession::isInteractiveUpdate() const { return isInteractive() && frameData.epoch > 0; }

int64_t RenderSession::getFrameTotalTime() const {
  // The stored time is used once Main has set it; until then the timer is still counting.
  return mFrameTotalTime > 0 ? int64_t(mFrameTotalTime) : mFrameTimer.getElapsed();
}

}
