// Interactive renders follow the user's document.
#include <random>

#include "InteractiveTest.h"
#include "cinema/NodeRegistry.h"
#include "cinema/ObjectData.h"

using Interactive = InteractiveTest;

namespace {

// The scene text of the test that registers this type repeats the number literally, so the two
// must be changed together.
constexpr Int32 CLUMSY = 1000999;

// Of another maker, who has thought of the main thread only.
struct ClumsyObject : ObjectData {
  // Copying succeeds on the main thread and throws on every other, so only a copy that a worker
  // makes can fail. The test looks for the word "clumsy" in the console.
  Bool CopyTo(NodeData*, GeListNode*, GeListNode*, COPYFLAGS, AliasTrans*) override {
    return GeIsMainThread() ? true : throw std::runtime_error("clumsy");
  }
};

}

TEST_F(Interactive, AMovedObjectMovesInThePictureToo) {
  start(R"({ "type": 5103, "id": "cam", "pos": [0, 0, -500] }, { "type": 5159, "name": "box", "pos": [-120, 0, 0] },
           { "type": 1032104, "pos": [0, 200, -600], "params": { "6125": 100 } })");
  expectLikeFreshRender();
  // Kept to prove that the move shows: two pictures that both ignored it would still agree with
  // each other.
  Pictures const before = readShown();

  document->FindObject("box")->SetAbsPos({120, 0, 0});
  finishEdit();
  expectLikeFreshRender();
  EXPECT_NE(readShown(), before);

  stop();
  EXPECT_EQ(Interface::getRunningState(), 0);
  // Moved while nothing renders, so the restarted render must read the document anew instead of
  // going on from its last state.
  document->FindObject("box")->SetAbsPos({0, 100, 0});
  ASSERT_TRUE(Interface::startRendering(Interface::StartFlag::Interactive));
  expectLikeFreshRender();
}

TEST_F(Interactive, AnEditThatFailsEndsTheRenderAndTheNextOneWorks) {
  RegisterNodeType(
      {.type = CLUMSY, .base = NodeType::Object, .name = "Clumsy", .alloc = [] { return new ClumsyObject; }});
  start(
      R"({ "type": 5103, "id": "cam", "pos": [0, 0, -500] }, { "type": 5159 }, { "type": 1000999, "name": "clumsy" })");
  // A picture must arrive first, so that the end of the render further down can only come from the
  // edit.
  ASSERT_TRUE(waitForPicture());
  document->FindObject("clumsy")->SetParameter(DescID(1000), GeData(1));
  finishEdit();
  ASSERT_TRUE(host->PumpUntil([] { return !Interface::getRunningState(); }, LONGEST_WAIT_MS));
  EXPECT_TRUE(std::ranges::any_of(GetConsole(), [](String const& line) { return line.Find("clumsy", nullptr); }));

  ASSERT_TRUE(Interface::startRendering(Interface::StartFlag::Interactive));
  expectLikeFreshRender();
}

TEST_F(Interactive, ACameraThatUndoBringsBackAtOnceIsStillTheRenderedOne) {
  start(R"({ "type": 5103, "id": "cam", "name": "camera", "pos": [0, 0, -500] }, { "type": 5159 })");
  ASSERT_TRUE(waitForPicture());
  BaseObject* camera = document->FindObject("camera");
  document->StartUndo();
  // The undo step has to be recorded while the camera is still in the document. Deletion and
  // return both happen before finishEdit, so they reach the render as one edit.
  document->AddUndo(UNDOTYPE::DELETEOBJ, camera);
  BaseObject::Free(camera);
  document->EndUndo();
  document->Undo();
  finishEdit();
  expectLikeFreshRender();
}

// NUBRIX_STORM=1000 makes it long.
TEST_F(Interactive, RendersMayStopAtAnyMomentOfAnEdit) {
  open(R"({ "type": 5103, "id": "cam", "pos": [0, 0, -500] }, { "type": 5159, "name": "box" })", 0);
  InsertDocument(document);
  SetActiveDocument(document);
  char const* const wanted = std::getenv("NUBRIX_STORM");
  // The fixed seed repeats the same edits and waits in every run; only the timing of the threads
  // differs.
  std::mt19937 random(1);
  for (int i = wanted ? std::atoi(wanted) : 30; i > 0; --i) {
    ASSERT_TRUE(Interface::startRendering(Interface::StartFlag::Interactive));
    // Between 0 and 3 edits; with 0 the render is stopped right after its start.
    for (int edits = int(random() % 4); edits > 0; --edits) {
      document->FindObject("box")->SetAbsPos({double(random() % 100), 0, 0});
      finishEdit();
      // The condition never holds, so this pumps for the whole drawn time of 0 to 39 ms, and the
      // next edit or stop falls at a different moment each time.
      host->PumpUntil([] { return false; }, Int32(random() % 40));
    }
    stop();
    ASSERT_EQ(Interface::getRunningState(), 0);
    ASSERT_FALSE(Kestal::Nubrix::getNubrixPlugin()->globalSession->isRendering());
  }
}
