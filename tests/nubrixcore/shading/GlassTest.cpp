/*
 * Renders glass in surroundings whose brightness is known, so that the right answer follows from
 * the conservation of light. Before a sky of 1, clear or frosted glass that swallows nothing
 * should look about as bright as the sky: more means that light was counted twice, less that some
 * was lost. One helper renders a sphere for two of the tests; the others build their scenes
 * themselves, with a floor, a pane or two boxes that touch.
 */
#include "../CoreFixture.h"

namespace Kestal::Nubrix {
namespace {

class GlassTest : public CoreTest {
 protected:
  // A sphere of glass that shows its rim, before an even sky of 1.
  BitmapImpl<Rgb, false> renderBeforeSky(EntityHolder<IMaterialHandle> glass, int passes = 2048) {
    // The loops over pixels in the tests count on this size of 12 x 12.
    auto target = createCore(12, 12);
    target->getSettings().set(Setting::PassLimit, passes);
    target->getScene().getCameraData().createPerspective(Pos(0, 0, -6), Pos(0, 0, 0), Dir(0, 1, 0), 0.4f,
                                                         Handedness::Left);
    target->getScene().setEnvironment(ColorOrMap(Rgb(1, 1, 1)), OpaqueHandle());
    add(*target, makeEntity<SphereObject>(), std::move(glass));
    target->render();
    return read(*target);
  }
};

// Rays that total reflection keeps inside must not bring light that shadow rays have brought already.
TEST_F(GlassTest, FrostedGlassIsNowhereBrighterThanTheSky) {
  auto native = makeEntity<NativeMtlHandle>();
  native->data.reflect = native->data.refract = MaterialMapSlot(Rgb(1, 1, 1));
  native->data.reflectGlossiness = native->data.refractGlossiness = MaterialMapSlot(0.7f);
  auto physical = makeEntity<PhysicalMtlHandle>();
  physical->data.refractionAmount = MaterialMapSlot(1.f);
  physical->data.baseRoughness = MaterialMapSlot(0.3f);
  struct Case {
    char const* name;
    EntityHolder<IMaterialHandle> glass;
  } const cases[] = {{"native", native}, {"physical", physical}};
  for (Case const& c : cases) {
    auto const image = renderBeforeSky(c.glass);
    // The limit holds for single pixels, since an excess at the rim would hardly show in the mean.
    // The mean below it keeps a dark ball from passing.
    for (int i = 0; i < 12 * 12; ++i) EXPECT_LT(image.data()[i].g, 1.03f) << c.name << ", pixel " << i;
    EXPECT_GT(getMean(image).g, 0.85f) << c.name;
  }
}

// Where shadow rays go straight through a ball, a white floor in a white sky must not get more than all light.
TEST_F(GlassTest, FrostedGlassSendsLightBack) {
  for (float roughness : {0.3f, 0.5f, 0.7f}) {
    auto target = createCore(4, 4);
    target->getSettings().set(Setting::PassLimit, 4000);
    target->getSettings().set(Setting::Caustics, true);
    // The narrow view passes the ball and meets the floor under its overhang, 0.8 from the point
    // where it almost rests.
    target->getScene().getCameraData().createPerspective(Pos(0, 4, -4), Pos(0, 0, -0.8f), Dir(0, 1, 0), 0.05f,
                                                         Handedness::Left);
    target->getScene().setEnvironment(ColorOrMap(EntityHolder<IMap>(makeEntity<MappedSky>())), OpaqueHandle());
    add(*target, makeQuad({}, {0, 0, 50}, {50, 0, 0}), makeDiffuse({1, 1, 1}));
    auto glass = makeEntity<PhysicalMtlHandle>();
    glass->data.refractionAmount = MaterialMapSlot(1.f);
    glass->data.baseRoughness = MaterialMapSlot(roughness);
    AffineTm place;
    // A ball of radius 1 hangs 0.01 above the floor, so the two surfaces don't coincide.
    place.m[1][3] = 1.01f;
    add(*target, makeEntity<SphereObject>(), glass, place);
    target->render();
    // Floor, glass and sky swallow nothing, so however often light goes to and fro, the floor must
    // show the sky's brightness of 1.
    EXPECT_NEAR(getMean(read(*target)).g, 1, 0.025f) << roughness;
  }
}

// One sample that brings the light of a hundred is a speckle that stays for long.
TEST_F(GlassTest, FrostedGlassHasNoSpeckles) {
  struct {
    float roughness;
    bool isThin;
  } const CASES[] = {{0.1f, true}, {0.4f, false}, {0.7f, false}};
  for (auto const& test : CASES) {
    auto glass = makeEntity<PhysicalMtlHandle>();
    glass->data.refractionAmount = MaterialMapSlot(1.f);
    glass->data.baseRoughness = MaterialMapSlot(test.roughness);
    glass->data.thinWalled = test.isThin;
    auto const image = renderBeforeSky(glass, 64);
    // Among 64 samples, a single one of brightness 100 adds about 1.6 to its pixel and breaks the
    // bound, while ordinary noise stays within it.
    for (int i = 0; i < 12 * 12; ++i) EXPECT_NEAR(image.data()[i].g, 1, 0.5) << test.roughness << ", pixel " << i;
  }
}

// Only some samples follow what a clear pane mirrors faintly. They bring all of its light, and coverage knows no
// chance.
TEST_F(GlassTest, ClearGlassSendsOnAllLightAndCoversEvenly) {
  auto glass = makeEntity<PhysicalMtlHandle>();
  glass->data.refractionAmount = MaterialMapSlot(1.f);
  glass->data.thinWalled = true;
  auto target = createCore(12, 12);
  target->getSettings().set(Setting::PassLimit, 1024);
  target->getScene().getCameraData().createPerspective(Pos(0, 0, -6), Pos(0, 0, 0), Dir(0, 1, 0), 0.2f,
                                                       Handedness::Left);
  target->getScene().setEnvironment(ColorOrMap(Rgb(1, 1, 1)), OpaqueHandle());
  // Wider than the view at this distance, so no pixel sees past the pane.
  add(*target, makeQuad({}, {2, 0, 0}, {0, 2, 0}), glass);
  target->render();
  EXPECT_NEAR(getMean(read(*target)).g, 1, 0.005);
  // Layer -2 holds the coverage.
  auto const alpha = read(*target, -2);
  // A clear surface with an index of 1.5, seen straight on, mirrors (0.5 / 2.5)² = 0.04. Only this
  // share covers the background, and it has to be right in single pixels, not just on average.
  for (int i = 0; i < 12 * 12; ++i) EXPECT_NEAR(alpha.data()[i].g, 0.04f, 0.003) << i;
}

// Two surfaces lie in one place then: it must not be chance which of them light meets.
TEST_F(GlassTest, ThingsThatTouchLookAsIfPushedTogether) {
  auto const makeGlass = [](float ior, bool isTraced) {
    auto glass = makeEntity<PhysicalMtlHandle>();
    glass->data.refractionAmount = MaterialMapSlot(1.f);
    glass->data.baseRoughness = MaterialMapSlot(0.f);
    glass->data.baseIor = MaterialMapSlot(ior);
    glass->data.refractionFlag = isTraced;
    return glass;
  };
  auto const red = makeGlass(1.33f, false);
  red->data.refractionColor = MaterialMapSlot(Rgb(0.8f, 0.2f, 0.2f));
  auto const fog = makeEntity<NativeMtlHandle>();
  // The surface itself vanishes and leaves only the medium inside the box.
  fog->data.common.edit()->opacity = MaterialMapSlot(0.f);
  auto medium = makeEntity<SimpleMediumParams>();
  medium->data.attenuationColor = MaterialMapSlot(0.5f);
  // Half of the light is left after 2 units, so about 0.71 after the box's height of 1.
  medium->data.attenuationDist = 2;
  fog->data.medium = EntityHolder<IMediumParams>(medium);
  EntityHolder<IMaterialHandle> const white = makeDiffuse({0.8f, 0.8f, 0.8f}), glass = makeGlass(1.5f, false),
                                      traced = makeGlass(1.5f, true);
  struct {
    char const* name;
    EntityHolder<IMaterialHandle> below, above;
    // The last case moves the camera into the upper box, which reaches from -1 to 1 sideways and
    // from 0 to 1 in height. Its paths begin inside the glass.
    Pos camera = Pos(0, 3, -5);
  } const CASES[] = {{"glass on a floor", white, glass},
                     {"traced glass on a floor", white, traced},
                     {"red water in glass", glass, red},
                     {"fog on a floor", white, fog},
                     {"a camera in glass", white, traced, Pos(0, 0.9f, -0.9f)}};
  for (auto const& test : CASES) {
    // Indexed by isPushed: first the boxes that touch, then those that overlap.
    Rgb means[2];
    for (bool const isPushed : {false, true}) {
      auto target = createCore(24, 24);
      target->getSettings().set(Setting::PassLimit, 512);
      target->getSettings().set(Setting::Caustics, true);
      target->getScene().getCameraData().createPerspective(test.camera, Pos(0, 0, 0.2f), Dir(0, 1, 0), 0.25f,
                                                           Handedness::Left);
      target->getScene().setEnvironment(ColorOrMap(Rgb(1, 1, 1)), OpaqueHandle());
      AffineTm place;
      // Without the push, the top of the lower box and the bottom of the upper one both lie at
      // height 0. Sinking the upper one by 0.001 gives the surfaces a definite order and changes
      // hardly anything else.
      place.m[1][3] = isPushed ? -0.001f : 0;
      add(*target, makeBox({-2, -1, -2}, {2, 0, 2}), test.below);
      add(*target, makeBox({-1, 0, -1}, {1, 1, 1}), test.above, place);
      target->render();
      means[isPushed] = getMean(read(*target));
    }
    // The pushed scene is the reference, as its surfaces don't coincide.
    EXPECT_NEAR(means[0].g, means[1].g, means[1].g * 0.01f) << test.name;
  }
}

}
}
