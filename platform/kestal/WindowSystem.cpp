/*
 * Keeps a process-wide record of windows with their stacking order, frame, parent and level, and
 * passes changes of frame, level and order on to the Qt window of the same handle if there is one.
 * Records are made on demand: asking for an unknown handle enters it as the frontmost window. One
 * lock guards the records and the observers. Observers hear when the application becomes active or
 * stops being so, which Qt's application state drives.
 */
#include "kestal/WindowSystem.h"

#include <QGuiApplication>
#include <QPointer>
#include <algorithm>
#include <vector>

#include "kestal/MainThread.h"
#include "kestal/QtWindows.h"

namespace Kestal {

namespace {

struct DesktopWindow {
  WindowHandle handle;
  String title;
  WindowSystem::Frame frame;
  WindowHandle parent;
  int level = 0;
};

struct DesktopObserver {
  int64_t id;
  WindowSystem::Notification notification;
  Function<void()> callback;
};

struct Desktop {
  RecursiveLock lock;
  std::vector<DesktopWindow> windows;  // from back to front
  std::vector<DesktopObserver> observers;
  int64_t lastObserver = 0, lastCreated = 0;
  bool isActive = true;

  static Desktop& get() {
    static auto* desktop = new Desktop;
    return *desktop;
  }

  auto find(WindowHandle handle) {
    return std::find_if(windows.begin(), windows.end(), [&](DesktopWindow const& w) { return w.handle == handle; });
  }

  // The reference holds only until the list grows or is reordered.
  DesktopWindow& operator[](WindowHandle handle) {
    auto window = find(handle);
    return window != windows.end() ? *window : windows.emplace_back(DesktopWindow{handle, {}, {}, {}, 0});
  }

  // Attached windows stay before the one they belong to.
  void raise(WindowHandle handle) {
    // Collected first, as the rotation moves the records about.
    std::vector<WindowHandle> attached;
    for (DesktopWindow const& window : windows)
      if (window.parent == handle && window.handle != handle) attached.push_back(window.handle);
    auto window = find(handle);
    std::rotate(window, window + 1, windows.end());
    for (WindowHandle child : attached) raise(child);
  }
};

}

namespace {

// The real window of that number; null: there is none, or it must not be touched from here.
QWindow* findReal(WindowHandle handle) { return qGuiApp && isMainThread() ? findQtWindow(handle) : nullptr; }

// The application is active while one of Qt's windows is.
void followApplicationState() {
  static QPointer<QObject> followed;
  // The QPointer turns null when the application object dies, so a later one is connected anew,
  // while the same one is connected once. addObserver calls this each time, which covers an
  // application created after the first observer.
  if (!qGuiApp || followed == qGuiApp || !isMainThread()) return;
  followed = qGuiApp;
  QObject::connect(qGuiApp, &QGuiApplication::applicationStateChanged, qGuiApp, [](Qt::ApplicationState state) {
    WindowSystem::setApplicationActive(state == Qt::ApplicationActive);
  });
}

}

WindowHandle cocoaGetViewFromWindow(WindowHandle window) { return window; }

WindowHandle WindowSystem::create(String const& title) {
  Desktop& desktop = Desktop::get();
  std::lock_guard lock(desktop.lock);
  // Far above the addresses a process gets for its objects, so a made-up handle does not coincide
  // with that of a real window. The first is 2^62 + 1.
  constexpr int64_t noRealAddress = int64_t(1) << 62;
  WindowHandle handle{reinterpret_cast<void*>(noRealAddress + ++desktop.lastCreated)};
  desktop[handle].title = title;
  return handle;
}

void WindowSystem::destroy(WindowHandle handle) {
  Desktop& desktop = Desktop::get();
  std::lock_guard lock(desktop.lock);
  auto window = desktop.find(handle);
  if (window != desktop.windows.end()) desktop.windows.erase(window);
  // Attached windows stay and become independent.
  for (DesktopWindow& other : desktop.windows)
    if (other.parent == handle) other.parent = {};
}

void WindowSystem::setFrame(WindowHandle handle, Frame const& frame) {
  if (QWindow* const window = findReal(handle))
    window->setGeometry(frame.origin.x, frame.origin.y, frame.size.x, frame.size.y);
  std::lock_guard lock(Desktop::get().lock);
  Desktop::get()[handle].frame = frame;
}

WindowSystem::Frame WindowSystem::getFrame(WindowHandle handle) {
  // The real window is preferred, as it may have been moved without setFrame.
  if (QWindow const* const window = findReal(handle))
    return {{window->x(), window->y()}, {window->width(), window->height()}};
  std::lock_guard lock(Desktop::get().lock);
  return Desktop::get()[handle].frame;
}

void WindowSystem::setParent(WindowHandle handle, WindowHandle parent) {
  Desktop& desktop = Desktop::get();
  std::lock_guard lock(desktop.lock);
  // Walks up from the new parent. With B attached to A, attaching A to B meets A on the way and
  // changes nothing.
  for (WindowHandle above = parent; above; above = desktop[above].parent)
    if (above == handle) return;  // a window cannot belong to itself
  desktop[handle].parent = parent;
  // Puts the window before its parent. An empty parent comes here too, so detaching also brings
  // the window to the front.
  desktop.raise(handle);
}

void WindowSystem::removeFromParent(WindowHandle handle) { setParent(handle, {}); }

void WindowSystem::setLevel(WindowHandle handle, int level) {
  // Qt gets only the choice between on top and not; the record keeps the exact level.
  if (QWindow* const window = findReal(handle)) window->setFlag(Qt::WindowStaysOnTopHint, level > 0);
  std::lock_guard lock(Desktop::get().lock);
  Desktop::get()[handle].level = level;
}

int WindowSystem::getLevel(WindowHandle handle) {
  std::lock_guard lock(Desktop::get().lock);
  return Desktop::get()[handle].level;
}

void WindowSystem::orderFront(WindowHandle handle) {
  if (QWindow* const window = findReal(handle)) window->raise();
  Desktop& desktop = Desktop::get();
  std::lock_guard lock(desktop.lock);
  // Makes sure that there is a record, which raise requires.
  desktop[handle];
  desktop.raise(handle);
}

Stack<WindowHandle> WindowSystem::getWindowsFrontToBack() {
  Desktop& desktop = Desktop::get();
  std::lock_guard lock(desktop.lock);
  std::vector<DesktopWindow const*> windows;
  for (auto window = desktop.windows.rbegin(); window != desktop.windows.rend(); ++window) windows.push_back(&*window);
  // A higher level comes first, and the stable sort keeps the stacking order within a level: from
  // back to front A at 0, B at 1, C at 0 gives B, C, A.
  std::stable_sort(windows.begin(), windows.end(), [](auto* a, auto* b) { return a->level > b->level; });
  Stack<WindowHandle> handles;
  for (DesktopWindow const* window : windows) handles.push_back(window->handle);
  return handles;
}

int64_t WindowSystem::addObserver(Notification notification, Function<void()> callback) {
  followApplicationState();
  Desktop& desktop = Desktop::get();
  std::lock_guard lock(desktop.lock);
  // Numbers start at 1 and are not used again.
  desktop.observers.push_back({++desktop.lastObserver, notification, std::move(callback)});
  return desktop.lastObserver;
}

void WindowSystem::removeObserver(int64_t id) {
  Desktop& desktop = Desktop::get();
  std::lock_guard lock(desktop.lock);
  std::erase_if(desktop.observers, [&](DesktopObserver const& observer) { return observer.id == id; });
}

void WindowSystem::setApplicationActive(bool isActive) {
  Desktop& desktop = Desktop::get();
  std::vector<DesktopObserver> observers;
  {
    std::lock_guard lock(desktop.lock);
    // Repeated reports of one state send nothing. The desktop starts as active, so a first report
    // of that is silent too.
    if (std::exchange(desktop.isActive, isActive) == isActive) return;
    // The callbacks run from a copy without the lock, so they may add or remove observers. Such
    // changes take effect from the next notification on.
    observers = desktop.observers;
  }
  Notification sent = isActive ? Notification::WillBecomeActive : Notification::DidResignActive;
  for (DesktopObserver const& observer : observers)
    if (observer.notification == sent) observer.callback();
}

}
