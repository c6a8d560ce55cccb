// A shader makes one map of its parameters: renders and the host's previews must agree on it.
#include "cinema/BaseDocument.h"
#include "cinema/BaseShader.h"
#include "cinema/NodeTypes.h"
#include "cinema/ShaderSampling.h"
#include "plugin/PluginIds.h"
#include "plugin/ShaderPlugin.h"
#include "renderer/MaterialPool.h"
#include "support/RunningPlugin.h"
#include "tintora/ColorMathMap.h"
#include "tintora/ConstantColorMap.h"
#include "tintora/UnsupportedMap.h"
#include "tintora/testing/FixedShadeContext.h"

using namespace Kestal;
using namespace Kestal::Nubrix;

namespace {

// Half of everything.
class GreyShader : public NubrixShaderPlugin<GreyShader, 1099004> {
 public:
  // Takes no inputs, so as a texture it gives the same 0.5 for the core and the host.
  EntityHolder<IMap> makeMap(Inputs&) override {
    auto const map = makeEntity<ConstantColorMap>();
    map->data.color = Rgb(0.5f, 0.5f, 0.5f);
    return map;
  }
};

// Shows one of its inputs as it is.
class ShowingShader : public NubrixShaderPlugin<ShowingShader, 1099005> {
 public:
  static constexpr Int32 TEXTURE = 1, SHOWN = 2;
  // COLOR has a multiplier and a mix with its texture; AMOUNT has just a value and a texture,
  // which are multiplied.
  static constexpr ColorMapIdSet COLOR{11, 12, 13, 14, 15},
      AMOUNT{.colorId = 21, .shaderId = 22, .slotType = MapSlotType::TextureTimesColor};
  enum Shown { Texture, Color, Amount };

  // Asks for the chosen input alone. Amounts are fetched without colour conversion, so 0.8 stays
  // 0.8, whereas a colour is turned from display to linear values.
  EntityHolder<IMap> makeMap(Inputs& inputs) override {
    auto const map = makeEntity<ColorMathMap>();
    Int32 const shown = inputs.parameters.GetInt32(SHOWN);
    map->data.input = shown == Texture ? inputs.getTexture(TEXTURE)
                      : shown == Color ? inputs.getSlot(COLOR)
                                       : inputs.getSlot(AMOUNT, ShaderFlag::NoColorConversion);
    return map;
  }
  // Lets the importer make this shader from a map without a translation of its own;
  // ComeBackFromCoreMaps relies on it.
  static BaseShader* importShader(EntityHolder<UnsupportedMap> const&, BaseDocument*, ImportSettings const&) {
    return BaseShader::Alloc(PLUGIN_ID);
  }
};

class ShaderInputs : public RunningPlugin {
 protected:
  void SetUp() override {
    RunningPlugin::SetUp();
    // Both types must be registered before Alloc can make shaders of them.
    GreyShader::registerShader("", 0);
    ShowingShader::registerShader("", 0);
    document = BaseDocument::Alloc();
    shader = BaseShader::Alloc(ShowingShader::PLUGIN_ID);
    document->InsertShader(shader);
  }
  void TearDown() override {
    // Frees the shaders that were inserted along with it, while the plugin is still running.
    BaseDocument::Free(document);
    RunningPlugin::TearDown();
  }
  // The texture becomes a child of the current shader but has no effect until a test links it.
  BaseShader* insertTexture(Int32 type) {
    BaseShader* const texture = BaseShader::Alloc(type);
    shader->InsertShader(texture);
    return texture;
  }
  // One full cycle of the host, begun and released here, so parameters may change between calls.
  // Red stands for all channels, as the tests use greys.
  double sampleForHost() {
    EXPECT_EQ(shader->InitRender(InitRenderStruct(document)), InitRenderResult::Ok);
    ChannelData data{};
    double const result = shader->Sample(&data).x;
    shader->FreeRender();
    return result;
  }
  // Builds the map in a new pool each time, so it follows the latest parameters. more adds flags,
  // such as the one for slots that hold amounts.
  double evaluateForCore(Flags<ShaderFlag> more = {}) {
    MaterialPool pool;
    pool.initialize(document, MaterialPool::Flag::NoHostShading);
    ColorOrMap::Evaluator const map(
        ColorOrMap(pool.getShader(shader, nullptr, more | ShaderFlag::InitializeShader, {})));
    FixedShadeContext context;
    // All corners lie in one point, which lets a wire shader show the colour of its lines.
    context.triangleVertices = StaticArray<Pos, 3>{};  // on an edge
    double const result = map.evalColor(context, nullptr).r;
    pool.finalize();
    return result;
  }

  BaseDocument* document = nullptr;
  BaseShader* shader = nullptr;
};

}

TEST_F(ShaderInputs, AreTheSameForCoreAndHost) {
  using S = ShowingShader;
  // The sRGB curve takes 0.735357 to 0.5: ((0.735357 + 0.055) / 1.055)^2.4.
  constexpr double DISPLAY = 0.735357, LINEAR = 0.5;  // of the same grey
  BaseContainer& c = *shader->GetDataInstance();
  c.SetVector(S::COLOR.colorId, {DISPLAY, DISPLAY, DISPLAY});
  c.SetFloat(S::COLOR.multiplierId, 3);
  c.SetFloat(S::COLOR.mixAmountId, 0.25);
  c.SetFloat(S::AMOUNT.colorId, 0.8);

  struct {
    Int32 shown, mode;
    // Without a texture the mix amount does nothing, and the colour gives 3 * 0.5 = 1.5. Mode 0
    // blends two equal greys and gives 1.5 again; mode 3 multiplies, 3 * 0.25 * 0.5 * 0.5 =
    // 0.1875. An amount of 0.8 becomes 0.4.
    double alone, textured;
  } const CASES[] = {{S::Texture, 0, 0, 0.5},
                     {S::Color, 0, 3 * LINEAR, 3 * (0.75 * LINEAR + 0.25 * 0.5)},
                     {S::Color, 3, 3 * LINEAR, 3 * 0.25 * LINEAR * 0.5},
                     {S::Amount, 0, 0.8, 0.8 * 0.5}};
  BaseShader* const texture = insertTexture(GreyShader::PLUGIN_ID);
  for (auto const& test : CASES)
    for (bool const isTextured : {false, true}) {
      SCOPED_TRACE(testing::Message() << test.shown << ", mode " << test.mode << ", textured " << isTextured);
      c.SetInt32(S::SHOWN, test.shown);
      c.SetInt32(S::COLOR.mixModeId, test.mode);
      // Sets all three links at once, as SHOWN decides which of them counts. Null takes away what
      // the previous round linked.
      for (Int32 const link : {S::TEXTURE, S::COLOR.shaderId, S::AMOUNT.shaderId})
        c.SetLink(link, isTextured ? texture : nullptr);
      double const expected = isTextured ? test.textured : test.alone;
      EXPECT_NEAR(sampleForHost(), expected, 1e-4);
      EXPECT_NEAR(evaluateForCore(), expected, 1e-4);
    }
}

// An edit removes one while the host's picture is made.
TEST_F(ShaderInputs, MayBeFreedBeforeTheirUser) {
  BaseShader* texture = insertTexture(GreyShader::PLUGIN_ID);
  shader->GetDataInstance()->SetLink(ShowingShader::TEXTURE, texture);
  ASSERT_EQ(shader->InitRender(InitRenderStruct(document)), InitRenderResult::Ok);
  // Must happen between InitRender and FreeRender, while the shader is still prepared with this
  // texture.
  BaseShader::Free(texture);
  shader->FreeRender();  // sanitizers see when it looks for the texture
  // The link leads nowhere now, so the result is 0, as for an empty texture.
  EXPECT_NEAR(sampleForHost(), 0, 1e-4);
}

// Shaders that choose among colours show the same ones in every channel, also in those that hold amounts.
TEST_F(ShaderInputs, MayStayColorsInAmounts) {
  constexpr double DISPLAY = 0.735357, LINEAR = 0.5;
  constexpr std::pair<Int32, Int32> COLORS[] = {{ShaderType::Wire, 11101},
                                                {ShaderType::Distance, 26031},
                                                {ShaderType::Triplanar, 11811},
                                                {ShaderType::UvwRandomizer, 12301},
                                                {ShaderType::Mixture, 23011}};
  for (auto const& [type, color] : COLORS) {
    // Replaces the shader of the fixture, since evaluateForCore looks at that one. The document
    // keeps the former ones and frees them in TearDown.
    shader = BaseShader::Alloc(type);
    document->InsertShader(shader);
    shader->GetDataInstance()->SetVector(color, {DISPLAY, DISPLAY, DISPLAY});
    EXPECT_NEAR(evaluateForCore(), LINEAR, 1e-4) << type;
    // Unlike an AMOUNT, which the flag leaves as entered, these colours are converted all the
    // same; otherwise 0.735357 would come out.
    EXPECT_NEAR(evaluateForCore(ShaderFlag::NoColorConversion), LINEAR, 1e-4) << type;
  }
}

// The rest of a shader still shows; only one that hands on a texture is no use without it.
TEST_F(ShaderInputs, DoWithoutTexturesThatTheHostCannotSample) {
  constexpr Int32 HANDED_ON = 11650;
  BaseShader* const image = insertTexture(NodeType::BitmapShader);
  image->GetDataInstance()->SetFilename(1000, Filename("/nowhere/gone.png"));
  BaseContainer& c = *shader->GetDataInstance();
  c.SetInt32(ShowingShader::SHOWN, ShowingShader::Amount);
  c.SetFloat(ShowingShader::AMOUNT.colorId, 0.8);
  c.SetLink(ShowingShader::AMOUNT.shaderId, image);
  // The amount is left as if nothing were linked: 0.8, not 0.8 times black.
  EXPECT_NEAR(sampleForHost(), 0.8, 1e-4);

  shader = BaseShader::Alloc(ShaderType::TonemapControl);
  document->InsertShader(shader);
  shader->GetDataInstance()->SetLink(HANDED_ON, image);
  // This shader has nothing to show but the linked texture, so it reports that it cannot start
  // instead of showing a substitute.
  EXPECT_EQ(shader->InitRender(InitRenderStruct(document)), InitRenderResult::NotReady);
}

TEST_F(ShaderInputs, ComeBackFromCoreMaps) {
  // The map is empty, so the type of the result depends on importShader of the registered plugin
  // alone.
  BaseShader* made = MaterialImporter::importMap(makeEntity<UnsupportedMap>(), document, {});
  ASSERT_TRUE(made);
  EXPECT_EQ(made->GetType(), ShowingShader::PLUGIN_ID);
  // It was not inserted into the document, so TearDown would not free it.
  BaseShader::Free(made);
}
