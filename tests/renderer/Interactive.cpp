// Interactive renders follow the user's document.
#include "InteractiveTest.h"

using Interactive = InteractiveTest;

TEST_F(Interactive, AMovedObjectMovesInThePictureToo) {
  start(R"({ "type": 5103, "id": "cam", "pos": [0, 0, -500] }, { "type": 5159, "name": "box", "pos": [-120, 0, 0] },
           { "type": 1032104, "pos": [0, 200, -600], "params": { "6125": 100 } })");
  expectLikeFreshRender();
  Pictures const before = readShown();

  document->FindObject("box")->SetAbsPos({120, 0, 0});
  finishEdit();
  expectLikeFreshRender();
  EXPECT_NE(readShown(), before);

  stop();
  EXPECT_EQ(Interface::getRunningState(), 0);
}
