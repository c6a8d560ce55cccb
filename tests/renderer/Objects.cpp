// What the core's scene gets for objects and lights.
#include "RenderTest.h"
#include "cinema/Console.h"
#include "exchange/ExchangeRegister.h"
#include "lights/LightObjectGeometry.h"
#include "renderer/MaterialPool.h"
#include "renderer/ObjectPool.h"

using namespace Kestal::Nubrix;

namespace {

class SceneObjects : public RenderTest {
 protected:
  void TearDown() override {
    // The map outlives a test, while the exchanges it points at are locals of the test bodies. It
    // is emptied here so that no later test finds such an address.
    ExchangeRegister::MAP.clear();
    RenderTest::TearDown();
  }
};

// Gives every object of its type one rectangle with two materials.
struct RectangleExchange : ExchangeInterface {
  // Read from a field so that a case can change what the exchange claims to supply. With 2 in
  // place of SuppliesGeometry, parseObject must not be called.
  int getInfo() const override { return info; }
  void parseObject(VideoPostStruct const&, BaseObject const* object, int& materialCount,
                   IGeometryGroup& group) const override {
    // Keeps the type of the object that was handed over. For a cube inside an array this tells
    // which of the two came; 0 means there was no call.
    seen = object->GetType();
    materialCount = 2;
    LightObjectGeometry::fillRectangleGeometry(group, 1, 1);
  }
  void renderingStart(VideoPostStruct&) const override { ++rendering; }
  void renderingEnd(VideoPostStruct&) const override { --rendering; }
  int info = SuppliesGeometry;
  // Mutable because the interface's methods are const, and atomic so that a call from another
  // thread is recorded without a data race.
  mutable std::atomic<int> seen{0};
  mutable int rendering = 0;
};

}

TEST_F(SceneObjects, MayHandOverTheirOwnGeometry) {
  static constexpr char IN_ARRAY[] = R"({ "type": 5150, "children": [{ "type": 5159 }] })";
  // The two middle cases share one scene and differ in the registered type: the array itself is
  // handed over in one, the cube inside it in the other. In the last one the type fits but the
  // info does not, so nothing is seen.
  struct {
    char const* objects;
    int registered, info, seen;
  } constexpr CASES[] = {{R"({ "type": 5159 })", Ocube, 1, Ocube},
                         {IN_ARRAY, Oarray, 1, Oarray},
                         {IN_ARRAY, Ocube, 1, Ocube},
                         {R"({ "type": 5159 })", Ocube, 2, 0}};
  for (auto const& [objects, registered, info, seen] : CASES) {
    SCOPED_TRACE(std::to_string(registered) + " in " + objects);
    RectangleExchange exchange;
    exchange.info = info;
    ExchangeRegister::MAP = {{registered, &exchange}};
    prepare(objects, [&, seen = seen](RenderSession& session) {
      EXPECT_EQ(exchange.seen, seen);
      // Ends the callback on failure, because getRayObject({0}) below needs a first object.
      ASSERT_GT(session.frameData.getObjects().size(), 0);
      IGeometryGroup* const group = session.core->getScene().createGeometryGroup();
      ObjectPool::Assignments assignments;
      ObjectPool::buildObjectGeometry(*session.frameData.videoPostStruct, session.materialPool, *group, assignments,
                                      session.frameData.getRayObject({0}), nullptr);
      EXPECT_EQ(group->getObjectCount(), 1);
      EXPECT_EQ(assignments.distinctAssignments.size(), seen ? 3 : 1) << "none and the two materials";
    });
  }
}

TEST_F(SceneObjects, ThatHandOverTheirGeometryHearOfTheRender) {
  RectangleExchange exchange;
  ExchangeRegister::MAP = {{Ocube, &exchange}};
  // The callback runs between the two notices, so the counter is 1 inside it and back at 0 once
  // prepare has returned.
  prepare(R"({ "type": 5159 })", [&](RenderSession&) { EXPECT_EQ(exchange.rendering, 1); });
  EXPECT_EQ(exchange.rendering, 0);
}

TEST_F(SceneObjects, LightsCanBeBuiltAgain) {
  constexpr std::pair<char const*, bool> LIGHTS[] = {{R"({ "type": 1032104 })", true},
                                                     {R"({ "type": 5102, "params": { "90002": 8 } })", true},
                                                     {R"({ "type": 5102 })", false}};
  for (auto const& [object, hasMesh] : LIGHTS) {
    SCOPED_TRACE(object);
    prepare(object, [&, hasMesh = hasMesh](RenderSession& session) {
      ManualRayLight const& light = session.frameData.getRayLight({0});
      IGeometryGroup* group = nullptr;
      // The second call gets the group that the first one left in the variable. A mesh that was
      // added instead of replaced would make the object count 2. For a light without a mesh the
      // variable stays null both times.
      for (int i = 0; i < 2; ++i) session.objectPool->buildLight(group, session.frameData, light);
      ASSERT_EQ(group != nullptr, hasMesh);
      if (group) {
        EXPECT_EQ(group->getObjectCount(), 1) << "the former mesh is replaced";
        EXPECT_EQ(light.getNubrixInstance()->getMaterialCount(), 1);
      } else {
        EXPECT_TRUE(light.getNubrixShader());
      }
    });
  }
}

TEST_F(SceneObjects, FlatOnesAreNamed) {
  // Lines left by earlier tests in the same process could satisfy the search below.
  ClearConsole();
  prepare(R"({ "type": 5160 }, { "type": 5159, "name": "squashed", "scale": [1, 0, 1] })", [](RenderSession&) {});
  std::string all;
  for (::String const& line : GetConsole()) all += line.ToUtf8() + "\n";
  EXPECT_NE(all.find("flat"), std::string::npos) << all;
  EXPECT_NE(all.find("squashed"), std::string::npos) << all;
}
