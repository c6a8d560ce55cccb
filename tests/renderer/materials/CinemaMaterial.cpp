// The host's standard material in the core's terms.
#include "MaterialPoolTest.h"
#include "materials/utils/CinemaMaterialParameters.h"

using namespace Kestal;
using namespace Kestal::Nubrix;
using namespace Kestal::Nubrix::CinemaMaterial;

namespace {

// Builds host standard materials in the test document, runs them through the pool and reads back
// the native data, so a test can state a host parameter and the core number it must turn into.
class CinemaMaterials : public MaterialPoolTest {
 protected:
  struct Value {
    Int32 id;
    double value;
  };
  // With one reflectance layer, whose parameters are named as those of a layer with data id 0.
  BaseMaterial* addStandard(std::initializer_list<Int32> switches, std::vector<Value> const& values = {},
                            std::vector<Value> const& layerValues = {}) {
    BaseMaterial* const material = BaseMaterial::Alloc(NodeType::StandardMaterial);
    document->InsertMaterial(material);
    BaseContainer& c = *material->GetDataInstance();
    for (Int32 const id : switches) c.SetBool(id, true);
    for (Value const& v : values) c.SetFloat(v.id, v.value);
    // The host gives the new layer a data id, and the ids in Layer(0) count from zero. Their sum,
    // layer + v.id, therefore addresses the parameter of this very layer.
    Int32 const layer = material->AddReflectionLayer()->GetDataID();
    for (Value const& v : layerValues) {
      // Type and fresnel are choices, which the container must hold as integers; the table carries
      // them as doubles, so they are cast back here. Other layer values go in as floating-point
      // numbers.
      bool const isChoice = v.id == Layer(0).type || v.id == Layer(0).fresnel;
      c.SetData(layer + v.id, isChoice ? GeData(Int32(v.value)) : GeData(v.value));
    }
    return material;
  }
  // Folds a constant map into the slot's own number first. Without that step constantMono would
  // not reflect a value that arrives wrapped in a map.
  static double getNumber(MaterialMapSlot const& slot) {
    MaterialMapSlot::Evaluator evaluator(slot);
    evaluator.foldConstantMap();
    return evaluator.constantMono;
  }
  // A material of another kind fails the expectation but still yields default data, so the caller
  // can go on without dereferencing null.
  NativeMtlData getNative(BaseMaterial* material) {
    auto const handle = dynamicPointerCast<NativeMtlHandle>(build(material));
    EXPECT_TRUE(handle);
    return handle ? handle->data : NativeMtlData();
  }
};

}

TEST_F(CinemaMaterials, NumbersOfGlassAndReflectionsChangeTheirScale) {
  constexpr Layer LAYER(0);
  constexpr Int32 ANISOTROPIC = 6, BECKMANN = 0, LAMBERTIAN = 7;
  constexpr double PI = 3.14159265358979;
  using Slot = decltype(NativeMtlData::refractIor) NativeMtlData::*;
  struct {
    char const* name;
    Int32 channel;
    std::vector<Value> values, layerValues;
    // A pointer to member lets a row name the field it checks; it fits the slots that have the
    // same type as refractIor.
    Slot slot;
    // Indices are held within 1 to 10, so 0.5 becomes 1 and 25 becomes 10. Glossiness is one minus
    // roughness, 0.2 giving 0.8, while Beckmann roughness 0.25 gives 0.5, in line with 1 -
    // sqrt(0.25). Anisotropy 0 to 1 lands on 0.5 to 0.9, and an orientation of pi becomes 0.25.
    double expected;
  } const CASES[] = {
      {"low index", TransparencyOn, {{RefractionIor, 0.5}}, {}, &NativeMtlData::refractIor, 1},
      {"high index", TransparencyOn, {{RefractionIor, 25}}, {}, &NativeMtlData::fresnelIor, 10},
      {"frosted", TransparencyOn, {{RefractionRoughness, 0.2}}, {}, &NativeMtlData::refractGlossiness, 0.8},
      {"GGX", ReflectanceOn, {}, {{LAYER.roughness.value, 0.3}}, &NativeMtlData::reflectGlossiness, 0.7},
      {"Beckmann",
       ReflectanceOn,
       {},
       {{LAYER.type, BECKMANN}, {LAYER.roughness.value, 0.25}},
       &NativeMtlData::reflectGlossiness,
       0.5},
      {"diffuse", ReflectanceOn, {}, {{LAYER.type, LAMBERTIAN}}, &NativeMtlData::reflectGlossiness, 0},
      {"no anisotropy",
       ReflectanceOn,
       {},
       {{LAYER.type, ANISOTROPIC}, {LAYER.anisotropy.value, 0}},
       &NativeMtlData::anisotropy,
       0.5},
      {"full anisotropy",
       ReflectanceOn,
       {},
       {{LAYER.type, ANISOTROPIC}, {LAYER.anisotropy.value, 1}},
       &NativeMtlData::anisotropy,
       0.9},
      {"half a turn",
       ReflectanceOn,
       {},
       {{LAYER.type, ANISOTROPIC}, {LAYER.orientation.value, PI}},
       &NativeMtlData::anisotropyRotation,
       0.25},
      {"the same from all sides", ReflectanceOn, {}, {}, &NativeMtlData::fresnelIor, MIRROR},
      {"dielectric", ReflectanceOn, {}, {{LAYER.fresnel, 1}, {LAYER.ior.value, 1.7}}, &NativeMtlData::fresnelIor, 1.7}};
  for (auto const& test : CASES) {
    // A new material per row keeps the values of one case out of the next and needs no dirty mark.
    NativeMtlData const data = getNative(addStandard({test.channel}, test.values, test.layerValues));
    EXPECT_NEAR(getNumber((data.*test.slot).get()), test.expected, 1e-5) << test.name;
  }
}

TEST_F(CinemaMaterials, TheStrongerOfTwoStrengthsCountsWithItsOwnBrightness) {
  constexpr Layer LAYER(0);
  auto getReflection = [&](double reflection, double specular) {
    NativeMtlData const data =
        getNative(addStandard({ReflectanceOn}, {{ReflectionBrightness, 0.5}, {SpecularBrightness, 0.25}},
                              {{LAYER.reflection.value, reflection}, {LAYER.specular.value, specular}}));
    MaterialMapSlot::Evaluator evaluator(data.reflect.get());
    evaluator.foldConstantMap();
    return evaluator.constantColor.r;
  };
  // Reflection wins here: 0.8 * 0.5 = 0.4. In the next line specular wins with 0.8 * 0.25 = 0.2,
  // and the tie at 0.6 goes to reflection, 0.6 * 0.5 = 0.3.
  EXPECT_FLOAT_EQ(getReflection(0.8, 0.4), 0.4f);
  EXPECT_FLOAT_EQ(getReflection(0.4, 0.8), 0.2f);
  EXPECT_FLOAT_EQ(getReflection(0.6, 0.6), 0.3f);
  EXPECT_EQ(getReflection(0, 0), 0);
}

TEST_F(CinemaMaterials, OnlyAColouredMediumFillsGlass) {
  BaseMaterial* const glass = addStandard({TransparencyOn}, {{AbsorptionDistance, 30}});
  EXPECT_FALSE(getNative(glass).medium.get());
  glass->GetDataInstance()->SetVector(AbsorptionColor, {1, 1, 0.9});
  // The pool hands out the finished material until its slot is dirty. Without this mark the second
  // getNative would return the glass from before the colour was set.
  pool.getMaterialSlot(glass)->dirty = true;
  auto const medium = dynamicPointerCast<SimpleMediumParams>(getNative(glass).medium.get());
  ASSERT_TRUE(medium);
  EXPECT_EQ(medium->data.attenuationDist.get(), 30);
  EXPECT_EQ(medium->data.attenuationColor.get(), MaterialMapSlot(Rgb(1, 1, 0.9f)));
}
