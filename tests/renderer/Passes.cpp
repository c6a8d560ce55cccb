// Every render pass shows what it is named after.
#include <numeric>

#include "RenderTest.h"
#include "cinema/ColorProfile.h"
#include "cinema/Description.h"
#include "gui/multipass/passes/BasePassInterface.h"

using namespace Kestal::Nubrix;
using namespace Kestal::Nubrix::Multipass;
using Kestal::Rgb;

namespace {

// Before the camera, from left to right, a cube and a perfect ball; below and behind them a wall, above it nothing.
constexpr char OBJECTS[] = R"(
    { "type": 5103, "id": "cam", "pos": [0, 0, -500] },
    { "type": 5159, "id": "box", "pos": [-100, 0, 0], "params": { "1100": [100, 100, 100], "907": 2, "908": [1, 0, 0.5] },
      "tags": [{ "type": 5616, "material": "grey" }, { "type": 5637, "params": { "1010": 1, "1110": 7 } }] },
    { "type": 5140, "id": "parent", "children": [
      { "type": 5160, "id": "ball", "pos": [100, 0, 0], "params": { "1110": 50, "1113": true },
        "tags": [{ "type": 5616, "material": "paint" }] }] },
    { "type": 5168, "id": "wall", "pos": [0, -1000, 500], "params": { "1230": 2000, "1231": 2000, "1300": 5 },
      "tags": [{ "type": 5616, "material": "grey" }] },
    { "type": 1032104, "pos": [-200, 300, -500], "rot": [-0.38, -0.5, 0], "params": { "6125": 30 } })";
// The numbers under 4220 are what the masks look for: 2 is met on the cube and the wall, 3 on the
// ball. The shader "tint" is not linked to the paint; it is there for a pass that shows a texture.
constexpr char MATERIALS[] = R"(
    { "type": 1032100, "id": "grey", "params": { "4300": [0.5, 0.5, 0.5], "4220": 2 } },
    { "type": 1032100, "id": "paint", "params": { "4300": [1, 0, 0], "4220": 3 },
      "shaders": [{ "type": 5832, "id": "tint", "params": { "1000": [0, 1, 0.5] } }] })";

constexpr int WIDTH = 64, HEIGHT = 48;
struct Place {
  int x, y;
};
// Pixels counted from the upper left. At distance d a pixel covers d / 64 units, so the cube's
// front face, 450 away, has x = (18.5 - 32) * 450 / 64 = -94.9 in the middle of pixel 18. Other
// sizes or another camera need other places.
constexpr Place BOX{18, 23}, BALL{46, 23}, WALL{32, 40}, WALL_CORNER{2, 46}, NOTHING{32, 5};

// Three floats for each pixel, row after row. A layer made without a bitmap has no values; it
// stands for a pass that the host did not deliver, and at must not be called on it.
struct Layer {
  std::vector<Float32> values;
  Layer() = default;
  explicit Layer(MultipassBitmap const& bitmap) : values(3 * WIDTH * HEIGHT) {
    for (int y = 0; y < HEIGHT; ++y) bitmap.GetLine(0, y, WIDTH, &values[3 * WIDTH * y]);
  }
  Rgb at(Place p) const {
    Float32 const* v = &values[3 * (p.y * WIDTH + p.x)];
    return {v[0], v[1], v[2]};
  }
  // Mean over the pixels and the three channels. The start value 0.0 makes the sum run in double,
  // which matters for comparisons within one percent; an empty layer would give NaN.
  double getMean() const { return std::accumulate(values.begin(), values.end(), 0.0) / double(values.size()); }
};

void expectColor(Rgb const& shown, Rgb const& expected, float tolerance = 0.004f) {
  EXPECT_NEAR(shown.r, expected.r, tolerance);
  EXPECT_NEAR(shown.g, expected.g, tolerance);
  EXPECT_NEAR(shown.b, expected.b, tolerance);
}

// The settings are placed right behind the number of samples, so they have to begin with a comma
// or be empty.
struct Scene {
  std::string objects, materials, settings;  // settings of the renderer
};

class Passes : public RenderTest {
 protected:
  // The host's layers of these passes, each given by its type and its parameters.
  std::vector<Layer> render(std::vector<std::string> const& passes, int samples = 4,
                            Scene const& scene = {OBJECTS, MATERIALS}) {
    std::string nodes;
    // Each pass is named by its index, which is how its layer is found again. The text of a pass
    // begins with the type and may go on with parameters of the same object: 12, "10401": 250.
    for (size_t i = 0; i < passes.size(); ++i)
      nodes += std::string(i ? ", " : "") + R"({ "type": 1033780, "name": ")" + std::to_string(i) +
               R"(", "params": { "10101": )" + passes[i] + " } }";
    BaseDocument::Free(document);
    String error;
    document = ParseDocument(
        (R"({ "cinema": 1, "camera": "cam", "materials": [)" + scene.materials + R"(], "objects": [)" + scene.objects +
         R"(], "hooks": [{ "type": 1037467, "params": { "10000": true }, "lists": { "CMultipass": [)" + nodes +
         R"(] } }], "render": [{ "params": { "5300": 1030480 },
             "multipass": [{ "params": { "1000": 1 } }, { "params": { "1000": 12 } }],
             "videoPosts": [{ "type": 1030480, "params": { "2501": )" +
         std::to_string(samples) + scene.settings + " } }] }] }")
            .c_str(),
        &error);
    if (!document) throw std::runtime_error(error.ToUtf8());
    document->ExecutePasses(nullptr, true, true, true, BUILDFLAGS(0));

    AutoAlloc<MultipassBitmap> bitmap(WIDTH, HEIGHT, ColourMode::RgbFloat);
    bitmap->SetProfile(ColorProfile::GetDefaultLinearRGB());
    // Qualified, because the render of this class hides the one it inherits.
    EXPECT_EQ(RenderTest::render(bitmap), RenderResult::Ok);
    // Kept beside the result until the next render overwrites it.
    picture = Layer(*bitmap);
    std::vector<Layer> layers(passes.size());
    // Ends at the first index without a layer. The order of the layers does not matter here, since
    // the name decides where each one goes.
    for (Int32 i = 0; MultipassBitmap const* layer = bitmap->GetLayer(i); ++i) {
      constexpr Int32 NAME = 1006;
      std::string const name = layer->GetParameter(NAME).GetString().ToUtf8();
      // The host's own layers have names that do not start with a digit and are left out. A number
      // beyond the list makes at throw.
      if (std::isdigit(name[0])) layers.at(std::stoi(name)) = Layer(*layer);
    }
    return layers;
  }

  Layer picture;  // what the host shows
};

}

TEST_F(Passes, SurfacesShowWhereAndHowTheyLie) {
  // Depth here is (distance - near) / (far - near): the cube's front gives (450 - 250) / 1000 =
  // 0.2 and the wall 0.75, also in the corner, where the straight way is longer. With the ball as
  // the far end it is 450 / 550 = 0.818, as the ball ends at 500 + 50.
  struct {
    char const* pass;
    Place place;
    // The wall's 0.504 and 0.129 are places on a square of 2000: 0.5 + 7.8 / 2000 across, and 0.5
    // - 742.2 / 2000 down from the middle at -1000. The 0.865 in the corner is the cosine towards
    // the camera, 1 / sqrt(1 + (29.5² + 22.5²) / 64²). A direction of (0, 0, -1), halved and moved
    // by 0.5, gives (0.5, 0.5, 0).
    Rgb expected;
    // Positions need more room: a quarter of a pixel is about 4 units on the wall and 2 on the
    // cube. The factor 1e300 is beyond a float, yet a surface at rest must still show the plain
    // offset 0.25.
    float tolerance = 0.004f;
  } const cases[] = {
      // Depth along the view: the same all over the wall, and 1 where nothing is.
      {R"(12, "10401": 250, "10402": 1250)", BOX, Rgb(0.2f, 0.2f, 0.2f)},
      {R"(12, "10401": 250, "10402": 1250)", WALL_CORNER, Rgb(0.75f, 0.75f, 0.75f)},
      {R"(12, "10401": 250, "10402": 1250)", NOTHING, Rgb(1, 1, 1)},
      // White where the ball ends.
      {R"(12, "10402": { "custom": 1033966, "data": { "0": 1, "2": { "link": "ball" } } })", BOX,
       Rgb(0.818f, 0.818f, 0.818f)},
      // Positions within a quarter of a pixel.
      {R"(11)", WALL, Rgb(7.8f, -257.8f, 500), 4},
      {R"(11)", BOX, Rgb(-94.9f, 3.5f, -50), 2},
      {R"(8)", WALL, Rgb(0.5f, 0.5f, 0)},
      {R"(9)", BOX, Rgb(0.5f, 0.5f, 0)},
      {R"(7)", WALL_CORNER, Rgb(0.865f, 0.865f, 0.865f)},
      {R"(26)", WALL, Rgb()},
      {R"(10)", WALL, Rgb(0.504f, 0.129f, 0)},
      {R"(10)", BALL, Rgb(0.507f, 0.49f, 0), 0.02f},
      {R"(28, "10931": 3, "10932": 0.25)", WALL, Rgb(0.25f, 0.25f, 0.25f)},
      {R"(28, "10931": 3, "10932": 0.25)", NOTHING, Rgb(0.25f, 0.25f, 0.25f)},
      {R"(28, "10931": 1e300, "10932": 0.25)", WALL, Rgb(0.25f, 0.25f, 0.25f)},
      {R"(17)", BALL, Rgb(1, 1, 1)},
      {R"(17)", NOTHING, Rgb()},
  };
  // The pass 27 is put in front, so the layer of case i is i + 1. One render serves the whole
  // table.
  std::vector<std::string> passes{"27"};
  for (auto const& test : cases) passes.push_back(test.pass);
  std::vector<Layer> const layers = render(passes, 64);
  for (size_t i = 0; i < std::size(cases); ++i) {
    SCOPED_TRACE(cases[i].pass);
    expectColor(layers[i + 1].at(cases[i].place), cases[i].expected, cases[i].tolerance);
  }
  // Weights within a triangle: the single values depend on how the wall is divided, but their sum
  // must be 1.
  Rgb const barycentric = layers[0].at(WALL);
  EXPECT_NEAR(barycentric.r + barycentric.g + barycentric.b, 1, 1e-4);
}

TEST_F(Passes, MasksShowWhatTheyName) {
  constexpr char OBJECT[] = R"("10811": true, "10812": 7)", MATERIAL[] = R"("10813": true, "10814": 3)",
                 OTHER[] = R"("10813": true, "10814": 2)", ALL[] = R"("10802": 1)";
  // The second argument decides how the list is meant: with 0 the listed objects are white, with 1
  // the others are.
  auto const list = [](char const* id, char const* mode) {
    return std::string(R"("10840": { "custom": 1009290, "data": [[")") + id + R"(", 0]] }, "10830": )" + mode;
  };
  // Usually one fitting condition is enough: the object id 7 and the material id 3 together give
  // cube and ball, 1100. With 10802 set to 1 each condition must hold: the same two leave nothing,
  // as no surface has both, and with no condition the three surfaces are white. Naming the parent
  // covers the ball below it until 10850 is false.
  struct {
    std::string parameters;
    char const* white;  // the cube, the ball, the wall, nothing
  } const cases[] = {
      {R"("10811": false)", "0000"},
      {OBJECT, "1000"},
      {MATERIAL, "0100"},
      {std::string(OBJECT) + ", " + MATERIAL, "1100"},
      {list("ball", "0"), "0100"},
      {list("parent", "0"), "0100"},
      {list("parent", "0") + R"(, "10850": false)", "0000"},
      {list("ball", "1"), "1010"},
      {ALL, "1110"},
      {std::string(ALL) + ", " + OBJECT + ", " + MATERIAL, "0000"},
      {std::string(ALL) + ", " + OTHER, "1010"},
      {std::string(ALL) + ", " + OTHER + ", " + list("wall", "1"), "1000"},
  };
  // One mask with a condition for each channel: the object id 7 fills red, the material id 3
  // green, and the wall meets neither.
  std::vector<std::string> passes{R"(14, "10801": 1, "10862": true, "10863": 7, "10869": true, "10870": 3)"};
  for (auto const& test : cases) passes.push_back("14, " + test.parameters);
  std::vector<Layer> const layers = render(passes);
  for (size_t i = 0; i < std::size(cases); ++i) {
    std::string white;
    // Builds one digit for each place, in the order of the table's strings.
    for (Place const place : {BOX, BALL, WALL, NOTHING}) white += layers[i + 1].at(place).g > 0.5f ? '1' : '0';
    EXPECT_EQ(white, cases[i].white) << cases[i].parameters;
  }
  expectColor(layers[0].at(BOX), {1, 0, 0});
  expectColor(layers[0].at(BALL), {0, 1, 0});
  expectColor(layers[0].at(WALL), {0, 0, 0});
}

TEST_F(Passes, SurfacesShowTheirColors) {
  // The linear value of an sRGB 0.5: ((0.5 + 0.055) / 1.055) ^ 2.4. Colours are entered as seen on
  // a screen, while the layers hold light.
  constexpr float HALF = 0.214f;  // as light
  // The texture also covers the empty background unless 10902 is set. Without a link the pass
  // stays black everywhere it is looked at.
  struct {
    char const* pass;
    Rgb box, ball, nothing;
  } const cases[] = {
      {"15", {1, 0, HALF}, {0.1f, 0.119f, 0.14f}, {}},  // wire colour: the cube's own, the document's
      {R"(22, "10901": { "link": "tint" })", {0, 1, HALF}, {0, 1, HALF}, {0, 1, HALF}},  // texture
      {R"(22, "10901": { "link": "tint" }, "10902": true)", {0, 1, HALF}, {0, 1, HALF}, {}},
      {"22", {}, {}, {}},
      {"21", {HALF, HALF, HALF}, {1, 0, 0}, {}},  // source colour: diffuse, opacity
      {R"(21, "10601": 4)", {1, 1, 1}, {1, 1, 1}, {}},
      {"16", {HALF, HALF, HALF}, {1, 0, 0}, {}},  // albedo
  };
  // These two have no fixed colours to compare with, so they come first and the cases begin at
  // layer 2.
  std::vector<std::string> passes{R"(13, "10701": 2)", R"(13, "10701": 3)"};  // ids of instances and materials
  for (auto const& test : cases) passes.push_back(test.pass);
  std::vector<Layer> const layers = render(passes);
  for (size_t i = 0; i < std::size(cases); ++i) {
    SCOPED_TRACE(cases[i].pass);
    expectColor(layers[i + 2].at(BOX), cases[i].box);
    expectColor(layers[i + 2].at(BALL), cases[i].ball);
    expectColor(layers[i + 2].at(NOTHING), cases[i].nothing);
  }

  // Cube and wall are two instances with one material: their colours must differ in the first
  // layer and agree in the second. Cube and ball differ in material.
  EXPECT_NE(layers[0].at(BOX), layers[0].at(WALL));
  EXPECT_EQ(layers[1].at(BOX), layers[1].at(WALL));
  EXPECT_NE(layers[1].at(BOX), layers[1].at(BALL));
}

constexpr char ROOM[] = R"(
    { "type": 5103, "id": "cam", "pos": [0, 100, -500] },
    { "type": 5168, "params": { "1230": 2000, "1231": 2000 }, "tags": [{ "type": 5616, "material": "grey" }] },
    { "type": 5159, "pos": [-100, 50, 0], "params": { "1100": [100, 100, 100] },
      "tags": [{ "type": 5616, "material": "mirror" }] },
    { "type": 5160, "pos": [50, 50, 0], "params": { "1110": 50 }, "tags": [{ "type": 5616, "material": "glass" }] },
    { "type": 5168, "pos": [170, 80, 50], "params": { "1230": 80, "1231": 150, "1300": 5 },
      "tags": [{ "type": 5616, "material": "paper" }] },
    { "type": 5160, "pos": [0, 160, 0], "params": { "1110": 20 }, "tags": [{ "type": 5616, "material": "glow" }] },
    { "type": 1032104, "pos": [170, 100, 250], "params": { "6125": 30 } },
    { "type": 1032104, "pos": [-200, 300, -500], "rot": [-0.38, -0.5, 0], "params": { "6125": 30 } })";
// The fog belongs to no object. It takes part only where the render settings link to it, so the
// same materials also serve tests without fog.
constexpr char ROOM_MATERIALS[] = R"(
    { "type": 1032100, "id": "grey", "params": { "4300": [0.7, 0.7, 0.7] } },
    { "type": 1032100, "id": "mirror", "params": { "4300": [0.2, 0, 0], "4103": true, "4500": [0.9, 0.9, 0.9] } },
    { "type": 1032100, "id": "glass", "params": { "4101": false, "4103": true, "4104": true, "4600": [1, 1, 1] } },
    { "type": 1032100, "id": "paper", "params": { "4102": true, "4400": [0.8, 0.8, 0.6], "4405": 0.7 } },
    { "type": 1032100, "id": "glow", "params": { "4105": true, "4701": [1, 0.5, 0.2] } },
    { "type": 1035373, "id": "fog", "params": { "15120": 2000.0, "15210": [0.5, 0.5, 0.5] } })";

// In a foggy room with a mirror, glass, paper before a lamp and something that glows.
TEST_F(Passes, PartsOfTheLightAddUp) {
  // Layer 0 is the picture without tone mapping and post effects, layer 1 a pass that must show
  // the same light, and the layers from 2 on are the parts.
  std::vector<Layer> const layers =
      render({R"(30, "10921": false, "10922": false)", "18", "1", "2", "3", "4", "5", "6", "25"}, 16,
             {ROOM, ROOM_MATERIALS, R"(, "2181": true, "2182": { "link": "fog" }, "2153": 0.0, "2918": false)"});
  // A part that is black throughout would not disturb the sum, so each has to contribute something
  // first.
  for (size_t i = 2; i < layers.size(); ++i) EXPECT_GT(layers[i].getMean(), 1e-5f) << i;
  for (size_t i = 0; i < layers[0].values.size(); ++i) {
    float const light = layers[0].values[i];
    float sum = 0;
    for (size_t part = 2; part < layers.size(); ++part) sum += layers[part].values[i];
    // The fixed share of the tolerance covers dark pixels, the relative one bright pixels, where
    // rounding grows with the value. The check is fatal, or one wrong part would report thousands
    // of values.
    ASSERT_NEAR(sum, light, 1e-4f + 1e-3f * light);
    ASSERT_NEAR(layers[1].values[i], light, 1e-4f + 1e-3f * light);
  }
}

TEST_F(Passes, CopiesOfThePictureHaveTheirOwnPostProcessing) {
  std::vector<Layer> const layers =
      render({R"(30, "10921": false, "10922": false)", R"(30, "10922": false)", "30", "29"}, 8,
             {ROOM, ROOM_MATERIALS, R"(, "2603": 1.0, "2631": true, "2632": 1.0, "2633": 0.01)"});
  Layer const &plain = layers[0], &exposed = layers[1], &whole = layers[2], &glow = layers[3];
  EXPECT_GT(glow.getMean(), 1e-4);
  for (size_t i = 0; i < plain.values.size(); ++i) {
    // The setting 2603 at 1.0 doubles the light, and nothing else in the tone mapping may change
    // it here. The copy with both steps must equal what the host shows, and the glow is just what
    // the post effects add.
    ASSERT_NEAR(exposed.values[i], 2 * plain.values[i], 1e-4f);
    ASSERT_NEAR(whole.values[i], picture.values[i], 1e-4f);
    ASSERT_NEAR(whole.values[i], exposed.values[i] + glow.values[i], 1e-4f);
  }
}

// The stamp is white on a band along the lower edge, and in no other layer.
TEST_F(Passes, TheRenderTellsAboutItself) {
  std::vector<Layer> const layers =
      render({"33", R"(32, "69600": 3.0)"}, 4, {OBJECTS, MATERIALS, R"(, "2127": "E|||||||")"});
  float lowest = 0, highest = 0;
  for (int x = 0; x < WIDTH; ++x)
    for (int y = 0; y < HEIGHT; ++y) (y < HEIGHT / 2 ? highest : lowest) += layers[0].at({x, y}).r;
  EXPECT_GT(lowest, 10);
  EXPECT_EQ(highest, 0);
  // The value 3 lies outside what a screen can show and must arrive unclipped. No value in this
  // layer may be exactly 1, as the white of the stamp would be if it were drawn here too.
  EXPECT_NEAR(layers[1].at(BOX).r, 3, 0.01f);
  EXPECT_EQ(std::ranges::count(layers[1].values, 1), 0);
}

// A lamp over a floor, with nothing between them, a block that throws a shadow beside itself, or a glass ball.
TEST_F(Passes, TheLightOnAFloorIsTakenApart) {
  // The text stops inside the lamp's parameters. What is added next either closes them or first
  // appends 6136, which keeps this lamp from making caustics.
  std::string const ground = R"(
      { "type": 5103, "id": "cam", "pos": [0, 300, 0], "rot": [0, -1.5707963, 0] },
      { "type": 5168, "params": { "1230": 2000, "1231": 2000 }, "tags": [{ "type": 5616, "material": "grey" }] },
      { "type": 1032104, "pos": [0, 400, 0], "rot": [0, -1.5707963, 0], "params": { "6125": 30)";
  std::string const floor = ground + " } }", withoutCaustics = ground + R"(, "6136": false } })";
  std::string const block = R"(, { "type": 5159, "pos": [40, 200, 0], "params": { "1100": [20, 20, 20] } })";
  std::string const ball = R"(, { "type": 5160, "pos": [0, 60, 0], "params": { "1110": 30 },
                                 "tags": [{ "type": 5616, "material": "glass" }] })";
  constexpr char FLOOR_MATERIALS[] = R"(
      { "type": 1032100, "id": "grey", "params": { "4300": [0.7, 0.7, 0.7] } },
      { "type": 1032100, "id": "glass", "params": { "4101": false, "4104": true, "4600": [1, 1, 1], "4641": true } })";
  // A ray from the lamp at height 400 through the block at x = 40, height 200, meets the floor at
  // x = 80. Seen from 300 above, this is about 80 * 64 / 300 = 17 pixels right of the middle. The
  // block itself appears further right and does not cover the place.
  constexpr Place SHADOW{48, 24};

  std::vector<std::string> const passes{R"(30, "10921": false, "10922": false)", "1", "19", "21", "20", "31"};
  // Names the layers by index, so the order must be that of the passes above.
  enum { Light, Direct, Raw, Color, Shadows, Caustics };
  auto const open = render(passes, 64, {floor, FLOOR_MATERIALS});
  auto const blocked = render(passes, 64, {floor + block, FLOOR_MATERIALS});
  constexpr char CAUSTICS[] = R"(, "2511": true, "2514": true)";
  // This scene and the next differ only in whether the lamp makes caustics, so whatever light is
  // gained between them must be theirs.
  auto const dark = render(passes, 64, {withoutCaustics + ball, FLOOR_MATERIALS, CAUSTICS});
  auto const focused = render(passes, 64, {floor + ball, FLOOR_MATERIALS, CAUSTICS});

  float const direct = open[Direct].at(SHADOW).r;
  EXPECT_GT(direct, 0.05f);
  // The pass 19 holds the light before it is coloured by the surface; multiplied by the colour it
  // gives the direct light again.
  EXPECT_NEAR(open[Raw].at(SHADOW).r * open[Color].at(SHADOW).r, direct, 0.01f * direct);
  EXPECT_EQ(open[Shadows].getMean(), 0);
  EXPECT_GT(blocked[Shadows].at(SHADOW).r, 0.5f * direct);
  // The shadow pass holds the light that the block takes away, not a darkness: lost and remaining
  // light add up to that of the open floor.
  EXPECT_NEAR(blocked[Direct].at(SHADOW).r + blocked[Shadows].at(SHADOW).r, direct, 0.03f * direct);

  double const gathered = focused[Caustics].getMean();
  EXPECT_EQ(dark[Caustics].getMean(), 0);
  EXPECT_GT(gathered, 0.2 * dark[Light].getMean());
  // Means over the whole layer are compared, since caustics are noisy in single pixels.
  EXPECT_NEAR(focused[Light].getMean() - dark[Light].getMean(), gathered, 0.01 * gathered);
}

// Red paint that shines, below a white sky.
TEST_F(Passes, HighlightsDoNotTintTheColorBelow) {
  constexpr char BALL[] = R"(
      { "type": 5103, "id": "cam", "pos": [0, 0, -500] },
      { "type": 1053478, "params": { "21001": 0, "21101": [1, 1, 1] } },
      { "type": 5160, "tags": [{ "type": 5616, "material": "paint" }] })";
  constexpr char PAINT[] = R"(
      { "type": 1032100, "id": "paint", "params": { "4300": [0.95, 0.4, 0.02], "4103": true, "4511": 0.75 } })";
  // Raw light comes from dividing by the colour below. If the highlight were still in it, blue
  // would be divided by 0.02 and grow fifty times, red by 0.95 and hardly at all.
  Rgb const light = render({"19"}, 64, {BALL, PAINT})[0].at({WIDTH / 2, HEIGHT / 2});
  // Black would also be free of tint, so the light has to be there before its channels are
  // compared.
  EXPECT_GT(light.r, 0.5f);
  expectColor(light, {light.r, light.r, light.r}, 0.02f);
}

// Most of what a sample meets in the lower part of the glass ball is the empty background.
TEST_F(Passes, MasksAreCleanInGlass) {
  // The pixels below are compared exactly: a few samples that meet an object must not mix its
  // colour into that of the background.
  Layer const ids = render({"13"}, 64, {ROOM, ROOM_MATERIALS})[0];
  for (int y = 32; y < 35; ++y)
    for (int x = 36; x < 42; ++x) EXPECT_EQ(ids.at({x, y}), Rgb()) << x << ", " << y;
}

// A cube goes 10 units to the right and 20 towards the camera while the shutter is open.
TEST_F(Passes, VelocityIsTheWayDuringTheShutter) {
  std::vector<Layer> const layers =
      render({R"(28, "10930": 0, "10931": 0.01, "10932": 0.5)", R"(28, "10930": 1, "10931": 1.0)"}, 64,
             {R"({ "type": 5103, "id": "cam", "pos": [0, 0, -500] },
                 { "type": 5159, "keys": { "903": [[-2, [-20, 0, 40]], [2, [20, 0, -40]]] } })",
              "", R"(, "2303": 30.0, "2322": true, "2323": true)"});
  constexpr Place MIDDLE{WIDTH / 2, HEIGHT / 2};
  // The way is multiplied by the factor and moved by the offset: 0.5 + 0.01 * 10 = 0.6 across, 0.5
  // without movement upwards, and 0.5 - 0.01 * 20 = 0.3 in depth.
  expectColor(layers[0].at(MIDDLE), {0.6f, 0.5f, 0.3f});   // in the world
  // The front of the cube is 400 away, where 10 units are 10 * 64 / 400 = 1.6 pixels.
  expectColor(layers[1].at(MIDDLE), {1.6f, 0, 0}, 0.05f);  // in pixels
}

// Light that smoke and milky glass have turned aside meets the floor, and much behind the camera. That is not what the
// picture shows there, and no speed of it: the camera moves by 1 while the shutter is open. The glass is behind a
// window.
TEST_F(Passes, SmokeAndMilkyGlassShowNothingElse) {
  // Hides the scene of the same name above. Smoke and milky glass stand at x = -100 and 100 like
  // the cube and the ball there, which is why their places can be used again below.
  constexpr char OBJECTS[] = R"(
      { "type": 5103, "id": "cam", "keys": { "903": [[-2, [-2, 0, -500]], [2, [2, 0, -500]]] } },
      { "type": 1053478, "params": { "21001": 0, "21101": [1, 1, 1] } },
      { "type": 5104, "id": "floor", "pos": [0, -60, 0], "tags": [{ "type": 5616, "material": "grey" }] },
      { "type": 5159, "pos": [-100, 0, 0], "params": { "1100": [100, 100, 100] },
        "tags": [{ "type": 5616, "material": "smoke" }] },
      { "type": 5159, "id": "ball", "pos": [100, 0, 0], "params": { "1100": [100, 100, 100] },
        "tags": [{ "type": 5616, "material": "milk" }] },
      { "type": 5159, "pos": [100, 0, -80], "params": { "1100": [120, 120, 2] },
        "tags": [{ "type": 5616, "material": "pane" }] })";
  constexpr char MATERIALS[] = R"(
      { "type": 1032100, "id": "grey" },
      { "type": 1032100, "id": "smoke", "params": { "4109": true, "4750": [0, 0, 0], "4110": true, "4639": 5, "4680": [1, 1, 1] } },
      { "type": 1032100, "id": "pane", "params": { "4101": false, "4104": true } },
      { "type": 1032100, "id": "milk", "params": { "4101": false, "4103": true, "4104": true, "4110": true, "4639": 5,
        "4680": [1, 1, 1] } })";
  auto const makeMask = [](char const* id) {
    return std::string(R"(14, "10840": { "custom": 1009290, "data": [[")") + id + R"(", 0]] }, "10830": 0)";
  };
  std::vector<Layer> const layers = render({makeMask("floor"), makeMask("ball"), R"(28, "10930": 1, "10931": 1.0)"}, 64,
                                           {OBJECTS, MATERIALS, R"(, "2303": 30.0, "2322": true, "2323": true)"});
  constexpr Place SMOKE = BOX, MILK = BALL;
  for (Place const place : {SMOKE, MILK}) {
    EXPECT_LT(layers[0].at(place).g, 0.02f) << place.x;
    Rgb const speed = layers[2].at(place);
    // At a distance of 450 the camera's step of 1 is only 64 / 450 = 0.14 pixels. A point close to
    // the camera or behind it would give a far larger speed.
    EXPECT_LT(std::hypot(speed.r, speed.g), 2) << place.x;
  }
  EXPECT_EQ(layers[1].at(SMOKE).g, 0);
  // The mask must look through the window to the milky glass, but stop there and not follow the
  // light inside.
  EXPECT_GT(layers[1].at(MILK).g, 0.98f);
}

// Matte and random colours of a film: another object and another clone may come before them.
TEST_F(Passes, IdsAndRandomColoursStayWithTheirObjects) {
  constexpr char PAINT[] = R"({ "type": 1032100, "id": "any", "params": { "4301": { "link": "colours" } }, "shaders": [
      { "type": 1052989, "id": "colours", "params": { "25011": 5, "25016": 3, "25100": [0.8, 0.2, 0.1],
        "25110": [0.9, 0.7, 0.2], "25120": [0.1, 0.5, 0.5], "25130": [0.9, 0.9, 0.8], "25140": [0.4, 0.5, 0.7] } }] })";
  // The first argument switches a cube that precedes the others in the scene, the second is the
  // number of clones. Everything else is the same text in both frames.
  auto const showFrame = [&](char const* isThere, char const* clones) {
    std::string const cube = R"("type": 5159, "params": { "1100": [60, 60, 60], "906": )",
                      painted = R"( }, "tags": [{ "type": 5616, "material": "any" }])";
    return render({R"(13, "10701": 0)", R"(13, "10701": 1)", R"(13, "10701": 2)", R"(13, "10701": 4)", "21"}, 4,
                  {R"({ "type": 5103, "id": "cam", "pos": [0, 0, -500] }, { "pos": [0, 100, 0], )" + cube + isThere +
                       painted + R"( }, { "type": 1018544, "pos": [-150, 0, 0],
                       "params": { "1025": 1, "990002": [100, 0, 0], "990001": )" +
                       clones + R"( }, "children": [{ )" + cube + "true" + painted +
                       R"( }] }, { "pos": [150, 0, 0], )" + cube + "true" + painted + " }",
                   PAINT});
  };
  std::vector<Layer> const before = showFrame("false", "2"), after = showFrame("true", "3");
  for (size_t pass = 0; pass < before.size(); ++pass) {
    // Makes sure that the added things are seen at all; otherwise two equal pictures would pass
    // the comparison below.
    EXPECT_NE(before[pass].values, after[pass].values) << "nothing has come";
    // The two clones that exist in both frames, at x = -150 and -50, and the cube at 150. The
    // third clone comes at 50, between them, and is not looked at.
    for (Place const place : {Place{11, 24}, Place{25, 24}, Place{53, 24}}) {
      SCOPED_TRACE(testing::Message() << pass << " at " << place.x);
      // Black would mean that the place misses its object, and comparing it would prove nothing.
      EXPECT_NE(before[pass].at(place), Rgb());
      expectColor(after[pass].at(place), before[pass].at(place));
    }
  }
}

// Without blur, for a ball that has no triangles, and for a thing at rest that the camera passes.
TEST_F(Passes, VelocityLeavesThePictureSharp) {
  constexpr char BALL[] = R"({ "type": 5103, "id": "cam", "pos": [0, 0, -500] }, { "type": 5102, "pos": [0, 0, -900] },
    { "type": 5160, "params": { "1113": true }, "keys": { "903": [[-2, [-20, 0, 0]], [2, [20, 0, 0]]] } })";
  constexpr char CUBE[] = R"({ "type": 5159 },
    { "type": 5103, "id": "cam", "keys": { "903": [[-2, [20, 0, -500]], [2, [-20, 0, -500]]] } })";
  constexpr char SHUTTER[] = R"(, "2303": 30.0)", CAMERA_BLUR[] = R"(, "2303": 30.0, "2322": true)";
  constexpr Place MIDDLE{WIDTH / 2, HEIGHT / 2};
  std::vector<Layer> const ball = render({"28"}, 16, {BALL, "", SHUTTER});
  // A copy, because the next render replaces the picture. That one has no velocity pass, and equal
  // values show that asking for velocity does not blur the image.
  std::vector<Float32> const shown = picture.values;
  float const way = ball[0].at(MIDDLE).r;
  EXPECT_GT(way, 1);
  expectColor(ball[0].at(MIDDLE), {way, 0, 0}, 0.05f);
  render({"12"}, 16, {BALL, "", SHUTTER});
  EXPECT_EQ(shown, picture.values);
  float const nearer = render({"28"}, 16, {CUBE, "", SHUTTER})[0].at(MIDDLE).r;
  // Both scenes move by 10 units per step at the same distance: the ball to the right, or the
  // camera to the left past a cube at rest. So the ways across the picture must agree.
  EXPECT_NEAR(nearer, way, 0.05f);
  EXPECT_NEAR(render({"28"}, 16, {CUBE, "", CAMERA_BLUR})[0].at(MIDDLE).r, nearer, 0.05f);

  // Also the background passes by when the camera turns.
  constexpr char TURN[] = R"({ "type": 5159 }, { "type": 5103, "id": "cam", "pos": [0, 0, -500],
    "keys": { "904": [[-2, [-0.1, 0, 0]], [2, [0.1, 0, 0]]] } })";
  constexpr Place BACKGROUND{2, 2};
  float const passing = render({"28"}, 16, {TURN, "", SHUTTER})[0].at(BACKGROUND).r;
  // The camera turns by 0.05 radians per step, which is about 0.05 * 64 = 3 pixels. Only the size
  // is checked here; the sign is covered by comparing with the render that has camera blur.
  EXPECT_GT(std::abs(passing), 1);
  EXPECT_NEAR(render({"28"}, 16, {TURN, "", CAMERA_BLUR})[0].at(BACKGROUND).r, passing, 0.05f);
}

// All at once, as they are when the user adds them; each has a panel that knows its parameters and their first values.
TEST_F(Passes, EveryKindIsThere) {
  // The id of the panel that a kind without parameters of its own uses. Such kinds are skipped
  // below, as they have no start values to look up.
  Int32 const commonPanel = BasePassInterface(RenderPassType::Invalid).getDescription().id;
  std::vector<std::string> passes;
  for (BasePassInfo const& info : BasePassInterface::getAllPasses()) {
    if (info.flags.has(PassFlag::BuiltIn)) continue;
    SCOPED_TRACE(info.name);
    passes.push_back(std::to_string(int(info.type)));
    PassNode const node = BasePassInterface::createPassNode(info.type);
    ASSERT_TRUE(node);
    EXPECT_EQ(node->GetName(), info.name);
    AutoAlloc<Description> panel;
    ASSERT_TRUE(node->GetDescription(panel));
    if (info.passInterface->getDescription().id == commonPanel) continue;
    BaseContainer defaults;
    info.passInterface->loadDefaults(defaults);
    // Walks through the start values until DataAt gives null. Each needs an entry in the panel,
    // and where the panel states a default of its own it must be the same value, or a reset would
    // differ from a new pass.
    for (Int32 i = 0; GeData const* value = defaults.DataAt(i); ++i) {
      BaseContainer const* const entry = panel->GetParameterI(DescID(defaults.IdAt(i)));
      ASSERT_TRUE(entry) << defaults.IdAt(i);
      if (entry->GetType(DESC_DEFAULT)) { EXPECT_EQ(entry->GetData(DESC_DEFAULT), *value) << defaults.IdAt(i); }
    }
  }
  std::vector<Layer> const layers = render(passes, 1);
  // The same 33 kinds that the test of the list's order counts; a new kind changes both numbers.
  // An empty layer in the loop below means that the host got none for this kind.
  EXPECT_EQ(layers.size(), 33u);
  for (size_t i = 0; i < layers.size(); ++i) EXPECT_FALSE(layers[i].values.empty()) << passes[i];
}
