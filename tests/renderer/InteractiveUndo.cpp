// What undo and redo bring back shows in an interactive render wherever it did before.
#include "InteractiveTest.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseTag.h"

namespace {

// A material that is worn, a ball with an instance, a rock that a texture measures to, a vertex map that a texture
// shows.
constexpr char OBJECTS[] = R"(
  { "type": 5103, "id": "cam", "pos": [0, 0, -700] },
  { "type": 1032104, "pos": [0, 0, -600], "params": { "6125": 100 } },
  { "type": 5159, "pos": [-250, 120, 0], "tags": [{ "type": 5616, "material": "red" }] },
  { "type": 5160, "name": "ball", "id": "ball", "pos": [0, 120, 0] },
  { "type": 5126, "name": "instance", "pos": [250, 120, 0], "params": { "1001": { "link": "ball" }, "1002": 1 } },
  { "type": 5159, "name": "rock", "id": "rock", "pos": [0, 0, 300] },
  { "type": 5159, "pos": [-250, -120, 0], "tags": [{ "type": 5616, "material": "near" }] },
  { "type": 5100, "name": "card", "pos": [250, -120, 0],
    "points": [[-90, -90, 0], [-90, 90, 0], [90, 90, 0], [90, -90, 0]], "polygons": [[0, 1, 2, 3]],
    "tags": [{ "type": 9000021, "id": "weights", "weights": [0.1, 0.9, 0.4, 0.7] },
             { "type": 5616, "params": { "1004": 6 }, "material": "weighted" }] })";
// The ids tie the two texts together: "near" measures to the rock and "weighted" shows the vertex
// map, so both have to be opened at once. "red" has to stay first, because deleteAll() takes the
// first material.
constexpr char MATERIALS[] = R"(
  { "type": 1032100, "id": "red", "params": { "4300": [0.8, 0.1, 0.1] } },
  { "type": 1032100, "id": "near", "name": "near", "params": { "4301": { "link": "distance" } }, "shaders": [
    { "type": 1055348, "id": "distance", "params": { "26011": 100.0, "26012": 500.0,
        "26051": { "custom": 1009290, "data": [["rock", 0]] } } }] },
  { "type": 1032100, "id": "weighted", "params": { "4301": { "link": "map" } }, "shaders": [
    { "type": 1011137, "id": "map", "params": { "1001": { "link": "weights" } } }] })";

// Deletes four nodes that others use, and brings them back one at a time while a render runs.
// deleteAll() makes one undo step per node, and undoAll() goes back through them in reverse:
// vertex map, rock, ball, red material. After each step the shown picture is held against a fresh
// render.
class InteractiveUndo : public InteractiveTest {
 protected:
  // Also the number of steps that the tests undo and redo, so it has to match the list in
  // deleteAll().
  static constexpr int DELETED = 4;

  void SetUp() override {
    InteractiveTest::SetUp();
    openAsUser(OBJECTS, MATERIALS);
  }
  void deleteAll() const {
    // All are looked up before the first is freed. None of them contains another, so the later
    // pointers stay valid.
    BaseList2D* const nodes[DELETED] = {document->GetFirstMaterial(), document->FindObject("ball"),
                                        document->FindObject("rock"),
                                        document->FindObject("card")->GetTag(NodeType::VertexMapTag)};
    for (BaseList2D* node : nodes) {
      // Has to come before the node is freed. No StartUndo() joins the four, as undoAll() needs a
      // step for each.
      document->AddUndo(UNDOTYPE::DELETEOBJ, node);
      BaseList2D::Free(node);
    }
  }
  // One after the other, each with something to see.
  void undoAll() {
    for (int i = 0; i < DELETED; ++i) {
      SCOPED_TRACE(i);
      Picture const before = readShown()[0];
      // Fails if the history is shorter than the number of deleted nodes.
      ASSERT_TRUE(document->Undo());
      finishEdit();
      expectLikeFreshRender();
      // If the shown and the fresh render both missed the node, they would still agree. So the
      // picture has to change as well.
      EXPECT_NE(readShown()[0], before);
    }
  }
};

}

// Redo puts the nodes themselves into the history, where links still find them.
TEST_F(InteractiveUndo, BringsBackWhatWasDeletedBeforeTheStart) {
  // The order matters: the second round redoes the four steps that undoAll() took back in the
  // first.
  for (bool isRedone : {false, true}) {
    SCOPED_TRACE(isRedone ? "redone" : "deleted");
    if (isRedone)
      for (int i = 0; i < DELETED; ++i) document->Redo();
    else
      deleteAll();
    // The nodes are gone by now, so this render meets them for the first time when they are
    // undone.
    ASSERT_TRUE(Interface::startRendering(Interface::StartFlag::Interactive));
    expectLikeFreshRender();
    undoAll();
    stop();
  }
}

TEST_F(InteractiveUndo, BringsBackWhatWasDeletedWhenItsUsersWereEdited) {
  ASSERT_TRUE(Interface::startRendering(Interface::StartFlag::Interactive));
  expectLikeFreshRender();
  deleteAll();
  // No event comes between deleting and undoing, so the render is told only once, when all nodes
  // are back.
  for (int i = 0; i < DELETED; ++i) document->Undo();
  finishEdit();
  expectLikeFreshRender();
  // Deletes all four again, this time in a single edit of the running render.
  for (int i = 0; i < DELETED; ++i) document->Redo();
  finishEdit();
  expectLikeFreshRender();
  // Everything that used the deleted nodes is read again while they are missing. This loop reaches
  // top-level objects only, which is enough, as the scene has no children.
  for (BaseObject* object = document->GetFirstObject(); object; object = object->GetNext())
    object->SetDirty(Dirty::Data);
  for (BaseMaterial* material = document->GetFirstMaterial(); material; material = material->GetNext())
    for (int i = 0; i < 2; ++i) material->SetDirty(Dirty::Data);  // one step alone is no edit
  finishEdit();
  expectLikeFreshRender();
  // Nobody edits the users again, yet their links have to work once the nodes are back.
  undoAll();
}
