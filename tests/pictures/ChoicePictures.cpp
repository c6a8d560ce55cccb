// Shaders that choose by what they lie on, and normals that lie along their texture.
#include "TexturePictures.h"

namespace Kestal::Nubrix {

using ChoicePictures = TexturePictures;

// Three cards of one object; each has its own texture tag with the same material.
TEST_F(ChoicePictures, MultiCountsTheMaterialsOfAnObject) {
  // Three lists grow side by side; the tags alternate between a selection and a texture limited to
  // it.
  std::string points, polygons, tags;
  for (int i = 0; i < 3; ++i) {
    // The cards reach from -130 to -50, -40 to 40 and 50 to 130, which leaves gaps of 10 units.
    std::string const left = std::to_string(90 * i - 130), right = std::to_string(90 * i - 50), comma = i ? ", " : "";
    // Card i owns the points 4i to 4i + 3, so card 2 starts at 8.
    auto const corner = [&](int k) { return std::to_string(4 * i + k); };
    points += comma + "[" + left + ", -60, 0], [" + left + ", 60, 0], [" + right + ", 60, 0], [" + right + ", -60, 0]";
    polygons += comma + "[" + corner(0) + ", " + corner(1) + ", " + corner(2) + ", " + corner(3) + "]";
    std::string const card = "\"card" + std::to_string(i) + "\"", index = std::to_string(i);
    tags += comma + R"({"type": 5673, "name": )" + card + R"(, "selection": [[)" + index + ", " + index + "]]}, " +
            R"({"type": 5616, "material": "m", "params": {"1006": )" + card + "}}";
  }
  Picture const picture = renderShader(
      R"("type": 1052989, "params": {"25010": 3, "25011": 3, "25100": [1, 0, 0], "25110": [0, 1, 0], "25120": [0, 0, 1]})",
      R"({"type": 5100, "points": [)" + points + R"(], "polygons": [)" + polygons + R"(], "tags": [)" + tags + "]}", 4);
  for (int card = 0; card < 3; ++card) {
    // The cards are sampled at a quarter, half and three quarters of the width. Card i must show
    // channel i alone.
    float const* const color = picture.at(WIDTH / 2 + (card - 1) * WIDTH / 4, HEIGHT / 2);
    for (int i = 0; i < 3; ++i) EXPECT_NEAR(color[i], i == card, 0.01) << card;
  }
  if (std::getenv("PICTURE_FOLDER")) save(picture, "shown");
}

// A card whose normals lean along growing u, with a light at the left.
TEST_F(ChoicePictures, NormalsTurnWithTheirTexture) {
  // Returns the green of the middle block for one mapping; light and relief stay the same, so a
  // change of brightness comes from the direction of the normals.
  auto const measure = [&](std::string const& tag, std::string const& uvw) {
    Picture const picture = renderShader(
        R"("type": 1035405, "params": {"11321": {"link": "lean"}}, "shaders": [{"id": "lean", "type": 5832, "params": {"1000": [1, 0.735, 0.735]}}])",
        R"({"type": 5100, "points": [[-80, -60, 0], [-80, 60, 0], [80, 60, 0], [80, -60, 0]], "polygons": [[0, 1, 2, 3]],
            "tags": [{"type": 5616, "material": "m", )" +
            tag + R"(}, {"type": 5671, "uvw": [)" + uvw + R"(]}]},
          {"type": 1032104, "pos": [-300, 0, -300], "rot": [-0.785, 0, 0], "params": {"6032": 50.0, "6033": 50.0, "6125": 40.0}})",
        16, R"("4108": true, "4850": 1.0, "4851": )");
    return picture.getBlock(WIDTH / BLOCK / 2, HEIGHT / BLOCK / 2).g;
  };
  // The points run from bottom left over the top to bottom right, so the first list has u growing
  // to the right and the second mirrors it.
  std::string const towardsRight = "[[0, 1, 0], [0, 0, 0], [1, 0, 0], [1, 1, 0]]",
                    towardsLeft = "[[1, 1, 0], [1, 0, 0], [0, 0, 0], [0, 1, 0]]";
  std::string const uvw = R"("params": {"1004": 6})";
  float const dark = measure(uvw, towardsRight), bright = measure(uvw, towardsLeft);
  EXPECT_GT(bright, 2 * dark);
  // Another projection has directions of its own, whatever the coordinates of the mesh are.
  auto const project = [](std::string const& x) {
    // A negative length turns the projection's horizontal axis round.
    return R"("matrix": [[0, 0, 0], [)" + x + R"(, 0, 0], [0, 80, 0], [0, 0, 70]], "params": {"1004": 2})";
  };
  // The mesh coordinates are deliberately the opposite of the projection. Were they used, this
  // would come out bright and the next one dark.
  EXPECT_NEAR(measure(project("90"), towardsLeft), dark, 0.05 * bright);
  EXPECT_NEAR(measure(project("-90"), towardsRight), bright, 0.05 * bright);
}

}
