/*
 * Checks values on their way between the host's types and the core's: text and paths, include
 * lists, object colours and common material data. Text needs no running host and is tested without
 * the fixture. The other tests share a small parsed document whose passes have been executed, so
 * that generated objects exist before a list is resolved. Nodes found in it belong to the document
 * and go with it.
 */
#include "cinema/BaseMaterial.h"
#include "cinema/DocumentFile.h"
#include "cinema/NodeTypes.h"
#include "conversion/ContainerConverter.h"
#include "plugin/MaterialParameters.h"
#include "plugin/PluginIds.h"
#include "support/RunningHost.h"
#include "utils/Converter.h"

using Kestal::ExcludedNodes;

TEST(HostText, GoesBothWays) {
  struct Case {
    std::u32string text, expected;
  };
  // Text ends at the first null character, so five characters with one in the middle come back as
  // two. Lengths 255 and 257 lie on either side of 256.
  for (auto const& [text, expected] :
       {Case{U"", U""}, Case{U"Würfel \U0001F600", U"Würfel \U0001F600"}, Case{{U"ab\0cd", 5}, U"ab"},
        Case{std::u32string(255, U'x'), std::u32string(255, U'x')},
        Case{std::u32string(257, U'x'), std::u32string(257, U'x')}}) {
    String const host = String::FromUtf32(text.data(), Int64(text.size()));
    Kestal::String const core = Converter::convertString(host);
    // Counts code points: the emoji adds one to the size.
    EXPECT_EQ(core.size(), int(expected.size()));
    String back;
    Converter::ConvertString(core, back);
    EXPECT_EQ(back, String::FromUtf32(expected.data(), Int64(expected.size())));
  }

  String cut;
  // The same cut applies when the null character comes from the core's side.
  Converter::ConvertString(Kestal::String(Kestal::StringView(L"ab\0cd", 5)), cut);
  EXPECT_EQ(cut.ToUtf8(), "ab");

  Kestal::Io::Path path;
  Converter::convertPath(Filename("/scenes/Ä/one.json"), path);
  Filename file;
  Converter::convertPath(path, file);
  EXPECT_EQ(file.GetString().ToUtf8(), "/scenes/Ä/one.json");
}

namespace {

class HostValues : public RunningHost {
 protected:
  void SetUp() override {
    RunningHost::SetUp();
    document = ParseDocument(R"({ "cinema": 1, "materials": [{ "type": 5703, "name": "Paint" }], "objects": [
        { "type": 5140, "name": "Group", "children": [{ "type": 5159, "name": "Cube" }] },
        { "type": 5160, "name": "Ball" } ] })");
    ASSERT_TRUE(document);
    // Builds the caches, without which the cube would have generated nothing to find.
    document->ExecutePasses(nullptr, true, true, true, BUILDFLAGS(0));
    group = document->FindObject("Group");
    cube = document->FindObject("Cube");
    ball = document->FindObject("Ball");
  }
  // The document has to go while the host still runs.
  void TearDown() override {
    BaseDocument::Free(document);
    RunningHost::TearDown();
  }
  BaseDocument* document = nullptr;
  BaseObject *group = nullptr, *cube = nullptr, *ball = nullptr;
};

// Passes nodes on unfiltered, so tests can hand in null or the same node twice.
InExcludeData makeList(std::initializer_list<BaseList2D*> nodes) {
  InExcludeData list;
  for (BaseList2D* node : nodes) list.InsertObject(node, 0);
  return list;
}

}

TEST_F(HostValues, ListsNameNodesAndWhatTheyGenerate) {
  ASSERT_TRUE(cube->GetCache());
  ExcludedNodes alone, all;
  ContainerConverter::toExcludedNodes(alone, document, makeList({group, document->GetFirstMaterial(), nullptr}), false);
  EXPECT_TRUE(alone.contains(group) && alone.contains(document->GetFirstMaterial()));
  // Three entries went in, and the null one is dropped.
  EXPECT_EQ(alone.nodes.size(), 2);
  ContainerConverter::toExcludedNodes(all, document, makeList({group}), true);
  EXPECT_TRUE(all.contains(group) && all.contains(cube) && all.contains(cube->GetCache()));
  // Asked for children, the group brings its child and also the object that the child generated:
  // three nodes from one entry.
  EXPECT_EQ(all.nodes.size(), 3);

  constexpr int LIST = 1, MODE = 2, CHILDREN = 3, IN_EXCLUDE = 1009290;
  BaseContainer parameters;
  InExcludeData const list = makeList({group});
  parameters.SetData(LIST, GeData(IN_EXCLUDE, list));
  ExcludedNodes stored;
  ContainerConverter::toExcludedNodes(stored, document, parameters, LIST, MODE, CHILDREN);
  // Neither mode nor children is set in the container yet, so this pins what absent values mean.
  EXPECT_EQ(stored, all) << "with children, exclusive: the defaults";
  // Mode 0 makes the list inclusive, and without children just the group itself remains.
  parameters.SetInt32(MODE, 0);
  parameters.SetBool(CHILDREN, false);
  ExcludedNodes only;
  ContainerConverter::toExcludedNodes(only, document, parameters, LIST, MODE, CHILDREN);
  EXPECT_TRUE(only.inclusive);
  EXPECT_EQ(only.nodes.size(), 1);
}

TEST_F(HostValues, ListsCompareByTheirNodes) {
  auto areEqual = [&](InExcludeData const& a, InExcludeData const& b) {
    return ContainerConverter::compareInExcludeData(a, b, document);
  };
  EXPECT_TRUE(areEqual(makeList({}), makeList({})));
  // Order and repetition do not count: the ball stands twice in the second list.
  EXPECT_TRUE(areEqual(makeList({group, cube, ball}), makeList({ball, group, cube, ball})));
  EXPECT_FALSE(areEqual(makeList({group, cube}), makeList({group, cube, ball})));
  // Tried both ways round, since a test for mere containment would accept one of them.
  EXPECT_FALSE(areEqual(makeList({group, cube, ball}), makeList({group, cube})));
}

TEST_F(HostValues, ObjectColoursComeInTheAskedSpace) {
  Vector const fallback(0.35, 0.38, 0.41);
  // An object without a colour of its own gets the fallback, and as no conversion is needed the
  // document may be null.
  EXPECT_EQ(ContainerConverter::getObjectColor(*ball, nullptr, CinemaColorProfile::AsStored), fallback);
  ObjectColorProperties const own{1, Vector(0.5, 0, 1)};
  ball->SetColorProperties(&own);
  EXPECT_EQ(ContainerConverter::getObjectColor(*ball, document, CinemaColorProfile::AsStored), own.colour);
  // A new document stores sRGB and works linear.
  EXPECT_EQ(ContainerConverter::getObjectColor(*ball, document, CinemaColorProfile::SRgb), own.colour);
  // The sRGB value 0.5 is ((0.5 + 0.055) / 1.055) to the power of 2.4 in linear light, about
  // 0.214. The document's own space gives the same, because it works linear.
  for (CinemaColorProfile linear : {CinemaColorProfile::Linear, CinemaColorProfile::Document})
    EXPECT_NEAR(ContainerConverter::getObjectColor(*ball, document, linear).x, 0.214, 1e-3);
}

TEST_F(HostValues, CommonMaterialDataReturns) {
  using namespace CommonMaterial;
  BaseMaterial& paint = *document->GetFirstMaterial();
  paint.GetDataInstance()->SetInt32(MaterialId, 7);
  // Set to false so that the value differs from the default of true given when reading the copy; a
  // lost value would then show.
  paint.GetDataInstance()->SetBool(RenderElementsShowBehind, false);
  Kestal::Nubrix::CommonMtlData const data = ContainerConverter::toMtlData(paint);
  EXPECT_EQ(data.id.get(), 7u);
  EXPECT_TRUE(data.name.get() == "Paint");

  BaseMaterial* copy = BaseMaterial::Alloc(NodeType::StandardMaterial);
  ContainerConverter::toMaterial(data, *copy, NodeType::StandardMaterial);
  EXPECT_EQ(copy->GetName().ToUtf8(), "Paint");
  EXPECT_EQ(copy->GetDataInstance()->GetInt32(MaterialId), 7);
  EXPECT_FALSE(copy->GetDataInstance()->GetBool(RenderElementsShowBehind, true));
  // The general type writes the same choice as an enumeration under another parameter, not as a
  // flag.
  ContainerConverter::toMaterial(data, *copy, Kestal::Nubrix::MaterialType::General);
  EXPECT_EQ(copy->GetDataInstance()->GetInt32(RenderElementsShow), ThisSurfaceOnly);
  // The copy was not inserted into the document, so it is freed here.
  BaseMaterial::Free(copy);
}
