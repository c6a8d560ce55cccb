// What is dropped on the canvas.
#include <fstream>

#include "cinema/BaseObject.h"
#include "cinema/Browser.h"
#include "materials/nodesystem/NodeEditorWindow.h"

using namespace Kestal::Nubrix;

using Drops = NodeEditorWindow;

TEST_F(Drops, BecomeNodesAtThePointerInOneStep) {
  Filename image("wood.png");
  ::Vector green(0, 1, 0);
  // The type decides how the untyped pointer is read: 202 comes with a Filename and 203 with a
  // Vector, and a mix-up would not be noticed by the compiler.
  struct {
    Int32 type;
    void* object;
    Int32 shader;
  } const drops[] = {{202, &image, NodeType::BitmapShader}, {203, &green, NodeType::ColourShader}};
  for (auto const& [type, object, shader] : drops) {
    SCOPED_TRACE(type);
    ASSERT_TRUE(user().Drop(CANVAS, 400, 300, type, object));
    settle();
    // One node in both rounds, as the undo at the end of the first leaves the canvas empty.
    ASSERT_EQ(getNodes().size(), 1u);
    Node const& node = *getNodes()[0];
    BaseList2D* const made = node.getAttachedNode();
    EXPECT_EQ(made->GetType(), shader);
    GeData value;
    // Parameter 1000 holds the dropped value in both kinds of shader, the file in one and the
    // colour in the other.
    made->GetParameter(DescID(1000), value);
    EXPECT_EQ(value, type == 202 ? GeData(image) : GeData(green));
    auto const box = node.getOuterBoundingBox();
    // The node is centred on the pointer: pixel 400 at 160 pixels per unit is 2.5 units.
    EXPECT_NEAR((box.min.x + box.max.x) / 2, 400 / 160., 0.01);
    ASSERT_TRUE(document->Undo());
    settle();
    EXPECT_TRUE(getNodes().empty());
    // A shader without connection is kept by the orphans, so an undo that removed just the node
    // would leave it behind there.
    EXPECT_FALSE(getOrphans()->GetFirstShader());
  }

  // Objects are refused, and left out among materials.
  BaseObject* const cube = BaseObject::Alloc(Ocube);
  document->InsertObject(cube, nullptr, nullptr);
  EXPECT_FALSE(drop(*cube, 400, 300));
  EXPECT_EQ(script.GetDropCursor(), Cursor::Forbidden);
  AtomArray both;
  both.Append(cube);
  // The cube comes first in the array, and the two materials after it must still be taken.
  for (int i = 0; i < 2; ++i) both.Append(addMaterial(MaterialType::General));
  EXPECT_TRUE(user().Drop(CANVAS, 400, 300, 201, &both));
  EXPECT_EQ(script.GetDropCursor(), Cursor::SomeFit);
  settle();
  EXPECT_EQ(getNodes().size(), 2u);
}

TEST_F(Drops, ComeIntoSightWhenTheirNodesAreElsewhere) {
  BaseMaterial* const material = addMaterial(MaterialType::General);
  // 50 units are 8000 pixels at the initial zoom, far outside the canvas.
  place(*drop(*material, 300, 100), 50, 0);
  EXPECT_FALSE(isInSight(*find(material)));
  // Dropping a material that already has a node makes no second one but moves the view to the
  // first.
  drop(*material, 300, 100);
  EXPECT_EQ(getNodes().size(), 1u);
  EXPECT_TRUE(isInSight(*find(material)));
}

TEST_F(Drops, MaterialsOfNoDocumentAreCopiedIntoThisOneAndLeaveItWithUndo) {
  // The material stays with the test, and the pointer frees it even when an ASSERT ends the test
  // early.
  std::unique_ptr<BaseMaterial, void (*)(BaseMaterial*)> const loose(
      BaseMaterial::Alloc(MaterialType::General), [](BaseMaterial* material) { BaseList2D::FreeNode(material); });
  loose->SetName("Oak");
  drop(*loose, 400, 300);
  ASSERT_TRUE(document->GetFirstMaterial());
  EXPECT_NE(document->GetFirstMaterial(), loose.get());
  EXPECT_EQ(document->GetFirstMaterial()->GetName(), "Oak");
  ASSERT_EQ(getNodes().size(), 1u);
  // One undo removes the copied material along with its node.
  ASSERT_TRUE(document->Undo());
  settle();
  EXPECT_FALSE(document->GetFirstMaterial());
  EXPECT_TRUE(getNodes().empty());
}

TEST_F(Drops, BrowsersGiveImagesMaterialsAndShaders) {
  constexpr Int32 ITEMS = 1017705, ASSETS = 200001016, IMAGE = 1018031, MATERIAL = 1018108, SHADER = 1018111;
  BaseMaterial* material = BaseMaterial::Alloc(MaterialType::General);
  BaseShader* shader = BaseShader::Alloc(NodeType::NoiseShader);
  SDKBrowserContentNode* const folderItem = AddBrowserNode("presets", 0, {}, nullptr);
  AddBrowserNode("wall", MATERIAL, {}, material);
  // Three nodes come of six items: the link leads to the material "wall", then follow the noise
  // and the first image. The folder, the link to a missing item and the second image give nothing.
  SDKBrowserDragInfo items{
      {folderItem, AddBrowserNode("link", 0, {}, nullptr, "wall"), AddBrowserNode("nowhere", 0, {}, nullptr, "gone"),
       AddBrowserNode("noise", SHADER, {}, shader), AddBrowserNode("wood", IMAGE, Filename("/tmp/wood.png"), nullptr),
       AddBrowserNode("more", IMAGE, Filename("/tmp/more.png"), nullptr)}};
  ASSERT_TRUE(user().Drop(CANVAS, 400, 300, ITEMS, &items));
  settle();
  EXPECT_EQ(getNodes().size(), 3u) << "of several images the first";
  checkGraph();
  ASSERT_TRUE(document->Undo());
  settle();
  EXPECT_TRUE(getNodes().empty() && !document->GetFirstMaterial() && !getOrphans()->GetFirstShader());
  // With nothing usable left, the drop as a whole is refused.
  items.items = {folderItem};
  EXPECT_FALSE(user().Drop(CANVAS, 400, 300, ITEMS, &items));
  // Both were lent to the browser's items and are freed here, after the last drop that uses them.
  BaseList2D::Free(material);
  BaseList2D::Free(shader);

  // Materials of an asset come in their order.
  std::string const file = (folder / "metals.json").string();
  // The unnamed stream is closed at the end of this statement, so the file is complete before the
  // drop reads it.
  std::ofstream(file) << R"({ "cinema": 1, "objects": [], "materials": [
    { "type": 1032100, "name": "Gold" }, { "type": 1032100, "name": "Iron" } ] })";
  using Kind = maxon::ASSETMETADATA;
  maxon::DragAndDropDataAssetArray assets;
  // An empty asset and one whose file does not exist come first; they are passed over and do not
  // spoil the drop.
  assets.Append({});
  assets.Append({{Kind::SubType_ENUM_Material, maxon::AssetUrl("file:///gone.json")}, {}, {}});
  assets.Append({{Kind::SubType_ENUM_Material, maxon::AssetUrl(("file://" + file).c_str())}, {}, {}});
  ASSERT_TRUE(user().Drop(CANVAS, 400, 300, ASSETS, &assets));
  settle();
  ASSERT_EQ(getNodes().size(), 2u);
  EXPECT_EQ(document->GetFirstMaterial()->GetName(), "Gold");
  EXPECT_EQ(document->GetFirstMaterial()->GetNext()->GetName(), "Iron");
  checkGraph();
}
