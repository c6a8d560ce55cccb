// Shaders of the renderer where the host samples them.
#include "cinema/BaseShader.h"
#include "cinema/NodeTypes.h"
#include "materials/maps/SimpleMaps.h"
#include "plugin/ShaderPlugin.h"
#include "support/RunningHost.h"

using namespace Kestal;
using namespace Kestal::Nubrix;

namespace {

// A colour mixed with a texture.
class MixingShader : public NubrixShaderPlugin<MixingShader, 1099003> {
 public:
  static constexpr ColorMapIdSet IDS{1, 2, 3, 4, 5, 6};
  EntityHolder<IMap> buildMap(BuildShaderData const&) override { return {}; }
  Int32 initializeExternalRender(BaseShader* shader, InitRenderStruct const& init) override {
    // Builds the mix from the parameters under IDS and keeps it in mExternalMap for the samples
    // that follow.
    mExternalMap = initializeExternalMixBlock(shader, init, IDS);
    return InitRenderResult::Ok;
  }
};

}

using ShaderNode = RunningHost;

TEST_F(ShaderNode, MixesColourAndTextureForTheHost) {
  constexpr auto IDS = MixingShader::IDS;
  MixingShader::registerShader("", 0, 0);
  BaseShader* shader = BaseShader::Alloc(MixingShader::PLUGIN_ID);
  BaseShader* const texture = BaseShader::Alloc(NodeType::ColourShader);
  shader->InsertShader(texture);
  texture->GetDataInstance()->SetVector(1000, {0.5, 0.5, 0.5});
  BaseContainer& parameters = *shader->GetDataInstance();
  parameters.SetVector(IDS.colorId, {0.1, 0.1, 0.1});
  // Scale and multiplier both act on the colour: 0.1 * 2 * 10 = 2, the value expected without a
  // texture. The texture gets the multiplier alone, 0.5 * 10 = 5.
  parameters.SetFloat(IDS.colorScaleId, 2);
  parameters.SetFloat(IDS.multiplierId, 10);
  parameters.SetFloat(IDS.mixAmountId, 0.25);

  auto const sample = [&] {
    // The parameters change between samples, so each sample has its own InitRender and FreeRender
    // around it.
    EXPECT_EQ(shader->InitRender(InitRenderStruct()), InitRenderResult::Ok);
    ChannelData data{};
    double const result = shader->Sample(&data).x;
    shader->FreeRender();
    return result;
  };
  EXPECT_NEAR(sample(), 2, 1e-6);  // no texture: the colour
  parameters.SetLink(IDS.shaderId, texture);
  // With 0.2 as scaled colour, 0.5 as texture and 0.25 as amount, all times 10 at the end: mode 0
  // blends, 0.2 * 0.75 + 0.5 * 0.25 = 0.275; mode 1 adds a quarter of the texture, 0.325; mode 2
  // takes a quarter of the colour from the texture, 0.45; mode 3 is a quarter of the product,
  // 0.025; mode 4 blends towards the product, 0.15 + 0.025 = 0.175. The modes 7 and -1 give the
  // texture alone.
  struct {
    Int32 mode;
    double result;
  } const MODES[] = {{0, 2.75}, {1, 3.25}, {2, 4.5}, {3, 0.25}, {4, 1.75}, {7, 5}, {-1, 5}};
  for (auto const& mode : MODES) {
    parameters.SetInt32(IDS.mixModeId, mode.mode);
    EXPECT_NEAR(sample(), mode.result, 1e-6) << mode.mode;
  }
  BaseShader::Free(shader);
}

// The plug-in starts several times in one process, and its list of replacements is short.
TEST_F(ShaderNode, ReplacementsJoinOnce) {
  class NoReplacement : public NubrixShaderReplacement<NoReplacement> {
   public:
    bool canReplace(BaseShader*, MapProperties) const override { return false; }
    EntityHolder<IMap> buildMap(BaseNubrixShader::BuildShaderData const&, BaseShader*) const override { return {}; }
  };
  // Other replacements may be in the list already, so the test counts from here.
  int const before = BaseNubrixShaderReplacement::replacements.size();
  for (int start = 0; start < 3; ++start) EXPECT_TRUE(NoReplacement::registerPlugin());
  EXPECT_EQ(BaseNubrixShaderReplacement::replacements.size(), before + 1);
}
