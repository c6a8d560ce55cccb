/*
 * Starts and ends the Qt application, pumps its events and connects native window handles with Qt
 * windows. When a host already has an application, startup leaves it alone, and ownApplication
 * stays null. That pointer later decides whether shutdown deletes anything and whether the pump
 * carries out deferred deletions.
 */
#include "kestal/LibQt.h"

#include <QApplication>
#include <cstdlib>

#include "kestal/KestalStyle.h"
#include "kestal/MainThread.h"
#include "kestal/QtWindows.h"
#include "kestal/Scheduler.h"

namespace Kestal {

namespace {

QApplication* ownApplication = nullptr;  // null while the application is somebody else's

bool hasVariable(char const* name) {
  char const* value = std::getenv(name);
  // A variable that is set but empty counts as missing.
  return value && *value;
}

// Qt keeps references to the arguments as long as the application lives.
struct Arguments {
  std::string name, platform = "-platform", offscreen = "offscreen";
  // At most three are used, so the list always ends with a null pointer, as argv does.
  char* values[4] = {};
  int count = 0;
};

}

void LibQt::startup(String const& applicationName, LibWx::ApplicationType, int attributes) {
  enum { SHARE_OPENGL_CONTEXTS = 1, EMBEDDED_APPLICATION = 8 };
  // Needed with a host's application too, so this comes before the early return.
  Scheduler::defaultInstance()->startup();
  Scheduler::highPriorityInstance()->startup();
  if (QCoreApplication::instance()) return;

  // Both attributes must be set before the application is constructed. The value 9 is 1 | 8 and
  // turns both on.
  QCoreApplication::setAttribute(Qt::AA_ShareOpenGLContexts, attributes & SHARE_OPENGL_CONTEXTS);
  QCoreApplication::setAttribute(Qt::AA_PluginApplication, attributes & EMBEDDED_APPLICATION);
  static auto* arguments = new Arguments;
  arguments->name = applicationName.toUtf8();
  // Taken after the assignment, which may have moved the characters.
  arguments->values[0] = arguments->name.data();
  arguments->count = 1;
  // Without a display Qt could not open its usual platform and would end the process; an explicit
  // QT_QPA_PLATFORM takes precedence.
  if (!hasVariable("DISPLAY") && !hasVariable("WAYLAND_DISPLAY") && !hasVariable("QT_QPA_PLATFORM")) {
    arguments->values[1] = arguments->platform.data();
    arguments->values[2] = arguments->offscreen.data();
    arguments->count = 3;
  }

  // Remembered before construction and added again after it, so that paths set up earlier are
  // kept.
  QStringList libraryPaths = QCoreApplication::libraryPaths();
  ownApplication = new QApplication(arguments->count, arguments->values);
  QCoreApplication::setApplicationName(QString::fromStdString(applicationName.toUtf8()));
  for (QString const& path : libraryPaths) QCoreApplication::addLibraryPath(path);
}

// The pointer is cleared before the destructor runs, so a second call deletes null, which does
// nothing.
void LibQt::shutdown() { delete std::exchange(ownApplication, nullptr); }

void LibWx::processWxWidgetsPendingEvents() {
  if (!isMainThread()) return;
  // Needs no lock, since other threads have already returned. It is above 1 when a task or an
  // event calls this function again.
  static int depth = 0;
  ++depth;
  processMainThreadTasks();
  if (QCoreApplication::instance()) {
    QCoreApplication::processEvents();
    // Without a running loop of Qt's own nobody else deletes these; inside another event they may still be in use. Who
    // brought the application knows that better.
    if (depth == 1 && ownApplication) QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
  }
  --depth;
}

QWindow* findQtWindow(WindowHandle handle) {
  // handle() is tested first because winId() would create a native window for a QWindow that has
  // none yet.
  for (QWindow* window : QGuiApplication::allWindows())
    if (window->handle() && window->winId() == WId(handle.native)) return window;
  return nullptr;
}

void setOwnerFromNativeHandleQt(WindowHandle window, WindowHandle owner) {
  WindowSystem::setParent(window, owner);
  QWindow *qtWindow = findQtWindow(window), *qtOwner = findQtWindow(owner);
  // Qt can only be told when both windows are its own; the native relation above is set
  // regardless.
  if (qtWindow && qtOwner) qtWindow->setTransientParent(qtOwner);
}

QWindow* windowFromNativeHandle(WindowHandle handle) {
  bool hasForeignWindows =
      QGuiApplication::platformName() != "offscreen" && QGuiApplication::platformName() != "minimal";
  // Falls through to the plain window also when Qt cannot wrap the handle. Either result has no
  // parent, so the caller owns it.
  if (QWindow* window = hasForeignWindows ? QWindow::fromWinId(WId(handle.native)) : nullptr) return window;
  auto* window = new QWindow;
  // The frame is copied once; the plain window does not follow later moves of the native one.
  WindowSystem::Frame frame = WindowSystem::getFrame(handle);
  window->setGeometry(frame.origin.x, frame.origin.y, frame.size.x, frame.size.y);
  return window;
}

}
