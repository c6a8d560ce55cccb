// Shaders that look at the world around a point: their parameters as core maps, and back.
#include "cinema/CustomData.h"
#include "cinema/NodeTypes.h"
#include "materials/HostSample.h"
#include "materials/NodesInDocument.h"
#include "materials/shaders/MixtureParameters.h"
#include "materials/utils/MaterialImporter.h"
#include "plugin/PluginIds.h"
#include "plugin/ShaderPlugin.h"
#include "renderer/MaterialPool.h"
#include "tintora/AoMap.h"
#include "tintora/ColorMathMap.h"
#include "tintora/RoundEdgesMap.h"
#include "tintora/testing/FixedShadeContext.h"
#include "utils/Converter.h"

using namespace Kestal;
using namespace Kestal::Nubrix;

namespace {

// Adds an object to the document for the lists of the shaders to name, and turns a shader into its
// core map on request.
class SurroundingsShaders : public NodesInDocument {
 protected:
  void SetUp() override {
    NodesInDocument::SetUp();
    object = BaseObject::Alloc(Onull);
    document->InsertObject(object, nullptr, nullptr);
  }
  // Translates the shader with a pool that lives for this call only, so changed parameters are
  // read anew by each build. The holder keeps the map alive beyond the pool. A map of another type
  // fails the test and comes back as null; ASSERT_TRUE is not possible in a function that returns
  // a value.
  template<class Map> EntityHolder<Map> build(BaseShader* shader, MapProperties properties = {}) {
    MaterialPool pool;
    pool.initialize(document, MaterialPool::Flag::NoHostShading);
    auto const map = dynamicPointerCast<Map>(pool.getShader(shader, nullptr, ShaderFlag::InitializeShader, properties));
    pool.finalize();
    EXPECT_TRUE(map);
    return map;
  }
  // Puts the fixture's object into the given list parameter. The list is filled first and then
  // stored as a whole under the type id of such lists.
  void fillList(BaseShader* shader, Int32 listId) {
    constexpr Int32 IN_EXCLUDE = 1009290;
    InExcludeData list;
    list.InsertObject(object, 0);
    shader->GetDataInstance()->SetData(listId, GeData(IN_EXCLUDE, list));
  }

  BaseObject* object = nullptr;
};

}

TEST_F(SurroundingsShaders, OcclusionTakesItsDistanceFromNumberAndTexture) {
  constexpr Int32 DISTANCE = 11030, TEXTURE = 11031, AMOUNT = 11033, MODE = 11034;
  enum { Normal = 0, Multiply = 3, MultiplyPartly = 4 };
  BaseShader* const shader = insertShader(ShaderType::AmbientOcclusion);
  BaseShader* const texture = BaseShader::Alloc(NodeType::ColourShader);
  shader->InsertShader(texture);
  BaseContainer& c = *shader->GetDataInstance();
  EXPECT_EQ(build<AoMap>(shader)->data.maxDistance.get(), 100);
  c.SetFloat(DISTANCE, 20);
  c.SetLink(TEXTURE, texture);
  // Multiplication can be split: the number times the amount becomes the distance, 20 x 0.5 = 10,
  // and the texture remains as the map. An amount of 0.99995 is as good as full and gives 20. With
  // 0.9 or in normal mode no single factor will do, so the distance is 1 and the map has to carry
  // the length.
  struct {
    Int32 mode;
    double amount;
    float distance;
  } const CASES[] = {{Multiply, 0.5, 10}, {MultiplyPartly, 0.99995, 20}, {MultiplyPartly, 0.9, 1}, {Normal, 1, 1}};
  for (auto const& test : CASES) {
    c.SetInt32(MODE, test.mode);
    c.SetFloat(AMOUNT, test.amount);
    auto const map = build<AoMap>(shader);
    EXPECT_NEAR(map->data.maxDistance.get(), test.distance, 1e-2) << test.mode << ' ' << test.amount;
    EXPECT_TRUE(map->data.distanceMap.get().hasMap());
  }
}

// Without surroundings. A surface would show its own colour through a texture that is not opaque.
TEST_F(SurroundingsShaders, OcclusionLooksTheSameToCoreAndHost) {
  BaseShader* const shader = insertShader(ShaderType::AmbientOcclusion);
  for (double const grey : {1.0, 0.735357}) {
    constexpr Int32 UNOCCLUDED = 11020;
    shader->GetDataInstance()->SetVector(UNOCCLUDED, {grey, grey, grey});
    auto const map = build<AoMap>(shader);
    // The map is evaluated by hand here, outside a render, so it has to be prepared by hand first.
    map->ensurePrepared();
    RgbAlpha const color = map->evalColorImpl(FixedShadeContext(), nullptr);
    EXPECT_EQ(color.a, 1);
    expectNear(HostSample(shader, document).at({}), color.getRgb());
  }
}

TEST_F(SurroundingsShaders, OldEdgesEndAtOtherMaterials) {
  for (Int32 const level : {0, 1}) {
    BaseShader* const edges = insertShader(ShaderType::RoundEdges);
    // Only the level matters to this call, which gets no file. Level 0 has to limit the rounding
    // to the same material, and level 1 must not.
    EXPECT_TRUE(edges->GetNodeData<BaseNubrixShader>()->Read(edges, nullptr, level));
    EXPECT_EQ(build<RoundEdgesMap>(edges)->data.sameMaterialOnly.get(), level == 0);
  }
}

TEST_F(SurroundingsShaders, ChooseTheObjectsThatCount) {
  constexpr Int32 AO_OBJECTS = 11060, AO_LIST = 11070, EDGE_OBJECTS = 11260, EDGE_LIST = 11270;
  BaseShader* const occlusion = insertShader(ShaderType::AmbientOcclusion);
  BaseShader* const edges = insertShader(ShaderType::RoundEdges);
  using EdgeMode = RoundEdgesMap::ExcludeMode;
  EXPECT_EQ(build<RoundEdgesMap>(edges)->data.excludeMode.get(), EdgeMode::None);
  edges->GetDataInstance()->SetInt32(EDGE_OBJECTS, 0);
  // The list is not filled yet. An empty list of objects that count must not be taken for no list,
  // since that would let all objects count instead of none.
  EXPECT_EQ(build<RoundEdgesMap>(edges)->data.excludeMode.get(), EdgeMode::List) << "only those of an empty list";

  fillList(occlusion, AO_LIST);
  fillList(edges, EDGE_LIST);
  struct {
    Int32 choice;
    AoMap::ExcludeMode occlusion;
    EdgeMode edges;
    // Choices 0 and 1 both use the list and differ in its sense: only the listed objects, or all
    // but those. Choices 3 and 4 go by the object itself, so the list must stay out of the map
    // although it is filled.
    bool isListUsed, isInclusive;
  } const CASES[] = {{0, AoMap::ExcludeMode::List, EdgeMode::List, true, true},
                     {1, AoMap::ExcludeMode::List, EdgeMode::List, true, false},
                     {3, AoMap::ExcludeMode::SameObject, EdgeMode::SameObject, false, false},
                     {4, AoMap::ExcludeMode::OtherObjects, EdgeMode::OtherObjects, false, false}};
  for (auto const& test : CASES) {
    SCOPED_TRACE(test.choice);
    occlusion->GetDataInstance()->SetInt32(AO_OBJECTS, test.choice);
    edges->GetDataInstance()->SetInt32(EDGE_OBJECTS, test.choice);
    auto const ao = build<AoMap>(occlusion);
    auto const rounding = build<RoundEdgesMap>(edges);
    EXPECT_EQ(ao->data.excludeMode.get(), test.occlusion);
    EXPECT_EQ(rounding->data.excludeMode.get(), test.edges);
    for (ExcludedNodes const& nodes : {ao->data.excluded.get(), rounding->data.excluded.get()}) {
      EXPECT_EQ(nodes.contains(object), test.isListUsed);
      EXPECT_EQ(nodes.inclusive, test.isInclusive);
    }
  }
}

TEST_F(SurroundingsShaders, OcclusionCannotDisplace) {
  BaseShader* const shader = insertShader(ShaderType::AmbientOcclusion);
  // Asked for a displacement, the shader has to give a constant 1 instead of an AoMap, because
  // occlusion depends on the geometry that a displacement is still to change.
  auto const plain = build<ColorMathMap>(shader, {MapProperties::Standard | MapProperties::Displacement});
  EXPECT_EQ(plain->data.input.get().color.r, 1);
  // Nor can what it is a texture of.
  BaseShader* const mixture = insertShader(ShaderType::Mixture);
  mixture->GetDataInstance()->SetLink(MixtureParameter::Base.texture, shader);
  build<IMap>(mixture, {MapProperties::Standard | MapProperties::Displacement});
  // Taken after both builds: one line for the shader by itself and one for it inside the mixture.
  auto const lines = takeLines();
  ASSERT_EQ(lines.size(), 2u);
  for (auto const& line : lines) EXPECT_NE(line.find("depends on geometry"), std::string::npos) << line;
}

TEST_F(SurroundingsShaders, OcclusionComesBackFromItsMap) {
  auto const made = makeEntity<AoMap>();
  made->data.occludedColor = ColorOrMap(Rgb(0.25f, 0.5f, 0.75f));
  made->data.unoccludedColor = ColorOrMap(Rgb(0.5f, 0.5f, 0.5f));
  made->data.samples = 7;
  made->data.falloff = 2;
  made->data.spread = 0.5f;
  made->data.normalMode = AoMap::NormalMode::Both;
  made->data.direction = Dir(0, 1, 0);
  made->data.maxDistance = 30;
  ImportSettings settings;
  settings.scale = 10;  // like the document
  // Goes from map to shader, and build below goes back. The distance is converted both ways, so it
  // returns as 30 only if the scale above agrees with that of the document.
  BaseShader* const shader = MaterialImporter::importMap(made, document, settings);
  ASSERT_TRUE(shader);
  // Hands the new shader over to the document, which frees it from then on.
  document->InsertShader(shader);
  auto const again = build<AoMap>(shader);
  // Colours and distance are converted on their way and get a tolerance. The other values have to
  // return exactly.
  EXPECT_NEAR(again->data.occludedColor.get().color.g, 0.5f, 1e-4);
  EXPECT_NEAR(again->data.unoccludedColor.get().color.r, 0.5f, 1e-4);
  EXPECT_NEAR(again->data.maxDistance.get(), 30, 1e-3);
  EXPECT_EQ(again->data.samples.get(), 7);
  EXPECT_EQ(again->data.falloff.get(), 2);
  EXPECT_EQ(again->data.spread.get(), 0.5f);
  EXPECT_EQ(again->data.normalMode.get(), AoMap::NormalMode::Both);
  EXPECT_EQ(again->data.direction.get(), Dir(0, 1, 0));
}
