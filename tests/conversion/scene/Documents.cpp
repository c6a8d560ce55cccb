// A document whose nodes are replaced.
#include "cinema/CustomData.h"
#include "cinema/NodeTypes.h"
#include "conversion/scene/ConversionTest.h"
#include "plugin/PluginIds.h"

using Kestal::Nubrix::MaterialType::Light;

namespace {

// Swaps nodes of a document in place and checks that what pointed at the old ones points at the
// new ones. Replacing goes through a Conversion::Document, which also keeps an id for each
// registered material. The first test follows links out of texture tags, layer parameters and a
// list in custom data, and then takes the change back and forth by undo. The other tests run the
// converter itself, once on materials that need two conversions and once only to count.
class ReplacedMaterials : public ConversionTest {
 protected:
  // Every standard material becomes a light material of the same name.
  void replaceAll(bool hasUndo) {
    // The flag given here and the undo bracket below have to agree, so both come from hasUndo.
    Conversion::Document conversion(*document, hasUndo);
    // The materials are gathered before the first is replaced. Replacing changes the very list
    // that GetNext walks, so a single loop could lose its place or meet the replacements.
    Kestal::Stack<BaseMaterial*> materials;
    for (BaseMaterial* each = document->GetFirstMaterial(); each; each = each->GetNext())
      if (each->GetType() == NodeType::StandardMaterial) materials.push_back(each);
    // One bracket around all the replacements makes them a single step, so the one Undo in the
    // test brings back every material at once.
    if (hasUndo) document->StartUndo();
    for (BaseMaterial* const each : materials) {
      // The first wraps the node that is there already, the second makes a node of type Light for
      // this conversion.
      Conversion::Material const old(*each), replacement(conversion, Light);
      // The tests look materials up by name, so without this they would not find the replacement.
      replacement.getNode()->SetName(each->GetName());
      // The id is taken while the old node is still in the document. After the replacement the
      // same id has to lead to the new node, and the new node to that id.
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
  // The layered material stands between the two that it links to, so one of its links goes back
  // and one forward in the list. The ball is a child of the cube, so its tag is only reached by
  // going down the hierarchy.
  open(R"("materials": [
            { "type": 5703, "id": "red", "name": "red" },
            { "type": 1035110, "id": "stack", "name": "stack",
              "params": { "12100": {"link": "red"}, "12101": {"link": "blue"} } },
            { "type": 5703, "id": "blue", "name": "blue" }],
          "objects": [{ "type": 5159, "name": "cube", "children": [{ "type": 5160, "name": "ball",
              "tags": [{ "type": 5616, "material": "blue" }] }],
            "tags": [{ "type": 5616, "material": "red" }] }])");
  // Two ids of our own in the cube's container, for a plain link and for a list, so that links in
  // places unknown to any material or tag are covered as well.
  constexpr Int32 LINK = 424242, LIST = 424243;
  InExcludeData list;
  list.InsertObject(findMaterial("blue"), 0);
  findObject("cube")->GetDataInstance()->SetLink(LINK, findMaterial("red"));
  findObject("cube")->GetDataInstance()->SetData(LIST, GeData(InExcludeData::ID, list));
  // Both forms are saved before anything is replaced, as the measure for what undo has to restore.
  std::string const binary = save(Binary), json = save(Json);
  // Compares pointers with whatever material bears the name now, so a link that still leads to the
  // old node fails. The type then tells which generation is in the document. An ASSERT leaves only
  // this lambda, not the test.
  auto const expectLinks = [&](Int32 type) {
    for (auto const& [object, name] : {std::pair("cube", "red"), std::pair("ball", "blue")}) {
      auto* const tag = static_cast<TextureTag*>(findObject(object)->GetTag(NodeType::TextureTag));
      ASSERT_TRUE(tag->GetMaterial()) << object;
      EXPECT_EQ(tag->GetMaterial(), findMaterial(name));
      EXPECT_EQ(tag->GetMaterial()->GetType(), type);
    }
    // Taken anew at every call, since the nodes may have been exchanged in between.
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
  // Kept so that redo can be compared with the first result in full, not just in its links.
  std::string const replaced = save(Json);
  ASSERT_TRUE(document->Undo());
  EXPECT_EQ(save(Json), json);
  EXPECT_TRUE(save(Binary) == binary);
  expectLinks(NodeType::StandardMaterial);
  ASSERT_TRUE(document->Redo());
  EXPECT_EQ(save(Json), replaced);

  // Standard materials have to be back before the second round. With light materials in the
  // document replaceAll would find nothing to do, and the last check would pass without testing
  // anything.
  ASSERT_TRUE(document->Undo());
  replaceAll(false);
  expectLinks(Light);
}

TEST_F(ConversionTest, GeneralMaterialsBecomePhysicalOnesAlsoThoseJustConverted) {
  // The chrome is a general material from the start, while the paint is a standard one. The stack
  // links to both, so its links have to survive whichever way each of them goes.
  open(R"("materials": [
            { "type": 1032100, "id": "chrome", "name": "chrome",
              "params": { "4101": false, "4103": true, "4541": 999.0, "4010": false } },
            { "type": 5703, "id": "paint", "name": "paint" },
            { "type": 1035110, "name": "stack", "params": { "12100": {"link": "chrome"}, "12101": {"link": "paint"} } }],
          "objects": [{ "type": 5159, "name": "cube", "tags": [{ "type": 5616, "material": "chrome" }] }])");
  // Empties what was reported so far, so that the count below is of this conversion alone.
  takeLines();
  // With both flags the paint has to end as a physical material too, not as the general one that
  // it would be halfway.
  convert(Kestal::Flags(Type::Materials) | Type::LegacyMaterials);
  EXPECT_EQ(takeLines().size(), 1);  // chrome became a metal
  for (char const* name : {"chrome", "paint"})
    EXPECT_EQ(findMaterial(name)->GetType(), Kestal::Nubrix::MaterialType::Physical) << name;
  BaseContainer const& layers = *findMaterial("stack")->GetDataInstance();
  EXPECT_EQ(layers.GetLink(12100, document), findMaterial("chrome"));
  EXPECT_EQ(layers.GetLink(12101, document), findMaterial("paint"));
  EXPECT_EQ(static_cast<TextureTag*>(findObject("cube")->GetTag(NodeType::TextureTag))->GetMaterial(),
            findMaterial("chrome"));
}

TEST_F(ConversionTest, CountsWhatCanBeConverted) {
  // Three of the five materials count as Materials and one as LegacyMaterials, so one is left out.
  // Among the objects three count, one as Tarv's and two as the host's.
  open(R"("materials": [{ "type": 5703 }, { "type": 1017730 }, { "type": 1038954 }, { "type": 1032100 },
                        { "type": 5703, "name": "as it is: ignore.me" }],
          "objects": [{ "type": 5140, "children": [{ "type": 5102 }, { "type": 5102, "tags": [{ "type": 1020441 }] }] },
                      { "type": 5103, "tags": [{ "type": 1032177 }] }, { "type": 5103 }])");
  struct {
    Kestal::Flags<Type> types;
    // In the order of the binding below: Tarv's materials and objects, the host's materials and
    // objects, legacy materials. What was not asked for stays 0, so {0, 1, 0, 2, 0} for Objects
    // says nothing about materials.
    std::vector<int64_t> expected;
  } const CASES[] = {
      {Type::Materials, {1, 0, 2, 0, 0}}, {Type::Objects, {0, 1, 0, 2, 0}}, {Type::LegacyMaterials, {0, 0, 0, 0, 1}}};
  for (auto const& test : CASES) {
    auto const [tarvMaterials, tarvObjects, hostMaterials, hostObjects, legacyMaterials] =
        SceneConverter::calculateStats(*document, test.types);
    EXPECT_EQ((std::vector{tarvMaterials, tarvObjects, hostMaterials, hostObjects, legacyMaterials}), test.expected);
  }
}
