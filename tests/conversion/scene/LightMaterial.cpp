// The light material that foreign lights get.
#include "conversion/scene/ConversionTest.h"
#include "conversion/scene/definitions/materials/NubrixLightMaterial.h"

using namespace Kestal;
using namespace Kestal::Nubrix;
using Conversion::Materials::Nubrix::LightMaterial;

namespace {

// Checks the starting values of the light material against a new node, then fills it in several
// ways and has each one compared on both roads. All cases share one document.
class ConvertedLightMaterial : public ConversionTest {};

}

TEST_F(ConvertedLightMaterial, StartsAsANewOne) {
  // A second id here would mean that a default of the definition and one of the node have drifted
  // apart.
  EXPECT_EQ(getDifferences<LightMaterial>(), std::set{LightMaterialParameter::OpacityOn});
}

TEST_F(ConvertedLightMaterial, GivesTheSameLightOnBothRoads) {
  // Colour, direction, switches and opacity are each touched by a case, and the last joins a level
  // with a coloured opacity.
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
    expectSameOnBothRoads(test.fill);
  }
}
