// A document whose nodes are replaced.
#include "cinema/CustomData.h"
#include "cinema/NodeTypes.h"
#include "conversion/scene/ConversionTest.h"
#include "plugin/PluginIds.h"

using Kestal::Nubrix::MaterialType::Light;

namespace {

class ReplacedMaterials : public ConversionTest {
 protected:
  // Every standard material becomes a light material of the same name.
  void replaceAll(bool hasUndo) {
    Conversion::Document conversion(*document, hasUndo);
    Kestal::Stack<BaseMaterial*> materials;
    for (BaseMaterial* each = document->GetFirstMaterial(); each; each = each->GetNext())
      if (each->GetType() == NodeType::StandardMaterial) materials.push_back(each);
    if (hasUndo) document->StartUndo();
    for (BaseMaterial* const each : materials) {
      Conversion::Material const old(*each), replacement(conversion, Light);
      replacement.getNode()->SetName(each->GetName());
      int const id = conversion.registerMaterial(*each);
      conversion.replace(old, replacement);
      EXPECT_EQ(conversion.getMaterial(id), replacement.getNode());
      EXPECT_EQ(conversion.getMaterialId(replacement.getNode()), id);
    }
    if (hasUndo) document->EndUndo();
  }
};

}

TEST_F(ReplacedMaterials, KeepEveryLinkAndComeBack) {
  open(R"("materials": [
            { "type": 5703, "id": "red", "name": "red" },
            { "type": 1035110, "id": "stack", "name": "stack",
              "params": { "12100": {"link": "red"}, "12101": {"link": "blue"} } },
            { "type": 5703, "id": "blue", "name": "blue" }],
          "objects": [{ "type": 5159, "name": "cube", "children": [{ "type": 5160, "name": "ball",
              "tags": [{ "type": 5616, "material": "blue" }] }],
            "tags": [{ "type": 5616, "material": "red" }] }])");
  constexpr Int32 LINK = 424242, LIST = 424243;
  InExcludeData list;
  list.InsertObject(findMaterial("blue"), 0);
  findObject("cube")->GetDataInstance()->SetLink(LINK, findMaterial("red"));
  findObject("cube")->GetDataInstance()->SetData(LIST, GeData(InExcludeData::ID, list));
  std::string const binary = save(Binary), json = save(Json);
  auto const expectLinks = [&](Int32 type) {
    for (auto const& [object, name] : {std::pair("cube", "red"), std::pair("ball", "blue")}) {
      auto* const tag = static_cast<TextureTag*>(findObject(object)->GetTag(NodeType::TextureTag));
      ASSERT_TRUE(tag->GetMaterial()) << object;
      EXPECT_EQ(tag->GetMaterial(), findMaterial(name));
      EXPECT_EQ(tag->GetMaterial()->GetType(), type);
    }
    BaseContainer const &layers = *findMaterial("stack")->GetDataInstance(),
                        &cube = *findObject("cube")->GetDataInstance();
    EXPECT_EQ(layers.GetLink(12100, document), findMaterial("red"));
    EXPECT_EQ(layers.GetLink(12101, document), findMaterial("blue"));
    EXPECT_EQ(cube.GetLink(LINK, document), findMaterial("red"));
    auto const* const linked = static_cast<InExcludeData*>(cube.FindCustomData(LIST, InExcludeData::ID));
    EXPECT_EQ(linked->ObjectFromIndex(document, 0), findMaterial("blue"));
  };
  replaceAll(true);
  expectLinks(Light);
  std::string const replaced = save(Json);
  ASSERT_TRUE(document->Undo());
  EXPECT_EQ(save(Json), json);
  EXPECT_TRUE(save(Binary) == binary);
  expectLinks(NodeType::StandardMaterial);
  ASSERT_TRUE(document->Redo());
  EXPECT_EQ(save(Json), replaced);

  ASSERT_TRUE(document->Undo());
  replaceAll(false);
  expectLinks(Light);
}
