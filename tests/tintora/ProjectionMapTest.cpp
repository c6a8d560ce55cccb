// Maps that show their inputs with other texture coordinates.
#include <gtest/gtest.h>

#include <map>
#include <set>

#include "tintora/TriplanarMap.h"
#include "tintora/UvwRandomizerMap.h"
#include "tintora/testing/FixedShadeContext.h"

namespace Kestal {
namespace {

// Shows its coordinates as colours, and bends the normal along growing u.
class CoordinateMap : public EntityClass<CoordinateMap, IMap> {
 public:
  // The colour is read with index 3, but the width and the bump base below with index 0, so a map
  // under test has to put its own coordinates in place for both.
  RgbAlpha evalColorImpl(IShadeContext const& context, MapCache*) const override {
    Pos const uvw = context.getUvw(3);
    return {{uvw.x, uvw.y, 0}, 1};
  }
  MonoAlpha evalMonoImpl(IShadeContext const& context, MapCache*) const override { return {context.getDUvw(0).x, 1}; }
  // Only the direction matters here. Normalizing removes the length of the column, so one expected
  // vector fits textures of different size.
  Dir evalBumpImpl(IShadeContext const& context, MapCache*) const override {
    return getNormalized(context.getBumpBase(0).getColumn(0));
  }
  void prepareForRendering() const override {}
};

// A wave over the texture's width.
class WaveMap : public CoordinateMap {
 public:
  RgbAlpha evalColorImpl(IShadeContext const& context, MapCache*) const override {
    // Stays between 0 and 1 and repeats when u grows by 2π / 20 = 0.314159. Its slope is at most
    // 10 per unit of u, which tells how much two neighbouring samples may differ in the tests for
    // jumps.
    float const wave = 0.5f + 0.5f * std::sin(20 * context.getUvw(0).x);
    return {{wave, wave, wave}, 1};
  }
};

template<class Map> Rgb getColor(Map const& map, IShadeContext const& context) {
  // evalColorImpl is called directly, so preparation has to come first. A test that changes data
  // of a prepared map calls invalidatePreparation before it gets here again.
  map.ensurePrepared();
  return map.evalColorImpl(context, nullptr).getRgb();
}
void expectNear(Dir const& actual, Dir const& expected) {
  EXPECT_LT(getLength(actual - expected), 1e-4f) << actual.x << ' ' << actual.y << ' ' << actual.z;
}

EntityHolder<TriplanarMap> makeTriplanar(EntityHolder<IMap> const& input) {
  using Axis = TriplanarMap::Axis;
  auto const map = makeEntity<TriplanarMap>();
  // One triple for each axis that a surface can face, beginning with what is right and up in its
  // image. The last one makes -x the right of a surface that faces +z.
  map->data.projectedAxes = TriplanarMap::Axes{
      {{{Axis::Z, Axis::Y, Axis::X}}, {{Axis::X, Axis::Z, Axis::Y}}, {{Axis::NegX, Axis::Y, Axis::Z}}}};
  // Only the first input is a map, yet the tests expect to see it from all sides.
  map->data.inputs = StaticArray<ColorOrMap, 3>{{ColorOrMap(input), Rgb(), Rgb()}};
  return map;
}
using Range = UvwRandomizerMap::RandomizedParam;
void turnTo(FixedShadeContext& context, Dir const& normal) { context.normal = getNormalized(normal); }

}

// Nothing is mirrored or upside down for somebody who stands before the side, in the host's left-handed space.
TEST(TriplanarMapTest, ImagesStandUprightOnAllSides) {
  auto const map = makeTriplanar(makeEntity<CoordinateMap>());
  struct {
    Dir normal, right, up;
  } const CASES[] = {{{0, 0, -1}, {1, 0, 0}, {0, 1, 0}}, {{0, 0, 1}, {-1, 0, 0}, {0, 1, 0}},
                     {{1, 0, 0}, {0, 0, 1}, {0, 1, 0}},  {{-1, 0, 0}, {0, 0, -1}, {0, 1, 0}},
                     {{0, 1, 0}, {1, 0, 0}, {0, 0, 1}},  {{0, -1, 0}, {-1, 0, 0}, {0, 0, 1}}};
  for (auto const& side : CASES) {
    FixedShadeContext context;
    turnTo(context, side.normal);
    // 30 units to the right must come back as u = 0.3, so the texture is 100 units wide by
    // default. 20 units up give v = -0.2.
    context.localPosition = vectorCast<Pos>(side.right * 30 + side.up * 20);
    Rgb const uv = getColor(*map, context);
    EXPECT_NEAR(uv.r, 0.3f, 1e-5f);
    EXPECT_NEAR(uv.g, -0.2f, 1e-5f);  // from the top down
    expectNear(map->evalBumpImpl(context, nullptr), side.right);
  }
}

TEST(TriplanarMapTest, TheTextureMovesWithItsSpace) {
  auto const map = makeTriplanar(makeEntity<CoordinateMap>());
  FixedShadeContext context;
  turnTo(context, {0, 0, -1});
  // The object is twice as large and turned by a quarter: what it has on the right is up in the world.
  context.localPosition = {30, 20, 0};
  // The local position put through the matrix below: x = -2 * 20 = -40 and y = 2 * 30 = 60. The
  // two have to agree, since the map may read either.
  context.worldPosition = {-40, 60, 0};
  context.objectToWorldTm = {{{0, -2, 0, 0}, {2, 0, 0, 0}, {0, 0, 2, 0}}};
  context.worldToObjectTm = context.objectToWorldTm.inverse();
  EXPECT_NEAR(getColor(*map, context).r, 0.3f, 1e-5f);
  // Growing u is local x, which the matrix turns into (0, 2, 0) and normalizing into (0, 1, 0).
  expectNear(map->evalBumpImpl(context, nullptr), {0, 1, 0});
  EXPECT_NEAR(map->evalMonoImpl(context, nullptr).value, 0.005f, 1e-6f);  // a pixel is a unit of the world

  map->data.space = TriplanarMap::Space::World;
  map->data.offset = Dir(10, 0, 0);
  map->data.rotation = Dir(0, 0, 1.5707963f);  // the bank turns clockwise
  map->invalidatePreparation();
  // After the turn, u runs down the world's y axis, so y = 60 gives -0.6. The offset lies along x
  // and does not show in u.
  EXPECT_NEAR(getColor(*map, context).r, -0.6f, 1e-5f);
  // The reference sits at y = 100, so the point is at 60 - 100 = -40 relative to it, and u becomes
  // 0.4.
  map->data.reference = AffineTm{{{1, 0, 0, 0}, {0, 1, 0, 100}, {0, 0, 1, 0}}};
  map->invalidatePreparation();
  EXPECT_NEAR(getColor(*map, context).r, 0.4f, 1e-5f);
  expectNear(map->evalBumpImpl(context, nullptr), {0, -1, 0});
}

// All the way around a ball, seen from every side.
TEST(TriplanarMapTest, NothingJumpsOnARoundSurface) {
  auto const map = makeTriplanar(makeEntity<WaveMap>());
  for (float blend : {0.2f, 1.f}) {
    map->data.blend = Rgb(blend, blend, blend);
    map->invalidatePreparation();
    // Comparing with NAN is false, so the first step passes the check below, which is why that is
    // written as EXPECT_FALSE and not as EXPECT_LT.
    float before = NAN, low = 1, high = 0;
    constexpr int STEPS = 20000;
    for (int i = 0; i <= STEPS; ++i) {
      // The tilt swings up and down three times per round, so the normal also passes through
      // directions where x, y and z all count.
      float const angle = 6.2831853f * float(i) / STEPS, tilt = 0.7f * std::sin(3 * angle);
      FixedShadeContext context;
      turnTo(context, {std::cos(angle), std::sin(tilt), std::sin(angle)});
      context.localPosition = vectorCast<Pos>(context.normal * 50);
      float const wave = getColor(*map, context).r;
      // Going round, a step is 50 * 0.000314 = 0.016 units or 0.00016 of the texture, which
      // changes the wave by about 0.0016. Only a real seam comes near 0.02.
      EXPECT_FALSE(std::abs(wave - before) > 0.02f) << blend << ' ' << angle;
      before = wave;
      low = std::min(low, wave), high = std::max(high, wave);
    }
    // Without this, a map of one constant colour would pass as free of jumps.
    EXPECT_GT(high - low, 0.5f);
  }
}

TEST(RandomizerTest, ChoicesDoNotDependOnAddresses) {
  FixedShadeContext context;
  uint64_t number = 12345;
  context.userProperty = &number;
  using Mode = Randomizer::Mode;
  uint32_t const object = Randomizer::pick(Mode::Object, 7, context);
  int other = 0;
  // Another node address with the same number behind userProperty must not change the choice.
  context.sourceNode = OpaqueHandle(&other);
  EXPECT_EQ(Randomizer::pick(Mode::Object, 7, context), object);
  EXPECT_NE(Randomizer::pick(Mode::Object, 8, context), object);
  // Changes only the upper half of the 64 bits, so a choice made from the lower 32 would stay the
  // same and fail.
  number += uint64_t(1) << 40;
  EXPECT_NE(Randomizer::pick(Mode::Object, 7, context), object);
}

TEST(UvwRandomizerMapTest, LaysTheTextureAsAsked) {
  auto const map = makeEntity<UvwRandomizerMap>();
  map->data.input = ColorOrMap(makeEntity<CoordinateMap>());
  FixedShadeContext context;
  context.uvw = {0.75f, 0.5f, 0};
  context.dUvw = {0.1f, 0.2f, 0};
  // With nothing set, the coordinates pass through unchanged.
  EXPECT_EQ(getColor(*map, context), Rgb(0.75f, 0.5f, 0));

  // Every object gets one of three places and a quarter of a turn, twice as large.
  map->data.offsetU = Range{0.5f, 1.5f, 0.5f};
  map->data.rotation = Range{90, 90, 0};
  map->data.scaleU = Range{2, 2, 0};
  map->invalidatePreparation();
  std::map<int, int> places;
  uint64_t number = 0;
  // The context points at the loop's counter, so each round of the loop is another object.
  context.userProperty = &number;
  for (; number < 300; ++number) {
    Rgb const uv = getColor(*map, context);
    // u = 0.75 is 0.25 from the centre, which at twice the size is 0.125. The quarter turn moves
    // that distance into v: 0.5 - 0.125 = 0.375.
    EXPECT_NEAR(uv.g, 0.5f - 0.25f / 2, 1e-5f);
    // v = 0.5 is the centre and adds nothing to u after the turn, so what is left is the random
    // offset, in steps of a half.
    float const offset = 0.5f - uv.r;
    EXPECT_NEAR(offset * 2, std::round(offset * 2), 1e-4f);
    ++places[int(std::lround(offset * 2))];
  }
  EXPECT_EQ(places.size(), 3u);
  // An even spread would be 100 of the 300 objects for each place.
  for (auto const& [place, count] : places) EXPECT_GT(count, 60) << place;
  EXPECT_NEAR(map->evalMonoImpl(context, nullptr).value, 0.1f,
              1e-5f);  // u runs along v, which is coarser, at half size
  expectNear(map->evalBumpImpl(context, nullptr), {0, 1, 0});
}

TEST(UvwRandomizerMapTest, TilesDifferAndMeetWithoutJumpOrLossOfContrast) {
  auto const map = makeEntity<UvwRandomizerMap>();
  map->data.input = ColorOrMap(makeEntity<WaveMap>());
  map->data.offsetU = Range{0, 1, 0};
  map->data.stochasticTiling = true;
  map->data.blend = 1;
  float contrast[2] = {};
  for (bool const keeps : {false, true}) {
    map->data.keepContrast = keeps;
    map->invalidatePreparation();
    float before = NAN, squares = 0;
    constexpr int STEPS = 100000;
    for (int i = 0; i < STEPS; ++i) {
      FixedShadeContext context;
      context.uvw = {float(i) * 0.0005f - 20, 0.5f, 0};
      float const wave = getColor(*map, context).r;
      // A step of 0.0005 in u changes the plain wave by at most 0.005.
      EXPECT_FALSE(std::abs(wave - before) > 0.03f) << context.uvw.x;
      before = wave;
      // Sums up the variance around the wave's mean of 0.5. A full sine of amplitude 0.5 has 0.5²
      // / 2 = 0.125.
      squares += (wave - 0.5f) * (wave - 0.5f) / STEPS;
    }
    contrast[keeps] = std::sqrt(squares / 0.125f);  // 1: that of the wave
  }
  // Mixing waves that are shifted against each other flattens them, unless keepContrast makes up
  // for it.
  EXPECT_LT(contrast[0], 0.85f);
  EXPECT_GT(contrast[1], 0.94f);

  map->data.blend = 0;
  map->invalidatePreparation();
  std::set<float> tiles;
  for (int tile = -10; tile < 10; ++tile) {
    FixedShadeContext context;
    // Without random offsets, these places would all show the same phase of the wave, so 20
    // different colours mean that 20 tiles were shifted differently.
    context.uvw = {float(tile) * 0.31415927f * 10 + 0.5f, 0.5f, 0};  // ten waves further
    tiles.insert(getColor(*map, context).r);
  }
  EXPECT_EQ(tiles.size(), 20u);
}

}
