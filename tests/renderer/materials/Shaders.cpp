/*
 * Checks how the pool turns shaders into maps, how long it keeps them and what an edit rebuilds.
 * PassingShader asks the pool for the map of its inner shader from within its own build, so chains
 * and circles of shaders can be set up, and its counter shows whether a request was served from
 * the cache. Host colour shaders supply real maps at the end of such chains, which become detached
 * when their slot is dropped. The last test ties shaders and materials together through links in
 * their containers and follows an edit along them.
 */
#include "MaterialPoolTest.h"
#include "cinema/BaseTag.h"
#include "materials/maps/C4DShaderMap.h"
#include "materials/maps/SimpleMaps.h"
#include "plugin/ShaderPlugin.h"
#include "renderer/materials/ShaderMaps.h"

using namespace Kestal;
using namespace Kestal::Nubrix;

namespace {

// A shader of the renderer whose map is that of another one.
class PassingShader : public NubrixShaderPlugin<PassingShader, 1099002> {
 public:
  EntityHolder<IMap> buildMap(BuildShaderData const& request) override {
    ++builds;
    // A null inner shader yields no map, and an inner shader that is this one leads back to the
    // slot being built; the pool answers both with its fallback.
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
    // The registry is cleared before the base class shuts down the pool's document and the host,
    // the reverse of SetUp.
    BaseNubrixShader::registeredShaders.clear();
    MaterialPoolTest::TearDown();
  }
  BaseShader* addShader(int type) {
    BaseShader* shader = BaseShader::Alloc(type);
    document->InsertShader(shader);
    return shader;
  }
  // Hides the function of the same name for materials, which is why tests here call that one as
  // MaterialPoolTest::dataOf.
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
  // The outer shader passes on the map of the inner one, so both slots hold the same handle.
  EXPECT_EQ(getMap(colour), map);
  EXPECT_EQ(dataOf(outer).builds, 1);

  auto const hostMap = dynamicPointerCast<C4DShaderMap>(map);
  ASSERT_TRUE(hostMap);
  pool.reset();
  // The test's own pointer keeps the map in existence; detaching is what shows that the pool has
  // let go of it.
  EXPECT_TRUE(hostMap->isDetached());
  EXPECT_FALSE(getMap(outer) == map);
}

TEST_F(ShaderSlots, ShadersMadeForAMaterialEndWithThoseInsideThemWhenItChanges) {
  BaseMaterial* const material = add(native());
  BaseShader *const made = BaseShader::Alloc(NodeType::ColourShader), *const held = BaseShader::Alloc(made->GetType());
  made->InsertShader(held);
  // Just the outer shader is stored for the material, and neither is in the document. The one
  // inside can be reached through its parent alone, yet its map must end as well.
  pool.storeManualShader(made, material);
  auto const map = dynamicPointerCast<C4DShaderMap>(getMap(held));
  ASSERT_TRUE(map);
  pool.markDependenciesDirty(*material);
  EXPECT_TRUE(map->isDetached());
}

TEST_F(ShaderSlots, ShadersWithoutAMapAreBlack) {
  EntityHolder<IMap> const black = pool.getSpecialMap(Kestal::Nubrix::Detail::MaterialPoolSpecialMap::Fallback);
  BaseShader* const circle = addShader(PassingShader::PLUGIN_ID);
  dataOf(circle).inner = circle;
  EXPECT_EQ(getMap(circle), black);
  EXPECT_EQ(getMap(addShader(PassingShader::PLUGIN_ID)), black);
  // No shader at all differs from a shader without a map: it gives null and not black.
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

TEST_F(ShaderSlots, AnEditRebuildsWhatShowsTheNodeAndNothingElse) {
  pool.initialize(document, MaterialPool::Flag::Interactive);
  // Container id under which a node stores its link. The plugins' inner shaders and raw links stay
  // empty, so these links are the sole trace of who shows whom.
  constexpr Int32 LINK = 1;
  BaseObject* const object = BaseObject::Alloc(Ocube);
  document->InsertObject(object, nullptr, nullptr);
  BaseTag* const tag = object->MakeTag(NodeType::TextureTag);

  // Materials show shaders, and one of these another one, which looks at the object.
  BaseShader *const inner = addShader(PassingShader::PLUGIN_ID), *const outer = addShader(PassingShader::PLUGIN_ID),
                    *const separate = addShader(PassingShader::PLUGIN_ID);
  BaseMaterial *const material = add(native()), *const layered = add(native()), *const other = add(native());
  // The chain runs from layered through material, outer and inner to the tag on the object. The
  // pair of other and separate stands apart as a control.
  std::pair<BaseList2D*, BaseList2D*> const links[] = {
      {inner, tag}, {outer, inner}, {material, outer}, {layered, material}, {other, separate}};
  for (auto const& [node, target] : links) node->GetDataInstance()->SetLink(LINK, target);
  auto const buildAll = [&] {
    for (BaseShader* shader : {inner, outer, separate}) getMap(shader);
    for (BaseMaterial* each : {material, layered, other}) build(each);
  };

  // The counts add up over the rows, starting from one build each. Editing the object reaches the
  // whole chain, giving 2 everywhere. Editing the outer shader leaves inner at 2 and takes the
  // rest to 3, and so on up to layered, which ends at 5.
  struct {
    char const* name;
    BaseList2D* edited;
    int inner, outer, material, layered;
  } const cases[] = {{"object", object, 2, 2, 2, 2},
                     {"outer shader", outer, 2, 3, 3, 3},
                     {"material", material, 2, 3, 4, 4},
                     {"layered", layered, 2, 3, 4, 5}};
  buildAll();
  for (auto const& c : cases) {
    pool.markDependenciesDirty(*c.edited);
    // Marking alone builds nothing. Asking for everything again raises the counters of the dirty
    // nodes, while the others come from the cache.
    buildAll();
    EXPECT_EQ(dataOf(inner).builds, c.inner) << c.name;
    EXPECT_EQ(dataOf(outer).builds, c.outer) << c.name;
    EXPECT_EQ(MaterialPoolTest::dataOf(material).builds, c.material) << c.name;
    EXPECT_EQ(MaterialPoolTest::dataOf(layered).builds, c.layered) << c.name;
    EXPECT_EQ(dataOf(separate).builds, 1) << c.name;
    EXPECT_EQ(MaterialPoolTest::dataOf(other).builds, 1) << c.name;
  }
}

}
