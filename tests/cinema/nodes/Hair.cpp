// What the hair object grows, and what its material says along a strand.
#include <gtest/gtest.h>

#include <set>

#include "cinema/BaseDocument.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseShader.h"
#include "cinema/BaseTag.h"
#include "cinema/DocumentFile.h"
#include "cinema/HairLibrary.h"
#include "cinema/NodeTypes.h"

namespace {
// A test calls Load once, then Generate as often as it likes. Generate fills `material` with the
// answering side of the hair, so that pointer is null until then and is written anew by a later
// call.
class HairTest : public testing::Test {
 protected:
  ~HairTest() override { BaseList2D::Free(document); }
  // `rest`: of a document that begins with a hair object
  void Load(std::string const& rest) {
    // `rest` starts inside the hair object and must close that object and the list of objects
    // itself; the brace added here closes the document. Whatever follows the hair object, such as
    // more objects or the materials, is part of `rest`.
    document = ParseDocument((R"({ "cinema": 1, "objects": [{ "type": 1017305, )" + rest + "}").c_str());
    // A failed assertion leaves Load only, not the test that called it.
    ASSERT_TRUE(document);
    // The passes let generators build their caches, so that hair linked to one finds polygons.
    ASSERT_TRUE(document->ExecutePasses(nullptr, true, true, true, {}));
  }
  // A negative number leaves the choice to the parameters 990001 (count) and 990002 (segments) of
  // the object. Zero is a real request: Generate(0) gives guides without a hair, not the default
  // count. The result is null when generation fails.
  HairGuides* Generate(Int32 count = -1, Int32 segments = -1) {
    // The cast is unchecked, so the hair object has to stay the first of the document, where Load
    // puts it.
    auto& hair = static_cast<HairObject&>(*document->GetFirstObject());
    // Generation happens between Lock and Unlock. The guides are read after Unlock, so they must
    // outlast it.
    EXPECT_TRUE(hair.Lock(document, nullptr, false, 0));
    HairGuides* const guides = hair.GenerateHair(0, count, segments, &material, nullptr);
    hair.Unlock();
    return guides;
  }
  BaseDocument* document = nullptr;
  HairMaterialData* material = nullptr;
};

// On failure it prints the first vector only, so the value under test belongs there and the
// expected one second.
void ExpectNear(Vector const& a, Vector const& b) {
  EXPECT_LT((a - b).GetLength(), 1e-9) << a.x << " " << a.y << " " << a.z;
}

struct RootData {
  Vector position, normal;
  // Starts at -2 because -1 is a valid answer, meaning a root on no polygon. A call that leaves
  // the number unwritten is thus told apart.
  Int32 polygon = -2;
};
RootData GetRoot(HairGuides const& guides, Int32 guide) {
  RootData root;
  EXPECT_TRUE(guides.GetRootData(guide, root.position, root.normal, root.polygon, false, true, false));
  return root;
}
}

// Without a link the hair stands on a flat square of its own, 100 wide around the origin, in rows
// of equally spaced roots.
TEST_F(HairTest, StandsOnASquareInWorldSpace) {
  // A quarter turn about z and twice the size: what was up points to -x.
  Load(R"("matrix": [[10,0,0],[0,2,0],[-2,0,0],[0,0,2]], "params": { "990001": 4, "990002": 2, "990003": 30 } } ])");
  HairGuides const* guides = Generate();
  ASSERT_TRUE(guides);
  ASSERT_EQ(guides->GetCount(), 4);
  ASSERT_EQ(guides->GetSegmentCount(), 2);
  // Four roots make two columns and two rows. Root 1 is the second of the first row, so it lies at
  // (1.5 / 2, 0.5 / 2).
  ExpectNear(guides->GetRootUV(1), {0.75, 0.25, 0});
  // Two segments need three points per hair, so the points of hair 1 begin at index 3.
  Vector const* second = guides->GetPoints() + 3;
  // The texture coordinate (0.75, 0.25) is x = 25, z = -25 on the square. Doubled and turned by
  // the matrix, x becomes 50 in y and z becomes -50; the offset adds 10 to x.
  ExpectNear(second[0], {10, 50, -50});
  // A length of 30 in two segments is 15 each, which the matrix doubles to 30 towards -x.
  ExpectNear(second[1], {-20, 50, -50});
  ExpectNear(second[2], {-50, 50, -50});
  RootData const root = GetRoot(*guides, 1);
  ExpectNear(root.position, second[0]);
  // The normal has length one although the matrix scales by two.
  ExpectNear(root.normal, {-1, 0, 0});
  EXPECT_EQ(root.polygon, -1);

  // The caller's numbers win; five roots leave the last row of three open.
  guides = Generate(5, 0);
  ASSERT_EQ(guides->GetCount(), 5);
  EXPECT_EQ(guides->GetSegmentCount(), 0);
  // Five roots need three columns and three rows. Root 4 is in the middle of both, at 1.5 / 3.
  ExpectNear(guides->GetRootUV(4), {0.5, 0.5, 0});
  // With no segments a hair is its root alone, so index 4 is hair 4. The middle of the square is
  // the offset of the matrix.
  ExpectNear(guides->GetPoints()[4], {10, 0, 0});
  EXPECT_EQ(Generate(0)->GetCount(), 0);
}

TEST_F(HairTest, GrowsFromThePolygonsOfAnObject) {
  // The skin is a square of 60 in the xz plane and a triangle upright on its edge, written as a
  // quadrangle that repeats its last point. The matrix moves both by 7 in z. The triangle's fourth
  // texture coordinate, 9, must not enter any result.
  Load(R"("params": { "990001": 3, "990002": 1, "990004": { "link": "skin" } } },
          { "type": 5100, "id": "skin", "matrix": [[0,0,7],[1,0,0],[0,1,0],[0,0,1]],
            "points": [[0,0,0],[0,0,60],[60,0,60],[60,0,0],[0,60,0]], "polygons": [[0,1,2,3],[0,3,4,4]],
            "tags": [{ "type": 5671, "uvw": [[[0,0,0],[0,1,0],[1,1,0],[1,0,0]], [[0,0,0],[0.3,0,0],[0,0.6,0],[9,9,9]]] }] } ])");
  HairGuides const* guides = Generate();
  ASSERT_TRUE(guides);
  ASSERT_EQ(guides->GetCount(), 3);
  // With three hairs, hair 0 stands in the middle of the square and hair 2 in the middle of the
  // triangle. The triangle's corners give (0 + 60 + 0) / 3 = 20 in x and y, and texture
  // coordinates (0.3 / 3, 0.6 / 3).
  struct {
    Int32 guide;
    Vector root, normal, uv;
    Int32 polygon;
  } const expected[] = {{0, {30, 0, 37}, {0, 1, 0}, {0.5, 0.5, 0}, 0}, {2, {20, 20, 7}, {0, 0, 1}, {0.1, 0.2, 0}, 1}};
  for (auto const& [guide, position, normal, uv, polygon] : expected) {
    RootData const root = GetRoot(*guides, guide);
    ExpectNear(root.position, position);
    ExpectNear(root.normal, normal);
    EXPECT_EQ(root.polygon, polygon);
    ExpectNear(guides->GetRootUV(guide), uv);
    // One segment makes two points per hair, so the tip of a hair is at 2 * guide + 1. The length
    // is not set in the document, and 20 is what the object then uses.
    ExpectNear(guides->GetPoints()[2 * guide + 1], position + normal * 20);
  }

  // More roots than polygons stand apart, all on the surface and where their texture coordinates say.
  guides = Generate(200);
  // A set drops duplicates, so its final size tells whether two roots share a place.
  std::set<std::pair<Float, Float>> places;
  for (Int32 i = 0; i < 200; ++i) {
    RootData const root = GetRoot(*guides, i);
    Vector const uv = guides->GetRootUV(i);
    // Undoes the texture mapping to get the place in the polygon as a fraction of its edges. On
    // the square u runs along x and v along z; on the triangle u reaches 0.3 at the end of x and v
    // reaches 0.6 at the end of y.
    Vector const inPolygon = i < 100 ? Vector(uv.x, 0, uv.y) : Vector(uv.x / 0.3, uv.y / 0.6, 0);
    // The 200 hairs are shared evenly: 0 to 99 stand on the square, 100 to 199 on the triangle.
    EXPECT_EQ(root.polygon, i / 100);
    ExpectNear(root.position, inPolygon * 60 + Vector(0, 0, 7));
    // One condition serves both shapes, since the unused coordinate is zero: for the square x + y
    // <= 1 limits x alone, for the triangle it is the slanted edge.
    EXPECT_TRUE(inPolygon.x >= 0 && inPolygon.x + inPolygon.y <= 1 && inPolygon.y >= 0 && inPolygon.z <= 1);
    places.emplace(uv.x, uv.y);
  }
  EXPECT_EQ(places.size(), 200);
}

TEST_F(HairTest, GrowsOnWhatAGeneratorMadeAndNotOnAnEmptyObject) {
  Load(R"("params": { "990001": 6, "990004": { "link": "cube" } } }, { "type": 5159, "id": "cube" } ])");
  HairGuides const* guides = Generate();
  ASSERT_TRUE(guides);
  ASSERT_EQ(guides->GetCount(), 6);
  // Six hairs on the six faces of a cube 200 wide stand in the middle of each, which is its normal
  // times 100.
  for (Int32 i = 0; i < 6; ++i) ExpectNear(GetRoot(*guides, i).position, GetRoot(*guides, i).normal * 100);
  guides = Generate(2);
  ExpectNear(GetRoot(*guides, 0).position, GetRoot(*guides, 0).normal * 100);
  // Hair 1 of 2 goes to polygon 1 * 6 / 2 = 3; taking polygons in turn would have given 1.
  EXPECT_EQ(GetRoot(*guides, 1).polygon, 3) << "few hairs do not crowd on the first polygons";

  document->GetFirstObject()->GetDataInstance()->SetLink(990004, nullptr);
  // Without a link the hair is back on its own square, where roots have no polygon. The change
  // takes effect without running the passes again.
  EXPECT_EQ(GetRoot(*Generate(), 0).polygon, -1);
  BaseObject* const empty = BaseObject::Alloc(Onull);
  // Inserted behind the hair object, which has to remain the first for Generate.
  document->InsertObject(empty, nullptr, document->GetFirstObject());
  document->GetFirstObject()->GetDataInstance()->SetLink(990004, empty);
  // A linked object without polygons yields no hair, and not the square that stands in for a
  // missing link.
  EXPECT_EQ(Generate()->GetCount(), 0);
}

TEST_F(HairTest, RefusesNumbersThatNoMemoryHolds) {
  // One more point than segments already exceeds 32 bits, and the bytes for all points exceed 64
  // bits. A size computed in either without a check would wrap around to something small enough to
  // allocate.
  Load(R"("params": { "990001": 2147483647, "990002": 2147483647 } } ])");
  EXPECT_FALSE(Generate());
  EXPECT_TRUE(Generate(1, 1)) << "and works again";
}

TEST_F(HairTest, AnswersWhatItsMaterialSays) {
  // Of the three tags the first has no material and the second links to one of another type. The
  // third alone counts, which the name "fur" proves below.
  Load(R"("tags": [{ "type": 1017729 }, { "type": 1017729, "params": { "1000": { "link": "plain" } } },
                   { "type": 1017729, "name": "fur", "params": { "1000": { "link": "fur" } } }] } ],
          "materials": [{ "type": 5703, "id": "plain" }, { "type": 1017730, "id": "fur", "params": {
            "3139": { "custom": 1000481, "data": [[0, [1,0,0]], [1, [0,0,1]]] }, "3141": 0.5,
            "1515": true, "3155": { "custom": 1000481, "data": [[0, [0,1,0]]] }, "3156": 0.25,
            "1516": true, "3140": { "custom": 1000481, "data": [[0, [0,0,0]], [1, [0.3,0.6,0.9]]] }, "3137": 0.7,
            "3186": [1, 0.5, 0], "3109": 0.4, "3113": 0.2, "3119": 0, "3120": 0.1, "3009": 3, "3010": 1 } }])");
  ASSERT_TRUE(Generate());
  ASSERT_TRUE(material->GetMaterialTag(0));
  EXPECT_EQ(material->GetMaterialTag(0)->GetName(), String("fur"));

  Vector const none;
  RayHitID const hit;
  // The thickness runs straight from 3 at the root to 1 at the tip: 3 - 2 * 0.25 = 2.5.
  EXPECT_DOUBLE_EQ(material->GetThickness(0, 0.25, -1), 2.5);
  // Halfway the gradient from red to blue is (0.5, 0, 0.5), and the brightness 0.5 halves that.
  ExpectNear(material->GetColor(0, 0.5, none, none, none, none, nullptr, hit, -1), {0.25, 0, 0.25});
  ExpectNear(material->GetBackColor(0, 0.5, none, none, none, none, none, nullptr, hit, -1), {0, 0.25, 0});
  EXPECT_NEAR(material->GetTransparency(0, 0.5, none, none, nullptr, -1), 0.3, 1e-9);
  Vector first, second;
  EXPECT_TRUE(material->GetSpecularColor(0, 0.5, none, none, none, nullptr, hit, first, second));
  ExpectNear(first, {1, 0.5, 0});
  ExpectNear(second, {1, 0.5, 0});

  // Indices are the positions of GetMaterialData's arguments after the first. Positions 8, 11, 15
  // and 16 are flags with variables of their own, so these elements stay unused, as does element
  // 0.
  Float v[21];
  Bool b8, b11, b15, b16;
  auto const read = [&] {
    // No expected value is -1, so a number the call leaves unwritten is noticed.
    std::fill(std::begin(v), std::end(v), -1);
    b8 = b11 = b15 = b16 = true;
    material->GetMaterialData(0, v[1], v[2], v[3], v[4], v[5], v[6], v[7], b8, v[9], v[10], b11, v[12], v[13], v[14],
                              b15, b16, v[17], v[18], v[19], v[20]);
    return std::vector<Float>{v[1],  v[2],  v[3],  v[4],  v[5],  v[6],  v[7],  v[9],
                              v[10], v[12], v[13], v[14], v[17], v[18], v[19], v[20]};
  };
  // The comparison is exact. The product 0.1 * 0.4 is spelled out because it rounds differently
  // from a literal 0.04.
  EXPECT_EQ(read(), (std::vector<Float>{0, 0, 0, 0.7, 0, 0.1 * 0.4, 0.25, 0, 0.5, 0.4, 20, 0, 0, 10, 0, 0}));
  EXPECT_TRUE(b8 && b11 && !b15 && !b16);

  // An edit shows from the next generation on; with both switches off neither back light nor transparency is left.
  BaseContainer& fur = *document->GetFirstMaterial()->GetNext()->GetDataInstance();
  fur.SetBool(1515, false);
  fur.SetBool(1516, false);
  // Still the old answer: the material was read when the hair was generated.
  EXPECT_GT(material->GetTransparency(0, 1, none, none, nullptr, -1), 0);
  ASSERT_TRUE(Generate());
  EXPECT_EQ(material->GetTransparency(0, 1, none, none, nullptr, -1), 0);
  ExpectNear(material->GetBackColor(0, 0.5, none, none, none, none, none, nullptr, hit, -1), {});
  read();
  // With the switches on these were 0.7, 0.25 and true.
  EXPECT_TRUE(v[4] == 0 && v[7] == 0 && !b8);
}

TEST_F(HairTest, WithoutAMaterialAnswersTheValuesOfANewOne) {
  Load(R"("name": "bare" } ])");
  ASSERT_TRUE(Generate());
  EXPECT_FALSE(material->GetMaterialTag(0));
  // The default thickness falls from 1 at the root to 0.1 at the tip.
  EXPECT_DOUBLE_EQ(material->GetThickness(0, 0, -1), 1);
  EXPECT_DOUBLE_EQ(material->GetThickness(0, 1, -1), 0.1);
  ExpectNear(material->GetColor(0, 1, {}, {}, {}, {}, nullptr, {}, -1), {1, 1, 1});
}

// The lower half of its colour texture is black. The tint lies over both halves, as its mode and strength say.
TEST_F(HairTest, ShowsTheTexturesOfItsColour) {
  // The checkerboard has a frequency of 0.001 along u and 1 along v, so over the texture only v
  // changes its colour. Shader 3001 is the texture; 3007, the tint, is linked later in the test.
  Load(R"("tags": [{ "type": 1017729, "params": { "1000": { "link": "fur" } } }] } ],
          "materials": [{ "type": 1017730, "id": "fur", "params": {
            "3139": { "custom": 1000481, "data": [[0, [1,1,1]]] }, "3141": 0.5,
            "3001": { "link": "halves" }, "3107": 0.5 }, "shaders": [
              { "type": 5800, "id": "halves", "params": { "1000": [0,0,0], "1001": [1,1,1], "1002": 0.001, "1003": 1.0 } },
              { "type": 5832, "id": "red", "params": { "1000": [1,0,0] } }] }])");
  auto const expectColours = [&](Vector const& below, Vector const& above) {
    // Edits of the material are seen by the next generation only, so each check generates first.
    ASSERT_TRUE(Generate());
    auto const ask = [&](Float v) {
      return material->GetColor(0, 0.5, {}, {}, {0.5, v, 0}, {}, nullptr, RayHitID(), -1);
    };
    ExpectNear(ask(0.25), below);
    ExpectNear(ask(0.75), above);
  };
  // White stays 1: where there is a texture, neither the gradient nor its brightness of 0.5 shows.
  expectColours({0, 0, 0}, {1, 1, 1});
  BaseMaterial& fur = *document->GetFirstMaterial();
  BaseContainer& parameters = *fur.GetDataInstance();
  parameters.SetLink(3007, fur.GetFirstShader()->GetNext());
  // The tint is red at a strength of 0.5, so black moves halfway to red and so does white.
  expectColours({0.5, 0, 0}, {1, 0.5, 0.5});
  // On white, mode 2 multiplies and gives half of red's way as before, 18 adds half the red and 19
  // takes it away. The sum of 1.5 is not cut off at 1.
  for (auto const& [mode, expected] : {std::pair(2, Vector(1, 0.5, 0.5)), {18, {1.5, 1, 1}}, {19, {0.5, 1, 1}}}) {
    parameters.SetInt32(3148, mode);
    ASSERT_TRUE(Generate());
    ExpectNear(material->GetColor(0, 0.5, {}, {}, {0.5, 0.75, 0}, {}, nullptr, RayHitID(), -1), expected);
  }
}
