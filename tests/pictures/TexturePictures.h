/*
 * Renders a shader on an object and measures the resulting picture. A test can take the JSON of a
 * folded screen from makeScreen and hand it to renderShader, which wraps it in a document whose
 * material "m" holds the shader; the screen's texture tag refers to that id. The pictures then go
 * to countMoved, which compares two of them, or to countColors, which judges one alone.
 */
#pragma once

#include <set>

#include "PictureTest.h"

namespace Kestal::Nubrix {

// A folded screen with two sets of coordinates; `tag` belongs to its texture tag, which takes the set behind it.
inline std::string makeScreen(std::string const& tag, bool usesSecondSet = false) {
  // The given tag members follow a comma, so there should be at least one, without a comma at the
  // end.
  std::string const texture = R"({"type": 5616, "material": "m", )" + tag + "}, ";
  // Here u runs from left to right and v from top to bottom, going on across the fold at u = 0.5.
  // The second set is turned by a quarter: u runs upwards and v from left to right, so a picture
  // shows which set was used.
  std::string const first = R"({"type": 5671, "uvw": [[[0, 1, 0], [0, 0, 0], [0.5, 0, 0], [0.5, 1, 0]],
                                                      [[0.5, 1, 0], [0.5, 0, 0], [1, 0, 0], [1, 1, 0]]]})";
  std::string const second = R"({"type": 5671, "uvw": [[[0, 0, 0], [1, 0, 0], [1, 0.5, 0], [0, 0.5, 0]],
                                                       [[0, 0.5, 0], [1, 0.5, 0], [1, 1, 0], [0, 1, 0]]]})";
  return R"({"type": 5100, "points": [[-120, -75, 0], [-120, 75, 0], [0, 75, -60], [0, -75, -60], [120, 75, 20], [120, -75, 20]],
             "polygons": [[0, 1, 2, 3], [3, 2, 4, 5]], "tags": [)" +
         (usesSecondSet ? first + ", " + texture + second : texture + first + ", " + second) + "]}";
}

class TexturePictures : public PictureTest {
 protected:
  // Ends with a key that has no value yet; renderShader completes it with the link to the shader.
  // Any other text passed as the use must end the same way.
  static constexpr char const* GLOWING = R"("4101": false, "4105": true, "4702": )";

  // `use` is the parameter of the objects' material that takes the shader, after others.
  Picture renderShader(std::string const& shader, std::string const& object, int passes = 16,
                       std::string const& use = GLOWING) {
    std::string const json = R"({ "cinema": 1, "materials": [ {"id": "m", "type": 1032100, "name": "wall",
        "params": {)" + use + R"({"link": "image"}}, "shaders": [{"id": "image", )" +
                             shader + "}]} ], \"objects\": [ " + object + R"(,
        {"id": "projector", "type": 5103, "pos": [150, 50, -400], "rot": [0.3, -0.1, 0]},
        {"id": "cam", "type": 5103, "pos": [0, 0, -300]} ],
      "render": [ {"active": true, "params": {"5300": 1030480},
                   "videoPosts": [{"type": 1030480, "params": {"2501": )" +
                             std::to_string(passes) + R"(}}]} ], "camera": "cam" })";
    BaseList2D::Free(document);
    ::String error;
    document = ParseDocument(json.c_str(), &error);
    // ASSERT_TRUE needs a function without a return value, so a failed parse is recorded here and
    // a default Picture returned.
    EXPECT_TRUE(document) << error.ToUtf8();
    return document ? renderDocument() : Picture();
  }

  // How many pixels of one picture show what is nowhere around them in the other.
  static int countMoved(Picture const& a, Picture const& b) {
    int count = 0;
    // The outermost pixels are left out because they lack a full ring of neighbours.
    for (int y = 1; y < HEIGHT - 1; ++y)
      for (int x = 1; x < WIDTH - 1; ++x) {
        bool isAround = true;
        for (int c = 0; c < 3; ++c) {
          float low = INFINITY, high = -INFINITY;
          for (int dy = -1; dy <= 1; ++dy)
            for (int dx = -1; dx <= 1; ++dx) {
              low = std::min(low, b.at(x + dx, y + dy)[c]);
              high = std::max(high, b.at(x + dx, y + dy)[c]);
            }
          // Each channel is judged by itself. With neighbours from 0.3 to 0.5, values between 0.28
          // and 0.52 pass and 0.6 counts as moved, so an edge shifted by one pixel is forgiven.
          isAround &= a.at(x, y)[c] > low - 0.02f && a.at(x, y)[c] < high + 0.02f;
        }
        count += !isAround;
      }
    return count;
  }
  static int countColors(Picture const& picture) {
    std::set<std::array<int, 3>> colors;
    // Colours are told apart in steps of 0.05, so that slight noise adds few: 0.52 and 0.54 both
    // become 10, while 0.56 becomes 11. The fourth value of a pixel is ignored.
    for (int i = 0; i < WIDTH * HEIGHT; ++i)
      colors.insert(
          {int(picture.light[4 * i] * 20), int(picture.light[4 * i + 1] * 20), int(picture.light[4 * i + 2] * 20)});
    return int(colors.size());
  }
};

}
