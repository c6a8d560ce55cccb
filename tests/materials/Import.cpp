// Maps of the core that become shaders of a host document.
#include <random>

#include "cinema/BaseDocument.h"
#include "cinema/BaseDraw.h"
#include "cinema/BaseObject.h"
#include "cinema/NodeTypes.h"
#include "materials/HostSample.h"
#include "materials/NodesInDocument.h"
#include "materials/maps/SimpleMaps.h"
#include "materials/shaders/ImportedShader.h"
#include "materials/utils/MaterialImporter.h"
#include "tintora/CellularMap.h"
#include "tintora/ConstantColorMap.h"
#include "tintora/MaxFalloffMap.h"
#include "tintora/MultiMap.h"
#include "tintora/NoiseMap.h"
#include "tintora/testing/FixedShadeContext.h"
#include "utils/DocumentUtils.h"

using namespace Kestal;
using namespace Kestal::Nubrix;

namespace {

// Checks how core maps become shaders of a host document: which importer answers, whether the
// shader shows the colours of its map, whether patterns keep their size and order, and what
// happens to maps that read the host. The fixture's import() turns a map into a shader and hands
// it to the document, which owns it from then on. HostSample evaluates that shader as the host
// would, while a core evaluator, or a second import of the same map in grey, gives the value to
// compare with. Maps are often changed between two imports, so the order of those lines matters.
class MapImport : public NodesInDocument {
 protected:
  // In the document, as its owner would put it; lengths are the document's.
  BaseShader* import(EntityHolder<IMap> const& map) {
    // Lengths in a map are scaled by the document's unit, so the scale has to come from the same
    // document that receives the shader.
    BaseShader* const shader = MaterialImporter::importMap(map, document, {float(getDocumentToMmUnitScale(document))});
    if (shader) document->InsertShader(shader);
    return shader;
  }
};

// Knows what it comes down to.
class FoldingMap : public EntityClass<FoldingMap, IMap> {
 public:
  // Read anew by every method here and by the importers below, so a test can change it between two
  // imports of one map.
  float alpha = 1;
  // Gives the same black, alpha and missing bump as the eval methods, so folding the map doesn't
  // change its look.
  Optional<OptimizedMap> tryToOptimize() const override { return OptimizedMap{{Rgb(), alpha}, {0, alpha}, {}}; }
  RgbAlpha evalColorImpl(IShadeContext const&, MapCache*) const override { return {Rgb(), alpha}; }
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override { return {0, alpha}; }
  Dir evalBumpImpl(IShadeContext const&, MapCache*) const override { return {}; }
  void prepareForRendering() const override {}
};

// The near side has a map, a plain colour and an amount between them, so its colour comes out
// right only if all three are carried over. The far side sets its map alone and leaves the rest at
// the defaults.
EntityHolder<MaxFalloffMap> makeFalloff(MaxFalloffMap::Type type, MaxFalloffMap::Direction direction) {
  auto const map = makeEntity<MaxFalloffMap>();
  map->data.type = type;
  map->data.direction = direction;
  map->data.near.map = ColorOrMap(Rgb(0.1f, 0.4f, 0.9f));
  map->data.near.color = Rgb(1, 0, 0.5f);
  map->data.near.amount = 0.25f;
  map->data.far.map = ColorOrMap(Rgb(0.8f, 0.3f, 0));
  return map;
}

// Works for any map with a size and a uvMapper. The mapper is changed in place through its holder,
// and tiling goes on the diagonal of the transform, the same for all three axes.
template<class Map> EntityHolder<Map> makePattern(UvMapper::Mode mode, float size, float tiling) {
  auto const map = makeEntity<Map>();
  map->data.size = size;
  AffineTm transform;
  for (int i = 0; i < 3; ++i) transform.m[i][i] = tiling;
  map->data.uvMapper.get()->data.mode = mode;
  map->data.uvMapper.get()->data.uvTransform = transform;
  return map;
}

// How often the brightness crosses one half along a line: tells the size of a pattern.
int countCrossings(float unit, auto const& sample) {
  int count = 0;
  bool wasBright = false;
  // The line ends near (1000, 260) times unit. With a size of 7 units that is about 143 sizes
  // along x, with some 135 samples to each size, so hardly any crossing slips between two samples.
  for (int i = 0; i < 20000; ++i) {
    bool const isBright = sample(Pos(float(i) * 0.05f, float(i) * 0.013f, 0) * unit).r > 0.5f;
    // The bool adds 0 or 1. As wasBright starts out false, a bright first sample counts as a
    // crossing too, equally for the core and the host.
    count += isBright != wasBright;
    wasBright = isBright;
  }
  return count;
}

}

TEST_F(MapImport, TheFirstImporterThatAnswersMakesTheShader) {
  // Makes an importer that takes maps up to a given alpha. The inner lambda captures by value,
  // because it is called long after this outer call has returned.
  auto const importer = [](float highestAlpha, Int32 type) {
    return [=](EntityHolder<FoldingMap> const& map, BaseDocument*, ImportSettings const&) -> BaseShader* {
      // Null means "not mine" and passes the question on to the next importer.
      return map->alpha <= highestAlpha ? BaseShader::Alloc(type) : nullptr;
    };
  };
  // The order of registration decides. Alpha 0.5 or 1 suits both importers and goes to the first;
  // alpha 2 is refused by the first and reaches the second; alpha 3 is refused by both.
  MaterialImporter::registerImporter<FoldingMap>(importer(1, NodeType::FresnelShader));
  MaterialImporter::registerImporter<FoldingMap>(importer(2, NodeType::NoiseShader));

  auto const map = makeEntity<FoldingMap>();
  // With OptimizeMaps, alpha 1 gives a colour shader although the first importer would have taken
  // the map, so folding comes before the importers. At alpha 0.5 the folded result can't be used
  // and the importers are asked after all.
  struct {
    float alpha;
    int flags;
    Int32 type;
  } const CASES[] = {{1, 0, NodeType::FresnelShader},
                     {1, ImportSettings::OptimizeMaps, NodeType::ColourShader},
                     {0.5f, ImportSettings::OptimizeMaps, NodeType::FresnelShader},  // a colour shader has no alpha
                     {2, 0, NodeType::NoiseShader},
                     {3, 0, ImportedShader::PLUGIN_ID}};  // what nobody knows is kept whole
  for (auto const& test : CASES) {
    map->alpha = test.alpha;
    // Called without a document and not through import(), so nobody else owns the shader and the
    // loop has to free it.
    BaseShader* shader = MaterialImporter::importMap(map, nullptr, {1, test.flags});
    // A missing shader counts as type 0, which makes a failed comparison instead of a crash.
    EXPECT_EQ(shader ? shader->GetType() : 0, test.type) << test.alpha;
    BaseShader::Free(shader);
  }
  EXPECT_FALSE(MaterialImporter::importMap(EntityHolder<IMap>(), nullptr, {}));
}

TEST_F(MapImport, TheHostsShadersLookAsTheMapsDid) {
  using Type = MaxFalloffMap::Type;
  using Direction = MaxFalloffMap::Direction;
  auto const constant = makeEntity<ConstantColorMap>();
  constant->data.color = Rgb(0.2f, 0.5f, 0.9f);
  auto const textured = makeFalloff(Type::towards_away, Direction::world_x);
  // One falloff inside another: the near side is now a real map and no longer a plain colour,
  // which is why a mixture is expected below.
  textured->data.near.map = ColorOrMap(makeFalloff(Type::perpendicular_parallel, Direction::world_y));
  auto const curved = makeFalloff(Type::perpendicular_parallel, Direction::camera_y);
  Vector2 const points[] = {{0, 1}, {0.5f, 0.25f}, {1, 0}};
  // Falls from 1 to 0 with a bend at the middle: an input of 0.25 gives 0.625, where a straight
  // line would give 0.75. An import that dropped the curve would show.
  curved->data.mixingCurve = Curve(points, Curve::Interpolation::Linear);

  struct {
    char const* name;
    EntityHolder<IMap> map;
    Int32 type;
  } const CASES[] = {
      {"constant", constant, NodeType::ColourShader},
      {"towards the camera", makeFalloff(Type::towards_away, Direction::camera_z), NodeType::FalloffShader},
      {"along an axis", makeFalloff(Type::towards_away, Direction::world_y), NodeType::FalloffShader},
      {"both sides", makeFalloff(Type::perpendicular_parallel, Direction::local_x), NodeType::FalloffShader},
      {"fresnel", makeFalloff(Type::fresnel, Direction::camera_z), ShaderType::Mixture},
      {"textured", textured, ShaderType::Mixture},
      {"curved", curved, ShaderType::Mixture}};
  FixedShadeContext context;
  ::Matrix const camera = document->GetRenderBaseDraw()->GetEditorCamera()->GetMg();
  // The core must look through the same camera as the host, or the falloffs along camera axes and
  // the fresnel would differ for that reason alone.
  context.cameraToWorldTm = Converter::toAffineTm(camera);
  context.ray.direction = vectorCast<Dir>(camera.zAxis);
  // A fixed seed, so each run tests the same directions.
  std::mt19937 random(1);
  // Three normally distributed numbers, normalized, point evenly to all sides; evenly distributed
  // ones would crowd towards the corners of a cube.
  std::normal_distribution<double> normal;
  for (auto const& test : CASES) {
    SCOPED_TRACE(test.name);
    BaseShader* const shader = import(test.map);
    ASSERT_TRUE(shader);
    EXPECT_EQ(shader->GetType(), test.type);
    HostSample host(shader, document);
    ColorOrMap::Evaluator const core{ColorOrMap(test.map)};
    double largest = 0;
    for (int i = 0; i < 10000; ++i) {
      ::Vector const direction = ::Vector(normal(random), normal(random), normal(random)).GetNormalized();
      context.normal = vectorCast<Dir>(direction);
      Rgb const difference = host.at({}, direction, camera.zAxis) - core.evalColor(context, nullptr).getRgb();
      // Keeps the worst channel of all directions, so a wrong shader gives one failure per case
      // and not thousands.
      largest = std::max<double>({largest, std::abs(difference.r), std::abs(difference.g), std::abs(difference.b)});
    }
    EXPECT_LT(largest, 1e-4);
  }
}

// The host's noises have other cells, but of the same size.
TEST_F(MapImport, NoisesKeepTheirSize) {
  struct {
    char const* name;
    EntityHolder<IMap> map;
    // Scales the line to the pattern. For the texture cases 0.0021 / 0.0003 is 7 again, so they
    // see as many sizes as the others, while the line stays within 0.3 of a coordinate.
    float unit = 1;
  } const CASES[] = {
      {"world", makePattern<NoiseMap>(UvMapper::Mode::world, 7, 1)},
      {"world, tiled", makePattern<NoiseMap>(UvMapper::Mode::world, 7, 3)},
      {"object", makePattern<NoiseMap>(UvMapper::Mode::local, 7, 1)},
      {"texture", makePattern<NoiseMap>(UvMapper::Mode::uvw, 0.0021f, 1), 0.0003f},  // its coordinates repeat
      {"texture, tiled", makePattern<NoiseMap>(UvMapper::Mode::uvw, 0.0021f, 3), 0.0003f},
      {"cells", makePattern<CellularMap>(UvMapper::Mode::world, 7, 1)},
      {"large cells", makePattern<CellularMap>(UvMapper::Mode::world, 20, 1)}};
  for (auto const& test : CASES) {
    HostSample host(import(test.map), document);
    ColorOrMap::Evaluator const core{ColorOrMap(test.map)};
    FixedShadeContext context;
    // All three places get the same value, so whichever one the mapper's mode picks, the core sees
    // the point that the host is asked for.
    int const expected = countCrossings(test.unit, [&](Pos const& place) {
      context.uvw = place;
      context.localPosition = place;
      context.worldPosition = vectorCast<WorldPos>(place);
      return core.evalColor(context, nullptr);
    });
    int const actual = countCrossings(test.unit, [&](Pos const& place) { return host.at(place); });
    // With more than 40 crossings, one more or less changes the ratio below by less than 2.5
    // percent.
    EXPECT_GT(expected, 40) << test.name;
    EXPECT_NEAR(double(actual) / expected, 1, 0.25) << test.name;
  }
}

TEST_F(MapImport, TexturedNoisesLieInTheSameOrder) {
  // A constant, but given as a map, so that the noise has a textured input.
  auto const texture = makeEntity<ConstantColorMap>();
  texture->data.color = Rgb(1, 0, 0);
  auto const map = makePattern<NoiseMap>(UvMapper::Mode::world, 7, 1);
  // Imported before color2 changes; this shader has to show the pattern in its default colours.
  HostSample grey(import(map), document);
  map->data.color2 = ColorOrMap(texture);
  HostSample textured(import(map), document);
  for (int i = 0; i < 100; ++i) {
    Pos const place(float(i), 0, 0);
    // Where the grey noise is 0.3, the textured one must be (0.3, 0, 0). With its two ends swapped
    // it would be (0.7, 0, 0).
    expectNear(textured.at(place), Rgb(grey.at(place).r, 0, 0));
  }
}

TEST_F(MapImport, CellsBrightenWithTheDistanceFromTheirMiddles) {
  Rgb const low(0, 0.1f, 1), mid(0.9f, 0.1f, 0.3f), high(0.2f, 1, 0.1f);
  auto const makeTexture = [](Rgb const& color) {
    auto const map = makeEntity<ConstantColorMap>();
    map->data.color = color;
    return ColorOrMap(map);
  };
  for (auto const shape : {CellularMap::CellShape::CIRCULAR, CellularMap::CellShape::CHIPS}) {
    // The same pattern in grey tells where each colour belongs.
    auto const map = makeEntity<CellularMap>();
    map->data.shape = shape;
    map->data.uvMapper.get()->data.mode = UvMapper::Mode::uvw;
    HostSample grey(import(map), document);
    map->data.lowColor = ColorOrMap(low);
    map->data.midColor = ColorOrMap(mid);
    map->data.highColor = ColorOrMap(high);
    HostSample colored(import(map), document);
    // Only the middle colour becomes a map, which must give the same picture as three plain
    // colours.
    map->data.midColor = makeTexture(mid);
    HostSample textured(import(map), document);
    for (int i = 0; i < 300; ++i) {
      Pos const place(float(i) * 0.17f, float(i) * 0.05f, 0);
      float const n = grey.at(place).r;
      // Two straight blends that meet in mid at n = 0.5. At n = 0.25 it is half low and half mid,
      // so red is 0.45; at n = 0.75 it is half mid and half high, so red is 0.55.
      Rgb const expected = n < 0.5f ? low * (1 - 2 * n) + mid * (2 * n) : mid * (2 - 2 * n) + high * (2 * n - 1);
      expectNear(colored.at(place), expected);
      expectNear(textured.at(place), expected);
    }
  }
}

// The core's maps may outlive the nodes that they read.
TEST_F(MapImport, NoShaderKeepsAMapThatReadsTheHost) {
  BaseShader* const source = BaseShader::Alloc(NodeType::ColourShader);
  document->InsertShader(source);
  // A map that reads the host shader itself, with a mix left at its defaults.
  auto const reading = makeEntity<ExternalColorMixMap>(source, MixInfo());
  BaseShader* const copy = import(reading);
  ASSERT_TRUE(copy);
  EXPECT_EQ(copy->GetType(), NodeType::ColourShader);
  // The import must make a shader of its own, not hand back the one that the map reads.
  EXPECT_NE(copy, source);

  auto const around = makeEntity<MultiMap>();
  // Hides the reading map one level down, so looking at the outermost map alone would not find it.
  around->data.entries.appendItem({ColorOrMap(reading)});
  AutoAlloc<BaseShader> const keeper(ImportedShader::PLUGIN_ID);
  // Drops earlier messages, so the count below covers setMap alone.
  ClearConsole();
  keeper->GetNodeData<ImportedShader>()->setMap(around);
  // The whole map is replaced by a constant colour, although just one entry inside it reads the
  // host, and one line in the console says so.
  EXPECT_TRUE(dynamicPointerCast<ConstantColorMap>(keeper->GetNodeData<ImportedShader>()->getMap()));
  EXPECT_EQ(takeLines().size(), 1u);
}
