// Documents whose render settings an older version saved.
#include <algorithm>

#include "cinema/BaseObject.h"
#include "cinema/BaseTag.h"
#include "cinema/Description.h"
#include "cinema/GeResource.h"
#include "cinema/MultipassBitmap.h"
#include "cinema/RenderData.h"
#include "cinema/RenderDocument.h"
#include "legacy/Legacy.h"
#include "materials/OldFiles.h"
#include "plugin/PluginIds.h"
#include "renderer/RenderParameters.h"
#include "tags/CameraParameters.h"

using namespace Kestal::Nubrix;
using namespace Kestal::Nubrix::RenderParameters;

namespace {

// Opens documents as if their render settings had been saved at a level between 0 and 20, and
// checks that the values are translated to present parameters with the same meaning. makeDocument
// writes a scene with a single renderer post, openFrom reads it at the given level, and
// getSettings then shows the translated values. Further tests compare pictures before and after
// saving, take the user's choice of present behaviour, and follow switches that moved to camera
// tags. The number here is the level at which nothing is translated any more.
constexpr Int32 NEWEST = 20;

class FormerSettings : public OldFiles<VideoPostType::Renderer> {
 protected:
  // Text in `settings` fills the params of the renderer's post, while `rest` is added at the top
  // level of the document and must begin with a comma unless it is empty.
  static std::string makeDocument(std::string const& settings, std::string const& rest = "") {
    return R"({ "cinema": 1, "render": [ { "params": { "5300": 1030480 }, "videoPosts": [ { "type": 1030480, "params": {)" +
           settings + "} } ] } ]" + rest + " }";
  }
  BaseVideoPost& getRenderer() { return *document->GetActiveRenderData()->GetFirstVideoPost(); }
  // Goes through `document` at each call, so the result belongs to the document that is open now.
  // A reference kept from before another openFrom must not be used.
  BaseContainer& getSettings() { return *getRenderer().GetDataInstance(); }

  std::vector<float> render() {
    constexpr int WIDTH = 24, HEIGHT = 16;
    // Four floats for each pixel, 4 * 24 * 16 = 1536 in all; row y starts at 96 * y.
    std::vector<float> picture(4 * WIDTH * HEIGHT);
    AutoAlloc<MultipassBitmap> bitmap(WIDTH, HEIGHT, ColourMode::RgbaFloat);
    EXPECT_EQ(RenderDocument(document, document->GetActiveRenderData()->GetData(), nullptr, nullptr, bitmap,
                             RENDERFLAGS::ExternalRender, nullptr),
              RenderResult::Ok);
    for (int y = 0; y < HEIGHT; ++y) bitmap->GetLine(0, y, WIDTH, &picture[4 * WIDTH * y]);
    return picture;
  }
};

}

TEST_F(FormerSettings, MeanTheSameToday) {
  // Marks a parameter that must be absent after loading, so no case can expect -1 as a real value.
  constexpr int GONE = -1;
  // Neighbouring levels with the same stored value show where a translation ends: 2133 as 0 gives
  // solver 2 at level 2 but stays 0 at level 3, and 2922 as 1 gives sampler 6 at level 7 but stays
  // 1 at level 8. A new translation needs a case on both sides of its level. `present` names just
  // the parameters that matter to the case.
  struct {
    int level;
    char const* stored;
    std::vector<std::pair<Int32, double>> present;
  } const CASES[] = {
      {0,
       R"("2142": 3, "2403": 7)",
       {{PrimaryGi, 42}, {GiPreset, 2}, {PresetSecondaryGi, 4}, {SecondaryGi, 4}, {2403, GONE}}},
      {1, R"("2142": 3, "2403": 7)", {{SecondaryGi, 1}, {2403, 7}}},
      {2, R"("2133": 0)", {{Solver, 2}}},
      {3, R"("2133": 0)", {{Solver, 0}}},
      {4, R"("2631": "text", "2632": 0.0, "2633": 0.5)", {{BloomGlare, 1}, {AdvancedGlare, 1}}},
      {4, R"("2631": "text", "2632": 0.0, "2633": 0.0, "2646": false)", {{BloomGlare, 0}, {AdvancedGlare, 0}}},
      {5, R"("2141": 1, "2142": 1)", {{PrimaryGi, 42}, {GiPreset, 2}, {PresetSecondaryGi, 1}}},
      {5, R"("2141": 1, "2142": 0)", {{PrimaryGi, 42}, {GiPreset, 1}}},
      {5, R"("2141": 0, "2142": 1, "2146": 5)", {{PrimaryGi, 42}, {GiPreset, 0}, {PresetSecondaryGi, 5}}},
      {6, R"("2630": "text", "2141": 3)", {{ToneMapping, GONE}, {PrimaryGi, 1}}},
      {7, R"("2922": 1)", {{SamplerKind, 6}}},
      {7, R"("2922": -1, "2921": false)", {{SamplerKind, 4}, {PrepareOnAllProcessors, 1}}},
      {8, R"("2922": 1)", {{SamplerKind, 1}}},
      {10,
       R"("2927": true, "2928": true, "2929": 2)",
       {{LegacyMedia, 1}, {LightsInDisplayColour, 0}, {GroupDisplacementMode, 0}}},
      {12,
       R"("2927": false, "2928": true, "2929": 2)",
       {{LegacyMedia, 0}, {LightsInDisplayColour, 1}, {GroupDisplacementMode, 0}}},
      {13, R"("2512": true, "2929": 2)", {{CausticsInReflections, 0}, {GroupDisplacementMode, 2}}},
      {14, R"("2126": true, "2512": true)", {{PixelFilter, 7}, {CausticsInReflections, 1}}},
      {15, R"("2163": 3.0, "2164": 0.00012, "2176": true)", {{DisplacementPixels, 2}, {DisplacementWorldSize, 0.0001}}},
      {17, R"("2163": 3.0, "2176": true, "2631": true, "2646": false)", {{DisplacementPixels, 3}, {AdvancedGlare, 0}}},
      {17, R"("2163": 0.012)", {{DisplacementPixels, 0.01}}},
      {18, R"("2911": 1)", {{DirectLight, 2}}},
      {19,
       R"("2133": 3, "2141": 2, "2142": 4, "2911": 1)",
       {{Solver, 2}, {PrimaryGi, 1}, {SecondaryGi, 4}, {DirectLight, 1}}},
      {20, R"("2133": 3, "2141": 2, "2163": 3.0)", {{Solver, 3}, {PrimaryGi, 2}, {DisplacementPixels, 3}}},
  };
  for (auto const& c : CASES) {
    SCOPED_TRACE(std::to_string(c.level) + ": " + c.stored);
    openFrom(c.level, makeDocument(c.stored).c_str());
    for (auto const& [id, value] : c.present) {
      if (value == GONE)
        EXPECT_EQ(getSettings().GetType(id), DataType::None) << id;
      else
        EXPECT_EQ(getSettings().GetFloat(id, -2), value) << id;
    }
  }
  // Text and switch were two parameters and are one string now, whose first letter holds the
  // switch: "%v" becomes "E%v" when on and "D%v" when off.
  for (bool const isOn : {false, true}) {
    openFrom(0, makeDocument(std::string(R"("2127": "%v", "2128": )") + (isOn ? "true" : "false")).c_str());
    EXPECT_EQ(getSettings().GetString(RenderStamp), isOn ? "E%v" : "D%v");
  }
}

TEST_F(FormerSettings, ShowTheSameAfterSavingAgain) {
  // Mixes settings that are translated at different levels with things in the scene that such
  // translations look at: a material worn twice, a light that an instance shows, and a camera with
  // a tag.
  std::string const json = makeDocument(R"("2501": 2, "2133": 1, "2141": 1, "2142": 3, "2631": true, "2632": 0.4,
      "2126": true, "2163": 2.0, "2641": true, "2911": 1, "2922": 5, "2512": true)",
                                        R"(, "camera": "camera", "materials": [ { "id": "m", "type": 1032100,
      "params": { "4106": true, "4300": [0.8, 0.4, 0.1] } } ], "objects": [
      { "type": 5160, "tags": [ { "type": 5616, "material": "m" }, { "type": 5616, "material": "m" } ] },
      { "id": "lamp", "type": 1032104, "pos": [-100, 300, -300], "rot": [-0.3, -0.8, 0], "params": { "6032": 99.0 } },
      { "type": 5126, "pos": [200, 0, 0], "params": { "1001": { "link": "lamp" } } },
      { "id": "camera", "type": 5103, "pos": [0, 0, -500], "tags": [ { "type": 1032177, "params": { "9070": true } } ] }
      ])");
  for (Int32 level = 0; level <= NEWEST; ++level) {
    SCOPED_TRACE(level);
    openFrom(level, json.c_str());
    // A copy, not a reference, since saveAndOpen below puts another document in place of this one.
    BaseContainer const settings = getSettings();
    std::vector<float> const picture = render();
    // Two black pictures would be equal as well, so something has to be visible first.
    EXPECT_GT(*std::ranges::max_element(picture), 0.1f);
    saveAndOpen(NEWEST);
    // Saved at the newest level, the values must not be translated a second time. Both comparisons
    // are exact, which also asks that rendering the same scene twice gives the same numbers.
    EXPECT_EQ(getSettings(), settings);
    EXPECT_EQ(render(), picture);
  }
}

// Unless the user wants the present one.
TEST_F(FormerSettings, KeepTheFormerBehaviourWhereItShows) {
  // Begins with a comma because it is passed as the `rest` of makeDocument; `wear` adds a cube
  // with the given tags behind it.
  constexpr char DISPLACED[] = R"(, "materials": [ { "id": "m", "type": 1032100, "params": { "4106": true } } ])";
  auto const wear = [&](char const* tags) {
    return DISPLACED + std::string(R"(, "objects": [ { "type": 5159, "tags": [)") + tags + "] } ]";
  };
  // A light in a group that an instance shows, or in a generator that copies it.
  auto const copyLight = [](char const* color, char const* group, char const* instanceMode = "0") {
    return std::string(R"(, "objects": [ { "id": "group", "type": )") + group +
           R"(, "children": [ { "type": 1032104, "params": { "908": )" + color +
           R"( } } ] }, { "type": 5126, "params": { "1001": { "link": "group" }, "1002": )" + instanceMode + " } } ]";
  };
  constexpr char RED[] = "[1, 0, 0]", WHITE[] = "[1, 1, 1]", NONE[] = "5140", ARRAY[] = "5150", CLONER[] = "1018544";
  // `former` is what loading at that level sets, `present` what the user gets by choosing the new
  // behaviour. A red light under a null counts as copied when the instance has mode 0 and not with
  // mode 1, whereas in an array or a cloner it counts in mode 1 too, since these copy it
  // themselves. A white light makes no difference. For displacement the order of the tags decides:
  // the displaced material has to come after the other material tag.
  struct {
    char const* name;
    std::string content;
    int level;
    Int32 id;
    double former, present;
  } const CASES[] = {
      {"displacement", DISPLACED, 9, AutoBump, 0, 1},
      {"media", "", 10, LegacyMedia, 1, 0},
      {"light in another colour", copyLight(RED, NONE), 11, LightsInDisplayColour, 1, 0},
      {"light in its colour", copyLight(WHITE, NONE), 11, LightsInDisplayColour, 0, 0},
      {"light in a render instance", copyLight(RED, NONE, "1"), 11, LightsInDisplayColour, 0, 0},
      {"light in an array", copyLight(RED, ARRAY, "1"), 11, LightsInDisplayColour, 1, 0},
      {"light in a cloner", copyLight(RED, CLONER, "1"), 11, LightsInDisplayColour, 1, 0},
      {"displacement above another material",
       wear(R"({ "type": 5612 }, { "type": 5616 }, { "type": 5616, "material": "m" })"), 12, GroupDisplacementMode, 1,
       0},
      {"displacement below", wear(R"({ "type": 5612 }, { "type": 5616, "material": "m" }, { "type": 5616 })"), 12,
       GroupDisplacementMode, 0, 0},
  };
  // Lights tell by their own level whether their display colour counted.
  Int32& lightLevel = const_cast<NodeTypeInfo*>(FindNodeType(ObjectType::Light))->diskLevel;
  Int32 const newestLight = std::exchange(lightLevel, 2);
  for (auto const& c : CASES) {
    SCOPED_TRACE(c.name);
    openFrom(c.level, makeDocument("", c.content).c_str());
    EXPECT_EQ(getSettings().GetFloat(c.id, -1), c.former);
    // Where both behaviours agree there is no choice to offer.
    if (c.former == c.present) continue;
    // Loading has already stored the former value. It is removed so that the direct call starts
    // from settings without an answer.
    getSettings().Remove(c.id);
    auto const questions = Legacy::keepFormerBehaviour(*document, getRenderer(), c.level);
    ASSERT_FALSE(questions.empty());
    // The question must have a text in the resources, or the user would see an empty one.
    EXPECT_FALSE(GeLoadString(questions[0].textId).IsEmpty());
    questions[0].apply();
    EXPECT_EQ(getSettings().GetFloat(c.id, -1), c.present);
  }
  lightLevel = newestLight;
}

// Whether their values count was said in the render settings.
TEST_F(FormerSettings, MoveTheSwitchesOfCamerasToTheirTags) {
  using namespace CameraTagParameter;
  // The document is the same in all three cases, so the level alone makes the difference. At level
  // 1 the camera's image processing and its focus count, at level 3 only the focus, and at level 4
  // only the exposure.
  constexpr struct {
    int level;
    bool areImagesProcessed, isExposed, isFocused;
  } CASES[] = {{1, true, false, true}, {3, false, false, true}, {4, false, true, false}};
  for (auto const& c : CASES) {
    SCOPED_TRACE(c.level);
    // The camera lies below a null, so the translation has to go down the hierarchy to find its
    // tag.
    openFrom(c.level, makeDocument(R"("2643": true, "2631": false, "2632": 0.0, "2633": 0.0, "2646": false)",
                                   R"(, "objects": [ { "type": 5140, "children": [
      { "type": 5103, "tags": [ { "type": 1032177, "params": { "9070": true, "9090": true } } ] } ] } ])")
                          .c_str());
    BaseContainer const& tag = *document->GetFirstObject()->GetDown()->GetTag(TagType::Camera)->GetDataInstance();
    for (int const id : {OverrideExposure, OverrideToneMapping, OverrideVignette, OverrideBloomGlare})
      EXPECT_EQ(tag.GetBool(id), c.areImagesProcessed) << id;
    EXPECT_EQ(tag.GetBool(ExposureOn), c.isExposed);
    EXPECT_EQ(tag.GetBool(DofOn), c.isFocused);
    // The settings say false for 2646, yet at level 1 the glare is on, because the camera's tag
    // needs it.
    EXPECT_EQ(getSettings().GetBool(AdvancedGlare), c.areImagesProcessed) << "glare of the camera";
  }
}

// A black ball before a white sky: sharp filters make its edge brighter than white and darker than black.
TEST_F(FormerSettings, KeepTheirPixelFiltersUnderTrueNames) {
  // The position in this table is the number stored in the file, so the order must match the
  // choices of the parameter. The flag tells whether the filter overshoots at edges.
  constexpr std::pair<char const*, bool> FILTERS[] = {
      {"None", false}, {"Box", false},    {"Tent", false},          {"Gaussian", false},
      {"Cubic", true}, {"Lanczos", true}, {"Wide Gaussian", false}, {"High quality", false}};
  for (Int32 number = 0; auto const& [name, isSharp] : FILTERS) {
    SCOPED_TRACE(name);
    openFrom(NEWEST,
             makeDocument(R"("2501": 20, "2124": 4.0, "2123": )" + std::to_string(number), R"(, "camera": "camera",
      "materials": [ {"id": "black", "type": 1032100, "params": {"4300": [0, 0, 0]}} ],
      "objects": [ {"id": "camera", "type": 5103, "pos": [0, 0, -400]},
                   {"type": 5160, "tags": [{"type": 5616, "material": "black"}]},
                   {"type": 1053478, "params": {"21001": 0, "21101": [1, 1, 1]}} ])")
                 .c_str());
    Description description;
    getRenderer().GetDescription(&description);
    BaseContainer const& choices = *description.GetParameterI(PixelFilter)->FindContainer(DescKey::Choices);
    // The number moves on only here, after the document was made with it; used any later in the
    // loop it would mean the next filter.
    EXPECT_EQ(choices.GetString(number++), name);
    auto const picture = render();
    // The sky is exactly 1, so a value above 1.01 can only come from a filter with negative parts.
    // The margin leaves room for rounding, and the dark side of the edge is not looked at.
    EXPECT_EQ(std::ranges::max(picture) > 1.01f, isSharp);
  }
}
