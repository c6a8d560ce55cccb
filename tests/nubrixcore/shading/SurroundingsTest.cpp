/*
 * Renders tiny scenes and checks, from inside the shading of a floor, what a map can ask of its
 * context. A probe map in the diffuse slot hands the context to a lambda of the test, which
 * queries it or feeds it to an occlusion or round-edges map. For chosen points, a test adds one
 * material from makeVisited and calls visit per point, which replaces the lambda, aims the camera
 * and renders. Answers leave through captured locals that no lock guards, hence the single thread.
 */
#include <atomic>

#include "../CoreFixture.h"
#include "tintora/AoMap.h"
#include "tintora/MapMath.h"
#include "tintora/RoundEdgesMap.h"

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
  // Renders one point of the floor, given by its x, and hands its context over.
  void visit(float x, std::function<void(IShadeContext const&)> ask, float cameraBeyond = 0.5f) {
    // The opening of 1e-4 lets all 64 pixels see nearly one spot; visit(1) looks from (1.5, 1, 0)
    // at (1, 0, 0).
    core->getScene().getCameraData().createPerspective(Pos(x + cameraBeyond, 1, 0), Pos(x, 0, 0), Dir(0, 1, 0), 1e-4f,
                                                       Handedness::Left);
    bool isAnswered = false;
    // Refers to locals of this call, so it is good only until visit returns.
    mAsk = [&](IShadeContext const& context) {
      // Bounced rays reach the floor at other places, so only a hit straight from the camera
      // counts.
      if (isAnswered || context.getRayDepth() > 0) return;
      isAnswered = true;
      ask(context);
    };
    core->render();
    // Without this, checks inside the lambda would pass by never having run.
    EXPECT_TRUE(isAnswered);
  }
  std::function<void(IShadeContext const&)> mAsk;
  // Reads mAsk at each call, so one material in the scene serves all later visits.
  EntityHolder<IMaterialHandle> makeVisited() {
    return makeAsking([this](IShadeContext const& context) { mAsk(context); });
  }

  // The two vectors run from the centre to the sides: the floor spans -5 to 5 in x and z.
  EntityHolder<IGeometryObject> makeFloor() { return makeQuad({}, {0, 0, 5}, {5, 0, 0}); }
};

// The maps of a material may follow different sets; what the first one asked for is kept at the point.
TEST_F(SurroundingsTest, EverySetOfTextureCoordinatesAnswersForItself) {
  auto const floor = dynamicPointerCast<TriangleObject>(makeFloor());
  TriangleObject::MappingChannel tripled;
  tripled.vertices.setItems({{0, 0, 0}, {3, 0, 0}, {3, 3, 0}, {0, 3, 0}});
  tripled.indices.setItems({{{0, 1, 2}}, {{0, 2, 3}}});
  floor->data.mappingChannels.appendItem(tripled);
  add(*core, floor, makeVisited());
  visit(1, [](IShadeContext const& context) {
    // Asks for channel 0 again after channel 1, which reveals a kept value handed out for the
    // wrong set.
    for (int time = 0; time < 2; ++time) {
      Pos const place = context.getUvw(0), width = context.getDUvw(0);
      // x = 1 lies at (1 + 5) / 10 = 0.6 of the way across, hence 1.8 in the tripled set.
      EXPECT_NEAR(place.y, 0.6f, 0.01f);
      EXPECT_NEAR(context.getUvw(1).y, 3 * place.y, 1e-5f);
      EXPECT_GT(width.x, 0);
      EXPECT_NEAR(context.getDUvw(1).x, 3 * width.x, 1e-4f * width.x);
    }
  });
}

// Three surfaces hang above the floor at heights 1, 2 and 3. The height is also the material id,
// the index of the node and the distance of the hit, so one digit records a hit.
TEST_F(SurroundingsTest, RaysMeetTheNearestSurfacesThatCount) {
  int nodes[4] = {};
  std::string answers;
  auto ask = [&](IShadeContext const& context) {
    if (!answers.empty()) return;
    ExcludedNodes butSecond, onlyThird;
    butSecond.insert(OpaqueHandle(&nodes[2]));
    onlyThird.insert(OpaqueHandle(&nodes[3]));
    // Turns the set from nodes to skip into the only nodes to accept.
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
  // Out of order, so that the order of insertion cannot pass for that of distance.
  for (int height : {3, 1, 2}) {
    auto material = makeEntity<NativeMtlHandle>();
    material->data.common.edit()->id = uint32_t(height);
    add(*core, makeQuad({0, float(height), 0}, {0, 0, 5}, {5, 0, 0}), material, {}, OpaqueHandle(&nodes[height]));
  }
  core->render();
  // In turn: all three, the nearest, those within 2.5, two without the second, one from the third
  // alone. A rejected surface must not use up the allowed number: 1 and 2 lie before 3, yet 3 is
  // found with a limit of one.
  EXPECT_EQ(answers, "123 1 12 13 3 ");
}

// The floor is a quadrangle of two triangles: its diagonal is no edge, neither are those that displacement adds.
TEST_F(SurroundingsTest, OnlyEdgesOfPolygonsAreVisible) {
  auto floor = makeQuad({}, {0, 0, 0.2f}, {0.2f, 0, 0});
  // 5 is binary 101 and 3 is 011, so each triangle hides one edge, the diagonal they share.
  static_cast<TriangleObject&>(*floor).data.edgeVisibility.setItems({{5}, {3}});
  std::map<std::pair<int, int>, float> lengths;  // of the visible edges, by part of the surface
  auto material = makeAsking([&](IShadeContext const& context) {
    auto const* visible = static_cast<uint8_t const*>(context.getUserPropertyImpl(1, VISIBLE_EDGES));
    auto const corners = context.getTriangleVertices();
    if (!visible || !corners) return;
    float& length = lengths[{context.getPrimitiveIndex(), context.getSubPrimitiveIndex()}];
    // Set anew at each sample, so a part hit many times counts once, and a part without visible
    // edges still gets its entry.
    length = 0;
    // Bit i stands for the edge opposite corner i.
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
    // Level 2 cuts each triangle into 16, which makes 32 parts; the outline stays 4 * 0.4 = 1.6.
    EXPECT_EQ(lengths.size(), level ? 32u : 2u);
    EXPECT_NEAR(sum, 1.6f, 1e-3) << "the outline of the floor";
  }
}

// At the foot of a wall that is much higher than the rays are long, half of them meet it.
TEST_F(SurroundingsTest, WallsCoverHalfOfTheirFoot) {
  int floor = 0, wall = 0;
  add(*core, makeFloor(), makeVisited(), {}, OpaqueHandle(&floor));
  add(*core, makeQuad({0, 5, 0}, {0, 5, 0}, {0, 0, 5}), makeDiffuse({1, 1, 1}), {}, OpaqueHandle(&wall));
  using Mode = AoMap::ExcludeMode;
  // The faded 0.206 follows for cosine-weighted rays whose hit at distance d counts 1 - d;
  // unfaded, the share at 0.2 from the wall would be 0.37.
  struct Case {
    char const* name;
    float x, falloff, occlusion;
    Mode mode;
    void* excluded;
  } const cases[] = {{"at the foot", 0.001f, 0, 0.5f, Mode::List, nullptr},
                     {"out of reach", 1.001f, 0, 0, Mode::List, nullptr},
                     {"a little away, fading", 0.2f, 1, 0.206f, Mode::List, nullptr},
                     {"wall left out", 0.001f, 0, 0, Mode::List, &wall},
                     {"only other objects", 0.001f, 0, 0.5f, Mode::OtherObjects, nullptr},
                     {"only the own object", 0.001f, 0, 0, Mode::SameObject, nullptr}};
  for (Case const& c : cases) {
    auto map = makeEntity<AoMap>();
    map->data.spread = 1;
    map->data.falloff = c.falloff;
    map->data.maxDistance = 1;
    map->data.excludeMode = c.mode;
    if (c.excluded) map->data.excluded.edit()->insert(OpaqueHandle(c.excluded));
    map->ensurePrepared();
    visit(c.x, [&](IShadeContext const& context) {
      // Even if each answer were just 0 or 1, the mean of 50000 would stray by about sqrt(0.25 /
      // 50000) = 0.002, well inside the tolerance of 0.01.
      constexpr int COUNT = 50000;
      double light = 0;
      for (int i = 0; i < COUNT; ++i) light += map->evalMonoImpl(context, nullptr).value;
      EXPECT_NEAR(1 - light / COUNT, c.occlusion, 0.01) << c.name;
    });
  }
}

// The floor ends at x = 0, where a side goes down.
TEST_F(SurroundingsTest, EdgesAreRoundUpToTheirRadius) {
  EntityHolder<IMaterialHandle> const material = makeVisited();
  add(*core, makeQuad({-5, 0, 0}, {0, 0, 5}, {5, 0, 0}), material);
  IInstance* const side = add(*core, makeQuad({0, -5, 0}, {0, 5, 0}, {0, 0, 5}), makeDiffuse({1, 1, 1}));
  // Returns how many degrees the mean normal leans from straight up towards +x, where the side
  // faces; 0 means no rounding.
  auto getLean = [&](float distance, bool sameMaterialOnly) {
    auto map = makeEntity<RoundEdgesMap>();
    map->data.radius = ColorOrMap(Rgb(1, 1, 1));
    map->data.sameMaterialOnly = sameMaterialOnly;
    map->ensurePrepared();
    Dir sum;
    visit(-distance, [&](IShadeContext const& context) {
      for (int i = 0; i < 2000; ++i)
        sum = sum + context.getNormal(NormalType::Shading) + map->evalBumpImpl(context, nullptr);
    });
    return std::atan2(sum.x, sum.y) * 180 / float(M_PI);
  };
  // On the edge itself both surfaces weigh alike, which gives 45 degrees.
  EXPECT_NEAR(getLean(0.001f, false), 45, 2);
  // Single normals hardly differ, so that few samples show the highlight of many.
  auto getHighlight = [&](int samples) {
    auto map = makeEntity<RoundEdgesMap>();
    map->data.radius = ColorOrMap(Rgb(1, 1, 1));
    map->data.samples = samples;
    map->ensurePrepared();
    constexpr int COUNT = 500;
    constexpr float SHARPNESS = 300;
    Dir normals[COUNT], sum;
    visit(-0.3f, [&](IShadeContext const& context) {
      for (Dir& normal : normals) {
        normal = MapMath::normalized(context.getNormal(NormalType::Shading) + map->evalBumpImpl(context, nullptr));
        sum = sum + normal;
      }
    });
    float light = 0;
    // The high power punishes spread: a normal 5 degrees off the mean adds only cos(5°)^300 = 0.32
    // of its full share.
    for (Dir const& normal : normals) light += std::pow(dot(normal, MapMath::normalized(sum)), SHARPNESS) / COUNT;
    return light;
  };
  EXPECT_GT(getHighlight(10) / getHighlight(100), 0.85f);
  float const halfway = getLean(0.5f, false);
  EXPECT_GT(halfway, 5);
  EXPECT_LT(halfway, 25);
  EXPECT_NEAR(getLean(1.001f, false), 0, 1e-4);

  // Seen across the floor, the edge lies at the outline, which shows nothing that turns away.
  visit(
      -0.001f,
      [](IShadeContext const& context) {
        auto map = makeEntity<RoundEdgesMap>();
        map->data.radius = ColorOrMap(Rgb(1, 1, 1));
        map->ensurePrepared();
        Dir const normal = context.getNormal(NormalType::Shading),
                  rounded = normal + map->evalBumpImpl(context, nullptr);
        // The view direction is (2, -1, 0) normalized, so a normal leaning the full 45 degrees
        // would give -0.32 and face away from the camera, while the plain floor gives 0.45. The
        // rounding has to stop in between but still lean.
        EXPECT_GT(-dot(MapMath::normalized(rounded), context.getRay().direction), 0.25f);
        EXPECT_GT(rounded.x, 0.05f);
      },
      -2);

  EXPECT_NEAR(getLean(0.001f, true), 0, 1e-4) << "beside another material";
  side->dropMaterials();
  side->addMaterial(material);
  EXPECT_NEAR(getLean(0.001f, true), 45, 2);
}

}
}
