// Materials that make objects lamps or clouds, measured by the light and the shadows that they cast.
#include "PictureTest.h"

namespace Kestal::Nubrix {

// The tests compare renderings with each other or with values worked out by hand, so they need no
// stored pictures.
class ShiningMaterials : public PictureTest {
 protected:
  // The mean of the green channel, which is the second of four values per pixel.
  static float getMean(Picture const& picture) {
    float sum = 0;
    for (int i = 0; i < WIDTH * HEIGHT; ++i) sum += picture.light[4 * i + 1] / (WIDTH * HEIGHT);
    return sum;
  }
};

TEST_F(ShiningMaterials, PlanesLightLikeLightObjects) {
  // The camera hangs at height 190 and looks straight down, while the lamps are at 200. They are
  // therefore behind it, and the picture holds nothing but their light on the floor.
  auto const renderBelow = [&](std::string const& switches, std::string const& lamp) {
    return getMean(render(
        R"({"id": "lamp", "type": 1035372, "params": {"14110": 5.0)" + switches + "}}",
        R"({"type": 5168, "params": {"1230": 900.0, "1231": 900.0}, "tags": [{"type": 5616, "material": "white"}]},
         {"id": "camera", "type": 5103, "pos": [0, 190, 0], "rot": [0, -1.5707963267948966, 0]}, )" +
            lamp,
        64));
  };
  std::string const plane = R"({"type": 5168, "pos": [0, 200, 0], "params": {"1230": 160.0, "1231": 100.0, "1300": 3},
                                "tags": [{"type": 5616, "material": "lamp"}]})";
  // The light object has the place, the size of 160 by 100 and the strength of 5 that the plane
  // has, so both should light the floor alike.
  float const expected = renderBelow("", R"({"type": 1032104, "pos": [0, 200, 0], "rot": [0, -1.5707963267948966, 0],
                          "params": {"6032": 160.0, "6033": 100.0, "6125": 5.0}})");
  EXPECT_GT(expected, 0.1f);
  EXPECT_NEAR(renderBelow("", plane), expected, 0.01f * expected);
  EXPECT_NEAR(renderBelow(R"(, "14122": false)", plane), expected, 0.01f * expected) << "without its surface";
  // Exactly zero, as nothing else in the scene gives light.
  EXPECT_EQ(renderBelow(R"(, "14123": false)", plane), 0) << "that only glows";
}

// Panes of 100, 50 and 0 % opacity, side by side.
TEST_F(ShiningMaterials, OpacityDimsWhatGlowsOnce) {
  std::string materials, panes;
  // The opacity is 1 - 0.5 * i, and the panes are centred at x = -100, 0 and 100.
  for (int i : {0, 1, 2}) {
    std::string const id = "\"pane" + std::to_string(i) + "\"";
    materials += (i ? ", " : "") + std::string(R"({"id": )") + id +
                 R"(, "type": 1035372, "params": {"14110": 0.8, "14002": true, "14203": )" +
                 std::to_string(1 - 0.5 * i) + "}}";
    panes += R"({"type": 5168, "pos": [)" + std::to_string(100 * i - 100) +
             R"(, 0, 0], "params": {"1230": 90.0, "1231": 90.0, "1300": 5}, "tags": [{"type": 5616, "material": )" +
             id + "}]}, ";
  }
  Picture const picture = render(materials, panes + R"({"id": "camera", "type": 5103, "pos": [0, 0, -300]})", 64);
  auto const get = [&](int x) { return picture.at(WIDTH / 2 + x, HEIGHT / 2)[1]; };
  EXPECT_NEAR(get(-30), 0.8f, 0.01f);
  // 0.8 * 0.5 = 0.4. If the opacity were applied twice, 0.2 would come out.
  EXPECT_NEAR(get(0), 0.4f, 0.01f);
  EXPECT_EQ(get(30), 0);
}

// A wall in the light of a distant lamp, behind a cube whose texture lets more light pass with every step on its way.
TEST_F(ShiningMaterials, VolumesCastTheShadowOfTheirTextures) {
  std::string const mist = R"({"id": "mist", "type": 1035373,
      "params": {"15111": {"link": "ramp"}, "15120": 100.0, "15410": 1, "15420": 4.0},
      "shaders": [{"id": "ramp", "type": 5833, "params": {"1000": {"file": ")" FIXTURES R"(/ramp.png"}}}]})";
  // The lamp is at x = -3000 and the wall at 400, so the light passes along x through the cube at
  // the origin. The camera stands beyond the cube at x = 150 and looks past it at the wall.
  std::string const wall = R"({"type": 1032104, "pos": [-3000, 0, 0], "rot": [-1.5707963267948966, 0, 0],
       "params": {"6032": 200.0, "6033": 200.0, "6125": 200.0}},
      {"type": 5168, "pos": [400, 0, 0], "params": {"1230": 500.0, "1231": 500.0, "1300": 1},
       "tags": [{"type": 5616, "material": "white"}]},
      {"id": "camera", "type": 5103, "pos": [150, 0, -250], "rot": [-0.7853981633974483, 0, 0],
       "params": {"500": 400.0}})";
  std::string const cube =
      R"(, {"type": 5159, "params": {"1100": [100, 100, 100]}, "tags": [{"type": 5616, "material": "mist"}]})";
  auto const renderWall = [&](std::string const& objects) {
    return render(mist, wall + objects, 24).getBlock(WIDTH / BLOCK / 2, HEIGHT / BLOCK / 2).g;
  };
  constexpr int STEPS = 1000;
  double depth = 0;
  // Adds up -log of the texture along the way through the cube, as the sum of 1000 thin slices.
  // Each is taken at its middle, so the first one is at 0.0005 and the logarithm of zero is
  // avoided.
  for (int i = 0; i < STEPS; ++i) depth -= std::log(toLinear((float(i) + 0.5f) / STEPS)) / STEPS;
  float const lit = renderWall("");
  EXPECT_GT(lit, 0.05f);
  // Light through a medium falls with the exponential of its depth. Dividing by the wall without
  // the cube cancels the strength of the lamp and the colour of the wall.
  EXPECT_NEAR(renderWall(cube) / lit, std::exp(-depth), 0.003f);
}

}
