// Starting renders, ending them at any moment, and what is left behind.
#include <cmath>
#include <fstream>
#include <random>

#include "RenderTest.h"
#include "app/Plugin.h"
#include "cinema/Memory.h"
#include "kestal/Memory.h"
#include "nubrixcore/testing/CoreTest.h"
#include "support/ThreadRefusal.h"

namespace fs = std::filesystem;
namespace Testing = Kestal::Nubrix::Testing;
using Kestal::Nubrix::getNubrixPlugin;
using Kestal::Nubrix::RenderSession;

namespace {

// Starts renders, ends them by breaking, cancelling, stopping or failing, and checks their
// results, files, messages and memory. A render gets a thread object that it asks whether to stop,
// so the tests end one by calling End on that object, from outside or from a callback at a chosen
// phase. The random test runs its renders on threads of their own while the main thread keeps
// pumping messages; the others render directly and act from inside callbacks.
constexpr char SCENE[] = R"({ "type": 5103, "id": "cam", "pos": [0, 0, -500] }, { "type": 5160 }, { "type": 5159 },
                            { "type": 1032104, "pos": [-200, 100, -400], "params": { "6125": 30 } })";
// Passed to open as the number of passes: such a render goes on until something ends it.
constexpr int ENDLESS = 0;

// A thread that somebody may ask to break.
class Breakable : public C4DThread {
  // Empty because the thread is never started; End(false) on it only leaves the request to stop.
  void Main() override {}
};

// A render call on a thread of its own, as the host's commands make it.
class RenderCall : public C4DThread {
 public:
  // The document is only borrowed and must outlive the call.
  RenderCall(BaseDocument* document, RENDERFLAGS flags) : mDocument(document), mFlags(flags) {}
  // Waits for the thread here, before the members go, because Main still reads and writes them.
  ~RenderCall() override { End(true); }
  void Main() override {
    AutoAlloc<MultipassBitmap> bitmap(64, 48, ColourMode::RgbaFloat);
    result =
        RenderDocument(mDocument, mDocument->GetActiveRenderData()->GetData(), nullptr, nullptr, bitmap, mFlags, this);
  }
  // Stays -1 until the render returns, and may be read only once the thread no longer runs.
  Int32 result = -1;

 private:
  BaseDocument* mDocument;
  RENDERFLAGS mFlags;
};

class Control : public RenderTest {
 protected:
  bool isPrinted(char const* text) {
    for (String const& line : GetConsole())
      if (line.Find(text, nullptr)) return true;
    return false;
  }
  // The document needs a name because the backup is saved under it. The fault is armed last,
  // directly before the render it is meant for.
  Int32 renderOutOfMemory() {
    open(SCENE, 1);
    document->SetDocumentName(Filename("Vase.c4d"));
    Testing::failNext(Testing::Fault::RenderOutOfMemory);
    AutoAlloc<MultipassBitmap> bitmap(16, 16, ColourMode::RgbaFloat);
    return render(bitmap);
  }
};

}

// NUBRIX_STORM=1000 makes it long.
TEST_F(Control, SurvivesStartingAndStoppingAtRandom) {
  char const* const wanted = std::getenv("NUBRIX_STORM");
  // A value that is not a number gives 0, and then no render is started.
  int const count = wanted ? std::atoi(wanted) : 50;
  constexpr int LATEST_MS = 600, LONGEST_WAIT_MS = 60000;
  open(SCENE, ENDLESS);
  // The fixed seed draws the same sequence in each run, although thread timing still varies.
  std::mt19937 random(1);
  Int64 bytes = 0;
  for (int i = 0; i < count; ++i) {
    // Some renders use the session that draws into the frame-buffer window.
    bool const inWindow = random() % 2;
    RenderCall call(document, RENDERFLAGS::ExternalRender | (inWindow ? RENDERFLAGS::PictureViewer : RENDERFLAGS(0)));
    ASSERT_TRUE(call.Start());
    // Early moments and late ones alike, however fast the machine is.
    Float const moment = std::pow(LATEST_MS, std::uniform_real_distribution<Float>()(random));
    // The logarithm of the moment is evenly spread: a draw of 0 gives 1 ms, 0.5 about 24 ms and 1
    // gives 600 ms, so half of the renders are ended within 24 ms.
    host->PumpUntil([&] { return !call.IsRunning(); }, Int32(moment));
    enum { BreakThread, Cancel, CancelAndWait, Stop, KindsOfEnd };
    RenderSession& window = *getNubrixPlugin()->globalSession;
    // Cancelling and stopping act on the window's session, so a render elsewhere can only be ended
    // through its thread.
    int const end = inWindow ? random() % KindsOfEnd : BreakThread;
    if (end == Cancel || end == CancelAndWait) window.cancelRender(end == CancelAndWait);
    if (end == Stop) window.tryStopRender(true);
    // It may have come before the render was there.
    if (end == BreakThread || !host->PumpUntil([&] { return !call.IsRunning(); }, 20)) call.End(false);
    ASSERT_TRUE(host->PumpUntil([&] { return !call.IsRunning(); }, LONGEST_WAIT_MS)) << "render " << i << " hangs";
    ASSERT_TRUE(call.result == RenderResult::Ok || call.result == RenderResult::UserBreak) << call.result;

    EXPECT_EQ(Testing::getLiveInstanceCount(), 1) << "a core was left behind";
    // Printed lines take memory too and would count as a leak below.
    ClearConsole();
    constexpr int WARM = 10;
    // The first renders may fill caches, so the baseline is taken after the eleventh. The
    // allowance is for the total, not for each render: with 50 renders, a leak of about 2.6 kB
    // each is enough to fail by the last.
    if (i == WARM) bytes = HostAllocatedBytes();
    ASSERT_TRUE(i <= WARM || HostAllocatedBytes() < bytes + 100000) << "render " << i << " leaks";
  }
}

TEST_F(Control, OnlyAWholeRenderWritesItsFile) {
  struct {
    char const* name;
    int passes;
    // Empty means no break; an empty optional equals no phase, so the callback then does nothing.
    std::optional<Phase> breakAt;
  } const cases[] = {{"whole", 2, {}},
                     {"start", ENDLESS, Phase::SequenceStarted},
                     {"prepared", ENDLESS, Phase::ScenePrepared},
                     {"rendering", ENDLESS, Phase::Rendering}};
  for (auto const& [name, passCount, breakAt] : cases) {
    SCOPED_TRACE(name);
    open(SCENE, passCount);
    // Each case has its own file, so one left by an earlier case cannot be mistaken for this
    // one's.
    fs::path const file = folder / (std::string(name) + ".png");
    constexpr Int32 SAVES = 5076, FILE = 5041, FORMAT = 5033, PNG = 9001;
    BaseContainer& settings = *document->GetActiveRenderData()->GetDataInstance();
    settings.SetBool(SAVES, true);
    settings.SetFilename(FILE, Filename(file.c_str()));
    settings.SetInt32(FORMAT, PNG);

    Breakable thread;
    auto callback = getSession()->addRenderCallback([&, at = breakAt](RenderSession&, float, Phase phase) {
      if (phase == at) thread.End(false);
    });
    AutoAlloc<MultipassBitmap> bitmap(64, 48, ColourMode::RgbaFloat);
    EXPECT_EQ(render(bitmap, &thread), breakAt ? RenderResult::UserBreak : RenderResult::Ok);
    // A broken render must not leave even a partial file.
    EXPECT_EQ(fs::exists(file), !breakAt);
  }
}

TEST_F(Control, InteractiveRendersLastUntilTheyAreEnded) {
  // One pass would end an ordinary render by itself; the interactive flag has to keep this one
  // going.
  open(SCENE, 1);
  RenderVP::attachRenderingFlags(document, Kestal::Nubrix::RenderSessionFlag::Interactive, nullptr);
  Breakable thread;
  int looks = 0;
  auto callback = getSession()->addRenderCallback([&](RenderSession&, float, Phase phase) {
    if (phase == Phase::Rendering && ++looks == 3) thread.End(false);
  });
  AutoAlloc<MultipassBitmap> bitmap(16, 16, ColourMode::RgbaFloat);
  EXPECT_EQ(render(bitmap, &thread), RenderResult::UserBreak);
  // Also shows that the break takes effect at once: a fourth report would raise the count.
  EXPECT_EQ(looks, 3);
}

TEST_F(Control, ARenderThatCannotBeginEnds) {
  AutoAlloc<MultipassBitmap> bitmap(16, 16, ColourMode::RgbaFloat);
  open(SCENE, ENDLESS);
  // The exception is thrown inside the render and must come back as a result, not escape to the
  // caller. The render has no end of its own, so only the failure can finish it.
  auto const fail = [](RenderSession&) { throw std::runtime_error("no licence"); };
  EXPECT_EQ(renderWatched(bitmap, Phase::ScenePrepared, fail), RenderResult::Failed);

  open(SCENE, 1);
  // Held in an optional so that the refusal begins in the middle of a render and can be lifted at
  // a chosen point.
  Kestal::Optional<ThreadRefusal> refusal;
  auto const refuse = [&](RenderSession&) { refusal.emplace(); };
  EXPECT_EQ(renderWatched(bitmap, Phase::ScenePrepared, refuse), RenderResult::Failed);
  EXPECT_TRUE(isPrinted("allows no more threads"));
  // Lifted before the last render, which shows that a failed start leaves the session usable.
  refusal.reset();
  EXPECT_EQ(render(bitmap), RenderResult::Ok);
}

TEST_F(Control, APictureThatCannotFitSaysSoBeforeTheSceneIsPrepared) {
  open(SCENE, 1);
  AutoAlloc<MultipassBitmap> large(4000, 3000, ColourMode::RgbaFloat), small(16, 16, ColourMode::RgbaFloat);
  // 100 MiB. The large picture has 12 million pixels of 16 bytes, 192 MB, and cannot fit; the
  // small one needs 4 kB.
  Kestal::LowSystemMemoryChecker::setFreeMemory(100 << 20);
  EXPECT_EQ(render(large), RenderResult::Failed);
  EXPECT_TRUE(isPrinted("There is not enough memory for the picture: 4000 x 3000 pixels need"));
  // Has to come before the small render, which does prepare its scene.
  EXPECT_FALSE(isPrinted("Preparing geometry"));
  EXPECT_EQ(render(small), RenderResult::Ok);
  // The pretended amount outlives the test, so it is taken back for those that follow.
  Kestal::LowSystemMemoryChecker::setFreeMemory({});
}

TEST_F(Control, RunningOutOfMemorySavesTheDocument) {
  EXPECT_EQ(renderOutOfMemory(), RenderResult::Failed);
  EXPECT_TRUE(isPrinted("There is not enough system memory to render."));
  EXPECT_TRUE(isPrinted("To prevent data loss, backup of your scene was saved in"));
  fs::path const backup = folder / "nubrix" / "backups" / "Vase.c4d";
  EXPECT_TRUE(isPrinted(backup.c_str()));
  // Loading the backup shows that it is a readable scene and not merely a file of that name. The
  // caller owns the loaded document and frees it below.
  BaseDocument* saved = LoadDocument(Filename(backup.c_str()), SCENEFILTER(0));
  ASSERT_TRUE(saved);
  EXPECT_TRUE(saved->GetFirstObject());
  BaseDocument::Free(saved);
}

TEST_F(Control, SaysWhenTheBackupFailed) {
  fs::create_directories(folder / "nubrix");
  // A plain file stands where the backup folder would have to be, so the folder cannot be created.
  // The temporary stream closes with this statement, before the render starts.
  std::ofstream(folder / "nubrix" / "backups") << "in the way";
  EXPECT_EQ(renderOutOfMemory(), RenderResult::Failed);
  EXPECT_TRUE(isPrinted("No backup of your scene could be saved."));
  EXPECT_FALSE(isPrinted("To prevent data loss"));
}
