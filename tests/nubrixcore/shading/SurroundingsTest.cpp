#include <atomic>

#include "../CoreFixture.h"

namespace Kestal::Nubrix {
namespace {

// A map that asks its shading points something.
class ProbeMap : public EntityClass<ProbeMap, IMap> {
 public:
  RgbAlpha evalColorImpl(IShadeContext const& context, MapCache*) const override {
    ask(context);
    return {};
  }
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override { return {}; }
  Dir evalBumpImpl(IShadeContext const&, MapCache*) const override { return {}; }
  void prepareForRendering() const override {}
  std::function<void(IShadeContext const&)> ask;
};

// What a map on the floor learns about the world around it.
class SurroundingsTest : public CoreTest {
 protected:
  SurroundingsTest() {
    core = createCore(8, 8);
    core->getScene().getCameraData().createPerspective(Pos(0, 0.5f, 0), Pos(0, 0, 0), Dir(0, 0, 1), 1.f,
                                                       Handedness::Left);
    core->getSettings().set(Setting::ThreadCount, 1);
  }
  static EntityHolder<NativeMtlHandle> makeAsking(std::function<void(IShadeContext const&)> ask) {
    auto map = makeEntity<ProbeMap>();
    map->ask = std::move(ask);
    auto material = makeEntity<NativeMtlHandle>();
    material->data.diffuse = MaterialMapSlot(Rgb(), map);
    return material;
  }
  EntityHolder<IGeometryObject> makeFloor() { return makeQuad({}, {0, 0, 5}, {5, 0, 0}); }
};

TEST_F(SurroundingsTest, RaysMeetTheNearestSurfacesThatCount) {
  int nodes[4] = {};
  std::string answers;
  auto ask = [&](IShadeContext const& context) {
    if (!answers.empty()) return;
    ExcludedNodes butSecond, onlyThird;
    butSecond.insert(OpaqueHandle(&nodes[2]));
    onlyThird.insert(OpaqueHandle(&nodes[3]));
    onlyThird.inclusive = true;
    struct Case {
      float reach;
      int most;
      ExcludedNodes const* accepted;
    } const cases[] = {
        {100, 10, nullptr}, {100, 1, nullptr}, {2.5f, 10, nullptr}, {100, 2, &butSecond}, {100, 1, &onlyThird}};
    Stack<RayIntersection> met;
    for (Case const& c : cases) {
      met.clear();
      WorldRay const up{context.getWorldPosition(), {0, 1, 0}};
      int const count = context.getRayIntersections(up, c.reach, c.most, c.accepted, met);
      EXPECT_EQ(count, int(met.size()));
      for (RayIntersection const& surface : met) {
        EXPECT_EQ(surface.source.pointer, &nodes[surface.materialGBufferId]);
        EXPECT_NEAR(surface.distance, surface.materialGBufferId, 1e-3);
        answers += std::to_string(surface.materialGBufferId);
      }
      answers += ' ';
    }
  };
  add(*core, makeFloor(), makeAsking(ask), {}, OpaqueHandle(&nodes[0]));
  for (int height : {3, 1, 2}) {
    auto material = makeEntity<NativeMtlHandle>();
    material->data.common.edit()->id = uint32_t(height);
    add(*core, makeQuad({0, float(height), 0}, {0, 0, 5}, {5, 0, 0}), material, {}, OpaqueHandle(&nodes[height]));
  }
  core->render();
  EXPECT_EQ(answers, "123 1 12 13 3 ");
}

// The floor is a quadrangle of two triangles: its diagonal is no edge, neither are those that displacement adds.
TEST_F(SurroundingsTest, OnlyEdgesOfPolygonsAreVisible) {
  auto floor = makeQuad({}, {0, 0, 0.2f}, {0.2f, 0, 0});
  static_cast<TriangleObject&>(*floor).data.edgeVisibility.setItems({{5}, {3}});
  std::map<std::pair<int, int>, float> lengths;  // of the visible edges, by part of the surface
  auto material = makeAsking([&](IShadeContext const& context) {
    auto const* visible = static_cast<uint8_t const*>(context.getUserPropertyImpl(1, VISIBLE_EDGES));
    auto const corners = context.getTriangleVertices();
    if (!visible || !corners) return;
    float& length = lengths[{context.getPrimitiveIndex(), context.getSubPrimitiveIndex()}];
    length = 0;
    for (int i = 0; i < 3; ++i)
      if (*visible >> i & 1) length += getLength((*corners)[(i + 1) % 3] - (*corners)[(i + 2) % 3]);
  });
  add(*core, floor, material);
  for (int level : {0, 2}) {
    DisplacementMaterialData displacement;
    displacement.enabled = level > 0;
    displacement.maxLevel = level;
    material->data.common.edit()->displacement = displacement;
    core->getSettings().set(Setting::DisplacementInWorldSize, true);
    core->getSettings().set(Setting::DisplacementWorldSize, 0.15f);
    core->getSettings().set(Setting::PassLimit, 64);
    lengths.clear();
    core->render();
    float sum = 0;
    for (auto const& [part, length] : lengths) sum += length;
    EXPECT_EQ(lengths.size(), level ? 32u : 2u);
    EXPECT_NEAR(sum, 1.6f, 1e-3) << "the outline of the floor";
  }
}

}
}
