// The light material that foreign lights get.
#include "conversion/scene/ConversionTest.h"
#include "conversion/scene/definitions/materials/NubrixLightMaterial.h"
#include "plugin/MaterialPlugin.h"
#include "tintora/testing/FixedShadeContext.h"

using namespace Kestal;
using namespace Kestal::Nubrix;
using Conversion::Materials::Nubrix::LightMaterial;

namespace {

class ConvertedLightMaterial : public ConversionTest {};

Rgb evaluate(MaterialMapSlot const& slot) {
  return MaterialMapSlot::Evaluator(slot).evalColor(FixedShadeContext(), nullptr);
}

}

TEST_F(ConvertedLightMaterial, StartsAsANewOne) {
  EXPECT_EQ(getDifferences<LightMaterial>(), std::set{LightMaterialParameter::OpacityOn});
}

// For a render at once, or in the document and from there into the render.
TEST_F(ConvertedLightMaterial, GivesTheSameLightOnBothRoads) {
  struct {
    char const* what;
    void (*fill)(LightMaterial&);
  } const CASES[] = {
      {"lamp", [](LightMaterial& m) { m.emission.slot.level = 3; }},
      {"red", [](LightMaterial& m) { m.emission.slot.color = ::Vector(1, 0.5, 0); }},
      {"spot on both sides", [](LightMaterial& m) { m.emission.directionality = 0.5, m.emission.twoSided = true; }},
      {"glow", [](LightMaterial& m) { m.emission.givesLight = false, m.emission.unsampled = true; }},
      {"half open", [](LightMaterial& m) { m.emission.slot.level = 3, m.opacity.slot.color = ::Vector(0.5, 0, 1); }},
  };
  open(R"("settings": { "2101": 1 })");  // linear colours: the node's opacity is none
  for (auto const& test : CASES) {
    SCOPED_TRACE(test.what);
    Conversion::Document conversion(*document, false);
    LightMaterial inDocument(conversion), inRender;
    test.fill(inDocument);
    test.fill(inRender);
    inDocument.save();
    conversion.insert(inDocument);

    auto const write = [&](Conversion::Keeper& keeper) { inRender.save(keeper); };
    renderAs(write, [&](Conversion::Keeper& keeper) {
      BaseMaterial* const node = inDocument.getNode();
      auto const expected = BaseNubrixMaterial::nubrixMaterialCast(node)->buildMaterial(node, &keeper.pool, nullptr);
      auto const &a = keeper.data<NativeMtlData>(), &b = expected.data.get<NativeMtlData>();
      EmissionData const light = a.emission.get(), expectedLight = b.emission.get();
      EXPECT_EQ(evaluate(light.color.get()), evaluate(expectedLight.color.get()));
      EXPECT_EQ(light.directionality.get(), expectedLight.directionality.get());
      EXPECT_EQ(light.twoSided.get(), expectedLight.twoSided.get());
      EXPECT_EQ(light.emissive.get(), expectedLight.emissive.get());
      EXPECT_EQ(light.unsampled.get(), expectedLight.unsampled.get());
      EXPECT_EQ(evaluate(a.common.get().opacity.get()), evaluate(b.common.get().opacity.get()));
    });
  }
}
