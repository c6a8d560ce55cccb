// Interactive renders with motion blur evaluate a copy of their own, which every edit has to reach, too.
#include "InteractiveTest.h"
#include "cinema/BaseObject.h"
#include "cinema/NodeTypes.h"
#include "renderer/AnimationPool.h"
#include "renderer/Multipass.h"
#include "renderer/RenderParameters.h"

namespace {

// Both ids come back as keys in the scene texts below: "1001" holds the instance's link, "903" the
// position track. Change them together.
constexpr Int32 LINKED_OBJECT = 1001, POSITION = 903;

// Starts an interactive render of a scene in motion, edits the document and looks into the
// render's own copy. startBlurred() opens the scene and waits for the first picture, showEdit()
// brings each edit through, and then getWay() and expectLinked() read what has arrived. These two
// read the running session, so they need a render that is up to date.
class InteractiveMotion : public InteractiveTest {
 protected:
  // The camera moves 300 along x and the ball 300 along y within 30 frames. The ball has a child
  // and is the target of the instance, so the scene holds both a hierarchy and a link.
  void startBlurred(bool isBlurred = true) {
    ASSERT_NO_FATAL_FAILURE(openAsUser(R"(
        { "type": 5103, "id": "cam", "name": "camera", "keys": { "903": [[0, [0, 0, -500]], [30, [300, 0, -500]]] } },
        { "type": 1032104, "pos": [0, 200, -600], "params": { "6125": 100 } },
        { "type": 5160, "id": "ball", "name": "ball", "keys": { "903": [[0, [0, 0, 0]], [30, [0, 300, 0]]] },
          "children": [{ "type": 5159, "name": "passenger" }] },
        { "type": 5126, "name": "instance", "pos": [150, 0, 0], "params": { "1001": { "link": "ball" }, "1002": 1 } })"));
    // Before the start, so that the first picture is blurred already. A test that passes false
    // calls switchOn() later, and then has to call showEdit().
    if (isBlurred) switchOn();
    ASSERT_TRUE(Interface::startRendering(Interface::StartFlag::Interactive));
    ASSERT_TRUE(waitForPicture());
  }
  void switchOn() {
    for (Int32 id : {Kestal::Nubrix::RenderParameters::CameraBlur, Kestal::Nubrix::RenderParameters::ObjectBlur})
      RenderVP::find(document)->SetParameter(DescID(id), GeData(true));
  }
  void showEdit() {
    finishEdit();
    ASSERT_TRUE(waitForPicture());
  }
  // Of the camera, while the shutter is open.
  static float getWay() {
    // Last sample minus first, so a single sample gives 0 just as none does. Only x counts, as the
    // keys move the camera along no other axis.
    auto const position = Interface::getSession()->core->getScene().getCameraData().position.get();
    return position.samples.empty() ? 0 : position.samples[position.samples.size() - 1].x - position.samples[0].x;
  }
  // The blurred copy, as it stands when the shutter closes.
  static BaseDocument& getCopy() { return Interface::getSession()->animationPool.getDocumentToUpdate()->document; }
  // The link is resolved within the copy and has to give the copy's own ball. One that led into
  // the user's document would not be null, but would fail the comparison.
  static void expectLinked() {
    BaseObject* const instance = getCopy().FindObject("instance");
    ASSERT_TRUE(instance);
    BaseList2D* const linked = instance->GetDataInstance()->GetLink(LINKED_OBJECT, &getCopy());
    ASSERT_TRUE(linked);
    EXPECT_EQ(linked, getCopy().FindObject("ball"));
  }
};

}

TEST_F(InteractiveMotion, LinksStayInTheBlurredCopy) {
  startBlurred();
  // First the object that holds the link, then the one it points to.
  for (char const* name : {"instance", "ball"}) {
    SCOPED_TRACE(name);
    document->FindObject(name)->SetDirty(Dirty::Data);
    showEdit();
    expectLinked();
  }
  SCOPED_TRACE("deleted ball, undone");
  BaseObject* ball = document->FindObject("ball");
  document->StartUndo();
  // Recorded before the object is freed, and in one group, so that the single Undo() below brings
  // it back.
  document->AddUndo(UNDOTYPE::DELETEOBJ, ball);
  BaseObject::Free(ball);
  document->EndUndo();
  showEdit();
  // The instance is edited while its target is gone. After the undo its link has to find the ball
  // again, though nothing touches the instance any more.
  document->FindObject("instance")->SetDirty(Dirty::Data);
  showEdit();
  document->Undo();
  showEdit();
  expectLinked();
}

TEST_F(InteractiveMotion, KeysReachTheBlur) {
  startBlurred(false);
  // The camera has its keys already, but without blur they must not spread its position.
  EXPECT_EQ(getWay(), 0);
  switchOn();
  showEdit();
  float const way = getWay();
  EXPECT_GT(way, 1);
  // The camera now goes to 900 instead of 300 in the same 30 frames, so its way has to be 3 times
  // as long.
  document->FindObject("camera")->SetKey(DescID(POSITION), BaseTime(30, document->GetFps()),
                                         GeData(Vector(900, 0, -500)));
  // Belongs to the same edit as the key. At frame 0 the ball's y is 0, so the check for more than
  // 1 below shows that the copy has it at a later time.
  document->FindObject("ball")->SetDirty(Dirty::Data);
  showEdit();
  EXPECT_NEAR(getWay(), 3 * way, 0.01f);
  EXPECT_GT(getCopy().FindObject("ball")->GetAbsPos().y, 1);
}

TEST_F(InteractiveMotion, ObjectsStayWhereTheyAreOnMovingOnes) {
  startBlurred();
  Vector const place(0, 100, 0);
  // Its parent moves, but the passenger has no keys. The copy has to keep exactly this place, with
  // nothing of the ball's way mixed in.
  document->FindObject("passenger")->SetAbsPos(place);
  showEdit();
  EXPECT_EQ(getCopy().FindObject("passenger")->GetAbsPos(), place);
}

// Generators number what they make in their own ways.
TEST_F(InteractiveMotion, OfGeneratedObjectsIsThatOfFinalRenders) {
  constexpr Int32 KIND = 10101, VELOCITY = 28;
  constexpr char CUBE[] = R"({ "type": 5159, "keys": { "903": [[-30, [-300, 0, 0]], [30, [300, 0, 0]]] } })";
  std::string const cloner = R"({ "type": 1018544, "params": { "1025": 1 }, "children": [)" + std::string(CUBE) + "] }",
                    array = R"({ "type": 5150, "children": [)";
  // A cube in the array, a cube in the cloner, and the cloner with its cube in the array.
  for (std::string const& object : {array + CUBE + "] }", cloner, array + cloner + "] }"}) {
    SCOPED_TRACE(object);
    ASSERT_NO_FATAL_FAILURE(openAsUser(R"({ "type": 5103, "id": "cam", "pos": [0, 0, -900] }, )" + object));
    GeListHead* const passes = Kestal::Nubrix::Multipass::NubrixMultipassHook::getActiveMultipassHead(*document);
    // Turns the first pass from 11 into 28 before the start. It is then readShown()[1], which
    // expectLikeFreshRender() still calls "position" when it differs.
    static_cast<BaseList2D*>(passes->GetFirst())->GetDataInstance()->SetInt32(KIND, VELOCITY);
    ASSERT_TRUE(Interface::startRendering(Interface::StartFlag::Interactive));
    expectLikeFreshRender();
    // Two black pictures would be alike, too, so something has to be in the pass.
    EXPECT_GT(std::ranges::max(readShown()[1]), 0);
    stop();
    KillDocument(document);
  }
}

TEST_F(InteractiveMotion, TheVelocityPassFollowsEditsWithoutBlur) {
  constexpr Int32 KIND = 10101, VELOCITY = 28;
  ASSERT_NO_FATAL_FAILURE(openAsUser(R"({ "type": 5103, "id": "cam", "pos": [0, 0, -500] },
      { "type": 5159, "name": "cube", "keys": { "903": [[-30, [-300, 0, 0]], [30, [300, 0, 0]]] } })"));
  GeListHead* const passes = Kestal::Nubrix::Multipass::NubrixMultipassHook::getActiveMultipassHead(*document);
  static_cast<BaseList2D*>(passes->GetFirst())->GetDataInstance()->SetInt32(KIND, VELOCITY);
  ASSERT_TRUE(Interface::startRendering(Interface::StartFlag::Interactive));
  expectLikeFreshRender();
  Picture const before = readShown()[1];
  // From -300 to 900 instead of 300 in 60 frames: 20 a frame on average, where it was 10.
  document->FindObject("cube")->SetKey(DescID(POSITION), BaseTime(30, document->GetFps()), GeData(Vector(900, 0, 0)));
  document->FindObject("cube")->SetDirty(Dirty::Data);
  finishEdit();
  expectLikeFreshRender();
  EXPECT_NE(readShown()[1], before);
  RenderVP::find(document)->SetParameter(DescID(Kestal::Nubrix::RenderParameters::InteractiveMotionBlur),
                                         GeData(false));
  showEdit();
  // The pass stays, with as many values as before, but each of them is exactly 0.
  EXPECT_EQ(readShown()[1], Picture(before.size()));
}
