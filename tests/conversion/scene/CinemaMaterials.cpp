// The host's standard material, beside a general one set by hand.
#include "cinema/NodeTypes.h"
#include "conversion/scene/ConversionTest.h"
#include "conversion/scene/definitions/materials/CinemaMaterial.h"
#include "conversion/scene/definitions/materials/NubrixMaterial.h"
#include "conversion/scene/definitions/shaders/CinemaShaders.h"
#include "conversion/scene/definitions/shaders/NubrixNormalShader.h"

using Conversion::Materials::Cinema::CinemaMaterial;
using Conversion::Materials::Nubrix::NubrixMaterial;
using Conversion::Shaders::Cinema::ColorShader;
using Conversion::Shaders::Cinema::FilterShader;
using Conversion::Shaders::Cinema::FusionShader;
using Conversion::Shaders::Nubrix::NormalShader;

namespace {

// Checks what the host's standard material becomes as a general material of the renderer's. Most
// cases are tables of JSON parameters: the host's on one side, the expected general ones on the
// other, both opened in one document and compared for a render and after conversion. Where the
// host's shaders are involved in the result, the tests instead convert the document, load the
// definitions from the new nodes and follow their textures from shader to shader.
class ConvertedCinemaMaterials : public ConversionTest {
 protected:
  // The reflection layers are a member of their own beside the parameters. Either string may be
  // empty, which leaves an empty object or list.
  void expectConverted(std::string const& host, std::string const& layers, std::string const& general) {
    expectGeneral(CinemaMaterial::TYPE, "\"params\": {" + host + "}, \"reflectionLayers\": [" + layers + "]", general);
  }
};

}

TEST_F(ConvertedCinemaMaterials, AreReadAsTheHostMakesThem) {
  // These are switches of channels that a new material has off. The cases below turn them on by
  // the same ids, such as 2007 for bumps and 2013 for normals.
  EXPECT_EQ(getDifferences<CinemaMaterial>(), (std::set{2001, 2002, 2003, 2007, 2008, 2012, 2013}));
}

TEST_F(ConvertedCinemaMaterials, ShowTheirChannels) {
  // Displacement is strength times height, and its sign picks the bound: 0.5 * 4 = 2 goes to 4801,
  // while -0.5 * 4 = -2 goes to 4800 and 4801 becomes 0. For glass, the expected 4602 fits 2401
  // less 0.2, but not below 0: 1.2 gives the full amount of a new material, and 0.1 gives 0.
  struct {
    // What `general` leaves out must equal a new general material. So the unknown mixture expects
    // no 4304, yet still keeps its strength of 0.25.
    char const *what, *host, *general;
  } const CASES[] = {
      {"new", "", ""},
      {"nothing on", R"("2000": false)", R"("4101": false)"},
      {"dark red", R"("2100": [1, 0, 0], "2101": 0.5)", R"("4300": [1, 0, 0], "4302": 0.5)"},
      {"texture", R"("8000": ORANGE, "2103": 3, "2102": 0.25)", R"("4301": ORANGE, "4304": 3, "4303": 0.25)"},
      {"unknown mixture", R"("8000": ORANGE, "2103": 4, "2102": 0.25)", R"("4301": ORANGE, "4303": 0.25)"},
      {"white glow", R"("2000": false, "2002": true)", R"("4101": false, "4105": true)"},
      {"orange glow", R"("2002": true, "8002": ORANGE, "2301": 2)", R"("4105": true, "4702": ORANGE, "4703": 2)"},
      {"glass", R"("2003": true, "1005": 1.5, "2404": 0.75, "2400": [1, 1, 0], "2405": [0, 0, 0])",
       R"("4104": true, "4621": 1.5, "4611": 0.75, "4602": 0.8, "4600": [1, 1, 0])"},
      {"like new glass of the renderer's", R"("2003": true, "1005": 1.52, "2401": 1.2, "2405": [0, 0, 0])",
       R"("4104": true)"},
      {"hardly transparent", R"("2003": true, "2401": 0.1, "2405": [0, 0, 0])",
       R"("4104": true, "4602": 0.0, "4621": 1.0)"},
      {"bumps", R"("2007": true, "8006": ORANGE)", R"("4108": true, "4850": 0.2, "4851": ORANGE)"},
      {"bumps and no normals", R"("2007": true, "8006": ORANGE, "2013": true)",
       R"("4108": true, "4850": 0.2, "4851": ORANGE)"},
      {"cut out", R"("2008": true, "2900": [0.5, 0.5, 0.5], "8007": ORANGE)",
       R"("4109": true, "4750": [0.5, 0.5, 0.5], "4751": ORANGE)"},
      {"waves", R"("2012": true, "8009": ORANGE, "1025": 0.5, "1026": 4.0)",
       R"("4106": true, "4802": ORANGE, "4801": 2.0)"},
      {"dents", R"("2012": true, "8009": ORANGE, "1025": -0.5, "1026": 4.0)",
       R"("4106": true, "4802": ORANGE, "4800": -2.0, "4801": 0.0)"},
  };
  for (auto const& test : CASES) {
    SCOPED_TRACE(test.what);
    expectConverted(test.host, "", test.general);
  }
}

TEST_F(ConvertedCinemaMaterials, ReflectAsTheirFirstLayer) {
  // Glossiness is one less the roughness in 32, so 0.25 gives 0.75. The angle in 107 is in radians
  // and becomes degrees: 1.5708 gives 90. Layers without 145 are expected to have 4541 at 100.
  struct {
    char const *what, *layers, *general;  // beside the switch of its reflection
  } const CASES[] = {
      {"perfect mirror", R"({"32": 0.0})", R"("4541": 100.0)"},
      {"glaze", R"({"32": 0.0, "145": 1, "150": 1.52})", ""},
      {"brass", R"({"32": 0.25, "65": [1, 0.75, 0.25], "66": 0.5, "145": 2, "150": 3.0})",
       R"("4500": [1, 0.75, 0.25], "4502": 0.5, "4511": 0.75, "4541": 3.0)"},
      {"texture", R"({"32": 0.0, "67": ORANGE, "68": 1, "69": 0.5})",
       R"("4501": ORANGE, "4503": 0.5, "4504": 1, "4541": 100.0)"},
      {"matt", R"({"16": 7, "32": 0.25})", R"("4511": 0.0, "4541": 100.0)"},
      {"highlight", R"({"16": 10, "32": 0.25, "145": 1, "150": 3.0})", R"("4511": 0.75)"},
      {"brushed", R"({"16": 6, "32": 0.25, "107": 1.5707963267948966})",
       R"("4511": 0.75, "4521": 0.25, "4531": 90.0, "4541": 100.0)"},
      {"the first that counts", R"({"active": false}, {"16": 11}, {"32": 0.5}, {"32": 0.0})",
       R"("4511": 0.5, "4541": 100.0)"},
  };
  for (auto const& test : CASES) {
    SCOPED_TRACE(test.what);
    std::string const general = test.general;
    // The comma is added only before further parameters, since a dangling one would not be valid
    // JSON.
    expectConverted(R"("2004": true)", test.layers, R"("4103": true)" + (general.empty() ? "" : ", " + general));
  }
  // The channel is on here, but no active layer is left, so the reflection stays off.
  for (char const* layers : {"", R"({"active": false})"}) expectConverted(R"("2004": true)", layers, "");
  std::string twenty = R"({"32": 0.5})";
  // Puts 19 inactive layers in front of the active one, which must still be found in twentieth
  // place.
  for (int i = 1; i < 20; ++i) twenty = R"({"active": false}, )" + twenty;
  expectConverted(R"("2004": true)", twenty, R"("4103": true, "4511": 0.5, "4541": 100.0)");
  // The other way round: a layer alone does not turn the reflection on without 2004.
  expectConverted("", "{}", "");
}

// What the host's shaders show only renders know: here their parameters count.
TEST_F(ConvertedCinemaMaterials, DarkenTheirColourByTheDiffusion) {
  // Mixture 0 takes the blend of 0.25 from 2201. The other mixture ignores it and blends fully,
  // and its lightness of -0.5 fits the 0.5 in 2200 less 1.
  struct {
    char const* what;
    int mixMode;
    Float blend, lightness;
  } const CASES[] = {{"normal", 0, 0.25, 0}, {"another mixture", 3, 1, -0.5}};
  for (bool const hasTexture : {false, true})
    for (auto const& test : CASES) {
      SCOPED_TRACE(testing::Message() << test.what << (hasTexture ? " on a texture" : ""));
      open(R"("materials": [{"type": 5703, "name": "stained", "params": {"2101": 0.0, "2001": true, "2200": 0.5,
                "2201": 0.25, "2202": )" +
           std::to_string(test.mixMode) + R"(, "8001": {"link": "stains"})" +
           (hasTexture ? R"(, "8000": {"link": "paint"})" : "") +
           R"(}, "shaders": [{"id": "stains", "type": 5800}, {"id": "paint", "type": 5833}]}])");
      convert();
      NubrixMaterial material(*findMaterial("stained"));
      material.load();
      // The second argument only names the type, which cannot be deduced from the texture. A
      // shader of another type makes the cast throw and fails the test, and `load` has to run
      // before the fields hold the node's values.
      auto const follow = []<class D>(Conversion::Texture const& texture, std::type_identity<D>) -> D& {
        D& shader = dynamic_cast<D&>(*texture.shader());
        shader.load();
        return shader;
      };
      auto const& fusion = follow(material.diffuse.slot.texture, std::type_identity<FusionShader>()).fusion;
      EXPECT_EQ(fusion.mode, FusionShader::Mode::Multiply);
      EXPECT_EQ(fusion.blend.get(), test.blend);
      auto const& mask = follow(fusion.blendChannel, std::type_identity<FilterShader>()).filter;
      // Takes all colour out of the stains, so that they darken the base without tinting it.
      EXPECT_EQ(mask.saturation.get(), -1);
      EXPECT_EQ(mask.lightness.get(), test.lightness);
      EXPECT_TRUE(mask.texture);
      // The base is the material's own texture or, without one, a colour shader that carries the
      // brightness of 0 from 2101.
      if (hasTexture)
        EXPECT_EQ(fusion.baseChannel.shader()->getNode()->GetType(), NodeType::BitmapShader);
      else
        EXPECT_EQ(follow(fusion.baseChannel, std::type_identity<ColorShader>()).color.brightness.get(), 0);
    }
}

// Both channels are on and have a texture, but the general material has one slot for them. The
// strength must be the normals' 0.5 from 3300.
TEST_F(ConvertedCinemaMaterials, ShowNormalsBeforeBumps) {
  open(R"("materials": [{"type": 5703, "name": "relief", "params": {"2007": true, "8006": {"link": "bumps"},
            "2013": true, "8012": {"link": "normals"}, "3300": 0.5, "3305": 2, "3302": true, "3306": true},
          "shaders": [{"id": "bumps", "type": 5800}, {"id": "normals", "type": 5833}]}])");
  convert();
  NubrixMaterial material(*findMaterial("relief"));
  material.load();
  EXPECT_EQ(material.bump.strength.get(), 0.5);
  NormalShader shader(*material.bump.texture.shader()->getNode());
  // Asserted, because loading the definition from a node of another type would make the checks
  // below meaningless.
  ASSERT_EQ(shader.getNode()->GetType(), NormalShader::TYPE);
  shader.load();
  // The shader for bumps has another type, so this also proves which of the two textures was
  // taken.
  EXPECT_EQ(shader.normals.texture.shader()->getNode()->GetType(), NodeType::BitmapShader);
  EXPECT_EQ(shader.normals.space, NormalShader::Space::World);
  EXPECT_TRUE(shader.normals.flipRed && shader.normals.swapRedGreen && !shader.normals.flipGreen);
}
