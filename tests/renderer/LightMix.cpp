// The light of a render, taken apart by where it comes from, and put together anew.
#include <algorithm>
#include <map>
#include <sstream>

#include "PassListTest.h"
#include "app/Plugin.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseTag.h"
#include "cinema/HostScript.h"
#include "gui/multipass/passes/LightSelectParameters.h"
#include "kestal/MainThread.h"
#include "lights/SkyParameters.h"
#include "lights/SunParameters.h"
#include "materials/LightMaterialParameters.h"
#include "renderer/RenderParameters.h"
#include "renderer/utils/LightMixBaker.h"
#include "renderer/utils/LightMixProperties.h"
#include "renderer/utils/SynchronizedSettings.h"

using namespace Kestal::Nubrix;
using namespace Kestal::Nubrix::Multipass;
using Kestal::Rgb;
using Kestal::Stack;

namespace {

// Each source has a colour of its own, and everything they shine on is grey.
constexpr char SOURCES[] = R"(
    { "type": 5103, "id": "cam", "pos": [0, 100, -400], "rot": [0, -0.1, 0] },
    { "type": 5168, "params": { "1230": 600.0, "1231": 600.0 }, "tags": [{ "type": 5616, "material": "grey" }] },
    { "type": 5160, "pos": [-60, 50, 0], "params": { "1110": 50 }, "tags": [{ "type": 5616, "material": "glass" }] },
    { "type": 5160, "pos": [0, 130, 50], "params": { "1110": 15 }, "tags": [{ "type": 5616, "material": "glow" }] },
    { "type": 5159, "pos": [20, 40, 80], "params": { "1100": [80, 80, 80] },
      "tags": [{ "type": 5616, "material": "mirror" }] },
    { "type": 5160, "pos": [-150, 60, 50], "params": { "1110": 50 }, "tags": [{ "type": 5616, "material": "fog" }] },
    { "type": 1017305, "pos": [-20, 0, -80], "params": { "990003": 60.0 },
      "tags": [{ "type": 1017729, "params": { "1000": { "link": "fur" } } }] },
    { "type": 5140, "id": "lights", "pos": [-100, 200, -50], "rot": [0, -1.57, 0], "children": [
      { "type": 1032104, "params": { "6110": true, "6111": [1, 0, 0], "6125": 5 } },
      { "type": 1032104, "pos": [50, 0, 0], "params": { "6010": 1, "6110": true, "6111": [1, 0, 0], "6125": 2 } },
      { "type": 1032104, "pos": [90, 0, 0], "params": { "6010": 2, "6110": true, "6111": [1, 0, 0], "6125": 2 } }] },
    { "type": 5140, "id": "host lights", "pos": [100, 100, -100], "children": [
      { "type": 5102, "params": { "90000": [0, 1, 0], "90001": 0.3 } },
      { "type": 5102, "params": { "90000": [0, 1, 0], "90001": 0.3, "90002": 1 }, "rot": [0, -1.57, 0] },
      { "type": 5102, "params": { "90000": [0, 1, 0], "90001": 0.3, "90002": 3 }, "rot": [0.5, -1, 0] },
      { "type": 5102, "params": { "90000": [0, 1, 0], "90001": 0.3, "90002": 8 }, "rot": [0.5, -1, 0] }] },
    { "type": 5160, "id": "mesh", "pos": [100, 50, 0], "params": { "1110": 30 },
      "tags": [{ "type": 5616, "material": "lamp" }] },
    { "type": 1032153, "id": "sun", "params": { "7004": 0.02, "7011": true, "7012": [0, 1, 1], "7010": false } },
    { "type": 1053478, "id": "sky", "params": { "21001": 0, "21101": [1, 0, 1] } },
    { "type": 5105, "id": "host sky", "tags": [{ "type": 5616, "material": "blue" }] })";
// This opens the scene text: open() puts it straight before "hooks", so the comma at its end is
// needed, and whatever replaces it must end with one too or be empty.
constexpr char MATERIALS[] = R"("materials": [
    { "type": 1017730, "id": "fur", "params": { "3009": 6.0 } },
    { "type": 1032100, "id": "grey", "params": { "4300": [0.7, 0.7, 0.7] } },
    { "type": 1032100, "id": "glass", "params": { "4101": false, "4103": true, "4104": true } },
    { "type": 1032100, "id": "mirror", "params": { "4300": [0.2, 0.2, 0.2], "4103": true, "4500": [0.9, 0.9, 0.9] } },
    { "type": 1035373, "id": "fog", "params": { "15120": 100.0, "15210": [0.5, 0.5, 0.5] } },
    { "type": 1032100, "id": "glow", "params": { "4101": false, "4105": true, "4701": [1, 1, 1] } },
    { "type": 1035372, "id": "lamp", "params": { "14101": [1, 1, 0], "14110": 2.0 } },
    { "type": 1035372, "id": "blue", "params": { "14101": [0, 0, 1], "14110": 0.3 } }], )";

// Builds one entry of the pass list as text. What comes in parameters is put right behind the
// type, inside "params", and rest behind the closing brace of "params", so a piece that is not
// empty has to begin with a comma.
std::string makePass(int type, std::string const& parameters = "", std::string const& rest = "") {
  return R"({ "type": 1033780, "params": { "10101": )" + std::to_string(type) + parameters + " }" + rest + " }";
}
// A pass of type 24 whose list holds one object, linked by its id. As in makePass(), more ends up
// inside "params" and rest outside of it, and both begin with a comma.
std::string selectLight(std::string const& id, std::string const& more = "", std::string const& rest = "") {
  return makePass(24, R"(, "10910": { "custom": 1009290, "data": [[")" + id + R"(", 0]] })" + more, rest);
}
// Both are pieces for the parameters of makePass(), hence the comma in front.
constexpr char REST[] = R"(, "10914": 1)", LINEAR_BEAUTY[] = R"(, "10921": false, "10922": false)";

class LightMix : public PassListTest {
 protected:
  // Joins the pieces to one scene and parses it: the materials first, then the hook with the
  // passes in its list, then the render settings with the sample count. The passes come as entries
  // separated by commas, and an empty string gives an empty list.
  void open(std::string const& passes, int samples, std::string const& objects = SOURCES,
            std::string const& materials = MATERIALS) {
    parse(materials + R"("hooks": [{ "type": 1037467, "params": { "10000": true }, "lists": { "CMultipass": [)" +
              passes + R"(] } }], "render": [{ "params": { "5300": 1030480 }, "multipass": [)" + HOST_ENTRIES +
              R"(], "videoPosts": [{ "type": 1030480,
                  "params": { "2153": 0.0, "2918": 0.0, "2501": )" +
              std::to_string(samples) + " } }] }]",
          objects);
  }
  // Walks along the top level of the list, so a pass inside a folder is not found by index but
  // through GetDown() of the folder. The index must be less than the number of entries, as the end
  // of the list is not checked for.
  static BaseList2D& getPass(BaseDocument const& from, int index) {
    GeListNode* node = getPasses(from)->GetFirst();
    while (index--) node = node->GetNext();
    return static_cast<BaseList2D&>(*node);
  }
};

}

// Also by the ways that it takes, with a mirror, glass, hair and a ball of fog, while all other passes are rendered.
TEST_F(LightMix, LightComesApartByItsSources) {
  // These two ids name groups, and the lights are their children, so the selection has to reach
  // below the linked object.
  constexpr char WITH_CHILDREN[] = R"(, "10915": true)";
  struct {
    char const* source;
    char const* channels;  // of red, green and blue, those that have light
    char const* more = "";
  } const CASES[] = {{"lights", "100", WITH_CHILDREN},
                     {"host lights", "010", WITH_CHILDREN},
                     {"mesh", "110"},
                     {"sun", "011"},
                     {"sky", "101"},
                     {"host sky", "001"}};
  // The passes that must add up to the beauty, one for each way of the light. The order counts: 25
  // has to stay last, because the check for the fog reads the layer just before the first source.
  constexpr int WAYS[] = {1, 2, 3, 4, 5, 6, 25};
  // The beauty comes first, so that it becomes layer 1. It is made linear because the sums below
  // are compared with it value by value.
  std::string passes = makePass(30, LINEAR_BEAUTY);
  for (int const way : WAYS) passes += ", " + makePass(way);
  for (auto const& test : CASES) passes += ", " + selectLight(test.source, test.more);
  // The pass for the rest sits in a folder, which shows that passes in folders are rendered too.
  // The folder itself adds no layer, as the count below expects.
  passes += ", " + makePass(999, "", R"(, "children": [)" + makePass(24, REST) + "]");
  // The other passes do not disturb.
  size_t otherCount = 0;
  // Goes through the pass types by number and adds those that are not in the list yet. They come
  // after the layers that are read below, so that the indices of those do not depend on how many
  // there are.
  for (int type = 1; type <= int(RenderPassType::RenderStamp); ++type) {
    bool const isThere = std::ranges::find(WAYS, type) != std::end(WAYS) || type == int(RenderPassType::LightSelect) ||
                         type == int(RenderPassType::VirtualBeauty);
    if (isThere) continue;
    passes += ", " + makePass(type);
    ++otherCount;
  }
  // The sums are compared within the same render, so they have to match whatever noise 16 samples
  // leave.
  open(passes, 16);
  Layers const layers = renderLayers();
  // The passes start at layer 1. With 7 ways and 6 sources the ways are layers 2 to 8, the sources
  // 9 to 14, and the rest is layer 15.
  constexpr size_t BEAUTY = 1, FIRST_WAY = 2, FIRST_SOURCE = FIRST_WAY + std::size(WAYS),
                   REST_OF_LIGHT = FIRST_SOURCE + std::size(CASES);
  // It has to be an assertion that stops the test, since the code below indexes the layers without
  // looking at their number.
  ASSERT_EQ(layers.size(), REST_OF_LIGHT + 1 + otherCount);

  // The mean of one channel over the picture. The values lie as red, green, blue for one pixel
  // after the other, so the loop starts at the channel and takes every third value.
  auto const getMean = [&](size_t layer, size_t channel) {
    double sum = 0;
    for (size_t i = channel; i < layers[layer].second.size(); i += 3) sum += layers[layer].second[i];
    return sum / (WIDTH * HEIGHT);
  };
  // Checked in both directions: a channel marked 1 must have light, and one marked 0 must not, so
  // light that slips in from a source of another colour is noticed.
  for (size_t i = 0; i < std::size(CASES); ++i)
    for (size_t channel = 0; channel < 3; ++channel)
      EXPECT_EQ(getMean(FIRST_SOURCE + i, channel) > 1e-4, CASES[i].channels[channel] == '1')
          << CASES[i].source << " " << channel << ": " << getMean(FIRST_SOURCE + i, channel);
  EXPECT_GT(getMean(FIRST_SOURCE - 1, 1), 1e-4);  // fog
  EXPECT_GT(getMean(REST_OF_LIGHT, 0), 1e-4);     // what glows without lighting anything

  // The same beauty is taken apart twice, by ways in layers 2 to 8 and by sources in layers 9 to
  // 15. The end is exclusive, so the + 1 is what brings in the rest.
  for (auto const& [first, end] : {std::pair(FIRST_WAY, FIRST_SOURCE), std::pair(FIRST_SOURCE, REST_OF_LIGHT + 1)})
    for (size_t i = 0; i < layers[BEAUTY].second.size(); ++i) {
      float const light = layers[BEAUTY].second[i];
      float sum = 0;
      for (size_t pass = first; pass < end; ++pass) sum += layers[pass].second[i];
      // Bright values may differ by a thousandth, dark ones by 1e-4: a light of 2 allows 0.002,
      // while one of 0.05 would allow only 0.00005 and gets the floor of 0.0001.
      ASSERT_NEAR(sum, light, std::max(1e-3f * light, 1e-4f)) << "from layer " << first << ", value " << i;
    }
}

// The pass links only the generator, without the parameter for children that the groups above
// need. Light in its layer therefore means that what the generator holds counts as its own.
TEST_F(LightMix, SunsAndSkiesBelongToTheGeneratorsThatHoldThem) {
  // Each string is the inside of one object without its braces, which the scene below puts around
  // it as the only child of the array.
  for (char const* light : {R"("type": 1032153)", R"("type": 1053478, "params": { "21001": 0 })",
                            R"("type": 5105, "tags": [{ "type": 5616, "material": "blue" }])",
                            R"("type": 5102, "tags": [{ "type": 5678 }])",
                            R"("type": 5102, "tags": [{ "type": 1020441, "params": { "1095": 3, "1009": 2 } }])"}) {
    SCOPED_TRACE(light);
    // One sample is enough, as the test only asks whether there is light anywhere in the layer and
    // not how much.
    open(selectLight("array"), 1,
         std::string(R"({ "type": 5103, "id": "cam", "pos": [0, 100, -400], "rot": [0, -0.3, 0] }, { "type": 5168 },
                        { "type": 5150, "id": "array", "children": [{ )") +
             light + " }] }");
    Layers const layers = renderLayers();
    // Layer 1 is read next, so a render without it must end the test here.
    ASSERT_GT(layers.size(), 1u);
    EXPECT_GT(std::ranges::max(layers[1].second), 1e-4f);
  }
}

// Starts with the rest in the first pass, then tries to set it in the second: by code, by the
// user, and after the first has given it up.
TEST_F(LightMix, OnePassAtMostHasTheRest) {
  using LightSelectParameter::Rest;
  open(makePass(24, R"(, "10914": 1)", R"(, "name": "Others")") + ", " + makePass(24), 1);
  BaseList2D &first = getPass(*document, 0), &second = getPass(*document, 1);
  // One digit for each pass, the first one's before the second's: "10" means that the first pass
  // has the rest.
  auto const describeBoth = [&] {
    return std::to_string(first.GetDataInstance()->GetInt32(Rest)) +
           std::to_string(second.GetDataInstance()->GetInt32(Rest));
  };
  HostScript& script = HostScript::Get();
  // Empties the transcript, so that the messages counted below come from this test.
  script.Reset();
  // Without the flag for user interaction the change is refused in silence. The first pass keeps
  // the rest, and no message is shown.
  second.SetParameter(Rest, 1);
  EXPECT_EQ(describeBoth(), "10");
  EXPECT_TRUE(script.GetTranscript().empty());
  // The same change by the user is refused as well, but now with exactly one message, which names
  // the pass that has the rest.
  second.SetParameter(Rest, 1, DESCFLAGS_SET::UserInteraction);
  EXPECT_EQ(describeBoth(), "10");
  ASSERT_EQ(script.GetTranscript().size(), 1u);
  EXPECT_NE(script.GetTranscript()[0].text.ToUtf8().find("Others"), std::string::npos);

  // Once the first has let go, the second may take it. The order of these two calls matters, as
  // the other way round the second would be refused again.
  first.SetParameter(Rest, 0, DESCFLAGS_SET::UserInteraction);
  second.SetParameter(Rest, 1, DESCFLAGS_SET::UserInteraction);
  EXPECT_EQ(describeBoth(), "01");

  // Another one that comes into the list gives it up.
  first.GetDataInstance()->SetInt32(Rest, 1);
  // The line before writes to the container directly, past the check in SetParameter(), so for a
  // moment both passes have the rest. The pass that is inserted must lose it, and the one that had
  // it already keeps it.
  BasePassInterface::getPassInfo(RenderPassType::LightSelect).passInterface->passInserted(first);
  EXPECT_EQ(describeBoth(), "01");
}

// With 66 passes, numbered from 0, the first 64 have room. The warning must name 64 and 65 and
// must not name 63, which is the last that fits.
TEST_F(LightMix, NamesThePassesThatStayBlack) {
  std::string passes;
  for (int i = 0; i < 66; ++i)
    passes += (i ? ", " : "") + makePass(24, "", R"(, "name": "Group )" + std::to_string(i) + "\"");
  open(passes, 1);
  renderLayers();
  std::string warning;
  // Other messages of the render may come in between, so only lines about light-select are kept.
  for (std::string const& line : takeLines())
    if (line.find("light-select") != line.npos) warning += line;
  EXPECT_NE(warning.find("Group 64, Group 65"), warning.npos);
  EXPECT_EQ(warning.find("Group 63"), warning.npos);
}

// --- the mix ---

namespace {

// Three lamps on a grey floor, and what a mix makes of them. The first is selected by a pass, the second by one in a
// folder, after one that is off; the third belongs to the rest.
struct LampValues {
  // White and 1 are neutral: a lamp with these values is as openLamps() makes it, and a mix with
  // them changes nothing.
  Rgb color{1, 1, 1};
  float intensity = 1;
};
using Lamps = std::array<LampValues, 3>;
// Indexed by lamp, which is also the order of the entries in the window's mix. Colours and
// intensities differ from lamp to lamp, so that values that reach the wrong lamp show in the
// picture.
constexpr Lamps MIXED{{{{1, 0, 0}, 2}, {{0, 1, 0}, 0.5f}, {{0, 1, 1}, 1.5f}}};

class MixedRender : public LightMix {
 protected:
  // The picture is 64 by 48 pixels and is compared by blocks, since the mean of 256 pixels has far
  // less noise than one pixel.
  static constexpr int BLOCK = 16, COLUMNS = 4, ROWS = 3;
  using Blocks = std::vector<Rgb>;

  // openLamps() inserts its document into the host, so it is killed there before the base class
  // cleans up.
  void TearDown() override {
    KillDocument(document);
    LightMix::TearDown();
  }

  // Puts the values right into the lamps. A scene opened with MIXED thus shows what a neutral
  // scene has to look like once the mix is applied: the first lamp has 5 * 2 = 10, the third 3 *
  // 1.5 = 4.5.
  void openLamps(Lamps const& lamps = {}) {
    auto const color = [&](int i) {
      Rgb const& c = lamps[i].color;
      return "[" + std::to_string(c.r) + ", " + std::to_string(c.g) + ", " + std::to_string(c.b) + "]";
    };
    // Makes the first and the third lamp. The second is a light of the host with other parameters,
    // and is written out in the scene below.
    auto const makeLight = [&](int i, char const* place, float intensity) {
      return R"({ "type": 1032104, "id": "lamp)" + std::to_string(i) + R"(", "pos": )" + place +
             R"(, "rot": [0, -1.57, 0], "params": { "6110": true, "6111": )" + color(i) + R"(, "6125": )" +
             std::to_string(intensity * lamps[i].intensity) + " } }";
    };
    // A test may open several scenes in turn, so the one of before has to go first.
    KillDocument(document);
    // describeMix() relies on this order: the selection of lamp0, the one of lamp2 that is off,
    // then the folder with lamp1. The pass that is off has black as its colour, so lamp2 would go
    // dark if that pass still had a say.
    open(selectLight("lamp0") + ", " +
             selectLight("lamp2", R"(, "10913": [0, 0, 0])", R"(, "set": { "10103": false })") + ", " +
             makePass(999, "", R"(, "children": [)" + selectLight("lamp1") + "]") + ", " + makePass(23),
         128,
         R"({ "type": 5103, "id": "cam", "pos": [0, 200, -400], "rot": [0, -0.4, 0] },
            { "type": 5168, "params": { "1230": 2000.0, "1231": 2000.0 }, "tags": [{ "type": 5616, "material": "grey" }] },
            { "type": 5102, "id": "lamp1", "pos": [100, 100, 0], "params": { "90000": )" +
             color(1) + R"(, "90001": )" + std::to_string(lamps[1].intensity) + " } }, " +
             makeLight(0, "[-100, 100, 0]", 5) + ", " + makeLight(2, "[0, 100, 100]", 3));
    // The window works with the document that is open in the host, so the parsed one has to be
    // inserted and made active.
    InsertDocument(document);
    SetActiveDocument(document);
  }

  // What the frame-buffer window shows, as light.
  Blocks readWindow() {
    // Reads linear values, because light can only be averaged and compared in proportion before a
    // display curve is applied.
    constexpr int LINEAR = ReadFlag::Weighted | ReadFlag::Linear;
    auto const picture =
        getWindow().core->getFrameBuffer().getImage(-1, {{0, 0}, {COLUMNS * BLOCK, ROWS * BLOCK}}, LINEAR);
    Blocks blocks(COLUMNS * ROWS);
    for (int y = 0; y < ROWS * BLOCK; ++y)
      for (int x = 0; x < COLUMNS * BLOCK; ++x) {
        // Integer division finds the block of a pixel: x = 20 and y = 35 lie in column 1 of row 2,
        // which is block 2 * 4 + 1 = 9.
        Rgb& block = blocks[y / BLOCK * COLUMNS + x / BLOCK];
        block = block + picture(x, y) * (1.f / (BLOCK * BLOCK));
      }
    return blocks;
  }
  Blocks renderInWindow() { return renderInWindow(*document, RENDERFLAGS(0)); }
  // The form for a document other than the open one, such as a copy, with flags that are added to
  // the usual ones.
  Blocks renderInWindow(BaseDocument& rendered, RENDERFLAGS flags) {
    AutoAlloc<MultipassBitmap> bitmap(COLUMNS * BLOCK, ROWS * BLOCK, ColourMode::RgbFloat);
    EXPECT_EQ(RenderDocument(&rendered, rendered.GetActiveRenderData()->GetData(), nullptr, nullptr, bitmap,
                             RENDERFLAGS::ExternalRender | RENDERFLAGS::PictureViewer | flags, nullptr),
              RenderResult::Ok);
    // What the render has left to the main thread comes first.
    bool isDone = false;
    // The call is deferred, so it does not run on the spot but waits its turn while the host is
    // pumped. After it, the window can be read.
    Kestal::executeInMainThread([&] { isDone = true; }, Kestal::MainThreadFlag::Deferred);
    EXPECT_TRUE(host->PumpUntil([&] { return isDone; }, 60000));
    return readWindow();
  }
  static RenderSession& getWindow() { return *getNubrixPlugin()->globalSession; }

  // Two renders differ by noise, so 3 percent plus 0.002 is allowed: an expected 0.5 may be off by
  // 0.017. The constant part keeps blocks that are nearly black from failing.
  static void expectSame(Blocks const& shown, Blocks const& expected) {
    for (size_t i = 0; i < expected.size(); ++i)
      for (float Rgb::*channel : {&Rgb::r, &Rgb::g, &Rgb::b})
        EXPECT_NEAR(shown[i].*channel, expected[i].*channel, 0.03f * expected[i].*channel + 0.002f) << i;
  }
  // "on intensity colour" of each pass and of the list
  std::string describeMix() {
    // Values that are not stored read as on, 1 and white, so a container that was never written
    // looks the same as a neutral one. The colour is written without spaces: "on 2 100" is red at
    // an intensity of 2.
    std::ostringstream text;
    auto const add = [&](BaseList2D& node) {
      using namespace LightSelectParameter;
      BaseContainer const& c = *node.GetDataInstance();
      Vector const color = c.GetVector(Color, Vector(1, 1, 1));
      text << (c.GetBool(On, true) ? "on " : "off ") << c.GetFloat(Intensity, 1) << " " << color.x << color.y << color.z
           << "; ";
    };
    // The third entry of the list is the folder, and GetDown() gives the pass inside it.
    for (BaseList2D* node : {&getPass(*document, 0), &getPass(*document, 1), getPass(*document, 2).GetDown()})
      add(*node);
    // The values for the rest of the light are kept in the hook itself, as no pass in this scene
    // has them.
    add(*getHook(*document));
    return text.str();
  }
};

}

// Renders the lamps with the mixed values built in, then neutral lamps with the same values set in
// the window. The second picture must become like the first without another render.
TEST_F(MixedRender, EqualsOneWhoseLightsAreSo) {
  openLamps(MIXED);
  Blocks const expected = renderInWindow();
  openLamps();
  // Kept to show that rendering does not write to the document, even though the window takes over
  // the list of lights from it.
  std::string const neutral = describeMix();
  Blocks const before = renderInWindow();
  EXPECT_EQ(describeMix(), neutral) << "a render alone changes nothing";

  SynchronizedSettings& settings = *getWindow().settings;
  // There are three entries for four containers, since the pass that is off has none: the first
  // goes to the pass of lamp0, the second to the one in the folder, the third to the hook.
  settings.set(Setting::LightMixColor, Stack<Rgb>{MIXED[0].color, MIXED[1].color, MIXED[2].color});
  settings.set(Setting::LightMixIntensity, Stack<float>{MIXED[0].intensity, MIXED[1].intensity, MIXED[2].intensity});
  // The second part is the pass that is off. It keeps its 1 and its black, which shows that the
  // entries skip it.
  constexpr char STORED[] = "on 2 100; on 1 000; on 0.5 010; on 1.5 011; ";
  // The settings get into the document later, on the main thread, so the host is pumped until the
  // text matches or a minute is over.
  EXPECT_TRUE(host->PumpUntil([&] { return describeMix() == STORED; }, 60000)) << describeMix();
  expectSame(readWindow(), expected);

  // The mix has to survive saving and loading, and a new render of the loaded document has to
  // start with it.
  std::string const file = save("mix", BINARY);
  KillDocument(document);
  document = LoadDocument(file.c_str(), SCENEFILTER(0));
  ASSERT_TRUE(document);
  InsertDocument(document);
  SetActiveDocument(document);
  EXPECT_EQ(describeMix(), STORED);
  expectSame(renderInWindow(), expected);

  // Switching a light off leaves its colour and intensity as they are, so that it can come back
  // with them. With all three off the picture is black.
  settings.set(Setting::LightMixOn, Stack<bool>{false, false, false});
  EXPECT_TRUE(
      host->PumpUntil([&] { return describeMix() == "off 2 100; on 1 000; off 0.5 010; off 1.5 011; "; }, 60000));
  expectSame(readWindow(), Blocks(before.size()));
}

TEST_F(MixedRender, TheWindowWritesOnlyWhatWasChangedThere) {
  openLamps();
  renderInWindow();
  // This change is made in the document, behind the back of the window, whose own list still has 1
  // for the first light.
  getPass(*document, 0).SetParameter(LightSelectParameter::Intensity, 5.);
  // Only the second value differs from what the window had. If it wrote back the whole list, the 5
  // in the document would be overwritten with 1.
  getWindow().settings->set(Setting::LightMixIntensity, Stack<float>{1, 0.5f, 1});
  EXPECT_TRUE(host->PumpUntil([&] { return describeMix() == "on 5 111; on 1 000; on 0.5 111; on 1 111; "; }, 60000))
      << describeMix();
}

// Of every kind of light, whatever the document's colours are: the mix and the document that it went into look the
// same.
TEST_F(MixedRender, CanBeBakedIntoTheLights) {
  // The one object of a case with this id is what the pass selects and what is baked. The other
  // objects of the case have ids of their own or none.
  constexpr char PLACE[] = R"("id": "source", "pos": [0, 150, 0], "rot": [0, -1.57, 0])";
  auto const makeLamp = [&](int type, std::string const& parameters, std::string const& more = "") {
    return R"({ "type": )" + std::to_string(type) + ", " + PLACE + R"(, "params": { )" + parameters + " }" + more +
           " }";
  };
  auto const makeBall = [&](char const* material) {
    return makeLamp(5160, R"("1110": 40)",
                    R"(, "tags": [{ "type": 5616, "material": ")" + std::string(material) + "\" }]");
  };
  auto const makeSky = [&](char const* material) {
    return makeLamp(5105, "", R"(, "tags": [{ "type": 5616, "material": ")" + std::string(material) + "\" }]");
  };
  std::string const wearsLamp = R"(, "tags": [{ "type": 5616, "material": "lamp" }])";
  // A ball and an instance of it.
  auto const makeHidden = [](std::string const& tags) {
    // The ball and its instance come before the source in the scene, hence the comma at the end.
    // The tags go on the ball alone: with an empty string it wears nothing, and the instance
    // outside has to bring the lamp.
    return R"({ "type": 5140, "renderMode": 1, "children": [
        { "type": 5160, "id": "ball", "params": { "1110": 40 })" +
           tags + R"( }, { "type": 5126, "id": "inner", "params": { "1001": { "link": "ball" } } }] }, )";
  };
  struct {
    char const* name;
    std::string source;
  } const CASES[] = {
      {"light", makeLamp(1032104, R"("6110": true, "6111": [1, 0.5, 0.8], "6125": 5)")},
      {"warm light", makeLamp(1032104, R"("6110": false, "6120": true, "6121": 3000, "6125": 5)")},
      {"host light", makeLamp(5102, R"("90000": [1, 0.5, 0.8], "90001": 0.6)")},
      {"host area light", makeLamp(5102, R"("90000": [1, 0.5, 0.8], "90001": 0.6, "90002": 8)")},
      {"Tarv area light",
       makeLamp(5102, "", R"(, "tags": [{ "type": 1020441, "params": { "1095": 3, "1061": 3, "1066": 5 } }])")},
      {"Tarv sun",
       makeLamp(5102, R"("90002": 3)", R"(, "tags": [{ "type": 1020441, "params": { "1095": 2, "1019": false } }])")},
      {"sun", makeLamp(1032153, R"("7004": 0.02, "7010": false, "7011": true, "7012": [1, 0.5, 0.8])")},
      {"sky object", makeLamp(1053478, R"("21001": 0, "21101": [1, 0.5, 0.8])")},
      {"lamp", makeBall("lamp")},
      {"textured lamp", makeBall("textured")},
      {"mixed lamp", makeBall("mixed")},
      {"lamp in a select material", makeBall("selected")},
      {"lamp in a layered material", makeBall("layered")},
      {"lamp in a ray-switch material", makeBall("switched")},
      {"host luminance", makeBall("luminance")},
      {"textured host luminance", makeBall("textured luminance")},
      {"host luminance, not converted", makeBall("ignored luminance")},
      {"sky colour", makeLamp(5105, R"("907": 2, "908": [1, 0.5, 0.8])")},
      {"sky material", makeSky("lamp")},
      {"sky texture", makeSky("surface")},
      {"array of lights", makeLamp(5150, "", R"(, "children": [{ "type": 1032104, "params": { "6125": 5 } }])")},
      {"array of suns",
       makeLamp(5150, "", R"(, "children": [{ "type": 1032153, "params": { "7004": 0.02, "7010": false } }])")},
      {"instance",
       R"({ "type": 1032104, "id": "other", "rot": [0, -1.57, 0], "params": { "6125": 5 },
            "keys": { "903": [[0, [-200, 100, 0]]] } }, )" +
           makeLamp(5126, R"("1001": { "link": "other" })", R"(, "children": [{ "type": 5140, "name": "kept" }])")},
      {"instance of an instance", makeHidden(wearsLamp) + makeLamp(5126, R"("1001": { "link": "inner" })")},
      {"instance that wears the lamp", makeHidden("") + makeLamp(5126, R"("1001": { "link": "ball" })", wearsLamp)},
      {"cloner of instances",
       makeHidden(wearsLamp) +
           makeLamp(1018544, "", R"(, "children": [{ "type": 5126, "params": { "1001": { "link": "ball" } } }])")},
      {"ball in a group that wears the lamp",
       R"({ "type": 5140, "children": [)" + makeLamp(5160, R"("1110": 40)") + "]" + wearsLamp + " }"},
  };
  // The materials lead to the lamp by different routes. The layered one links to the select
  // material, which links to the lamp, so there are two links to follow before anything that
  // shines is found.
  constexpr char BAKED_MATERIALS[] = R"("materials": [
      { "type": 1032100, "id": "grey", "params": { "4300": [0.7, 0.7, 0.7] } },
      { "type": 1035372, "id": "lamp", "params": { "14101": [1, 0.5, 0.8], "14110": 2.0 } },
      { "type": 1052986, "id": "selected", "params": { "23101": { "link": "grey" }, "23040": 1, "23111": { "link": "lamp" } } },
      { "type": 1035110, "id": "layered", "params": { "12100": { "link": "selected" } } },
      { "type": 1036210, "id": "switched", "params": { "16111": { "link": "lamp" }, "16141": { "link": "grey" } } },
      { "type": 1035372, "id": "textured", "params": { "14102": { "link": "a" }, "14103": 2.0 },
        "shaders": [{ "type": 5832, "id": "a", "params": { "1000": [0.9, 0.5, 0.3] } }] },
      { "type": 1035372, "id": "mixed", "params": { "14101": [0, 0.5, 1], "14102": { "link": "b" }, "14104": 0.5 },
        "shaders": [{ "type": 5832, "id": "b", "params": { "1000": [0.9, 0.5, 0.3] } }] },
      { "type": 5703, "id": "luminance", "params": { "2002": true, "2300": [1, 0.5, 0.8], "2301": 0.7 } },
      { "type": 5703, "id": "textured luminance", "params": { "2002": true, "2301": 0.7, "8002": { "link": "d" } },
        "shaders": [{ "type": 5832, "id": "d", "params": { "1000": [0.9, 0.5, 0.3] } }] },
      { "type": 5703, "id": "ignored luminance", "name": "ignore.",
        "params": { "2002": true, "2300": [1, 0.5, 0.8], "2301": 0.7 } },
      { "type": 1032100, "id": "surface", "params": { "4301": { "link": "c" } },
        "shaders": [{ "type": 5832, "id": "c", "params": { "1000": [0.9, 0.5, 0.3] } }] }], )";
  // Three different factors: red is dimmed, green stays and blue goes out, so a bake that mixes up
  // channels or ignores the colour cannot pass.
  Rgb const color{0.3f, 1, 0};
  // Each case runs under both settings of 2101, once dimmed to 0.4 and once brightened to 3.
  for (auto const& [profile, intensity] : {std::pair("0", 0.4f), std::pair("1", 3.f)})
    for (auto const& test : CASES) {
      SCOPED_TRACE(std::string(test.name) + " " + profile);
      KillDocument(document);
      open(selectLight("source"), 16,
           R"({ "type": 5103, "id": "cam", "pos": [0, 200, -400], "rot": [0, -0.4, 0] },
                { "type": 5168, "params": { "1230": 2000.0, "1231": 2000.0 }, "tags": [{ "type": 5616, "material": "grey" }] }, )" +
               test.source,
           std::string(R"("settings": { "2101": )") + profile + " }, " + BAKED_MATERIALS);
      InsertDocument(document);
      SetActiveDocument(document);
      // Evaluates animation, expressions and caches first, so that the copy is made from a
      // document in its finished state.
      document->ExecutePasses(nullptr, true, true, true, BUILDFLAGS(0));
      BaseList2D& pass = getPass(*document, 0);
      pass.SetParameter(LightSelectParameter::Intensity, double(intensity));
      pass.SetParameter(LightSelectParameter::Color, Vector(color.r, color.g, color.b));
      BaseDocument* copy = document->GetClone(COPYFLAGS::Document);
      // With NoDocumentClone the render works on this very copy, so the tie between its objects
      // and those of the document is made here, before the render.
      getWindow().initializeTranslationMap(*document, *copy);
      Blocks const mixed = renderInWindow(*copy, RENDERFLAGS::NoDocumentClone);
      // Makes sure that there is light at all, or two black pictures would pass as equal. Green is
      // taken because its factor is 1, while blue is always 0.
      EXPECT_GT(std::ranges::max(mixed, {}, &Rgb::g).g, 0.0001f);

      // The element is fetched while the render is still the current one, and it names the
      // selection to bake. The copy is freed before the bake, which changes the open document.
      RenderElementData const element = getWindow().core->getFrameBuffer().getElement(0);
      BaseDocument::Free(copy);
      // Only the case "instance" has this child. There it must outlast the bake, even if the
      // instance is replaced by something else.
      bool const hasChild = document->FindObject("kept");
      EXPECT_TRUE(getWindow().lightMix.bake(getWindow(), element.lightSelect.get(), color, intensity));
      EXPECT_EQ(document->FindObject("kept") != nullptr, hasChild);
      // The factors are in the lights now, so the pass has to go back to neutral. Otherwise they
      // would count twice, and an intensity of 3 would become 9.
      EXPECT_EQ(pass.GetDataInstance()->GetFloat(LightSelectParameter::Intensity), 1);
      EXPECT_EQ(pass.GetDataInstance()->GetVector(LightSelectParameter::Color), Vector(1, 1, 1));
      document->ExecutePasses(nullptr, true, true, true, BUILDFLAGS(0));
      getWindow().followDocument();
      // There was no new render yet, so the values must be exactly the same, although the pass is
      // neutral by now. Only the render in the next line brings noise and needs a tolerance.
      EXPECT_EQ(readWindow(), mixed) << "the picture has the lights of before";
      expectSame(renderInWindow(), mixed);
      EXPECT_EQ(getWindow().settings->get(Setting::LightMixColor).toRgbArray()[0], Rgb(1, 1, 1));

      // All of it is one step.
      EXPECT_TRUE(document->Undo());
      // A second undo finds nothing, so the changes to the lights and the reset of the pass were
      // one step together.
      EXPECT_FALSE(document->Undo());
      document->ExecutePasses(nullptr, true, true, true, BUILDFLAGS(0));
      // After the undo the lights are as before and the pass has its factors again, which must
      // give the same picture once more.
      expectSame(renderInWindow(), mixed);
    }
}

// Several balls share one lamp material, one of them through a select material. Baking into the
// shared material would change them all, so the baked ball needs one of its own.
TEST_F(LightMix, BakingOneLampLeavesTheOthersThatWearItsMaterial) {
  constexpr Int32 FIRST = 23101;  // of the select material
  auto const wearing = [](char const* name, char const* material) {
    return std::string(R"(, { "type": 5160, "name": ")") + name + R"(", "tags": [{ "type": 5616, "material": ")" +
           material + "\" }] }";
  };
  struct {
    char const* baked;
    // The level that each ball shows after the bake, with 0 for a material that is no lamp.
    std::map<std::string, double> levels;  // of all
  } const CASES[] = {{"first", {{"first", 4}, {"second", 1}, {"chosen", 1}, {"plain", 0}}},
                     {"chosen", {{"first", 1}, {"second", 1}, {"chosen", 4}, {"plain", 0}}},
                     {"plain", {{"first", 1}, {"second", 1}, {"chosen", 1}, {"plain", 0}}}};
  for (auto const& [baked, levels] : CASES) {
    SCOPED_TRACE(baked);
    open("", 1,
         R"({ "type": 5103, "id": "cam" })" + wearing("first", "lamp") + wearing("second", "lamp") +
             wearing("chosen", "choice") + wearing("plain", "grey"),
         R"("materials": [{ "type": 1035372, "id": "lamp" }, { "type": 1032100, "id": "grey" },
                          { "type": 1052986, "id": "choice", "params": { "23101": { "link": "lamp" } } }], )");
    // The baker writes its steps into this group, so that the whole bake can be undone at once.
    UndoHandle undo(*document, UndoHandle::Mode::OwnGroup);
    // The bake reports whether it found anything to change: the plain ball wears no lamp and gives
    // false.
    EXPECT_EQ(LightMixBaker(*document, {1, 1, 1}, 4, &undo).bake({document->FindObject(baked)}),
              std::string(baked) != "plain");
    // The group has to be closed before document->Undo() below can take it back as a step.
    undo.reset();
    auto const getLevel = [&](std::string const& name) {
      BaseObject* const object = document->FindObject(name.c_str());
      BaseMaterial* material = static_cast<TextureTag*>(object->GetTag(NodeType::TextureTag))->GetMaterial();
      // Looks through one select material at the lamp in its first slot, so "chosen" is judged by
      // what it shows. A level that is not stored counts as 1.
      if (material->GetType() == MaterialType::Select)
        material =
            static_cast<BaseMaterial*>(material->GetDataInstance()->GetLink(FIRST, document, NodeType::Material));
      bool const isLamp = material->GetType() == MaterialType::Light;
      return isLamp ? material->GetDataInstance()->GetFloat(LightMaterialParameter::Emission.level, 1) : 0;
    };
    for (auto const& [name, level] : levels) EXPECT_EQ(getLevel(name), level) << name;
    // Where nothing was changed there may be no step to undo, and the second check is left out.
    // After an undo the lamps are all at 1 again.
    if (!document->Undo()) continue;
    for (auto const& [name, level] : levels) EXPECT_EQ(getLevel(name), name == "plain" ? 0 : 1) << name << " undone";
  }
}

// So does the render settings' sky.
TEST_F(LightMix, BakingALampLeavesTheEnvironmentThatShowsItsMaterial) {
  // The ball is the only object that wears the lamp, so only the link from the render settings is
  // a reason not to change the material in place.
  open(
      "", 1,
      R"({ "type": 5103, "id": "cam" }, { "type": 5160, "id": "ball", "tags": [{ "type": 5616, "material": "lamp" }] })",
      R"("materials": [{ "type": 1035372, "id": "lamp" }], )");
  BaseMaterial* const lamp = document->GetFirstMaterial();
  RenderVP::find(document)->GetDataInstance()->SetLink(RenderParameters::EnvironmentMaterial, lamp);
  EXPECT_TRUE(LightMixBaker(*document, {1, 1, 1}, 4).bake({document->FindObject("ball")}));
  // The material that the environment shows keeps its level of 1, although the ball was baked with
  // 4.
  EXPECT_EQ(lamp->GetDataInstance()->GetFloat(LightMaterialParameter::Emission.level, 1), 1);
}

TEST_F(LightMix, SaysWhichColorsCannotBeBaked) {
  // The strengths start at 2, so that baking 0.5 has to leave exactly 1 in each of them.
  open("", 1, R"({ "type": 5103, "id": "cam" },
      { "type": 1032153, "name": "physical sun", "params": { "7010": true, "7004": 2.0 } },
      { "type": 1053478, "name": "physical sky", "params": { "21001": 1, "21010": 2.0 } },
      { "type": 5105, "name": "tagged sky", "tags": [{ "type": 1032101, "params": { "5020": 2.0 } }] },
      { "type": 1053478, "name": "plain sky", "params": { "21001": 0, "21010": 2.0 } })");
  // Throws away the lines of before, so that those collected in the loop belong to the bakes.
  takeLines();
  LightMixBaker baker(*document, {1, 0.5f, 0}, 0.5f);
  // Starts behind the camera, which is the first object.
  for (BaseObject* object = document->GetFirstObject()->GetNext(); object; object = object->GetNext()) {
    SCOPED_TRACE(object->GetName().ToUtf8());
    // The bake succeeds even if the colour cannot be taken over, as the intensity still can.
    EXPECT_TRUE(baker.bake({object}));
    std::string said;
    for (std::string const& line : takeLines()) said += line;
    // The log must name an object exactly if its colour could not be baked. The plain sky can take
    // the colour and so must not be mentioned.
    EXPECT_EQ(said.find(object->GetName().ToUtf8()) != said.npos, object->GetName() != "plain sky") << said;
    BaseTag* const tag = object->GetFirstTag();
    BaseList2D& holder = tag ? static_cast<BaseList2D&>(*tag) : *object;
    // The strength is kept in the tag if there is one, else in the object, and the sun has another
    // parameter for it than the sky.
    Int32 const level = tag                                    ? SkyParameter::Multiplier
                        : object->GetType() == ObjectType::Sun ? SunParameter::Intensity
                                                               : SkyObjectParameter::Intensity;
    EXPECT_EQ(holder.GetDataInstance()->GetFloat(level), 1);
  }
}
