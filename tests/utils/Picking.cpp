// Panels that ask the user for a point or for objects.
#include "cinema/AtomArray.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseObject.h"
#include "cinema/DocumentFile.h"
#include "cinema/GuiTypes.h"
#include "cinema/HostScript.h"
#include "support/RunningPlugin.h"
#include "utils/Hooks.h"

using Picking = RunningPlugin;

TEST_F(Picking, TheNextClickAnswersOnce) {
  // In the plane z = 0 a unit is a pixel; the origin stands at 400, 300. The cube is turned and twice as large.
  String error;
  // A field of view of pi/2 over 800 pixels gives a focal length of 400, which matches the
  // camera's distance from z = 0. The cube's front face lies in that plane: 100 * 2 / 2 = 100 in
  // front of its centre at z = 100.
  BaseDocument* document = ParseDocument(R"({ "cinema": 1,
      "objects": [ { "id": "cam", "type": 5103, "pos": [0, 0, -400], "params": { "1008": 1.5707963267948966 } },
                   { "type": 5159, "name": "Cube", "pos": [-200, 0, 100], "rot": [3.141592653589793, 0, 0],
                     "scale": [2, 2, 2], "params": { "1100": [100.0, 100.0, 100.0] } } ],
      "render": [ { "params": { "5008": 800, "5009": 600 } } ], "camera": "cam" })",
                                         &error);
  ASSERT_TRUE(document) << error.ToUtf8();
  InsertDocument(document);
  SetActiveDocument(document);
  UpdateDocument(document);
  BaseDraw* const view = document->GetActiveView();
  BaseObject* const cube = document->FindObject("Cube");
  HostScript& script = HostScript::Get();

  std::vector<PickedPointData> answers;
  auto const ask = [&] {
    // The callback captures nothing, so the list reaches it through the user pointer.
    PickSessionDataHandler::StartPointPickSession(
        [](PickedPointData const& point, void* list) {
          static_cast<std::vector<PickedPointData>*>(list)->push_back(point);
        },
        &answers);
  };
  ask();
  script.Hover(view, 200, 300);
  EXPECT_EQ(script.GetCursor(), Cursor::Pick);
  script.Click(view, 220, 290);
  ASSERT_EQ(answers.size(), 1);
  EXPECT_EQ(answers[0].object, cube);
  // The pixel 220, 290 is the world point -180, 10, 0. Relative to the cube that is 20, 10, -100;
  // the half turn makes it -20, 10, 100 and the scale halves it to -10, 5, 50.
  EXPECT_NEAR((answers[0].position - Vector(-10, 5, 50)).GetLength(), 0, 1e-6);
  // The distance is in the cube's units too, hence half the world length of the ray.
  EXPECT_NEAR(answers[0].distance, Vector(180, 10, 400).GetLength() / 2, 1e-6);
  EXPECT_FALSE(document->GetActiveObject()) << "the click was an answer";

  // With no session waiting, the same click selects as usual.
  script.Click(view, 220, 290);
  EXPECT_EQ(answers.size(), 1);
  EXPECT_EQ(document->GetActiveObject(), cube);

  ask();
  // This pixel is the point 300, 200, beside the cube: a miss still answers, without an object.
  script.Click(view, 700, 100);
  ASSERT_EQ(answers.size(), 2);
  EXPECT_FALSE(answers[1].object);
  // Starting a second session answers the first at once, which makes three; stopping the second
  // adds none.
  ask();
  ask();
  EXPECT_EQ(answers.size(), 3) << "the first one does not wait any longer";
  PickSessionDataHandler::StopPickSession(nullptr);
  script.Click(view, 220, 290);
  EXPECT_EQ(answers.size(), 3);

  // Objects: the answer comes from the host.
  std::vector<C4DAtom*> picked;
  for (int i = 0; i < 2; ++i)
    PickSessionDataHandler::StartObjectPickSession(
        [](int flags, PickSessionDataStruct const* session) {
          auto& list = *static_cast<std::vector<C4DAtom*>*>(session->userData);
          // Non-zero flags mean a cancelled session, so its objects are not read and a null is
          // noted instead.
          list.push_back(flags ? nullptr : session->picked->At(0));
        },
        &picked, false, nullptr);
  script.Click(view, 220, 290);
  EXPECT_EQ(picked, (std::vector<C4DAtom*>{nullptr, cube})) << "the first one was cancelled";
  KillDocument(document);
}
