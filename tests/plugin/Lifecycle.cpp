/*
 * Checks two duties of the running plug-in: its finalizers run by phase when the host stops, and
 * its low-memory callback speaks up only between the start and the end of a render. Both tests
 * call the plug-in directly, on the host that the fixture provides.
 */
#include "app/Plugin.h"
#include "renderer/GlobalRenderInterface.h"
#include "support/RunningPlugin.h"

using Kestal::Nubrix::PluginFinalizerPhase;

TEST_F(RunningPlugin, FinalizersRunOnceInTheirPhaseNewestFirst) {
  std::string order;
  auto add = [&](char name, PluginFinalizerPhase phase) {
    Kestal::Nubrix::getNubrixPlugin()->registerFinalizer([&order, name] { order += name; }, phase);
  };
  add('a', PluginFinalizerPhase::ActivityEnd);
  add('b', PluginFinalizerPhase::PluginEnd);
  add('c', PluginFinalizerPhase::ActivityEnd);
  add('d', PluginFinalizerPhase::PluginEnd);
  host->Stop();
  host = nullptr;
  // The ActivityEnd pair comes before the PluginEnd pair, each in reverse order of registration:
  // c, a, then d, b.
  EXPECT_EQ(order, "cadb");
}

TEST_F(RunningPlugin, WarnsOfLowMemoryWhileSomethingRenders) {
  using Kestal::Nubrix::GlobalRenderInterface;
  Kestal::Nubrix::lowSystemMemoryCallback();
  EXPECT_TRUE(takeLines().empty());

  RenderNotificationData notification{};
  notification.start = true;
  GlobalRenderInterface::notifyRenderingState(notification);
  Kestal::Nubrix::lowSystemMemoryCallback();
  notification.start = false;
  GlobalRenderInterface::notifyRenderingState(notification);
  std::vector<std::string> const lines = takeLines();
  // Only the call between the two notifications may print.
  ASSERT_EQ(lines.size(), 1u);
  EXPECT_TRUE(lines[0].starts_with("System is running low on RAM.")) << lines[0];
  EXPECT_TRUE(lines[0].ends_with(" beauty/multi-pass\n")) << lines[0];
}
