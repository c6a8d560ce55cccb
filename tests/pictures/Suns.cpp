// Suns, skies and cameras of other renderers show the same before and after a conversion.
#include "PictureTest.h"
#include "conversion/scene/SceneConverter.h"

namespace Kestal::Nubrix {

namespace {

class ForeignSuns : public PictureTest {
 protected:
  void open(std::string const& objects, std::string const& settings = "") {
    std::string const json = R"({ "cinema": 1, "settings": {"2101": 1},
      "materials": [ {"id": "white", "type": 1032100, "params": {"4300": [0.8, 0.8, 0.8]}} ],
      "objects": [
        {"type": 5168, "params": {"1230": 3000.0, "1231": 3000.0}, "tags": [{"type": 5616, "material": "white"}]}, )" +
                             objects + R"(],
      "render": [ {"active": true, "params": {"5300": 1030480},
                   "videoPosts": [{"type": 1030480, "params": {)" +
                             settings + R"("2501": 16}}]} ], "camera": "camera" })";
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
      for (bool const isConverted : {false, true}) {
        SCOPED_TRACE(isConverted);
        if (isConverted) convert();
        Picture const picture = renderDocument();
        if (std::getenv("PICTURE_FOLDER")) save(picture, isConverted ? "converted" : "shown");
        float const lit = getLight(picture, -x * reach, -z * reach);
        EXPECT_GT(lit, 0.01f);
        EXPECT_LT(getLight(picture, x * reach, z * reach), 0.1f * lit);
        EXPECT_GT(getLight(picture, -z * reach, x * reach), 0.9f * lit);
        EXPECT_GT(getLight(picture, z * reach, -x * reach), 0.9f * lit);
      }
    }
}

}
