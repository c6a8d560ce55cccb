/*
 * Renders small scenes with media whose density, glow or scattering is checked against values
 * worked out by hand. RoundFog turns a function of the radius into a map, makeFog wraps it in a
 * slot, and makeMaterial puts the medium into a ball without a visible surface. Tests set the sky,
 * camera and objects on the shared core, then compare the mean of the picture with an integral
 * such as exp(-2). Scenes that are built anew are cleared first and filled afterwards, since sky
 * and objects have to be set again.
 */
#include "../CoreFixture.h"
#include "nubrixcore/LightShader.h"
#include "tintora/SkyMap.h"

namespace Kestal::Nubrix {
namespace {

constexpr float DISTANCE = 0.7f;

// The share of light that a length of DISTANCE lets pass where the extinction depends on the radius.
class RoundFog : public EntityClass<RoundFog, IMap> {
 public:
  // Has to be set before the first lookup, because evalMonoImpl calls it without a check. It is a
  // plain function pointer, so lambdas given to makeFog must not capture anything.
  float (*getExtinction)(float radius) = nullptr;
  RgbAlpha evalColorImpl(IShadeContext const& context, MapCache* cache) const override {
    float const share = evalMonoImpl(context, cache).value;
    return {Rgb(share, share, share), 1};
  }
  MonoAlpha evalMonoImpl(IShadeContext const& context, MapCache*) const override {
    // The position is local so that the fog moves with its ball. For the ball at height 1.5 in
    // ShadowsFollowMapsToo, world positions would make the radius run from 0.5 to 2.5, and 3r²
    // would add up to 15.5 instead of 2.
    Pos const p = context.getLocalPosition();
    // Media take a colour that is left after attenuationDist, not an extinction. As that distance
    // is DISTANCE too, the two cancel: an extinction of 3 at radius 1 is given as exp(-2.1), about
    // 0.12, and stands for 3 again.
    return {std::exp(-getExtinction(getLength(p)) * DISTANCE), 1};
  }
  Dir evalBumpImpl(IShadeContext const&, MapCache*) const override { return {}; }
  void prepareForRendering() const override {}
};

MaterialMapSlot makeFog(float (*getExtinction)(float radius)) {
  auto const map = makeEntity<RoundFog>();
  map->getExtinction = getExtinction;
  return {Rgb(1, 1, 1), EntityHolder<IMap>(map)};
}
// Along a diameter of the unit ball it adds up to 2.
MaterialMapSlot getDenserOutside() {
  return makeFog([](float radius) { return 3 * radius * radius; });
}

// A ball without a surface, filled by a medium that changes from its middle outwards.
class MediaTest : public CoreTest {
 protected:
  MediaTest() {
    core = createCore(4, 4);
    core->getSettings().set(Setting::PassLimit, 256);
  }
  // The narrow default view makes all 16 pixels look along nearly the same line, so their mean can
  // stand for a single ray.
  void lookAt(Pos const& from, Pos const& to, float fieldOfView = 0.01f) {
    core->getScene().getCameraData().createPerspective(from, to, Dir(0, 1, 0), fieldOfView, Handedness::Left);
  }
  template<class Fill> static EntityHolder<IMaterialHandle> makeMaterial(Fill const& fill) {
    auto medium = makeEntity<SimpleMediumParams>();
    medium->data.mappingMode = SimpleMediumParams::TextureMappingMode::Mapping3D;
    medium->data.stepSize = 0.f;
    // The caller's changes come last, so they can replace the defaults above, as tests do with
    // stepSize and mappingMode.
    fill(medium->data);
    auto material = makeEntity<NativeMtlHandle>();
    material->data.diffuse = MaterialMapSlot(Rgb());
    material->data.common.edit()->opacity = MaterialMapSlot(0.f);
    material->data.medium = EntityHolder<IMediumParams>(medium);
    return material;
  }
  template<class Fill> void addBall(Pos const& centre, Fill const& fill) {
    AffineTm place;
    place.m[0][3] = centre.x, place.m[1][3] = centre.y, place.m[2][3] = centre.z;
    add(*core, makeEntity<SphereObject>(), makeMaterial(fill), place);
  }
  static void makeDenserOutside(SimpleMediumParams::MediumParamsData& medium) {
    medium.attenuationColor = getDenserOutside();
    medium.attenuationDist = DISTANCE;
  }
  void setSky(Rgb const& color) { core->getScene().setEnvironment(ColorOrMap(color), OpaqueHandle()); }
  Rgb render() {
    core->render();
    return getMean(read(*core));
  }
};

TEST_F(MediaTest, MapsAreFollowedThroughTheObject) {
  struct Case {
    // Longer steps follow the map less closely, so the longest one is allowed a larger error.
    float stepSize, tolerance;
  };
  for (Case const& c : {Case{0, 0.002f}, Case{0.1f, 0.002f}, Case{0.4f, 0.01f}}) {
    core->getScene().clear();
    setSky({1, 1, 1});
    lookAt({3, 3, 0}, {});
    addBall({}, [&](auto& medium) { makeDenserOutside(medium), medium.stepSize = c.stepSize; });
    EXPECT_NEAR(render().g, std::exp(-2.f), c.tolerance) << c.stepSize;
  }
}

// Fog around the camera hides the sky, however far the rays go; light that may scatter on its way passes as much.
TEST_F(MediaTest, MapsAreFollowedTowardsTheSky) {
  setSky({1, 1, 1});
  core->getSettings().set(Setting::PassLimit, 256);
  lookAt({}, {1, 0, 0});
  struct Case {
    // With an albedo of 1e-4 almost nothing is scattered, so the expected value stays exp(-1),
    // about 0.37. Only the noise differs, hence the wider tolerance.
    float albedo, tolerance;
  };
  for (Case const& c : {Case{0, 2e-4f}, Case{1e-4f, 0.005f}}) {
    core->getScene().setGlobalMedium(makeMaterial([&](auto& medium) {
      medium.attenuationColor = makeFog([](float radius) { return std::exp(-radius); });
      medium.attenuationDist = DISTANCE;
      medium.scatteringAlbedo = MaterialMapSlot(Rgb(c.albedo, c.albedo, c.albedo));
      medium.stepSize = 0.05f;
    }));
    EXPECT_NEAR(render().g, std::exp(-1.f), c.tolerance) << c.albedo;
  }
}

// What its surface would show cannot be known in there.
TEST_F(MediaTest, CamerasInsideSeeTheMaps) {
  setSky({1, 1, 1});
  lookAt({}, {1, 0, 0});
  auto const fill = [](auto& medium) {
    makeDenserOutside(medium);
    medium.mappingMode = SimpleMediumParams::TextureMappingMode::Mapping2D;
  };
  addBall({}, fill);
  // From the middle the rays cross one radius, where 3r² adds up to 1, half of what a diameter
  // gives.
  EXPECT_NEAR(render().g, std::exp(-1.f), 0.01f) << "in a ball";
  core->getScene().clear();
  setSky({1, 1, 1});
  core->getScene().setGlobalMedium(makeMaterial([&](auto& medium) {
    fill(medium);
    // This must follow fill, which sets the denser map. Without a ball to end it, 3r² would grow
    // without limit and hide the sky completely.
    medium.attenuationColor = makeFog([](float radius) { return std::exp(-radius); });
  }));
  EXPECT_NEAR(render().g, std::exp(-1.f), 0.003f) << "in the fog of the scene";
}

// A black wall and the sky above it, through haze that lets nothing pass.
TEST_F(MediaTest, HazeFadesIntoTheSky) {
  auto const sky = makeEntity<SkyMap>();
  sky->data.dirUp = Dir(0, 1, 0);
  sky->data.sun.dirTo = Dir(0.6f, 0.8f, 0);
  sky->data.multiplier = 0.01f;
  sky->data.prg.enableVolumeShader = true;
  add(*core, makeQuad({0, 0, 10}, {0, 1, 0}, {5, 0, 0}), makeDiffuse({0, 0, 0}));
  core->getScene().setEnvironment(ColorOrMap(EntityHolder<IMap>(sky)), OpaqueHandle());
  // The wall ends at height 1. This view passes just above its edge and the next one, at 0.99,
  // just below, so the field of view is a tenth of the usual one to keep either picture from
  // showing both sides.
  lookAt({}, {0, 1.01f, 10}, 1e-3f);
  Rgb const horizon = render();
  // The later checks are relative to this colour and would mean little if it were black.
  EXPECT_GT(horizon.g, 0.01f);
  lookAt({}, {0, 0.99f, 10}, 1e-3f);
  EXPECT_EQ(render().g, 0);
  sky->data.prg.volumeShaderScale = 1e6f;
  core->getScene().setAtmosphere(IVolumeShader::createAtmosphericShader(sky));
  Rgb const faded = render();
  EXPECT_NEAR(faded.r, horizon.r, 0.01f * horizon.r);
  EXPECT_NEAR(faded.b, horizon.b, 0.01f * horizon.b);
  // The wall reaches down to -1, so this view still ends on it and not in the sky beneath.
  lookAt({}, {0, -0.5f, 10});
  Rgb const low = render();
  EXPECT_GT(low.g, 0.8f * horizon.g) << "below the horizon";
}

TEST_F(MediaTest, ShadowsFollowMapsToo) {
  add(*core, makeQuad({}, {0, 0, 5}, {5, 0, 0}), makeDiffuse({0.5f, 0.5f, 0.5f}));
  lookAt({3, 3, 0}, {});
  Sun sun;
  sun.colorMode = Sun::ColorMode::constantWhite;
  sun.dirToSun = Dir(0, 1, 0);
  core->getScene().setSun(sun, OpaqueHandle(this));
  float const lit = render().g;
  // The ball spans heights 0.5 to 2.5, so the shadow ray going straight up crosses a full
  // diameter. The camera's ray passes its centre at 1.5 / sqrt(2), about 1.06, and so misses it:
  // only the shadow changes. Dividing by lit removes the floor's colour and the sun's strength.
  addBall({0, 1.5f, 0}, makeDenserOutside);
  EXPECT_NEAR(render().g / lit, std::exp(-2.f), 0.003f);
}

TEST_F(MediaTest, GlowFollowsMaps) {
  lookAt({3, 3, 0}, {});
  addBall({}, [](auto& medium) {
    // Here the map is read as a colour, exp(-2.1 r²), and not as an extinction. It glows most in
    // the middle, and the expected sum is about 0.587.
    medium.emissionColor = getDenserOutside();
    medium.emissionDist = 2.f;
  });
  // The integral of exp(-a x²) from -1 to 1, over the distance.
  float const a = 3 * DISTANCE, expected = std::sqrt(float(M_PI) / a) * std::erf(std::sqrt(a)) / 2;
  EXPECT_NEAR(render().g, expected, 0.003f);
}

// A ball of fog that absorbs nothing, on a white floor under a white sky that shadow rays ask for.
TEST_F(MediaTest, WhiteFogVanishes) {
  core->getSettings().set(Setting::PassLimit, 8000);
  lookAt({0, 4, -4}, {0, 0.5f, 0}, 0.7f);
  AffineTm place;
  place.m[1][3] = 1.01f;
  // Half the light is left after each distance, so the extinction is ln 2 / distance: about 1.4
  // mean free paths across the ball for 1, and about 46 for 0.03, where light scatters many times.
  for (float distance : {1.f, 0.03f}) {
    core->getScene().clear();
    core->getScene().setEnvironment(ColorOrMap(EntityHolder<IMap>(makeEntity<MappedSky>())), OpaqueHandle());
    add(*core, makeQuad({}, {0, 0, 50}, {50, 0, 0}), makeDiffuse({1, 1, 1}));
    auto const fog = makeEntity<SimpleMediumParams>();
    fog->data.attenuationColor = MaterialMapSlot(0.5f);
    fog->data.attenuationDist = distance;
    fog->data.scatteringAlbedo = MaterialMapSlot(1.f);
    auto const material = makeEntity<NativeMtlHandle>();
    material->data.refract = material->data.refractIor = MaterialMapSlot(1.f);
    material->data.common.edit()->opacity = MaterialMapSlot(0.f);
    material->data.medium = EntityHolder<IMediumParams>(fog);
    add(*core, makeEntity<SphereObject>(), material, place);
    core->render();
    auto const image = read(*core);
    // Pixels are compared one by one, since a mean could hide a dark ball behind a bright rim.
    for (int i = 0; i < 4 * 4; ++i) EXPECT_NEAR(image.data()[i].g, 1, 0.03f) << distance << ", pixel " << i;
  }
}

TEST_F(MediaTest, ScatteringInUnevenMediaKeepsAllLight) {
  core->getSettings().set(Setting::PassLimit, 1024);
  // Nothing is absorbed, so light is lost where a path is cut off. High limits keep that loss
  // below the tolerance of one percent.
  core->getSettings().set(Setting::MaxVolumeDepth, 100);
  core->getSettings().set(Setting::MaxRayDepth, 100);
  setSky({1, 0.5f, 0.25f});
  lookAt({3, 3, 0}, {});
  addBall({}, [](auto& medium) {
    makeDenserOutside(medium);
    medium.scatteringAlbedo = MaterialMapSlot(Rgb(1, 1, 1));
    medium.meanCosine = 0.5f;
  });
  Rgb const color = render();
  EXPECT_NEAR(color.r, 1, 0.01f);
  EXPECT_NEAR(color.b, 0.25f, 0.0025f);
}

}
}
