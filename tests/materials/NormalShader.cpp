// The shader that bends surfaces: the same look for core, host and exported scenes, and light from the right side.
#include <random>

#include "cinema/NodeTypes.h"
#include "kestal/MainThread.h"
#include "materials/HostSample.h"
#include "materials/NodesInDocument.h"
#include "materials/maps/NormalMap.h"
#include "materials/shaders/BitmapParameters.h"
#include "materials/utils/MaterialImporter.h"
#include "materials/utils/SlotImport.h"
#include "plugin/PluginIds.h"
#include "renderer/MaterialPool.h"
#include "tintora/NormalMap.h"
#include "tintora/testing/FixedShadeContext.h"

namespace Kestal::Nubrix {

namespace {

constexpr Int32 Texture = 11321, Space = 11301, FlipRed = 11311, FlipGreen = 11312, FlipBlue = 11313,
                SwapRedGreen = 11317, Bump = 11332, BumpStrength = 11331;

// Tests make a shader, give it images and set its switches, then compare bumps and colours at
// chosen points. A bump is the vector by which the map changes the normal, so zero means that the
// surface stays as it is.
class NormalShaders : public NodesInDocument {
 protected:
  // An image, linked as the user does it.
  static BaseShader* linkImage(BaseShader* shader, Int32 link, Int32 type = ShaderType::Bitmap) {
    BaseShader* const image = BaseShader::Alloc(type);
    image->GetDataInstance()->SetFilename(
        type == ShaderType::Bitmap ? BitmapParameter::File : HostBitmapParameter::File,
        SOURCE_DIR "/examples/cloth.png");
    // The image is put under the shader before it is linked. The link then goes through
    // SetParameter, because the shader adjusts how an image is read at that moment; writing to the
    // container would miss it.
    image->InsertUnder(shader);
    EXPECT_TRUE(shader->SetParameter(link, GeData(image)));
    return image;
  }
  // The lowest bit flips red, the next flips green and the third swaps the two: 5, or binary 101,
  // flips red and swaps. Counting from 0 to 7 thus covers all combinations.
  static void setSwitches(BaseShader* shader, int bits) {
    for (Int32 const id : {FlipRed, FlipGreen, SwapRedGreen}) {
      shader->GetDataInstance()->SetBool(id, bits & 1);
      bits >>= 1;
    }
  }
};

// The bump of one colour in a space.
Dir bend(int space, Rgb const& color, FixedShadeContext const& context, bool swaps = false) {
  NormalMap::NormalMapData data;
  data.space = space;
  data.swap = swaps;
  // Turns colours from 0 to 1 into directions from -1 to 1: 0.5 becomes 0 and 1 stays 1.
  data.offset = {{-1, -1, -1, 0}};
  data.scale = {{2, 2, 2, 0}};
  auto const texture = makeEntity<Kestal::NormalMap>();  // shows its colour
  texture->data.normalMap = ColorOrMap(color);
  data.normals = ColorOrMap::Evaluator(ColorOrMap(texture));
  // Must live until the map is evaluated, since the map is made with it.
  MaterialPool pool;
  return ColorOrMap::Evaluator(ColorOrMap(makeEntity<NormalMap>(pool, data))).evalBump(context, nullptr);
}
// Hides the global function of the same name inside this namespace, so comparisons of colours have
// to call that one with a leading "::".
void expectNear(Dir const& actual, Dir const& expected) {
  EXPECT_NEAR(actual.x, expected.x, 1e-5);
  EXPECT_NEAR(actual.y, expected.y, 1e-5);
  EXPECT_NEAR(actual.z, expected.z, 1e-5);
}

}

// The numbers of a normal image are directions, and a colour conversion would bend them. The image
// for the bump is not one of normals and keeps its automatic setting.
TEST_F(NormalShaders, ImagesOfNormalsAreReadAsNumbers) {
  BaseShader* const shader = insertShader(ShaderType::Normal);
  EXPECT_EQ(linkImage(shader, Texture)->GetDataInstance()->GetInt32(BitmapParameter::Gamma), BitmapParameter::Linear);
  EXPECT_EQ(
      linkImage(shader, Texture, NodeType::BitmapShader)->GetDataInstance()->GetInt32(HostBitmapParameter::Profile), 1);
  EXPECT_EQ(linkImage(shader, Bump)->GetDataInstance()->GetInt32(BitmapParameter::Gamma), BitmapParameter::Automatic);
}

// Node to core map to node, at 10,000 points: colours and bumps. Another way of the core to say the same does not
// count.
TEST_F(NormalShaders, ComeBackFromTheCore) {
  MaterialPool pool;
  using Flag = MaterialPool::Flag;
  // Shaders are built in their exported form here, since the importer has to make a node from the
  // maps of the core.
  pool.initialize(document, Flags(Flag::NoHostShading) | Flag::ExportShaders);
  auto const build = [&](BaseShader* shader) {
    return ColorOrMap::Evaluator(ColorOrMap(pool.getShader(shader, nullptr, ShaderFlag::InitializeShader, {})));
  };
  std::mt19937 random(1);
  std::uniform_real_distribution<float> anywhere(-2, 2);
  for (int switches = 0; switches < 8; ++switches) {
    SCOPED_TRACE(switches);
    BaseShader* const shader = insertShader(ShaderType::Normal);
    linkImage(shader, Texture);
    linkImage(shader, Bump);
    // Together with the second image this makes bump and normals work at once, so the import has
    // to find both again.
    shader->GetDataInstance()->SetFloat(BumpStrength, 0.5);
    setSwitches(shader, switches);
    ColorOrMap::Evaluator const former = build(shader);
    BaseShader* const imported = MaterialImporter::importMap(former.map, document, {});
    ASSERT_TRUE(imported);
    ASSERT_EQ(imported->GetType(), ShaderType::Normal);
    document->InsertShader(imported);
    for (Int32 const id : {FlipRed, FlipGreen, SwapRedGreen})
      EXPECT_EQ(imported->GetDataInstance()->GetBool(id), shader->GetDataInstance()->GetBool(id)) << id;

    ColorOrMap::Evaluator const latter = build(imported);
    float largest = 0, bent = 0;
    for (int i = 0; i < 10'000 / 8; ++i) {
      FixedShadeContext context;
      // Coordinates from -2 to 2 also reach beyond the image, where its repetition has to match as
      // well.
      context.uvw = {anywhere(random), anywhere(random), 0};
      Rgb const a = former.evalColor(context, nullptr).getRgb(), b = latter.evalColor(context, nullptr).getRgb();
      Dir const bump = former.evalBump(context, nullptr);
      largest = std::max({largest, std::abs(a.r - b.r), std::abs(a.g - b.g), std::abs(a.b - b.b),
                          getLength(bump - latter.evalBump(context, nullptr))});
      // Guards the comparison: two maps that do not bend at all would agree everywhere.
      bent = std::max(bent, getLength(bump));
    }
    EXPECT_LT(largest, 1e-5);
    EXPECT_GT(bent, 0.1);
  }
  pool.finalize();
}

// Renders, exported scenes and previews agree: on the side to which a surface is bent, and on the colours.
TEST_F(NormalShaders, LookTheSameEverywhere) {
  using Flag = MaterialPool::Flag;
  BaseShader* const shader = insertShader(ShaderType::Normal);
  linkImage(shader, Texture);
  FixedShadeContext context;
  context.uvw = {0.3f, 0.6f, 0};
  for (int switches = 0; switches < 8; ++switches) {
    SCOPED_TRACE(switches);
    setSwitches(shader, switches);
    // Uses a fresh pool for each set of flags, as a shared one could return the map made before.
    // The results are plain values, taken before the pool is finalized.
    auto const evaluate = [&](Flags<Flag> flags) {
      MaterialPool pool;
      pool.initialize(document, flags);
      ColorOrMap::Evaluator const map(ColorOrMap(pool.getShader(shader, nullptr, ShaderFlag::InitializeShader, {})));
      std::pair const result(map.evalBump(context, nullptr), map.evalColor(context, nullptr).getRgb());
      pool.finalize();
      return result;
    };
    auto const [bump, color] = evaluate(Flag::NoHostShading);
    auto const [exportedBump, exportedColor] = evaluate(Flags(Flag::NoHostShading) | Flag::ExportShaders);
    // Shows that the chosen point is really bent; otherwise two flat results would pass as equal.
    EXPECT_GT(getLength(bump), 0.1);
    expectNear(exportedBump, bump);
    ::expectNear(exportedColor, color);
    ::expectNear(HostSample(shader, document).at(context.uvw), color);
  }
}

TEST_F(NormalShaders, SpacesOfNormals) {
  FixedShadeContext context;
  context.normal = {0, 0, 1};
  expectNear(bend(2, {0.5f, 0.5f, 1}, context), {});
  // In space 2 the direction is taken as it is: the colour gives (1, 0, 0), and less the normal
  // (0, 0, 1) this is (1, 0, -1). Swapping red and green turns it into (0, 1, -1).
  expectNear(bend(2, {1, 0.5f, 0.5f}, context), {1, 0, -1});
  expectNear(bend(2, {1, 0.5f, 0.5f}, context, true), {0, 1, -1});

  // An object that is stretched and mirrored: its own normals leave it as it is.
  Dir const own = getNormalized(Dir(0.6f, 0, 0.8f));
  // Doubles x and mirrors it. Normals go by the inverse, so x is divided by -2: (0.6, 0, 0.8)
  // becomes (-0.3, 0, 0.8) before it is normalized.
  context.objectToWorldTm.m[0][0] = -2;
  context.worldToObjectTm = context.objectToWorldTm.inverse();
  context.normal = getNormalized(Dir(own.x / -2, own.y, own.z));
  // Undoes the offset and scale of bend, so that the texture holds the object's own normal: 0.6 is
  // stored as 0.8, and 0.8 as 0.9.
  Rgb const texture(own.x / 2 + 0.5f, own.y / 2 + 0.5f, own.z / 2 + 0.5f);
  expectNear(bend(1, texture, context), {});
  context.backsideHit = true;  // seen from behind, too
  // The normal of the context points to the viewer, so a hit from behind turns it round. The
  // normal from the texture has to turn as well, or the difference would be twice its length.
  context.normal = -context.normal;
  expectNear(bend(1, texture, context), {});
  context.normal = -own;
  expectNear(bend(2, texture, context), {});

  // The environment has no surface to bend. The same colour gave a bump above and must give none
  // here.
  context.hitType = HitType::Environment;
  expectNear(bend(2, {1, 0.5f, 0.5f}, context), {});
}

TEST_F(NormalShaders, OnlyTangentSpaceIsExported) {
  BaseShader* const shader = insertShader(ShaderType::Normal);
  linkImage(shader, Texture);
  shader->GetDataInstance()->SetInt32(Space, 1);
  MaterialPool pool;
  using Flag = MaterialPool::Flag;
  pool.initialize(document, Flags(Flag::NoHostShading) | Flag::ExportShaders);
  ColorOrMap::Evaluator const map(ColorOrMap(pool.getShader(shader, nullptr, ShaderFlag::InitializeShader, {})));
  // With a space that cannot be exported the map must leave the surface flat, not bend it the
  // wrong way.
  expectNear(map.evalBump(FixedShadeContext(), nullptr), {});
  pool.finalize();
  std::vector<std::string> const lines = takeLines();
  // The user is told once, even though the shader was built and evaluated.
  ASSERT_EQ(lines.size(), 1u);
  EXPECT_NE(lines[0].find("only normals in tangent space can be exported"), std::string::npos) << lines[0];
}

}
