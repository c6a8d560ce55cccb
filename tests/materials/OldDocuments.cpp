// General materials of every older version look as before, also after saving again.
#include "cinema/BaseShader.h"
#include "cinema/BaseTag.h"
#include "cinema/NodeTypes.h"
#include "materials/NubrixMaterialParameters.h"
#include "materials/OldFiles.h"
#include "materials/shaders/RoundEdgesParameters.h"
#include "materials/utils/ChannelReader.h"
#include "nubrixui/ErrorWindow.h"
#include "nubrixui/Ui.h"
#include "plugin/PluginIds.h"
#include "renderer/MaterialPool.h"
#include "tintora/testing/FixedShadeContext.h"

using namespace Kestal;
using namespace Kestal::Nubrix;
using namespace GeneralMaterial;

namespace {

// Highest level the tests save at. Saving at it stands for saving again with the current version,
// and the first test walks through it inclusively.
constexpr Int32 NEWEST = 11;

class OldDocuments : public OldFiles<MaterialType::General> {
 protected:
  // The green light of a channel.
  float evaluate(ColorChannel const& channel) {
    // Each call fills a pool of its own, because saveAndOpen() replaces the document between
    // calls. The slot is evaluated before finalize() ends the pool it was read into.
    MaterialPool pool;
    pool.initialize(document, MaterialPool::Flag::NoHostShading);
    MaterialMapSlot const slot = ChannelReader(pool, getParameters(), nullptr).readColor(channel);
    // Green alone is compared, so the colours in the tests carry their meaningful number in the
    // middle component.
    float const value = MaterialMapSlot::Evaluator(slot).evalColor(FixedShadeContext(), nullptr).g;
    pool.finalize();
    return value;
  }
};

}

TEST_F(OldDocuments, KeepWhatWasSet) {
  for (Int32 level = 0; level <= NEWEST; ++level) {
    SCOPED_TRACE(level);
    // openFrom() saves the parsed document at the given level and loads it again, so the checks
    // below see what loading made of the old numbers.
    openFrom(level, R"({ "cinema": 1, "materials": [ { "type": 1032100, "params": {
      "4211": 0.5, "4212": 7, "4221": false, "4901": 5.0 } } ] })");
    for (bool const isSavedAgain : {false, true}) {
      SCOPED_TRACE(isSavedAgain);
      if (isSavedAgain) saveAndOpen(NEWEST);
      // Fetched anew in each pass, since saveAndOpen() frees the document that the previous
      // reference pointed into.
      BaseContainer const& c = getParameters();
      BaseList2D* const edges = c.GetLink(BumpShader, document);
      // Up to level 2 the two numbers 0.5 and 7 return as radius and samples of a shader in the
      // bump slot. From level 3 on the slot has to stay empty, hence the condition below.
      ASSERT_EQ(edges != nullptr, level <= 2);
      if (edges) {
        EXPECT_EQ(edges->GetType(), ShaderType::RoundEdges);
        EXPECT_EQ(edges->GetDataInstance()->GetFloat(RoundEdgesParameter::Radius.color), 0.5);
        EXPECT_EQ(edges->GetDataInstance()->GetInt32(RoundEdgesParameter::Samples), 7);
      }
      EXPECT_EQ(c.GetBool(CommonMaterial::OwnPreviewSettings), level <= 5);
      Int32 const shown = level <= 9 ? CommonMaterial::ThisSurfaceOnly : CommonMaterial::Behind;
      EXPECT_EQ(c.GetInt32(CommonMaterial::RenderElementsShow), shown);
    }
  }
}

// The brightness once scaled the colour as it is shown.
TEST_F(OldDocuments, KeepTheirBrightness) {
  constexpr float LIGHT = 0.5f, ABOVE_WHITE = 4.9538f;  // of display values 0.735357 and 2
  // Brightness 2 turns the display green 0.3676785 into 0.735357, which is 0.5 in linear light.
  // Scaling after the conversion would give about 0.223 and fail. The cases with a texture expect
  // the same light as those without, so its amount of 0.0 must leave the scaled colour alone.
  struct {
    char const *name, *material;
    ColorChannel channel;
    float light;
  } const CASES[] = {
      {"dark colour", R"("4300": [0.4, 0.3676785, 0.1], "4302": 2.0)", Diffuse, LIGHT},
      {"bright colour", R"("4701": [1.0, 1.0, 0.0], "4703": 2.0)", Emission, ABOVE_WHITE},
      {"black", R"("4300": [0.5, 0.5, 0.5], "4302": 0.0)", Diffuse, 0},
      {"colour below a texture", R"("4300": [0.4, 0.3676785, 0.1], "4302": 2.0, "4301": {"link": "grey"}, "4303": 0.0)",
       Diffuse, LIGHT},
      {"emission below a texture", R"("4701": [1.0, 1.0, 0.0], "4703": 2.0, "4702": {"link": "grey"}, "4704": 0.0)",
       Emission, ABOVE_WHITE},
  };
  for (auto const& c : CASES) {
    SCOPED_TRACE(c.name);
    // Setting 2101 is the colour profile and 0 means sRGB, so the colours count as display values.
    std::string const json = std::string(R"({ "cinema": 1, "settings": { "2101": 0 }, "materials": [ {
      "type": 1032100, "shaders": [ { "id": "grey", "type": 5832 } ], "params": {)") +
                             c.material + "} } ] }";
    openFrom(7, json.c_str());
    EXPECT_NEAR(evaluate(c.channel), c.light, 1e-3);
    saveAndOpen(NEWEST);
    // The same light is due after saving at NEWEST: a document already converted must not be
    // scaled a second time.
    EXPECT_NEAR(evaluate(c.channel), c.light, 1e-3);
  }
}

// What a version did not know yet is not in its documents.
TEST_F(OldDocuments, MayLackBrightnessAndMixAmount) {
  constexpr char JSON[] =
      R"({ "cinema": 1, "materials": [ { "type": 1032100, "shaders": [ { "id": "grey", "type": 5832 } ],
    "params": { "4300": [0.5, 0.5, 0.5], "4701": [1, 1, 0], "4702": {"link": "grey"}, "4703": 2.0 } } ] })";
  // Pairs the channel to evaluate with the one id to take out of its container: the level for
  // diffuse, the amount for emission.
  for (auto const& [channel, missing] : {std::pair(Diffuse, Diffuse.level), {Emission, Emission.amount}}) {
    openFrom(7, JSON);
    // The document with all its entries gives the reference, so no expected light has to be
    // written down.
    float const complete = evaluate(channel);
    BaseDocument::Free(document);
    // Parsed by hand instead of with openFrom(), which would save at once and leave no moment to
    // remove the entry first.
    document = ParseDocument(JSON);
    document->GetFirstMaterial()->GetDataInstance()->Remove(missing);
    saveAndOpen(7);
    EXPECT_NEAR(evaluate(channel), complete, 1e-4) << missing;
  }
}

// The subsurface colour tinted their surface, which now has a colour of its own.
TEST_F(OldDocuments, KeepTheColorOfTheirWax) {
  constexpr float GREY = 0.5f, GREEN = 0.21404f;  // display values 0.735357 and 0.5
  // The tint reaches a plain grey surface alone: 0.5 * 0.21404 is about 0.107. A surface with a
  // colour or texture of its own keeps its green of 0.5, and so does one without wax.
  struct {
    char const *name, *parameters;
    float light;
  } const CASES[] = {{"grey surface", R"("4653": 1, "4300": [0.735357, 0.735357, 0.735357])", GREY * GREEN},
                     {"surface with a colour", R"("4653": 1, "4300": [0.5, 0.735357, 0.1])", GREY},
                     {"surface with a texture",
                      R"("4653": 1, "4300": [0.735357, 0.735357, 0.735357], "4301": { "link": "paint" })", GREY},
                     {"no wax", R"("4653": 0, "4300": [0.735357, 0.735357, 0.735357])", GREY}};
  for (auto const& c : CASES) {
    SCOPED_TRACE(c.name);
    std::string const json = std::string(R"({ "cinema": 1, "settings": { "2101": 0 }, "materials": [ {
      "type": 1032100, "shaders": [ { "id": "paint", "type": 1039043, "params": { "11701": [0.5, 0.735357, 0.1] } } ],
      "params": { "4110": true, "4671": [1, 0.5, 0.1], )") +
                             c.parameters + "} } ] }";
    openFrom(10, json.c_str());
    EXPECT_NEAR(evaluate(Diffuse), c.light, 1e-3);
    saveAndOpen(NEWEST);
    // Tinting again on the second load would darken the grey surface from 0.107 to about 0.023.
    EXPECT_NEAR(evaluate(Diffuse), c.light, 1e-3);
  }
}

TEST_F(OldDocuments, BlackEmissionLeavesTheSkyAlone) {
  // Emission is switched on in each case. Loading may switch it off just where the colour is black
  // and the wearer is of type 5105; black on another object stays on.
  struct {
    char const *wearer, *color;
    bool isOn;
  } const CASES[] = {{"5105", "[0, 0, 0]", false}, {"5105", "[0, 1, 0]", true}, {"5159", "[0, 0, 0]", true}};
  for (auto const& c : CASES) {
    SCOPED_TRACE(std::string(c.wearer) + c.color);
    std::string const json = std::string(R"({ "cinema": 1, "materials": [ { "id": "m", "type": 1032100, "params": {
      "4105": true, "4703": 1.0, "4701": )") +
                             c.color + R"( } } ], "objects": [ { "type": )" + c.wearer +
                             R"(, "tags": [ { "type": 5616, "material": "m" } ] } ] })";
    openFrom(8, json.c_str());
    EXPECT_EQ(getParameters().GetBool(EmissionOn), c.isOn);
  }
}

TEST_F(OldDocuments, NameTheirFormerLamps) {
  ErrorWindow& window = Ui::getErrorWindow();
  // The window is shared by the whole program, so messages from before would upset the count and
  // the indices below.
  window.clear();
  openFrom(4, R"({ "cinema": 1, "materials": [ { "type": 1032100, "name": "Wood" },
    { "type": 1032100, "name": "Lamp", "params": { "4105": true } } ] })");
  auto const shown = window.getMessages();
  // One general message and one for the glowing material; "Wood" has no emission and must not add
  // a third.
  ASSERT_EQ(shown.size(), 2);
  EXPECT_NE(shown[0].message.message.toUtf8().find("Light Material"), std::string::npos);
  EXPECT_NE(shown[1].message.message.toUtf8().find("\"Lamp\""), std::string::npos);
  // Button 0 of the second message has to make the material it names the active one.
  window.clickButton(1, 0);
  ASSERT_TRUE(document->GetActiveMaterial());
  EXPECT_EQ(document->GetActiveMaterial()->GetName(), ::String("Lamp"));
}
