/*
 * Checks on two windows how the ordering modifier keeps one above the other while the application
 * is active, and lets go when it is not.
 */
#include <gtest/gtest.h>

#include "utils/SystemHooks.h"

namespace WindowSystem = Kestal::WindowSystem;

TEST(WindowOrder, WindowsOfThePluginStayAboveTheHostWhileItIsActive) {
  Kestal::WindowHandle const picture = WindowSystem::create("picture"), host = WindowSystem::create("host");
  auto const isAbove = [&] { return WindowSystem::getWindowsFrontToBack()[0] == picture; };
  WindowOrderingModifier order = WindowOrderingModifier::set(picture);
  WindowSystem::orderFront(host);
  EXPECT_TRUE(isAbove());

  WindowSystem::setApplicationActive(false);
  EXPECT_TRUE(isAbove()) << "what was seen stays";
  // Inactive, the picture has no raised level, so the host can pass it.
  WindowSystem::orderFront(host);
  EXPECT_FALSE(isAbove());
  WindowSystem::setApplicationActive(true);
  EXPECT_TRUE(isAbove());

  order.unSet();
  WindowSystem::setApplicationActive(false);
  // The level from the last activation remains, as deactivating no longer lowers it.
  EXPECT_EQ(WindowSystem::getLevel(picture), 1) << "nobody listens any more";
  WindowSystem::setApplicationActive(true);
  for (Kestal::WindowHandle const window : {picture, host}) WindowSystem::destroy(window);
}
