// The host's hair material, beside one of the renderer's set by hand.
#include "cinema/NodeTypes.h"
#include "conversion/scene/ConversionTest.h"
#include "conversion/scene/converters/Converters.h"
#include "conversion/scene/definitions/materials/CinemaHairMaterial.h"
#include "conversion/scene/definitions/materials/NubrixHairMaterial.h"

using namespace Kestal;
using namespace Kestal::Nubrix;
using HostHair = Conversion::Materials::Cinema::HairMaterial;
using OwnHair = Conversion::Materials::Nubrix::HairMaterial;

namespace {

// Compares the host's hair material with an equivalent one of the renderer's, written by hand in
// the same document. Each case goes both roads: first the host's material is translated directly
// for a render, then the document is converted and the resulting node is compared. Rendering has
// to come first, since converting replaces the host's material under the same name.
class ConvertedHair : public ConversionTest {};

}

TEST_F(ConvertedHair, StartsAsNewOnes) {
  EXPECT_EQ(getDifferences<HostHair>(), std::set{3139});
  EXPECT_EQ(getDifferences<OwnHair>(), std::set{HairParameter::DiffuseOn});
}

// The mean counts each knot once and ignores its position: red at 0 and blue at 0.1 give (0.5, 0,
// 0.5), where weighting by length would give nearly pure blue. A gradient without knots gives
// black.
TEST_F(ConvertedHair, IsDyedInTheMeanOfItsColours) {
  constexpr char const* KNOTS = R"("3139": {"custom": 1000481, "data": [[0, [1, 0, 0]], [0.1, [0, 0, 1]]]})";
  struct {
    char const* what;
    std::string host;
    char const* own;  // beside the pigment and the gloss
  } const CASES[] = {
      {"red and blue", KNOTS, R"("22024": [0.5, 0, 0.5])"},
      {"new", "", R"("22024": [0.5, 0.5, 0.5])"},
      {"no colours", R"("3139": {"custom": 1000481, "data": []}, "3141": 0.5)", R"("22024": [0, 0, 0], "22015": 0.5)"},
      {"off", R"("1500": false, "3141": 0.5, )" + std::string(KNOTS), R"("22024": [0, 0, 0])"},
      {"dark tint", KNOTS + std::string(R"(, "3141": 0.5, "3007": {"link": "tint"}, "3148": 2, "3107": 0.25)"),
       R"("22024": [0.5, 0, 0.5], "22015": 0.5, "22025": {"link": "tint 2"}, "22026": 0.25, "22027": 3)"},
  };
  for (auto const& test : CASES) {
    SCOPED_TRACE(test.what);
    // Links find their targets by id across the document, so the two equal shaders need different
    // ids.
    open(R"("settings": {"2101": 1}, "materials": [
        {"id": "fur", "type": 1017730, "name": "fur", "params": {)" +
         test.host + R"(}, "shaders": [{"id": "tint", "type": 1011107, "params": {"1001": [1, 0.5, 0.25]}}]},
        {"type": 1039479, "name": "expected", "params": {"22005": false, "22017": 0.0, "22034": 0.0, )" +
         test.own + R"(}, "shaders": [{"id": "tint 2", "type": 1011107, "params": {"1001": [1, 0.5, 0.25]}}]}],
      "objects": [{"type": 1017305, "name": "hair", "tags": [{"type": 1017729, "params": {"1000": {"link": "fur"}}}]}])");
    auto const render = [&](Conversion::Keeper& keeper) {
      Conversion::renderCinemaHair(*findMaterial("fur"), &keeper.pool, nullptr)->convert(keeper);
      keeper.data<HairMtlData>().coloredGlossiness = 0.f;  // only nodes get it
    };
    renderAs(render, [&](Conversion::Keeper& keeper) { expectLook(keeper, findMaterial("expected")); });

    // Drops what was printed so far, so that the next call counts only the lines of the
    // conversion.
    takeLines();
    convert();
    // The bracket matters: it matches a colour that begins with 0.5, but not the plain 0.5 of
    // 22015 in the case without colours. Black results, also that of the switched-off gradient,
    // must print nothing.
    bool const hasGradient = std::string_view(test.own).find("[0.5") != std::string_view::npos;
    EXPECT_EQ(takeLines().size() > 0, hasGradient);  // it is lost, and named
    ASSERT_EQ(findMaterial("fur")->GetType(), OwnHair::TYPE);
    expectLook(findMaterial("fur"), findMaterial("expected"));
  }
}
