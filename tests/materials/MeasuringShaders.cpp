// Shaders that measure the scene: what of it they hand to their maps, and what their parameters do to each other.
#include "cinema/BaseDocument.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseShader.h"
#include "cinema/DocumentFile.h"
#include "cinema/NodeRegistry.h"
#include "cinema/SplineObject.h"
#include "materials/shaders/DistanceGeometry.h"
#include "plugin/PluginIds.h"
#include "renderer/MaterialPool.h"
#include "support/RunningPlugin.h"
#include "tintora/DistanceMap.h"
#include "tintora/WireframeMap.h"

using namespace Kestal;
using namespace Kestal::Nubrix;

namespace {

// Each test describes a small scene as text, opens it and reads the data of the core map that is
// built from the one shader of its one material. The document is replaced by open and by
// saveAndOpen, so pointers to nodes taken before such a call must not be used after it.
class MeasuringShaders : public RunningPlugin {
 protected:
  void TearDown() override {
    BaseDocument::Free(document);
    RunningPlugin::TearDown();
  }
  // The shader text goes inside the braces of a JSON object, so it is a bare list of members such
  // as "type": 1035273. The objects are the inside of an array, complete with their braces and
  // separated by commas. The former document is freed first, which lets a loop call this again and
  // again.
  void open(std::string const& shader, std::string const& objects = "") {
    BaseDocument::Free(document);
    ::String error;
    document = ParseDocument((R"({ "cinema": 1, "materials": [ { "type": 1032100, "shaders": [ {)" + shader +
                              R"(} ] } ], "objects": [)" + objects + "] }")
                                 .c_str(),
                             &error);
    ASSERT_TRUE(document) << error.ToUtf8();
  }
  // Writes to a file in memory and reads it back into the same member. The old document is freed
  // in between, so whatever the new one holds must have come from the file.
  void saveAndOpen() {
    constexpr Int32 BINARY = DocumentFormat::Binary;
    Filename const file("mfs://measuring");
    ASSERT_TRUE(SaveDocument(document, file, 0, BINARY));
    BaseDocument::Free(document);
    document = LoadDocument(file, {});
    ASSERT_TRUE(document);
  }
  BaseShader* getShader() { return document->GetFirstMaterial()->GetFirstShader(); }
  // Caches are built before the pool asks for the shader, since generators and deformers show
  // their geometry only after the passes. The pool lives just for this call; the returned holder
  // keeps the map. A shader that gives another kind of map fails the expectation and yields null.
  template<class Map> EntityHolder<Map> build() {
    document->ExecutePasses(nullptr, true, true, true, BUILDFLAGS(0));  // as before a render
    MaterialPool pool;
    pool.initialize(document, MaterialPool::Flag::NoHostShading);
    auto const map =
        dynamicPointerCast<Map>(pool.getShader(getShader(), nullptr, ShaderFlag::InitializeShader, MapProperties()));
    pool.finalize();
    EXPECT_TRUE(map);
    return map;
  }
  BaseDocument* document = nullptr;
};

}

// Each case names the object "a" in the shader's list and checks how many items it becomes and how
// far they reach along x. A triangle and a quadrangle make 1 + 2 = 3 items, a cube makes 12, a
// camera is one point and a closed line of four points makes four segments. The two instances that
// link each other must end the search and still find the one cube below them, once.
TEST_F(MeasuringShaders, DistanceKnowsTheShapeOfItsObjects) {
  std::string const corners = R"("points": [[0, 0, 0], [0, 10, 0], [10, 10, 0], [10, 0, 0]])";
  std::string const mesh = R"("id": "a", "type": 5100, )" + corners + R"(, "polygons": [[0, 1, 2, 2], [0, 1, 2, 3]])";
  struct {
    char const* name;
    std::string objects;
    // Goes to parameter 26052. With it, a mesh of 3 items and its cube of 12 make 15, and x ends
    // at 500 + 100 = 600; without it the cube is left out.
    bool withChildren;
    int count;
    // These are positions in the world: corners from 0 to 10 below a parent at 7 reach from 7 to
    // 17.
    double from, to;  // x of all triangles, lines and points
  } const CASES[] = {
      {"triangle and quadrangle, moved", "{" + mesh + R"(, "pos": [5, 0, 0]})", false, 3, 5, 15},
      {"without its child", "{" + mesh + R"(, "children": [{"type": 5159, "pos": [50, 0, 0]}]})", false, 3, 0, 10},
      {"with its child", "{" + mesh + R"(, "children": [{"type": 5159, "pos": [500, 0, 0]}]})", true, 15, 0, 600},
      {"below another object", R"({"type": 5140, "pos": [7, 0, 0], "children": [{)" + mesh + "}]}", false, 3, 7, 17},
      {"what a generator makes", R"({"id": "a", "type": 5159})", false, 12, -100, 100},
      {"as a deformer leaves it",
       "{" + mesh + R"(, "children": [{"type": 9000011, "params": {"990001": [100, 0, 0]}}]})", false, 3, 100, 110},
      {"an instance", R"({"type": 5159, "id": "cube"},
         {"id": "a", "type": 5126, "pos": [300, 0, 0], "params": {"1001": {"link": "cube"}, "1002": 0}})",
       false, 12, 200, 400},
      {"one without a copy", R"({"type": 5159, "id": "cube"},
         {"id": "a", "type": 5126, "pos": [300, 0, 0], "params": {"1001": {"link": "cube"}, "1002": 1}})",
       false, 12, 200, 400},
      {"many in one", R"({"type": 5159, "id": "cube"},
         {"id": "a", "type": 5126, "params": {"1001": {"link": "cube"}, "1002": 2},
          "instances": [[[0, 0, 0], [1, 0, 0], [0, 1, 0], [0, 0, 1]], [[900, 0, 0], [1, 0, 0], [0, 1, 0], [0, 0, 1]]]})",
       false, 24, -100, 1000},
      {"many by way of another one", R"({"type": 5159, "id": "cube"},
         {"id": "many", "type": 5126, "params": {"1001": {"link": "cube"}, "1002": 2},
          "instances": [[[0, 0, 0], [1, 0, 0], [0, 1, 0], [0, 0, 1]], [[900, 0, 0], [1, 0, 0], [0, 1, 0], [0, 0, 1]]]},
         {"id": "a", "type": 5126, "pos": [300, 0, 0], "params": {"1001": {"link": "many"}, "1002": 1}})",
       false, 24, 200, 1300},
      {"instances of each other", R"({"id": "a", "type": 5126, "params": {"1001": {"link": "b"}, "1002": 1}},
         {"id": "b", "type": 5126, "params": {"1001": {"link": "a"}, "1002": 1}, "children": [{"type": 5159}]})",
       false, 12, -100, 100},
      {"a camera", R"({"id": "a", "type": 5103, "pos": [8, 0, 0]})", false, 1, 8, 8},
      {"a closed line", R"({"id": "a", "type": 5137, "params": {"1002": true}, )" + corners + "}", false, 4, 0, 10},
  };
  for (auto const& test : CASES) {
    SCOPED_TRACE(test.name);
    open(R"("type": 1055348, "params": {"26051": {"custom": 1009290, "data": [["a", 0]]}, "26052": )" +
             std::string(test.withChildren ? "true" : "false") + "}",
         test.objects);
    auto const map = build<DistanceMap>();
    // The edges start at the corner, so the three points of an item are corner, corner + edge1 and
    // corner + edge2. Lines and points are stored in the same type and need no case of their own
    // here.
    BoundingBox<Pos> box;
    for (TriangleGeometry const& item : map->data.geometry.get())
      for (Pos const& edge : {Pos(), item.edge1, item.edge2}) box.extend(item.corner + edge);
    EXPECT_EQ(map->data.geometry.get().size(), test.count);
    EXPECT_NEAR(box.min.x, test.from, 1e-3);
    EXPECT_NEAR(box.max.x, test.to, 1e-3);
  }
}

// A preview may come before the document was ever evaluated.
TEST_F(MeasuringShaders, DistanceToAnUnbuiltSphere) {
  open(R"("type": 1055348)", R"({"type": 5160, "pos": [50, 0, 0]})");
  ExcludedNodes sphere;
  sphere.insert(OpaqueHandle(document->GetFirstObject()));
  // Calls the collector directly, because build would run the passes first and so evaluate the
  // sphere. The collector has to get the surface by itself.
  auto const geometry = collectDistanceGeometry(*document, sphere);
  EXPECT_GT(geometry.size(), 100);
  // Each first corner must lie 100 from the centre at x = 50, which shows that the position of the
  // object is applied as well.
  for (TriangleGeometry const& item : geometry) EXPECT_NEAR(getLength(item.corner - Pos(50, 0, 0)), 100, 1e-2);
}

// Its segments claim more points than it has left.
TEST_F(MeasuringShaders, DistanceToADamagedLine) {
  open(R"("type": 1055348, "params": {"26051": {"custom": 1009290, "data": [["a", 0]]}})",
       R"({"id": "a", "type": 5137, "points": [[0, 0, 0], [1, 0, 0], [2, 0, 0], [3, 0, 0]]})");
  auto* const line = static_cast<SplineObject*>(document->GetFirstObject());
  // The segments are set while there are still four points, and the line is shortened afterwards.
  // The closed first one uses points 0 and 1 and gives two lines; the second would need points 2
  // and 3, but 3 is gone, so it must add nothing.
  SplineSegment const segments[] = {{2, true}, {2, false}};
  ASSERT_TRUE(line->SetSegments(segments, 2));
  ASSERT_TRUE(line->Resize(3));
  EXPECT_EQ(build<DistanceMap>()->data.geometry.get().size(), 2);  // there and back
}

// An object without a surface is far away; without any object the distances stay as they are.
TEST_F(MeasuringShaders, DistanceToNothing) {
  open(R"("type": 1055348, "params": {"26051": {"custom": 1009290, "data": [["a", 0]]}})",
       R"({"id": "a", "type": 5140})");
  auto map = build<DistanceMap>();
  EXPECT_EQ(map->data.geometry.get().size(), 1);
  // A far distance of 0 puts every point of the scene at the far end, while the single item keeps
  // the list from being empty.
  EXPECT_EQ(map->data.farDistance.get(), 0);
  BaseObject* gone = document->GetFirstObject();
  // The object leaves the document before it is freed, and the shader's list keeps an entry that
  // leads nowhere. That has to count as no object, with the far distance of 100 left alone.
  gone->Remove();
  BaseList2D::Free(gone);
  map = build<DistanceMap>();
  EXPECT_EQ(map->data.geometry.get().size(), 0);
  EXPECT_EQ(map->data.farDistance.get(), 100);
}

// The list refers to its object by a link, which must lead to the new object after a copy and
// after loading. A position other than the origin makes a lost transform visible.
TEST_F(MeasuringShaders, DistanceFindsItsObjectsInEveryCopy) {
  open(R"("type": 1055348, "params": {"26012": 70.0, "26051": {"custom": 1009290, "data": [["a", 0]]}})",
       R"({"id": "a", "type": 5159, "pos": [1, 2, 3]})");
  // The first map is built here, once, when the lambda is made, and serves as the reference for
  // both calls below. It has to come from the original document, which is freed before the first
  // comparison.
  auto const expectSame = [&, made = build<DistanceMap>()](char const* what) {
    auto const again = build<DistanceMap>();
    EXPECT_TRUE(std::ranges::equal(again->data.geometry.get(), made->data.geometry.get())) << what;
    EXPECT_EQ(again->data.farDistance.get(), 70) << what;
  };
  BaseDocument* const copy = document->GetClone(COPYFLAGS::Document);
  BaseDocument::Free(document);
  document = copy;
  expectSame("copied");
  saveAndOpen();
  expectSame("saved");
}

// The two switches exclude each other, and turning one off must turn the other on: pixels set to
// false leaves world at true. The core has one value for both, so it has to agree with the pixel
// switch after each step.
TEST_F(MeasuringShaders, WireHasOneUnit) {
  constexpr Int32 IN_PIXELS = 11106, IN_WORLD = 11109;
  open(R"("type": 1035273)");
  // The reference is to the shader's live container, so it shows what SetParameter changed without
  // being fetched again.
  BaseContainer const& c = *getShader()->GetDataInstance();
  for (Int32 const id : {IN_PIXELS, IN_WORLD})
    for (bool const isOn : {false, true}) {
      getShader()->SetParameter(id, isOn);
      EXPECT_EQ(c.GetBool(id), isOn);
      EXPECT_NE(c.GetBool(IN_PIXELS), c.GetBool(IN_WORLD));
      bool const isInPixels = build<WireframeMap>()->data.widthSpace.get() == WireframeMap::WidthSpace::Pixels;
      EXPECT_EQ(isInPixels, c.GetBool(IN_PIXELS));
    }
}

// The first version meant light by its numbers, not what the screen shows.
TEST_F(MeasuringShaders, WireOfOldDocumentsKeepsItsLight) {
  constexpr Int32 PROFILE = 2101;
  enum { Srgb = 0, Linear = 1 };
  for (Int32 const profile : {Srgb, Linear}) {
    open(R"("type": 1035273, "params": {"11101": [0.5, 0.5, 0.5]})");
    // The profile is set before saving, so that it is stored in the file and known while the old
    // shader is read.
    document->SetParameter(PROFILE, profile);
    // The level belongs to the registered type, not to one node, and so is shared by all tests of
    // the process. It goes back to 1 right after loading, before the check.
    Int32& level = const_cast<NodeTypeInfo*>(FindNodeType(ShaderType::Wire))->diskLevel;
    for (Int32 const savedAs : {0, 1}) {
      level = savedAs;
      saveAndOpen();
      level = 1;
      // A colour of 0.5 has to reach the core as 0.5 in all four combinations of profile and saved
      // level.
      EXPECT_NEAR(build<WireframeMap>()->data.wireColor.get().color.g, 0.5f, 1e-4) << profile << savedAs;
    }
  }
}
