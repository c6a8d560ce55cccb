// Interactive renders follow the user's document.
#include "InteractiveTest.h"

using Interactive = InteractiveTest;

TEST_F(Interactive, TheObjectMovesInThePictureToo) {
  start(R"({ "type": 5103, "id": "cam", "pos": [0, 0, -500] }, { "type": 5159, "name": "box", "pos": [-120, 0, 0] },
           { "type": 1032104, "pos": [0, 0, -600], "params": { "6125": 100 } })");
  auto const isLit = [&](float left) { return getBrightness(left, 0.4f, left + 0.2f, 0.6f) > 0.01f; };
  constexpr float LEFT = 0.15f, RIGHT = 0.65f;
  ASSERT_TRUE(waitUntil([&] { return isLit(LEFT); })) << "no first picture";
  EXPECT_FALSE(isLit(RIGHT));

  document->FindObject("box")->SetAbsPos({120, 0, 0});
  finishEdit();
  ASSERT_TRUE(waitUntil([&] { return isLit(RIGHT) && !isLit(LEFT); })) << "the box stayed where it was";

  stop();
  EXPECT_EQ(Interface::getRunningState(), 0);
  EXPECT_FALSE(getWindowSession().isRendering());
}
