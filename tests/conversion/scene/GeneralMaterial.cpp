// The general material that most foreign ones get, and its shader of normals.
#include "cinema/NodeTypes.h"
#include "conversion/scene/ConversionTest.h"
#include "conversion/scene/definitions/materials/NubrixMaterial.h"
#include "conversion/scene/definitions/shaders/NubrixNormalShader.h"
#include "materials/shaders/BitmapParameters.h"

using namespace Kestal;
using namespace Kestal::Nubrix;
using Conversion::Materials::Nubrix::NubrixMaterial;
using Conversion::Materials::Nubrix::VolumeMode;
using Conversion::Shaders::Nubrix::NormalShader;

namespace {

class ConvertedGeneralMaterial : public ConversionTest {};

// The smallest definition that still has a value of its own: a node type, one section with one
// colour, and sections() to list it.
struct OrangeShader : Conversion::ShaderDefinition<OrangeShader> {
  static constexpr Int32 TYPE = NodeType::NormalDirectionShader;
  struct Colors : Conversion::Section<Colors> {
    Conversion::Fields::Color front{this, 1001};
  } colors;
  // Three different channels, so that exchanged or dropped ones change the result.
  OrangeShader() { colors.front = ::Vector(1, 0.5, 0.25); }
  static auto sections(auto& d) { return std::tie(d.colors); }
};

// Without sections it has no parameter to write, and only its node type matters. The test of
// normals at the end relies on that.
struct ImageShader : Conversion::ShaderDefinition<ImageShader> {
  static constexpr Int32 TYPE = NodeType::BitmapShader;
  static auto sections(auto&) { return std::tie(); }
};

}

TEST_F(ConvertedGeneralMaterial, StartsAsANewOne) {
  using namespace GeneralMaterial;
  // These ids, and no others, may differ between a saved definition and a new node. A default
  // changed on either side adds or removes an id here, and the set has to follow.
  EXPECT_EQ(getDifferences<NubrixMaterial>(),
            (std::set{TranslucencyOn, ReflectionOn, RefractionOn, EmissionOn, DisplacementOn, BumpOn, OpacityOn,
                      VolumeOn, Subsurface.level, Subsurface.amount, Subsurface.mode}));
  EXPECT_EQ(getDifferences<NormalShader>(), std::set<Int32>{});
}

TEST_F(ConvertedGeneralMaterial, LooksTheSameOnBothRoads) {
  // The lambdas capture nothing, so they fit a plain function pointer and carry nothing over from
  // one case to the next.
  struct {
    char const* what;
    void (*fill)(NubrixMaterial&);
  } const CASES[] = {
      {"nothing", [](NubrixMaterial&) {}},
      {"red", [](NubrixMaterial& m) { m.diffuse.slot.color = ::Vector(1, 0, 0), m.diffuse.brightness = 0.5; }},
      {"half a texture",
       [](NubrixMaterial& m) {
         // The colour of the slot stays as it is, so with an amount of 0.5 both the colour and the
         // texture take part, and the mode decides how.
         m.diffuse.slot.texture.create<OrangeShader>();
         m.diffuse.slot.mixAmount = 0.5;
         m.diffuse.slot.mixMode = Conversion::MixMode::Subtract;
       }},
      {"cut out", [](NubrixMaterial& m) { m.alpha.slot.texture.create<OrangeShader>(), m.alpha.clip = true; }},
      {"clip without a texture", [](NubrixMaterial& m) { m.alpha.slot.level = 0.25, m.alpha.clip = true; }},
      {"paper",
       [](NubrixMaterial& m) {
         // The number and the texture are both set, to cover a fraction that has to deal with the
         // two together, and a brightness on top.
         m.translucency.fraction.value = 0.75;
         m.translucency.fraction.texture.create<OrangeShader>();
         m.translucency.brightness = 0.5;
       }},
      {"brushed steel",
       [](NubrixMaterial& m) {
         // Every value differs from the others, so that two parameters mistaken for each other do
         // not go unnoticed.
         m.reflection.slot.level = 0.8;
         m.reflection.glossiness.value = 0.6;
         m.reflection.anisotropy.value = 0.9;
         m.reflection.anisotropyRotation.value = 90;
         m.reflection.fresnelIor.value = 3;
         m.reflection.fresnelIor.texture.create<OrangeShader>();
       }},
      {"thin glass", [](NubrixMaterial& m) { m.refraction.isThin = true, m.refraction.ior.value = 1.3; }},
      {"prism",
       [](NubrixMaterial& m) {
         // Traced and thin at once, to cover what happens when both switches are on.
         m.refraction.isTraced = true, m.refraction.isThin = true;
         m.refraction.hasDispersion = true;
         m.refraction.abbeNumber = 250;
       }},
      {"bumps", [](NubrixMaterial& m) { m.bump.strength = 2, m.bump.texture.create<OrangeShader>(); }},
      {"bump strength alone", [](NubrixMaterial& m) { m.bump.strength = 2; }},
      {"waves",
       [](NubrixMaterial& m) {
         // The water level of 4 lies above the minimum of 2.
         m.displacement.minLevel = 2;
         m.displacement.texture.create<OrangeShader>();
         m.displacement.waterLevelEnabled = true;
         m.displacement.waterLevel = 4;
       }},
      {"flat waves",
       [](NubrixMaterial& m) {
         // Only the switch is set here and the level itself keeps its default, unlike in the case
         // before.
         m.displacement.minLevel = 10;
         m.displacement.texture.create<OrangeShader>();
         m.displacement.waterLevelEnabled = true;
       }},
      {"fog",
       [](NubrixMaterial& m) {
         // The channels include both ends, 0 and 1, where a formula for densities is most likely
         // to go wrong.
         m.volumetrics.absorption.color = ::Vector(0.5, 0, 1);
         m.volumetrics.scattering.color = ::Vector(1, 1, 1);
         m.volumetrics.directionality = 5;
         m.volumetrics.singleScattering = true;
       }},
      {"wax",
       [](NubrixMaterial& m) {
         // The diffuse colour is yellow and the subsurface colour green, so it shows which of them
         // is used where.
         m.diffuse.slot.color = ::Vector(1, 1, 0);
         m.volumetrics.mode = VolumeMode::Subsurface;
         m.volumetrics.fraction.value = 0.5;
         m.volumetrics.radius.value = 3;
         m.volumetrics.radius.texture.create<OrangeShader>();
         m.volumetrics.subsurface.color = ::Vector(0, 1, 0);
       }},
      {"glow", [](NubrixMaterial& m) { m.emission.slot.level = 3, m.emission.slot.color = ::Vector(0, 0, 1); }},
      {"white glow", [](NubrixMaterial& m) { m.emission.enabled = true; }},
  };
  // One document serves all the cases, and this setting has to be in place before the first of
  // them.
  open(R"("settings": { "2101": 1 })");  // linear colours: the node's opacity is none
  for (auto const& test : CASES) {
    SCOPED_TRACE(test.what);
    expectSameOnBothRoads(test.fill);
  }
}

TEST_F(ConvertedGeneralMaterial, ReadsImagesOfNormalsAsNumbers) {
  NormalShader shader;
  // The image is left without any profile, as its definition has no parameter for one.
  shader.normals.texture.create<ImageShader>();
  // The node and its link are read below, so the definition has to be written first.
  EXPECT_TRUE(shader.save());
  BaseList2D* const image =
      shader.getNode()->GetDataInstance()->GetLink(NormalParameter::Texture, nullptr, NodeType::BitmapShader);
  ASSERT_TRUE(image);
  // ImageShader writes no parameters, so the profile has to come from the slot of normals into
  // which the image was put.
  EXPECT_EQ(image->GetDataInstance()->GetInt32(HostBitmapParameter::Profile), 1);
}
