// Renders started and ended through the one interface for them.
#include <future>

#include "InteractiveTest.h"
#include "cinema/BitmapFilters.h"
#include "cinema/CommandData.h"
#include "cinema/Desktop.h"
#include "cinema/HostScript.h"
#include "cinema/WorldContainer.h"
#include "gui/GlobalPreferences.h"
#include "menu/CommandHook.h"
#include "renderer/RenderParameters.h"
#include "renderer/utils/CameraHandler.h"
#include "utils/PictureViewer.h"
#include "utils/RenderSettingsParameters.h"

using namespace Kestal::Nubrix;

// Starts, stops and restarts renders through Interface and checks what runs afterwards. Most tests
// open an endless scene, so that a render lasts until it is stopped, and turn the host's message
// loop with PumpUntil() while they wait. Preferences, scripted answers and the global session are
// shared with the host, so a test sets preferences and answers before the call that reads them. A
// render must have ended before the next plain start, since a second one is refused.
class StartAndStop : public InteractiveTest {
 protected:
  using StartFlag = Interface::StartFlag;
  using StopFlag = Interface::StopFlag;
  using State = Interface::RenderingCheckFlag;

  // Rendered without end.
  void openEndless() {
    openAsUser(R"({ "type": 5103, "id": "cam", "pos": [0, 0, -500] }, { "type": 5159 })");
    // With 2501 at 0 the render does not end by itself. A test that needs it to do so sets 1
    // instead.
    setRenderer(2501, 0);
  }
  // Needs an open document that still contains the renderer's video post, as the result of find()
  // is used unchecked.
  void setRenderer(Int32 id, Int32 value) { RenderVP::find(document)->SetParameter(DescID(id), GeData(value)); }
  bool start(Kestal::Flags<StartFlag> flags) { return Interface::startRendering(flags); }
  bool waitForEnd() {
    // A running state of 0 means that no render is left. The time limit turns a render that hangs
    // into a failed expectation.
    return host->PumpUntil([] { return !Interface::getRunningState(); }, LONGEST_WAIT_MS);
  }
};

TEST_F(StartAndStop, OneRenderRunsAtATimeWhereItWasAskedFor) {
  openEndless();
  struct Case {
    Kestal::Flags<StartFlag> flags;
    int windowPreference;
    State state;
    bool isCommand;  // the host renders into its picture viewer
  };
  // Without flags the preference decides: 0 leads to the picture viewer and 1 to the window. A
  // flag that names a place wins over it, which is why the first two cases pair each place with
  // the opposite preference.
  for (auto const& [flags, preference, state, isCommand] :
       {Case{StartFlag::FrameBufferWindow, 0, State::FinalRender, false},
        Case{StartFlag::PictureViewer, 1, State::FinalRender, true}, Case{{}, 0, State::FinalRender, true},
        Case{{}, 1, State::FinalRender, false}, Case{StartFlag::Takes, 0, State::FinalRender, true},
        Case{StartFlag::Interactive, 0, State::Interactive, false},
        Case{Kestal::Flags(StartFlag::Interactive) | StartFlag::Viewport, 0, State::InteractiveViewport, false}}) {
    SCOPED_TRACE(testing::Message() << flags.getBits() << ", preference " << preference);
    WorldPreferences(RenderVP::PLUGIN_ID)->SetInt32(GlobalPreferences::IrStart, preference);
    ASSERT_TRUE(start(flags));
    EXPECT_EQ(Interface::getRunningState(), int(state));
    EXPECT_EQ(CheckIsRunning(3), isCommand);
    // Restart is not among the flags, so a running render makes the same call fail.
    EXPECT_FALSE(start(flags)) << "another one";
    // The condition is never met, so this pumps messages for the full 100 ms and the cancel meets
    // a render that has had time to get going.
    host->PumpUntil([] { return false; }, 100);
    // Wait makes the call return after the end, so that the next case finds nothing running.
    EXPECT_TRUE(Interface::cancelRendering(StopFlag::Wait));
    EXPECT_FALSE(CheckIsRunning(3));
  }
}

TEST_F(StartAndStop, TheHostRendersWithItsOwnRenderer) {
  openEndless();
  constexpr Int32 HOST_RENDERER = 0;
  document->GetActiveRenderData()->SetParameter(DescID(RDATA_RENDERENGINE), GeData(HOST_RENDERER));
  EXPECT_TRUE(start(StartFlag::FrameBufferWindow));
  // The start succeeds, yet no final render of ours may be reported: the engine chosen in the
  // document does the work. The endless setting belongs to the other renderer's node, so
  // waitForEnd() can succeed.
  EXPECT_FALSE(Interface::isRunning(State::FinalRender));
  EXPECT_TRUE(waitForEnd());
}

TEST_F(StartAndStop, ThePictureViewerKeepsFinalRendersOfTheWindow) {
  openEndless();
  // One pass, so that the render ends by itself and counts as finished, not cancelled.
  setRenderer(2501, 1);
  ASSERT_TRUE(start(StartFlag::FrameBufferWindow));
  ASSERT_TRUE(waitForEnd());
  EXPECT_TRUE(PictureViewerUtils::hasLastRender());
}

TEST_F(StartAndStop, InteractiveRendersLeaveProcessorsToTheHost) {
  constexpr int PROCESSORS = 8;
  // Holds while no preference is stored: one processor is left free, 7 of 8. It has to come before
  // the loop, which writes the preference.
  EXPECT_EQ(GlobalPreferences::getIrCpuCount(PROCESSORS), PROCESSORS - 1);
  // Zero takes all processors, a positive number takes that many and a negative one leaves that
  // many free: -3 gives 8 - 3 = 5. The result is kept between 1 and the count, so -8 gives 1
  // rather than 0, and 9 gives 8.
  for (auto const& [chosen, used] :
       {std::pair(0, 8), std::pair(-3, 5), std::pair(-8, 1), std::pair(2, 2), std::pair(9, 8)}) {
    WorldPreferences(RenderVP::PLUGIN_ID)->SetInt32(GlobalPreferences::IrThreads, chosen);
    EXPECT_EQ(GlobalPreferences::getIrCpuCount(PROCESSORS), used) << chosen;
  }
}

TEST_F(StartAndStop, ARestartAsksTheUserAndEndsWhatRuns) {
  openEndless();
  auto const window = Kestal::Flags(StartFlag::FrameBufferWindow) | StartFlag::Restart;
  // Nothing runs yet, so Restart has nothing to end and no answer is prepared.
  ASSERT_TRUE(start(window));
  // Answers are laid down before the call that asks. A refusal makes start() fail and must leave
  // the old render running.
  HostScript::Get().Answer(Ask::Question, GeData(false));
  EXPECT_FALSE(start(window));
  EXPECT_EQ(Interface::getRunningState(), int(State::FinalRender));
  HostScript::Get().Answer(Ask::Question, GeData(true));
  EXPECT_TRUE(start(window));
  stop();

  // A render that the host itself has begun
  ASSERT_TRUE(CommandHook::callOriginalCommand(HostCommand::RenderToPictureViewer));
  EXPECT_EQ(Interface::getRunningState(), int(State::HostRender));
  // A render of the host's is not ended without StopHostRender, even with Wait; the restart below
  // does replace it.
  EXPECT_FALSE(Interface::cancelRendering(StopFlag::Wait));
  EXPECT_TRUE(start(window));
  EXPECT_EQ(Interface::getRunningState(), int(State::FinalRender));

  // One that it has begun in a view, beside ours
  ASSERT_TRUE(CommandHook::callOriginalCommand(HostCommand::RenderView));
  HostScript::Get().Answer(Ask::Question, GeData(true));
  EXPECT_TRUE(start(window));
  EXPECT_EQ(Interface::getRunningState(), int(State::FinalRender));
  // With StopHostRender the call covers the host's render as well as ours, so neither is left for
  // the next test.
  EXPECT_TRUE(Interface::cancelRendering(Kestal::Flags(StopFlag::Wait) | StopFlag::StopHostRender));
}

TEST_F(StartAndStop, AStoppedRenderEndsWithItsPassAndASecondStopCancels) {
  openEndless();
  for (StartFlag const place : {StartFlag::FrameBufferWindow, StartFlag::PictureViewer}) {
    ASSERT_TRUE(start(place));
    // The result is ignored because it depends on how far the start has come. What counts is that
    // an endless render ends after this request.
    Interface::tryStopRendering({});  // it may have yet to begin
    EXPECT_TRUE(waitForEnd());
  }

  ASSERT_TRUE(start(StartFlag::FrameBufferWindow));
  HostScript::Get().Answer(Ask::Question, GeData(true));
  // The first call puts the render into its stopping state. The second finds it there and cancels
  // it, and Wait holds that call until the render is gone.
  Interface::tryStopRendering(StopFlag::CancelWhenStopped);
  EXPECT_TRUE(Interface::tryStopRendering(Kestal::Flags(StopFlag::CancelWhenStopped) | StopFlag::Wait));
}

// An image of the host's that is being read until somebody allows its end.
struct SlowImages : BitmapLoaderData {
  // A limit, so that a reader nobody releases ends after 20 s instead of hanging the test.
  static constexpr auto LONGEST_WAIT = std::chrono::seconds(20);
  // Static, because the host keeps one registered loader while the test goes through several
  // rounds. Load() may run on another thread than the test, hence the atomics, and a shared future
  // can be waited on by several readers.
  static inline std::promise<void> mayEnd;
  static inline std::shared_future<void> end;
  static inline std::atomic<bool> isBeingRead, wasWaitedFor;

  // Must run before the scene of each round opens: a promise can be fulfilled only once, so every
  // round needs a fresh one.
  static void begin() {
    mayEnd = {};
    end = mayEnd.get_future();
    isBeingRead = wasWaitedFor = false;
  }
  // Claims a single file name, so other images go to their usual loaders.
  Bool Identify(Filename const& name) override { return name.GetFileString() == String("first.png"); }
  Int32 Load(Filename const&, BaseBitmap* bitmap, Int32) override {
    isBeingRead = true;
    // Blocks the reading thread until the test fulfils the promise. Reaching the limit is
    // recorded, as it shows that something waited for the image instead of giving up on it.
    if (end.wait_for(LONGEST_WAIT) == std::future_status::timeout) wasWaitedFor = true;
    Int32 const result = bitmap->Init(1, 1);
    // White, so that the last check can tell the loaded image from a black substitute.
    bitmap->SetPixel(0, 0, 255, 255, 255);
    return result;
  }
};

TEST_F(StartAndStop, OnlyRendersThatGoOnWaitForImages) {
  ASSERT_TRUE(RegisterBitmapLoaderPlugin(9990003, "Slow images", 0, new SlowImages));
  auto const startWaiting = [&](StartFlag kind) {
    SlowImages::begin();
    openAsUser(
        R"({ "type": 5103, "id": "cam", "pos": [0, 0, -300] },
                  { "type": 5159, "name": "box", "tags": [{ "type": 5616, "material": "picture" }] })",
        R"({ "type": 1032100, "id": "picture", "params": { "4101": false, "4105": true, "4702": { "link": "image" } },
                    "shaders": [{ "type": 5833, "id": "image", "params": { "1000": { "file": ")" SOURCE_DIR
        R"(/examples/first.png" } } }] })");
    ASSERT_TRUE(start(kind));
    EXPECT_TRUE(host->PumpUntil(
        [] {
          auto const core = getNubrixPlugin()->globalSession->getCore();
          // The decltype expression yields an empty progress of the same type while there is no
          // core, so the condition below is simply false then.
          auto const progress = core ? core->getStats().getProgress() : decltype(core->getStats().getProgress())();
          // Both must hold: the image is being read and the first pass has begun. Then the stop
          // arrives while the render depends on the image.
          return SlowImages::isBeingRead && progress && progress->phase == Kestal::Nubrix::RenderPhase::FirstPass;
        },
        LONGEST_WAIT_MS));
  };
  for (StartFlag const kind : {StartFlag::FrameBufferWindow, StartFlag::PictureViewer, StartFlag::Interactive}) {
    SCOPED_TRACE(int(kind));
    startWaiting(kind);
    if (kind == StartFlag::Interactive) {
      // Without the box nothing uses the image any longer, so a picture must appear although the
      // reader is still held back.
      BaseObject* box = document->FindObject("box");
      BaseObject::Free(box);
      finishEdit();
      EXPECT_TRUE(waitForPicture());
    }
    stop();
    // Checked before the promise is fulfilled: had stop() waited for the reader, Load() would have
    // run into its limit and set the flag.
    EXPECT_FALSE(SlowImages::wasWaitedFor);
    // Releases the reader before the document is closed and the next begin() replaces the promise.
    SlowImages::mayEnd.set_value();
    KillDocument(document);
  }

  // No pass has black in its place.
  startWaiting(StartFlag::FrameBufferWindow);
  // This render is not stopped, so it has to wait for the image and then use it.
  SlowImages::mayEnd.set_value();
  EXPECT_TRUE(waitForEnd());
  // Three floats make a pixel, so this index is the first channel of the pixel in the middle,
  // where the box is.
  EXPECT_NEAR(readShown()[0][3 * (HEIGHT / 2 * WIDTH + WIDTH / 2)], 1, 0.01f);
}

TEST_F(StartAndStop, AHostThatIsClosedLeavesItsRenderTheSessionUntilItHasEnded) {
  openEndless();
  ASSERT_TRUE(start(StartFlag::FrameBufferWindow));
  // At least one finished pass proves that a render is under way when the host closes.
  ASSERT_TRUE(host->PumpUntil([] { return getNubrixPlugin()->globalSession->core->getStats().getPassCount() > 0; },
                              LONGEST_WAIT_MS));
  bool isKept = false;
  auto const watch = [&](RenderSession& session, float, Phase phase) {
    if (phase != Phase::SequenceEnded) return;
    constexpr int ENOUGH_MS = 300;  // for a host that does not wait
    // Holds the end of the render back for about 300 ms, or less if the session goes away
    // meanwhile. A host that waits for its render leaves the session initialised all that time.
    for (int ms = 0; ms < ENOUGH_MS && session.isInitialised(); ++ms) GeSleep(1);
    isKept = session.isInitialised();
  };
  auto const callback = getNubrixPlugin()->globalSession->addRenderCallback(watch);
  Stop();
  // The host is closed by now, so the pointer is cleared to keep later code from using the
  // document.
  document = nullptr;
  EXPECT_TRUE(isKept);
}

TEST_F(StartAndStop, WhoDoesNotWaitForTheDenoiserGetsThePictureWithoutIt) {
  openEndless();
  setRenderer(RenderParameters::DenoiseMode, 1);
  // At 1280 by 720 a pass has 921600 pixels to compute, which gives the dialog time to open before
  // denoising begins.
  document->GetActiveRenderData()->SetParameter(DescID(RenderSettingsParameter::Width), GeData(1280));
  document->GetActiveRenderData()->SetParameter(DescID(RenderSettingsParameter::Height), GeData(720));
  ASSERT_TRUE(start(StartFlag::FrameBufferWindow));
  auto const session = getNubrixPlugin()->globalSession;
  ASSERT_TRUE(host->PumpUntil([&] { return session->core->getStats().getPassCount() > 0; }, LONGEST_WAIT_MS));

  bool isShown = false;
  // Registered before the stop, because the dialog opens during that call; isShown is checked
  // right after it.
  HostScript::Get().OnDialog("Ending after this pass", [&](DialogDriver& user) {
    isShown = true;
    auto const progress = session->core->getStats().getProgress();
    // The phases are compared by their order, so any phase before denoising will do.
    EXPECT_TRUE(progress && progress->phase < Kestal::Nubrix::RenderPhase::Denoising)
        << "then it would have come too late";
    EXPECT_TRUE(host->PumpUntil(
        [&] {
          auto const now = session->core->getStats().getProgress();
          // Missing progress also ends the wait, as the render may be over already.
          return !now || now->phase == Kestal::Nubrix::RenderPhase::Denoising;
        },
        LONGEST_WAIT_MS));
    PictureWindows(SOURCE_DIR "/build/windows/dialogs");
    EXPECT_TRUE(user.Press(2));
  });
  Interface::tryStopRendering(StopFlag::StopDialog);
  EXPECT_TRUE(isShown);
  EXPECT_TRUE(waitForEnd());
  // The session keeps a note that denoising was given up, which tells this end from one with a
  // denoised picture.
  EXPECT_TRUE(session->cameraHandler.getPostProcessing().denoisingCancelled);
}

TEST_F(StartAndStop, InteractiveRendersWorkInDocumentsOfOtherRenderers) {
  openEndless();
  RenderData& settings = *document->GetActiveRenderData();
  settings.SetParameter(DescID(RDATA_RENDERENGINE), GeData(0));
  BaseVideoPost* renderer = RenderVP::find(document);
  // Taken out of the document's list before it is freed, so that the list keeps no dangling entry.
  // From here on setRenderer() must not be called, as find() has no node to return.
  renderer->Remove();
  BaseVideoPost::Free(renderer);

  ASSERT_TRUE(start(StartFlag::Interactive));
  EXPECT_TRUE(host->PumpUntil([] { return getNubrixPlugin()->globalSession->core->getStats().getPassCount() > 0; },
                              LONGEST_WAIT_MS));
  // The start may supply what it needs for itself but must leave the document's choice of engine
  // alone.
  EXPECT_EQ(settings.GetDataInstance()->GetInt32(RDATA_RENDERENGINE), 0);
}

TEST_F(StartAndStop, TheUserIsAskedBeforeTheDocumentChanges) {
  constexpr Int32 GENERATES = 1015, PIXEL_FILTER = 2123, WIDE = 7, NARROW = 2, DENOISER = 2261;
  openAsUser(R"({ "type": 5103, "id": "cam" }, { "type": 1025766, "name": "file", "params": { "1015": 1 } })");
  setRenderer(PIXEL_FILTER, WIDE);
  setRenderer(DENOISER, 4);
  // References to the live containers, so the checks below see what a start has changed without
  // fetching them again.
  BaseContainer const &reference = *document->FindObject("file")->GetDataInstance(),
                      &renderer = *RenderVP::find(document)->GetDataInstance();

  auto const answer = [](char const* title, Int32 button) {
    // The handler is stored and runs later, inside start(), so it copies the button instead of
    // referring to it.
    HostScript::Get().OnDialog(title, [=](DialogDriver& user) {
      PictureWindows(SOURCE_DIR "/build/windows/dialogs");
      EXPECT_TRUE(user.Press(button));
    });
  };

  // Interactive renders cannot follow external references; another filter is their own affair.
  EXPECT_FALSE(start(StartFlag::Interactive)) << "nobody answered";
  answer("XRef", 1982);
  // Button 1982 calls the render off and the reference stays as it was. Button 1983 goes on and
  // switches GENERATES to 0.
  EXPECT_FALSE(start(StartFlag::Interactive));
  EXPECT_EQ(reference.GetInt32(GENERATES), 1);
  answer("XRef", 1983);
  EXPECT_TRUE(start(StartFlag::Interactive));
  EXPECT_EQ(reference.GetInt32(GENERATES), 0);
  stop();
  EXPECT_EQ(renderer.GetInt32(PIXEL_FILTER), WIDE);

  // Both answers let the render start. The refusal comes first because it keeps the wide filter;
  // after consent the filter is narrow and there would be nothing left to ask about.
  for (bool const agrees : {false, true}) {
    answer("HQ image", agrees ? 1003 : 1004);
    EXPECT_TRUE(start(StartFlag::FrameBufferWindow));
    EXPECT_EQ(renderer.GetInt32(PIXEL_FILTER), agrees ? NARROW : WIDE);
    stop();
  }
}

TEST_F(StartAndStop, ThePreferencesLimitTheSizeOfInteractiveRenders) {
  openEndless();
  RenderData& settings = *document->GetActiveRenderData();
  struct Case {
    Int32 width, height, limit;
    Kestal::Pixel size;
  };
  // A limit of 0 means none, and one equal to the longer side changes nothing. Otherwise both
  // sides shrink alike: 192 by 108 at 80 gives 108 * 80 / 192 = 45. A side never falls below 1, so
  // 1 by 300 becomes 1 by 100.
  for (auto const& [width, height, limit, size] : {Case{64, 48, 0, {64, 48}}, Case{64, 48, 64, {64, 48}},
                                                   Case{192, 108, 80, {80, 45}}, Case{1, 300, 100, {1, 100}}}) {
    settings.SetParameter(DescID(RenderSettingsParameter::Width), GeData(width));
    settings.SetParameter(DescID(RenderSettingsParameter::Height), GeData(height));
    WorldPreferences(RenderVP::PLUGIN_ID)->SetInt32(GlobalPreferences::IrLargestSide, limit);
    ASSERT_TRUE(start(StartFlag::Interactive));
    IFrameBuffer const& frame = getNubrixPlugin()->globalSession->core->getFrameBuffer();
    // The frame buffer gets its size some time after start() has returned, so the size is awaited
    // rather than read once.
    EXPECT_TRUE(host->PumpUntil([&] { return frame.getSize() == size; }, LONGEST_WAIT_MS)) << limit;
    stop();
  }
}
