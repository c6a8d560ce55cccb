/*
 * Evaluates texture maps at a made-up hit and compares the result with values worked out by hand.
 * Most tests build a map, set its `data`, and read it through `evaluate`, which prepares the map
 * first. Preparation is kept until `invalidatePreparation`, so a test that changes `data` after
 * evaluating has to call that before it evaluates again. `FixedShadeContext` supplies the hit, and
 * tests overwrite the fields that matter to them, which then stay set for the rest of the test.
 * Where a map can be folded into a constant, the constant is held against the evaluated colour.
 */
#include <gtest/gtest.h>

#include <limits>

#include "dataobjects/Sun.h"
#include "tintora/CellularMap.h"
#include "tintora/ColorCorrectMap.h"
#include "tintora/ColorMathMap.h"
#include "tintora/ConstantColorMap.h"
#include "tintora/DebugMap.h"
#include "tintora/MapMath.h"
#include "tintora/MixMap.h"
#include "tintora/MultiMap.h"
#include "tintora/NoiseMap.h"
#include "tintora/NormalMap.h"
#include "tintora/RaySwitcherMap.h"
#include "tintora/SkyMap.h"
#include "tintora/SlotMultiplyMap.h"
#include "tintora/TonemapControlMap.h"
#include "tintora/UnsupportedMap.h"
#include "tintora/testing/FixedShadeContext.h"

namespace Kestal {
namespace {

EntityHolder<IMap> makeConstant(Rgb const& color, float alpha = 1) {
  auto map = makeEntity<ConstantColorMap>();
  map->data.color = color;
  map->data.alpha = alpha;
  return map;
}

// Alpha is not compared; tests that care about it check it themselves.
void expectColor(Rgb const& actual, Rgb const& expected, char const* what) {
  EXPECT_NEAR(actual.r, expected.r, 1e-5) << what;
  EXPECT_NEAR(actual.g, expected.g, 1e-5) << what;
  EXPECT_NEAR(actual.b, expected.b, 1e-5) << what;
}
// Calls the implementation directly, which does not prepare the map by itself, hence the line
// before it.
template<class Map> RgbAlpha evaluate(EntityHolder<Map> const& map, IShadeContext const& context) {
  map->ensurePrepared();
  return map->evalColorImpl(context, nullptr);
}

// A map whose bump and mono values are its own.
class BumpyMap : public EntityClass<BumpyMap, IMap> {
 public:
  // The mean of these channels is 0.4, the same as the mono value, so the height is 0.4 whichever
  // of the two a map reads.
  RgbAlpha evalColorImpl(IShadeContext const&, MapCache*) const override { return {{0.2f, 0.4f, 0.6f}, 1}; }
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override { return {0.4f, 1}; }
  Dir evalBumpImpl(IShadeContext const&, MapCache*) const override { return {0.1f, 0.2f, 0}; }
  // Preparing is const, so the counter has to be mutable.
  void prepareForRendering() const override { ++preparations; }
  mutable int preparations = 0;
};

TEST(MapSlotTest, MixesValueAndMap) {
  using Way = MaterialMapSlot::Interpolation;
  FixedShadeContext context;
  // value 0.5, tint 0.5, amount 2, mix 0.5; a map of 0.8 with alpha 0.5: t = 0.8, a w = 0.25, c = 1
  struct Case {
    Way way;
    // With c = 0.5 * 2 = 1 and t = 0.8 * 0.5 * 2 = 0.8, Mix is 1 * 0.75 + 0.8 * 0.25 = 0.95, Add
    // is 1 + 0.8 * 0.25 = 1.2, and Subtract takes the value from the map: 0.8 * 0.25 - 1 = -0.8.
    // Replace gives t and heeds neither alpha nor mix.
    float color;
  } const cases[] = {{Way::Replace, 0.8f}, {Way::Mix, 0.95f}, {Way::Add, 1.2f}, {Way::Subtract, -0.8f}};
  for (Case const& c : cases) {
    MaterialMapSlot slot(0.5f, makeConstant({0.8f, 0.8f, 0.8f}, 0.5f), true, {0.5f, 0.5f, 0.5f}, 2, c.way, 0.5f);
    MaterialMapSlot::Evaluator evaluator(slot);
    EXPECT_NEAR(evaluator.evalColor(context, nullptr).g, c.color, 1e-5) << int(c.way);
    EXPECT_NEAR(evaluator.evalMono(context, nullptr), c.color, 1e-5) << int(c.way);
    // Folding works the constant map into the evaluator's own numbers and drops it; the result
    // must not change in any of the ways.
    evaluator.foldConstantMap();
    EXPECT_FALSE(evaluator.map);
    EXPECT_NEAR(evaluator.evalColor(context, nullptr).g, c.color, 1e-5) << "folded " << int(c.way);
  }
  MaterialMapSlot off(Rgb(0.1f, 0.2f, 0.6f), makeConstant({1, 1, 1}), false);
  // The map is switched off, so its white must not show. The mono value of the colour is its mean,
  // (0.1 + 0.2 + 0.6) / 3 = 0.3.
  EXPECT_NEAR(MaterialMapSlot::Evaluator(off).evalMono(context, nullptr), 0.3f, 1e-6);
  MaterialMapSlot::Evaluator broken(MaterialMapSlot(0.f, makeConstant({})));
  // A type beyond the four ways has to stop the evaluation instead of giving some colour.
  broken.type = 4;
  EXPECT_THROW(broken.evalColor(context, nullptr), StopException);
}

TEST(MapTest, IsPreparedOnceAndAgainWhenChanged) {
  FixedShadeContext context;
  auto map = makeEntity<BumpyMap>();
  ColorOrMap::Evaluator evaluator{ColorOrMap(EntityHolder<IMap>(map))};
  // The evaluator prepares the map itself, at the first of the three calls and not at the others.
  for (int i = 0; i < 3; ++i) evaluator.evalColor(context, nullptr);
  EXPECT_EQ(map->preparations, 1);
  map->invalidatePreparation();
  // Asking for the bump prepares as well as asking for the colour does, so it does not matter
  // which comes first after a change.
  evaluator.evalBump(context, nullptr);
  EXPECT_EQ(map->preparations, 2);
}

TEST(ColorMathMapTest, AppliesItsChain) {
  FixedShadeContext context;
  auto map = makeEntity<ColorMathMap>();
  map->data.input = ColorOrMap(Rgb(0.2f, 0.4f, 0.6f, 1));
  map->data.multiplier.rgb = Rgb(2, 2, 2);
  map->data.invert = true;
  // The multiplier comes before the inversion: 0.2, 0.4, 0.6 become 0.4, 0.8, 1.2 and then 0.6,
  // 0.2, -0.2.
  expectColor(evaluate(map, context).getRgb(), {0.6f, 0.2f, -0.2f}, "unclamped");
  map->data.clamp = true;
  map->data.alphaFromRgb = true;
  map->invalidatePreparation();
  expectColor(evaluate(map, context).getRgb(), {0.6f, 0.2f, 0}, "clamped");
  // Alpha is the mean of the clamped result, (0.6 + 0.2 + 0) / 3; with the unclamped blue it would
  // be 0.2.
  EXPECT_NEAR(evaluate(map, context).a, 0.8f / 3, 1e-6);
  ASSERT_TRUE(map->tryToOptimize());
  expectColor(map->tryToOptimize()->color.getRgb(), {0.6f, 0.2f, 0}, "folded");

  map->data.input = ColorOrMap(EntityHolder<IMap>(makeEntity<BumpyMap>()));
  map->invalidatePreparation();
  // With a map as input there is no constant to fold into.
  EXPECT_FALSE(map->tryToOptimize());
  // Inverting turns the slopes round, but the multiplier of 2, which is still set, does not
  // steepen them.
  EXPECT_EQ(map->evalBumpImpl(context, nullptr), Dir(-0.1f, -0.2f, 0));
}

TEST(RaySwitcherMapTest, ChoosesByRayAndShowsAllOnItsOwn) {
  FixedShadeContext context;
  auto map = makeEntity<RaySwitcherMap>();
  // The red of each entry is its index, so the result tells which entry was chosen.
  for (int i = 0; i < 4; ++i) map->addOverride(ColorOrMap(Rgb(float(i), 0, 0)), RayType(i));
  context.rayType = RayType::refracted;
  EXPECT_EQ(evaluate(map, context).r, 2);
  context.rayType = RayType(5);
  EXPECT_EQ(evaluate(map, context).r, 0) << "an unknown kind of ray";
  context.isolatedMapRender = true;
  struct Case {
    // On its own the map shows its four entries side by side along u, which wraps: 0.3 * 4 = 1.2
    // gives entry 1, u = 1 starts again at 0, and -0.3 wraps to 0.7, where 2.8 gives entry 2. NaN
    // must still give a valid index.
    float u, entry;
  } const cases[] = {{0.3f, 1}, {1, 0}, {0.99f, 3}, {-0.3f, 2}, {std::numeric_limits<float>::quiet_NaN(), 0}};
  for (Case const& c : cases) {
    context.uvw.x = c.u;
    EXPECT_EQ(evaluate(map, context).r, c.entry) << c.u;
  }
}

TEST(TonemapControlMapTest, UndoesOnlyWhatDoesNotAct) {
  FixedShadeContext context;
  Flags<ColorUnMap> asked;
  // Stands in for the renderer's inverse: doubling shows that it was called, and `asked` keeps
  // which steps it was told to leave alone.
  context.unMap = [&](Rgb const& color, Flags<ColorUnMap> excluded) {
    asked = excluded;
    return color * 2;
  };
  auto map = makeEntity<TonemapControlMap>();
  map->data.inputMap = ColorOrMap(Rgb(0.25f, 0.5f, 1, 0.5f));
  // By default everything acts on the map, so nothing is undone.
  EXPECT_EQ(evaluate(map, context).g, 0.5f);
  map->data.exposureAffected = false;
  map->invalidatePreparation();
  RgbAlpha color = evaluate(map, context);
  EXPECT_EQ(color.g, 1);
  EXPECT_EQ(color.a, 0.5f);
  // Just the exposure is to be undone, so the other two steps are excluded.
  EXPECT_EQ(asked, Flags(ColorUnMap::Lut) | ColorUnMap::ToneMapping);
}

TEST(UnsupportedMapTest, ShowsTextToTheEyeOnly) {
  FixedShadeContext context;
  auto map = makeEntity<UnsupportedMap>();
  context.rayType = RayType::normal;
  // Rays of indirect light get black, so that the warning colour does not light the scene.
  expectColor(evaluate(map, context).getRgb(), {}, "indirect light");
  context.rayType = RayType::direct;
  int inked = 0, count = 64;
  for (int y = 0; y < count; ++y)
    for (int x = 0; x < count; ++x) {
      // Samples the middle of each of 64 x 64 cells over the whole uv square.
      context.uvw = {(x + 0.5f) / count, (y + 0.5f) / count, 0};
      Rgb color = evaluate(map, context).getRgb();
      EXPECT_EQ(color.r, 1);
      // The ground is red without green and the letters have both, so green counts the letters.
      inked += color.g == 1;
    }
  // Between 204 and 2048 of the 4096 samples: enough for text to be there, too few for it to fill
  // the picture.
  EXPECT_GT(inked, count * count / 20);
  EXPECT_LT(inked, count * count / 2);
}

TEST(NormalMapTest, BendsTheNormal) {
  FixedShadeContext context;
  auto map = makeEntity<NormalMap>();
  map->ensurePrepared();
  // The bump is what is added to the normal, so the neutral colour gives zero and not (0, 0, 1).
  EXPECT_NEAR(getLength(map->evalBumpImpl(context, nullptr)), 0, 1e-6);
  expectColor(evaluate(map, context).getRgb(), {0.5f, 0.5f, 1}, "neutral");

  // A colour that leans 45 degrees towards V; V enters with a minus sign.
  map->data.normalMap = ColorOrMap(Rgb(0.5f, 0.8535534f, 0.8535534f));
  map->invalidatePreparation();
  map->ensurePrepared();
  Dir bump = map->evalBumpImpl(context, nullptr);
  // 0.8535534 * 2 - 1 = 0.7071068 for both green and blue. Green becomes y with its sign turned,
  // and blue loses the 1 of the unbent normal.
  EXPECT_NEAR(bump.y, -0.7071068f, 1e-5);
  EXPECT_NEAR(bump.z, 0.7071068f - 1, 1e-5);
  map->data.flipG = true;
  map->data.swapRg = true;
  map->invalidatePreparation();
  map->ensurePrepared();
  // With red and green swapped, the lean shows in x instead of y.
  EXPECT_NEAR(map->evalBumpImpl(context, nullptr).x, -0.7071068f, 1e-5);
  map->data.normalMap = ColorOrMap(Rgb(0.5f, 0.5f, 0.5f));
  map->invalidatePreparation();
  map->ensurePrepared();
  // Middle grey decodes to a vector of no length, which cannot be normalized. The map has to leave
  // the normal as it is and not return NaN.
  EXPECT_EQ(map->evalBumpImpl(context, nullptr), Dir());
}

TEST(ProceduralMapTest, BlendsWithinItsColours) {
  FixedShadeContext context;
  auto noise = makeEntity<NoiseMap>();
  noise->data.size = 1;
  noise->data.color1 = ColorOrMap(Rgb(1, 0, 0, 1));
  noise->data.color2 = ColorOrMap(Rgb(0, 1, 0, 1));
  auto cells = makeEntity<CellularMap>();
  cells->data.size = 1;
  // Each pair starts the wrong way round, so the first samples replace it.
  float low = 1, high = 0, first = 1, last = 0;
  for (int i = 0; i < 500; ++i) {
    context.localPosition = {i * 0.37f, i * 0.11f, i * -0.23f};
    RgbAlpha color = evaluate(noise, context);
    // One colour is pure red and the other pure green, so a sum of 1 shows a blend whose weights
    // add up; green alone is the weight of `color2`.
    EXPECT_NEAR(color.r + color.g, 1, 1e-5);
    EXPECT_NEAR(color.a, 1, 1e-5);
    low = std::min(low, color.g), high = std::max(high, color.g);
    float cell = evaluate(cells, context).r;
    first = std::min(first, cell), last = std::max(last, cell);
  }
  // The noise has to use a good part of its range, not just hover around the middle.
  EXPECT_LT(low, 0.3f);
  EXPECT_GT(high, 0.7f);
  EXPECT_LT(first, 0.4f);
  EXPECT_GT(last, 0.7f);

  // Equal thresholds cut the noise into two colours.
  noise->data.minThreshold = noise->data.maxThreshold = 0.5f;
  noise->invalidatePreparation();
  int between = 0;
  for (int i = 0; i < 100; ++i) {
    context.localPosition = {i * 0.37f, i * 0.11f, 0};
    float g = evaluate(noise, context).g;
    between += g > 0 && g < 1;
  }
  // With equal thresholds the blend has no width to divide by. One sample may still fall on the
  // border itself.
  EXPECT_LE(between, 1);
}

TEST(DebugMapTest, ShowsTheHit) {
  FixedShadeContext context;
  auto map = makeEntity<DebugMap>();
  auto show = [&](DebugMap::Mode mode) {
    // The mode is part of the prepared data, so each change needs the map to be prepared again.
    map->data.mode = mode;
    map->invalidatePreparation();
    return evaluate(map, context).getRgb();
  };
  using Mode = DebugMap::Mode;
  Rgb wire(0.1f, 0.2f, 0.3f);
  expectColor(show(Mode::primitiveType), {1, 0, 0}, "no triangle");
  expectColor(show(Mode::wireColor), {}, "no wire colour");
  context.userProperty = &wire;
  expectColor(show(Mode::wireColor), wire, "wire colour");
  expectColor(show(Mode::pixelToWorld), {1, 0.01f, 0}, "ratio 1");
  context.pixelToWorldRatio = 0;
  // At a ratio of zero blue must stay finite, at -20.
  expectColor(show(Mode::pixelToWorld), {0, 0, -20}, "ratio 0");
  expectColor(show(Mode::zDepth), {10, 10, 10}, "depth");
  context.worldToObjectTm.m[2][2] = 0.5f;
  // Read as half plus half of each component, this colour is a normal of full length along minus
  // z, although the matrix halves z.
  expectColor(show(Mode::objectSpaceNormal), {0.5f, 0.5f, 0}, "object normal");
  // The hash colour of 1, worked out by hand from its definition.
  context.primitiveIndex = 1;
  uint64_t h = 0xcbf29ce484222325;
  for (int i = 0; i < 8; ++i) {
    // The product binds tighter than ^, so the first round mixes the index 1 into both 32-bit
    // halves and the other seven mix in zero.
    h = (h ^ (i ? 0 : 1) * 0x100000001ull) * 0x100000001b3;
    h ^= h >> 12, h ^= h << 25, h ^= h >> 27;
  }
  // The three lowest bytes of the hash become red, green and blue.
  expectColor(show(Mode::primitiveId), Rgb(h & 255, h >> 8 & 255, h >> 16 & 255) * (1 / 255.f), "hash");
  context.hitType = HitType::Environment;
  expectColor(show(Mode::zDepth), {}, "environment");
  // Back to a surface, so that the exception comes from the unknown mode and not from the kind of
  // hit.
  context.hitType = HitType::Surface;
  EXPECT_THROW(show(Mode(20)), StopException);
}

// A corrected or mixed height map bends the normals as far as its own heights rise.
TEST(MapTest, ReliefFollowsTheHeights) {
  FixedShadeContext context;
  EntityHolder<IMap> const heights = makeEntity<BumpyMap>();  // 0.4 here
  // The ratio of the slopes is the derivative of the map's output by the height, taken at 0.4.
  // Just x is compared.
  auto getSteepness = [&](IMap const& map) {
    map.ensurePrepared();
    return map.evalBumpImpl(context, nullptr).x / heights->evalBumpImpl(context, nullptr).x;
  };
  auto correct = [&](auto const& change) {
    auto const map = makeEntity<ColorCorrectMap>();
    map->data.input = ColorOrMap(heights);
    change(map->data);
    return getSteepness(*map);
  };
  using Correction = ColorCorrectMap::Data;
  EXPECT_EQ(correct([](Correction&) {}), 1);
  EXPECT_NEAR(correct([](Correction& data) { data.contrast = 3; }), 3, 1e-3);
  EXPECT_NEAR(correct([](Correction& data) { data.invert = true; }), -1, 1e-3);
  // The height times itself has the slope 2 * 0.4 = 0.8: both factors rise, and each contributes
  // 0.4.
  EXPECT_NEAR(correct([&](Correction& data) { data.multiplier = ColorOrMap(heights); }), 0.8f, 1e-3);

  auto mix = [&](auto const& change) {
    auto const map = makeEntity<MixMap>();
    change(map->data);
    return getSteepness(*map);
  };
  using Mixture = MixMap::Data;
  EXPECT_NEAR(mix([&](Mixture& data) { data.inputB = ColorOrMap(heights); }), 1, 1e-3);
  // Here the heights steer the mixture itself; from 0 to 1 the output equals the amount, hence a
  // slope of 1.
  EXPECT_NEAR(mix([&](Mixture& data) { data.amount = ColorOrMap(heights); }), 1, 1e-3) << "from black to white";
  // Again the square of the height, so 2 * 0.4 = 0.8, with both inputs contributing to the slope.
  EXPECT_NEAR(mix([&](Mixture& data) {
                data.inputA = data.inputB = ColorOrMap(heights);
                data.mode = MixMap::Mode::Multiply;
              }),
              0.8f, 5e-3);
}

TEST(SkyMapTest, SunsOfOlderVersionsDifferInColorOnly) {
  Nubrix::Sun sun;
  sun.dirUp = Dir(0, 1, 0);
  // A direction of length 1, as 0.64 + 0.36 = 1.
  sun.dirToSun = Dir(0.8f, 0.6f, 0);
  Rgb const light = SkyMap::getTotalSunFlux(sun, 1000);
  sun.legacyColor = true;
  Rgb const former = SkyMap::getTotalSunFlux(sun, 1000);
  // The brightness may differ by 5 percent at most, while the next line demands that red against
  // blue has moved.
  EXPECT_NEAR(MapMath::luminance(former) / MapMath::luminance(light), 1, 0.05f);
  EXPECT_GT(std::abs(former.r / former.b - light.r / light.b), 0.03f);
}

TEST(MixMapTest, KeepsItsEnds) {
  FixedShadeContext context;
  auto map = makeEntity<MixMap>();
  Rgb const a(0.2f, 0.4f, 0.8f), b(0.5f, 0.5f, 0.25f);
  map->data.inputA = ColorOrMap(a);
  map->data.inputB = ColorOrMap(b);
  for (int mode = 0; mode < 10; ++mode) {
    map->data.mode = MixMap::Mode(mode);
    map->data.amount = ColorOrMap(Rgb());
    map->invalidatePreparation();
    // An amount of 0 has to give the first input in all ten modes.
    expectColor(evaluate(map, context).getRgb(), a, "amount 0");
    map->data.amount = ColorOrMap(Rgb(1, 1, 1));
    map->invalidatePreparation();
    // Of the modes, these two reach the second input itself at full amount; the others combine it
    // with the first.
    if (mode == 0 || mode == 6) expectColor(evaluate(map, context).getRgb(), b, "amount 1");
    if (mode == 2) expectColor(evaluate(map, context).getRgb(), a * b, "product");
    // With constant inputs and a constant amount the map has to fold, so the result is
    // dereferenced at once.
    expectColor(map->tryToOptimize()->color.getRgb(), evaluate(map, context).getRgb(), "folded");
  }
}

TEST(MultiMapTest, CountsIdsAroundItsEntries) {
  FixedShadeContext context;
  auto map = makeEntity<MultiMap>();
  map->data.mode = Randomizer::Mode::MaterialId;
  // Without entries there is nothing to count around, and the map gives black.
  EXPECT_EQ(evaluate(map, context).r, 0);
  for (int i = 0; i < 3; ++i) map->data.entries.appendItem({ColorOrMap(Rgb(float(i), 0, 0))});
  map->invalidatePreparation();
  // Five wraps to 5 - 3 = 2, and -1 counts back from the end to 2, where the remainder in C++
  // would be -1 and no valid index.
  for (auto [id, entry] : {std::pair(0, 0), {1, 1}, {5, 2}, {-1, 2}}) {
    context.materialGBufferId = id;
    EXPECT_EQ(evaluate(map, context).r, entry) << id;
  }
}

TEST(ColorCorrectMapTest, NeutralValuesChangeNothing) {
  FixedShadeContext context;
  auto map = makeEntity<ColorCorrectMap>();
  // A large and a negative channel would show clamping, and the exact comparison would show
  // rounding by steps that should have changed nothing.
  Rgb const color(0.1f, 1234.5678f, -0.25f, 0.3f);
  map->data.input = ColorOrMap(color);
  RgbAlpha result = evaluate(map, context);
  EXPECT_EQ(result.getRgb(), color);
  EXPECT_EQ(result.a, color.a);
  map->data.exposure = 1;
  map->data.invert = true;
  map->invalidatePreparation();
  // An exposure of 1 doubles, then the inversion takes the result from 1: 1 - 0.2 = 0.8 and 1 +
  // 0.5 = 1.5. Near 2468 neighbouring floats lie 0.00024 apart, so green has to match exactly.
  expectColor(evaluate(map, context).getRgb(), {0.8f, 1 - 2 * 1234.5678f, 1.5f}, "exposed, inverted");
}

TEST(ShadingTypesTest, WideColoursComeBack) {
  Rgb const color(0.3f, 0.5f, 0.9f);
  expectColor(wideToLight(lightToWide(color)), color, "light");
  WideRGB white = reflectanceToWide({1, 1, 1});
  // White has to reflect everything in the wide colour space too, or white surfaces would gain a
  // tint.
  for (int i = 0; i < 3; ++i) EXPECT_NEAR(white.v[i], 1, 1e-6);
}

}
}
