// What is dropped on the canvas.
#include "cinema/BaseObject.h"
#include "materials/nodesystem/NodeEditorWindow.h"

using namespace Kestal::Nubrix;

using Drops = NodeEditorWindow;

TEST_F(Drops, BecomeNodesAtThePointerInOneStep) {
  Filename image("wood.png");
  ::Vector green(0, 1, 0);
  struct {
    Int32 type;
    void* object;
    Int32 shader;
  } const drops[] = {{202, &image, NodeType::BitmapShader}, {203, &green, NodeType::ColourShader}};
  for (auto const& [type, object, shader] : drops) {
    SCOPED_TRACE(type);
    ASSERT_TRUE(user().Drop(CANVAS, 400, 300, type, object));
    settle();
    ASSERT_EQ(getNodes().size(), 1u);
    Node const& node = *getNodes()[0];
    BaseList2D* const made = node.getAttachedNode();
    EXPECT_EQ(made->GetType(), shader);
    GeData value;
    made->GetParameter(DescID(1000), value);
    EXPECT_EQ(value, type == 202 ? GeData(image) : GeData(green));
    auto const box = node.getOuterBoundingBox();
    EXPECT_NEAR((box.min.x + box.max.x) / 2, 400 / 160., 0.01);
    ASSERT_TRUE(document->Undo());
    settle();
    EXPECT_TRUE(getNodes().empty());
    EXPECT_FALSE(getOrphans()->GetFirstShader());
  }

  // Objects are refused, and left out among materials.
  BaseObject* const cube = BaseObject::Alloc(Ocube);
  document->InsertObject(cube, nullptr, nullptr);
  EXPECT_FALSE(drop(*cube, 400, 300));
  EXPECT_EQ(script.GetDropCursor(), Cursor::Forbidden);
  AtomArray both;
  both.Append(cube);
  both.Append(addMaterial(MaterialType::General));
  EXPECT_TRUE(user().Drop(CANVAS, 400, 300, 201, &both));
  EXPECT_EQ(script.GetDropCursor(), Cursor::SomeFit);
  settle();
  EXPECT_EQ(getNodes().size(), 1u);
}
