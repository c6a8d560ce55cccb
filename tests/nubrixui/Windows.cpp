/*
 * Drives the windows without a person: VfbUser acts on the frame buffer window, and UiScript
 * answers the light mix dialog. The fixture starts the user interface with a test application,
 * then gives the core a window with test callbacks; both write to one list of events, so a test
 * can compare what was reported and in which order. Rendering runs on a thread of its own, and its
 * redraws wait until the test calls processMainThreadTasks. The error window and the light mix
 * dialog also have tests without that fixture.
 */
#include <thread>

#include "../nubrixcore/CoreFixture.h"
#include "kestal/MainThread.h"
#include "nubrixui/ErrorWindow.h"
#include "nubrixui/UiScript.h"
#include "nubrixui/WxVfb.h"

using namespace Kestal;
using namespace Kestal::Nubrix;

namespace {

std::vector<std::string> gEvents;

struct TestApplication : UiApplicationContext {
  TestApplication()
      : UiApplicationContext(LibWx::ApplicationType::HostPlugin, AppId::NubrixForC4D, Kestal::Io::Path("/d"), {}) {}
  void topLevelWindowChanged(WindowHandle window, WindowEvent event) override {
    EXPECT_TRUE(window);
    gEvents.push_back(event == WindowEvent::Opened ? "opened" : "closed");
  }
  void textEditFocusGained() override {}
  void textEditFocusLost() override {}
  WindowHandle getMainWindowHandle() override { return {}; }
};

struct TestCallbacks : IVfbCallbacks {
  void windowClosed() override { gEvents.push_back("window closed"); }
  void notifyVfbTabStateChanged(VfbTabState const& state) override { add("tab", state.tab); }
  void canvasSizeChanged(Pixel size) override { add("canvas", size.x); }
  void renderStartClicked(Start start) override { add("start", int(start)); }
  void renderStopClicked(bool cancel) override { add("stop", cancel); }
  void historyResumeFromFileClicked(Kestal::Io::Path const&) override {}
  void duplicateClicked(int) override {}
  void saveClicked(IFrameBuffer const&, int channel) override { add("save", channel); }
  void saveAllClicked() override {}
  void dumpVfbClicked() override {}
  bool bakeLightMixClicked(RenderElementParams::LightSelect const&, Rgb const&, float) override { return true; }
  void modifyLightSelectionClicked(ArrayView<OpaqueHandle const>, SelectionAction) override {}
  void modifyPreviewBitmap(BitmapImpl<Rgb, false>& image, bool convert) override {
    // Marks one pixel with a value far above white, by which a test sees that this step ran and
    // that nothing converted it afterwards.
    if (convert) image(0, 0) = Rgb(7, 7, 7);
  }
  static void add(char const* what, int value) { gEvents.push_back(std::string(what) + " " + std::to_string(value)); }
};

class Windows : public CoreTest {
 protected:
  // The window is made after the user interface has started. TearDown goes the opposite way: core
  // and fixture let go of the window, then the interface ends.
  void SetUp() override {
    gEvents.clear();
    Ui::startup(makeSharedPtr<TestApplication>());
    window = makeSharedPtr<WxVfb>(*core);
    core->setFrameBufferWindow(window);
    window->setCallbacks(makeSharedPtr<TestCallbacks>());
  }
  void TearDown() override {
    core->setFrameBufferWindow({});
    window.reset();
    Ui::shutdown();
  }
  SharedPtr<WxVfb> window;
};

}

TEST_F(Windows, ReportsEachChangeOnceAndPassesClicksOn) {
  EXPECT_EQ(WxVfb::of(*core), window.get());
  window->open(2);
  window->open(2);
  VfbUser user(*window);
  user.start(IVfbCallbacks::Start::ResumeLast);
  user.stop(true);
  user.save(-1);
  user.resizeCanvas({640, 360});
  EXPECT_TRUE(user.bakeLightMix({}, {}, 1));
  window->hide();
  window->hide();
  window->open(2);
  user.close();
  // The second open and the second hide leave no entry. Hiding gives just "closed", while closing
  // by the user adds "window closed".
  EXPECT_EQ(gEvents, (std::vector<std::string>{"opened", "canvas 1280", "start 2", "stop 1", "save -1", "canvas 640",
                                               "closed", "opened", "closed", "window closed"}));
}

TEST_F(Windows, CallsNobodyAfterTheApplicationIsGone) {
  int picked = 0;
  window->setPickCallback([&](PickObjectResult const&, MouseButton) { ++picked; });
  VfbUser user(*window);
  user.pick({}, MouseButton::Primary);
  EXPECT_EQ(picked, 1);
  bool clicked = false;
  Ui::getErrorWindow().addMessage({.message = "text", .callbacks = {{[&] { clicked = true; }, "button"}}});

  // TearDown shuts down once more, so a second call has to be harmless.
  Ui::shutdown();
  gEvents.clear();
  user.start(IVfbCallbacks::Start::Render);
  user.pick({}, MouseButton::Primary);
  window->open(2);
  Ui::getErrorWindow().clickButton(0, 0);
  EXPECT_TRUE(gEvents.empty());
  EXPECT_EQ(picked, 1);
  EXPECT_FALSE(clicked);
  EXPECT_EQ(Ui::getApplicationContext(), nullptr);
}

TEST_F(Windows, ShowsWhatTheCoreRendered) {
  add(*core, makeQuad({0, 0, 0}, {0, 0, 20}, {20, 0, 0}), makeLight({0.5f, 0.5f, 0.5f}));
  // Joined before the check, so the picture is complete while its redraw still waits for the main
  // thread.
  std::thread([&] { core->render(); }).join();
  EXPECT_EQ(window->getRedrawCount(), 0) << "the core's threads must not draw";
  processMainThreadTasks();
  EXPECT_GT(window->getRedrawCount(), 0);

  auto const image = window->getShownImage();
  ASSERT_EQ(image.getSize(), core->getFrameBuffer().getSize());
  // A radiance of 0.5 is shown as 0.5^(1 / 2.2) = 0.73.
  EXPECT_NEAR(image(24, 16).g, std::pow(0.5f, 1 / 2.2f), 0.01);
  EXPECT_EQ(image(0, 0), Rgb(7, 7, 7)) << "the application converts last";
}

TEST_F(Windows, ShowsTheStampWhereItIsWanted) {
  core->getSettings().set(Setting::RenderStampOn, true);
  core->getSettings().set(Setting::RenderStamp, "II");
  std::thread([&] { core->render(); }).join();
  processMainThreadTasks();
  // Switched without rendering again, so the shown image has to follow the setting at the moment
  // it is fetched.
  for (bool const isWanted : {true, false}) {
    core->getSettings().set(Setting::StampInWindow, isWanted);
    auto const image = window->getShownImage();
    int ink = 0;
    // Starts at 1 because the test callbacks paint pixel 0 with 7, which would count as ink.
    for (int i = 1; i < image.getSize().x * image.getSize().y; ++i) ink += image.data()[i].g > 0.99f;
    EXPECT_EQ(ink > 10, isWanted);
  }
}

TEST(ErrorWindow, CountsRepeatsAndDropsUnwantedWarnings) {
  ErrorWindow window;
  std::vector<std::thread> senders;
  for (int i = 0; i < 4; ++i)
    senders.emplace_back([&] {
      for (int j = 0; j < 100; ++j) window.addMessage({.message = "missing file", .severity = 0, .code = 1});
    });
  for (std::thread& sender : senders) sender.join();
  // Same text but another severity: a line of its own rather than number 401.
  window.addMessage({.message = "missing file", .severity = 1, .code = 1});
  // From here on messages of severity 0 are dropped; the line already counted to 400 stays.
  window.setDisplayMode(1);
  window.addMessage({.message = "unwanted", .severity = 0});
  window.addMessage({.message = "failed", .severity = 1});

  auto const shown = window.getMessages();
  ASSERT_EQ(shown.size(), 3);
  EXPECT_EQ(shown[0].count, 400);
  EXPECT_EQ(shown[2].message.message, String("failed"));

  // The button of a repeated message serves its last cause.
  int cause = 0;
  for (int const each : {1, 2})
    window.addMessage({.message = "white", .severity = 1, .callbacks = {{[&cause, each] { cause = each; }, "Darken"}}});
  window.clickButton(3, 0);
  EXPECT_EQ(cause, 2);

  EXPECT_EQ(window.getMessages().size(), 3) << "it is dealt with";

  // A button may clear the very list it stands in.
  window.addMessage({.message = "question", .severity = 1, .callbacks = {{[&] { window.clear(); }, "Clear"}}});
  window.clickButton(3, 1);
  EXPECT_EQ(window.getMessages().size(), 4) << "there is no such button";
  // The callback empties the list while its own message is being served, so the window must not
  // rely on that entry afterwards.
  window.clickButton(3, 0);
  EXPECT_TRUE(window.getMessages().empty());
}

TEST(LightMix, CreatesLayersOnlyWhenConfirmed) {
  struct Setup : ILightMixSetup {
    bool hasLightSelectElements() const override { return true; }
    // Differs by mode, so the number of layers shown later tells which mode was chosen.
    int getNumLayers(GroupingMode mode, Flags<Options>) const override {
      return mode == GroupingMode::Hierarchy ? 2 : 5;
    }
    int64_t getElementSize(Flags<Options>) const override { return 1000; }
    void createElements(GroupingMode, Flags<Options>) override { ++created; }
    int created = 0;
  };
  auto const setup = makeSharedPtr<Setup>();
  launchLightMixSetupDialog(setup);
  EXPECT_EQ(setup->created, 0);
  UiScript::get().answerLightMix(ILightMixSetup::GroupingMode::Hierarchy, {});
  launchLightMixSetupDialog(setup);
  launchLightMixSetupDialog(setup);
  // Of three launches, the first finds no answer and the second uses up the only one, so the third
  // creates nothing.
  EXPECT_EQ(setup->created, 1) << "an answer serves once";
  auto const shown = UiScript::get().takeLightMixShown();
  ASSERT_EQ(shown.size(), 3);
  EXPECT_EQ(shown[1].layers, 2);
}
