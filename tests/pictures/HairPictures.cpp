// Hair of the host in whole pictures.
#include "PictureTest.h"
#include "cinema/BaseDraw.h"
#include "cinema/HairLibrary.h"

namespace Kestal::Nubrix {

// Tests may change `lights` and `reflections` before they call renderStrand(), which reads them
// anew each time. GoogleTest makes a new fixture for each test, so such changes do not reach the
// next one.
class HairPictures : public PictureTest {
 protected:
  // The pixel at the middle of the picture, through which the strand passes: it starts 20 units
  // below the origin and is 40 long.
  static constexpr int X = WIDTH / 2, Y = HEIGHT / 2;

  // One strand up the middle, 40 pixels long and 8 wide, red at the root and blue at the tip, lit from both sides.
  std::string lights = R"({"type": 5102, "pos": [0, 0, -400]}, {"type": 5102, "pos": [0, 0, 400]})";
  std::string reflections = R"("3109": 0.0, "3119": 1.0)";  // only from inside, where the light takes the colour
  // Both arguments continue a JSON list that already has entries, so they are either empty or
  // begin with a comma: `material` goes on with the parameters of "fur", `tags` with the tags of
  // the hair object. The material "green" is in the scene whether or not a tag uses it.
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

// Measures the strand by its coverage, the fourth channel, along the middle row and the middle
// column.
TEST_F(HairPictures, ShowTheStrandWhereTheHostHasIt) {
  Picture const picture = renderStrand();
  // A sum of coverage is a length in pixels, with pixels at the edge counting in part. Weighted
  // with the pixel centres and divided by that length, it gives the middle: a strand over the
  // columns X - 4 to X + 3 has centres from X - 3.5 to X + 3.5, which average to X.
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
  // The 40 units of the strand and a round end with a radius of 4 at both sides.
  EXPECT_NEAR(length, 48, 0.3) << "with its round ends";
  EXPECT_NEAR(height / length, Y, 0.3);
  // Rows are counted downwards, so Y + 15 is near the root. About an eighth of the way up, the
  // gradient holds roughly 0.88 red and 0.12 blue, which leaves room above the factor of 3; near
  // the tip it is the other way round.
  float const *root = picture.at(X, Y + 15), *tip = picture.at(X, Y - 15);
  EXPECT_GT(root[0], 3 * root[2]);
  EXPECT_GT(tip[2], 3 * tip[0]);
}

// Strands in all directions from a small cube, some towards the camera: each pixel is covered when the host's own
// projection says so, but for half a pixel at the edges.
TEST_F(HairPictures, LieWhereTheHostProjectsThem) {
  Picture const picture = render(R"({"id": "fur", "type": 1017730, "params": {"3009": 8.0, "3010": 8.0}})",
                                 R"({"id": "camera", "type": 5103, "pos": [0, 0, -200]},
                {"type": 5140, "renderMode": 1, "children": [
                  {"id": "cube", "type": 5159, "pos": [15, -5, 0], "rot": [0.5, 0.4, 0.3],
                   "params": {"1100": [20, 20, 20]}}]},
                {"name": "hair", "type": 1017305,
                 "params": {"990001": 6, "990003": 50.0, "990004": {"link": "cube"}},
                 "tags": [{"type": 1017729, "params": {"1000": {"link": "fur"}}}]})",
                                 16);
  // The host has to evaluate the scene before its view and its hair object are asked below.
  document->ExecutePasses(nullptr, true, true, true, BUILDFLAGS(0));
  BaseDraw& view = *document->GetRenderBaseDraw();
  // Makes WorldToScreen() answer in pixels of the rendered picture.
  view.SetRenderFrame(WIDTH, HEIGHT);
  HairGuides const& strands =
      *static_cast<::HairObject*>(document->FindObject("hair"))->GenerateHair(0, -1, -1, nullptr, nullptr);
  // Ensures that the host's strands are as many as the scene asks for, before their points are
  // compared with the picture.
  ASSERT_EQ(strands.GetCount(), 6);

  // Half the thickness of 8, projected: the distance on the screen between the point and another
  // one 4 units beside it. The camera is not turned, so x runs parallel to the picture, and a
  // strand at half the distance appears twice as wide.
  auto const getRadius = [&](Vector const& point) {
    constexpr double RADIUS = 4;
    return view.WorldToScreen(point + Vector(RADIUS, 0, 0)).x - view.WorldToScreen(point).x;
  };

  // How far a place in the picture lies inside the nearest strand, in pixels.
  auto const getDepthInside = [&](double x, double y) {
    // Lower than any real result, so the first segment replaces it. The final value is positive
    // inside a strand and negative outside: with a radius of 6, a place 2 pixels from the axis
    // gives 4, and one 9 pixels away gives -3.
    double deepest = -1e9;
    for (int i = 0; i < strands.GetCount() * (strands.GetSegmentCount() + 1); ++i) {
      // The points of the strands follow one another, one more than there are segments. The first
      // point of a strand has no predecessor of its own; joining it to the one before would draw a
      // segment from the last tip to the next root.
      if (i % (strands.GetSegmentCount() + 1) == 0) continue;
      Vector const &root = strands.GetPoints()[i - 1], &tip = strands.GetPoints()[i];
      Vector const from = view.WorldToScreen(root), to = view.WorldToScreen(tip);
      // Without z, so that distances are measured in the picture.
      Vector const along(to.x - from.x, to.y - from.y, 0), way(x - from.x, y - from.y, 0);
      // The nearest place on the axis, from 0 at the root end to 1 at the tip end. The clamp gives
      // the segment round ends and closes the joints between segments.
      double const t = std::clamp(Dot(way, along) / Dot(along, along), 0., 1.);
      // The radius changes along a segment that comes towards the camera.
      double const radius = std::lerp(getRadius(root), getRadius(tip), t);
      deepest = std::max(deepest, radius - (way - along * t).GetLength());
    }
    return deepest;
  };
  // Half the diagonal of a pixel is about 0.707. If the edge is further than that from the centre,
  // the whole pixel lies on one side of it and its coverage has to be 0 or 1. With the tolerance,
  // pixels nearer than 1.21 to an edge are left out.
  constexpr double TOLERANCE = 0.5, HALF_DIAGONAL = 0.71;
  int covered = 0;
  for (int y = 0; y < HEIGHT; ++y)
    for (int x = 0; x < WIDTH; ++x) {
      double const inside = getDepthInside(x + 0.5, y + 0.5);
      if (std::abs(inside) < TOLERANCE + HALF_DIAGONAL) continue;
      EXPECT_NEAR(picture.at(x, y)[3], inside > 0, 0.01) << x << ", " << y;
      covered += inside > 0;
    }
  // Empty pixels alone would also pass the loop, so enough of the strands have to be in view.
  EXPECT_GT(covered, 100);
}

// The gradient lets through nothing at the root and everything at the tip. Ten pixels below the
// middle is a quarter of the way up the strand, so 1 - 0.25 = 0.75 of it remains.
TEST_F(HairPictures, LetThroughWhatTheHostsMaterialSays) {
  Picture const picture =
      renderStrand(R"(, "1516": true, "3140": {"custom": 1000481, "data": [[0, [0,0,0]], [1, [1,1,1]]]})");
  EXPECT_NEAR(picture.at(X, Y + 10)[3], 0.75, 0.1);
  EXPECT_NEAR(picture.at(X, Y)[3], 0.5, 0.1);
  EXPECT_NEAR(picture.at(X, Y - 10)[3], 0.25, 0.1);
}

// The highlight adds light to the strand's own colour, so red and blue are less far apart than
// without it and the factor is 1.5 instead of 3.
TEST_F(HairPictures, KeepTheirColourBelowTheHighlightOfANewMaterial) {
  reflections = R"("3109": 0.6, "3119": 0.8)";
  Picture const picture = renderStrand();
  float const *root = picture.at(X, Y + 15), *tip = picture.at(X, Y - 15);
  EXPECT_GT(root[0], 1.5f * root[2]);
  EXPECT_GT(tip[2], 1.5f * tip[0]);
}

// A fibre reflects light from beside it into all directions around it, and light from above downwards.
TEST_F(HairPictures, AreBentByEveryTexture) {
  // `bump` is the rest of a shader object after its id, with type and parameters. Nothing else
  // differs between the scenes, so a difference between the pictures comes from the texture.
  auto const renderFur = [&](std::string const& bump) {
    return render(R"({"id": "fur", "type": 1017730, "params": {"3009": 6.0, "3010": 6.0}},
                     {"id": "skin", "type": 1039479, "params": {"22061": [0.8, 0.8, 0.8]}, "set": {
                      "22007": true, "22071": 3.0, "22072": {"link": "bump"}}, "shaders": [{"id": "bump", )" +
                      bump + "}]}",
                  R"({"id": "camera", "type": 5103, "pos": [0, 0, -200]}, {"type": 5102, "pos": [200, 100, -300]},
                     {"id": "plane", "type": 5168, "params": {"1230": 100, "1231": 100, "1300": 5}},
                     {"type": 1017305, "params": {"990001": 200, "990003": 20.0, "990004": {"link": "plane"}},
                      "tags": [{"type": 1017729, "params": {"1000": {"link": "fur"}}},
                               {"type": 5616, "material": "skin", "params": {"1004": 6}}]})",
                  8);
  };
  Picture const smooth = renderFur(R"("type": 5832)");
  for (char const* const bump : {R"("type": 5800, "params": {"1002": 40, "1003": 40})",
                                 R"("type": 5833, "params": {"1000": {"file": ")" FIXTURES R"(/fields.png"}})"}) {
    Picture const bent = renderFur(bump);
    // Summed over the picture, not averaged: a hundred pixels that change by a little more than
    // 0.01 are enough.
    float difference = 0;
    for (int y = 0; y < HEIGHT; ++y)
      for (int x = 0; x < WIDTH; ++x) difference += std::abs(bent.at(x, y)[1] - smooth.at(x, y)[1]);
    EXPECT_GT(difference, 1) << bump;
  }
}

TEST_F(HairPictures, ReflectAcrossTheStrand) {
  // Has to be set before getLight(), since renderStrand() puts it into the material.
  reflections = R"("3109": 1.0, "3113": 1.0, "3119": 0.0)";
  auto getLight = [&](char const* light) {
    lights = light;
    // The gradient from red to blue holds no green, so the green channel shows light that was
    // reflected without taking on the strand's colour.
    return renderStrand().at(X, Y)[1];
  };
  float const beside = getLight(R"({"type": 5102, "pos": [-300, 0, -300]})");
  // Without light from the side the comparison below would say nothing.
  EXPECT_GT(beside, 0.001f);
  // The strand stands upright. Light that falls on it from above leaves it downwards at the same
  // angle and passes below the camera, while light from the side at the camera's height reaches
  // it.
  EXPECT_LT(getLight(R"({"type": 5102, "pos": [0, 300, -300]})"), 0.1f * beside);
}

// White hair under an even white sky of strength 1 has to send back nearly all of it and must not
// add light of its own.
TEST_F(HairPictures, GiveBackTheLightOfTheSky) {
  Picture const picture =
      render(R"({"id": "sky", "type": 1032100, "params": {"4101": false, "4105": true, "4701": [1, 1, 1]}},
                {"id": "fur", "type": 1017730, "params": {"3009": 8.0, "3010": 8.0,
                  "3139": {"custom": 1000481, "data": [[0, [1,1,1]], [1, [1,1,1]]]}}})",
             R"({"id": "camera", "type": 5103, "pos": [0, 0, -500], "params": {"1001": 1, "1000": 10.6666666667}},
                {"type": 5105, "tags": [{"type": 5616, "material": "sky"}]},
                {"type": 1017305, "pos": [0, -20, 0], "params": {"990001": 1, "990003": 40.0},
                 "tags": [{"type": 1017729, "params": {"1000": {"link": "fur"}}}]})",
             64);
  float light = 0;
  // The mean of 20 rows and 6 columns, hence 120. The strand is 8 pixels wide, so its edges, where
  // the background shows, stay out.
  for (int y = Y - 10; y < Y + 10; ++y)
    for (int x = X - 3; x < X + 3; ++x) light += picture.at(x, y)[1] / 120;
  EXPECT_GE(light, 0.9f);
  EXPECT_LE(light, 1.01f);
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
  // One unit is one pixel here: the hidden hair would be 30 columns left of the middle, and its
  // instances stand in the middle and 30 columns to the right.
  EXPECT_EQ(picture.at(X - 30, Y)[3], 0);
  EXPECT_NEAR(picture.at(X, Y)[3], 1, 1e-3);
  EXPECT_NEAR(picture.at(X + 30, Y)[3], 1, 1e-3);
}

// The hair object carries the host's tag with "fur" first in all three cases. "green" has to win
// as an ordinary material, together with "fur", and from a second hair tag.
TEST_F(HairPictures, ShowTheRenderersOwnMaterialFirst) {
  for (char const* tags : {R"(, {"type": 5616, "material": "green"})",
                           R"(, {"type": 5616, "material": "green"}, {"type": 5616, "material": "fur"})",
                           R"(, {"type": 1017729, "params": {"1000": {"link": "green"}}})"}) {
    Picture const picture = renderStrand("", tags);
    float const* const color = picture.at(X, Y);
    EXPECT_GT(color[1], 0.001f) << tags;
    // "fur" has hardly any green to show, so a clearly green pixel can only come from the other
    // material.
    EXPECT_GT(color[1], 10 * std::max(color[0], color[2])) << tags;
  }
}

}
