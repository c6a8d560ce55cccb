/*
 * Checks the order of windows, the notices of activation and the scripted file dialogs. Window
 * list, active state and dialog script are reached through static functions, so they outlive a
 * test; the tests therefore destroy their windows, remove their observers and use up their
 * answers.
 */
#include <gtest/gtest.h>

#include "kestal/FileDialogs.h"

using namespace Kestal;

TEST(WindowSystem, KeepsLevelsAndAttachedWindowsInOrder) {
  WindowHandle host = WindowSystem::create("host"), render = WindowSystem::create("render"),
               panel = WindowSystem::create("panel");
  auto expectOrder = [&](Stack<WindowHandle> const& expected) {
    EXPECT_EQ(WindowSystem::getWindowsFrontToBack(), expected);
  };
  expectOrder({panel, render, host});
  WindowSystem::setParent(render, host);
  WindowSystem::orderFront(host);
  // The attached window came forward with its parent and stays before it.
  expectOrder({render, host, panel});
  WindowSystem::setLevel(panel, 3);
  expectOrder({panel, render, host});
  WindowSystem::removeFromParent(render);
  WindowSystem::orderFront(host);
  // Detached, render stays behind, and level 3 keeps panel before a host ordered front.
  expectOrder({panel, host, render});
  for (WindowHandle window : {host, render, panel}) WindowSystem::destroy(window);
  expectOrder({});
}

TEST(WindowSystem, TellsObserversOfChangesOnly) {
  std::string told;
  int64_t resign = WindowSystem::addObserver(WindowSystem::Notification::DidResignActive, [&] { told += "resign "; });
  int64_t become = WindowSystem::addObserver(WindowSystem::Notification::WillBecomeActive, [&] { told += "become "; });
  // The application counts as active at first, so the first false is a change and the second is
  // not.
  for (bool isActive : {false, false, true}) WindowSystem::setApplicationActive(isActive);
  WindowSystem::removeObserver(resign);
  WindowSystem::removeObserver(become);
  WindowSystem::setApplicationActive(false);
  WindowSystem::setApplicationActive(true);
  EXPECT_EQ(told, "resign become ");
}

TEST(FileDialogs, AnswerFromTheScriptInOrder) {
  auto& script = Wx::FileDialogScript::get();
  script.answer({Io::Path("/a.png")});
  script.answer({Io::Path("/b"), Io::Path("/c")});
  Io::FileFilter filter("PNG", {String("png")});
  EXPECT_EQ(Wx::filenameSaveDlg({}, "Save as", {filter}, 1, {}), Io::Path("/a.png"));
  EXPECT_EQ(Wx::multiFilenameOpenDlg({}, "Open", {}, {}).size(), 2);
  // Both answers are used up, so this dialog returns an empty path, as if cancelled, yet it is
  // still recorded as shown.
  EXPECT_TRUE(Wx::filenameSaveDlg({}, "Save as", {}, 1, {}).empty());
  auto shown = script.takeShown();
  ASSERT_EQ(shown.size(), 3);
  EXPECT_EQ(shown[0].title, "Save as");
  EXPECT_EQ(shown[0].filters[0].patterns[0], "png");
}
