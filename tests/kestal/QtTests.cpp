/*
 * Starts Qt twice, pumps its events together with main thread tasks, wraps a native window and
 * shuts Qt down again.
 */
#include <gtest/gtest.h>

#include <QApplication>
#include <QPointer>
#include <QTimer>

#include "kestal/KestalStyle.h"
#include "kestal/LibQt.h"
#include "kestal/MainThread.h"

using namespace Kestal;

TEST(LibQt, PumpRunsTasksAndEventsAndDeletesLater) {
  LibQt::startup("Test", LibWx::ApplicationType::HostPlugin, 9);
  ASSERT_NE(QCoreApplication::instance(), nullptr);
  // A second startup keeps the running application and its name.
  LibQt::startup("Again", LibWx::ApplicationType::HostPlugin, 9);
  EXPECT_EQ(QCoreApplication::applicationName(), "Test");

  bool hasRunTask = false, hasRunTimer = false;
  executeInMainThread([&] { hasRunTask = true; });
  QTimer::singleShot(0, [&] { hasRunTimer = true; });
  // The guarded pointer turns null once the object is deleted, which shows that the pump also
  // handles deferred deletion.
  QPointer<QObject> object = new QObject;
  object->deleteLater();
  LibWx::processWxWidgetsPendingEvents();
  EXPECT_TRUE(hasRunTask && hasRunTimer);
  EXPECT_FALSE(object);

  WindowHandle host = WindowSystem::create("host");
  WindowSystem::setFrame(host, {{10, 20}, {300, 200}});
  std::unique_ptr<QWindow> window(windowFromNativeHandle(host));
  EXPECT_EQ(window->geometry(), QRect(10, 20, 300, 200));
  // The wrapper goes before the native window it refers to.
  window.reset();
  WindowSystem::destroy(host);
  LibQt::shutdown();
  EXPECT_EQ(QCoreApplication::instance(), nullptr);
}
