// The developers' list of what a render works on.
#include "cinema/BaseObject.h"
#include "cinema/Desktop.h"
#include "cinema/HostScript.h"
#include "cinema/NodeTypes.h"
#include "renderer/RenderFrameData.h"
#include "support/RunningPlugin.h"
#include "utils/debugging/RayObjectLister.h"

using namespace Kestal::Nubrix;

// Hands the objects of a render to the developers' list and checks when its rows and status
// follow. A frame with two entries for one plane is given before the window opens and again while
// it is open; null then stands for the end of rendering.
class RayObjects : public RunningPlugin {};

TEST_F(RayObjects, AreListedWhileTheWindowIsOpen) {
  constexpr Int32 NON_MODAL = 20, WINDOW = 1000004, TREE = 1003, STATUS = 1001;
  BaseObject* object = BaseObject::Alloc(NodeType::Plane);
  object->SetName("Floor");
  RayObject ray{};
  ray.link = object;
  ray.transformation.offset = {1.5, 0, -20};
  RenderFrameData frame;
  for (int i = 0; i < 2; ++i) frame.getObjects().add(ManualRayObject(&ray));

  RayObjectLister lister;
  lister.UpdateRayObjectData(&frame);
  ASSERT_TRUE(lister.Open(NON_MODAL, WINDOW, -1, -1, 880, 300));
  host->Pump();
  DialogDriver user = HostScript::Get().Find(WINDOW);
  // What arrived before the window opened is not shown, so the list needs the next update.
  EXPECT_TRUE(user.TreeRows(TREE).empty());
  lister.UpdateRayObjectData(&frame);
  EXPECT_TRUE(host->PumpUntil([&] { return user.TreeRows(TREE).size() == 2; }, 60000));
  EXPECT_EQ(user.Text(STATUS), "Rendering");
  EXPECT_EQ(user.TreeRows(TREE)[0], "Floor");
  PictureWindows(SOURCE_DIR "/build/windows/passes/rays");

  lister.UpdateRayObjectData(nullptr);
  EXPECT_TRUE(host->PumpUntil([&] { return user.Text(STATUS) == "Not rendering"; }, 60000));
  lister.Close();
  // The entries lead to the plane through ray, so they are cleared before it is freed.
  frame.getObjects().clear();
  BaseObject::Free(object);
}
