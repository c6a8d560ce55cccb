// Shaders that measure the scene, in pictures whose numbers can be worked out.
#include "TexturePictures.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseShader.h"
#include "cinema/ShaderSampling.h"
#include "cinema/VolumeData.h"

namespace Kestal::Nubrix {

namespace {

// Has no comma at its end, so it has to be the last entry of an object or be followed by one.
constexpr char const* TAG = R"("tags": [{"type": 5616, "material": "m"}])";

// Two quadrangles side by side; their common edge is `inner`.
std::string makePanels(std::string const& left, std::string const& inner, std::string const& right) {
  // Puts the height between x and z: "-400, 600" and "-4000" become "[-400, -4000, 600]". The
  // second part still begins with the comma.
  auto const makeEdge = [](std::string const& xz, std::string const& y) {
    size_t const comma = xz.find(',');
    return "[" + xz.substr(0, comma) + ", " + y + xz.substr(comma) + "]";
  };
  std::string points;
  // Gives two points for each edge, the lower one first: 0 and 1 at the left, 2 and 3 at the
  // common edge, 4 and 5 at the right. Both polygons use 2 and 3, so the wire between them belongs
  // to one shared edge.
  for (std::string const& xz : {left, inner, right})
    points += (points.empty() ? "" : ", ") + makeEdge(xz, "-4000") + ", " + makeEdge(xz, "4000");
  return R"({"type": 5100, "points": [)" + points + R"(], "polygons": [[0, 1, 3, 2], [2, 3, 5, 4]], )" + TAG + "}";
}

}

using MeasuringPictures = TexturePictures;

// One wire crosses each half of the picture: close by on a slanted surface, and ten times as far away.
TEST_F(MeasuringPictures, WiresAreAsWideAsAsked) {
  // For the second surface to be ten times as far, the camera has to be at z = -300. Then -75 /
  // 300 and 750 / 3000 are equal but for the sign, which puts the two inner edges at a quarter and
  // at three quarters of the width.
  std::string const objects =
      makePanels("-400, 600", "-75, 0", "0, -138") + ", " + makePanels("0, 2700", "750, 2700", "6000, 2700");
  std::string const black = R"("11104": [0.0, 0.0, 0.0], )";
  struct {
    char const* name;
    std::string width;
    float near, far;  // pixels; below zero: not to be known
  } const CASES[] = {{"in pixels", R"("11107": 4.0)", 4, 4},
                     {"in the world", R"("11109": true, "11106": false, "11110": 250.0)", -1, 8}};
  for (auto const& test : CASES) {
    Picture const picture = renderShader(R"("type": 1035273, "params": {)" + black + test.width + "}", objects, 64);
    // The surface is black, so the green light of a row adds up to the width of the wire in
    // pixels, with edges counting in part. The 24 columns have room for the widest wire, and the
    // sum is averaged over the rows.
    auto const measure = [&](int middle) {
      float sum = 0;
      for (int y = 0; y < HEIGHT; ++y)
        for (int x = middle - 12; x < middle + 12; ++x) sum += picture.at(x, y)[1];
      return sum / HEIGHT;
    };
    if (std::getenv("PICTURE_FOLDER")) save(picture, test.name);
    EXPECT_NEAR(measure(WIDTH * 3 / 4), test.far, 0.1f) << test.name;
    if (test.near < 0) continue;
    EXPECT_NEAR(measure(WIDTH / 4), test.near, 0.1f) << test.name;
  }
}

// A wall coloured by its distance to a point in front of it.
TEST_F(MeasuringPictures, HostAndRendererShowTheSameDistance) {
  // Both repeat numbers of the scene below, the range of 200 and the point's z of -40, and have to
  // change with them.
  constexpr float FAR = 200, AWAY = 40;
  Picture const picture = renderShader(
      R"("type": 1055348, "params": {"26012": 200.0, "26051": {"custom": 1009290, "data": [["point", 0]]}})",
      std::string(R"({"type": 5100, "points": [[-200, -150, 0], [-200, 150, 0], [200, 150, 0], [200, -150, 0]],
                      "polygons": [[0, 1, 2, 3]], )") +
          TAG + R"(}, {"id": "point", "type": 5103, "pos": [0, 0, -40]})");
  if (std::getenv("PICTURE_FOLDER")) save(picture, "distance");

  BaseShader* const shader = document->GetFirstMaterial()->GetFirstShader();
  // The shader has to be prepared by the host before Sample() is called, and released with
  // FreeRender() afterwards.
  ASSERT_EQ(shader->InitRender(InitRenderStruct(document)), InitRenderResult::Ok);
  VolumeData* vd = VolumeData::Alloc();
  ChannelData channel{};
  channel.vd = vd;
  for (int x = 0; x < WIDTH; x += 7)
    for (int y = 0; y < HEIGHT; y += 7) {
      // The centre of the pixel on the wall, where the picture is 300 units wide; y is turned
      // round because rows are counted downwards.
      vd->position = ::Vector(x + 0.5 - WIDTH / 2, HEIGHT / 2 - y - 0.5, 0) * (300.0 / WIDTH);
      // In the middle of the wall the distance is about 40, which gives 40 / 200 = 0.2.
      float const expected = float((vd->position - ::Vector(0, 0, -AWAY)).GetLength()) / FAR;
      EXPECT_NEAR(shader->Sample(&channel).y, expected, 1e-4f);
      EXPECT_NEAR(picture.at(x, y)[1], expected, 0.002f) << x << ", " << y;
    }
  shader->FreeRender();
  VolumeData::Free(vd);
}

}
