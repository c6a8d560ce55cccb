/*
 * Lifts a window above the others and registers two observers, which lower it when the application
 * resigns and raise it before it becomes active again, until unSet removes them.
 */
#include "utils/SystemHooks.h"

namespace WindowSystem = Kestal::WindowSystem;

WindowOrderingModifier WindowOrderingModifier::set(Kestal::WindowHandle window) {
  constexpr int AMONG_OTHERS = 0, ABOVE = 1;
  using Notification = WindowSystem::Notification;
  WindowSystem::removeFromParent(window);
  WindowSystem::setLevel(window, ABOVE);
  WindowOrderingModifier modifier;
  modifier.mWindow = window;
  modifier.mResigns = WindowSystem::addObserver(Notification::DidResignActive, [window] {
    // The order is read before the level changes. Going from back to front, each window lands on
    // the previous ones, so the front one ends on top.
    auto const frontToBack = WindowSystem::getWindowsFrontToBack();
    WindowSystem::setLevel(window, AMONG_OTHERS);
    for (int i = frontToBack.size() - 1; i >= 0; --i) WindowSystem::orderFront(frontToBack[i]);
  });
  modifier.mActivates = WindowSystem::addObserver(Notification::WillBecomeActive,
                                                  [window] { WindowSystem::setLevel(window, ABOVE); });
  return modifier;
}

void WindowOrderingModifier::unSet() {
  WindowSystem::removeObserver(mResigns);
  WindowSystem::removeObserver(mActivates);
}
