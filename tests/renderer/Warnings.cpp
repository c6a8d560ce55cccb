// Renders that go well, but not to the picture that their user expects, say why; others say nothing.
#include "RenderTest.h"

namespace {

// Renders tiny scenes and compares the renderer's messages with the expected ones. renderBall()
// assembles a document from pieces of JSON and renders frame 0; renderFrame() renders the same
// document again at another time. Just those lines count that start with an entry of heard, so a
// test for other messages replaces that list before it renders. Text in renderer goes into the
// parameters of the video post.
class Warnings : public RenderTest {
 protected:
  // What a small render of a ball says, beside the members of the document given.
  std::string renderBall(std::string const& objects, std::string const& materials = "",
                         std::string const& settings = "", std::string const& hooks = "") {
    BaseDocument::Free(document);
    String error;
    // The pieces are pasted in as text. Objects, settings and renderer follow existing members and
    // must begin with a comma; materials and hooks fill lists of their own and must not.
    document =
        ParseDocument((R"({ "cinema": 1, "camera": "cam", "materials": [)" + materials + R"(], "hooks": [)" + hooks +
                       R"(], "objects": [{ "type": 5103, "id": "cam", "pos": [0, 0, -300] },
                                  { "type": 5160, "id": "ball" })" +
                       objects + R"(], "render": [{ "params": { "5300": 1030480, "5200": true })" + settings +
                       R"(, "videoPosts": [{ "type": 1030480, "params": { "2501": 1)" + renderer + R"( } }] }] })")
                          .c_str(),
                      &error);
    // The previous document is freed already and this one is null, so the test cannot go on.
    if (!document) throw std::runtime_error(error.ToUtf8());
    return renderFrame(0);
  }
  std::string renderFrame(Int32 frame) {
    document->SetTime(BaseTime(frame, 25));
    // Brings the scene to the new time before it is rendered; frame 2 is at 2 / 25 = 0.08 s.
    document->ExecutePasses(nullptr, true, true, true, BUILDFLAGS(0));
    // Discards the lines written so far, so that the loop below sees those of this render alone.
    takeLines();
    AutoAlloc<MultipassBitmap> bitmap(16, 12, ColourMode::RgbaFloat);
    EXPECT_EQ(render(bitmap), RenderResult::Ok);
    std::string said;
    // A line is added once for each beginning it matches, so the entries of heard should not be
    // prefixes of one another.
    for (std::string const& line : takeLines())
      for (char const* beginning : heard)
        if (line.starts_with(beginning)) said += line + "\n";
    return said;
  }
  std::string renderer;  // more of its parameters
  std::vector<char const*> heard{"The picture is black", "Translucency needs", "The render passes are not saved"};
};

constexpr char LAMP[] = R"(, { "type": 1032104, "pos": [0, 0, -280] })";
constexpr char PASSES[] = R"({ "type": 1037467, "params": { "10000": true },
    "lists": { "CMultipass": [{ "type": 1033780, "params": { "10101": 12 } }] } })";

}

TEST_F(Warnings, SceneWithoutLight) {
  EXPECT_EQ(renderBall(""), "The picture is black, since the scene has no light: add a lamp, a sun or a sky\n");

  // Adds a second, smaller ball that wears the material, closer to the camera than the first.
  auto const onBall = [](char const* material) {
    return std::string(R"(, { "type": 5160, "pos": [0, 0, -200], "params": { "1110": 20 },
                             "tags": [{ "type": 5616, "material": ")") +
           material + "\" }] }";
  };
  constexpr char MATERIALS[] = R"(
      { "id": "glow", "type": 1032100, "params": { "4101": false, "4105": true, "4701": [1, 1, 1] } },
      { "id": "light", "type": 1035372 },
      { "id": "fire", "type": 1035373, "params": { "15310": [1, 0.5, 0.1], "15320": 10.0 } })";
  // None of these may bring a message. A lamp whose two values are 0 still counts as a light.
  struct {
    char const* name;
    std::string objects;
  } const lit[] = {
      {"lamp", LAMP},
      {"lamp that is dark now", R"(, { "type": 1032104, "params": { "6125": 0.0, "6127": 0.0 } })"},
      {"sun", R"(, { "type": 1032153 })"},
      {"sky", R"(, { "type": 1053478 })"},
      {"the host's light", R"(, { "type": 5102, "pos": [0, 0, -280] })"},
      {"the host's sky", R"(, { "type": 5105, "tags": [{ "type": 5616, "material": "glow" }] })"},
      {"emission", onBall("glow")},
      {"light material", onBall("light")},
      {"glowing volume", onBall("fire")},
  };
  for (auto const& [name, objects] : lit) {
    SCOPED_TRACE(name);
    EXPECT_EQ(renderBall(objects, MATERIALS), "");
  }
}

// Only what nobody can see is worth a word: nearly all of the picture in white or in black.
TEST_F(Warnings, WrongExposure) {
  heard = {"Nearly all of the picture is"};
  auto const renderWall = [&](char const* glow) {
    // The box stands at z = -200, between the camera at -300 and the ball at 0, and is 2000 wide
    // and high. So its glow decides the colour of nearly the whole picture.
    return renderBall(R"(, { "type": 5159, "pos": [0, 0, -200], "params": { "1100": [2000, 2000, 10] },
                             "tags": [{ "type": 5616, "material": "glow" }] })",
                      std::string(R"({ "id": "glow", "type": 1032100, "params": { "4101": false, "4105": true,
                                       "4701": )") +
                          glow + " } }");
  };
  EXPECT_NE(renderWall("[1, 1, 1]").find("white"), std::string::npos);
  // Middle grey lies between the two limits and must stay without a message.
  EXPECT_EQ(renderWall("[0.5, 0.5, 0.5]"), "");
  EXPECT_NE(renderWall("[0.001, 0.001, 0.001]").find("black"), std::string::npos);
}

// Most of a picture in white may be meant so, unless daylight makes them.
TEST_F(Warnings, WhiteDaylight) {
  // The stronger message is listened for too, so the tests that expect silence would catch either.
  heard = {"Much of the picture is white", "Nearly all of the picture is"};
  auto const render = [&](char const* light, char const* exposure = "0.0") {
    // The exposure is pasted as text, so the argument can carry a further parameter behind the
    // number, as the last call does.
    renderer = std::string(R"(, "2603": )") + exposure;
    // Centred at 980 and 2000 wide, the box reaches from x = -20 to 1980. That leaves part of the
    // left side free, so much of the picture is white but not nearly all.
    return renderBall(std::string(R"(, { "type": 5159, "pos": [980, 0, -200], "params": { "1100": [2000, 2000, 10] },
                                         "tags": [{ "type": 5616, "material": "glow" }] })") +
                          light,
                      R"({ "id": "glow", "type": 1035372, "params": { "14110": 1000.0 } })");
  };
  // This sky gives no light, yet its presence is enough for the white to be put down to daylight.
  constexpr char BLACK_SKY[] = R"(, { "type": 1053478, "params": { "21010": 0.0 } })";
  EXPECT_EQ(render(""), "");
  EXPECT_TRUE(render(BLACK_SKY).starts_with("Much of the picture is white: daylight needs a lower \"Exposure\""));
  // A lowered exposure silences the message even though the scene is the same.
  EXPECT_EQ(render(BLACK_SKY, "-4.5"), "");
  EXPECT_EQ(render(BLACK_SKY, R"(0.0, "2620": true)"), "") << "a photographer's exposure has other numbers";
}

// The host's program renders a film as single frames.
TEST_F(Warnings, FilmsSayItOnce) {
  std::string const said = renderBall("", "", "", PASSES);
  // Two lines are expected: the scene has no light, and its render passes are not saved.
  EXPECT_EQ(std::count(said.begin(), said.end(), '\n'), 2) << said;
  EXPECT_EQ(renderFrame(1), "");
  EXPECT_EQ(renderFrame(2), "");
  // Going back to frame 0 counts as a new film, so both messages return. The order of these calls
  // matters.
  EXPECT_EQ(renderFrame(0), said);
}

TEST_F(Warnings, TranslucencyOfSolidThings) {
  // Both materials are in the document, and the second argument chooses which one the object
  // wears.
  auto const render = [&](char const* parameters, char const* material = "leaf") {
    return renderBall(
        std::string(LAMP) + R"(, { "type": 5168, "tags": [{ "type": 5616, "material": ")" + material + "\" }] }",
        std::string(R"({ "id": "plain", "type": 1032100 },
                          { "id": "leaf", "name": "Leaf", "type": 1056306, "params": { "20102": 1)") +
            parameters + " } }");
  };
  // The message needs translucency (20013) without the thin wall (20313) and names the material it
  // concerns.
  EXPECT_EQ(render(R"(, "20013": true)"),
            "Translucency needs \"Thin wall\". Without it no light comes through \"Leaf\"\n");
  EXPECT_EQ(render(R"(, "20013": true, "20313": true)"), "");
  EXPECT_EQ(render(""), "");
  EXPECT_EQ(render(R"(, "20013": true)", "plain"), "");  // nothing wears it
}

TEST_F(Warnings, ReliefThatACameraProjectsOntoInstances) {
  heard = {"Render instances have"};
  // The wall wears a relief material projected through the camera, and the copy is an instance
  // linked to that wall.
  auto const render = [&](int projection, int mode) {
    return renderBall(std::string(LAMP) + R"(,
        { "type": 5168, "id": "wall", "tags": [{ "type": 5616, "material": "relief", "params": { "1017": { "link": "cam" },
          "1004": )" + std::to_string(projection) +
                          R"( } }] }, { "type": 5126, "id": "copy", "pos": [0, 50, 0], "params": {
          "1001": { "link": "wall" }, "1002": )" +
                          std::to_string(mode) + " } }",
                      R"({ "id": "relief", "type": 1032100, "params": { "4106": true, "4801": 5.0 } })");
  };
  constexpr int BY_CAMERA = 8, FLAT = 2;
  // Camera projection and mode 1 must come together for the message, which has to name the
  // instance. The next two calls change one of them each and expect silence.
  EXPECT_NE(render(BY_CAMERA, 1).find("\"copy\""), std::string::npos);
  EXPECT_EQ(render(BY_CAMERA, 0), "") << "a plain instance has a mesh of its own";
  EXPECT_EQ(render(FLAT, 1), "");
}

TEST_F(Warnings, PassesThatAreNotSaved) {
  auto const render = [&](char const* layers, char const* hooks = PASSES) {
    // The layers fill the host's multipass list, while the hook asks for the render passes.
    return renderBall(LAMP, "", std::string(R"(, "multipass": [)") + layers + "]", hooks);
  };
  std::string const warning =
      "The render passes are not saved: the host's list of layers lacks \"Post Effects\", which stands for all of "
      "them\n";
  EXPECT_EQ(render(""), warning);
  // Some other layer in the list does not help; adding the entry with 12 does.
  EXPECT_EQ(render(R"({ "params": { "1000": 1 } })"), warning);
  EXPECT_EQ(render(R"({ "params": { "1000": 1 } }, { "params": { "1000": 12 } })"), "");
  // Without the hook there are no render passes to lose, so even an empty list is fine.
  EXPECT_EQ(render("", ""), "");
}
