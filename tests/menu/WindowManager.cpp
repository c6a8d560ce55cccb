// How the desk's windows stand before each other on a real screen. A window manager puts them there, so these tests
// bring a screen in the memory and a manager.
#include <sys/types.h>
#include <sys/wait.h>
#include <unistd.h>

#include <QScreen>
#include <QTimer>
#include <QWindow>
#include <algorithm>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <optional>

#include "cinema/BaseDocument.h"
#include "cinema/CommandData.h"
#include "cinema/RenderData.h"
#include "cinema/RenderDocument.h"
#include "cinema/src/HostCommands.h"
#include "menu/CommandIds.h"
#include "menu/DeskWithRenderer.h"
#include "plugin/PluginIds.h"
#include "renderer/Multipass.h"

namespace {

// An upper limit for waiting; a wait ends as soon as its condition holds.
constexpr Int32 Patience = 20000;

// Ends with the test.
class Process {
 public:
  // fork returns 0 in the child, which goes on to become the program, while the parent keeps the
  // child's id and returns. The child leaves by _exit, so it runs no exit handlers of the test
  // process it was copied from.
  explicit Process(std::vector<char const*> arguments) : mId(fork()) {
    if (mId != 0) return;
    for (std::FILE* const stream : {stdout, stderr})  // it misses menus
      if (!std::freopen("/dev/null", "w", stream)) _exit(1);
    // execvp finds the end of the arguments by this null.
    arguments.push_back(nullptr);
    execvp(arguments.front(), const_cast<char* const*>(arguments.data()));
    _exit(1);
  }
  // A copy would end the same process a second time.
  Process(Process const&) = delete;
  ~Process() {
    kill(mId, SIGTERM);
    waitpid(mId, nullptr, 0);
  }

 private:
  pid_t const mId;
};

// Gives an empty string if the command prints nothing. A line longer than 255 characters arrives
// in parts, which are joined again.
std::string Ask(std::string const& command) {
  std::string answer;
  std::FILE* const output = popen(command.c_str(), "r");
  char part[256];
  while (output && std::fgets(part, sizeof part, output)) answer += part;
  if (output) pclose(output);
  return answer;
}

// Gives each test an X server and a window manager of its own. The order in SetUp matters: Xvfb
// chooses a display, the manager and Qt learn its number from DISPLAY, and the desk starts last.
class WindowManager : public DeskWithRenderer {
 protected:
  void SetUp() override {
    int ends[2];
    // Xvfb writes the number of its display into this pipe once it accepts connections. A
    // descriptor from pipe() stays open across exec, so its number can be passed as an argument.
    ASSERT_EQ(pipe(ends), 0);
    std::string const end = std::to_string(ends[1]);
    mScreen.emplace(std::vector<char const*>{"Xvfb", "-displayfd", end.c_str(), "-screen", "0", "1600x1000x24",
                                             "-nolisten", "tcp"});
    // With this end still open here, the read below would wait for ever if Xvfb did not start. Now
    // it returns 0 and the assertion fails.
    close(ends[1]);
    // One byte more than is read, so a zero always ends the text. "99" and a line break become
    // ":99", as atoi stops at the break.
    char number[16] = {};
    ASSERT_GT(read(ends[0], number, sizeof number - 1), 0);
    close(ends[0]);
    setenv("DISPLAY", (":" + std::to_string(std::atoi(number))).c_str(), 1);
    mManager.emplace(std::vector<char const*>{"openbox"});
    // xprop prints a window id behind `#` once a manager has announced itself. The pauses add up
    // to 5 seconds at most, then the test goes on regardless.
    for (int i = 0; i < 100 && Ask("xprop -root _NET_SUPPORTING_WM_CHECK").find('#') == std::string::npos; ++i)
      usleep(50000);
    setenv("QT_QPA_PLATFORM", "xcb", 1);
    DeskWithRenderer::SetUp();
  }
  void TearDown() override {
    // The desk goes first, while its display still exists. The variables are then set back for
    // later tests in this process.
    DeskWithRenderer::TearDown();
    setenv("QT_QPA_PLATFORM", "offscreen", 1);
    unsetenv("DISPLAY");
  }

  // As the manager has them, the lowest first.
  static std::vector<WId> GetStack() {
    std::string list = Ask("xprop -root _NET_CLIENT_LIST_STACKING");
    std::vector<WId> windows;
    // From "# 0x1400003, 0x1600007" this takes two ids: strtoul stops at the comma, and `at + 2`
    // steps over the prefix just found.
    for (std::size_t at = list.find("0x"); at != list.npos; at = list.find("0x", at + 2))
      windows.push_back(WId(std::strtoul(&list[at], nullptr, 16)));
    return windows;
  }
  static bool IsBefore(QWidget const& upper, QWidget const& lower) {
    std::vector<WId> const stack = GetStack();
    auto const find = [&](QWidget const& each) { return std::ranges::find(stack, each.winId()); };
    // Further back in the list means higher on the screen. If either window is missing the result
    // is false, since a missing `lower` is at the end and so not before `upper`.
    return find(upper) != stack.end() && find(lower) < find(upper);
  }
  // Who clicks into a window brings it to the front.
  void BringToFront(QWidget& clicked) {
    clicked.raise();
    clicked.activateWindow();
    // Both calls above are only requests to the manager, so this waits until the window is active.
    host->PumpUntil([&] { return clicked.isActiveWindow(); }, Patience);
  }
  // The question is asked inside the call, which waits for its answer.
  static bool IsAskedOnTop(std::function<void()> const& ask) {
    bool isOnTop = false;
    QTimer look;
    // The look has to come from a timer, because `ask` is stuck in the box's event loop. Closing
    // the box lets `ask` return. If no box appears, the result stays false.
    QObject::connect(&look, &QTimer::timeout, [&] {
      QWidget* const box = QApplication::activeModalWidget();
      if (!box || !box->windowHandle()->isExposed()) return;
      look.stop();
      isOnTop = GetStack().back() == box->winId();
      box->close();
    });
    look.start(200);
    ask();
    return isOnTop;
  }
  QWidget* WaitFor(char const* title) {
    QWidget* found = nullptr;
    // Searches anew each time, as the window may be created late. When time runs out, `found` is
    // null or a window that is not exposed yet.
    host->PumpUntil([&] { return (found = DeskHand::FindWindow(title)) && found->windowHandle()->isExposed(); },
                    Patience);
    return found;
  }

 private:
  // Destroyed in reverse order, so the manager ends before the screen it is connected to.
  std::optional<Process> mScreen, mManager;
};

}  // namespace

TEST_F(WindowManager, ShowsTheQuestionsOfTheLightMixBeforeTheFrameBuffer) {
  using namespace Kestal::Nubrix;
  ASSERT_TRUE(Choose("Nubrix/Nubrix Light"));
  ASSERT_TRUE(CallCommand(CommandId::FrameBuffer));
  ASSERT_TRUE(WaitFor("Frame buffer"));
  BaseDocument& document = *GetActiveDocument();
  BaseList2D* const passes = document.FindSceneHook(HiddenType::PassesHook);
  EXPECT_TRUE(IsAskedOnTop([&] { document.UserPressButton(passes, Multipass::PassListParameter::LightMixSetup); }));
}

TEST_F(WindowManager, KeepsTheOtherWindowsBeforeTheMainOne) {
  using namespace Kestal::Nubrix;
  for (auto const& [command, title] :
       {std::pair(HostCommand::PictureViewer, "Picture Viewer"),
        std::pair(HostCommand::RenderSettings, "Render Settings"), std::pair(HostCommand::Console, "Console"),
        std::pair(CommandId::NodeEditor, "Node material editor")}) {
    ASSERT_TRUE(CallCommand(command));
    QWidget* const beside = WaitFor(title);
    ASSERT_TRUE(beside) << title;
    // Raising the main window is the hard case: the other one has to stay above it all the same.
    BringToFront(*window);
    EXPECT_TRUE(IsBefore(*beside, *window)) << title;
  }
}

TEST_F(WindowManager, OpensWindowsBesideTheFrameBuffer) {
  using namespace Kestal::Nubrix;
  ASSERT_TRUE(CallCommand(CommandId::FrameBuffer));
  QWidget* const frameBuffer = WaitFor("Frame buffer");
  ASSERT_TRUE(frameBuffer);
  QRect const usual = frameBuffer->geometry();
  for (auto const& [command, title] : {std::pair(CommandId::MaterialLibrary, "Nubrix Material Library"),
                                       std::pair(HostCommand::PictureViewer, "Picture Viewer"),
                                       std::pair(CommandId::RenderPasses, "Nubrix Multi-Pass")}) {
    ASSERT_TRUE(CallCommand(command));
    QWidget* const opened = WaitFor(title);
    ASSERT_TRUE(opened) << title;
    // frameGeometry includes the title bar and borders that the manager adds, so frames may not
    // overlap either.
    auto const isBeside = [&] { return !opened->frameGeometry().intersects(frameBuffer->frameGeometry()); };
    EXPECT_TRUE(host->PumpUntil(isBeside, Patience)) << title;
    EXPECT_TRUE(opened->screen()->geometry().contains(opened->frameGeometry())) << title;
    opened->close();
    // The frame buffer has to return to its old place, from which the next round starts.
    EXPECT_TRUE(host->PumpUntil([&] { return frameBuffer->geometry() == usual; }, Patience)) << title;
  }
}

// The explanation of a black picture, and the question whether its render may be stopped.
TEST_F(WindowManager, ShowsWhatIsSaidOrAskedBeforeAllElse) {
  constexpr Int32 Passes = 2501;
  GetActiveDocument()->GetActiveRenderData()->GetFirstVideoPost()->GetDataInstance()->SetInt32(Passes, 0);
  ASSERT_TRUE(CallCommand(Kestal::Nubrix::CommandId::FrameBuffer));
  ASSERT_TRUE(Choose("Create/Sphere"));
  ASSERT_TRUE(Choose("Render/Render to Picture Viewer"));
  QWidget* const said = WaitFor("Nubrix messages");
  QWidget* const viewer = WaitFor("Picture Viewer");
  ASSERT_TRUE(said && viewer);
  EXPECT_TRUE(host->PumpUntil([&] { return IsBefore(*said, *window) && IsBefore(*said, *viewer); }, Patience));

  // The render from the menu is still running, so asking for another brings up the question. The
  // box is only closed, so the render is stopped by command afterwards.
  EXPECT_TRUE(IsAskedOnTop([] { CallCommand(HostCommand::RenderToPictureViewer); }));
  CallCommand(HostCommand::StopRendering);
  EXPECT_TRUE(WaitForRender(Patience));
}
