/*
 * Sets up and tears down a render core with its settings, pools and callbacks, and carries edits
 * between the frame-buffer window and the user's document. A new initialize first finalizes what
 * the session held, then takes flags and container, then finds its core, and only then fills what
 * depends on the core. The global session keeps its core through finalize; other sessions get a
 * new one in initialize and lose it in finalize. Window edits collect in the settings until a
 * main-thread task writes them to the document, reads changes back and refreshes the display.
 */
#include "renderer/RenderSession.h"

#include "app/Plugin.h"
#include "dialogs/WxFrameBuffer.h"
#include "gui/GlobalPreferences.h"
#include "gui/LutFileSelectionHelper.h"
#include "kestal/MainThread.h"
#include "kestal/Thread.h"
#include "nubrixcore/SettingIds.h"
#include "nubrixui/WxVfb.h"
#include "plugin/PluginInfo.h"
#include "renderer/RenderRequests.h"
#include "renderer/RenderSessionParts.h"
#include "renderer/RenderVP.h"
#include "utils/Converter.h"
#include "utils/Logging.h"
#include "utils/Utils.h"

namespace Kestal::Nubrix {

namespace {

String getLogPrefix(Flags<RenderSessionFlag> flags) {
  // A session with both flags logs as a client, since that is asked first.
  if (flags.has(RenderSessionFlag::TeamRenderClient)) return "[TR client] ";
  if (flags.has(RenderSessionFlag::TeamRenderServer)) return "[TR server] ";
  return {};
}

}

// The public references are bound to members of mParts, so it has to be built before them. The
// order of declaration in the class ensures this; moving mParts below the references would bind
// them through a null pointer.
RenderSession::RenderSession(bool global)
    : events(makeSharedPtr<EventCounter>()),
      mParts(new Parts(*this)),
      frameData(mParts->frameData),
      core(mParts->core),
      settings(mParts->settings),
      materialPool(mParts->materialPool),
      objectPool(mParts->objectPool),
      animationPool(mParts->animationPool),
      cameraHandler(mParts->cameraHandler),
      lightMix(mParts->lightMix),
      frameBufferHandler(mParts->frameBufferHandler),
      sky(mParts->sky),
      interactiveHandler(mParts->interactiveHandler),
      teamRenderHandler(mParts->teamRenderHandler) {
  // Resetting comes first, or it would wipe the preferences that the next call writes.
  settings->reset();
  updateGlobalSettings(0);
  if (global) {
    auto logger = makeSharedPtr<RenderLogger>(nullptr, C4DLoggerCategory::General, String(), events);
    core = Core::createInstance(settings, logger, "GlobalIRenderingCore");
    // Without a core there is no window either, and initialize later answers false for the global
    // session.
    if (core) core->setFrameBufferWindow(makeSharedPtr<WxVfb>(*core));
  }
  settings->set(Setting::LutFile, LutFileSelectionHelper::getDefaultPath().nativeStr());
  settings->set(Setting::StartChannel, -2);
}

RenderSession::~RenderSession() {
  finalize({});
  // An empty replacement still waits for the former thread, so it cannot outlive the members it
  // works with.
  replaceThread({});
}

// Decided by address alone, so it is still false while the constructor of the global session runs.
bool RenderSession::isGlobalSession() const { return getNubrixPlugin()->globalSession.get() == this; }

void RenderSession::replaceWithGlobalSession(SharedPtr<RenderSession>& session, bool keepBuffers) {
  SharedPtr<RenderSession> const& global = getNubrixPlugin()->globalSession;
  // Nothing to do without a global session, and a session that is already the global one must not
  // reset its settings from themselves.
  if (!global || session == global) return;
  if (WxVfb* const window = global->core ? WxVfb::of(*global->core) : nullptr) window->pictureEnds();
  // The values are copied into the existing settings object, because the global core was created
  // with that object.
  global->settings->resetSettingsFrom(*session->settings);
  // The global session outlives many renders; without this, one more listener would pile up at
  // each swap.
  global->settings->removeListeners();
  using Category = SynchronizedSettings::PropertyCategory;
  // The session holds the settings and the settings hold the listener, so a strong pointer here
  // would keep the session alive for good.
  global->settings->addListener(
      [weak = WeakPtr<RenderSession>(global)](SynchronizedSettings&, Flags<Category>, int) {
        if (SharedPtr<RenderSession> const shown = weak.lock()) shown->scheduleFollowing();
      },
      Category::PostProcessing);
  global->flags = session->flags.load();
  global->renderContainer = session->renderContainer;
  if (!keepBuffers) session->frameBufferHandler.transferBuffers(global->frameBufferHandler);
  // Comes last, as the lines above still read from the old session, which may be destroyed by this
  // assignment.
  session = global;
}

// The outcome depends on the flags of the moment: the constructor calls this with none set and
// gets the values of a final render, which stay until the next call.
void RenderSession::updateGlobalSettings(int threadCount) {
  using Preferences = GlobalPreferences;
  if (!settings) return;
  // With 16 logical processors, 0 gives 16 threads and 6 gives 6. An interactive session leaves
  // the choice to its own preference.
  int const threads = isInteractive()   ? Preferences::getIrCpuCount(threadCount)
                      : threadCount < 1 ? getLogicalProcessorCount()
                                        : threadCount;
  settings->set(Setting::ThreadCount, threads);
  settings->set(Setting::RefreshInterval, Preferences::getValue(Preferences::RefreshInterval).GetInt32());
  settings->set(Setting::DiskMemoryLimit, Preferences::getHddMemoryLimit());
  settings->set(Setting::HostButtonLabel, "> C4D");
  settings->set(Setting::WindowTitle,
                replaceNubrixToken(Preferences::getNubrixString(Preferences::RenderStamp), "bpn", PRODUCT_VERSION));
  settings->set(Setting::KeepWindowImage, true);
  // Kept at 1 or more: a preference of 0.5 is written as 1.
  settings->set(Setting::RefreshGrowth,
                std::max(1.f, float(Preferences::getValue(Preferences::RefreshGrowth).GetFloat())));
  settings->set(Setting::AutosaveOn, bool(Preferences::getValue(Preferences::AutosaveOn).GetBool()));
  settings->set(Setting::AutosaveFolder, Preferences::getPathAsNubrixString());
  settings->set(Setting::AutosaveInterval, float(Preferences::getValue(Preferences::AutosaveInterval).GetFloat()));
  settings->set(Setting::AutosaveCount, Preferences::getValue(Preferences::AutosaveKept).GetInt32());
  settings->set(Setting::AutosaveOldRenders, Preferences::getValue(Preferences::AutosaveMode).GetInt32());
  if (isPreview() || isInteractive()) {
    settings->set(Setting::KeepHistory, false);
    settings->set(Setting::RenderStampOn, false);
  } else {
    settings->set(Setting::KeepHistory, bool(Preferences::getValue(Preferences::VfbHistory).GetBool()));
  }
  if (flags.load().has(RenderSessionFlag::Resume)) settings->set(Setting::CachePrecompute, false);
}

bool RenderSession::initialize(BaseList2D* videoPost, Flags<RenderSessionFlag> newFlags, BaseContainer const& container,
                               GeMarker const* document, C4DNodeUuid const& camera) {
  // Finalizing clears flags and container, so both are assigned only after it. The scene of the
  // global core is emptied here as well, which finalize does only on request.
  finalize(Flags(FinalizeFlag::KeepCopiers) | FinalizeFlag::ClearGlobalScene);
  mRunning = false;
  mEnoughBitmapData = false;
  flags = newFlags;
  renderContainer = container;
  mFrameTimer.reset();
  mFrameTotalTime = 0;
  mDenoisingProgress = 0;
  mCallbackState.access()->isStopNoted = false;
  // Set before there is a core. isInitialised also asks for the core, so a session whose core
  // could not be created still counts as not initialised.
  mInitialised = true;

  // A logger that shows the core's status on this render; a core of its own, but for the global session.
  RenderVP* renderVp = videoPost ? videoPost->GetNodeData<RenderVP>() : nullptr;
  if (isGlobalSession()) {
    if (!core) return false;
    // The core and its logger stay; only the node, the category and the prefix change with the
    // render.
    if (auto logger = dynamicPointerCast<RenderLogger>(core->getLogger()))
      logger->attach(renderVp, isInteractive() ? C4DLoggerCategory::Interactive : C4DLoggerCategory::FinalRender,
                     getLogPrefix(newFlags));
  } else {
    auto const category = isPreview() ? C4DLoggerCategory::Preview : C4DLoggerCategory::General;
    auto logger = makeSharedPtr<RenderLogger>(renderVp, category, getLogPrefix(newFlags), events);
    replaceCore(
        Core::createInstance(settings, logger, isPreview() ? String("PreviewIRenderingCore") : "IRenderingCore"));
  }
  if (!core) return false;

  {
    auto const marker = mDocumentMarker.access();
    // Rendering document A twice keeps the pending edits, A and then B drops them. No document
    // counts as another one, even twice in a row.
    if (!(document && *marker && **marker == *document)) {
      settings->takeEdits();  // they were meant for another document
      frameBufferHandler.hasOtherPicture = true;
    }
    *marker = document ? Optional<GeMarker>(*document) : Optional<GeMarker>();
  }
  if (isInteractive()) mParts->translationMap.access()->reset();
  // Needs the scene of the core, so it cannot move above the creation of the core.
  cameraHandler = CameraHandler(videoPost, core->getScene(), camera);
  lightMix.finalize();

  BaseDocument* renderDocument = videoPost ? videoPost->GetDocument() : nullptr;
  Flags<MaterialPool::Flag> poolFlags;
  if (isInteractive()) poolFlags = poolFlags | MaterialPool::Flag::Interactive;
  bool const exports = newFlags.has(RenderSessionFlag::SceneExport);
  if (exports) poolFlags = poolFlags | MaterialPool::Flag::NoHostShading | MaterialPool::Flag::ExportShaders;
  materialPool.initialize(renderDocument, poolFlags);
  if (!objectPool) objectPool.reset(new ObjectPool(this, &materialPool, animationPool));
  animationPool.initializeAnimation(renderDocument, isInteractive());

  // Emptied first, so that a render without the export flag does not find the path of an earlier
  // export.
  exportPath.reset();
  if (exports) {
    Io::Path path;
    Converter::convertPath(renderContainer.GetFilename(RenderRequest::ExportPath), path);
    exportPath = path;
  }
  return true;
}

void RenderSession::finalize(Flags<FinalizeFlag> finalizeFlags) {
  // Waits for the core to stop, because the pools and the scene released below are what it renders
  // from.
  if (isRendering()) cancelRender(true);
  materialPool.finalize();
  frameBufferHandler.finalize(isGlobalSession() || finalizeFlags.has(FinalizeFlag::KeepCopiers));
  if (core) {
    // The global core lives on after the renderer node, so its logger must let go of the node
    // here.
    if (auto logger = dynamicPointerCast<RenderLogger>(core->getLogger()))
      logger->attach(nullptr, C4DLoggerCategory::General, {});
    // A session's own scene is cleared in any case, the global one only if the caller asks.
    if (finalizeFlags.has(FinalizeFlag::ClearGlobalScene) || !isGlobalSession()) {
      core->getScene().clear();
      core->getScene().releaseData();
    }
    if (!isGlobalSession()) replaceCore({});
  }
  animationPool.releaseMemory();
  objectPool.reset();
  mInitialised = false;
  // Until the next initialize the session counts as neither preview nor interactive.
  flags = Flags<RenderSessionFlag>();
  renderContainer.Clear();
}

// Needs a core. An Exception thrown on the way becomes false, so callers have only the result to
// test.
bool RenderSession::setPreviewConfig(IRenderingCore::MtlSceneConfig const& config) try {
  core->setMtlSceneConfig(config);
  return true;
} catch (Exception const&) { return false; }

void RenderSession::updatePostProcessing() {
  // The remembered count starts at -1, so the first call refreshes the display. After that a call
  // with an unchanged count returns at once.
  int const changes = int(settings->getChangeCount());
  if (changes == mPostProcessingChanges) return;
  mPostProcessingChanges = changes;
  frameBufferHandler.updateDisplay();
}

void RenderSession::scheduleFollowing() {
  // The first call queues the task, and further ones join it until it runs. A hundred edits before
  // that cost one round.
  if (mIsFollowingScheduled.exchange(true)) return;
  executeInMainThread(
      [weak = WeakPtr<RenderSession>(sharedFromThis())] {
        SharedPtr<RenderSession> const session = weak.lock();
        if (!session) return;
        // Cleared before the work: an edit that arrives during it queues another round instead of
        // being lost.
        session->mIsFollowingScheduled = false;
        session->followDocument();
        session->updatePostProcessing();
        CameraPostProcessingProperties const& shown = session->cameraHandler.getPostProcessing();
        if (!session->isGlobalSession() || !shown.loaded) return;
        if (shown.isDisabled()) return WxFrameBuffer::getInstance()->reloadPostProcessingData();
        // The answer is dropped; the call only updates mSource, so the next question does not
        // report the same change again.
        session->noticeSource();  // the windows hear of it now
        CameraPostProcessingProperties::reloadWindows();
      },
      MainThreadFlag::Deferred);
}

// A pull at a slider comes as many edits and is one step to undo.
bool RenderSession::beginsEdit(Stack<int> settings) {
  constexpr auto SAME_PULL = std::chrono::seconds(1);
  auto const now = std::chrono::steady_clock::now();
  // The time is renewed with each edit, so edits at 0, 0.8 and 1.6 seconds are one step although
  // the whole pull takes longer than a second. Other settings, or a gap of a second or more, begin
  // a new one.
  bool const continues = settings == mLastEdit.settings && now - mLastEdit.time < SAME_PULL;
  mLastEdit = {std::move(settings), now};
  return !continues;
}

bool RenderSession::followDocument() {
  CameraPostProcessingProperties& shown = cameraHandler.getPostProcessing();
  Stack<SynchronizedSettings::Edit> const edits = settings->takeEdits();
  // A look of its own takes the edits into the properties and leaves the document alone, so there
  // is nothing to undo.
  if (shown.hasOwnLook) {
    if (!edits.empty()) shown.updateAllFromSettings(*settings);
    return false;
  }
  // Starts without a document; edits that continue a pull are saved with this empty handle and add
  // no further undo step.
  UndoHandle undo(UndoHandle::Initialization::NoDocument, UndoHandle::Mode::OwnGroup);
  Stack<int> edited;
  for (SynchronizedSettings::Edit const& edit : edits) {
    edited.push_back(edit.id);
    // The groups become part of the key, so edits with equal ids but different groups are not
    // taken for one pull.
    for (int const group : LightMixProperties::findEditedGroups(edit)) edited.push_back(group);
  }
  Optional<GeMarker> const marker = getDocumentMarker();
  BaseDocument* const document = marker ? Converter::findDocumentByMarker(*marker) : nullptr;
  // beginsEdit is asked before the document, so the time of the pull is noted even if no document
  // is found. Without edits it is not asked at all, and the last pull stays as it was.
  if (!edited.empty() && beginsEdit(std::move(edited)) && document)
    undo = UndoHandle(*document, UndoHandle::Mode::OwnGroup);
  // Saved before the mix is read back below, so that the reading finds the window's edits already
  // in the document.
  lightMix.saveToMultipass(edits, undo);
  // A film keeps the mix that it began with.
  bool const isFilm = shown.isDisabled() && isInitialised();
  bool isEdited = document && !isFilm && lightMix.followDocument(*document, *settings);
  if (!shown.isDisabled()) {
    // The links can be lost; the marker and the camera's id are enough to attach them again.
    if (!shown.findDocument()) shown.attachLinks(getDocumentMarker(), cameraHandler.getCameraId());
    isEdited |= shown.followDocument();
    if (!edits.empty()) shown.saveEdits(edits, undo);
    if (isEdited || !edits.empty()) shown.store(*settings);
  }
  if (isEdited) {
    mLastEdit = {};  // what follows an undo is a step of its own
    updatePostProcessing();
  }
  // Tells the host that the document was changed from here. Changes that came from the document
  // don't need it, and only those count for the returned value.
  if (!edits.empty()) EventAdd();
  return isEdited;
}

// If the count was 42 when the film ended, a later edit raises it and the answer turns false. The
// initial -1 matches no count.
bool RenderSession::isFilmAsRendered() const { return mFilmChanges == int64_t(settings->getChangeCount()); }

bool RenderSession::noticeSource() {
  CameraPostProcessingProperties const& shown = cameraHandler.getPostProcessing();
  // The addresses only serve for comparing. With neither document nor camera the first call
  // answers false, since the remembered pair starts out empty.
  std::pair<BaseDocument const*, BaseObject const*> const source{shown.findDocument(), shown.findCamera()};
  return std::exchange(mSource, source) != source;
}

RenderSession::RenderCallback RenderSession::addRenderCallback(RenderCallback&& callback) {
  RenderCallback kept = std::move(callback);
  std::lock_guard lock(mRenderCallbacksLock);
  // Swept on adding too, so the list does not fill with dead entries while no sequence ends.
  dropExpiredCallbacks();
  mRenderCallbacks.push_back(WeakRenderCallback(kept));
  return kept;
}

void RenderSession::callRenderCallbaks(float progress, RenderCallbackPhase phase) {
  Stack<RenderCallback> callbacks;
  {
    std::lock_guard lock(mRenderCallbacksLock);
    // Locked into strong references here and called after the lock is released, so a callback may
    // add another without blocking itself. Expired ones become empty functions and are skipped.
    for (WeakRenderCallback const& callback : mRenderCallbacks) callbacks.push_back(callback.lock());
  }
  {
    // The destructor takes the mark back even if a callback throws; otherwise stopAfterCallbacks
    // would go on reporting running callbacks.
    struct Calling {
      explicit Calling(Guarded<CallbackState>& shared) : state(shared) { state.access()->isCalling = true; }
      ~Calling() { state.access()->isCalling = false; }
      Guarded<CallbackState>& state;
    } const calling(mCallbackState);
    for (RenderCallback const& callback : callbacks)
      if (callback) callback(*this, progress, phase);
  }
  if (phase != RenderCallbackPhase::SequenceEnded) return;
  std::lock_guard lock(mRenderCallbacksLock);
  dropExpiredCallbacks();
}

bool RenderSession::stopAfterCallbacks() {
  // One access covers the test and the note, so the callbacks cannot end between the two. When
  // none run, an earlier note is left as it is until initialize clears it.
  auto const state = mCallbackState.access();
  state->isStopNoted |= state->isCalling;
  return state->isCalling;
}

void RenderSession::dropExpiredCallbacks() {
  Stack<WeakRenderCallback> alive;
  for (WeakRenderCallback const& callback : mRenderCallbacks)
    if (callback.lock()) alive.push_back(callback);
  mRenderCallbacks = std::move(alive);
}

void RenderSession::initializeTranslationMap(BaseDocument& user, BaseDocument& clone) {
  // The map takes the clone first, in the opposite order of the parameters. A map from an earlier
  // call is replaced.
  mParts->translationMap.access()->emplace(clone, user);
}

BaseObject* RenderSession::findOriginalObject(BaseDocument& user, BaseObject const* object) {
  auto const translationMap = mParts->translationMap.access();
  // The interactive handler goes first; if it knows no original, the map is asked as in other
  // renders. Without a map the answer is null.
  if (isInteractive())
    if (BaseObject* const original = interactiveHandler.findOriginalObject(user, object)) return original;
  return *translationMap ? (*translationMap)->findObject(user, object) : nullptr;
}

}
