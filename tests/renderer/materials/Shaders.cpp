#include "MaterialPoolTest.h"
#include "materials/maps/C4DShaderMap.h"
#include "materials/maps/SimpleMaps.h"
#include "plugin/ShaderPlugin.h"

using namespace Kestal;
using namespace Kestal::Nubrix;

namespace {

// A shader of the renderer whose map is that of another one.
class PassingShader : public NubrixShaderPlugin<PassingShader, 1099002> {
 public:
  EntityHolder<IMap> buildMap(BuildShaderData const& request) override {
    ++builds;
    return request.pool->getShader(inner, request.thread, request.flags, request.properties);
  }
  Int32 initializeExternalRender(BaseShader*, InitRenderStruct const&) override { return InitRenderResult::Ok; }

  BaseShader* inner = nullptr;
  int builds = 0;
};

class ShaderSlots : public MaterialPoolTest {
 protected:
  void SetUp() override {
    MaterialPoolTest::SetUp();
    PassingShader::registerShader("", 0);
  }
  void TearDown() override {
    BaseNubrixShader::registeredShaders.clear();
    MaterialPoolTest::TearDown();
  }
  BaseShader* addShader(int type) {
    BaseShader* shader = BaseShader::Alloc(type);
    document->InsertShader(shader);
    return shader;
  }
  static PassingShader& dataOf(BaseShader* shader) { return *shader->GetNodeData<PassingShader>(); }
  EntityHolder<IMap> getMap(BaseShader* shader) {
    return pool.getShader(shader, nullptr, ShaderFlag::InitializeShader, {});
  }
};

TEST_F(ShaderSlots, AShaderIsBuiltOncePerFrameAndLetGoAtItsEnd) {
  BaseShader* const colour = addShader(NodeType::ColourShader);
  BaseShader* const outer = addShader(PassingShader::PLUGIN_ID);
  dataOf(outer).inner = colour;
  EntityHolder<IMap> const map = getMap(outer);
  EXPECT_EQ(getMap(outer), map);
  EXPECT_EQ(getMap(colour), map);
  EXPECT_EQ(dataOf(outer).builds, 1);

  auto const hostMap = dynamicPointerCast<C4DShaderMap>(map);
  ASSERT_TRUE(hostMap);
  pool.reset();
  EXPECT_TRUE(hostMap->isDetached());
  EXPECT_FALSE(getMap(outer) == map);
}

TEST_F(ShaderSlots, ShadersWithoutAMapAreBlack) {
  EntityHolder<IMap> const black = pool.getSpecialMap(Kestal::Nubrix::Detail::MaterialPoolSpecialMap::Fallback);
  BaseShader* const circle = addShader(PassingShader::PLUGIN_ID);
  dataOf(circle).inner = circle;
  EXPECT_EQ(getMap(circle), black);
  EXPECT_EQ(getMap(addShader(PassingShader::PLUGIN_ID)), black);
  EXPECT_FALSE(getMap(nullptr));
}

TEST_F(ShaderSlots, PoolsThatDoNotRenderKeepTheShaderItself) {
  pool.initialize(document, Flags(MaterialPool::Flag::NoHostShading) | MaterialPool::Flag::ExternalShaders);
  BaseShader* const colour = addShader(NodeType::ColourShader);
  auto const placeholder = dynamicPointerCast<ExternalColorMixMap>(getMap(colour));
  ASSERT_TRUE(placeholder);
  EXPECT_EQ(placeholder->getShader(), colour);

  // A scene for a renderer without the host must not keep anything that asks the host.
  pool.initialize(document, Flags(MaterialPool::Flag::NoHostShading) | MaterialPool::Flag::ExportShaders);
  EntityHolder<IMap> const exported = getMap(colour);
  EXPECT_TRUE(exported);
  EXPECT_FALSE(dynamicPointerCast<AbstractCinemaMap>(exported));
}

}
