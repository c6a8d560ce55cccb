/*
 * Renders small scenes whose light balance is known beforehand and compares the measured pixels
 * with it. One fixture puts a sphere in even white light or builds planes and lamps with
 * calculable results, so that a material or light that gains or loses energy shows up as a wrong
 * mean. The other builds one mixed room, attaches render elements to its frame buffer, renders,
 * and checks that the elements sum to the main picture. Elements have to be added before the
 * render, and they are read back by the order in which they were added. Tolerances against
 * computed values leave room for sampling noise, while the sums are held much tighter.
 */
#include "../CoreFixture.h"

namespace Kestal::Nubrix {
namespace {

// Light counted by numbers: what comes in, what goes out, and how the parts of a picture add up.
class LightTransportTest : public CoreTest {
 protected:
  // A sphere that fills the picture, in an even white surrounding.
  // The same light from everywhere: that of the sky, or of six lamps.
  Rgb renderInFurnace(EntityHolder<IMaterialHandle> material, int passes = 64, bool hasLamps = false) {
    // Each call works on a core of its own rather than the fixture's, so one test can render many
    // materials, or one material under both kinds of light, without anything left over from the
    // previous scene.
    auto target = createCore(16, 16);
    target->getSettings().set(Setting::PassLimit, passes);
    target->getSettings().set(Setting::Caustics, true);  // else no glass is traced
    // At distance 4 the angle of 0.3 spans about 1.2 units, some 0.86 from the centre to a corner,
    // so a sphere of radius one covers every pixel and the mean holds no background.
    target->getScene().getCameraData().createPerspective(Pos(0, 0, -4), Pos(0, 0, 0), Dir(0, 1, 0), 0.3f,
                                                         Handedness::Left);
    if (!hasLamps) target->getScene().setEnvironment(ColorOrMap(Rgb(1, 1, 1)), OpaqueHandle());
    constexpr float FAR = 5;
    Dir const x(FAR, 0, 0), y(0, FAR, 0), z(0, 0, FAR);
    // Each round takes one axis as side and the other two as half edges, which gives two opposite
    // walls. Three rounds close a cube reaching from -5 to 5, so every direction from the sphere
    // ends on a lamp of radiance 1, just as with the white sky.
    for (auto const& [side, a, b] : {std::array{x, y, z}, std::array{y, z, x}, std::array{z, x, y}}) {
      if (!hasLamps) break;
      add(*target, makeQuad(vectorCast<Pos>(side), vectorCast<Pos>(b), vectorCast<Pos>(a)), makeLight({1, 1, 1}));
      // The edges come in the opposite order to the wall above, to turn both walls inwards: for
      // the x axis, z cross y points to -x on the far wall, and y cross z points to +x on this
      // one.
      add(*target, makeQuad(vectorCast<Pos>(-side), vectorCast<Pos>(a), vectorCast<Pos>(b)), makeLight({1, 1, 1}));
    }
    add(*target, makeEntity<SphereObject>(), std::move(material));
    target->render();
    return getMean(read(*target));
  }
};

// A diffuse surface that returns everything, lit by radiance 1 from all sides, has radiance 1
// itself and cannot be told from its surrounding. Any deviation is energy made or lost.
TEST_F(LightTransportTest, WhiteSphereVanishesInWhiteSurrounding) {
  Rgb mean = renderInFurnace(makeDiffuse({1, 1, 1}));
  EXPECT_NEAR(mean.r, 1, 0.01);
  EXPECT_NEAR(mean.g, 1, 0.01);
  EXPECT_NEAR(mean.b, 1, 0.01);
}

// Irradiance on a plane under the corner of a parallel rectangle, sides over distance.
double getCornerFactor(double a, double b) {
  // The sides are given as multiples of the distance. The result is for radiance 1 and has to be
  // multiplied by the lamp's radiance to give irradiance.
  double p = std::sqrt(1 + a * a), q = std::sqrt(1 + b * b);
  return (a / p * std::atan(b / p) + b / q * std::atan(a / q)) / 2;
}

TEST_F(LightTransportTest, PlaneUnderRectangleHasItsIrradiance) {
  core = createCore(8, 8);
  core->getSettings().set(Setting::PassLimit, 512);
  // The angle is so narrow that the picture covers only about 0.04 units around the origin, where
  // the irradiance is practically constant. The mean can therefore be compared with the value at
  // one point.
  core->getScene().getCameraData().createPerspective(Pos(3, 3, 0), Pos(0, 0, 0), Dir(0, 1, 0), 0.01f, Handedness::Left);
  add(*core, makeQuad({}, {0, 0, 5}, {5, 0, 0}), makeDiffuse({0.5f, 0.5f, 0.5f}));
  add(*core, makeQuad({0, 2, 0}, {1, 0, 0}, {0, 0, 0.5f}), makeLight({10, 10, 10}));
  core->render();
  // The origin lies under the middle of the lamp, so the lamp is split into four equal rectangles
  // that meet above it, each 1 by 0.5 at distance 2. The factor for 0.5 and 0.25 is about 0.104,
  // the irradiance 10 * 4 * 0.104 = 4.16, and a diffuse surface of albedo 0.5 sends back 0.5 *
  // 4.16 / pi, about 0.66.
  double irradiance = 10 * 4 * getCornerFactor(1 / 2., 0.5 / 2), radiance = 0.5 * irradiance / M_PI;
  EXPECT_NEAR(getMean(read(*core)).g, radiance, radiance * 0.01);
}

// White, and brighter towards the zenith.
class SoftSky : public EntityClass<SoftSky, IMap> {
 public:
  RgbAlpha evalColorImpl(IShadeContext const& context, MapCache*) const override {
    // The numbers are chosen so that an open plane facing up gets the same irradiance as from a
    // sky of radiance 1: the constant part gives 0.6 pi, the cosine part 0.6 * 2 pi / 3 = 0.4 pi,
    // together pi. Changing one without the other breaks the expected sum in the shadow test.
    return {Rgb(1, 1, 1) * (0.6f + 0.6f * std::max(context.getRay().direction.y, 0.f)), 1};
  }
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override { return {}; }
  Dir evalBumpImpl(IShadeContext const&, MapCache*) const override { return {}; }
  void prepareForRendering() const override {}
};

// Skies may have no light samples of their own, but their shadows belong to their pass as well.
TEST_F(LightTransportTest, ShadowsAreWhatIsMissing) {
  // Thin clear glass lets light through, so its case sets no lower bound for the shadow. The sum
  // of light and shadow must still come out right.
  auto glass = makeEntity<PhysicalMtlHandle>();
  glass->data.refractionAmount = MaterialMapSlot(1.f);
  glass->data.baseRoughness = MaterialMapSlot(0.f);
  glass->data.thinWalled = true;
  struct {
    char const* name;
    EntityHolder<IMaterialHandle> blocker;
    // Lower bound for the mean of the shadow element. Without it, a black blocker whose shadow is
    // missing could go unnoticed as long as the sum fits.
    float least;
    ColorOrMap sky = ColorOrMap(Rgb(1, 1, 1));
    float sunlight = 0;
  } const CASES[] = {
      {"black", makeDiffuse({}), 0.05f},
      {"clear glass", glass, 0},
      {"soft sky", makeDiffuse({}), 0.05f, ColorOrMap(EntityHolder<IMap>(makeEntity<SoftSky>()))},
      {"sun and soft sky", makeDiffuse({}), 0.05f, ColorOrMap(EntityHolder<IMap>(makeEntity<SoftSky>())), 1}};
  for (auto const& test : CASES) {
    core = createCore(4, 4);
    core->getSettings().set(Setting::PassLimit, 1000);
    // The camera looks at a floor point at x 1.2, just beyond the blocker, which ends at x 1. Much
    // of the sky is hidden there, but the sun straight above is not, so the shadow measured is the
    // sky's. The line of sight passes height 1 at x 2.8 and misses the blocker.
    core->getScene().getCameraData().createPerspective(Pos(6, 3, 0), Pos(1.2f, 0, 0), Dir(0, 1, 0), 0.01f,
                                                       Handedness::Left);
    core->getScene().setEnvironment(test.sky, OpaqueHandle());
    if (test.sunlight > 0) {
      Sun sun;
      sun.colorMode = Sun::ColorMode::constantWhite;
      sun.dirToSun = Dir(0, 1, 0);
      // Scaled so that a sunlight of 1 adds as much to the floor as the whole sky does, as the
      // expected value below counts on.
      sun.colorMultiplier = Rgb(1, 1, 1) * (test.sunlight * float(M_PI) / 121);
      core->getScene().setSun(sun, OpaqueHandle(&core));
    }
    add(*core, makeQuad({}, {0, 0, 5}, {5, 0, 0}), makeDiffuse({0.5f, 0.5f, 0.5f}));
    add(*core, makeQuad({0, 1, 0}, {0, 0, 1}, {1, 0, 0}), test.blocker);
    RenderElementData shadows;
    shadows.elementType = RenderElementType::Shadows;
    core->getFrameBuffer().addElement(shadows);
    core->render();
    // Without an index the main picture is read, with index 0 the first added element, here the
    // shadows.
    float const lit = getMean(read(*core)).g, shadow = getMean(read(*core, 0)).g;
    EXPECT_GE(shadow, test.least) << test.name;
    // Light received plus light blocked must equal what the floor of albedo 0.5 would show with
    // nothing above it: 0.5 under the sky alone, 0.5 * (1 + 1) = 1 with the sun.
    EXPECT_NEAR(lit + shadow, 0.5f * (1 + test.sunlight), 0.005f) << test.name;
  }
}

TEST_F(LightTransportTest, NoMaterialReturnsMoreThanItGets) {
  // Both helpers let the caller change the defaults of a new material and return it as the common
  // interface, so that different kinds fit into one table.
  auto native = [](auto&& fill) {
    auto handle = makeEntity<NativeMtlHandle>();
    fill(handle->data);
    return EntityHolder<IMaterialHandle>(handle);
  };
  auto physical = [](auto&& fill) {
    auto handle = makeEntity<PhysicalMtlHandle>();
    fill(handle->data);
    return EntityHolder<IMaterialHandle>(handle);
  };
  Rgb const white(1, 1, 1);
  struct Case {
    char const* name;
    EntityHolder<IMaterialHandle> material;
    // The upper limit alone would be passed by a black material, so each case also states how much
    // must return. The bounds are lower where a material is expected to absorb or lose some light.
    float least;  // of the white light that must come back
  } cases[] = {
      {"mirror", native([&](auto& m) { m.reflect = MaterialMapSlot(white), m.fresnelIor = MaterialMapSlot(100.f); }),
       0.99f},
      {"rough mirror", native([&](auto& m) {
         m.reflect = MaterialMapSlot(white), m.fresnelIor = MaterialMapSlot(100.f),
         m.reflectGlossiness = MaterialMapSlot(0.2f);
       }),
       0.98f},
      {"polished white", native([&](auto& m) { m.diffuse = m.reflect = MaterialMapSlot(white); }), 0.99f},
      {"satin white", native([&](auto& m) {
         m.diffuse = m.reflect = MaterialMapSlot(white), m.reflectGlossiness = MaterialMapSlot(0.4f);
       }),
       0.98f},
      {"brushed", native([&](auto& m) {
         m.reflect = MaterialMapSlot(white), m.fresnelIor = MaterialMapSlot(100.f);
         m.reflectGlossiness = MaterialMapSlot(0.4f), m.anisotropy = MaterialMapSlot(0.9f);
       }),
       0.8f},
      {"glass", native([&](auto& m) { m.reflect = m.refract = MaterialMapSlot(white); }), 0.98f},
      {"frosted glass", native([&](auto& m) {
         m.reflect = m.refract = MaterialMapSlot(white), m.refractGlossiness = MaterialMapSlot(0.5f);
       }),
       0.85f},
      {"thin glass",
       native([&](auto& m) { m.reflect = m.refract = MaterialMapSlot(white), m.glassMode = GlassMode::ThinWalled; }),
       0.98f},
      {"dispersion", native([&](auto& m) {
         m.reflect = m.refract = MaterialMapSlot(white), m.abbeNumber = Optional<float>(20.f),
         m.glassMode = GlassMode::Traced;
       }),
       0.95f},
      {"too bright", native([&](auto& m) { m.diffuse = m.reflect = MaterialMapSlot(Rgb(3, 3, 3)); }), 0.95f},
      {"wax", native([&](auto& m) {
         m.sssDiffuse = m.sssScatterColor = MaterialMapSlot(white), m.sssAmount = MaterialMapSlot(1.f);
         m.sssRadius = MaterialMapSlot(0.1f);
       }),
       0.95f},
      {"small thing of skin", native([&](auto& m) {
         m.sssDiffuse = MaterialMapSlot(white), m.sssScatterColor = MaterialMapSlot(Rgb(1, 0.3f, 0.1f));
         m.sssAmount = MaterialMapSlot(1.f), m.sssRadius = MaterialMapSlot(1.f);
       }),
       0.95f},
      {"plastic",
       physical([&](auto& m) { m.baseColor = MaterialMapSlot(white), m.baseRoughness = MaterialMapSlot(0.3f); }),
       0.98f},
      {"metal", physical([&](auto& m) { m.baseColor = MaterialMapSlot(white), m.metalness = MaterialMapSlot(1.f); }),
       0.98f},
      {"gold", physical([&](auto& m) {
         m.metalness = MaterialMapSlot(1.f), m.metalReflectionMode = PhysicalMtlData::MetalReflection::Mode::ComplexIor;
       }),
       0.5f},
      {"varnish", physical([&](auto& m) {
         m.baseColor = MaterialMapSlot(white), m.coatingAmount = MaterialMapSlot(1.f),
         m.coatingRoughness = MaterialMapSlot(0.3f);
       }),
       0.97f},
      {"cloth", physical([&](auto& m) {
         m.baseColor = MaterialMapSlot(white), m.sheenAmount = MaterialMapSlot(1.f),
         m.sheenRoughness = MaterialMapSlot(0.5f);
       }),
       0.95f},
      {"physical glass", physical([&](auto& m) {
         m.refractionAmount = MaterialMapSlot(1.f), m.baseRoughness = MaterialMapSlot(0.f), m.refractionFlag = true;
       }),
       0.97f},
      {"skin", makeEntity<SkinMtlHandle>(), 0.2f},
      {"hair", makeEntity<HairMtlHandle>(), 0.02f},
      {"unsupported", makeEntity<UnsupportedMtlHandle>(), 0.01f},
      {"particle", makeEntity<ParticleMtlHandle>(), 0.98f},
  };
  for (Case const& c : cases) {
    Rgb mean = renderInFurnace(c.material);
    // The brightest channel counts, since a gain in a single colour is a gain too.
    EXPECT_LE(std::max({mean.r, mean.g, mean.b}), 1.01f) << c.name;
    EXPECT_GE(mean.g, c.least) << c.name;
    // Lamps and sky give the sphere the same light but reach the renderer as different kinds of
    // source, so a difference points to how they are sampled or weighted rather than to the
    // material. The pass count is repeated only to reach the last parameter.
    EXPECT_NEAR(renderInFurnace(c.material, 64, true).g, mean.g, 0.01f) << c.name << " among lamps";
  }
}

// A block of wax with a lamp above: down its side, where only light from inside comes, it gets darker without a sudden
// step, which would be seen as a line. A row of the picture shows half a radius.
TEST_F(LightTransportTest, TheGlowOfWaxRunsOut) {
  constexpr int ROWS = 8;
  core = createCore(ROWS, ROWS);
  core->getSettings().set(Setting::PassLimit, 1000);
  // The side of the block at z -5 is 40 units away, and the angle shows 2 units above and below
  // the centre. The 8 rows thus cover y -0.5 to -4.5 in steps of 0.5, and the top edge of the
  // block stays out of the picture.
  core->getScene().getCameraData().createPerspective(Pos(0, -2.5f, -45), Pos(0, -2.5f, 0), Dir(0, 1, 0),
                                                     2 * std::atan(2 / 40.f), Handedness::Left);
  auto wax = makeEntity<NativeMtlHandle>();
  wax->data.sssAmount = MaterialMapSlot(1.f);
  wax->data.sssDiffuse = wax->data.sssScatterColor = MaterialMapSlot(Rgb(1, 1, 1));
  wax->data.sssRadius = MaterialMapSlot(1.f);
  add(*core, makeBox({-5, -20, -5}, {5, 0, 5}), wax);
  // The lamp reaches only to z -4, behind the plane of the visible side at z -5, so it cannot
  // shine on that side directly.
  add(*core, makeQuad({0, 3, 0}, {4, 0, 0}, {0, 0, 4}), makeLight({10, 10, 10}));
  core->render();
  auto const image = read(*core);
  float above = 0;
  for (int row = 0; row < ROWS; ++row) {
    float light = 0;
    for (int x = 0; x < ROWS; ++x) light += image.data()[ROWS * row + x].g;
    if (row > 0) {
      // Whole rows are summed to lower the noise. Each must be darker than the one above but keep
      // more than 30 percent of it: the first check finds a glow that stops falling, the second a
      // sudden cut. The first row has nothing to be compared with.
      EXPECT_LT(light, above) << row;
      EXPECT_GT(light, above * 0.3f) << row;
    }
    above = light;
  }
}

// A room with everything that light can do: lamps, sky, mirrors, rough and clear glass, a thin leaf, mist.
class ElementsTest : public CoreTest {
 protected:
  ElementsTest() {
    core = createCore(24, 24);
    core->getSettings().set(Setting::PassLimit, 8);
    addFloorAndLight(*core);
    core->getScene().setEnvironment(ColorOrMap(Rgb(0.3f, 0.4f, 0.6f)), OpaqueHandle());
    // One material with diffuse, mirrored, refracted and translucent shares as well as partial
    // opacity, so that the separate component elements all have something to show.
    auto mixed = makeEntity<NativeMtlHandle>();
    mixed->data.diffuse = MaterialMapSlot(Rgb(0.6f, 0.3f, 0.2f));
    mixed->data.reflect = MaterialMapSlot(Rgb(1, 1, 1));
    mixed->data.refract = MaterialMapSlot(0.5f);
    mixed->data.translucencyFraction = MaterialMapSlot(0.4f);
    mixed->data.translucency = MaterialMapSlot(Rgb(0.2f, 0.7f, 0.2f));
    mixed->data.reflectGlossiness = MaterialMapSlot(0.7f);
    mixed->data.common.edit()->opacity = MaterialMapSlot(0.8f);
    AffineTm raised;
    raised.m[1][3] = 1;
    add(*core, makeEntity<SphereObject>(), mixed, raised);
    auto mist = makeEntity<NativeMtlHandle>();
    // With opacity 0 the surface itself does not show, which leaves the medium inside as the
    // sphere's contribution.
    mist->data.common.edit()->opacity = MaterialMapSlot(0.f);
    auto medium = makeEntity<SimpleMediumParams>();
    medium->data.attenuationColor = MaterialMapSlot(0.5f);
    medium->data.scatteringAlbedo = MaterialMapSlot(0.8f);
    medium->data.attenuationDist = 2;
    mist->data.medium = EntityHolder<IMediumParams>(medium);
    AffineTm aside;
    aside.m[0][3] = -2;
    add(*core, makeEntity<SphereObject>(), mist, aside);
    AffineTm before = raised;
    before.m[0][3] = 1;
    before.m[2][3] = -2;
    add(*core, makeEntity<SphereObject>(), makeClearGlass(), before);
  }
  // The diffuse colour is set to black so that light is either mirrored or refracted. The last
  // test relies on the white reflection colour.
  static EntityHolder<IMaterialHandle> makeClearGlass() {
    auto glass = makeEntity<NativeMtlHandle>();
    glass->data.diffuse = MaterialMapSlot(Rgb());
    glass->data.reflect = glass->data.refract = MaterialMapSlot(Rgb(1, 1, 1));
    return glass;
  }

  // The place in the order of calls becomes the index by which the element is read later.
  template<class Fill> void addElement(RenderElementType type, Fill const& fill) {
    RenderElementData element;
    element.elementType = type;
    fill(element);
    core->getFrameBuffer().addElement(element);
  }
  // Pixel by pixel.
  void expectElementsAddUpToBeauty() {
    core->render();
    auto beauty = read(*core);
    // The size has to match the 24 by 24 core made in the constructor.
    std::vector<Rgb> sums(24 * 24);
    for (int pass = 0; pass < core->getFrameBuffer().getElementCount(); ++pass) {
      auto image = read(*core, pass);
      // An element that stays black would not disturb the sum if its light were counted in another
      // one, so each must hold some light.
      EXPECT_GT(getMean(image).g, 0) << pass;
      for (size_t i = 0; i < sums.size(); ++i) sums[i] = sums[i] + image.data()[i];
    }
    for (size_t i = 0; i < sums.size(); ++i) {
      Rgb expected = beauty.data()[i];
      EXPECT_NEAR(sums[i].r, expected.r, 1e-4f + expected.r * 1e-3f) << i;
      EXPECT_NEAR(sums[i].b, expected.b, 1e-4f + expected.b * 1e-3f) << i;
    }
  }
};

TEST_F(ElementsTest, ComponentsAddUpToBeauty) {
  struct Pass {
    bool direct, indirect;
    // The passes split the light without overlap: component 0 once for direct and once for
    // indirect light, components 1 to 3 with both together. Emission and the two volumetric parts
    // follow as elements of their own. A share selected twice or left out would spoil the sum.
    int component;
  } const passes[] = {{true, false, 0}, {false, true, 0}, {true, true, 1}, {true, true, 2}, {true, true, 3}};
  for (Pass const& pass : passes)
    addElement(RenderElementType::Components, [&](RenderElementData& element) {
      auto components = element.components.edit();
      BsdfCompSelector selector;
      selector.on[pass.component] = true;
      if (pass.direct) components->directIncluded = selector;
      if (pass.indirect) components->indirectIncluded = selector;
    });
  addElement(RenderElementType::Components,
             [](RenderElementData& element) { element.components.edit()->emissionIncluded = true; });
  addElement(RenderElementType::Components, [](RenderElementData& element) {
    auto components = element.components.edit();
    components->volumetricDirectIncluded = true;
    components->volumetricIndirectIncluded = true;
  });
  expectElementsAddUpToBeauty();
}

TEST_F(ElementsTest, LightGroupsAddUpToBeauty) {
  // Only the address matters: it is the handle that ties the lamp added to the scene to the
  // element that selects it.
  int lamp = 0;
  AffineTm placed;
  placed.m[0][0] = placed.m[1][1] = placed.m[2][2] = 0.2f;
  placed.m[0][3] = 1.5f;
  placed.m[1][3] = 1.5f;
  add(*core, makeEntity<SphereObject>(), makeLight({20, 5, 2}), placed, OpaqueHandle(&lamp));
  addElement(RenderElementType::LightSelect, [&](RenderElementData& element) {
    element.lightSelect.edit()->includedNodes.appendItem(OpaqueHandle(&lamp));
  });
  addElement(RenderElementType::LightSelect, [](RenderElementData& element) {
    // The empty handle is the one the constructor gave the environment, so this element selects
    // the sky.
    element.lightSelect.edit()->includedEnvironments.appendItem(OpaqueHandle());
  });
  // Takes the light no other element names, such as that of the lamp which came with the floor.
  addElement(RenderElementType::LightSelect,
             [](RenderElementData& element) { element.lightSelect.edit()->includeRest = true; });
  expectElementsAddUpToBeauty();
}

// Its white colour leaves the light as it is, and the floor behind has no highlights.
TEST_F(ElementsTest, RawReflectionsOfClearGlassAreAllThatItMirrors) {
  // Replaces the room built by the constructor, because its other spheres would add reflections
  // that are not the clear glass's own.
  core = createCore(24, 24);
  core->getSettings().set(Setting::PassLimit, 64);
  addFloorAndLight(*core);
  core->getScene().setEnvironment(ColorOrMap(Rgb(1, 1, 1)), OpaqueHandle());
  add(*core, makeEntity<SphereObject>(), makeClearGlass());
  addElement(RenderElementType::RawComponent,
             [](RenderElementData& element) { element.rawComponent.edit()->type = BsdfComp::reflect; });
  addElement(RenderElementType::Components, [](RenderElementData& element) {
    BsdfCompSelector selector;
    selector.on[int(BsdfComp::reflect)] = true;
    auto components = element.components.edit();
    components->directIncluded = components->indirectIncluded = selector;
  });
  core->render();
  float const mirrored = getMean(read(*core, 1)).g;
  EXPECT_GT(mirrored, 0);
  // Element 0 holds the raw reflection, element 1 the reflection with its colour applied. With a
  // colour of white the two must agree, here to 1 percent of the mean.
  EXPECT_NEAR(getMean(read(*core, 0)).g, mirrored, mirrored * 0.01f);
}

}
}
