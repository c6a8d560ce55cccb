// Shaders that lay their textures in another way: what their parameters do in the core, and the way back.
#include <random>

#include "cinema/NodeData.h"
#include "cinema/NodeTypes.h"
#include "materials/HostSample.h"
#include "materials/NodesInDocument.h"
#include "materials/shaders/BitmapParameters.h"
#include "materials/utils/MaterialImporter.h"
#include "plugin/PluginIds.h"
#include "renderer/MaterialPool.h"
#include "tintora/TriplanarMap.h"
#include "tintora/UvwRandomizerMap.h"
#include "tintora/testing/FixedShadeContext.h"
#include "utils/DocumentUtils.h"

using namespace Kestal;
using namespace Kestal::Nubrix;

namespace {

namespace Triplanar {
// Each side starts with the id of its colour, and the rest of its slot follows at the offsets
// below: the texture of SideX is 11811 + 1 = 11812, its mode 11811 + 4 = 11815.
enum : Int32 { OneForAll = 11801, SideX = 11811, SideY = 11821, SideZ = 11831, Blend = 11841 };
enum : Int32 { Space = 11851, Reference = 11852, Size = 11853, Offset = 11854, Rotation = 11855 };
}
namespace UvwRandom {
enum : Int32 { Color = 12301, EveryTile = 12307, TileSize = 12308, Blend = 12309, DiffersBy = 12311, Seed = 12312 };
// Further parameters of the same group follow these ids directly, so the tests write OffsetU + 1
// or ScaleV + 2.
enum : Int32 { OffsetU = 12314, OffsetV = 12317, Rotation = 12321, ScaleU = 12325, ScaleV = 12328 };
enum : Int32 { UniformScale = 12331, KeepContrast = 12332 };
}
constexpr Int32 TEXTURE = 1, LEVEL = 2, AMOUNT = 3, MODE = 4;  // after the colour

class ProjectingShaders : public NodesInDocument {
 protected:
  // color is the id of the slot's colour, from which the link is found. The image becomes a child
  // of the shader, which then owns it, so callers have nothing to free.
  void addImage(BaseShader* shader, Int32 color) {
    BaseShader* const image = BaseShader::Alloc(ShaderType::Bitmap);
    image->GetDataInstance()->SetFilename(BitmapParameter::File, Filename(SOURCE_DIR "/examples/cloth.png"));
    shader->InsertShader(image);
    shader->GetDataInstance()->SetLink(color + TEXTURE, image);
  }

  // As scenes hold it that leave the host.
  EntityHolder<IMap> build(BaseShader* shader) {
    MaterialPool pool;
    pool.initialize(document, Flags(MaterialPool::Flag::NoHostShading) | MaterialPool::Flag::ExportShaders);
    EntityHolder<IMap> const map = pool.getShader(shader, nullptr, ShaderFlag::InitializeShader, {});
    // The map is held by its own pointer and outlives the pool, so callers may evaluate it after
    // this.
    pool.finalize();
    EXPECT_TRUE(map);
    return map;
  }
  // Coordinates reach beyond one tile and below zero, to cover repetition as well. Local and world
  // positions are drawn apart, so a map that comes back in the wrong space shows other colours.
  static void moveAnywhere(FixedShadeContext& context, std::mt19937& random) {
    std::uniform_real_distribution<float> anywhere(-2, 2);
    auto const get = [&] { return Dir(anywhere(random), anywhere(random), anywhere(random)); };
    context.uvw = vectorCast<Pos>(get());
    context.localPosition = vectorCast<Pos>(get() * 200);
    context.worldPosition = vectorCast<WorldPos>(get() * 200);
    context.normal = getNormalized(get());
  }
  // Core map, new shader and core map again: no point shows another colour.
  void expectToComeBack(BaseShader* shader) {
    EntityHolder<IMap> const map = build(shader);
    ImportSettings settings;
    // With the document's own unit as the scale, lengths must come back unchanged.
    settings.scale = float(getDocumentToMmUnitScale(document));
    BaseShader* const back = MaterialImporter::importMap(map, document, settings);
    // A failed ASSERT leaves this helper only; the loop of the calling test goes on with its next
    // change.
    ASSERT_TRUE(back);
    ASSERT_EQ(back->GetType(), shader->GetType());
    // Hands the new shader to the document, which frees it later, and puts it where build finds
    // the former one too.
    document->InsertShader(back);
    ColorOrMap::Evaluator const first{ColorOrMap(map)}, second{ColorOrMap(build(back))};
    std::mt19937 random;
    uint64_t number = 0;
    FixedShadeContext context;
    // The context keeps a pointer, so the loop changes the property by writing to number. It is 0
    // at first, then i << 30; from i = 4 on, that is 2^32 and more, so the upper half of the 64
    // bits varies too.
    context.userProperty = &number;
    int different = 0;
    for (int i = 0; i < 10000; ++i, number = uint64_t(i) << 30) {
      moveAnywhere(context, random);
      Rgb const a = first.evalColor(context, nullptr).getRgb(), b = second.evalColor(context, nullptr).getRgb();
      // The negated comparison also counts NaN as different, which a plain >= would let pass.
      different += !(std::abs(a.r - b.r) + std::abs(a.g - b.g) + std::abs(a.b - b.b) < 1e-3f);
    }
    // One count at the end instead of a check per point keeps a broken shader from reporting
    // thousands of failures.
    EXPECT_EQ(different, 0);
  }
  Bool isEnabled(BaseShader* shader, Int32 id) { return shader->GetEnabling(id, GeData(), {}, nullptr); }
};

}

TEST_F(ProjectingShaders, TriplanarComesBackFromTheCoreAsItWas) {
  BaseShader* const shader = insertShader(ShaderType::Triplanar);
  addImage(shader, Triplanar::SideX);
  // The changes add up, so their order matters: OneForAll goes off before SideY gets its level,
  // since the other sides have no effect until then. The last step sees all of them together.
  std::pair<Int32, GeData> const CHANGES[] = {{Triplanar::Size, 35.0},
                                              {Triplanar::Offset, ::Vector(5, 10, 15)},
                                              {Triplanar::Rotation, ::Vector(0.5, 0.2, 0.1)},
                                              {Triplanar::SideX + LEVEL, 0.5},
                                              {Triplanar::OneForAll, false},
                                              {Triplanar::SideY + LEVEL, 0.25},
                                              {Triplanar::Space, 1},
                                              {Triplanar::Blend, 0.9}};
  for (auto const& [id, value] : CHANGES) {
    SCOPED_TRACE(id);
    shader->GetDataInstance()->SetData(id, value);
    expectToComeBack(shader);
  }
  // Side Z can show its own image now, as OneForAll is off since the loop.
  addImage(shader, Triplanar::SideZ);
  expectToComeBack(shader);
}

TEST_F(ProjectingShaders, TheRandomizerComesBackFromTheCoreAsItWas) {
  BaseShader* const shader = insertShader(ShaderType::UvwRandomizer);
  addImage(shader, UvwRandom::Color);
  // These add up as well. UniformScale goes off before ScaleV changes, and the seed is set before
  // EveryTile, which takes its effect away.
  std::pair<Int32, GeData> const CHANGES[] = {
      {UvwRandom::OffsetU + 1, 1.0},    {UvwRandom::OffsetV + 1, 1.0}, {UvwRandom::OffsetV + 2, 0.25},
      {UvwRandom::Rotation + 1, 360.0}, {UvwRandom::ScaleU + 1, 3.0},  {UvwRandom::UniformScale, false},
      {UvwRandom::ScaleV, 0.5},         {UvwRandom::Seed, 7},          {UvwRandom::DiffersBy, 0},
      {UvwRandom::EveryTile, true},     {UvwRandom::TileSize, 0.5},    {UvwRandom::Blend, 0.75},
      {UvwRandom::KeepContrast, false}};
  for (auto const& [id, value] : CHANGES) {
    SCOPED_TRACE(id);
    shader->GetDataInstance()->SetData(id, value);
    expectToComeBack(shader);
  }
}

// Where nothing is projected or left to chance, as on a flat card.
TEST_F(ProjectingShaders, TheHostSamplesWhatTheCoreRenders) {
  for (auto const& [type, color] : {std::pair(ShaderType::Triplanar, Int32(Triplanar::SideX)),
                                    {ShaderType::UvwRandomizer, Int32(UvwRandom::Color)}}) {
    BaseShader* const shader = insertShader(type);
    BaseContainer& c = *shader->GetDataInstance();
    addImage(shader, color);
    c.SetVector(color, ::Vector(0.3, 0.6, 0.9));
    c.SetFloat(color + LEVEL, 0.75);
    c.SetFloat(color + AMOUNT, 0.5);
    c.SetInt32(color + MODE, 1);
    ColorOrMap::Evaluator const map{ColorOrMap(build(shader))};
    HostSample host(shader, document);
    for (int i = 0; i < 100; ++i) {
      FixedShadeContext context;
      // The steps run past 1 in both directions, up to 3.663 and 2.079, so the repetition of the
      // image is compared too.
      context.uvw = {float(i) * 0.037f, float(i) * 0.021f, 0};
      context.normal = {1, 0, 0};
      // A card facing along x, on which 100 units make one tile. At i = 10 the uvw is (0.37, 0.21)
      // and the position (0, -21, 37), so side X finds the same spot of the image as the host does
      // by uvw.
      context.localPosition = {0, -100 * context.uvw.y, 100 * context.uvw.x};
      expectNear(map.evalColor(context, nullptr).getRgb(), host.at(context.uvw), 0.02);
    }
  }
}

TEST_F(ProjectingShaders, AReferenceObjectCarriesTheTexture) {
  BaseShader* const shader = insertShader(ShaderType::Triplanar);
  BaseObject* const object = BaseObject::Alloc(Onull);
  document->InsertObject(object, nullptr, nullptr);
  // The offset comes first, then the three axes: a quarter turn about z with a scale of 2.
  object->SetMg({{10, 20, 30}, {0, 2, 0}, {-2, 0, 0}, {0, 0, 2}});
  BaseContainer& c = *shader->GetDataInstance();
  c.SetLink(Triplanar::Reference, object);
  c.SetInt32(Triplanar::Space, 1);
  // In space 1 the linked object has no say and the transform stays the identity.
  EXPECT_EQ(dynamicPointerCast<TriplanarMap>(build(shader))->data.reference.get(), AffineTm());
  c.SetInt32(Triplanar::Space, 2);
  auto const map = dynamicPointerCast<TriplanarMap>(build(shader));
  EXPECT_EQ(map->data.space.get(), TriplanarMap::Space::World);
  // The axes of the object become the columns and its offset the last one: the y axis (-2, 0, 0)
  // is the second column, read downwards.
  EXPECT_EQ(map->data.reference.get(), (AffineTm{{{0, -2, 0, 10}, {2, 0, 0, 20}, {0, 0, 2, 30}}}));
}

TEST_F(ProjectingShaders, OldRandomizersTellInstancesApart) {
  BaseShader* const shader = insertShader(ShaderType::UvwRandomizer);
  // Compares the mode in the core with the parameter that the user sees, then returns it, so each
  // call below checks both.
  auto const getMode = [&] {
    GeData shown;
    EXPECT_TRUE(shader->GetParameter(UvwRandom::DiffersBy, shown));
    EXPECT_EQ(int(dynamicPointerCast<UvwRandomizerMap>(build(shader))->data.mode.get()), shown.GetInt32());
    return shown.GetInt32();
  };
  EXPECT_EQ(getMode(), 2);
  // The level passed to Read stands for the age of the saved shader. Level 1 leaves the mode at 2,
  // so this must run before the next Read, which changes it.
  EXPECT_TRUE(shader->GetNodeData()->Read(shader, nullptr, 1));
  EXPECT_EQ(getMode(), 2);
  // Level 0 puts 0 in place of the 2, but further down it leaves a mode of 4 as it is.
  EXPECT_TRUE(shader->GetNodeData()->Read(shader, nullptr, 0));
  EXPECT_EQ(getMode(), 0);
  shader->GetDataInstance()->SetInt32(UvwRandom::DiffersBy, 4);
  EXPECT_TRUE(shader->GetNodeData()->Read(shader, nullptr, 0));
  EXPECT_EQ(getMode(), 4);
}

TEST_F(ProjectingShaders, ParametersWithoutEffectAreGrey) {
  struct {
    Int32 type, changed;
    GeData value;
    Int32 shown;
    // State before the change; afterwards the opposite is expected, so a row that has no influence
    // on the parameter fails.
    Bool before;
  } const CASES[] = {{ShaderType::Triplanar, Triplanar::OneForAll, false, Triplanar::SideZ + MODE, false},
                     {ShaderType::Triplanar, Triplanar::Space, 2, Triplanar::Reference, false},
                     {ShaderType::UvwRandomizer, UvwRandom::DiffersBy, 4, UvwRandom::Seed, true},
                     {ShaderType::UvwRandomizer, UvwRandom::EveryTile, true, UvwRandom::Seed, true},
                     {ShaderType::UvwRandomizer, UvwRandom::UniformScale, false, UvwRandom::ScaleV + 2, false},
                     {ShaderType::UvwRandomizer, UvwRandom::Blend, 0.0, UvwRandom::KeepContrast, true}};
  for (auto const& test : CASES) {
    // A new shader for each row keeps the changes apart.
    BaseShader* const shader = insertShader(test.type);
    EXPECT_EQ(isEnabled(shader, test.shown), test.before) << test.shown;
    shader->GetDataInstance()->SetData(test.changed, test.value);
    EXPECT_EQ(isEnabled(shader, test.shown), !test.before) << test.shown;
  }
}
