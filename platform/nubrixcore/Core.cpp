/*
 * Carries a render from the caller's settings and scene to the finished picture and keeps window,
 * logger and statistics informed on the way. The thread that calls render goes through the phases
 * in turn: freeze the scene, displace, build trees, prepare lights, run passes, denoise and store.
 * Other threads steer it through a RenderControl whose flags the phases poll, so stopping is a
 * request and render returns a little later. The pass count in mStats drives limits, noise checks
 * and learning, and it is noted in the frame so that a later render can resume.
 */
#include "nubrixcore/Core.h"

#include <cmath>
#include <optional>

#include "kestal/Thread.h"
#include "nubrixcore/Help.h"
#include "nubrixcore/src/RenderLoop.h"
#include "nubrixcore/src/basics/BackgroundJob.h"
#include "nubrixcore/src/basics/CallRecorder.h"
#include "nubrixcore/src/denoiser/Denoise.h"
#include "nubrixcore/src/denoiser/Noise.h"
#include "nubrixcore/src/frame/Autosave.h"
#include "nubrixcore/src/frame/KeptPicture.h"
#include "nubrixcore/src/materials/MaterialCompile.h"
#include "nubrixcore/src/scene/Displacement.h"
#include "nubrixcore/src/scene/GeometryBuilder.h"
#include "nubrixcore/src/scene/PreviewStage.h"

namespace Kestal::Nubrix {

using Testing::recordCall;

namespace {

using Clock = std::chrono::steady_clock;

using Phase = RenderPhase;
struct PhaseMessage {
  Phase phase;
  char const* text;
};
// Phases without an entry, such as Displacing or Holding, begin without a log line. "Rendering"
// belongs to FirstPass, so Phase::Rendering itself is silent.
constexpr PhaseMessage PHASE_MESSAGES[] = {{Phase::Parsing, "Parsing scene"},
                                           {Phase::BuildingGeometry, "Preparing geometry"},
                                           {Phase::FirstPass, "Rendering"},
                                           {Phase::Denoising, "Denoising"}};

// An interval of 0 or less switches the check off. With interval 8 the passes 8 and 16 match, and
// so would 0.
bool isMultiple(int64_t number, int interval) { return interval > 0 && number % interval == 0; }

// The ways in which a running render is told to end. One per render, so that work left over from a cancelled render
// never takes the next one for its own.
struct RenderControl {
  // A cancel sets this flag too, so the steps before denoising need to look at this one alone.
  std::atomic<bool> stopPasses{false};  // finish and cancel
  std::atomic<bool> cancelled{false};   // cancel: denoising stops, too
};

// How often the window gets a new image.
class RefreshClock {
 public:
  explicit RefreshClock(SettingsReader const& settings)
      : mInterval(settings.getInt(Setting::RefreshInterval)),
        mGrowth(settings.getBool(Setting::GrowRefreshInterval) ? settings.getFloat(Setting::RefreshGrowth) : 1) {}
  // With an interval of 0 or less the answer is yes after a pass and no while waiting. Otherwise
  // the time since the last yes decides, wherever the call comes from.
  bool check(bool afterPass) {
    auto now = Clock::now();
    if (mInterval <= 0 ? !afterPass : now - mLast < std::chrono::duration<double, std::milli>(mInterval)) return false;
    mLast = now;
    // An interval of 3000 ms with growth 2 becomes 6000, then 10000, and stays there. One that
    // starts above LONGEST, say 15000, is its own upper bound and does not grow.
    if (mInterval > 0) mInterval = std::min(mInterval * mGrowth, std::max(mInterval, LONGEST));
    return true;
  }

 private:
  static constexpr double LONGEST = 10000;
  double mInterval, mGrowth;
  Clock::time_point mLast = Clock::now();
};

// Three locks split the shared state: mWindowLock for the window, mLock for the control of the
// running render, mPickLock for the frozen scene. No method here takes one of them while it holds
// another; keep it so, or the order of locking starts to matter.
class RenderingCore final : public IRenderingCore {
 public:
  RenderingCore(SharedPtr<ISettings> settings, SharedPtr<ILogger> logger, String const& name)
      : mName(name),
        mSettings(std::move(settings)),
        mLogger(std::move(logger)),
        mScene(name),
        mFrame(name, mStats),
        mBuilder(makeSharedPtr<GeometryBuilder>()) {
    // The frame asks back for the text whenever it wants a stamp. The lambda holds this, which
    // works because mFrame is a member of the same core.
    mFrame.stampText = [this] { return getStampText(); };
  }
  ~RenderingCore() override { setFrameBufferWindow({}); }  // its threads speak with the core to the last

  SharedPtr<ILogger> getLogger() const override { return mLogger; }
  ISettings& getSettings() const override { return *mSettings; }
  Scheduler& getScheduler() override { return mScheduler; }
  IScene& getScene() override { return mScene; }
  IFrameBuffer& getFrameBuffer() override { return mFrame; }
  Stats& getStats() override { return mStats; }
  FrameBufferMemory getMemory() const override { return mFrame.getMemory(); }

  void setFrameBufferWindow(SharedPtr<IFrameBufferWindow> window) override {
    std::lock_guard guard(mWindowLock);
    std::swap(mWindow, window);  // the former one ends after the lock
  }
  // The lock ends with the return and the raw pointer owns nothing, so a caller that uses it must
  // make sure that the window stays set meanwhile.
  IFrameBufferWindow* getFrameBufferWindow() const override {
    std::lock_guard guard(mWindowLock);
    return mWindow.get();
  }

  void setMtlSceneConfig(MtlSceneConfig const& config) override {
    recordCall(mName, "setMtlSceneConfig", config.mode, config.radius);
    // Every comparison with NaN is false, so radius < 0 alone would let it through. After a throw
    // the former configuration is still in place.
    if (std::isnan(config.radius) || config.radius < 0 || Testing::takeFault(Testing::Fault::MtlSceneConfig))
      throw Exception("The radius of the previewed object is not usable");
    mPreview = config;
  }
  void setClearImage(bool clear) override {
    recordCall(mName, "setClearImage", clear);
    mClearsImage = clear;
  }
  void prepareInteractive() override {
    recordCall(mName, "prepareInteractive");
    mScene.setKeepsScene(true);
  }
  // Belongs between renders: mFormerPicture has no lock, and renderFrame reads and writes it.
  void endInteractiveFrame() override {
    recordCall(mName, "endInteractiveFrame");
    mScene.setKeepsScene(false);
    mFormerPicture.reset();
  }
  SharedPtr<Polymorphic> holdFrame() override { return mScene.getFrozen(); }

  void render() override;
  void cancel() override;
  void finish() override;
  void abortParsing() override;
  UserStopState getUserStopState() const override { return mStopState; }

  void exportScene(Io::Path const& path, ISceneExportConfig const& config) override {
    recordCall(mName, "exportScene", path);
    if (Testing::takeFault(Testing::Fault::ExportOutOfMemory)) throw OutOfMemoryException();
    // The writer returns what it could not put into the file, and each such item becomes one log
    // line instead of a failure.
    for (String const& what : writeSceneFile(path, mScene.getContents(config), *mSettings, mFrame, config))
      log(55, "Left out of " + path.nativeStr() + ": " + what);
  }
  void reapplyPostProcessing() override;
  void refreshDisplay() override { tellWindow(&IFrameBufferWindow::displayChanged); }
  Optional<PickedSurface> pick(Vector2 point) override;

 private:
  // Under the lock instead of a reference: were that the last one, the window would end on this thread, which may be
  // one of those that it waits for.
  void tellWindow(void (IFrameBufferWindow::*change)()) const {
    std::lock_guard guard(mWindowLock);
    if (mWindow) (mWindow.get()->*change)();
  }
  void log(int kind, String const& text) const {
    if (mLogger) mLogger->logMsg({uint8_t(kind), text});
  }
  void warnUnlessSaved(bool isSaved) const {
    if (!isSaved) log(55, "The render could not be saved into the autosave folder");
  }
  String getStampText() const;
  void enterPhase(Optional<Phase>);
  void runOnWorker(Function<void()> const&);
  void renderFrame(SharedPtr<RenderControl> const&);
  SharedPtr<KeptPicture const> findFormerPicture(bool isInteractive);
  void runPasses(FrozenScene const&, Integrator&, RenderControl const&, bool resume,
                 SharedPtr<KeptPicture const> const& former);
  void gatherSamples(RenderSettings const&, RenderControl const&);
  void finishPicture(RenderSettings const&, RenderControl const&);
  int64_t getNextStop(RenderSettings const&, int64_t passes) const;
  bool isTimeOver(RenderSettings const&) const;
  bool isLimitReached(RenderSettings const&, float noise) const;
  void countScene(FrozenScene const&);
  void fillGrey();

  String mName;
  SharedPtr<ISettings> mSettings;
  SharedPtr<ILogger> mLogger;
  Scheduler mScheduler;
  // Has to stay before mFrame, whose constructor is handed it: members are built in the order of
  // their declaration.
  Stats mStats;
  SceneStore mScene;
  FrameStore mFrame;
  SharedPtr<GeometryBuilder> mBuilder;
  BackgroundJob mGeometryJob;
  MtlSceneConfig mPreview;
  // Read at the start of a render and not reset there, so false holds for the following renders
  // until someone sets true.
  std::atomic<bool> mClearsImage{true};
  // Written under mLock but read without it, hence atomic.
  std::atomic<UserStopState> mStopState{UserStopState::EndedByItself};

  mutable SimpleLock mWindowLock;  // guards the next; held while the window is told something
  SharedPtr<IFrameBufferWindow> mWindow;

  SimpleLock mLock;                   // guards the next
  SharedPtr<RenderControl> mControl;  // while a render runs

  // Two kinds of nothing: an empty Optional asks for a new copy, while a null pointer inside it is
  // an answer that stays.
  Optional<SharedPtr<KeptPicture const>> mFormerPicture;  // of an interactive render; null: there was none

  SimpleLock mPickLock;       // held while a ray looks at the frozen scene
  bool mCanBePicked = false;  // nothing changes the scene
};

// An empty phase means that the render has ended; the window hears of it, the logger does not. The
// statistics change first, so that a window which looks at them when told finds the new phase.
void RenderingCore::enterPhase(Optional<Phase> phase) {
  mStats.setPhase(phase);
  if (phase) {
    for (PhaseMessage const& message : PHASE_MESSAGES)
      if (message.phase == *phase) log(33, String::fromAscii(message.text));
    if (mLogger) mLogger->renderPhaseChange(*phase);
  }
  tellWindow(&IFrameBufferWindow::renderStateChanged);
}

// Reads the settings at every call, so a changed stamp needs no new render. An empty text means no
// stamp.
String RenderingCore::getStampText() const {
  SettingsReader settings(*mSettings);
  if (!settings.getBool(Setting::RenderStampOn)) return {};
  return expandPlaceholders(settings.getString(Setting::RenderStamp), *mSettings, mStats, mFrame.getSize(), 1);
}

void RenderingCore::cancel() {
  recordCall(mName, "cancel");
  std::lock_guard guard(mLock);
  // Without a running render there is nothing to stop, and the state of the last one stays as it
  // was.
  if (!mControl) return;
  mControl->cancelled = mControl->stopPasses = true;
  mStopState = UserStopState::Cancelled;  // whoever sees it counts on the core having stopped
}

void RenderingCore::finish() {
  recordCall(mName, "finish");
  std::lock_guard guard(mLock);
  if (!mControl) return;
  mControl->stopPasses = true;
  // A finish after a cancel must not hide it: the picture is not completed any more. The other way
  // round, a cancel after a finish does turn the state into Cancelled.
  if (!mControl->cancelled) mStopState = UserStopState::Finished;
}

void RenderingCore::abortParsing() {
  recordCall(mName, "abortParsing");
  auto progress = mStats.getProgress();
  // The phase stays Parsing until renderFrame goes on to the next one, so reading the settings and
  // freezing the scene both count as parsing.
  if (progress && progress->phase == Phase::Parsing) cancel();
}

void RenderingCore::reapplyPostProcessing() {
  recordCall(mName, "reapplyPostProcessing");
  // The new chain is built completely before it replaces the former one, which stays alive through
  // the temporary pointer until the constructor has returned.
  auto display = makeSharedPtr<DisplayChain>(*mSettings, mFrame.getDisplay().get());
  if (!display->getWarning().empty()) log(55, display->getWarning());
  mFrame.setDisplay(display);
  mFrame.setRegions(makeSharedPtr<RegionMask>(*mSettings, mFrame.getSize()));
  refreshDisplay();
}

Optional<PickedSurface> RenderingCore::pick(Vector2 point) {
  // Held for the whole search: renderFrame takes the same lock to clear mCanBePicked, so it waits
  // here before it touches the scene.
  std::lock_guard guard(mPickLock);
  SharedPtr<FrozenScene> const scene = mCanBePicked ? mScene.getFrozen() : SharedPtr<FrozenScene>();
  if (!scene) return {};
  Pixel const size = scene->camera.getImageSize();
  Ray ray;
  // The fraction counts y from the top, the camera from the bottom. On 640 by 360 the point (0.25,
  // 0.25) becomes (160, 270).
  if (!scene->camera.createSharpRay({point.x * float(size.x), (1 - point.y) * float(size.y)}, ray)) return {};
  // Each round starts just behind the surface found before: after a hit at distance 10 with
  // epsilon 0.01 the ray begins at 10.01, or it would meet the same surface again.
  for (Hit hit; scene->geometry.trace(ray, hit); ray.minDistance = hit.distance + hit.epsilon) {
    SceneInstance const& instance = scene->instances[hit.instance];
    // Some materials let the camera look through.
    if (instance.getMaterial(hit.material).forRay[int(RayType::direct)])
      return PickedSurface{instance.source, scene->camera.getDepth(hit.position)};
  }
  return {};
}

void RenderingCore::render() {
  recordCall(mName, "render");
  auto control = makeSharedPtr<RenderControl>();
  {
    std::lock_guard guard(mLock);
    // Thrown before the guard below exists, so a refused call leaves the control of the running
    // render alone.
    if (mControl) throw Exception("The render core is rendering already");
    mControl = control;
    mStopState = UserStopState::EndedByItself;
  }
  // The destructor also runs when an exception leaves render, so the core can be used again after
  // a failure.
  struct End {
    RenderingCore& core;
    ~End() {
      {
        std::lock_guard guard(core.mLock);
        core.mControl.reset();
      }
      // Comes after the reset and outside the lock: whoever reacts to the end finds no render
      // running, and the window is not told anything under mLock.
      core.enterPhase({});
    }
  } end{*this};

  if (Testing::takeFault(Testing::Fault::RenderOutOfMemory)) throw OutOfMemoryException();
  try {
    renderFrame(control);
  } catch (...) {
    // Whatever failed gives its memory back; the caller's scene stays.
    mScene.dropStructures();
    // Throwing again sorts the exception by type: an OutOfMemoryException passes as it is,
    // std::bad_alloc turns into one, and everything else leaves unchanged.
    try {
      throw;
    } catch (OutOfMemoryException const&) { throw; } catch (std::bad_alloc const&) {
      throw OutOfMemoryException();
    }
  }
}

// Maps count on being called by the scheduler's workers.
void RenderingCore::runOnWorker(Function<void()> const& work) {
  struct WorkTask : Task {
    Function<void()> work;
    // Carries a failure from the worker to the waiting thread, which throws it again as if it had
    // done the work itself.
    std::exception_ptr error;
    SharedPtr<Task> process() override {
      try {
        work();
      } catch (...) { error = std::current_exception(); }
      return {};
    }
  };
  auto task = makeSharedPtr<WorkTask>();
  task->work = work;
  mScheduler.submit(task, TaskPriority::Normal, TaskNesting::Independent);
  // The caller blocks here, which is why the work may refer to the caller's local variables.
  task->wait();
  if (task->error) std::rethrow_exception(task->error);
}

// Objects that the mask leaves out keep their place in the picture. While someone edits, it is that of the beginning:
// what moves would leave a trail. Null: nothing stays.
SharedPtr<KeptPicture const> RenderingCore::findFormerPicture(bool isInteractive) {
  if (!mScene.keepsOutsideMask()) {
    mFormerPicture.reset();
    return {};
  }
  if (!isInteractive) return mFrame.copyPicture();
  // A null picture fits every size, since nothing was there to keep. A copy of 640 by 360 no
  // longer fits a frame of 800 by 600 and is taken anew.
  bool const hasItsSize = mFormerPicture && (!*mFormerPicture || (*mFormerPicture)->getSize() == mFrame.getSize());
  if (!hasItsSize) mFormerPicture = mFrame.copyPicture();
  return *mFormerPicture;
}

// Each step needs the results of those before it, and the steps up to the integrator return early
// once stopPasses is set. Such an early end skips finishPicture, so nothing is denoised or stored;
// a stop during the passes still leads there.
void RenderingCore::renderFrame(SharedPtr<RenderControl> const& control) {
  // Read what the caller set up.
  mStats.reset();
  enterPhase(Phase::Parsing);
  RenderSettings settings = RenderSettings::read(*mSettings);
  // 0 threads stands for all logical processors.
  mScheduler.setParallelWorkerThreadsCount(settings.threads ? settings.threads : getLogicalProcessorCount());
  if (mFrame.getSize() == Pixel()) mFrame.setSizeAndRegion({640, 360}, {{0, 0}, {640, 360}});
  // Resuming needs samples to go on with; on an empty frame even a render that should not clear
  // starts from the beginning.
  bool resume = !mClearsImage && mFrame.getContent().passes > 0;
  // Copied before the frame is cleared below, as the picture would be gone afterwards.
  SharedPtr<KeptPicture const> const former = findFormerPicture(settings.interactive);
  if (resume) {
    // The statistics were reset above, so the former passes are put back and count towards the
    // limits: with 100 kept passes and a limit of 150, 50 more follow.
    mStats.add(mFrame.getContent());
    mFrame.forgetFormer();
  } else {
    bool const keepsRest = mFrame.keepAround(RegionMask(*mSettings, mFrame.getSize()));
    if (!keepsRest) mFrame.clear({});
    if (!keepsRest || settings.interactive) mFrame.setFinestStep(0);  // whoever edits waits for what is new
    // Until noteContent writes a new count the frame reports no passes, so a render cancelled this
    // early is not resumed.
    mFrame.setContent({});
  }
  mFrame.setDenoised({});
  // The guides have to be ready before the first samples arrive. Mode 3 gets them as well,
  // although finishPicture does not denoise in that mode.
  if (settings.denoiseMode > 0) mFrame.prepareGuides();
  // Needs the final frame size for the region mask, and makes the display that the frozen scene
  // gets further down.
  reapplyPostProcessing();
  if (Testing::isRecordOnly()) return fillGrey();
  // Here the samples come through merging, so no scene is frozen and no geometry built.
  if (settings.holdAtEnd) {
    gatherSamples(settings, *control);
    return finishPicture(settings, *control);
  }

  // Trees that a cancelled render began belong to the scene that stays.
  if (!mGeometryJob.finishLast(control->stopPasses)) return;
  {
    std::lock_guard guard(mPickLock);
    // Before the freeze, which may change what a pick looks at.
    mCanBePicked = false;
  }
  // Made before the freeze and kept until this method returns, by whatever way, so the stage lasts
  // as long as the render that uses it.
  std::optional<PreviewStage> stage;
  if (mPreview.mode == 0) stage.emplace(mScene, mPreview);
  SharedPtr<FrozenScene> scene;
  runOnWorker([&] { scene = mScene.freeze(settings, mFrame.getSize(), control->stopPasses); });
  for (String const& problem : scene->materials->takeProblems()) log(55, problem);
  if (stage) stage->arrange(*scene, mFrame.getSize());
  scene->display = mFrame.getDisplay();
  if (control->stopPasses) return;

  enterPhase(Phase::Displacing);
  displaceGeometry(*scene, mScheduler, control->stopPasses);
  if (control->stopPasses) return;

  // Acceleration structures. The work may outlive this call, so it shares all that it needs.
  enterPhase(Phase::BuildingGeometry);
  auto build = [scene, control, builder = mBuilder] { builder->build(*scene, control->stopPasses); };
  // On a stop this returns false although the build may still be running; the next render has to
  // get past finishLast before it touches the scene.
  if (!mGeometryJob.run(build, control->stopPasses)) return;
  countScene(*scene);
  {
    std::lock_guard guard(mPickLock);
    // Stays true after the render has ended, so the last picture can be picked from until the next
    // render clears it.
    mCanBePicked = true;
  }

  enterPhase(Phase::PreparingLights);
  Stack<RenderElementData> elements;
  for (ElementChannel const& element : mFrame.getLayout()->elements) elements.push_back(element.data);
  Integrator integrator(*scene, elements, mScheduler, control->stopPasses);
  if (control->stopPasses) return;
  mStats.setValue(StatId::Lights, integrator.getLightCount());

  runPasses(*scene, integrator, *control, resume, former);
  finishPicture(settings, *control);
}

// The samples come from other machines, through the frame buffer's merge; each is counted where it is merged.
void RenderingCore::gatherSamples(RenderSettings const& settings, RenderControl const& control) {
  enterPhase(Phase::Rendering);
  auto const start = Clock::now();
  auto isOver = [&] {  // the time in the statistics is the sum of all machines
    auto const time = std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - start).count();
    return (settings.timeLimitMs > 0 && time >= settings.timeLimitMs) ||
           (settings.passLimit > 0 && mStats.getValue(StatId::Passes) >= settings.passLimit);
  };
  // Noise says something only when no part of the image is missing.
  int64_t measuredPasses = 0;
  auto isClean = [&] {
    int64_t const passes = mStats.getValue(StatId::Passes);
    // After a measurement at 40 passes with interval 16 the next one is due at 56. While rows are
    // missing measuredPasses stays, so the check is tried again at the next round.
    if (settings.noiseCheckInterval <= 0 || passes < measuredPasses + settings.noiseCheckInterval) return false;
    if (!mFrame.hasMergedAllRows()) return false;
    measuredPasses = passes;
    Noise const noise = Noise::measure(*mFrame.getLayout());
    if (!noise.isKnown()) return false;
    // Stored as a whole number of hundred-thousandths: a fraction of 0.0125 becomes 1250. The
    // limit below is in percent, where the same noise is 1.25.
    mStats.setValue(StatId::Noise, int64_t(noise.getFraction() * 100000));
    return settings.noiseLimit > 0 && noise.getFraction() * 100 <= settings.noiseLimit;
  };
  while (!control.stopPasses && !isOver() && !isClean()) sleep(5);
  // A reached limit does not end the render here. It waits for finish or cancel, and only then
  // does the picture go on to finishPicture.
  enterPhase(Phase::Holding);
  while (!control.stopPasses) sleep(5);
}

void RenderingCore::finishPicture(RenderSettings const& settings, RenderControl const& control) {
  // After a cancel the picture is neither denoised nor saved, while after a finish it is both if
  // the settings ask for it.
  if (control.cancelled) return;
  bool denoises = settings.denoiseMode > 0 && settings.denoiseMode != 3 && mFrame.hasImage();
  if (denoises) {
    enterPhase(Phase::Denoising);
    auto showProgress = [this](float done) { mStats.setFraction(done); };
    // Gets cancelled and not stopPasses: a finish has set the latter already, and denoising would
    // end before it began.
    mFrame.setDenoised(denoise(*mFrame.getLayout(), settings, mScheduler, control.cancelled, showProgress));
    if (control.cancelled) return;
  }
  enterPhase(Phase::Storing);
  if (mFrame.hasImage()) warnUnlessSaved(Autosave(SettingsReader(*mSettings)).saveFinished(mFrame));
  refreshDisplay();
}

// Called after the build, as the builder's memory is one of the values.
void RenderingCore::countScene(FrozenScene const& scene) {
  SceneCounts const& counts = scene.counts;
  FrameBufferMemory memory = mFrame.getMemory();
  mStats.setValue(StatId::UniquePrimitives, counts.uniquePrimitives);
  mStats.setValue(StatId::InstancedPrimitives, counts.instancedPrimitives);
  mStats.setValue(StatId::Instances, counts.instances);
  mStats.setValue(StatId::GeometryGroups, counts.groups);
  mStats.setValue(StatId::Materials, scene.materials->getCount());
  mStats.setValue(StatId::GeometryBytes, mBuilder->getMemory());
  mStats.setValue(StatId::FrameBufferBytes, memory.beauty + memory.elements);
  mStats.setValue(StatId::RenderElements, mFrame.getElementCount());
}

// Alternates between a batch of passes and the checks that are due after it. The batches are cut
// so that each check falls on the pass where it belongs.
void RenderingCore::runPasses(FrozenScene const& scene, Integrator& integrator, RenderControl const& control,
                              bool resume, SharedPtr<KeptPicture const> const& former) {
  RenderSettings const& settings = scene.settings;
  enterPhase(resume ? Phase::Rendering : Phase::FirstPass);
  if (resume) log(33, "Rendering");  // only a first pass says so itself
  RenderLoop loop(mScheduler, scene, integrator, mFrame, mStats, control.stopPasses, resume);
  loop.leftOut = former;
  RefreshClock refresh{SettingsReader(*mSettings)};
  Autosave autosave{SettingsReader(*mSettings)};
  auto getPasses = [this] { return mStats.getValue(StatId::Passes); };
  auto noteContent = [&] {
    mFrame.setContent({uint64_t(getPasses()), mStats.getValue(StatId::RenderTimeMs), mStats.getValue(StatId::Noise)});
  };
  loop.whileWaiting = [&] {
    if (refresh.check(false)) refreshDisplay();
    // The time can run out in the middle of a batch. The pass at hand is still completed, so that
    // no part of the image has fewer samples than the rest.
    if (isTimeOver(settings)) loop.stopAfterPass();
    if (autosave.isDue() && mFrame.hasImage()) warnUnlessSaved(autosave.saveRunning(mFrame));
  };

  // Interactive renders show a coarse image first.
  if (settings.interactive && !resume)
    for (int step = 1 << std::min(settings.interactiveScale, 5); step > 1; step /= 2) {
      // With interactiveScale 3 the steps are 8, 4 and 2; values above 5 count as 5 and begin with
      // 32. Step 1 is left to the passes, and scale 0 shows no coarse image.
      if (!loop.renderGrid(step)) return;
      mFrame.setFinestStep(step);
      refreshDisplay();
    }

  // The first pass shows up before the surfaces learn, and whoever drags an object sees some more of them. Without a
  // limit nobody knows how many passes follow: the surfaces learn again whenever there are four times as many.
  constexpr int64_t FEW = 8, NEVER = std::numeric_limits<int64_t>::max();
  int64_t nextLesson = settings.interactive ? FEW : 1, learntPasses = 0;
  auto learn = [&] {
    bool const isLimited = settings.passLimit > 0;
    int64_t const limit = settings.interactive ? FEW : settings.passLimit, passes = getPasses();
    // Without a limit the lessons come after 1, 4 and 16 passes and are worth 1, 3 and 12, the
    // passes since the lesson before. With a limit there is one lesson, worth the limit, or FEW
    // while someone edits.
    int64_t const worth = isLimited ? limit : passes - learntPasses;
    mStats.addToValue(StatId::Rays, integrator.learn(worth, mScheduler, control.stopPasses));
    learntPasses = passes;
    nextLesson = isLimited ? NEVER : 4 * passes;
  };

  // Noise below 0 means not measured yet. Between two checks the last measured value goes on
  // counting.
  for (float noise = -1; !isLimitReached(settings, noise);) {
    // The integrator is new in every render, so a resumed one with enough passes learns right at
    // the start.
    if (getPasses() >= nextLesson) learn();
    bool isComplete = loop.renderPasses(getPasses(), std::min(getNextStop(settings, getPasses()), nextLesson));
    // Also after an incomplete batch, so that the frame knows what it holds when the next render
    // resumes.
    noteContent();
    if (!isComplete) return;
    mFrame.setFinestStep(1);
    // getNextStop lets the first pass run alone, so a new render comes by here with exactly 1. A
    // resumed one begins with at least 1 and is past it.
    if (getPasses() == 1) enterPhase(Phase::Rendering);

    bool checksNoise = isMultiple(getPasses(), settings.noiseCheckInterval);
    bool steers = settings.steersSampling() && isMultiple(getPasses(), settings.adaptiveInterval);
    if (checksNoise || steers) {
      noise = loop.measureNoise(steers);
      if (noise >= 0) mStats.setValue(StatId::Noise, int64_t(noise * 100000));
      noteContent();
    }
    // Not before: a resumed render goes on with the sampling that these passes ask for.
    if (control.stopPasses) return;
    if (refresh.check(true)) refreshDisplay();
  }
}

// The pass after which something has to be looked at before the next one may begin.
int64_t RenderingCore::getNextStop(RenderSettings const& settings, int64_t passes) const {
  constexpr int64_t MOST_AT_ONCE = 50;
  // The first pass runs alone to show something soon. With a refresh for every pass the batches
  // shrink to one, but without a window nobody would see it.
  if (passes == 0 || (settings.refreshesEveryPass && getFrameBufferWindow())) return passes + 1;
  int64_t next = passes + MOST_AT_ONCE;
  auto stopAtMultiple = [&](int interval) {
    // The next multiple lies strictly above passes, so the loop moves on even from a multiple.
    // From pass 20 the intervals 16 and 8 give 32 and 24, and the batch ends at 24.
    if (interval > 0) next = std::min(next, (passes / interval + 1) * interval);
  };
  stopAtMultiple(settings.noiseCheckInterval);
  if (settings.steersSampling()) stopAtMultiple(settings.adaptiveInterval);
  return settings.passLimit > 0 ? std::min<int64_t>(next, settings.passLimit) : next;
}

// Asked while waiting, to end after the pass at hand, and by isLimitReached, to begin no other.
bool RenderingCore::isTimeOver(RenderSettings const& settings) const {
  return settings.timeLimitMs > 0 && mStats.getValue(StatId::RenderTimeMs) >= settings.timeLimitMs;
}

// Limits of 0 do not count; with all of them at 0 the passes go on until finish or cancel.
bool RenderingCore::isLimitReached(RenderSettings const& settings, float noise) const {
  if (settings.passLimit > 0 && mStats.getValue(StatId::Passes) >= settings.passLimit) return true;
  if (isTimeOver(settings)) return true;
  return settings.noiseLimit > 0 && noise >= 0 && noise * 100 <= settings.noiseLimit;
}

// One pass of grey, for tests that only look at the calls.
void RenderingCore::fillGrey() {
  enterPhase(Phase::FirstPass);
  auto layout = mFrame.getLayout();
  TileSamples samples;
  for (int tile = 0; tile < layout->getTileCount(); ++tile) {
    auto [min, max] = layout->getTile(tile);
    // One TileSamples serves all tiles, so it has to be set up for the bounds of each before it is
    // filled.
    samples.begin(min, max, layout->elements.size(), false);
    std::fill(samples.beauty.begin(), samples.beauty.end(), Float4{{0.5f, 0.5f, 0.5f, 1}});
    std::fill(samples.sums.begin(), samples.sums.end(), SampleSums{1, 1});
    std::fill(samples.elements.begin(), samples.elements.end(), Float4{{0.5f, 0.5f, 0.5f, 1}});
    FrameStore::addTile(*layout, samples, {1, 1, 1});
  }
  mStats.addToValue(StatId::Passes, 1);
  mFrame.setFinestStep(1);
  // In the order of noteContent: one pass, no render time, and -1 for noise that was not measured.
  mFrame.setContent({1, 0, -1});
  refreshDisplay();
}

}

SharedPtr<IRenderingCore> Core::createInstance(SharedPtr<ISettings> settings, SharedPtr<ILogger> logger,
                                               String const& name) {
  // Settings are required, and without them the caller gets an empty pointer. A missing logger is
  // accepted, as the core checks for it before each message.
  if (!settings || Testing::takeFault(Testing::Fault::CreateInstance)) return {};
  SharedPtr<IRenderingCore> core = makeSharedPtr<RenderingCore>(std::move(settings), std::move(logger), name);
  Testing::addLiveInstance(name, core);
  return core;
}

// The bracket has to stay: callers cut there and are left with "10.2.0 ".
String Core::getLibVersion() { return "10.2.0 (built Dec 31 2026)"; }

String Core::getHelpLink(int errorCode) {
  return String("http://localhost/nubrix/help/") + StringView(Testing::toArgument(errorCode));
}

}
