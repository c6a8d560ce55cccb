// Shaders of the host and of Tarv's in textures that are converted.
#include "cinema/CustomData.h"
#include "conversion/scene/ConversionTest.h"
#include "conversion/scene/converters/ShaderConverter.h"
#include "conversion/scene/definitions/shaders/CinemaShaders.h"
#include "conversion/scene/definitions/shaders/TarvShaders.h"
#include "materials/NubrixMaterialParameters.h"

using namespace Conversion::Shaders;
using Conversion::Shader;
namespace ShaderConverter = Conversion::ShaderConverter;
using Kestal::SharedPtr;

namespace {

// Converts shaders and inspects the nodes that come out: their types, values, inputs and layers.
// Most tests write a few shaders as text, and convertFirst copies and converts the first of them,
// with the others reached through links. Others build layers with a definition, save it and only
// then convert its node. Links that lead back to their start appear in several places, and the
// converter has to end there.
class Shaders : public ConversionTest {
 protected:
  // The first of the shaders, which have names for links between them. It keeps nothing of the document.
  SharedPtr<Shader> convertFirst(std::string const& shaders) {
    open(R"("materials": [{ "type": 5703, "name": "old", "shaders": [)" + shaders + "] }]");
    // Works on a copy of the first shader, so the shaders in the document are not the ones that
    // are changed.
    SharedPtr<Shader> const result =
        ShaderConverter::convert(ShaderConverter::copy(*findMaterial("old")->GetFirstShader()));
    // The material goes before the result is looked at. A link that still led into it would be
    // broken in the checks, so they also show that the result stands on its own.
    BaseMaterial* old = findMaterial("old");
    old->Remove();
    BaseMaterial::Free(old);
    return result;
  }
  // For a missing node the value is empty, so a check fails with its id instead of crashing.
  static GeData get(BaseList2D* node, Int32 id) { return node ? node->GetDataInstance()->GetData(id) : GeData(); }
  // The link is resolved without a document, as converted shaders need not be in one.
  static BaseShader* getInput(BaseList2D* shader, Int32 id) {
    return static_cast<BaseShader*>(get(shader, id).GetLink(nullptr, NodeType::Shader));
  }
};

}

// Otherwise a value that equals the definition's would be lost.
TEST_F(Shaders, DefinitionsBeginWithTheValuesOfNewNodes) {
  using Ids = std::set<Int32>;
  // An empty set means that a freshly saved definition and a new node agree in every parameter.
  // Where an id is listed, the definition differs from the node on purpose.
  EXPECT_EQ(getDifferences<Cinema::CheckerBoardShader>(), Ids());
  EXPECT_EQ(getDifferences<Cinema::ColorShader>(), Ids());
  EXPECT_EQ(getDifferences<Cinema::BitmapShader>(), Ids());
  EXPECT_EQ(getDifferences<Cinema::FalloffShader>(), Ids{1004});  // always written
  EXPECT_EQ(getDifferences<Cinema::FresnelShader>(), Ids());
  EXPECT_EQ(getDifferences<Cinema::NormalDirectionShader>(), Ids());
  EXPECT_EQ(getDifferences<Cinema::FusionShader>(), Ids());
  EXPECT_EQ(getDifferences<Cinema::FilterShader>(), Ids{1011});  // 0 is none
  EXPECT_EQ(getDifferences<Tarv::PowerShader>(), Ids());
  EXPECT_EQ(getDifferences<Tarv::AdvBitmapShader>(), Ids());
}

TEST_F(Shaders, OfTarvBecomeShadersOfTheHost) {
  // Only the listed ids are checked, so a case says what matters to it. The expected numbers show
  // the change of scale: 50 in the correction of a colour becomes 0.5, 150 in the filtered bitmap
  // also becomes 0.5, and 1.4 in the corrected bitmap becomes 0.4.
  struct {
    char const *what, *source;
    Int32 type;
    std::vector<std::pair<Int32, GeData>> values;
    // At 0 the case expects nothing of an input, and the loop goes on without looking for one.
    Int32 inputType = 0;  // of parameter 1001
    std::vector<std::pair<Int32, GeData>> inputValues = {};
  } const CASES[] = {
      {"checker with a white field",
       R"("type": 1026701, "params": { "1000": 47, "245515359": [1, 0, 0] })",
       NodeType::CheckerboardShader,
       {{1000, ::Vector(1, 0, 0)}, {1001, ::Vector(1, 1, 1)}}},
      {"correction of a colour",
       R"("type": 1026701, "params": { "1000": 7, "76800066": 0.1, "76800065": 50,
         "76800064": 0.3, "76800063": 0.4, "76800061": [0, 0, 1] })",
       NodeType::FilterShader,
       {{1006, 0.1}, {1003, 0.5}, {1002, 0.3}, {1007, 0.4}, {1011, 1.}},
       NodeType::ColourShader,
       {{1000, ::Vector(0, 0, 1)}, {1001, 1.}}},
      {"bitmap",
       R"("type": 1026701, "params": { "1000": 10, "4999": {"file": "a.png"}, "107820122": 2, "89981968": 0,
         "89981967": 1.5 })",
       NodeType::BitmapShader,
       {{1000, ::Filename("a.png")}, {2010, 2.}, {2017, 1}, {2011, 1.}, {1001069, 0.5}}},
      {"filtered bitmap",
       R"("type": 1026701, "params": { "1000": 10, "4999": {"file": "a.png"}, "107820121": true,
         "107820117": 20, "107820115": 150, "107820114": 0.3, "89981969": 2.2, "89981968": 2 })",
       NodeType::FilterShader,
       {{1006, 0.2}, {1003, 0.5}, {1002, 0.3}, {1011, 2.2}},
       NodeType::BitmapShader,
       {{1000, ::Filename("a.png")}, {2017, 2}}},
      {"falloff",
       R"("type": 1026701, "params": { "1000": 27, "223109428": 1 })",
       NodeType::FalloffShader,
       {{1001, ::Vector(1, 0, 0)}}},
      {"falloff along no axis",
       R"("type": 1026701, "params": { "1000": 27, "223109428": 3 })",
       NodeType::FalloffShader,
       {{1001, ::Vector(0, 1, 0)}}},
      {"unknown kind", R"("type": 1026701, "params": { "1000": 8 })", NodeType::TarvPowerShader, {{1000, 8}}},
      {"plain bitmap",
       R"("type": 1037364, "params": { "4999": {"file": "a.png"}, "13013": -1, "13002": 0 })",
       NodeType::BitmapShader,
       {{1000, ::Filename("a.png")}, {2010, -1.}, {2017, 0}}},
      {"corrected bitmap",
       R"("type": 1037364, "params": { "4999": {"file": "a.png"}, "9001": true, "3000": 0.1,
         "3001": 0.2, "3004": 0.3, "3005": 1.4 })",
       NodeType::FilterShader,
       {{1002, 0.1}, {1003, 0.2}, {1006, 0.3}, {1007, 0.4}},
       NodeType::BitmapShader,
       {{1000, ::Filename("a.png")}}}};
  for (auto const& test : CASES) {
    SCOPED_TRACE(test.what);
    // The name is put in front of each source, so that every case also tests that it is carried
    // over.
    SharedPtr<Shader> const shader = convertFirst("{ \"name\": \"wood\", " + std::string(test.source) + " }");
    ASSERT_TRUE(shader && shader->getNode());
    EXPECT_EQ(shader->getNode()->GetType(), test.type);
    // Found at position 0 means that the name begins with "wood". Something may follow it.
    EXPECT_EQ(shader->getNode()->GetName().ToUtf8().rfind("wood", 0), 0u);
    auto const check = [](BaseList2D* node, auto const& values) {
      for (auto const& [id, value] : values) {
        GeData const found = get(node, id);
        // Real numbers come from divisions and differences such as 150 / 100 - 1 and are compared
        // with a tolerance, all else exactly.
        bool const isSame =
            value.GetType() == DataType::Real ? std::abs(found.GetFloat() - value.GetFloat()) < 1e-9 : found == value;
        EXPECT_TRUE(isSame) << id;
      }
    };
    check(shader->getNode(), test.values);
    if (!test.inputType) continue;
    // The cases with an input all expect a filter shader, which has it in 1001.
    BaseShader* const input = getInput(shader->getNode(), 1001);
    ASSERT_TRUE(input);
    EXPECT_EQ(input->GetType(), test.inputType);
    check(input, test.inputValues);
  }
}

TEST_F(Shaders, OfTarvBringTheirInputs) {
  // Layers: a picture, a gap, a correction of the same picture, a shader of the host, the whole again
  SharedPtr<Shader> const shader = convertFirst(R"(
    { "type": 1026701, "id": "all", "name": "all", "params": { "1000": 40,
        "72354585": {"link": "picture"}, "9000": 0.5, "72354685": 6, "72354586": {"link": null},
        "72354587": {"link": "blue"}, "9002": 0, "72354687": 13, "72354588": {"link": "sides"},
        "72354589": {"link": "all"} } },
    { "type": 1037364, "id": "picture", "name": "picture", "params": { "4999": {"file": "a.png"} } },
    { "type": 1026701, "id": "blue", "name": "blue", "params": { "1000": 7, "76821548": {"link": "picture"} } },
    { "type": 1011107, "id": "sides", "name": "sides" })");
  std::vector<Layer> const layers = getLayers(shader->getNode());
  // Each entry is name, mode and opacity. The gap and the layer that shows the whole again are
  // gone, leaving three of five. An opacity of 0 is kept and not taken for a missing one, mode 13
  // ends as 1, and "sides", which gives neither, has 1 for both.
  ASSERT_EQ(layers, (std::vector<Layer>{{"picture", 2, 0.5}, {"blue", 1, 0}, {"sides", 1, 1}}));
  // The picture is used twice, as a layer and below the correction. This looks into the
  // correction, where the second use must have arrived as well.
  for (BaseShader* each = shader->getNode()->GetFirstShader(); each; each = each->GetNext()) {
    if (each->GetName() != ::String("blue")) continue;
    BaseShader* const picture = getInput(each, 1001);
    ASSERT_TRUE(picture);
    EXPECT_EQ(get(picture, 1000), GeData(::Filename("a.png")));
  }
}

TEST_F(Shaders, OfTarvBringTwentyLayers) {
  std::string parameters = "\"1000\": 40", colors;
  std::vector<Layer> expected;
  for (int i = 0; i < 20; ++i) {
    std::string const name = "layer " + std::to_string(i);
    // The links take the ids 72354585 to 72354604, well below 72354685, where the modes begin.
    parameters += ", \"" + std::to_string(72354585 + i) + "\": {\"link\": \"" + name + "\"}";
    // Each colour begins with a comma because it follows the layered shader, which has to stay
    // first in the list for convertFirst.
    colors += R"(, { "type": 5832, "id": ")" + name + R"(", "name": ")" + name + "\" }";
    // Neither mode nor opacity is written for these layers, so both are expected as 1.
    expected.push_back({name, 1, 1});
  }
  SharedPtr<Shader> const shader = convertFirst(R"({ "type": 1026701, "params": { )" + parameters + " } }" + colors);
  EXPECT_EQ(getLayers(shader->getNode()), expected);
}

// One input serves both layers, and another shows the whole again.
TEST_F(Shaders, OfTheHostStayAndTheirInputsAreConverted) {
  Cinema::LayersShader made;
  // The blend has the checks in one input and "below" in the other, and "below" has the blend as
  // its own input. That closes a ring, which a converter that simply followed links would never
  // leave.
  open(R"("materials": [{ "type": 5703, "name": "old", "shaders": [
    { "type": 1011109, "name": "blend", "id": "blend", "params": { "1006": {"link": "checks"}, "1008": {"link": "below"} } },
    { "type": 1026701, "name": "checks", "id": "checks", "params": { "1000": 47 } },
    { "type": 1011128, "name": "below", "id": "below", "params": { "1001": {"link": "blend"} } }] }])");
  BaseShader& blend = *findMaterial("old")->GetFirstShader();
  for (char const* name : {"first", "second"}) {
    // Two separate wrappers of one and the same node, so that the two layers share their shader.
    auto const layer = Kestal::makeSharedPtr<Shader>(blend);
    made.append(layer, name == std::string("first") ? 1 : 0.5, Cinema::LayersShader::BlendMode::Normal);
  }
  // The layers exist only in the definition until it is saved, and the node is what gets copied
  // next.
  ASSERT_TRUE(made.save());

  // The shaders wrapped above still belong to the material, while everything checked from here on
  // is in the converted copy.
  SharedPtr<Shader> const converted = ShaderConverter::convert(ShaderConverter::copy(*made.getNode()));
  BaseShader* const layers = converted->getNode();
  EXPECT_EQ(getLayers(layers), (std::vector<Layer>{{"blend", 1, 1}, {"blend", 1, 0.5}}));
  std::set<Int32> types;
  // Kinds are gathered in a set, as it matters which there are and not how many of each.
  for (BaseShader* each = layers->GetFirstShader(); each; each = each->GetNext()) {
    types.insert(each->GetType());
    if (each->GetType() != NodeType::FusionShader) continue;
    EXPECT_EQ(getInput(each, 1006)->GetType(), NodeType::CheckerboardShader);
    // From the blend through "below" and back: the ring has to close on this very node of the
    // copy, not on the blend of the old material.
    EXPECT_EQ(getInput(getInput(each, 1008), 1001), each);
  }
  // Tarv's checks became the host's checkerboard, and no shader of another kind is left beside it.
  EXPECT_EQ(types, (std::set{NodeType::CheckerboardShader, NodeType::FusionShader, NodeType::FilterShader}));
}

TEST_F(Shaders, OfTarvComeBackWithOneUndo) {
  // The link in 8000 makes the layered shader the texture of the material, so here it is converted
  // along with its owner and not by itself.
  open(R"("materials": [{ "type": 5703, "name": "old", "params": { "8000": {"link": "all"} }, "shaders": [
    { "type": 1026701, "id": "all", "name": "all", "params":
        { "1000": 40, "72354585": {"link": "blue"}, "72354586": {"link": "sides"} } },
    { "type": 1026701, "id": "blue", "name": "blue", "params": { "1000": 7 } },
    { "type": 1011107, "id": "sides", "name": "sides" }] }])");
  convert();
  // The new material has the old name but other parameters, so the texture is looked for where a
  // general material keeps its diffuse one.
  BaseShader* const texture = getInput(findMaterial("old"), Kestal::Nubrix::GeneralMaterial::Diffuse.texture);
  ASSERT_TRUE(texture);
  EXPECT_EQ(getLayers(texture), (std::vector<Layer>{{"blue", 1, 1}, {"sides", 1, 1}}));
}

TEST_F(Shaders, WithLayersKeepThemUnlessNewOnesCome) {
  Cinema::LayersShader made;
  EXPECT_TRUE(made.isEmpty());
  // The last of the three is put in front, so the order of adding and the order of layers differ.
  for (char const* name : {"below", "low", "top"}) {
    auto const color = Kestal::makeSharedPtr<Cinema::ColorShader>();
    color->basic.name = ::String(name);
    if (name == std::string("top"))
      made.prepend(color, 0.25, Cinema::LayersShader::BlendMode::Add);
    else
      made.append(color, 1, Cinema::LayersShader::BlendMode::Normal);
  }
  // "top" comes first because it was prepended, and 11 is the number under which Add is stored.
  // Normal is 1.
  std::vector<Layer> const expected = {{"top", 11, 0.25}, {"below", 1, 1}, {"low", 1, 1}};
  EXPECT_TRUE(made.save());
  // Saving again must not write the same layers a second time.
  EXPECT_TRUE(made.save());
  EXPECT_EQ(getLayers(made.getNode()), expected);

  // A second definition of the same node, which reads its parameters but is given no layers of its
  // own.
  Cinema::LayersShader existing(*made.getNode());
  existing.load();
  existing.basic.name = ::String("renamed");
  // The changed name is written, while the layers in the node have to stay because no new ones
  // were given.
  EXPECT_TRUE(existing.save());
  EXPECT_EQ(getLayers(made.getNode()), expected);
  // All three are colours of the host, so the conversion has nothing to change and must keep
  // order, modes and opacities.
  EXPECT_EQ(getLayers(ShaderConverter::convert(ShaderConverter::copy(*made.getNode()))->getNode()), expected);
}
