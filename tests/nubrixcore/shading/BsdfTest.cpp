/*
 * Checks how compiled materials scatter light, without rendering a scene. A material handle is
 * compiled, adds its lobes to a Bsdf between begin() and finish(), and is then either sampled,
 * which gives the light sent on in total, or evaluated for one pair of directions. The first test
 * demands that white materials neither gain nor lose light; the others lean the normal with a map
 * and compare the result with a formula or with an unbent surface.
 */
#include <gtest/gtest.h>

#include "dataobjects/MaterialHandles.h"
#include "nubrixcore/src/materials/Bsdf.h"
#include "nubrixcore/src/materials/MaterialCompile.h"
#include "tintora/MapMath.h"
#include "tintora/testing/FixedShadeContext.h"

namespace Kestal::Nubrix {
namespace {

// Light that a surface takes from all sides and sends towards a viewer, when as much comes from everywhere.
float getAlbedo(CompiledMaterial const& material, float cosine, bool isInside) {
  // Of length 1 and in the plane of x and z: a cosine of 0.6 gives (0.8, 0, 0.6).
  Dir const up(0, 0, 1), outgoing(std::sqrt(1 - cosine * cosine), 0, cosine);
  Hit hit;
  hit.backside = isInside;
  // The viewer stays above in both cases. Seen from inside, it is the surface that is turned
  // round, so its normals point down.
  hit.geometryNormal = hit.normal = isInside ? -up : up;
  Bsdf bsdf;
  bsdf.begin(outgoing, up);
  material.addLobes({hit, outgoing, up}, 1, bsdf);
  bsdf.finish();
  constexpr int SAMPLES = 4096;
  Rgb sum;
  for (int i = 0; i < SAMPLES; ++i) {
    // Multiples of two fractions, without their whole part, cover the unit square evenly and are
    // the same in each run, so the narrow bounds below can't fail by chance.
    Vector2 const random(std::fmod(float(i) * 0.7548777f, 1.f), std::fmod(float(i) * 0.5698403f, 1.f));
    // The first number runs through the middles of 4096 equal steps and never reaches 0 or 1.
    // Averaging the weights gives the albedo.
    sum = sum + bsdf.sample((float(i) + 0.5f) / SAMPLES, random).weight * (1.f / SAMPLES);
  }
  // With the largest channel, the upper bound holds for all three.
  return MapMath::largest(sum);
}

TEST(BsdfTest, WhiteSurfacesSendOnAllLightAndNoMoreTowardsEverySide) {
  Rgb const white(1, 1, 1);
  // Starts from a white base, which the case then changes.
  auto const physical = [&](auto&& fill) {
    auto const handle = makeEntity<PhysicalMtlHandle>();
    handle->data.baseColor = MaterialMapSlot(white);
    fill(handle->data);
    return EntityHolder<IMaterialHandle>(handle);
  };
  auto const glass = [&](GlassMode mode, float glossiness) {
    auto const handle = makeEntity<NativeMtlHandle>();
    handle->data.reflect = handle->data.refract = MaterialMapSlot(white);
    handle->data.reflectGlossiness = handle->data.refractGlossiness = MaterialMapSlot(glossiness);
    handle->data.glassMode = mode;
    return EntityHolder<IMaterialHandle>(handle);
  };
  struct {
    char const* name;
    EntityHolder<IMaterialHandle> material;
  } const CASES[] = {
      {"satin", physical([](auto& m) { m.sheenAmount = 1.f, m.sheenRoughness = 0.f; })},
      {"velvet on metal", physical([](auto& m) { m.metalness = m.sheenAmount = 1.f, m.sheenRoughness = 0.12f; })},
      {"leaf", physical([&](auto& m) { m.translucencyFraction = 0.5f, m.translucencyColor = white; })},
      {"rough leaf", physical([&](auto& m) {
         m.baseRoughness = m.translucencyFraction = 1.f, m.baseIor = 3.f, m.translucencyColor = white;
       })},
      {"clear glass", glass(GlassMode::Traced, 1)},
      {"frosted glass", glass(GlassMode::Traced, 0.5f)},
      {"rough glass", glass(GlassMode::Straight, 0)},
      {"rough pane", glass(GlassMode::ThinWalled, 0)},
      {"air", physical([](auto& m) { m.refractionAmount = m.baseIor = 1.f; })},
  };
  for (auto const& test : CASES) {
    MaterialCompiler compiler;
    CompiledMaterial const& material = compiler.get(test.material);
    for (bool const isInside : {false, true})
      for (float const cosine : {0.05f, 0.2f, 0.5f, 0.9f, 1.f}) {
        float const albedo = getAlbedo(material, cosine, isInside);
        // A gain of 1% and a loss of 2% are allowed, also at a cosine of 0.05, where the view
        // almost grazes the surface.
        EXPECT_LE(albedo, 1.01f) << test.name << " at " << cosine << (isInside ? " from inside" : "");
        EXPECT_GE(albedo, 0.98f) << test.name << " at " << cosine << (isInside ? " from inside" : "");
      }
  }
}

// Leans the normal towards x, with a slope of a half unless told otherwise.
class Slope : public EntityClass<Slope, IMap> {
 public:
  // The arc tangent of 0.5, the angle by which the default bend turns a normal that points along
  // z.
  static constexpr float ANGLE = 0.4636476f;
  Dir bend{0.5f, 0, 0};
  RgbAlpha evalColorImpl(IShadeContext const&, MapCache*) const override { return {}; }
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override { return {}; }
  Dir evalBumpImpl(IShadeContext const&, MapCache*) const override { return bend; }
  void prepareForRendering() const override {}
};

// What a surface or a fibre along x sends from one direction to another, both in the plane of x and z and given by
// their angles to z.
float getLight(EntityHolder<IMaterialHandle> const& material, float from, float towards) {
  auto const getDirection = [](float angle) { return Dir(std::sin(angle), 0, std::cos(angle)); };
  FixedShadeContext const context;
  MapCache cache;
  MaterialCompiler compiler;
  Dir const up(0, 0, 1), outgoing = getDirection(towards);
  Hit hit;
  hit.geometryNormal = hit.normal = up;
  Bsdf bsdf;
  bsdf.begin(outgoing, up);
  // Maps are evaluated while lobes are added, so this call needs a context and a cache, which
  // getAlbedo does without.
  compiler.get(material).addLobes({hit, outgoing, up, RayType::direct, &context, &cache}, 1, bsdf);
  bsdf.finish();
  // The value includes the cosine of the incoming light: a flat, matt white surface gives
  // cos(from) / pi.
  return bsdf.evaluate(getDirection(from)).getSum().g;
}

// Light at 0.3 meets a normal at 0.4636, so cos(-0.1636) / pi = 0.314 is expected wherever the
// viewer is, even at 1.5, close to the horizon.
TEST(BsdfTest, ReliefLooksTheSameFromAllSidesInMattLight) {
  BumpData slope;
  slope.map = ColorOrMap(EntityHolder<IMap>(makeEntity<Slope>()));
  auto const general = makeEntity<NativeMtlHandle>();
  general->data.diffuse = MaterialMapSlot(Rgb(1, 1, 1));
  general->data.bump = slope;
  auto const physical = makeEntity<PhysicalMtlHandle>();
  physical->data.baseColor = MaterialMapSlot(Rgb(1, 1, 1));
  // With an index of 1 the surface has no reflection of its own, which would depend on the viewer.
  physical->data.baseIor = 1.f;
  physical->data.baseBump = slope;
  for (EntityHolder<IMaterialHandle> const& material :
       {EntityHolder<IMaterialHandle>(general), EntityHolder<IMaterialHandle>(physical)})
    for (float const viewer : {-1.5f, -1.f, 0.f, 1.f, 1.5f})
      EXPECT_NEAR(getLight(material, 0.3f, viewer), std::cos(0.3f - Slope::ANGLE) / MapMath::PI, 0.01f) << viewer;
}

// As an image of normals does that is made three times as strong.
TEST(BsdfTest, StrongReliefGetsNoSteeperThanAWall) {
  auto const map = makeEntity<Slope>();
  // Three times this is (1.8, 0, -1.2). Added to the normal (0, 0, 1) it would point below the
  // surface, to z = -0.2. The normal has to stop at the horizon, along x, where light at angle 1
  // arrives with the cosine sin(1).
  map->bend = {0.6f, 0, -0.4f};
  auto const material = makeEntity<NativeMtlHandle>();
  material->data.diffuse = MaterialMapSlot(Rgb(1, 1, 1));
  BumpData relief;
  relief.map = ColorOrMap(EntityHolder<IMap>(map));
  relief.intensity = 3.f;
  material->data.bump = relief;
  EXPECT_NEAR(getLight(material, 1, 0), std::sin(1.f) / MapMath::PI, 1e-4f);
}

TEST(BsdfTest, ReliefLeansTheHighlightsOfHair) {
  auto const plain = makeEntity<HairMtlHandle>(), bumpy = makeEntity<HairMtlHandle>();
  BumpData slope;
  slope.map = ColorOrMap(EntityHolder<IMap>(makeEntity<Slope>()));
  bumpy->data.bump = slope;
  // Turning both directions by the angle of the slope must undo it: light from -0.2 to 0.2 on
  // plain hair equals light from 0.264 to 0.664 on bumpy hair.
  for (float const from : {-0.8f, -0.2f, 0.1f, 0.4f})
    EXPECT_NEAR(getLight(bumpy, from + Slope::ANGLE, 0.2f + Slope::ANGLE), getLight(plain, from, 0.2f), 1e-3f) << from;
}

}
}
