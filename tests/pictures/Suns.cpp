// Suns, skies and cameras of other renderers show the same before and after a conversion.
#include "PictureTest.h"
#include "conversion/scene/SceneConverter.h"

namespace Kestal::Nubrix {

namespace {

// Each test describes its scene as JSON, makes it the current document with open and renders it,
// then calls convert and renders again. The order matters: convert works on the document itself,
// so the untouched look can only be had back by another open.
class ForeignSuns : public PictureTest {
 protected:
  // Both arguments are spliced into the JSON as text. The objects follow the white ground in the
  // same array and must bring one with the id "camera", which the document's view refers to. The
  // settings stand before the last render parameter, so unless they are empty they must end with a
  // comma.
  void open(std::string const& objects, std::string const& settings = "") {
    std::string const json = R"({ "cinema": 1, "settings": {"2101": 1},
      "materials": [ {"id": "white", "type": 1032100, "params": {"4300": [0.8, 0.8, 0.8]}} ],
      "objects": [
        {"type": 5168, "params": {"1230": 3000.0, "1231": 3000.0}, "tags": [{"type": 5616, "material": "white"}]}, )" +
                             objects + R"(],
      "render": [ {"active": true, "params": {"5300": 1030480},
                   "videoPosts": [{"type": 1030480, "params": {)" +
                             settings + R"("2501": 16}}]} ], "camera": "camera" })";
    // Tests open scenes in loops, so the former document is freed before the pointer is replaced.
    BaseList2D::Free(document);
    ::String error;
    document = ParseDocument(json.c_str(), &error);
    ASSERT_TRUE(document) << error.ToUtf8();
  }
  void convert() {
    using Type = SceneConverter::ConversionType;
    SceneConverter::convertScene(*document, Flags(Type::Objects) | Type::Materials, {}, true);
  }
};

}

TEST_F(ForeignSuns, ThrowShadowsWhereTheyAreTurned) {
  // A pole seen from above; 1000 units fill the picture's width, and it goes north to its top.
  constexpr double HEIGHT_OF_POLE = 200, PITCH = -0.7, UNIT = WIDTH / 1000.0;
  // Averages green over 3 by 3 pixels around a point of the ground, given in units from the pole.
  // z is subtracted because picture rows count downwards while north is up.
  auto const getLight = [](Picture const& picture, double x, double z) {
    float sum = 0;
    for (int dy = -1; dy <= 1; ++dy)
      for (int dx = -1; dx <= 1; ++dx)
        sum += picture.at(int(WIDTH / 2.0 + x * UNIT) + dx, int(HEIGHT / 2.0 - z * UNIT) + dy)[1] / 9;
    return sum;
  };
  for (char const* const tag : {R"({"type": 5678})", R"({"type": 1020441, "params": {"1095": 2, "1019": false}})"})
    for (double const heading : {0.4, 2.5, -1.9}) {
      SCOPED_TRACE(std::string(tag) + " at " + std::to_string(heading));
      open(R"({"type": 5170, "pos": [0, 100, 0], "params": {"5000": 25.0, "5005": 200.0},
               "tags": [{"type": 5616, "material": "white"}]},
              {"type": 5102, "rot": [)" +
           std::to_string(heading) + ", " + std::to_string(PITCH) + R"(, 0], "tags": [)" + tag + R"(]},
              {"id": "camera", "type": 5103, "pos": [0, 1000, 0], "rot": [0, -1.5707963267948966, 0]})");
      // A light without a turn shines north.
      double const reach = 0.7 * HEIGHT_OF_POLE / std::tan(-PITCH), x = -std::sin(heading), z = std::cos(heading);
      // The untouched picture has to come first, as the second pass converts the same document.
      for (bool const isConverted : {false, true}) {
        SCOPED_TRACE(isConverted);
        if (isConverted) convert();
        Picture const picture = renderDocument();
        if (std::getenv("PICTURE_FOLDER")) save(picture, isConverted ? "converted" : "shown");
        // Light travels along (x, z), so the shadow falls there and the opposite point lies in the
        // sun. At this pitch the shadow is 200 / tan(0.7) = 237 units long; reach is 0.7 of that,
        // 166 units, to stay short of its tip. For a heading of 0.4 the shaded point is about
        // (-65, 153).
        float const lit = getLight(picture, -x * reach, -z * reach);
        EXPECT_GT(lit, 0.01f);
        EXPECT_LT(getLight(picture, x * reach, z * reach), 0.1f * lit);
        // A sun turned wrongly by a quarter would throw the shadow on one of these two points.
        EXPECT_GT(getLight(picture, -z * reach, x * reach), 0.9f * lit);
        EXPECT_GT(getLight(picture, z * reach, -x * reach), 0.9f * lit);
      }
    }
}

// As they are, converted for the render alone, and converted for good.
TEST_F(ForeignSuns, LookTheSameThroughTheirCameras) {
  // Ends inside the light's open list of tags; each case adds its tag and the brackets that close
  // it. The camera's text is left open in the same way for its parameters.
  std::string const ball = R"({"type": 5160, "pos": [0, 100, 0], "tags": [{"type": 5616, "material": "white"}]},
                              {"type": 5102, "rot": [0.8, -0.5, 0], "params": {"90002": 3}, "tags": [)";
  std::string const camera = R"({"id": "camera", "type": 5103, "pos": [0, 150, -500], )";
  struct {
    char const *name, *tag, *camera, *settings;
  } const CASES[] = {
      {"sky", R"({"type": 1020441, "params": {"1095": 2, "1012": 5.0}})", R"("params": {"500": 30.0})",
       R"("2603": -3.0, )"},
      {"sky for reflections alone", R"({"type": 1020441, "params": {"1095": 2, "1027": false, "1028": false}})",
       R"("params": {"500": 30.0})", R"("2603": -3.0, )"},
      {"no sun", R"({"type": 1020441, "params": {"1095": 2, "1011": false}})", R"("params": {"500": 30.0})", ""},
      {"sun by place and time", R"({"type": 5678, "params": {"1001": true, "1006": 9.0}})",
       R"("params": {"500": 30.0})", ""},
      {"exposure and white balance", R"({"type": 5678})", R"("params": {"1311": 4000.0})",
       R"("2603": -1.5, "2604": 3.0, "2615": 1.0, "2601": 9000, )"},
      {"real exposure", R"({"type": 5678})", R"("params": {"1211": 0.5})",
       R"("2620": true, "2302": 8.0, "2303": 500.0, "2305": 100.0, )"},
  };
  for (auto const& test : CASES) {
    SCOPED_TRACE(test.name);
    std::string const objects = ball + test.tag + "]}, " + camera + test.camera + "}";
    open(objects, test.settings);
    Picture const before = renderDocument();
    convert();
    Picture const after = renderDocument();
    // Parsed afresh, since the first document has been converted by now. The added setting is all
    // that differs from the scene of the first picture.
    open(objects, std::string(test.settings) + R"("2925": false, )");
    Picture const forRender = renderDocument();
    if (std::getenv("PICTURE_FOLDER"))
      save(before, test.name), save(after, test.name + std::string(" converted")),
          save(forRender, test.name + std::string(" for render"));
    float mean = 0;
    for (int row = 0; row < HEIGHT / BLOCK; ++row)
      for (int column = 0; column < WIDTH / BLOCK; ++column) {
        Rgb const expected = before.getBlock(column, row);
        mean += expected.getMean() / (HEIGHT / BLOCK * WIDTH / BLOCK);
        for (Rgb const& shown : {after.getBlock(column, row), forRender.getBlock(column, row)}) {
          // The tolerance grows with the light: 0.03 where 0.5 is expected, 0.12 where 5 is. Its
          // fixed part keeps dark blocks from failing over tiny differences.
          EXPECT_NEAR(shown.r, expected.r, 0.02f + 0.02f * expected.r) << column << ", " << row;
          EXPECT_NEAR(shown.b, expected.b, 0.02f + 0.02f * expected.b) << column << ", " << row;
        }
      }
    // Black pictures would agree with each other perfectly, so the scene has to show some light.
    EXPECT_GT(mean, 0.02f);
  }
}

}
