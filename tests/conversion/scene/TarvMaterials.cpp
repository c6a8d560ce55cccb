// Tarv's materials, beside general ones set by hand.
#include "cinema/NodeTypes.h"
#include "conversion/scene/ConversionTest.h"
#include "conversion/scene/definitions/materials/NubrixMaterial.h"
#include "conversion/scene/definitions/materials/TarvAdvancedMaterial.h"
#include "conversion/scene/definitions/materials/TarvDisplacementMaterial.h"
#include "conversion/scene/definitions/materials/TarvStandardMaterial.h"
#include "conversion/scene/definitions/materials/TarvTwoSidedMaterial.h"
#include "conversion/scene/definitions/shaders/CinemaShaders.h"

using Conversion::Materials::Nubrix::NubrixMaterial;
using Conversion::Materials::Tarv::AdvancedMaterial;
using Conversion::Materials::Tarv::DisplacementMaterial;
using Conversion::Materials::Tarv::StandardMaterial;
using Conversion::Shaders::Cinema::ColorShader;
using Conversion::Shaders::Cinema::FusionShader;

namespace {

// `foreign` and `general` hold the inside of a JSON object, without its braces, so that tests can
// put common parameters in front. An id left out of `general` is expected to be as in a new
// material. ORANGE is no JSON by itself, so these strings cannot be opened as they stand.
struct Case {
  char const *what, *foreign, *general;
};

class ConvertedTarvMaterials : public ConversionTest {
 protected:
  // Only the foreign side is wrapped into "params" here; the general side is handed on bare.
  void expectConverted(Int32 type, std::string const& tarv, std::string const& general) {
    expectGeneral(type, "\"params\": {" + tarv + "}", general);
  }

  // An advanced material with these parameters, as converted in the document.
  Kestal::SharedPtr<NubrixMaterial> convertAdvanced(std::string const& params) {
    // Both shaders are there whether or not the parameters link to them. Their names equal their
    // ids, so a test can link to one by id and recognise it by name after the conversion.
    open(R"("materials": [{"type": 1020295, "name": "tarv", "params": {)" + params + R"(}, "shaders": [
        {"type": 1011107, "id": "paint", "name": "paint"}, {"type": 1011107, "id": "dust", "name": "dust"}]}])");
    convert();
    // The material is looked up by name after the conversion, so the name has to survive it. The
    // wrapper shows the node's values only once it is loaded.
    auto const material = Kestal::makeSharedPtr<NubrixMaterial>(*findMaterial("tarv"));
    material->load();
    return material;
  }
  // An empty texture has no shader to ask for a node, so it counts as no layers.
  static std::vector<Layer> getLayers(Conversion::Texture const& texture) {
    return texture ? ConversionTest::getLayers(texture.shader()->getNode()) : std::vector<Layer>();
  }
};

}

TEST_F(ConvertedTarvMaterials, AreReadAsTarvMakesThem) {
  using Ids = std::set<Int32>;
  EXPECT_EQ(getDifferences<StandardMaterial>(), Ids());
  // The ids listed are the ones in which new nodes are known to differ. Each is set to true by
  // some case in this file; such cases name the switch themselves and do not lean on its default.
  // The same goes for 1013 of the displacement kind.
  EXPECT_EQ(getDifferences<AdvancedMaterial>(),
            (Ids{2001, 2002, 2004, 2005, 2006, 2007, 2008, 2009, 2010, 2011, 2012, 2014}));
  EXPECT_EQ(getDifferences<DisplacementMaterial>(), Ids{1013});
  EXPECT_EQ(getDifferences<Conversion::Materials::Tarv::TwoSidedMaterial>(), Ids());
}

// An empty foreign string still expects a 4300, since new materials of both kinds differ in that
// colour. With 2091 at 0.7 the difference is gone, which is why the cases about other channels
// begin with it.
TEST_F(ConvertedTarvMaterials, OfTheStandardKindShowTheirChannels) {
  // Strength of bumps is divided by ten: 3502 at 3.0 gives 4850 at 0.3. Some parameters count only
  // together with another: the texture in 2096 does nothing without 2094, the colour in 2189
  // nothing without the mode in 2181, and a bump texture is dropped when 3510 is 1. White glow
  // expects only the switch 4105, while a glow texture without a colour expects 4701 to be black.
  Case const CASES[] = {
      {"new", "", R"("4300": [0.5019607843137255, 0.5019607843137255, 0.5019607843137255])"},
      {"like new ones of the renderer's", R"("2091": [0.7, 0.7, 0.7], "2093": 1.0)", ""},
      {"half a texture", R"("2091": [1, 0, 0], "2092": ORANGE, "2093": 0.5)",
       R"("4300": [1, 0, 0], "4301": ORANGE, "4303": 0.5)"},
      {"cut out", R"("2091": [0.7, 0.7, 0.7], "2094": 0.5, "2096": ORANGE, "2097": 0.25)",
       R"("4109": true, "4752": 0.5, "4751": ORANGE, "4753": 0.25)"},
      {"opaque", R"("2091": [0.7, 0.7, 0.7], "2096": ORANGE)", ""},
      {"leaf", R"("2091": [0.7, 0.7, 0.7], "2181": 1, "2189": [0, 1, 0], "2190": ORANGE, "2191": 0.5)",
       R"("4102": true, "4405": 1.0, "4400": [0, 1, 0], "4401": ORANGE, "4403": 0.5)"},
      {"leaf without a mode", R"("2091": [0.7, 0.7, 0.7], "2189": [0, 1, 0])", ""},
      {"white glow", R"("2091": [0.7, 0.7, 0.7], "2196": [1, 1, 1])", R"("4105": true)"},
      {"glowing texture", R"("2091": [0.7, 0.7, 0.7], "2197": ORANGE, "2198": 0.5, "2200": 2.0)",
       R"("4105": true, "4701": [0, 0, 0], "4702": ORANGE, "4704": 0.5, "4703": 2.0)"},
      {"bumps", R"("2091": [0.7, 0.7, 0.7], "3501": ORANGE, "3502": 3.0)",
       R"("4108": true, "4850": 0.3, "4851": ORANGE)"},
      {"normals", R"("2091": [0.7, 0.7, 0.7], "3501": ORANGE, "3510": 1)", ""},
  };
  for (Case const& test : CASES) {
    SCOPED_TRACE(test.what);
    // All cases share this beginning, with reflection and refraction on but black. The comma is
    // added only when something follows, since JSON allows none at the end.
    expectConverted(StandardMaterial::TYPE, test.foreign,
                    R"("4103": true, "4500": [0, 0, 0], "4541": 1.6, "4104": true, "4600": [0, 0, 0], "4621": 1.6)" +
                        std::string(*test.general ? ", " : "") + test.general);
  }
}

TEST_F(ConvertedTarvMaterials, OfTheStandardKindReflectAndLetLightThrough) {
  // 2113 shows as 4511 only once 2109 is false: the brass gives 0.5 and expects nothing of it, the
  // satin mirror gives the same and expects 0.5. With 2116 false, 4541 becomes 999; otherwise it
  // is 2118, or 1.6 when that is not given. Pure blue counts as black: in 2141 it switches no 4104
  // on, and in 2106 it brings neither a colour nor its texture along. For the brushed case, 2314
  // at 0.5 becomes 0.75.
  Case const CASES[] = {
      {"polished brass",
       R"("2141": [0, 0, 1], "2106": [1, 0.75, 0.25], "2107": ORANGE, "2108": 0.5, "2113": 0.5, "2118": 3.0)",
       R"("4500": [1, 0.75, 0.25], "4501": ORANGE, "4503": 0.5, "4541": 3.0)"},
      {"satin mirror", R"("2141": [0, 0, 1], "2106": [1, 1, 1], "2109": false, "2113": 0.5, "2116": false)",
       R"("4511": 0.5, "4541": 999.0)"},
      {"brushed", R"("2141": [0, 0, 1], "2106": [1, 1, 1], "2109": false, "2114": ORANGE, "2314": 0.5, "2317": 90.0)",
       R"("4512": ORANGE, "4521": 0.75, "4531": 90.0, "4541": 1.6)"},
      {"blue, which is no colour", R"("2106": [0, 0, 0.5], "2107": ORANGE, "2141": [0, 0, 0.5])", R"("4541": 1.6)"},
      {"thin glass",
       R"("2106": [1, 1, 1], "2141": [1, 1, 0], "2142": ORANGE, "2143": 0.5, "2144": 0.75, "2147": 1.3, "2150": true)",
       R"("4541": 1.6, "4104": true, "4600": [1, 1, 0], "4601": ORANGE, "4603": 0.5, "4611": 0.75, "4621": 1.3,
          "4642": true)"},
  };
  for (Case const& test : CASES) {
    SCOPED_TRACE(test.what);
    // The grey in 2091 keeps the diffuse channel out of the comparison. Unlike in the test above,
    // 4104 is not part of the common beginning, so a case that lets light through has to expect
    // it.
    expectConverted(StandardMaterial::TYPE, R"("2091": [0.7, 0.7, 0.7], )" + std::string(test.foreign),
                    R"("4103": true, )" + std::string(test.general));
  }
}

// With 2000 off, 4101 is expected to be off too, except where the second diffuse layer takes its
// place or where the wax needs it.
TEST_F(ConvertedTarvMaterials, OfTheAdvancedKindShowTheirChannels) {
  // Transparency turns into opacity: 3005 at 0.75 gives 4752 at 0.25, and 3055 at 0.25 gives 0.75.
  // Blend modes are renumbered: 4 becomes 1, 5 becomes 2 and 6 becomes 4. A second layer under an
  // opaque first one leaves no trace, but alone it fills the same ids as the first would. The
  // cut-out switch 2009 without a texture changes nothing. The solid case has 3301 and 3308 both
  // at 1.0 and expects 4602 to be 0.0.
  Case const CASES[] = {
      {"new", "", R"("4300": [1, 1, 1], "4302": 0.0)"},
      {"nothing on", R"("2000": false)", R"("4101": false)"},
      {"like new ones of the renderer's", R"("3000": [0.7, 0.7, 0.7], "3001": 1.0, "3002": 1.0)", ""},
      {"added texture", R"("3000": [1, 0, 0], "3001": 0.5, "4100": ORANGE, "3002": 0.25, "3009": 4)",
       R"("4300": [1, 0, 0], "4302": 0.5, "4301": ORANGE, "4303": 0.25, "4304": 1)"},
      {"transparent",
       R"("3000": [1, 0, 0], "3001": 1.0, "3005": 0.75, "3004": [1, 1, 0], "3007": ORANGE, "3006": 0.5, "3010": 6)",
       R"("4300": [1, 0, 0], "4109": true, "4752": 0.25, "4750": [1, 1, 0], "4751": ORANGE, "4753": 0.5, "4754": 4)"},
      {"opaque over another", R"("3000": [1, 0, 0], "3001": 1.0, "2012": true, "3050": [0, 1, 0], "3051": 1.0)",
       R"("4300": [1, 0, 0])"},
      {"the second layer alone",
       R"("2000": false, "2012": true, "3050": [0, 1, 0], "3051": 1.0, "4131": ORANGE, "3052": 0.5, "3059": 5,
          "3055": 0.25)",
       R"("4300": [0, 1, 0], "4301": ORANGE, "4303": 0.5, "4304": 2, "4109": true, "4752": 0.75)"},
      {"glass",
       R"("2000": false, "2002": true, "3300": [1, 1, 0], "3301": 0.5, "3308": 1.5, "3112": 0.75, "3323": true,
          "3324": 30.0)",
       R"("4101": false, "4104": true, "4600": [1, 1, 0], "4602": 0.5, "4621": 1.5, "4611": 0.75, "4643": true,
          "4644": 30.0)"},
      {"solid", R"("2000": false, "2002": true, "3301": 1.0, "3308": 1.0, "3112": 1.0)",
       R"("4101": false, "4104": true, "4602": 0.0, "4621": 1.0)"},
      {"clear milk",
       R"("2000": false, "2002": true, "3301": 1.0, "3308": 1.3, "3112": 1.0, "2008": true, "4002": 0.0,
          "4011": [1, 0, 0])",
       R"("4101": false, "4104": true, "4621": 1.6, "4110": true, "4630": [0.95, 0.95, 0.95], "4680": [1, 0, 0])"},
      {"wax", R"("2000": false, "2014": true, "4051": [0.7, 0.7, 0.7], "4053": [1, 0, 0], "4054": 20, "4059": 0.5)",
       R"("4110": true, "4653": 1, "4671": [1, 0, 0], "4692": 0.5, "4695": 20.0)"},
      {"glow", R"("2000": false, "2001": true)", R"("4101": false, "4105": true)"},
      {"bumps", R"("2000": false, "2004": true, "3500": 3.0, "4109": ORANGE)",
       R"("4101": false, "4108": true, "4850": 0.3, "4851": ORANGE)"},
      {"cut out", R"("2000": false, "2009": true, "4122": ORANGE, "3102": 0.5)",
       R"("4101": false, "4109": true, "4751": ORANGE, "4753": 0.5)"},
      {"not cut out", R"("2000": false, "2009": true)", R"("4101": false)"},
      {"chrome", R"("2000": false, "2005": true, "3602": 1.0, "3603": 1.0, "3611": 1.0)",
       R"("4101": false, "4103": true, "4541": 999.0)"},
      {"copper",
       R"("2000": false, "2010": true, "3901": [1, 0.5, 0], "3902": 0.5, "4123": ORANGE, "3903": 0.25, "3925": 5,
          "3911": 0.75, "4126": ORANGE, "3918": true, "3919": 3.0)",
       R"("4101": false, "4103": true, "4500": [1, 0.5, 0], "4502": 0.5, "4501": ORANGE, "4503": 0.25, "4504": 2,
          "4511": 0.75, "4512": ORANGE, "4541": 3.0)"},
  };
  for (Case const& test : CASES) {
    SCOPED_TRACE(test.what);
    expectConverted(AdvancedMaterial::TYPE, test.foreign, test.general);
  }
}

// Where light goes through, the renderer shows it only in another mode, but it stays with the material.
TEST_F(ConvertedTarvMaterials, OfTheAdvancedKindKeepTheirSubsurface) {
  using enum Conversion::Materials::Nubrix::VolumeMode;
  // The first two pairs let no light through, one by its switch and one by a strength of 0, so
  // only the third ends in the other mode. The first pair alone spells out its type, from which
  // the braced ones take theirs.
  for (auto const& [refraction, mode] : {std::pair(R"("2002": false, "3301": 1.0, "3308": 1.5)", Subsurface),
                                         {R"("2002": true, "3301": 0.0, "3308": 1.5)", Subsurface},
                                         {R"("2002": true, "3301": 1.0, "3308": 1.5)", Medium}}) {
    SCOPED_TRACE(refraction);
    auto const material =
        convertAdvanced(R"("2014": true, "4053": [1, 0, 0], "4054": 20, "4059": 0.5, )" + std::string(refraction));
    EXPECT_EQ(material->volumetrics.mode.get(), mode);
    // The same four values are expected in every mode, so a switch of mode must not drop them.
    EXPECT_EQ(material->volumetrics.radius.value.get(), 20);
    EXPECT_EQ(material->volumetrics.fraction.value.get(), 0.5);
    EXPECT_EQ(material->volumetrics.subsurface.color.get(), Vector(1, 0, 0));
  }
}

// Converts the material straight into the keeper of a render, without convert() on the document.
// The second function reads what the first has put there: 4002 at 0.25 has to arrive unscaled as
// the distance.
TEST_F(ConvertedTarvMaterials, ColourTheLightInRenders) {
  open(R"("settings": {"2101": 1}, "materials": [{"type": 1020295, "name": "tarv", "params": {
          "2002": true, "2008": true, "4000": [1, 0, 0], "4002": 0.25}}])");
  renderAs(
      [&](Conversion::Keeper& keeper) {
        Conversion::Factory::createImplicitTask(*findMaterial("tarv"), &keeper.pool, nullptr)->convert(keeper);
      },
      [&](Conversion::Keeper& keeper) { EXPECT_EQ(keeper.raw.medium.attenuationDist.get(), 0.25f); });
}

// The first layer lies over the second. Its transparency of 0.25 becomes a blend of 1 - 0.25 =
// 0.75, with its red as the blend channel and the second layer's "paint" as the base.
TEST_F(ConvertedTarvMaterials, BlendTheirDiffuseLayers) {
  auto const material = convertAdvanced(R"("3000": [1, 0, 0], "3001": 0.0, "3005": 0.25,
      "2012": true, "4131": {"link": "paint"}, "3055": 0.5)");
  // A cast to a reference throws when the shader is of another kind, so the test then fails
  // instead of reading through a null pointer.
  FusionShader& shader = dynamic_cast<FusionShader&>(*material->diffuse.slot.texture.shader());
  shader.load();
  EXPECT_EQ(shader.fusion.blend.get(), 0.75);
  EXPECT_EQ(shader.fusion.baseChannel.shader()->getNode()->GetName(), String("paint"));
  ColorShader& top = dynamic_cast<ColorShader&>(*shader.fusion.blendChannel.shader());
  // Loading the fusion does not stand in for loading the shaders under it, so the upper one is
  // loaded by itself before its values are read.
  top.load();
  EXPECT_EQ(top.color.color.get(), Vector(1, 0, 0));
  // The strength 3001 of 0.0 goes into the brightness, while the colour above stays pure red.
  EXPECT_EQ(top.color.brightness.get(), 0);
  // Only the lower layer counts here: 1 - 0.5 = 0.5. The 0.25 of the upper one is already spent in
  // the blend.
  EXPECT_EQ(material->alpha.slot.level.get(), 0.5);
}

// The two textures swap roles between the first two reflections: "paint" colours the first and
// "dust" its gloss, and the other way round in the second. Links taken from the wrong layer would
// therefore change the lists.
TEST_F(ConvertedTarvMaterials, LayTheirReflectionsOverEachOther) {
  auto const material = convertAdvanced(R"("2005": true, "4110": {"link": "paint"}, "3603": 1.0, "3625": 6,
        "3611": 0.25, "4113": {"link": "dust"},
      "2007": true, "4118": {"link": "dust"}, "3803": 0.75, "3825": 4, "3811": 0.5, "4121": {"link": "paint"},
      "2011": true, "3951": [1, 0, 0], "3952": 0.0, "3961": 0.75)");
  auto const& reflection = material->reflection;
  // The entry without a name belongs to the reflection that has a colour but no linked shader. The
  // 0.375 of "dust" is half of the 0.75 given in 3803.
  EXPECT_EQ(getLayers(reflection.slot.texture),
            (std::vector<Layer>{{"", 1, 0.5}, {"dust", 11, 0.375}, {"paint", 2, 1}}));
  EXPECT_EQ(getLayers(reflection.glossiness.texture), (std::vector<Layer>{{"dust", 2, 1}, {"paint", 11, 0.75}}));
  // The three reflections give 0.25, 0.5 and 0.75, whose mean is 0.5.
  EXPECT_EQ(reflection.glossiness.value.get(), 0.5);
  EXPECT_EQ(reflection.slot.color.get(), Vector(1, 1, 1));
}

// An index of 1 does not bend light and is left out of the mean: 1.5 and 2.5 give 2, but 1.5 and
// 1.0 give 1.5. If all given indices are 1 the result is 1, and if none is given it is 999.
TEST_F(ConvertedTarvMaterials, WithSeveralReflectionsTakeTheMeanOfThoseThatBendLight) {
  struct {
    char const *first, *second;
    Float ior;
  } const CASES[] = {{"1.5", "2.5", 2}, {"1.5", "1.0", 1.5}, {"1.5", "", 1.5}, {"1.0", "1.0", 1}, {"", "", 999}};
  for (auto const& test : CASES) {
    // Builds the ids from the layer: layer 0 gets 3618 and 3619, layer 1 gets 3718 and 3719. An
    // empty string adds nothing, so that layer stays without an index. The comma comes first
    // because the text is put behind other parameters.
    auto const describe = [](char const* ior, int layer) {
      std::string const id = std::to_string(36 + layer);
      return *ior ? ", \"" + id + "18\": true, \"" + id + "19\": " + ior : "";
    };
    auto const material =
        convertAdvanced(R"("2005": true, "2006": true)" + describe(test.first, 0) + describe(test.second, 1));
    EXPECT_EQ(material->reflection.fresnelIor.value.get(), test.ior) << test.first << " and " << test.second;
  }
}

TEST_F(ConvertedTarvMaterials, OfTheDisplacementKindLookLikeNewOnesWithRelief) {
  // The height is carried over with its sign and without scaling: 2.5 stays 2.5 and -2.0 stays
  // -2.0. The lake's 10.0 is not listed on the general side, so there 4801 keeps the value of a
  // new material.
  Case const CASES[] = {
      {"waves", R"("1013": true, "1012": ORANGE, "1002": 2.5)", R"("4106": true, "4802": ORANGE, "4801": 2.5)"},
      {"lake", R"("1013": true, "1012": ORANGE, "1002": 10.0, "1019": true, "1020": 1.0)",
       R"("4106": true, "4802": ORANGE, "4810": true, "4811": 1.0)"},
      {"dents", R"("1013": true, "1012": ORANGE, "1002": -2.0)", R"("4106": true, "4802": ORANGE, "4801": -2.0)"},
  };
  for (Case const& test : CASES) {
    SCOPED_TRACE(test.what);
    expectConverted(DisplacementMaterial::TYPE, test.foreign, test.general);
  }
}
