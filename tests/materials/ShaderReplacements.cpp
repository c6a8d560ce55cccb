// Maps in place of the host's shaders: values known by hand, and what becomes of the maps outside renders.
#include "materials/replacements/ShaderReplacements.h"

#include <numbers>

#include "materials/HostSample.h"
#include "materials/NodesInDocument.h"
#include "renderer/MaterialPool.h"
#include "tintora/UnsupportedMap.h"
#include "tintora/testing/FixedShadeContext.h"

namespace Kestal::Nubrix {

namespace {

class ShaderReplacements : public NodesInDocument {
 protected:
  // Has to run before build() or pool.getShader(), because both work with the initialized pool.
  // NoHostShading is set for every test, and more adds to it.
  void start(Flags<MaterialPool::Flag> more = {}) {
    pool.initialize(document, Flags(MaterialPool::Flag::NoHostShading) | more);
  }
  // Calls buildMap directly instead of going through findReplacement, so that replacements which
  // the lookup does not return can be tested as well.
  EntityHolder<IMap> build(BaseNubrixShaderReplacement const& replacement, BaseShader* shader) {
    return replacement.buildMap({document, &pool, ShaderFlag::NoColorConversion}, shader);
  }
  // Shows the colour on every front.
  BaseShader* insertColor(::Vector const& color) {
    BaseShader* const shader = insertShader(NodeType::NormalDirectionShader);
    shader->GetDataInstance()->SetVector(1001, color);
    return shader;
  }
  // Besides returning the colour, checks for each map that it is opaque and that its mono value is
  // the mean of the three channels.
  static Rgb evaluate(EntityHolder<IMap> const& map, bool isBack = false) {
    FixedShadeContext context;
    context.backsideHit = isBack;
    RgbAlpha const color = map->evalColorImpl(context, nullptr);
    EXPECT_EQ(color.a, 1);
    EXPECT_NEAR(map->evalMonoImpl(context, nullptr).value, color.getRgb().getMean(), 1e-6);
    return color.getRgb();
  }

  MaterialPool pool;
};

}

TEST_F(ShaderReplacements, SidesHaveTheirColorsUntilTheFrameEnds) {
  BaseShader* const shader = insertColor({0.5, 0.25, 0});
  shader->GetDataInstance()->SetVector(1002, {0, 0, 1});
  start();
  // The holder keeps the map alive beyond the pool's finalize(), so the test can ask it again
  // afterwards. From then on both sides must give the default colour instead of 0.5, 0.25, 0 and
  // blue.
  EntityHolder<IMap> const map = pool.getShader(shader, nullptr, ShaderFlag::NoColorConversion, {});
  expectNear(evaluate(map), {0.5f, 0.25f, 0});
  expectNear(evaluate(map, true), {0, 0, 1});
  pool.finalize();
  expectNear(evaluate(map), {});
  expectNear(evaluate(map, true), {});
}

TEST_F(ShaderReplacements, ExportedScenesSayWhatTheyLack) {
  start(MaterialPool::Flag::ExportShaders);
  EXPECT_TRUE(dynamicPointerCast<UnsupportedMap>(
      pool.getShader(insertColor({1, 1, 1}), nullptr, ShaderFlag::NoColorConversion, {})));
}

TEST_F(ShaderReplacements, OnlyNormalDirectionsAreReplacedInRenders) {
  for (Int32 type : {NodeType::NormalDirectionShader, NodeType::FilterShader, NodeType::LayerShader,
                     NodeType::NoiseShader, NodeType::VertexMapShader})
    EXPECT_EQ(BaseNubrixShaderReplacement::findReplacement(insertShader(type), {}) != nullptr,
              type == NodeType::NormalDirectionShader);
  // The noise replacement accepts a noise shader when asked itself, although findReplacement
  // returned nothing for that type above. For bump it declines.
  NoiseShaderReplacement const noise;
  BaseNubrixShaderReplacement const& replacement = noise;
  EXPECT_TRUE(replacement.canReplace(insertShader(NodeType::NoiseShader), {}));
  EXPECT_FALSE(replacement.canReplace(insertShader(NodeType::NoiseShader), {MapProperties::Bump}));
}

TEST_F(ShaderReplacements, FiltersChangeColorsStepByStep) {
  struct {
    ::Vector color;
    // Pairs of parameter id and value. Switches are kept as numbers here too and become booleans
    // in the loop below.
    std::vector<std::pair<Int32, double>> parameters;
    // A turn by 2 pi changes nothing, and one by -pi / 3 takes red to magenta. Raising lightness
    // 0.5 by 0.25 gives 1, 0.5, 0.75. Clipping to 0.2 and 0.8 stretches what lies between: (0.5 -
    // 0.2) / 0.6 = 0.5, while 0.9 ends at 1 and 0.1 at 0. With both limits at 0.5 there is no
    // range to divide by, and a value on the limit becomes 0. Saturated greys turn red; the last
    // one would turn blue if its rounding error counted as a hue.
    Rgb expected;
  } const CASES[] = {
      {{0.3, 0.6, 0.9}, {}, {0.3f, 0.6f, 0.9f}},
      {{0.3, 0.6, 0.9}, {{1002, 2 * std::numbers::pi}}, {0.3f, 0.6f, 0.9f}},
      {{1, 0, 0}, {{1002, -std::numbers::pi / 3}}, {1, 0, 1}},
      {{1, 0, 0.5}, {{1004, 0.25}}, {1, 0.5f, 0.75f}},  // a red with a little blue keeps its hue
      {{2, 3, 4}, {{1006, 0.5}}, {2.5f, 3.5f, 4.5f}},   // light beyond white stays
      {{0.5, 0.9, 0.1}, {{1010, 1}, {1008, 0.2}, {1009, 0.8}}, {0.5f, 1, 0}},
      {{0.5, 0.9, 0.1}, {{1010, 1}, {1008, 0.5}, {1009, 0.5}}, {0, 1, 0}},
      {{0.5, 0.9, 0.1}, {{1007, -1}}, {0.5f, 0.5f, 0.5f}},
      {{0.5, 0.5, 0.5}, {{1005, 1}, {1003, 1}}, {1, 0, 0}},
      {{0.5, 0.5, 0.50000006}, {{1003, 1}}, {1, 0, 0}},  // grey but for rounding
  };
  start();
  for (auto const& test : CASES) {
    // The distance from the start of the table is the index of the case, shown when an expectation
    // fails.
    SCOPED_TRACE(int(&test - CASES));
    BaseShader* const filter = insertShader(NodeType::FilterShader);
    BaseContainer& c = *filter->GetDataInstance();
    c.SetLink(1001, insertColor(test.color));
    for (auto const& [id, value] : test.parameters) {
      // These two ids are switches and have to be stored as booleans, all others as floats.
      if (id == 1005 || id == 1010)
        c.SetBool(id, value != 0);
      else
        c.SetFloat(id, value);
    }
    expectNear(evaluate(build(FilterShaderReplacement(), filter)), test.expected);
  }
  // A filter without a linked texture still yields a map, with the default colour.
  expectNear(evaluate(build(FilterShaderReplacement(), insertShader(NodeType::FilterShader))), {});
}

TEST_F(ShaderReplacements, WithoutDataThereIsOneColor) {
  start();
  // For these three kinds the noise is even, and its colour is the one stored under 1009.
  for (Int32 kind : {1999, 2000, 2099}) {
    BaseShader* const noise = insertShader(NodeType::NoiseShader);
    noise->GetDataInstance()->SetInt32(1001, kind);
    noise->GetDataInstance()->SetVector(1009, {0.2, 0.4, 0.6});
    expectNear(evaluate(build(NoiseShaderReplacement(), noise)), {0.2f, 0.4f, 0.6f});
  }
  // Without a linked vertex map the result is white; a layer shader without layers gives the
  // default colour.
  expectNear(evaluate(build(VertexMapShaderReplacement(), insertShader(NodeType::VertexMapShader))), {1, 1, 1});
  expectNear(evaluate(build(LayerShaderReplacement(), insertShader(NodeType::LayerShader))), {});
}

}
