/*
 * Renders suns, skies, lamps, light shaders and media, and compares the brightness with a formula
 * or the noise of two seeds with a limit. The fixture looks at a single point of a floor, so the
 * mean of the picture is the answer for that point. Tests add what they need to its core and call
 * render(); those about noise mostly create larger pictures in cores of their own. The tests of
 * light profiles at the end read their text from memory and need no core, except the one that
 * lights the floor with a profile.
 */
#include "../CoreFixture.h"
#include "tintora/RaySwitcherMap.h"
#include "tintora/SkyMap.h"

namespace Kestal::Nubrix {
namespace {

// Lights above a floor of albedo 0.5, looked at in one point; every answer follows from a formula.
class LightSourceTest : public CoreTest {
 protected:
  LightSourceTest() {
    core = createCore(4, 4);
    core->getSettings().set(Setting::PassLimit, 64);
    // The angle is so small that all 16 pixels see practically the same point, the origin.
    core->getScene().getCameraData().createPerspective(Pos(3, 3, 0), Pos(0, 0, 0), Dir(0, 1, 0), 0.01f,
                                                       Handedness::Left);
  }
  // The node lets tests exclude the floor from a light.
  IInstance* addFloor() {
    return add(*core, makeQuad({}, {0, 0, 5}, {5, 0, 0}), makeDiffuse({0.5f, 0.5f, 0.5f}), {}, OpaqueHandle(&mFloor));
  }
  Rgb render() {
    core->render();
    return getMean(read(*core));
  }
  // The sun stands straight overhead. Calling this again replaces the sun, as the node is the
  // same; a sun with another node shines beside it.
  void addSun(Rgb const& color = {1, 1, 1}, float size = 1) {
    Sun sun;
    sun.sizeMultiplier = size;
    sun.colorMode = Sun::ColorMode::constantWhite;
    sun.dirToSun = Dir(0, 1, 0);
    sun.colorMultiplier = color;
    core->getScene().setSun(sun, OpaqueHandle(&mSun));
  }
  template<class Fill> static EntityHolder<IMaterialHandle> makeNative(Fill const& fill) {
    auto material = makeEntity<NativeMtlHandle>();
    fill(material->data);
    return material;
  }
  // Radiance of the sunlit floor: albedo / pi times the sun's irradiance of 121, about 19.26.
  static constexpr float SUNLIT = 0.5f * 121 / float(M_PI);
  // Only the addresses matter. They serve as nodes that tell objects and lights apart.
  int mFloor = 0, mSun = 0;
};

TEST_F(LightSourceTest, SunHasItsIrradiance) {
  addFloor();
  // The size must change the disc and not its light: at 20 the disc covers 400 times the area and
  // has to be dimmer by as much.
  for (float const size : {1.f, 0.02f, 20.f}) {
    addSun({1, 1, 1}, size);
    EXPECT_NEAR(render().g, SUNLIT, SUNLIT * 0.01f) << size;
  }
}

TEST_F(LightSourceTest, LightThatIsNoNumberLeavesTheOthersAlone) {
  // One bad channel is enough. It is the green one, which the test reads at the end.
  Rgb const broken(1, NAN, 1);
  addFloor();
  addSun(broken);
  Sun sun;
  sun.colorMode = Sun::ColorMode::constantWhite;
  sun.dirToSun = Dir(0, 1, 0);
  // A different node, so this sun joins the broken one instead of replacing it.
  core->getScene().setSun(sun, OpaqueHandle(&mFloor));
  core->getScene().setEnvironment(ColorOrMap(broken), OpaqueHandle());
  add(*core, makeQuad({0, 2, 3}, {1, 0, 0}, {0, 1, 0}), makeLight(broken));
  EXPECT_NEAR(render().g, SUNLIT, SUNLIT * 0.01f);
}

TEST_F(LightSourceTest, ShadowsKnowOpacityAndGlass) {
  addFloor();
  addSun();
  // Shades the origin from above but doesn't hide it from the camera, whose view passes height 1
  // at x = 1, beyond the cover's edge at 0.5.
  IInstance* cover = add(*core, makeQuad({0, 1, 0}, {0, 0, 0.5f}, {0.5f, 0, 0}), makeDiffuse({1, 1, 1}));
  auto physical = makeEntity<PhysicalMtlHandle>();
  // With an index of 1 this glass neither bends light nor mirrors any, so all sunlight should
  // pass.
  physical->data.refractionAmount = physical->data.baseIor = MaterialMapSlot(1.f);
  physical->data.refractionFlag = true;
  struct Case {
    char const* name;
    EntityHolder<IMaterialHandle> material;
    float share;  // of the sunlight below
  } const cases[] = {
      {"solid", makeNative([](auto& m) {}), 0},
      {"half open", makeNative([](auto& m) { m.common.edit()->opacity = MaterialMapSlot(0.5f); }), 0.5f},
      {"straight glass", makeNative([](auto& m) { m.refract = MaterialMapSlot(0.25f); }), 0.25f},
      {"traced glass, without caustics",
       makeNative([](auto& m) { m.refract = MaterialMapSlot(1.f), m.glassMode = GlassMode::Traced; }), 1},
      {"traced physical glass, without caustics", physical, 1},
  };
  for (Case const& c : cases) {
    // The object stays and only its material changes, so a shadow that remembered the former
    // material would show.
    cover->dropMaterials();
    cover->addMaterial(c.material);
    EXPECT_NEAR(render().g, SUNLIT * c.share, SUNLIT * 0.02f) << c.name;
  }
  // From here on the core keeps its state between renders. The cover still has the last material
  // of the loop, the traced physical glass.
  core->prepareInteractive();
  // Switching on and off again shows that the setting takes effect in both directions.
  for (bool const hasCaustics : {false, true, false}) {
    // With caustics, shadow rays stop at traced glass and leave its light to paths, which hardly
    // ever hit so small a sun in 64 passes. The floor turns dark; without caustics it gets the
    // full light.
    core->getSettings().set(Setting::Caustics, hasCaustics);
    EXPECT_NEAR(render().g, hasCaustics ? 0 : SUNLIT, SUNLIT * 0.02f) << "only paths find light behind traced glass";
  }
}

// A leaf from x = 0 on; left of it there is nothing. Broken ones can't say where they are.
class HalfLeaf : public EntityClass<HalfLeaf, IMap> {
 public:
  bool isBroken = false;
  RgbAlpha evalColorImpl(IShadeContext const& context, MapCache*) const override {
    // Thrown in the midst of rendering. It has to come out of render() as an exception.
    if (isBroken) throw std::runtime_error("a torn leaf");
    float const there = context.getWorldPosition().x > 0 ? 1 : 0;
    return {Rgb(there, there, there), 1};
  }
  MonoAlpha evalMonoImpl(IShadeContext const& context, MapCache* cache) const override {
    // Goes through the colour, so a broken leaf fails here, too.
    return {evalColorImpl(context, cache).r, 1};
  }
  Dir evalBumpImpl(IShadeContext const&, MapCache*) const override { return {}; }
  void prepareForRendering() const override {}
};

TEST_F(LightSourceTest, LightAndEyePassTheHolesOfLeaves) {
  addFloor();
  addSun();
  auto const leaf = makeEntity<HalfLeaf>();
  auto const mask = makeNative([&](auto& m) { m.common.edit()->opacity = MaterialMapSlot(1.f, leaf); });
  // Leaves at heights 0.5, 1 and 1.5, so that rays have to get through three holes in a row.
  for (int i = 1; i <= 3; ++i) add(*core, makeQuad({0, float(i) / 2, 0}, {0, 0, 5}, {5, 0, 0}), mask);
  for (float const side : {-1.f, 1.f}) {
    Pos const target(side * 2, 0, 0);
    // Looks straight down. The direction up is z here, since y would be parallel to the view.
    core->getScene().getCameraData().createPerspective(target + Pos(0, 5, 0), target, Dir(0, 0, 1), 0.01f,
                                                       Handedness::Left);
    EXPECT_NEAR(render().g, side < 0 ? SUNLIT : 0, SUNLIT * 0.02f) << (side < 0 ? "through holes" : "on black leaves");
  }

  leaf->isBroken = true;
  EXPECT_THROW(render(), std::exception) << "and it ends neither the search nor the program in its middle";
  // The camera still looks at x = 2, under the leaves, so black is the right answer again. The
  // core must be usable after the exception.
  leaf->isBroken = false;
  EXPECT_NEAR(render().g, 0, SUNLIT * 0.02f);
}

// Only paths find the light behind bent glass.
TEST_F(LightSourceTest, SunsMakeCausticsWhenTheyMay) {
  addFloor();
  auto const glass = makeNative([](auto& m) { m.refract = MaterialMapSlot(1.f), m.glassMode = GlassMode::Traced; });
  add(*core, makeQuad({0, 1, 0}, {0, 0, 50}, {50, 0, 0}), glass);
  core->getSettings().set(Setting::Caustics, true);
  Sun sun;
  sun.dirToSun = sun.dirUp = Dir(0, 1, 0);
  // A sun behind traced glass is found only by paths that happen to hit its disc. Made 64 times as
  // wide, it covers about 4000 times the area, so 64 passes find it.
  sun.sizeMultiplier = 64.f;
  for (bool const makesCaustics : {true, false}) {
    sun.generatesCaustics = makesCaustics;
    core->getScene().setSun(sun, OpaqueHandle(&mSun));
    // Exact caustics don't matter here, only whether the floor is lit at all.
    EXPECT_EQ(render().g > 1, makesCaustics);
  }
}

TEST_F(LightSourceTest, ExcludedObjectsStayDark) {
  addFloor();
  Sun sun;
  sun.colorMode = Sun::ColorMode::constantWhite;
  sun.dirToSun = Dir(0, 1, 0);
  ExcludedNodes excluded;
  excluded.insert(OpaqueHandle(&mFloor));
  sun.excluded = excluded;
  core->getScene().setSun(sun, OpaqueHandle(&mSun));
  // Exactly 0: the excluded sun is the only light in the scene.
  EXPECT_EQ(render().g, 0);
}

// A lamp that the caller computes: light from above, as strong as 2 on a white surface.
class OverheadShader : public ILightShader {
 public:
  // Returns the light as if nothing stood in its way and reports what the shadow ray lets through
  // in transport. The caller has to combine the two; otherwise the last check of the test, in the
  // shadow, would not give black.
  BsdfComponents getIllumination(IShadeContext const& context, WideRGB& transport) const override {
    BsdfComponents light = context.forwardBsdfCos({0, 1, 0});
    WorldPos target = context.getWorldPosition() + WorldPos(0, 100, 0);
    Float4 passed = context.shadowTransmission(target, 1);
    transport = {{passed[0], passed[1], passed[2], 1}};
    WideRGB color = lightToWide({2, 2, 2});
    for (WideRGB& component : light.component)
      for (int i = 0; i < 3; ++i) component.v[i] *= color.v[i] * float(M_PI);
    return light;
  }
};

TEST_F(LightSourceTest, LightShadersAddTheirLight) {
  addFloor();
  core->getScene().beginLights();
  core->getScene().addLightShader(AutoPtr<ILightShader>(new OverheadShader));
  EXPECT_NEAR(render().g, 1, 1e-3f);
  // With the first one this makes 40 shaders, each adding 1. Choosing only some of them must not
  // lose the light of the rest.
  for (int i = 0; i < 39; ++i) core->getScene().addLightShader(AutoPtr<ILightShader>(new OverheadShader));
  EXPECT_NEAR(render().g, 40, 0.1f) << "more than every point asks";
  // Black, so the cover itself sends no light down to the floor.
  add(*core, makeQuad({0, 1, 0}, {0, 0, 0.5f}, {0.5f, 0, 0}), makeDiffuse({}));
  EXPECT_EQ(render().g, 0) << "in the shadow";
}

// Two thirds of the sky's light come from a patch that a table has to find.
class PatchySky : public EntityClass<PatchySky, IMap> {
 public:
  // The cosine of the patch's edge. The cap has a solid angle of 2 pi x 0.001, about 0.0063.
  static constexpr float COSINE = 0.999f;
  RgbAlpha evalColorImpl(IShadeContext const& context, MapCache*) const override {
    Dir d = context.getRay().direction;
    // The patch shines 318 times as bright as 1. Times its solid angle, that is an irradiance of
    // 2, while the even sky of 1 / pi adds 1.
    float patch = d.y > COSINE ? 2 / (2 * float(M_PI) * (1 - COSINE)) : 0;
    return {Rgb(1, 1, 1) * (1 / float(M_PI) + patch), 1};
  }
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override { return {}; }
  Dir evalBumpImpl(IShadeContext const&, MapCache*) const override { return {}; }
  void prepareForRendering() const override {}
};

TEST_F(LightSourceTest, BrightPatchOfTheSkyIsFound) {
  addFloor();
  core->getScene().setEnvironment(ColorOrMap(EntityHolder<IMap>(makeEntity<PatchySky>())), OpaqueHandle());
  // Albedo / pi times the irradiance of 3, about 0.477. Light from the patch alone is two thirds
  // of it, so missing it fails by far.
  float expected = 0.5f * 3 / float(M_PI);
  EXPECT_NEAR(render().g, expected, expected * 0.03f);
  // The other node adds a second sky, and the light doubles.
  core->getScene().setEnvironment(ColorOrMap(EntityHolder<IMap>(makeEntity<PatchySky>())), OpaqueHandle(&mFloor));
  EXPECT_NEAR(render().g, 2 * expected, expected * 0.06f) << "in two skies";
}

// A sky that may have a sun overhead as bright as three skies of 1.
class SunnySky : public EntityClass<SunnySky, IMap> {
 public:
  bool hasSun = false;
  float light = 1;
  RgbAlpha evalColorImpl(IShadeContext const& context, MapCache*) const override {
    constexpr float RADIUS = 0.03f;
    // Distance from the zenith in units of the sun's radius: 0 in the centre, 1 at the edge.
    float const aside = getLength(context.getRay().direction - Dir(0, 1, 0)) / RADIUS;
    // The sun is a cone that falls from 9 / r² in the centre, here 10000, to 0 at the edge. Its
    // volume is pi r² x height / 3 = 3 pi, three times the irradiance pi of a sky of 1.
    return {Rgb(1, 1, 1) * (light + (hasSun && aside < 1 ? (1 - aside) * 9 / (RADIUS * RADIUS) : 0)), 1};
  }
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override { return {}; }
  Dir evalBumpImpl(IShadeContext const&, MapCache*) const override { return {}; }
  void prepareForRendering() const override {}
};

// Whoever looks for the light, samples or the rays that go on from surfaces: a pane passes as much of it.
TEST_F(LightSourceTest, AllWaysOfSamplingSeeThroughPanes) {
  addFloor();
  core->getScene().setEnvironment(ColorOrMap(EntityHolder<IMap>(makeEntity<SunnySky>())), OpaqueHandle());
  auto const glass = makeNative([](auto& m) { m.refract = MaterialMapSlot(1.f); });
  // The edges are swapped between this pane and the next, so their normals point in opposite
  // directions, as on the two sides of a plate.
  add(*core, makeQuad({0, 1, 0}, {50, 0, 0}, {0, 0, 50}), glass);
  add(*core, makeQuad({0, 1.1f, 0}, {0, 0, 50}, {50, 0, 0}), glass);
  core->getSettings().set(Setting::PassLimit, 400);
  // The camera is at height 0.9, below the panes at 1 and 1.1. Only the light passes them, not the
  // view.
  core->getScene().getCameraData().createPerspective(Pos(3, 0.9f, 0), Pos(), Dir(0, 1, 0), 0.01f, Handedness::Left);
  // The three modes share the work differently between samples and rays, yet all have to give 0.5,
  // the albedo times a sky of 1.
  for (auto const mode : {LightSamplingMode::LightsOnly, LightSamplingMode::Bsdf, LightSamplingMode::MIS}) {
    core->getSettings().set(Setting::LightSamplingMode, int(mode));
    EXPECT_NEAR(render().g, 0.5, 0.01) << int(mode);
  }
  // The colour turns the sun's irradiance of 121 into 3 pi, which the floor sends on as 0.5 / pi x
  // 3 pi = 1.5. With the sky's 0.5 that makes 2.
  addSun(Rgb(1, 1, 1) * (3 * float(M_PI) / 121));
  EXPECT_NEAR(render().g, 2, 0.02) << "beside a sun, which has all samples";
  // The depth stays at 1 for the next check as well, which also switches off indirect light. What
  // is behind the panes is direct light and must not be lost.
  core->getSettings().set(Setting::MaxRayDepth, 1);
  EXPECT_NEAR(render().g, 2, 0.02) << "where paths end at the pane";
  core->getSettings().set(Setting::PrimaryGi, 0);
  EXPECT_NEAR(render().g, 2, 0.02) << "without indirect light";
}

// Samples that go to the sky now and then would be most of the noise in daylight: rays find it as well.
TEST_F(LightSourceTest, SunsAreSmoothBesideSkies) {
  // The same sun comes once as a part of the map and once as a light of its own. Both add 1.5 to
  // the sky's 0.5.
  for (bool const isInPanorama : {false, true}) {
    auto const render = [&](int seed) {
      core = createCore();
      core->getScene().getCameraData().createPerspective(Pos(3, 3, 0), Pos(), Dir(0, 1, 0), 0.01f, Handedness::Left);
      addFloor();
      auto sky = makeEntity<SunnySky>();
      sky->hasSun = isInPanorama;
      core->getScene().setEnvironment(ColorOrMap(EntityHolder<IMap>(sky)), OpaqueHandle());
      if (!isInPanorama) addSun(Rgb(1, 1, 1) * (3 * float(M_PI) / 121));
      core->getSettings().set(Setting::RandomSeed, seed);
      core->getSettings().set(Setting::PassLimit, 16);
      core->render();
      return read(*core);
    };
    auto const first = render(1), second = render(2);
    double noise = 0;
    // Mean square of the difference between two seeds. Its root must be below 0.01, half a percent
    // of the brightness.
    for (int i = 0; i < 48 * 32; ++i) noise += std::pow(first.data()[i].g - second.data()[i].g, 2) / (48 * 32);
    EXPECT_LT(std::sqrt(noise), 0.01) << isInPanorama;
    // Low noise alone would also come from a sun that is never found, so the mean has to be right,
    // too.
    EXPECT_NEAR(getMean(first).g, 2, 0.01) << isInPanorama;
  }
}

// An interactive render may begin before the panorama has been read.
TEST_F(LightSourceTest, SunsThatComeLaterAreFound) {
  core = createCore();
  core->getSettings().set(Setting::Interactive, true);
  core->getSettings().set(Setting::PassLimit, 16);
  // Called before the scene has anything in it, so what is prepared here can't know the sky yet.
  core->prepareInteractive();
  core->getScene().getCameraData().createPerspective(Pos(3, 3, 0), Pos(), Dir(0, 1, 0), 0.01f, Handedness::Left);
  addFloor();
  auto sky = makeEntity<SunnySky>();
  sky->light = 0.5f;
  core->getScene().setEnvironment(ColorOrMap(EntityHolder<IMap>(sky)), OpaqueHandle());
  core->render();
  EXPECT_NEAR(getMean(read(*core)).g, 0.25, 0.01);

  // The map changes in place and setEnvironment isn't called again. The next render has to notice
  // by itself that the sky has a sun now.
  sky->light = 1;
  sky->hasSun = true;
  core->render();
  auto const picture = read(*core);
  EXPECT_NEAR(getMean(picture).g, 2, 0.01);
  // Samples still spread for the old, even sky would hit the sun rarely and at up to 10000 times
  // the sky's brightness. The mean might still come out right, but single pixels would glare.
  for (int i = 0; i < 48 * 32; ++i) ASSERT_LT(picture.data()[i].g, 5) << "found by chance";
}

TEST_F(LightSourceTest, MediumSwallowsByItsLength) {
  core->getScene().setEnvironment(ColorOrMap(Rgb(1, 1, 1)), OpaqueHandle());
  auto makeMist = [](MaterialMapSlot const& color) {
    return makeNative([&](auto& m) {
      auto medium = makeEntity<SimpleMediumParams>();
      medium->data.attenuationColor = color;
      // The ball's diameter. A ray through the centre is therefore dimmed by exactly the given
      // colour.
      medium->data.attenuationDist = 2;
      m.medium = EntityHolder<IMediumParams>(medium);
      m.common.edit()->opacity = MaterialMapSlot(0.f);
    });
  };
  add(*core, makeEntity<SphereObject>(), makeMist(MaterialMapSlot(Rgb(0.5f, 0.25f, 1))));
  Rgb color = render();
  EXPECT_NEAR(color.r, 0.5f, 0.01f);
  EXPECT_NEAR(color.g, 0.25f, 0.01f);
  EXPECT_NEAR(color.b, 1, 0.01f);

  core->getScene().clear();
  core->getScene().setEnvironment(ColorOrMap(Rgb(1, 1, 1)), OpaqueHandle());
  MaterialMapSlot const mapped(Rgb(1, 1, 1), EntityHolder<IMap>(makeEntity<PatchySky>()));
  // The view goes downwards, away from the patch, where the map gives 1 / pi. That is then the
  // share of light that passes the ball.
  add(*core, makeEntity<SphereObject>(), makeMist(mapped));
  EXPECT_NEAR(render().g, 1 / float(M_PI), 0.01f) << "the only map of the material";
}

TEST_F(LightSourceTest, RaysSeeTheirOwnMaterialAndMap) {
  // A mirror floor under a cover that is red to the eye, green in mirrors and invisible to everything else.
  auto switcher = makeEntity<RaySwitcherMtlHandle>();
  // Both materials shine by themselves, so the colour in the picture tells which one a ray was
  // given.
  switcher->data.directMaterial = makeLight({1, 0, 0});
  switcher->data.reflectedMaterial = makeLight({0, 1, 0});
  switcher->data.normalVisible = false;
  // Stands upright at x = -3, where the view from (3, 3, 0) goes after the mirror at the origin.
  add(*core, makeQuad({-3, 3, 0}, {0, 5, 0}, {0, 0, 5}), switcher);
  add(*core, makeQuad({}, {0, 0, 5}, {5, 0, 0}),
      makeNative([](auto& m) { m.reflect = MaterialMapSlot(1.f), m.fresnelIor = MaterialMapSlot(100.f); }));
  Rgb mirrored = render();
  EXPECT_NEAR(mirrored.r, 0, 1e-4f);
  EXPECT_NEAR(mirrored.g, 1, 1e-3f);

  // The same by map, for the environment behind the mirror.
  core->getScene().clear();
  core->getScene().getCameraData().createPerspective(Pos(3, 3, 0), Pos(0, 0, 0), Dir(0, 1, 0), 0.01f, Handedness::Left);
  auto map = makeEntity<RaySwitcherMap>();
  map->addOverride(ColorOrMap(Rgb(0, 0, 3)), RayType::direct);
  // The emptied scene is exactly black, so the blue that follows comes from the map alone.
  EXPECT_EQ(render(), Rgb());
  core->getScene().setEnvironment(ColorOrMap(EntityHolder<IMap>(map)), OpaqueHandle());
  EXPECT_NEAR(render().b, 3, 1e-3f);
}

// No sample of the sky finds what only reflections see: rough metal must show all of it.
TEST_F(LightSourceTest, SkyOfReflectionsShowsInRoughMetal) {
  add(*core, makeQuad({}, {0, 0, 5}, {5, 0, 0}), makeNative([](auto& m) {
    m.reflect = MaterialMapSlot(1.f), m.fresnelIor = MaterialMapSlot(100.f);
    m.reflectGlossiness = MaterialMapSlot(0.5f);
  }));
  core->getScene().setEnvironment(ColorOrMap(Rgb(1, 1, 1)), OpaqueHandle());
  // The reference: the same metal under a sky that all rays see. It already contains what rough
  // metal loses, so no formula is needed.
  Rgb const underEvenSky = render();
  auto map = makeEntity<RaySwitcherMap>();
  // The map has light for reflected rays only. What the metal shows must come from the rays that
  // it sends out itself.
  map->addOverride(ColorOrMap(Rgb(1, 1, 1)), RayType::reflected);
  core->getScene().setEnvironment(ColorOrMap(EntityHolder<IMap>(map)), OpaqueHandle());
  EXPECT_NEAR(render().g, underEvenSky.g, 0.01f);
}

// Rough metal mirrors a lamp before an even sky: samples know where on the lamp its light comes from. What rays find by
// themselves is as bright, since nothing is counted twice or left out.
TEST_F(LightSourceTest, HighlightsOfLampsAreSmooth) {
  auto const render = [&](LightSamplingMode mode, int seed, int passes) {
    auto target = createCore();
    add(*target, makeQuad({}, {0, 0, 5}, {5, 0, 0}), makeNative([](auto& m) {
      m.reflect = MaterialMapSlot(1.f), m.fresnelIor = MaterialMapSlot(100.f);
      m.reflectGlossiness = MaterialMapSlot(0.6f);
    }));
    // Tilted by 45 degrees, high up and at the far side of the floor, so that the metal mirrors
    // it.
    add(*target, makeQuad({0, 4, 5}, {1.5f, 0, 0}, {0, -1, 1}), makeLight({10, 10, 10}));
    target->getScene().setEnvironment(ColorOrMap(Rgb(1, 1, 1)), OpaqueHandle());
    target->getSettings().set(Setting::LightSamplingMode, int(mode));
    target->getSettings().set(Setting::RandomSeed, seed);
    target->getSettings().set(Setting::PassLimit, passes);
    target->render();
    return read(*target);
  };
  auto const first = render(LightSamplingMode::MIS, 1, 40), second = render(LightSamplingMode::MIS, 2, 40);
  double noise = 0;
  for (int i = 0; i < 48 * 32; ++i) noise += std::pow(first.data()[i].g - second.data()[i].g, 2) / (48 * 32);
  // The difference between two seeds stays below 2.5% of the mean.
  EXPECT_LT(std::sqrt(noise), 0.025 * getMean(first).g);
  // The reference leaves all light to rays. Being noisier, it gets ten times as many passes.
  EXPECT_NEAR(getMean(first).g / getMean(render(LightSamplingMode::Bsdf, 1, 400)).g, 1, 0.003);
}

// Few paths go where a coat mirrors the room, yet lamps there show evenly, through a window pane or haze, too. Green
// comes from the coat alone: it is as bright as on a black thing, which has nothing else to send on.
TEST_F(LightSourceTest, LampsAreSmoothInCoats) {
  struct Case {
    float glossiness;
    bool hasPane = false, hasHaze = false, movesLamps = false, isSun = false;
  } const cases[] = {{1},
                     {0.9f},
                     {0.9f, true},
                     {.glossiness = 1, .hasHaze = true},
                     {.glossiness = 1, .movesLamps = true},
                     {.glossiness = 1, .isSun = true}};
  for (Case const& c : cases) {
    // The names are for the lambdas below; c itself tells the number of the case in messages.
    auto const& [glossiness, hasPane, hasHaze, movesLamps, isSun] = c;
    auto const render = [&](float red, int seed) {
      auto target = createCore();
      add(*target, makeQuad({}, {0, 0, 5}, {5, 0, 0}), makeNative([&](auto& m) {
        // Only red comes from the base, so the green channel that is measured holds nothing but
        // the coat's light. With red = 0 the same coat lies on black.
        m.diffuse = MaterialMapSlot(Rgb(red, 0, 0));
        m.reflect = MaterialMapSlot(1.f), m.reflectGlossiness = MaterialMapSlot(glossiness);
      }));
      AnimatedType<AffineTm> way;
      AffineTm end;
      end.m[0][3] = 4;
      // The lamps slide 4 units along x while the picture is taken.
      if (movesLamps) way.samples = Array<AffineTm>(ArrayView<AffineTm const>{AffineTm(), end});
      Sun sun;
      sun.colorMode = Sun::ColorMode::constantWhite;
      // Low behind the floor, at a height where the floor mirrors it towards the viewer: 0.6² +
      // 0.8² = 1, so the direction has unit length.
      sun.dirToSun = Dir(0, 0.6f, 0.8f);
      sun.sizeMultiplier = 60.f;
      sun.colorMultiplier = Rgb(0.02f, 0.02f, 0.02f);
      if (isSun) target->getScene().setSun(sun, OpaqueHandle(&mSun));
      // Each lamp reaches 1.5 to either side, so the two meet at x = 0 and look like one that is 6
      // wide. Samples still have to choose between them.
      for (float const x : {-1.5f, 1.5f})
        if (!isSun) add(*target, makeQuad({x, 4, 5}, {1.5f, 0, 0}, {0, -2, 2}), makeLight({10, 10, 10}), way);
      if (hasPane)
        add(*target, makeQuad({0, 3, 4}, {5, 0, 0}, {0, -4, 4}),
            makeNative([](auto& m) { m.refract = MaterialMapSlot(0.5f), m.glassMode = GlassMode::ThinWalled; }));
      if (hasHaze) {
        auto const sky = makeEntity<SkyMap>();
        // The sky is wanted for its haze. So faint, it adds practically no light of its own to the
        // comparison.
        sky->data.multiplier = 1e-5f;
        sky->data.prg.enableVolumeShader = true;
        sky->data.prg.volumeShaderScale = 3000.f;
        target->getScene().setAtmosphere(IVolumeShader::createAtmosphericShader(sky));
      }
      target->getSettings().set(Setting::RandomSeed, seed);
      target->getSettings().set(Setting::PassLimit, 40);
      target->render();
      return read(*target);
    };
    auto const first = render(0.8f, 1), second = render(0.8f, 2);
    double noise = 0;
    for (int i = 0; i < 48 * 32; ++i) noise += std::pow(first.data()[i].g - second.data()[i].g, 2) / (48 * 32);
    // Between two seeds, green may differ by 12% of its mean. The number after a failure is the
    // index of the case.
    EXPECT_LT(std::sqrt(noise), 0.12 * getMean(first).g) << &c - cases;
    // How the work is divided between coat and base may depend on the base's colour, but the
    // brightness of the coat may not.
    EXPECT_NEAR(getMean(first).g / getMean(render(0, 1)).g, 1, 0.005) << &c - cases;
  }
}

// What looks for lamps in a coat covers nothing.
TEST_F(LightSourceTest, CoatsCoverNoMoreOfTheBackground) {
  auto const getCoverage = [&](float coat) {
    auto target = createCore();
    add(*target, makeQuad({}, {0, 0, 2}, {2, 0, 0}), makeNative([&](auto& m) {
      m.diffuse = MaterialMapSlot(Rgb(0.5f, 0.5f, 0.5f));
      m.reflect = MaterialMapSlot(coat);
    }));
    add(*target, makeQuad({0, 4, 5}, {3, 0, 0}, {0, -2, 2}), makeLight({10, 10, 10}));
    target->render();
    // Coverage instead of colour: the mean is the part of the picture that the objects hide.
    return getMean(read(*target, -2)).g;
  };
  // The base is opaque with or without a coat. Additional rays that look for the lamp must not be
  // counted as further coverage.
  EXPECT_NEAR(getCoverage(1), getCoverage(0), 1e-3);
}

// A lamp in a coat is as bright whichever rays find it.
TEST_F(LightSourceTest, LampsInCoatsStayAsBright) {
  struct Look {
    float glossiness;
    int depth = 4;
    bool isHidden = false, hasPane = false;
  };
  auto const render = [&](Look const& look) {
    auto target = createCore();
    add(*target, makeQuad({}, {0, 0, 5}, {5, 0, 0}), makeNative([&](auto& m) {
      m.diffuse = MaterialMapSlot(Rgb(0.5f, 0.5f, 0.5f));
      m.reflect = MaterialMapSlot(1.f), m.reflectGlossiness = MaterialMapSlot(look.glossiness);
    }));
    auto lamp = makeEntity<RaySwitcherMtlHandle>();
    lamp->data.normalMaterial = makeLight({10, 10, 10});
    // Hidden from reflected rays only. Other rays still meet the lamp through normalMaterial.
    lamp->data.reflectedVisible = !look.isHidden;
    add(*target, makeQuad({0, 4, 5}, {3, 0, 0}, {0, -2, 2}), lamp);
    if (look.hasPane)
      add(*target, makeQuad({0, 3, 4}, {5, 0, 0}, {0, -4, 4}),
          makeNative([](auto& m) { m.refract = MaterialMapSlot(0.5f), m.glassMode = GlassMode::ThinWalled; }));
    target->getSettings().set(Setting::MaxRayDepth, look.depth);
    target->getSettings().set(Setting::PassLimit, 100);
    target->render();
    return getMean(read(*target)).g;
  };
  struct Case {
    // Both looks of a case should be equally bright. A step in glossiness from 0.68 to 0.69 may
    // change little, so a different way of finding the lamp must not show. With a depth of 1
    // instead of 4, the last ray still has to reach the lamp through the pane.
    char const* name;
    Look first, second;
  } const cases[] = {{"hidden from mirrors, a little sharper", {0.68f, 4, true}, {0.69f, 4, true}},
                     {"behind a pane, with the last ray", {0.8f, 4, false, true}, {0.8f, 1, false, true}}};
  for (Case const& c : cases) EXPECT_NEAR(render(c.first) / render(c.second), 1, 0.01) << c.name;
}

// A polished floor hardly shows a lamp that mirrors hide, although it looks for those that it mirrors among others.
TEST_F(LightSourceTest, PolishedFloorsHideWhatMirrorsHide) {
  auto const render = [&](bool isHidden) {
    auto target = createCore();
    add(*target, makeQuad({}, {0, 0, 5}, {5, 0, 0}), makeNative([](auto& m) {
      m.reflect = m.fresnelIor = MaterialMapSlot(30.f), m.reflectGlossiness = MaterialMapSlot(0.9f);
    }));
    auto lamp = makeEntity<RaySwitcherMtlHandle>();
    lamp->data.normalMaterial = makeLight({10, 10, 10});
    lamp->data.reflectedVisible = !isHidden;
    add(*target, makeQuad({0, 4, 5}, {3, 0, 0}, {0, -2, 2}), lamp);
    // Nine small, strong lamps compete for the samples: x runs from -8 to 8 in steps of 2. They
    // stand on the near side, away from the hidden lamp.
    for (float x = -8; x <= 8; x += 2)
      add(*target, makeQuad({x, 5, -8}, {0.5f, 0, 0}, {0, 0, 0.5f}), makeLight({500, 500, 500}));
    target->getSettings().set(Setting::PassLimit, 64);
    target->render();
    return getMean(read(*target)).g;
  };
  // Comparing with the visible lamp cancels the scale. The small lamps count in both renders, so
  // their light has to stay within the 3.5%, too.
  EXPECT_LT(render(true), 0.035f * render(false));
}

// Wherever the lamp, its wall and the viewer stand: shadow rays start a little above the wall and end before the lamp.
TEST_F(LightSourceTest, CloseLampsLightWhatIsNear) {
  struct Case {
    char const* name;
    float height, viewDistance, offset, tolerance;
  } const cases[] = {{"close to the viewer", 10, 100, 0, 0.01f},
                     {"far from the viewer", 10, 1e5f, 0, 0.01f},
                     {"far from the origin", 10, 100, 1e5f, 0.01f},
                     {"far from both", 100, 1e5f, 1e5f, 0.01f},
                     {"almost on the wall", 1, 5000, 0, 0.05f}};
  for (Case const& c : cases)
    for (bool const isBall : {false, true}) {
      core->getScene().clear();
      // Far from the origin, at 1e5, neighbouring floats are about 0.008 apart, so hits are less
      // exact than near 0. The offset tests how shadow rays cope with that.
      Pos const centre(c.offset, 0, -c.offset);
      Pos const viewer = centre + Pos(0.7f, 0.7f, 0) * c.viewDistance;
      CameraData& camera = core->getScene().getCameraData();
      camera.createPerspective(viewer, centre, Dir(0, 1, 0), 0.01f, Handedness::Left);
      // Set after createPerspective, which gives the position and direction. Parallel rays make
      // the part that is seen independent of the distance.
      camera.type = CameraType::Orthographic;
      // The view is a hundredth of the lamp's height wide, so the whole picture lies practically
      // below the lamp's centre.
      camera.orthographicWidth = AnimatedType<float>(c.height * 0.01f);
      core->getSettings().set(Setting::PassLimit, 256);
      add(*core, makeQuad(centre, {0, 0, 2000}, {2000, 0, 0}), makeDiffuse({0.5f, 0.5f, 0.5f}));
      // A tenth of the height, so the lamp looks equally large from the floor in all cases and the
      // expected light is the same.
      float const side = c.height / 10;
      AffineTm place;
      // Scales the unit ball or square; the column after it moves the result above the centre.
      for (int i = 0; i < 3; ++i) place.m[i][i] = side;
      place.m[0][3] = centre.x;
      place.m[1][3] = c.height;
      place.m[2][3] = centre.z;
      if (isBall)
        add(*core, makeEntity<SphereObject>(), makeLight({100, 100, 100}), place);
      else
        add(*core, makeQuad({}, {1, 0, 0}, {0, 0, 1}), makeLight({100, 100, 100}), place);
      // Radiance x solid angle x cosine x albedo / pi; the square's corners are farther than its centre.
      float const expected = 0.5f * 100 * (isBall ? 0.01f : 0.04f / float(M_PI) * (1 - 4 * 0.01f / 3));
      // The ball gives 0.5 x 100 x 0.1² = 0.5. The square has an area of 0.04 height² and gives
      // 0.628, after the correction for its corners.
      EXPECT_NEAR(render().g, expected, expected * c.tolerance) << c.name << (isBall ? ", ball" : ", square");
    }
}

// A ball of polygons from pole to pole, with the normals of a round one.
static EntityHolder<IGeometryObject> makeBall(int rows, int columns) {
  auto ball = makeEntity<TriangleObject>();
  TriangleObject::MbSnapshot snapshot;
  std::vector<TriangleObject::Triangle> triangles;
  // One ring more than there are rows of faces: 8 rows and 16 columns make 9 rings with 144
  // vertices. At a pole, a whole ring shares one place.
  for (int row = 0; row <= rows; ++row)
    for (int column = 0; column < columns; ++column) {
      float const down = float(M_PI) * float(row) / float(rows),
                  around = 2 * float(M_PI) * float(column) / float(columns);
      CompressedPos const p{std::sin(down) * std::cos(around), std::cos(down), std::sin(down) * std::sin(around)};
      snapshot.vertices.appendItem(p);
      // On a ball of radius 1 around the origin, the position is also the normal.
      snapshot.normals.appendItem(CompressedNormal(Dir(p.x, p.y, p.z)));
      // The last ring closes the row above it and begins no faces of its own.
      if (row == rows) continue;
      // The last column joins the first: with 16 columns, column 15 of row 0 has a = 15 and b = 0.
      int const a = row * columns + column, b = row * columns + (column + 1) % columns;
      // Normals were appended in the order of the vertices, so the second three indices, for the
      // normals, repeat the first. In the topmost row a and b coincide, which leaves this triangle
      // without area.
      triangles.push_back({{a, b, b + columns}, {a, b, b + columns}});
      triangles.push_back({{a, b + columns, a + columns}, {a, b + columns, a + columns}});
    }
  ball->data.mbSnapshots.appendItem(snapshot);
  ball->data.triangles.setItems(triangles);
  return ball;
}

TEST_F(LightSourceTest, PolygonsLeaveNoTeethWhereTheSunEnds) {
  constexpr int SIZE = 96;
  auto const photograph = [&](EntityHolder<IGeometryObject> ball) {
    core = createCore(SIZE, SIZE);
    core->getSettings().set(Setting::PassLimit, 16);
    CameraData& camera = core->getScene().getCameraData();
    camera.createPerspective(Pos(0, 0, -5), Pos(), Dir(0, 1, 0), 0.5f, Handedness::Left);
    // Replaces the perspective. At a width of 2, the ball of radius 1 just fills the picture.
    camera.type = CameraType::Orthographic;
    camera.orthographicWidth = AnimatedType<float>(2.f);
    add(*core, std::move(ball), makeDiffuse({0.5f, 0.5f, 0.5f}));
    Sun sun;
    sun.colorMode = Sun::ColorMode::constantWhite;
    // From the side, so the border between light and shadow runs across the visible half, where
    // coarse polygons would show as teeth.
    sun.dirToSun = Dir(0.8f, 0.6f, -0.1f);
    core->getScene().setSun(sun, OpaqueHandle(&mSun));
    core->render();
    return read(*core);
  };
  // Fine polygons stand in for a true sphere, and they take the same way through the renderer as
  // the coarse ones.
  auto const round = photograph(makeBall(256, 512));
  auto const getLargestError = [&](int rows, int columns) {
    auto const image = photograph(makeBall(rows, columns));
    float largest = 0;
    // Leaves out pixels beyond 0.85 of the radius, as the outline of a coarse ball differs from a
    // round one whatever the shading does.
    for (int y = 0; y < SIZE; ++y)
      for (int x = 0; x < SIZE; ++x)
        if (std::hypot(x + 0.5f - SIZE / 2, y + 0.5f - SIZE / 2) < 0.85f * SIZE / 2)
          largest = std::max(largest, std::abs(image(x, y).g - round(x, y).g));
    // As a share of what the floor of the same albedo gets from a sun overhead.
    return largest / SUNLIT;
  };
  // With three times as many rows and columns, the bound is five times as narrow.
  EXPECT_LT(getLargestError(8, 16), 0.05f);
  EXPECT_LT(getLargestError(24, 48), 0.01f);
}

TEST_F(LightSourceTest, ProfileShapesTheLight) {
  std::string text =
      "IESNA:LM-63-2002\n[TEST] narrow\nTILT=NONE\n1 1000 1 3 1 1 2 0 0 0 1 1 10\n0 30 90\n0\n100 50 0\n";
  auto profile = Io::createIesLightFromMemory({reinterpret_cast<uint8_t const*>(text.data()), text.size()});
  auto lamp = makeEntity<EmissiveMtlHandle>();
  EmissionData emission;
  emission.color = MaterialMapSlot(Rgb(100, 100, 100));
  emission.iesProfile = profile;
  lamp->data.emission = emission;
  addFloor();
  // Small and two units away, straight above and 60 degrees aside: radiance x area x cosines / distance².
  IInstance* above = add(*core, makeQuad({0, 2, 0}, {0.01f, 0, 0}, {0, 0, 0.01f}), lamp);
  // The lamp is 0.02 x 0.02 and 2 units away: 0.5 / pi x 100 x 0.0004 / 4, about 0.0016. Straight
  // below, the profile has its peak of 100, which counts as 1.
  float full = 0.5f / float(M_PI) * 100 * 0.0004f / 4;
  EXPECT_NEAR(render().g, full, full * 0.02f);
  AffineTm aside;
  // At height 2 and 3.46 aside, the lamp is 4 away and seen at 60 degrees.
  aside.m[0][3] = 2 * std::sqrt(3.f);
  above->setTransform(aside);
  // 60 degrees lies midway between 50 at 30 degrees and 0 at 90, so 25 of 100. Each cosine is 0.5:
  // one at the lamp, one at the floor, and two because the distance has doubled.
  float share = 0.25f * 0.0625f;  // profile at 60 degrees x cosine⁴
  EXPECT_NEAR(render().g, full * share, full * share * 0.05f);
}

TEST(IesLightTest, RefusesWhatItCannotRead) {
  // The two numbers between head and tail count the vertical and horizontal angles. The 1 that
  // begins the tail is the type of the angles, which one case replaces by 3.
  std::string const head = "TILT=NONE\n1 1000 1 ", tail = " 1 2 0 0 0 1 1 10\n";
  struct Case {
    std::string text;
    // Part of the message that is expected. A huge count has to be refused because the angles are
    // missing, and a profile of zeros because it has no peak to be measured against.
    char const* reason;
  } const cases[] = {{"", "TILT"},
                     {"hello world", "TILT"},
                     {head, "vertical angles"},
                     {head + "99999999 1" + tail, "vertical angles"},
                     {head + "2 1" + tail + "0 90 0 100", "candela"},
                     {head + "2 1" + tail + "90 0 0 100 100", "order"},
                     {head + "2 1 3 2 0 0 0 1 1 10\n0 90 0 1 1", "type C"},
                     {head + "2 1" + tail + "0 90 0 nan 1", "candela"},
                     {head + "2 1" + tail + "0 90 0 0 0", "dark"}};
  for (Case const& c : cases) try {
      Io::createIesLightFromMemory({reinterpret_cast<uint8_t const*>(c.text.data()), c.text.size()});
      ADD_FAILURE() << c.text;
    } catch (Exception const& problem) {
      // Any refusal isn't enough: the message has to tell what is wrong with the text.
      EXPECT_NE(std::string(problem.what()).find(c.reason), std::string::npos) << problem.what();
    }
  EXPECT_THROW(Io::createIesLightFromFile(Io::Path("/nowhere/lamp.ies")), Exception);
}

TEST(IesLightTest, UnfoldsSymmetricProfiles) {
  // The four lines after TILT=INCLUDE describe the tilt and must be skipped properly, or all later
  // numbers shift. The profile itself covers only the quarter from 0 to 90 degrees around the
  // axis, with 50 and 100 at its start and 50 and 0 at its end.
  std::string text = "TILT=INCLUDE\n1\n2\n0 90\n1 1\n1 1000 1 2 2 1 2 0 0 0 1 1 10\n0 90\n0 90\n50 100\n50 0\n";
  auto profile = Io::createIesLightFromMemory({reinterpret_cast<uint8_t const*>(text.data()), text.size()});
  // Opposite directions are equal, since the quarter is mirrored to the other three. The peak of
  // 100 counts as 1.
  for (Dir d : {Dir(1, 0, 0), Dir(-1, 0, 0)}) EXPECT_NEAR(profile->evaluate(d), 1, 1e-5);
  for (Dir d : {Dir(0, 1, 0), Dir(0, -1, 0)}) EXPECT_NEAR(profile->evaluate(d), 0, 1e-5);
  // The diagonals lie at 45 degrees within their quarter, midway between 100 and 0.
  for (Dir d : {Dir(1, 1, 0), Dir(-1, 1, 0), Dir(-1, -1, 0), Dir(1, -1, 0)})
    EXPECT_NEAR(profile->evaluate(d), 0.5, 1e-5);
  EXPECT_NEAR(profile->evaluate({0, 0, 1}), 0.5, 1e-5);
  // The vertical angles end at 90 degrees, so nothing shines backwards.
  EXPECT_EQ(profile->evaluate({0, 0, -1}), 0);
}

}
}
