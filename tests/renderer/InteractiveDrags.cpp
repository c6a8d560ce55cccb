// What interactive renders follow, how soon, and what does not disturb them.
#include <chrono>
#include <set>
#include <thread>

#include "InteractiveTest.h"
#include "cinema/BaseDraw.h"
#include "cinema/HostScript.h"
#include "cinema/MainLoop.h"
#include "cinema/NodeTypes.h"
#include "kestal/Timer.h"
#include "nubrixcore/SettingIds.h"
#include "renderer/RenderParameters.h"
#include "renderer/utils/SynchronizedSettings.h"
#include "tags/CameraParameters.h"

namespace {

class InteractiveDrags : public InteractiveTest {
 protected:
  void openScene() {
    openAsUser(R"({ "type": 5103, "id": "cam", "name": "camera", "pos": [0, 0, -500] },
                  { "type": 1032104, "pos": [0, 200, -600], "params": { "6125": 100 } },
                  { "type": 5159, "name": "box" }, { "type": 5160, "name": "ball", "pos": [150, 0, 0] })");
  }
  static RenderSession& getSession() { return *Interface::getSession(); }
  // Rises with every interruption of the core.
  int countInterruptions() { return getSession().frameData.epoch; }
  void expectUndisturbed(int interruptions) {
    ASSERT_TRUE(waitForPicture());
    EXPECT_EQ(countInterruptions(), interruptions);
  }

  // How many states of the document get a picture while the drag lasts, each of whose turns takes a moment: a longer
  // one while there is nothing new to see, as on a busy machine.
  template<class Drag> int countPictures(Drag drag) {
    std::set<int> shown;
    int turns = 0;  // since the last new one
    bool isDragged = true;
    std::function<void()> const look = [&] {
      if (!isDragged) return;
      std::this_thread::sleep_for(std::chrono::milliseconds(10 << std::min(turns++ / 10, 6)));
      if (getSession().hasEnoughBitmapData() && shown.insert(countInterruptions()).second) turns = 0;
      PostToMainThread(look);
    };
    PostToMainThread(look);
    EXPECT_TRUE(drag());
    isDragged = false;
    host->Pump();  // the last look still waits
    return int(shown.size());
  }
};

}

TEST_F(InteractiveDrags, ShowPicturesOnTheWayAndTheFinalPlace) {
  openScene();
  ASSERT_TRUE(Interface::startRendering(Interface::StartFlag::Interactive));
  ASSERT_TRUE(waitForPicture());

  constexpr int STEPS = 200;
  BaseObject* const box = document->FindObject("box");
  document->SetSelection(box, 0);
  int const whileMoved = countPictures([&] {
    return HostScript::Get().DragHandle(box, -1, std::vector<MouseStep>(STEPS, {1, 0}));
  });
  int const whileLookingAround = countPictures([&] {
    return HostScript::Get().MoveCamera(document->GetRenderBaseDraw(), MatrixMove({100, 50, -500}), STEPS);
  });
  EXPECT_GE(whileMoved, 5);
  EXPECT_GE(whileLookingAround, 5);

  ASSERT_TRUE(waitForPicture());
  auto const copy = getSession().interactiveHandler.accessCopy();
  for (char const* name : {"box", "camera"})
    EXPECT_EQ(copy->document->FindObject(name)->GetMg(), document->FindObject(name)->GetMg()) << name;
}

TEST_F(InteractiveDrags, ManyEditsInterruptTheCoreOnceAndSomeNever) {
  openScene();
  BaseVideoPost& renderer = *document->GetActiveRenderData()->GetFirstVideoPost();
  renderer.GetDataInstance()->SetInt32(Kestal::Nubrix::RenderParameters::PixelFilter, 7);
  renderer.GetDataInstance()->SetInt32(Kestal::Nubrix::RenderParameters::DenoiseMode, 4);
  ASSERT_TRUE(Interface::startRendering(Interface::StartFlag::Interactive));
  ASSERT_TRUE(waitForPicture());
  int interruptions = countInterruptions();

  for (int i = 0; i < 10; ++i) {  // the render may look for edits at any moment
    document->FindObject("box")->SetAbsPos({0, 10. * i, 0});
    document->FindObject("ball")->GetDataInstance()->SetFloat(1110, 50 + i);
    document->InsertObject(BaseObject::Alloc(Ocube), nullptr, nullptr);
    renderer.SetParameter(DescID(Kestal::Nubrix::RenderParameters::MaxRayDepth), GeData(2 + i));
    document->SetTime(BaseTime(i, document->GetFps()));
    finishEdit();
    ASSERT_NO_FATAL_FAILURE(expectUndisturbed(++interruptions));
  }

  // Where denoising wants a narrow pixel filter, the render keeps the one that it has started with.
  renderer.SetParameter(DescID(Kestal::Nubrix::RenderParameters::Exposure), GeData(0.5));
  finishEdit();
  expectUndisturbed(interruptions);

  document->SetSelection(document->FindObject("box"), 0);
  finishEdit();
  expectUndisturbed(interruptions);

  // The light's colour is taken for white.
  document->FindObject("camera")->SetParameter(DescID(Kestal::Nubrix::HostCamera::WhiteBalance), GeData(3000.));
  finishEdit();
  expectUndisturbed(interruptions);
  EXPECT_FLOAT_EQ(getSession().settings->get(Kestal::Nubrix::Setting::WhiteBalance).toFloat(), 3000);

  // It still does after the next edit, for which the core reads the camera again.
  document->FindObject("box")->SetAbsPos({});
  finishEdit();
  expectUndisturbed(++interruptions);
  EXPECT_FLOAT_EQ(getSession().settings->get(Kestal::Nubrix::Setting::WhiteBalance).toFloat(), 3000);
}

// By itself a session at rest looks around once a second. A busy machine gets more tries.
TEST_F(InteractiveDrags, AnEditWakesASessionAtRest) {
  openScene();
  ASSERT_TRUE(Interface::startRendering(Interface::StartFlag::Interactive));
  constexpr int64_t SOON = 500;
  int64_t fastest = LONGEST_WAIT_MS;
  for (int i = 1; i <= 20 && fastest >= SOON; ++i) {
    ASSERT_TRUE(waitForPicture());
    int const before = countInterruptions();
    Kestal::Timer const timer;
    document->FindObject("box")->SetAbsPos({0, 10. * i, 0});
    finishEdit();
    ASSERT_TRUE(host->PumpUntil([&] { return countInterruptions() > before; }, LONGEST_WAIT_MS));
    fastest = std::min(fastest, timer.getElapsed());
  }
  EXPECT_LT(fastest, SOON);
}

// What scene nodes generate stands in a tree of its own.
TEST_F(InteractiveDrags, GeneratedObjectsAreFollowedToo) {
  openScene();
  BaseList2D* const hook = document->FindSceneHook(NodeType::SceneNodesHook);
  GeListHead* objects = nullptr;
  BranchEntry branches[32];
  for (Int32 i = hook->GetBranchInfo(branches, 32, 0) - 1; i >= 0; --i)
    if (branches[i].id == NodeType::Object) objects = branches[i].head;
  ASSERT_TRUE(objects);
  BaseObject* const group = BaseObject::Alloc(Onull);
  BaseObject* const generated = BaseObject::Alloc(Osphere);
  generated->SetName("generated");
  generated->InsertUnder(group);
  objects->InsertFirst(group);

  ASSERT_TRUE(Interface::startRendering(Interface::StartFlag::Interactive));
  ASSERT_TRUE(waitForPicture());
  int const count = getSession().frameData.getObjects().size();
  EXPECT_EQ(count, 3);
  generated->SetAbsPos({0, 0, 300});
  BaseObject::Alloc(Ocube)->InsertUnder(group);
  finishEdit();
  ASSERT_TRUE(waitForPicture());
  EXPECT_EQ(getSession().frameData.getObjects().size(), count + 1);
  auto const copy = getSession().interactiveHandler.accessCopy();
  ASSERT_TRUE(copy->document->FindObject("generated"));
  EXPECT_EQ(copy->document->FindObject("generated")->GetMg().offset, Vector(0, 0, 300));
}

TEST_F(InteractiveDrags, TheSelectionMasksThePicture) {
  openScene();
  constexpr int SELECTED_OBJECTS = 3;
  document->GetActiveRenderData()->GetFirstVideoPost()->SetParameter(DescID(Kestal::Nubrix::RenderParameters::MaskType),
                                                                     GeData(SELECTED_OBJECTS));
  document->SetSelection(document->FindObject("box"), 0);
  ASSERT_TRUE(Interface::startRendering(Interface::StartFlag::Interactive));
  ASSERT_TRUE(waitForPicture());
  Pictures const onlyBox = readShown();
  document->SetSelection(document->FindObject("ball"), 0);
  finishEdit();
  ASSERT_TRUE(waitForPicture());
  EXPECT_NE(readShown()[1], onlyBox[1]);
  document->SetSelection(document->FindObject("box"), 0);
  finishEdit();
  ASSERT_TRUE(waitForPicture());
  EXPECT_EQ(readShown()[1], onlyBox[1]);
}
