// The host's hair on its way to the core.
#include "renderer/Hair.h"

#include <functional>

#include "InteractiveTest.h"
#include "cinema/C4DThread.h"
#include "materials/maps/HairMaps.h"
#include "renderer/MaterialPool.h"

using namespace Kestal::Nubrix;

namespace {

// Takes hair objects from the host's generator to the core and checks what arrives there. `build`
// has Hair::parseGeometry fill a new geometry group from the ray object at an index and returns
// the group's object, or an empty holder if the hair was refused. Tests on a prepared session look
// at vertices, refusals, breaks and shared strands, while others render to see how too many hairs
// are reported. The last test edits hair and skin in an interactive render and compares each
// result with a fresh one.
class HairTest : public RenderTest {
 protected:
  static ManualRayObject const& getObject(RenderSession& session, int index) {
    return session.frameData.getRayObject({index});
  }
  static Kestal::EntityHolder<IGeometryObject> build(RenderSession& session, int index) {
    IGeometryGroup* const group = session.core->getScene().createGeometryGroup();
    bool const isBuilt = Hair::parseGeometry(*session.frameData.videoPostStruct->vd, session.materialPool,
                                             getObject(session, index), *group, nullptr);
    EXPECT_EQ(group->getObjectCount(), isBuilt);
    return isBuilt ? group->getObject(0) : Kestal::EntityHolder<IGeometryObject>();
  }
};

}

// One strand of 40 units straight up, seen from a hair object of twice the size.
TEST_F(HairTest, StrandsLieInTheSpaceOfTheirObject) {
  // One hair with two segments, hence three vertices. The object's position must not show up in
  // them, because they are relative to the object.
  prepare(R"({ "type": 1017305, "pos": [5, 0, 0], "scale": [2, 2, 2], "params": { "990001": 1, "990002": 2 } })",
          [](RenderSession& session) {
            auto const object = build(session, 0);
            ASSERT_TRUE(object);
            auto const& data = static_cast<Kestal::Nubrix::HairObject const&>(*object).data;
            auto const snapshots = data.mbSnapshots.get();
            ASSERT_EQ(snapshots.size(), 1);
            auto const vertices = snapshots[0].vertices.get();
            ASSERT_EQ(vertices.size(), 3);
            // The thickness runs from 1 to 0.1 in the world, whatever the object's size.
            struct {
              // The object's scale of 2 halves the lengths: 40 units become 20. A thickness of 1
              // is a radius of 0.5 in the world and 0.25 here, the tip's 0.1 becomes 0.025, and
              // the middle has (1 + 0.1) / 2 / 2 / 2 = 0.1375.
              float height, radius, t;
            } constexpr EXPECTED[] = {{0, 0.25f, 0}, {10, 0.1375f, 0.5f}, {20, 0.025f, 1}};
            auto const mappings = data.mappingChannels.get();
            ASSERT_EQ(mappings.size(), 1);
            for (int i = 0; i < 3; ++i) {
              auto const& [height, radius, t] = EXPECTED[i];
              EXPECT_NEAR(vertices[i].x, 0, 1e-5);
              EXPECT_NEAR(vertices[i].y, height, 1e-5);
              EXPECT_NEAR(vertices[i].radius, radius, 1e-6);
              auto const uvw = mappings[0].vertices.get()[i];
              // The third coordinate runs along the strand from root to tip, while the first two
              // are the same for all its vertices.
              EXPECT_EQ(std::tuple(uvw.x, uvw.y, uvw.z), std::tuple(0.5f, 0.5f, t));
            }
          });
}

TEST_F(HairTest, OnlySomeWaysOfGeneratingAreRendered) {
  // Of the values tried for 1031, only 0, 6 and 7 are accepted. A count of 0 for hairs or segments
  // still gives an object, whereas two billion hairs give none.
  struct {
    char const* parameters;
    bool isRendered;
  } constexpr CASES[] = {{R"("1031": 0)", true},   {R"("1031": 6)", true},
                         {R"("1031": 7)", true},   {R"("1031": 1)", false},
                         {R"("1031": 8)", false},  {R"("1031": -1)", false},
                         {R"("1190": 0)", false},  {R"("990001": 0)", true},
                         {R"("990002": 0)", true}, {R"("990001": 2000000000)", false}};
  for (auto const& [parameters, isRendered] : CASES) {
    SCOPED_TRACE(parameters);
    prepare(std::string(R"({ "type": 1017305, "params": {)") + parameters + "} }",
            [&, expected = isRendered](RenderSession& session) { EXPECT_EQ(bool(build(session, 0)), expected); });
  }
}

TEST_F(HairTest, ABreakEndsTheGeneration) {
  prepare(R"({ "type": 1017305 })", [](RenderSession& session) {
    struct : C4DThread {
      void Main() override {}
    } thread;
    // Ending a thread that was not started leaves it in the state of a break, so the generation is
    // told to stop at its first question.
    thread.End(false);
    BaseThread*& asked = session.frameData.videoPostStruct->thread;
    // The session's own thread is put back at the end, since the replacement lives only as long as
    // this callback.
    BaseThread* const own = std::exchange(asked, &thread);
    Hair::generateGeometry(session.frameData);
    // A generation that was broken off leaves no hair on the object, not even a part of it.
    EXPECT_FALSE(Hair::get(getObject(session, 0)));
    asked = own;
  });
}

TEST_F(HairTest, WithoutMemoryForThemThereIsNoPicture) {
  // The count is the largest that an Int32 holds. A final render fails as a whole instead of
  // leaving the hair out, and the message names the object.
  open(R"({ "type": 5103, "id": "cam" }, { "type": 1017305, "name": "Fur", "params": { "990001": 2147483647 } })");
  AutoAlloc<MultipassBitmap> bitmap(8, 8, ColourMode::RgbaFloat);
  EXPECT_EQ(render(bitmap), RenderResult::Failed);
  EXPECT_TRUE(std::ranges::any_of(takeLines(), [](std::string const& line) {
    return line.find("There is not enough memory for the hairs of \"Fur\"") != line.npos;
  }));
}

TEST_F(HairTest, InstancesShareTheStrands) {
  prepare(R"({ "type": 1017305, "id": "hair" },
             { "type": 5126, "pos": [100, 0, 0], "params": { "1001": { "link": "hair" }, "1002": 1 } })",
          [](RenderSession& session) {
            ASSERT_EQ(session.frameData.getObjects().size(), 2);
            Hair const *hair = Hair::get(getObject(session, 0)), *instance = Hair::get(getObject(session, 1));
            ASSERT_TRUE(hair && instance);
            // Compares addresses, not contents: equal strands generated twice would need the
            // memory twice.
            EXPECT_EQ(&hair->getStrands(), &instance->getStrands());
          });
}

TEST_F(HairTest, TheHostsOwnHairRendererIsSwitchedOff) {
  open(R"({ "type": 5103, "id": "cam" })");
  RenderData& settings = *document->GetActiveRenderData();
  // Two posts, one of them disabled from the start, so switching off has to reach the one that is
  // still on.
  BaseVideoPost *first = BaseVideoPost::Alloc(NodeType::HairVideoPost),
                *second = BaseVideoPost::Alloc(NodeType::HairVideoPost);
  settings.InsertVideoPost(second);
  settings.InsertVideoPost(first);
  first->SetBits(NodeBit::Disabled);
  settings.GetDataInstance()->SetInt32(RDATA_RENDERENGINE, 0);
  document->ExecutePasses(nullptr, true, true, true, BUILDFLAGS(0));
  EXPECT_FALSE(second->HasBits(NodeBit::Disabled)) << "another renderer may need it";
  // Only the engine changes between the two calls, so it alone decides whether the host's post is
  // disabled.
  settings.GetDataInstance()->SetInt32(RDATA_RENDERENGINE, 1030480);
  document->ExecutePasses(nullptr, true, true, true, BUILDFLAGS(0));
  EXPECT_TRUE(second->HasBits(NodeBit::Disabled));
}

TEST(HairReflection, GivesTheRefractionIndex) {
  EXPECT_EQ(C4DHairEvaluationMap::calculateIor(0, 1), 1);
  // This is the index that reflects half the light straight on: with s = sqrt(0.5), (1 + s) / (1 -
  // s) equals 2 * s / 0.5 + 3, about 5.83. Without reflection the index is 1.
  EXPECT_NEAR(C4DHairEvaluationMap::calculateIor(1, 1), 2 * std::sqrt(0.5f) / 0.5f + 3, 1e-5);
}

TEST_F(InteractiveTest, HairFollowsEveryEdit) {
  start(R"({ "type": 5103, "id": "cam", "pos": [0, 0, -600] },
      { "type": 1032104, "pos": [0, 0, -1000], "params": { "6125": 100 } },
      { "type": 5159, "id": "skin", "params": { "1100": [150, 150, 150] }, "rot": [0.4, 0.3, 0] },
      { "type": 1017305, "id": "hair", "params": { "990001": 6, "990003": 80.0, "990004": { "link": "skin" } },
        "tags": [ { "type": 1017729, "params": { "1000": { "link": "fur" } } } ] })",
        R"({ "id": "fur", "type": 1017730, "params": { "3009": 20.0, "3010": 20.0 } })");
  BaseObject &skin = *document->FindObject("skin"), &hair = *document->FindObject("hair");
  // Returns the edit without making it. The node is held by reference and the value by copy, so
  // the value outlives the call that passed it.
  auto const set = [](BaseList2D& node, Int32 id, GeData const& value) {
    return [&node, id, value] { node.SetParameter(id, value); };
  };
  // The edits add up, as none is taken back. Leaving the skin comes last, because afterwards the
  // hair no longer depends on it.
  struct {
    char const* name;
    std::function<void()> make;
  } const edits[] = {{"skin moves",
                      [&] {
                        skin.SetRelPos({60, 20, 0});
                      }},
                     {"skin grows", set(skin, 1100, ::Vector(250, 150, 100))},
                     {"hair moves",
                      [&] {
                        hair.SetRelPos({0, 50, 0});
                      }},
                     {"hair is longer", set(hair, 990003, 120.0)},
                     {"hair is thicker", set(*document->GetFirstMaterial(), 3009, 40.0)},
                     {"hair is dark", set(*document->GetFirstMaterial(), 3141, 0.1)},
                     {"hair leaves the skin", set(hair, 990004, GeData())}};
  for (auto const& [name, make] : edits) {
    SCOPED_TRACE(name);
    make();
    finishEdit();
    // After each edit the updated picture must match one rendered from scratch, so a change that
    // did not reach the hair shows at once.
    expectLikeFreshRender();
  }

  // More than memory holds: the render goes on without them, until there are fewer.
  for (Int32 const count : {2147483647, 6}) {
    hair.SetParameter(990001, count);
    finishEdit();
    ASSERT_TRUE(waitForPicture());
  }
  expectLikeFreshRender();
}
