// Interactive renders with motion blur evaluate a copy of their own, which every edit has to reach, too.
#include "InteractiveTest.h"
#include "cinema/BaseObject.h"
#include "cinema/NodeTypes.h"
#include "renderer/RenderParameters.h"

namespace {

constexpr Int32 LINKED_OBJECT = 1001, POSITION = 903;

class InteractiveMotion : public InteractiveTest {
 protected:
  void startBlurred() {
    ASSERT_NO_FATAL_FAILURE(openAsUser(R"(
        { "type": 5103, "id": "cam", "name": "camera", "keys": { "903": [[0, [0, 0, -500]], [30, [300, 0, -500]]] } },
        { "type": 1032104, "pos": [0, 200, -600], "params": { "6125": 100 } },
        { "type": 5160, "id": "ball", "name": "ball", "keys": { "903": [[0, [0, 0, 0]], [30, [0, 300, 0]]] },
          "children": [{ "type": 5159, "name": "passenger" }] },
        { "type": 5126, "name": "instance", "pos": [150, 0, 0], "params": { "1001": { "link": "ball" }, "1002": 1 } })"));
    for (Int32 id : {Kestal::Nubrix::RenderParameters::CameraBlur, Kestal::Nubrix::RenderParameters::ObjectBlur})
      RenderVP::find(document)->SetParameter(DescID(id), GeData(true));
    ASSERT_TRUE(Interface::startRendering(Interface::StartFlag::Interactive));
    ASSERT_TRUE(waitForPicture());
  }
  void change(char const* name) { document->FindObject(name)->SetDirty(Dirty::Data); }
  // What the instance links to there.
  void expectLinked() {
    finishEdit();
    ASSERT_TRUE(waitForPicture());
    auto const session = Interface::getSession();
    auto const copy = session->interactiveHandler.accessCopy();
    auto const moving = session->animationPool.getDocumentToUpdate();
    ASSERT_TRUE(moving);
    BaseObject* const ball = moving->document.FindObject("ball");
    ASSERT_TRUE(ball && moving->document.FindObject("instance"));
    EXPECT_EQ(moving->document.FindObject("instance")->GetDataInstance()->GetLink(LINKED_OBJECT, &moving->document),
              ball);
  }
};

}

TEST_F(InteractiveMotion, LinksStayInTheBlurredCopy) {
  startBlurred();
  {
    SCOPED_TRACE("start");
    expectLinked();
  }
  {
    SCOPED_TRACE("changed instance");
    change("instance");
    expectLinked();
  }
  {
    SCOPED_TRACE("changed ball");
    change("ball");
    expectLinked();
  }
  SCOPED_TRACE("deleted ball, undone");
  BaseObject* ball = document->FindObject("ball");
  document->StartUndo();
  document->AddUndo(UNDOTYPE::DELETEOBJ, ball);
  BaseObject::Free(ball);
  document->EndUndo();
  finishEdit();
  ASSERT_TRUE(waitForPicture());
  document->Undo();
  expectLinked();
}

TEST_F(InteractiveMotion, TheCamerasKeysReachTheBlur) {
  startBlurred();
  auto const getWay = [&] {
    auto const position = Interface::getSession()->core->getScene().getCameraData().position.get();
    return position.samples.empty() ? 0 : position.samples[position.samples.size() - 1].x - position.samples[0].x;
  };
  float const before = getWay();
  EXPECT_GT(before, 1);
  document->FindObject("camera")->SetKey(DescID(POSITION), BaseTime(30, document->GetFps()),
                                         GeData(Vector(900, 0, -500)));
  finishEdit();
  ASSERT_TRUE(waitForPicture());
  EXPECT_NEAR(getWay(), 3 * before, 0.01f);
}

// That copy shows the end of the shutter's time, when what lies above has moved on.
TEST_F(InteractiveMotion, ObjectsStayWhereTheyAreOnMovingOnes) {
  startBlurred();
  Vector const place(0, 100, 0);
  document->FindObject("passenger")->SetAbsPos(place);
  finishEdit();
  ASSERT_TRUE(waitForPicture());
  auto const session = Interface::getSession();
  auto const copy = session->interactiveHandler.accessCopy();
  EXPECT_EQ(session->animationPool.getDocumentToUpdate()->document.FindObject("passenger")->GetAbsPos(), place);
}
