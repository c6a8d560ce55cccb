// Textures in materials of others show what their shaders say, whether they are converted for a render or for good.
#include "PictureTest.h"
#include "conversion/scene/SceneConverter.h"

namespace Kestal::Nubrix {

namespace {

// The first shader is the material's texture. `@` becomes the number of the card.
struct Texture {
  // `shaders` is a list of JSON objects separated by commas. Further shaders add a letter to the
  // sign, so in card 3 "@" becomes "s3" and "@a" becomes "s3a".
  char const *name, *shaders;
  // What the card has to show on average, both before and after the conversion.
  Rgb mean;
};
// The place in this table decides the place of the card in the picture. Many means can be worked
// out by hand: "host's blend" takes a quarter of a white shader and three quarters of 0.4, 0, 0,
// which makes 0.25 + 0.75 * 0.4 = 0.55 for red and 0.25 for the others. The checker has equal
// shares of 1, 0, 0 and white, hence 1, 0.5, 0.5.
Texture const TEXTURES[] = {
    {"checker", R"({"id": "@", "type": 1026701, "params": {"1000": 47, "245515359": [1, 0, 0]}})", {1, 0.5, 0.5}},
    {"corrected colour",
     R"({"id": "@", "type": 1026701, "params": {"1000": 7, "76800061": [0.2, 0.4, 0.6], "76800066": 0.1}})",
     {0.3, 0.5, 0.7}},
    {"corrected checker",
     R"({"id": "@", "type": 1026701, "params": {"1000": 7, "76821548": {"link": "@a"}, "76800063": 0.25}},
        {"id": "@a", "type": 1026701, "params":
          {"1000": 47, "245515359": [0.2, 0.2, 0.2], "245515360": [0.6, 0.6, 0.6]}})",
     {0.35, 0.35, 0.35}},
    {"falloff",
     R"({"id": "@", "type": 1026701, "params": {"1000": 27, "223109425": [0.8, 0.4, 0.2]}})",
     {0.8, 0.4, 0.2}},
    {"layers",
     R"({"id": "@", "type": 1026701, "params": {"1000": 40, "72354585": {"link": "@a"}, "72354685": 6, "9000": 0.5,
          "72354586": {"link": "@b"}}},
        {"id": "@a", "type": 1026701, "params": {"1000": 7, "76800061": [0.5, 0.5, 0.5]}},
        {"id": "@b", "type": 5832, "params": {"1000": [0.8, 0.6, 0.4]}})",
     {0.6, 0.45, 0.3}},
    {"bitmap",
     R"({"id": "@", "type": 1026701, "params": {"1000": 10, "4999": {"file": "quarters.png"}}})",
     {0.337, 0.279, 0.189}},
    {"bitmap of numbers",
     R"({"id": "@", "type": 1026701, "params": {"1000": 10, "4999": {"file": "quarters.png"}, "89981968": 0}})",
     {0.5, 0.48, 0.363}},
    {"filtered bitmap",
     R"({"id": "@", "type": 1026701, "params": {"1000": 10, "4999": {"file": "quarters.png"}, "107820121": true,
          "107820117": 10}})",
     {0.414, 0.414, 0.414}},
    {"other bitmap, darker",
     R"({"id": "@", "type": 1037364, "params": {"4999": {"file": "quarters.png"}, "13013": -1}})",
     {0.168, 0.14, 0.0945}},
    {"other bitmap, corrected",
     R"({"id": "@", "type": 1037364, "params": {"4999": {"file": "quarters.png"}, "9001": true, "3004": 0.1}})",
     {0.437, 0.379, 0.289}},
    {"host's blend",
     R"({"id": "@", "type": 1011109, "params": {"1002": 0.25, "1006": {"link": "@a"}, "1008": {"link": "@b"}}},
        {"id": "@a", "type": 5832}, {"id": "@b", "type": 5832, "params": {"1000": [0.4, 0, 0]}})",
     {0.55, 0.25, 0.25}},
    {"host's blend of Tarv's colour",
     R"({"id": "@", "type": 1011109, "params": {"1002": 0.5, "1006": {"link": "@a"}, "1008": {"link": "@b"}}},
        {"id": "@a", "type": 1026701, "params": {"1000": 7, "76800061": [0.2, 0.4, 0.6]}}, {"id": "@b", "type": 5832})",
     {0.6, 0.7, 0.8}},
};

// Cards side by side that glow with their textures.
class ForeignShaders : public PictureTest {
 protected:
  // The picture is divided into cells of 16 by 16 pixels, one for each card. open() places the
  // cards and expectMeans() finds them by the same division.
  static constexpr int CELL = 16, COLUMNS = WIDTH / CELL, ROWS = HEIGHT / CELL;

  // Writes one material and one card for each texture into two growing texts, then joins them with
  // the camera into a scene.
  void open() {
    // A texture more than the picture has cells for stops the build, instead of lying outside the
    // picture.
    static_assert(std::size(TEXTURES) <= COLUMNS * ROWS);
    std::string materials, cards;
    for (int i = 0; i < int(std::size(TEXTURES)); ++i) {
      materials += R"({"id": "m@", "type": 5703, "params": {"2000": false, "2004": false, "2002": true,
          "8002": {"link": "@"}}, "shaders": [)" +
                   std::string(TEXTURES[i].shaders) + "]}, ";
      // The side of a card in units of the scene. Seen from the camera 300 units away it has to
      // fill exactly CELL pixels, so a change of the camera, SIZE or CELL needs a change of the
      // others.
      constexpr int SIZE = 50;
      // The grid is centred on the origin and starts at the upper left. The scene's y points up
      // while rows are counted downwards, so `bottom` shrinks by 50 with each row: card COLUMNS
      // stands right below card 0.
      int const left = (i % COLUMNS - COLUMNS / 2) * SIZE, bottom = (ROWS / 2 - 1 - i / COLUMNS) * SIZE;
      // The points are relative to the lower left corner. The lower edge gets v = 1 and the upper
      // one v = 0, so textures stand upright.
      cards += R"({"type": 5100, "pos": [)" + std::to_string(left) + ", " + std::to_string(bottom) +
               R"(, 0], "points": [[0, 0, 0], [0, 50, 0], [50, 50, 0], [50, 0, 0]], "polygons": [[0, 1, 2, 3]],
          "tags": [{"type": 5671, "uvw": [[[0, 1, 0], [0, 0, 0], [1, 0, 0], [1, 1, 0]]]},
                   {"type": 5616, "params": {"1004": 6}, "material": "m@"}]}, )";
      // Done in every round, so the signs still found are those of the card just added and get its
      // number. The replacement contains no "@", which lets the search come to an end.
      for (std::string* text : {&materials, &cards})
        for (size_t at; (at = text->find('@')) != std::string::npos;) text->replace(at, 1, "s" + std::to_string(i));
    }
    // The path goes in behind the opening quote. The quote is then no longer followed by
    // "quarters", so the same place is not found again.
    for (size_t at; (at = materials.find("\"quarters")) != std::string::npos;) materials.insert(at + 1, FIXTURES "/");
    std::string const json = R"({ "cinema": 1, "settings": {"2101": 1}, "materials": [)" + materials +
                             R"(], "objects": [)" + cards + R"({"id": "cam", "type": 5103, "pos": [0, 0, -300]}],
        "camera": "cam", "render": [{"active": true, "params": {"5300": 1030480},
                                     "videoPosts": [{"type": 1030480, "params": {"2501": 4}}]}]})";
    ::String error;
    document = ParseDocument(json.c_str(), &error);
    ASSERT_TRUE(document) << error.ToUtf8();
  }

  // Of a card; its edges show a little of the next one.
  static Rgb getMean(Picture const& picture, int left, int top) {
    Rgb sum;
    // Leaves out a frame of one pixel, so 14 * 14 = 196 of the 256 pixels count.
    for (int y = top + 1; y < top + CELL - 1; ++y)
      for (int x = left + 1; x < left + CELL - 1; ++x)
        sum = sum + Rgb(picture.at(x, y)[0], picture.at(x, y)[1], picture.at(x, y)[2]);
    return sum * (1.f / ((CELL - 2) * (CELL - 2)));
  }

  // Compares each cell with the table. Cell i is found as open() placed card i, from left to right
  // and then downwards.
  void expectMeans(Picture const& picture) {
    for (int i = 0; i < int(std::size(TEXTURES)); ++i) {
      // The division by COLUMNS comes first and drops the rest: card COLUMNS + 1 has its corner at
      // 16, 16.
      Rgb const mean = getMean(picture, i % COLUMNS * CELL, i / COLUMNS * CELL);
      Rgb const& expected = TEXTURES[i].mean;
      float const difference =
          std::max({std::abs(mean.r - expected.r), std::abs(mean.g - expected.g), std::abs(mean.b - expected.b)});
      // All cards share one picture, so the message names the texture; the check goes on with the
      // remaining cards.
      EXPECT_LT(difference, 0.01f) << TEXTURES[i].name << " shows " << mean.r << " " << mean.g << " " << mean.b;
    }
  }
};

}

// Both pictures are compared with the numbers of the table and not with each other, so an error
// common to both still shows.
TEST_F(ForeignShaders, ShowTheSameBeforeAndAfterConversion) {
  open();
  // A failed ASSERT leaves open() but not the test, which would go on without a document.
  if (HasFatalFailure()) return;
  Picture const before = renderDocument();
  using Type = SceneConverter::ConversionType;
  // Changes the document itself, so the picture of the unconverted materials has to be taken
  // earlier.
  SceneConverter::convertScene(*document, Flags(Type::Materials), {}, false);
  Picture const after = renderDocument();
  if (std::getenv("PICTURE_FOLDER")) save(before, "before"), save(after, "after");
  for (auto const& [name, picture] : {std::pair("before", &before), std::pair("after", &after)}) {
    SCOPED_TRACE(name);
    expectMeans(*picture);
  }
}

}
