// A render that was stopped goes on as if it had not been, also from the file that it left in another process.
#include <fstream>

#include "InteractiveTest.h"
#include "cinema/CommandData.h"
#include "menu/CommandIds.h"
#include "renderer/RenderParameters.h"

class Resume : public InteractiveTest {
 protected:
  using StartFlag = Interface::StartFlag;
  using StopFlag = Interface::StopFlag;
  // The pass limit of the scene, by which the helpers also tell a finished render from a stopped
  // one.
  static constexpr int PASS_COUNT = 200;

  void openScene() {
    openAsUser(R"({ "type": 5103, "id": "cam", "pos": [0, 0, -500] }, { "type": 5159 },
                  { "type": 1032104, "pos": [200, 300, -600], "params": { "6125": 100 } })");
    RenderVP::find(document)->SetParameter(DescID(Kestal::Nubrix::RenderParameters::PassLimit), GeData(PASS_COUNT));
  }
  static Kestal::Nubrix::IRenderingCore& getCore() { return *Kestal::Nubrix::getNubrixPlugin()->globalSession->core; }
  // Counts the passes of the one global session, whichever document they belong to.
  static int getPassCount() { return int(getCore().getStats().getPassCount()); }

  // In the window, to its end.
  void render() {
    // A failed ASSERT leaves only this helper, not the test that called it.
    ASSERT_TRUE(Interface::startRendering(StartFlag::FrameBufferWindow));
    waitForEnd();
  }
  void waitForEnd() {
    ASSERT_TRUE(host->PumpUntil([] { return !Interface::getRunningState(); }, LONGEST_WAIT_MS));
  }
  // Once more when it has ended before this thread could stop it.
  void renderSomePasses() {
    // The remainder is 0 both for no pass yet and for all 200, so only 1 to 199 count as under
    // way.
    auto const isUnderWay = [] { return Interface::getSession()->isRendering() && getPassCount() % PASS_COUNT; };
    do {
      ASSERT_TRUE(Interface::startRendering(StartFlag::FrameBufferWindow));
      // Also ends when the render does, as a fast one may go from 0 to 200 between two looks. The
      // loop then reads the count after the stop, since passes can still be added until then.
      ASSERT_TRUE(host->PumpUntil([&] { return isUnderWay() || !Interface::getRunningState(); }, LONGEST_WAIT_MS));
      ASSERT_TRUE(Interface::tryStopRendering(StopFlag::Wait));
    } while (getPassCount() == PASS_COUNT);
  }
  static bool dump(std::filesystem::path const& file) {
    return getCore().getFrameBuffer().dump({{0, 0}, {WIDTH, HEIGHT}}, toPath(file));
  }
  static Kestal::Io::Path toPath(std::filesystem::path const& file) {
    return Kestal::Io::Path(Kestal::String::fromUtf8(file.string()));
  }
};

TEST_F(Resume, AStoppedRenderGoesOnAsIfItHadNeverStopped) {
  openScene();
  render();
  // The uninterrupted picture, against which both places are compared.
  Pictures const whole = readShown();

  for (StartFlag const place : {StartFlag::FrameBufferWindow, StartFlag::PictureViewer}) {
    SCOPED_TRACE(int(place));
    renderSomePasses();
    ASSERT_TRUE(Interface::resumeLastRender(place));
    stop();  // at any moment
    // The stop before this had no wait, so the resumed render may have added few passes or none;
    // it must still go on from there.
    ASSERT_TRUE(Interface::resumeLastRender(place));
    waitForEnd();
    EXPECT_EQ(getPassCount(), PASS_COUNT);
    // Exact equality, because the right count alone would not show a pass that was repeated or
    // drawn with other samples.
    EXPECT_TRUE(readShown() == whole);
  }

  // So it does by the command: the former passes still show what has moved since.
  renderSomePasses();
  // Moves the object after the camera. The resumed picture then mixes passes from before and after
  // the move, so it matches neither the first render nor a new one.
  document->GetFirstObject()->GetNext()->SetAbsPos({0, 0, 3000});
  ASSERT_TRUE(CallCommand(Kestal::Nubrix::CommandId::ResumeLastRender));
  waitForEnd();
  Pictures const resumed = readShown();
  EXPECT_FALSE(resumed == whole);
  render();
  EXPECT_FALSE(readShown() == resumed) << "begun anew";
}

TEST_F(Resume, TwoDocumentsAreNotMixedIntoOnePicture) {
  openScene();
  renderSomePasses();
  int const passes = getPassCount();
  BaseDocument* const first = document;
  // The same scene again, so the refusal must rest on which document it is, not on a difference in
  // content.
  openScene();
  EXPECT_FALSE(Interface::resumeLastRender(StartFlag::FrameBufferWindow));
  // The refusal must leave the passes of the first document in place, as they are resumed below.
  EXPECT_EQ(getPassCount(), passes);
  SetActiveDocument(first);
  ASSERT_TRUE(Interface::resumeLastRender(StartFlag::FrameBufferWindow));
  waitForEnd();
  EXPECT_EQ(getPassCount(), PASS_COUNT);
}

TEST_F(Resume, TheFileOfAnotherProcessGoesOnToo) {
  constexpr char FILE_OF_CHILD[] = "NUBRIX_RESUMED_FILE";
  // Set only when absent: the child inherits the variable and so writes to the parent's path, even
  // if its own folder differs.
  if (!std::getenv(FILE_OF_CHILD)) setenv(FILE_OF_CHILD, (folder / "render.exr").c_str(), true);
  std::filesystem::path const file = std::getenv(FILE_OF_CHILD);
  GTEST_FLAG_SET(death_test_style, "threadsafe");  // the child is a new process, which runs this test up to here
  // The exit code carries the result of dump() to the parent. _Exit runs no destructors or exit
  // handlers, hence the explicit Stop() before it.
  EXPECT_EXIT(
      {
        openScene();
        renderSomePasses();
        bool const isWritten = dump(file);
        Stop();
        std::_Exit(isWritten ? 0 : 1);
      },
      testing::ExitedWithCode(0), "");
  // Otherwise a repetition of this test in the same process would take over the old path.
  unsetenv(FILE_OF_CHILD);

  openScene();
  ASSERT_TRUE(Interface::resumeRenderFromFile(StartFlag::FrameBufferWindow, toPath(file)));
  waitForEnd();
  EXPECT_EQ(getPassCount(), PASS_COUNT);
  Pictures const resumed = readShown();
  // The full render comes only after the resumed one, so that its passes cannot stand in for those
  // of the file.
  render();
  EXPECT_TRUE(readShown() == resumed);
}

TEST_F(Resume, OtherFilesAreRefusedByNameAndThePictureStays) {
  openScene();
  renderSomePasses();
  Pictures const before = readShown();
  std::filesystem::path const whole = folder / "whole.exr";
  ASSERT_TRUE(dump(whole));

  std::filesystem::copy(whole, folder / "cut.exr");
  // Four kinds of bad file: cut to half its length, overwritten in the middle at unchanged length,
  // another format under this extension, and one that is never created.
  std::filesystem::resize_file(folder / "cut.exr", std::filesystem::file_size(whole) / 2);
  std::filesystem::copy(whole, folder / "changed.exr");
  std::fstream(folder / "changed.exr", std::ios::in | std::ios::out)
      .seekp(std::streamoff(std::filesystem::file_size(whole) / 2))
      .write("damaged", 7);
  std::filesystem::copy(SOURCE_DIR "/examples/first.png", folder / "picture.exr");
  for (char const* name : {"cut.exr", "changed.exr", "picture.exr", "missing.exr"}) {
    // Drops earlier lines, so that the single line expected below belongs to this refusal.
    takeLines();
    EXPECT_FALSE(Interface::resumeRenderFromFile(StartFlag::FrameBufferWindow, toPath(folder / name)));
    std::vector<std::string> const lines = takeLines();
    ASSERT_EQ(lines.size(), 1u) << name;
    EXPECT_NE(lines[0].find(name), std::string::npos) << lines[0];
    EXPECT_TRUE(readShown() == before) << name;
  }

  // Of another size
  document->GetActiveRenderData()->SetParameter(DescID(5008), GeData(WIDTH / 2));
  // The file is the intact one, so only the changed size can be the reason for the refusal.
  EXPECT_FALSE(Interface::resumeRenderFromFile(StartFlag::FrameBufferWindow, toPath(whole)));
  EXPECT_TRUE(readShown() == before);
}
