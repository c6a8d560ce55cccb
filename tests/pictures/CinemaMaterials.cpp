// The host's standard material on small panels in front of the camera.
#include "TexturePictures.h"
#include "cinema/Console.h"
#include "renderer/RenderParameters.h"

namespace Kestal::Nubrix {

namespace {

// Holds plain pointers and owns no text, so whatever the strings come from must outlive the panel.
struct Panel {
  char const* name;
  char const* material;  // beside its type and name
  Rgb expected;
};

// Builds a whole document from text for each render. Panels are laid out and read back on one grid
// of cells: renderPanels places them in the scene and getMiddle finds them in the picture by the
// same index, so the two must change together.
class CinemaMaterials : public TexturePictures {
 protected:
  static constexpr int CELL = 16, COLUMNS = WIDTH / CELL;

  // One panel beside the other, before what `surroundings` add.
  Picture renderPanels(std::vector<Panel> const& panels, std::string const& surroundings, int passes) {
    // The distance between panels in the scene, which has to cover CELL pixels in the picture as
    // the camera sees it. The panels are 44 units wide, so 6 units remain free between neighbours.
    constexpr double SIZE = 50;
    std::string materials, objects;
    for (size_t i = 0; i < panels.size(); ++i) {
      std::string const id = "panel " + std::to_string(i);
      // Columns are centred on the camera's axis. Rows start at y = 75 and go down by 50, so four
      // of them would be centred too.
      double const x = (double(i % COLUMNS) - (COLUMNS - 1) / 2.0) * SIZE, y = (1.5 - double(i / COLUMNS)) * SIZE;
      // The prefix in the name keeps the material from being converted for the render, so the
      // panels show the host's material itself.
      materials += R"({"type": 5703, "id": ")" + id + R"(", "name": "ignore.)" + panels[i].name + "\", " +
                   panels[i].material + "}, ";
      objects += R"({"type": 5100, "points": [[-22, -22, 0], [-22, 22, 0], [22, 22, 0], [22, -22, 0]],
                     "polygons": [[0, 1, 2, 3]], "pos": [)" +
                 std::to_string(x) + ", " + std::to_string(y) + R"(, 0], "tags": [{"type": 5616, "material": ")" + id +
                 "\"}]}, ";
    }
    Picture const picture = render(materials, objects + surroundings, passes);
    if (std::getenv("PICTURE_FOLDER")) save(picture, std::to_string(passes));
    return picture;
  }

  // The lists of materials and objects may end with a comma.
  Picture render(std::string const& materials, std::string const& objects, int passes = 16) {
    ::String error;
    // Replaces the document of the previous render. The materials are followed directly by the two
    // lights and so bring their own comma, while the objects get one before the camera.
    BaseList2D::Free(document);
    document = ParseDocument((R"({ "cinema": 1, "materials": [ )" + materials + R"(
        {"type": 5703, "id": "grey light", "name": "ignore.light", "params": {"2000": false, "2002": true, "2301": 0.5}},
        {"type": 5703, "id": "white light", "name": "ignore.light", "params": {"2000": false, "2002": true}} ],
      "objects": [ )" + objects +
                              R"(, {"id": "camera", "type": 5103, "pos": [0, 0, -300]} ], "camera": "camera",
      "render": [ {"active": true, "params": {"5300": 1030480},
                   "videoPosts": [{"type": 1030480, "params": {"2501": )" +
                              std::to_string(passes) + "}}]} ] }")
                                 .c_str(),
                             &error);
    // Text that cannot be parsed leaves no document to render; the exception ends the test with
    // the parser's message.
    if (!document) throw std::runtime_error(error.ToUtf8());
    return renderDocument();
  }

  // Averages the inner 8 by 8 pixels of a cell of 16 by 16, which leaves out the panel's edges and
  // lowers the noise. Panel 0 has its centre at 8 and is read from 4 to 11.
  static Rgb getMiddle(Picture const& picture, size_t panel) {
    constexpr int RADIUS = 4;
    int const x = int(panel) % COLUMNS * CELL + CELL / 2, y = int(panel) / COLUMNS * CELL + CELL / 2;
    Rgb sum;
    for (int dy = -RADIUS; dy < RADIUS; ++dy)
      for (int dx = -RADIUS; dx < RADIUS; ++dx) {
        float const* const pixel = picture.at(x + dx, y + dy);
        sum = sum + Rgb(pixel[0], pixel[1], pixel[2]);
      }
    return sum * (1.f / (4 * RADIUS * RADIUS));
  }
};

// Glass of index 1.5 reflects 4 % of what comes from the front.
constexpr float GREY = 0.21404f, LEFT = 0.96f;
// A large wall behind the panels, lit by the material that render adds to each document. Its
// brightness of 0.5 is GREY in linear light: ((0.5 + 0.055) / 1.055) ^ 2.4 = 0.214.
constexpr char const* BACKDROP =
    R"({"type": 5100, "points": [[-900, -900, 0], [-900, 900, 0], [900, 900, 0], [900, -900, 0]],
    "polygons": [[0, 1, 2, 3]], "pos": [0, 0, 200], "tags": [{"type": 5616, "material": "grey light"}]})";

}

TEST_F(CinemaMaterials, ChannelsShowWhatTheirNumbersSay) {
  // The fourth root of GREY is about 0.680, so the half transparent panel is expected at 0.214 *
  // 0.680 = 0.146.
  float const half = std::pow(GREY, 0.25f);
  // What passes through is GREY times LEFT for each reflecting layer: 0.2055 for glass and 0.1973
  // for coated glass. The texture panel expects 1 - GREY, as the subtraction happens in linear
  // light. An alpha of 0.5, unlike a colour, counts as it stands and gives GREY / 2. The mirror is
  // black because nothing in front of it shines.
  std::vector<Panel> const panels = {
      {"nothing", R"("params": {"2000": false})", {}},
      {"luminance", R"("params": {"2000": false, "2002": true, "2300": [0.9, 0.6, 0.2]})",
       toLinear(Rgb(0.9f, 0.6f, 0.2f))},
      {"luminance taken from a texture",
       R"("params": {"2000": false, "2002": true, "2300": [0.5, 0.5, 0.5], "2303": 2, "8002": {"link": "bright"}},
          "shaders": [{"id": "bright", "type": 5832}])",
       Rgb(1, 1, 1) * (1 - GREY)},
      {"luminance below mirrors", R"("params": {"2000": false, "2002": true, "2300": [0.9, 0.6, 0.2], "2004": true},
        "reflectionLayers": [{}, {}, {"145": 1}])",
       toLinear(Rgb(0.9f, 0.6f, 0.2f))},
      {"air", R"("params": {"2003": true})", Rgb(GREY, GREY, GREY)},
      {"glass", R"("params": {"2003": true, "1005": 1.5})", Rgb(1, 1, 1) * (GREY * LEFT)},
      {"half transparent", R"("params": {"2000": false, "2003": true, "2401": 0.5})", Rgb(1, 1, 1) * (GREY * half)},
      {"coated air", R"("params": {"2003": true, "2004": true}, "reflectionLayers": [{"32": 0, "145": 1, "150": 1.5}])",
       Rgb(1, 1, 1) * (GREY * LEFT)},
      {"coated glass",
       R"("params": {"2003": true, "1005": 1.5, "2004": true}, "reflectionLayers": [{"32": 0, "145": 1, "150": 1.5}])",
       Rgb(1, 1, 1) * (GREY * LEFT * LEFT)},
      {"mirror", R"("params": {"2003": true, "2004": true}, "reflectionLayers": [{"32": 0}])", {}},
      {"alpha", R"("params": {"2000": false, "2008": true, "2900": [0.5, 0.5, 0.5]})", Rgb(1, 1, 1) * (GREY / 2)},
      {"alpha of layers", R"("params": {"2000": false, "2008": true, "2900": [0.5, 0.5, 0.5], "2004": true},
        "reflectionLayers": [{}, {"145": 1}])",
       Rgb(1, 1, 1) * (GREY / 2)}};
  Picture const picture = renderPanels(panels, BACKDROP, 64);
  for (size_t i = 0; i < panels.size(); ++i) {
    Rgb const shown = getMiddle(picture, i), expected = panels[i].expected;
    // The tolerance is just small enough to tell glass from coated glass, which lie 0.0082 apart.
    EXPECT_NEAR(shown.r, expected.r, 0.004f) << panels[i].name;
    EXPECT_NEAR(shown.g, expected.g, 0.004f) << panels[i].name;
    EXPECT_NEAR(shown.b, expected.b, 0.004f) << panels[i].name;
  }
}

// In an even white room what gives back all light cannot be seen.
TEST_F(CinemaMaterials, ReflectionsOfAllKindsLeaveTheRestToWhatLiesBelow) {
  // Four stacks of layers over three materials make twelve panels. For a moment the name holds
  // what lies below and the material holds the layers; both are then replaced by the finished
  // text.
  std::vector<Panel> panels;
  for (char const* layers :
       {"{}", R"({"32": 0.6, "145": 1})", R"({"16": 0, "145": 1}, {"16": 6, "106": 0.9, "145": 1})",
        R"({"16": 1, "36": 0, "37": 0.4}, {"32": 0.2, "65": [0.5, 0.5, 0.5]}, {"16": 9, "32": 1, "145": 2})"})
    for (char const* below : {R"("2100": [1, 1, 1])", R"("2003": true)", R"("2003": true, "1005": 1.5)"})
      panels.push_back({below, layers, {}});
  std::vector<std::string> texts;
  for (Panel const& panel : panels)
    texts.push_back("\"params\": {\"2004\": true, " + std::string(panel.name) + "}, \"reflectionLayers\": [" +
                    panel.material + "]");
  // The pointers are taken only after the last push_back, since a growing vector moves its strings
  // and could leave earlier pointers dangling.
  for (size_t i = 0; i < panels.size(); ++i) panels[i] = {"panel", texts[i].c_str(), {}};
  Picture const picture =
      renderPanels(panels, R"({"type": 5105, "tags": [{"type": 5616, "material": "white light"}]})", 128);
  for (size_t i = 0; i < panels.size(); ++i) {
    Rgb const shown = getMiddle(picture, i);
    // The room has brightness 1, so a surface that loses nothing shows 1 as well. The upper limit
    // is the tighter one: gaining light is allowed 1 %, losing it 5 %.
    EXPECT_LE(std::max({shown.r, shown.g, shown.b}), 1.01f) << texts[i];
    EXPECT_GE(std::min({shown.r, shown.g, shown.b}), 0.95f) << texts[i];
  }
}

// The renderer's own material shows the same shader in the same place.
TEST_F(CinemaMaterials, TexturesAndCutsLieWhereTheHostPutsThem) {
  // Type and parameters without surrounding braces, so that the same text fits both renderShader
  // and a list of shaders with an id before it.
  constexpr char const* CHECKER = R"("type": 5800, "params": {"1002": 2, "1003": 2})";
  for (int projection : {0, 2, 6}) {
    std::string const object =
        makeScreen(R"("matrix": [[0, 0, 0], [90, 0, 0], [0, 80, 0], [0, 0, 70]], "params": {"1004": )" +
                   std::to_string(projection) + "}");
    Picture const expected = renderShader(CHECKER, object);
    // A picture of one colour would match however the texture lay.
    EXPECT_GT(countColors(expected), 1);
    // The checker serves once as the luminance and once as the alpha of a white luminance. A black
    // check is either dark or cut away with nothing behind it, so both must give the same picture.
    for (char const* use : {R"("8002")", R"("2008": true, "8007")"}) {
      Picture const shown =
          render(R"({"id": "m", "type": 5703, "name": "ignore.m", "params": {"2000": false, "2002": true, )" +
                     std::string(use) + R"(: {"link": "checker"}}, "shaders": [{"id": "checker", )" + CHECKER + "}]},",
                 object);
      EXPECT_EQ(countMoved(shown, expected) + countMoved(expected, shown), 0) << use << " by projection " << projection;
    }
  }
}

// One half of a white image is transparent. Materials are converted for the render unless their names forbid it.
TEST_F(CinemaMaterials, ImagesCutWithTheAlphaThatTheyAreSetTo) {
  struct {
    int source;
    bool isUsed;
  } const CASES[] = {{0, true}, {1, true}, {1, false}};
  // Each case runs with the host's own material and with the converted one, which have to agree.
  for (char const* name : {"ignore.m", "m"})
    for (auto const [source, isUsed] : CASES) {
      Picture const picture = render(R"({"type": 5703, "id": "m", "name": ")" + std::string(name) +
                                         R"(", "params": {"2000": false, "2002": true, "2008": true, "1013": )" +
                                         (isUsed ? "true" : "false") +
                                         R"(, "8007": {"link": "cut"}}, "shaders": [{"id": "cut", "type": 1036473,
            "params": {"11520": {"file": ")" FIXTURES R"(/cut.png"}, "11551": )" +
                                         std::to_string(source) + "}}]},",
                                     R"({"type": 5168, "params": {"1230": 280.0, "1231": 280.0, "1300": 5},
            "tags": [{"type": 5616, "material": "m", "params": {"1004": 6}}]}, )" +
                                         std::string(BACKDROP));
      // One sample from each half. Taking the larger and the smaller value leaves open which half
      // of the image is the transparent one.
      float const left = picture.at(WIDTH / 4, HEIGHT / 2)[1], right = picture.at(3 * WIDTH / 4, HEIGHT / 2)[1];
      EXPECT_NEAR(std::max(left, right), 1, 0.01f) << name;
      // The wall shows through only if the shader delivers the alpha, source 1, and the material
      // uses it, parameter 1013. In the other cases both halves stay white.
      EXPECT_NEAR(std::min(left, right), source && isUsed ? GREY : 1, 0.01f) << name << ", " << source << isUsed;
    }
}

TEST_F(CinemaMaterials, LayersOfTheHostShowWhatLiesBelowAnImage) {
  // Green tells the layers apart, as white has 1 and red has 0. With source 1 the red below
  // appears in the transparent half; with 0 the image covers it completely.
  for (int const source : {0, 1}) {
    Picture const picture = render(
        R"({"type": 5703, "id": "m", "params": {"2000": false, "2002": true, "8002": {"link": "layers"}}, "shaders": [
            {"id": "layers", "type": 1011123, "params": {"1001": {"custom": 1011131, "data": [
                {"type": 2, "params": {"2002": {"link": "cut"}}}, {"type": 2, "params": {"2002": {"link": "red"}}}]}}},
            {"id": "red", "type": 5832, "params": {"1000": [1, 0, 0]}},
            {"id": "cut", "type": 1036473, "params": {"11520": {"file": ")" FIXTURES R"(/cut.png"}, "11551": )" +
            std::to_string(source) + "}}]},",
        makeScreen(R"("params": {"1004": 6})"));
    float const left = picture.at(WIDTH / 4, HEIGHT / 2)[1], right = picture.at(3 * WIDTH / 4, HEIGHT / 2)[1];
    EXPECT_NEAR(std::max(left, right), 1, 0.01f);
    EXPECT_NEAR(std::min(left, right), source ? 0 : 1, 0.01f);
  }
}

// The host has prepared its shaders for itself when the renderer comes.
TEST_F(CinemaMaterials, TheRenderersShadersAreThemselvesInsideTheHosts) {
  // The wire shader sits inside a filter of the host, so the renderer reaches it only through a
  // shader that is not its own.
  constexpr char const* FILTERED_WIRE = R"("type": 1011128, "params": {"1001": {"link": "wire"}}, "shaders": [
      {"id": "wire", "type": 1035273, "params": {"11101": [1, 0, 0], "11104": [0, 1, 0], "11107": 6.0}}])";
  std::string const object = makeScreen(R"("params": {"1004": 6})");
  // The same nested shader on the renderer's own material is the reference for the host's material
  // below.
  Picture const general = renderShader(FILTERED_WIRE, object);
  EXPECT_GT(countColors(general), 2) << "lines and what lies between them";
  Picture const standard = render(
      R"({"id": "m", "type": 5703, "name": "ignore.m", "params": {"2000": false, "2002": true, "8002": {"link": "filter"}},
          "shaders": [{"id": "filter", )" +
          std::string(FILTERED_WIRE) + "}]},",
      object);
  EXPECT_EQ(countMoved(standard, general) + countMoved(general, standard), 0);
}

TEST_F(CinemaMaterials, LayersMixWithTheMaterialsOfOtherTags) {
  // An alpha of 0.25 lets 0.75 of the red below through and adds 0.25 of green. The colours use
  // just 0 and 1, which conversion to linear light leaves unchanged.
  Picture const picture = render(
      R"({"id": "below", "type": 5703, "name": "ignore.below", "params": {"2000": false, "2002": true, "2300": [1, 0, 0]}},
         {"id": "above", "type": 5703, "name": "ignore.above", "params": {"2000": false, "2002": true, "2300": [0, 1, 0],
          "2008": true, "2900": [0.25, 0.25, 0.25], "2004": true}, "reflectionLayers": [{"32": 0}, {"32": 0, "145": 1}]},)",
      R"({"type": 5100, "points": [[-90, -90, 0], [-90, 90, 0], [90, 90, 0], [90, -90, 0]], "polygons": [[0, 1, 2, 3]],
          "tags": [{"type": 5616, "material": "below"}, {"type": 5616, "material": "above"}]})");
  float const* const middle = picture.at(WIDTH / 2, HEIGHT / 2);
  EXPECT_NEAR(middle[0], 0.75f, 0.01f);
  EXPECT_NEAR(middle[1], 0.25f, 0.01f);
}

TEST_F(CinemaMaterials, WhatATextureLacksIsSaidOfTheMaterialAndTheRestRenders) {
  // Emptied first, so that the names found below come from this render.
  ClearConsole();
  constexpr char const* LIGHT = R"("params": {"2000": false, "2002": true})";
  // Three panels are broken in different ways: a file that does not exist, a shader that links to
  // itself, and numbers such as 1e300 that exceed the range of float. The fourth is intact and
  // shows that the others do not spoil it.
  Picture const picture =
      renderPanels({{"Lost",
                     R"("params": {"8000": {"link": "lost"}},
                   "shaders": [{"id": "lost", "type": 5833, "params": {"1000": {"file": "nowhere.png"}}}])",
                     {}},
                    {"Circle",
                     R"("params": {"8003": {"link": "circle"}, "2003": true},
                   "shaders": [{"id": "circle", "type": 1011128, "params": {"1001": {"link": "circle"}}}])",
                     {}},
                    {"Far", R"("params": {"2003": true, "1005": 1e300, "2405": [0, 0, 0], "2406": -1e300})", {}},
                    {"Light", LIGHT, {}}},
                   BACKDROP, 4);
  std::string lines;
  for (::String const& line : GetConsole()) lines += line.ToUtf8() + "\n";
  // Only the first two materials have to be named in the console; the one with extreme numbers
  // merely has to leave the picture finite.
  for (char const* name : {"ignore.Lost", "ignore.Circle"}) EXPECT_NE(lines.find(name), lines.npos) << lines;
  EXPECT_NEAR(getMiddle(picture, 3).g, 1, 0.01f);
  // Checks the whole picture, since an infinite or undefined value could turn up outside the panel
  // that caused it.
  for (float light : picture.light) EXPECT_TRUE(std::isfinite(light));
}

TEST_F(CinemaMaterials, TheRenderSettingsShowOneComponentAsLight) {
  // Called for the document that it leaves behind; the picture itself is dropped. The loop below
  // renders that document again with other settings.
  renderPanels({{"panel",
                 R"("params": {"2100": [0.9, 0.6, 0.2], "2003": true, "2401": 0.5, "1005": 1.5, "2004": true},
                             "reflectionLayers": [{}, {}])",
                 {}}},
               BACKDROP, 1);
  constexpr int GLASS_COLOR = int(MapDebugVisualizationMode::ReflectionComponent);
  struct {
    int component;
    Rgb expected;
  } const CASES[] = {{int(MapDebugVisualizationMode::DiffuseComponent), toLinear(Rgb(0.9f, 0.6f, 0.2f))},
                     {GLASS_COLOR, Rgb(GREY, GREY, GREY)},
                     {int(MapDebugVisualizationMode::EmissionColor) + 1, Rgb()}};
  for (auto const& test : CASES) {
    // The document has a single video post, written by render, so the first one is the renderer's.
    // The setting stays in place until the next turn overwrites it.
    BaseVideoPost* const post = document->GetActiveRenderData()->GetFirstVideoPost();
    post->GetDataInstance()->SetInt32(RenderParameters::ShownComponent, test.component);
    Rgb const shown = getMiddle(renderDocument(), 0);
    // Red and blue are the furthest apart in the diffuse colour, 0.9 against 0.2, so swapped or
    // missing channels would show.
    EXPECT_NEAR(shown.r, test.expected.r, 0.01f) << test.component;
    EXPECT_NEAR(shown.b, test.expected.b, 0.01f) << test.component;
  }
}

}
