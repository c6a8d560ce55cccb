// Hair of the host in whole pictures.
#include "PictureTest.h"

namespace Kestal::Nubrix {

class HairPictures : public PictureTest {
 protected:
  static constexpr int X = WIDTH / 2, Y = HEIGHT / 2;

  // One strand up the middle, 40 pixels long and 8 wide, red at the root and blue at the tip, lit from both sides.
  std::string lights = R"({"type": 5102, "pos": [0, 0, -400]}, {"type": 5102, "pos": [0, 0, 400]})";
  std::string reflections = R"("3109": 0.0, "3119": 1.0)";  // only from inside, where the light takes the colour
  Picture renderStrand(std::string const& material = "", std::string const& tags = "") {
    return render(R"({"id": "fur", "type": 1017730, "params": {"3009": 8.0, "3010": 8.0, )" + reflections + R"(,
                      "3139": {"custom": 1000481, "data": [[0, [1,0,0]], [1, [0,0,1]]]})" +
                      material + R"(}}, {"id": "green", "type": 1039479, "params": {"22061": [0, 1, 0]}})",
                  R"({"id": "camera", "type": 5103, "pos": [0, 0, -500], "params": {"1001": 1, "1000": 10.6666666667}},
                     )" +
                      lights + R"(,
                     {"type": 1017305, "pos": [0, -20, 0], "params": {"990001": 1, "990003": 40.0},
                      "tags": [{"type": 1017729, "params": {"1000": {"link": "fur"}}})" +
                      tags + "]}",
                  64);
  }
};

TEST_F(HairPictures, ShowTheStrandWhereTheHostHasIt) {
  Picture const picture = renderStrand();
  float width = 0, middle = 0, length = 0, height = 0;
  for (int x = 0; x < WIDTH; ++x) {
    width += picture.at(x, Y)[3];
    middle += picture.at(x, Y)[3] * (float(x) + 0.5f);
  }
  for (int y = 0; y < HEIGHT; ++y) {
    length += picture.at(X, y)[3];
    height += picture.at(X, y)[3] * (float(y) + 0.5f);
  }
  EXPECT_NEAR(width, 8, 0.1);
  EXPECT_NEAR(middle / width, X, 0.1);
  EXPECT_NEAR(length, 48, 0.3) << "with its round ends";
  EXPECT_NEAR(height / length, Y, 0.3);
  float const *root = picture.at(X, Y + 15), *tip = picture.at(X, Y - 15);
  EXPECT_GT(root[0], 3 * root[2]);
  EXPECT_GT(tip[2], 3 * tip[0]);
}

TEST_F(HairPictures, LetThroughWhatTheHostsMaterialSays) {
  Picture const picture =
      renderStrand(R"(, "1516": true, "3140": {"custom": 1000481, "data": [[0, [0,0,0]], [1, [1,1,1]]]})");
  EXPECT_NEAR(picture.at(X, Y + 10)[3], 0.75, 0.1);
  EXPECT_NEAR(picture.at(X, Y)[3], 0.5, 0.1);
  EXPECT_NEAR(picture.at(X, Y - 10)[3], 0.25, 0.1);
}

// A fibre reflects light from beside it into all directions around it, and light from above downwards.
TEST_F(HairPictures, ReflectAcrossTheStrand) {
  reflections = R"("3109": 1.0, "3113": 1.0, "3119": 0.0)";
  auto getLight = [&](char const* light) {
    lights = light;
    return renderStrand().at(X, Y)[1];
  };
  float const beside = getLight(R"({"type": 5102, "pos": [-300, 0, -300]})");
  EXPECT_GT(beside, 0.001f);
  EXPECT_LT(getLight(R"({"type": 5102, "pos": [0, 300, -300]})"), 0.1f * beside);
}

// The strands are generated where the hair object stands, although nothing is seen there.
TEST_F(HairPictures, ShowInstancesOfHiddenHair) {
  Picture const picture =
      render(R"({"id": "fur", "type": 1017730, "params": {"3009": 8.0, "3010": 8.0}})",
             R"({"id": "camera", "type": 5103, "pos": [0, 0, -500], "params": {"1001": 1, "1000": 10.6666666667}},
                {"type": 5140, "renderMode": 1, "children": [
                  {"id": "hair", "type": 1017305, "pos": [-30, -20, 0], "params": {"990001": 1, "990003": 40.0},
                   "tags": [{"type": 1017729, "params": {"1000": {"link": "fur"}}}]}]},
                {"type": 5126, "pos": [0, -20, 0], "params": {"1001": {"link": "hair"}, "1002": 1}},
                {"type": 5126, "pos": [30, -20, 0], "params": {"1001": {"link": "hair"}, "1002": 1}})",
             8);
  EXPECT_EQ(picture.at(X - 30, Y)[3], 0);
  EXPECT_NEAR(picture.at(X, Y)[3], 1, 1e-3);
  EXPECT_NEAR(picture.at(X + 30, Y)[3], 1, 1e-3);
}

TEST_F(HairPictures, ShowTheRenderersOwnMaterialFirst) {
  for (char const* tags : {R"(, {"type": 5616, "material": "green"})",
                           R"(, {"type": 5616, "material": "green"}, {"type": 5616, "material": "fur"})"}) {
    Picture const picture = renderStrand("", tags);
    float const* const color = picture.at(X, Y);
    EXPECT_GT(color[1], 0.001f) << tags;
    EXPECT_GT(color[1], 10 * std::max(color[0], color[2])) << tags;
  }
}

}
