/*
 * Checks what a shadow catcher shows, in colour and alpha, for shadows, reflections, indirect
 * light and the ways to project its picture. The fixture puts one catcher on a floor and looks at
 * the origin at 45 degrees. Tests change the catcher's data between renderings, and expectPicture
 * renders again and compares both the mean colour and the alpha. The catcher is shared by the
 * steps of a test, so settings made in one step hold in the next until they are changed.
 */
#include "../CoreFixture.h"

namespace Kestal::Nubrix {
namespace {

// What a picture shows in the direction of a ray, and nothing on a surface.
class Panorama : public EntityClass<Panorama, IMap> {
 public:
  RgbAlpha evalColorImpl(IShadeContext const& context, MapCache*) const override {
    Dir const direction = context.getRay().direction;
    // Tells a lookup along a ray from one on a surface, which gets black. This is how the test of
    // the projection modes can see which of the two was made.
    bool const isSeen = context.getHitType() == HitType::Environment;
    // The camera looks down towards negative x, so without abs both components would be negative
    // colours.
    return {isSeen ? Rgb(std::abs(direction.x), std::abs(direction.y), 0) : Rgb(), 1};
  }
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override { return {}; }
  Dir evalBumpImpl(IShadeContext const&, MapCache*) const override { return {}; }
  void prepareForRendering() const override {}
};

// As bright all around as a colour.
class EvenMap : public EntityClass<EvenMap, IMap> {
 public:
  RgbAlpha evalColorImpl(IShadeContext const&, MapCache*) const override { return {Rgb(1, 1, 1), 1}; }
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override { return {}; }
  Dir evalBumpImpl(IShadeContext const&, MapCache*) const override { return {}; }
  void prepareForRendering() const override {}
};

// One point of a floor that stands for a photograph, looked at from the side.
class ShadowCatcherTest : public CoreTest {
 protected:
  ShadowCatcherTest() {
    core = createCore(4, 4);
    core->getSettings().set(Setting::PassLimit, 256);
    core->getScene().getCameraData().createPerspective(Pos(3, 3, 0), Pos(0, 0, 0), Dir(0, 1, 0), 0.01f,
                                                       Handedness::Left);
    // The catcher exists already, as member initializers run before this body, even for members
    // declared further down.
    catcher->data.projectionMap = MaterialMapSlot(PHOTOGRAPH);
    add(*core, makeQuad({}, {0, 0, 5}, {5, 0, 0}), catcher);
  }
  // The address of the key tells suns apart, its value is not used. Two suns at once need two
  // keys, which is what first and second are for.
  void addSun(int& key, Dir const& direction, float strength) {
    Sun sun;
    sun.colorMode = Sun::ColorMode::constantWhite;
    sun.dirToSun = direction;
    sun.colorMultiplier = Rgb(strength, strength, strength);
    core->getScene().setSun(sun, OpaqueHandle(&key));
  }
  void addSky() { core->getScene().setEnvironment(ColorOrMap(Rgb(1, 1, 1)), OpaqueHandle()); }
  // Hides the origin from a sun straight above, yet not from the camera, whose ray is at x = 1 at
  // this height while the cover ends at 0.5. Being black, it sends no light to the floor.
  void addCover() { add(*core, makeQuad({0, 1, 0}, {0, 0, 0.5f}, {0.5f, 0, 0}), makeDiffuse({})); }
  void makeMirror() {
    catcher->data.reflectionColor = MaterialMapSlot(Rgb(1, 1, 1));
    catcher->data.reflectionIor = MaterialMapSlot(100.f);
    catcher->data.reflectionValue = MaterialMapSlot(1.f);
  }
  void expectPicture(Rgb const& light, float alpha, char const* what, float tolerance = 1e-3f) {
    core->render();
    Rgb const shown = getMean(read(*core));
    EXPECT_NEAR(shown.r, light.r, tolerance) << what;
    EXPECT_NEAR(shown.g, light.g, tolerance) << what;
    EXPECT_NEAR(shown.b, light.b, tolerance) << what;
    // The alpha is read from the buffer with index -2, separately from the colour.
    EXPECT_NEAR(getMean(read(*core, -2)).g, alpha, tolerance) << what << ", alpha";
  }

  // The three channels differ, so a mix-up between them would show.
  static constexpr Rgb PHOTOGRAPH{0.2f, 0.4f, 0.6f};
  EntityHolder<ShadowCatcherMtlHandle> catcher = makeEntity<ShadowCatcherMtlHandle>();
  int first = 0, second = 0;
};

TEST_F(ShadowCatcherTest, ShadowsDarkenThePhotograph) {
  using Shading = ShadowCatcherMtlData::ShadingMode;
  addSun(first, {0, 1, 0}, 1);
  expectPicture(PHOTOGRAPH, 1, "no shadow");
  catcher->data.projectionMap = MaterialMapSlot();
  expectPicture({}, 0, "nothing to see");
  addCover();
  // Scales the shadow: a point that gets no light at all is darkened by half only, so red falls
  // from 0.2 to 0.1.
  catcher->data.floatOption = 0.5f;
  expectPicture({}, 0.5f, "the shadow alone, at half strength");
  catcher->data.projectionMap = MaterialMapSlot(PHOTOGRAPH);
  expectPicture(PHOTOGRAPH * 0.5f, 1, "shadow on the photograph");
  // The colour stays as it was, but the alpha now holds the strength of the shadow instead of 1.
  catcher->data.shadingMode = Shading::Alpha;
  expectPicture(PHOTOGRAPH * 0.5f, 0.5f, "its alpha");
}

// A shadow is as dark as the part of the light that is missing.
TEST_F(ShadowCatcherTest, ShadowsCountByTheirLight) {
  addSun(first, {0, 1, 0}, 3);
  // At 45 degrees a strength of sqrt(2) arrives as sqrt(2) * sqrt(0.5) = 1. The cover takes the 3
  // of the first sun and leaves this 1, a quarter of the light. The slanted ray is at z = 1 when
  // it reaches the cover's height and passes beside it.
  addSun(second, {0, std::sqrt(0.5f), std::sqrt(0.5f)}, std::sqrt(2.f));  // as bright as one from above
  addCover();
  expectPicture(PHOTOGRAPH * 0.25f, 1, "the stronger of two suns", 0.02f);

  core->getScene().clear();
  addSky();
  // Clearing took the floor away as well, so it is added again with the same catcher and its
  // settings.
  add(*core, makeQuad({}, {0, 0, 5}, {5, 0, 0}), catcher);
  // A black wall just beside the point, 1000 high, which hides the half of the sky with negative
  // x. The camera is on the other side.
  add(*core, makeQuad({-0.1f, 500, 0}, {0, 500, 0}, {0, 0, 500}), makeDiffuse({}));
  expectPicture(PHOTOGRAPH * 0.5f, 1, "half of the sky", 0.02f);

  // Samples for surfaces would nearly all go to the sun here.
  core->getScene().clear();
  core->getScene().setEnvironment(ColorOrMap(EntityHolder<IMap>(makeEntity<EvenMap>())), OpaqueHandle());
  addSun(first, {0, 1, 0}, 3 * float(M_PI) / 121);
  add(*core, makeQuad({}, {0, 0, 5}, {5, 0, 0}), catcher);
  // Just large enough to hide the sun. Its area of 0.01 at height 1 takes only about 0.01 / pi, or
  // 0.3 percent, of the sky's light, well within the tolerance.
  add(*core, makeQuad({0, 1, 0}, {0, 0, 0.05f}, {0.05f, 0, 0}), makeDiffuse({}));
  expectPicture(PHOTOGRAPH * 0.25f, 1, "a sun beside a sky of a third of its light", 0.02f);
}

// A photograph that is lit like a surface takes the light that objects beside it send on, if it is told to.
TEST_F(ShadowCatcherTest, ObjectsMayLightThePhotograph) {
  addSun(first, {std::sqrt(0.5f), std::sqrt(0.5f), 0}, 1);
  catcher->data.shadingMode = ShadowCatcherMtlData::ShadingMode::Lighting;
  auto const getLight = [&](bool takesIndirect) {
    catcher->data.boolOption = takesIndirect;
    core->render();
    return getMean(read(*core)).g;
  };
  float const alone = getLight(false);
  // A white wall that faces the sun and the point. It stands on the side away from the sun, so it
  // casts no shadow on the point and can change the result only by the light it sends on.
  add(*core, makeQuad({-1, 1, 0}, {0, 1, 0}, {0, 0, 2}), makeDiffuse({1, 1, 1}));
  EXPECT_NEAR(getLight(false), alone, 0.01f * alone);
  EXPECT_GT(getLight(true), 1.1f * alone);
}

TEST_F(ShadowCatcherTest, ReflectionsShowWhatIsNotOnThePhotograph) {
  addSky();
  makeMirror();
  expectPicture(PHOTOGRAPH, 1, "what is around is on the photograph");
  catcher->data.overrideEnvironment = true;
  catcher->data.environmentMap = MaterialMapSlot(Rgb(0, 1, 0));
  expectPicture({0, 1, 0}, 1, "surroundings of its own", 0.02f);

  catcher->data.overrideEnvironment = false;
  catcher->data.projectionMap = MaterialMapSlot();
  expectPicture({1, 1, 1}, 0, "the sky behind it");
  auto object = makeEntity<EmissiveMtlHandle>();
  EmissionData emission;
  emission.color = MaterialMapSlot(Rgb(0, 0, 1));
  // Stands where the mirrored ray goes: from (3, 3, 0) by way of the origin to (-3, 3, 0).
  add(*core, makeQuad({-3, 3, 0}, {0, 0.5f, 0}, {0, 0, 0.5f}), object);
  for (bool const isLamp : {true, false}) {
    emission.emissive = !isLamp;
    // The emission is held by value, so it has to be assigned again after each change of emissive.
    object->data.emission = emission;
    expectPicture(isLamp ? Rgb(1, 1, 1) : Rgb(0, 0, 1), isLamp ? 0 : 1, isLamp ? "a lamp" : "an object", 0.02f);
  }
}

TEST_F(ShadowCatcherTest, PicturesAreSeenAsIfItWereNotThere) {
  using Projection = ShadowCatcherMtlData::ProjectMode;
  catcher->data.projectionMap = MaterialMapSlot(Rgb(), makeEntity<Panorama>());
  Rgb const behind(std::sqrt(0.5f), std::sqrt(0.5f), 0);
  for (Projection const projection : {Projection::Screen, Projection::Environment, Projection::Surface}) {
    catcher->data.projectMode = projection;
    expectPicture(projection == Projection::Surface ? Rgb() : behind, 1, "to the camera");
  }

  // A mirror before the point: the camera sees the floor in it.
  catcher->data.projectionMap = MaterialMapSlot(PHOTOGRAPH);
  auto mirror = makeEntity<NativeMtlHandle>();
  mirror->data.reflect = MaterialMapSlot(1.f);
  mirror->data.fresnelIor = MaterialMapSlot(100.f);
  // Stands across the camera's ray at (1, 1, 0) and turns it back towards positive x, so it meets
  // the floor at (2, 0, 0). The projection mode is still Surface, the last one of the loop.
  add(*core, makeQuad({1, 1, 0}, {0, 0.3f, 0}, {0, 0, 0.3f}), mirror);
  expectPicture(PHOTOGRAPH, 1, "in a mirror", 0.02f);
}

}
}
