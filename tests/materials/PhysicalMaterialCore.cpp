// What the core gets of physical materials, and what comes back in documents with other units.
#include "cinema/BaseShader.h"
#include "cinema/NodeTypes.h"
#include "dataobjects/MaterialHandles.h"
#include "materials/MaterialsInPool.h"
#include "materials/PhysicalMaterial.h"
#include "materials/PhysicalMaterialParameters.h"
#include "materials/utils/MaterialImporter.h"
#include "utils/Defaults.h"
#include "utils/DocumentUtils.h"

using namespace Kestal::Nubrix;
using namespace PhysicalMaterialParameter;
using Kestal::MaterialMapSlot;
using Kestal::Rgb;

namespace {

// Turns lists of parameters into core data, so a test can read single values without rendering.
class PhysicalMaterialCore : public MaterialsInPool {
 protected:
  // Makes a new material on each call, so no parameter of an earlier row lingers. texture is the
  // id of a link parameter; 0 leaves the material without a shader.
  PhysicalMtlData build(std::vector<Default> const& parameters, Int32 texture = 0) {
    BaseMaterial* const material = BaseMaterial::Alloc(MaterialType::Physical);
    document->InsertMaterial(material);
    setDefaults(*material->GetDataInstance(), parameters);
    if (texture) {
      BaseShader* const shader = BaseShader::Alloc(NodeType::ColourShader);
      // The material must own the shader, as SetLink only refers to it.
      material->InsertShader(shader);
      material->GetDataInstance()->SetLink(texture, shader);
    }
    return material->GetNodeData<PhysicalMaterial>()
        ->buildMaterial(material, &pool, nullptr)
        .data.get<PhysicalMtlData>();
  }
  // Reads the constant of the slot, so no surface point is needed; a map in the slot is not
  // sampled.
  static float getNumber(MaterialMapSlot const& slot) { return MaterialMapSlot::Evaluator(slot).constantMono; }
};

}

TEST_F(PhysicalMaterialCore, GetsNumbersInItsOwnUnits) {
  // Rows combine these switches because one is often not enough: a volume needs opacity, or
  // refraction with an amount above 0, before the core gets a medium.
  Default const refracts{RefractionOn, true}, splits{DispersionOn, true}, opens{OpacityOn, true}, fills{VolumeOn, true};
  struct {
    std::vector<Default> parameters;
    std::function<float(PhysicalMtlData const&)> get;
    // Flags and the presence of a medium are compared as 0 or 1. Anisotropy goes from -1..1 to
    // 0..1, so 0.5 gives (0.5 + 1) / 2 = 0.75. An angle becomes a part of the full turn, 90 / 360
    // = 0.25, and the Abbe number is held between 1 and 100.
    float expected;
  } const CASES[] = {
      {{{Anisotropy.value, -1.0}}, [](auto& d) { return getNumber(d.anisotropy.get()); }, 0},
      {{{Anisotropy.value, 0.5}}, [](auto& d) { return getNumber(d.anisotropy.get()); }, 0.75f},
      {{{AnisotropyRotation.value, 90.0}}, [](auto& d) { return getNumber(d.anisotropyRotation.get()); }, 0.25f},
      {{refracts, splits, {AbbeNumber, 0.0}}, [](auto& d) { return d.abbeNumber.get(); }, 1},
      {{refracts, splits, {AbbeNumber, 500.0}}, [](auto& d) { return d.abbeNumber.get(); }, 100},
      {{{BaseIor.value, 1.7}}, [](auto& d) { return getNumber(d.baseIor.get()); }, 1.7f},
      // What has no use stays away, whatever its parameters hold.
      {{{RefractionAmount.value, 0.7}}, [](auto& d) { return getNumber(d.refractionAmount.get()); }, 0},
      {{{TranslucencyOn, true}}, [](auto& d) { return getNumber(d.translucencyFraction.get()); }, 0},
      {{{TranslucencyOn, true}, {ThinWalled, true}},
       [](auto& d) { return getNumber(d.translucencyFraction.get()); },
       1},
      {{fills}, [](auto& d) { return float(bool(d.medium.get())); }, 0},
      {{fills, refracts, {RefractionAmount.value, 0.0}}, [](auto& d) { return float(bool(d.medium.get())); }, 0},
      {{fills, refracts}, [](auto& d) { return float(bool(d.medium.get())); }, 1},
      {{fills, opens}, [](auto& d) { return float(bool(d.medium.get())); }, 1},
      {{opens, {OpacityClip, true}}, [](auto& d) { return float(d.common.get().opacityClip.get()); }, 0}};
  for (auto const& test : CASES) {
    SCOPED_TRACE(&test - CASES);
    EXPECT_NEAR(test.get(build(test.parameters)), test.expected, 1e-6f);
  }
}

TEST_F(PhysicalMaterialCore, ScattersDeeperInBrighterColours) {
  auto const getDepth = [&](double brightness) {
    return getNumber(build({{SubsurfaceOn, true}, {SubsurfaceColor.level, brightness}}).sssRadius.get());
  };
  // Without this check, a radius of 0 for both colours would satisfy the proportion below.
  EXPECT_GT(getDepth(1), 0);
  EXPECT_FLOAT_EQ(getDepth(0.5), getDepth(1) / 2);
}

TEST_F(PhysicalMaterialCore, KnowsMetalsByModeOrTexture) {
  using Mode = PhysicalMtlData::MetalReflection::Mode;
  Default const metal{MetalMode, Int32(IsMetal)}, complexIor{ComplexIorOn, true},
      red{BaseColor.color, ::Vector(1, 0, 0)};
  // Complex IOR matters only where there can be metal, so the first row stays with EdgeColor. Pure
  // metal with complex IOR leaves the base colour at its default. A metalness texture may hold
  // both kinds of surface, so the last row keeps red and the complex IOR.
  struct {
    std::vector<Default> parameters;
    Int32 texture;
    bool isMetal, hasBaseColor;
    Mode mode;
  } const CASES[] = {{{red, complexIor}, 0, false, true, Mode::EdgeColor},
                     {{red, metal}, 0, true, true, Mode::EdgeColor},
                     {{red, metal, complexIor}, 0, true, false, Mode::ComplexIor},
                     {{red, complexIor}, MetalnessTexture, true, true, Mode::ComplexIor}};
  for (auto const& test : CASES) {
    SCOPED_TRACE(&test - CASES);
    PhysicalMtlData const data = build(test.parameters, test.texture);
    MaterialMapSlot const metalness = data.metalness.get();
    EXPECT_EQ(bool(metalness.map), test.texture != 0);
    // A textured slot has no constant worth comparing, so isMetal counts in the rows without a
    // texture.
    if (!metalness.map) { EXPECT_EQ(metalness, MaterialMapSlot(test.isMetal ? 1.f : 0.f)); }
    // Default data serves as the measure: red differs from it, so inequality means that the colour
    // arrived.
    EXPECT_EQ(data.baseColor.get() != PhysicalMtlData().baseColor.get(), test.hasBaseColor);
    EXPECT_EQ(data.metalReflectionMode.get(), test.mode);
  }
}

TEST_F(PhysicalMaterialCore, ComesBackInTheUnitsOfTheDocument) {
  auto const handle = Kestal::makeEntity<PhysicalMtlHandle>();
  PhysicalMtlData& data = handle->data;
  auto const medium = Kestal::makeEntity<SimpleMediumParams>();
  medium->data.attenuationDist = 3.f;
  data.medium = Kestal::EntityHolder<IMediumParams>(medium);
  data.sssRadius = 2.f;
  data.metalness = 0.5f;
  data.alphaInteraction = AlphaInteraction(5);
  data.anisotropy = 0.5f;
  data.anisotropyRotation = 0.25f;
  // Both structs are filled before they are assigned, because later changes to these locals would
  // not reach the handle.
  CommonMtlData common;
  common.opacityClip = true;
  DisplacementMaterialData displacement;
  displacement.enabled = true;
  displacement.maxLevel = 1.f;
  common.displacement = displacement;
  data.common = common;

  constexpr float LARGER = 10;
  // The importer takes the size of a core unit in mm. Ten document units per core unit make the
  // lengths 1, 2 and 3 come back as 10, 20 and 30, while angles and amounts ignore the scale.
  float const scale = LARGER * float(getDocumentToMmUnitScale(document));
  BaseMaterial* material = MaterialImporter::importMaterial(handle, document, {scale});
  ASSERT_TRUE(material && material->GetType() == MaterialType::Physical);
  // The inverse of the export: anisotropy 0.5 returns as 2 * 0.5 - 1 = 0 and rotation 0.25 as 90
  // degrees. A constant metalness of 0.5 ends as non-metal. The last two rows make sure that
  // groups without data stay switched off.
  std::pair<Int32, double> const EXPECTED[] = {{MetalMode, IsNonMetal},
                                               {Alpha, 1},
                                               {Anisotropy.value, 0},
                                               {AnisotropyRotation.value, 90},
                                               {DisplacementMaximum, 10},
                                               {AbsorptionDistance, 30},
                                               {SubsurfaceRadius.value, 20},
                                               {VolumeOn, 1},
                                               {OpacityOn, 1},  // without it nothing shows the volume
                                               {OpacityClip, 1},
                                               {CoatingOn, 0},
                                               {RefractionColorOn, 0}};
  // Switches, modes and lengths share one table because all are read through GetFloat.
  for (auto const& [id, value] : EXPECTED) EXPECT_NEAR(material->GetDataInstance()->GetFloat(id), value, 1e-5) << id;
  // The material was not inserted by the test, which therefore frees it.
  BaseMaterial::Free(material);
}
