// The light of suns and skies in whole pictures.
#include <set>

#include "PictureTest.h"
#include "cinema/BaseDraw.h"
#include "cinema/BaseObject.h"
#include "cinema/Console.h"
#include "cinema/HostScript.h"
#include "lights/SunParameters.h"

namespace Kestal::Nubrix {

constexpr double PI = std::numbers::pi;

// A pole of 50 centimetres from above, with +z at the top, in the light of one sun and nothing else.
class PoleShadow : public PictureTest {
 protected:
  // The picture is 200 centimetres wide on the floor. That comes from the height of the camera in
  // getTip and its parameter "500", so these have to change together.
  static constexpr double POLE = 50, PIXELS_PER_CENTIMETRE = WIDTH / 200.;

  // Where the shadow of the pole's top lies, from its foot: x and z.
  std::pair<double, double> getTip(std::string const& sun) {
    // The black pole is as dark as its shadow, but seen from above it covers just the 3
    // centimetres around its foot, so the far end of the shadow still wins.
    return findTip(render(R"({"id": "dark", "type": 1032100, "params": {"4300": [0, 0, 0]}})", R"(
        {"type": 5168, "params": {"1230": 900.0, "1231": 900.0}, "tags": [{"type": 5616, "material": "white"}]},
        {"type": 5159, "pos": [0, 25, 0], "params": {"1100": [6, 50, 6]}, "tags": [{"type": 5616, "material": "dark"}]},
        {"id": "camera", "type": 5103, "pos": [0, 10000, 0], "rot": [0, -1.5707963267948966, 0],
         "params": {"500": 1800}}, )" + sun,
                          8));
  }
  // Takes the dark pixel that is farthest from the centre, where the pole stands. Without a dark
  // pixel the result is (0, 0); in an entirely black picture each pixel counts as dark and a
  // corner comes out.
  static std::pair<double, double> findTip(Picture const& picture) {
    float brightest = 0;
    for (int i = 0; i < WIDTH * HEIGHT; ++i) brightest = std::max(brightest, picture.light[4 * i + 1]);
    std::pair<double, double> tip;
    for (int y = 0; y < HEIGHT; ++y)
      for (int x = 0; x < WIDTH; ++x) {
        // Dark is what has at most 0.3 of the brightest green, so the measure does not depend on
        // the strength of the sun.
        if (picture.at(x, y)[1] > 0.3f * brightest) continue;
        // Uses the centre of the pixel, hence the 0.5. Rows count downwards while +z points up, so
        // y enters with the opposite sign.
        std::pair<double, double> const at((x + 0.5 - WIDTH / 2) / PIXELS_PER_CENTIMETRE,
                                           (HEIGHT / 2 - y - 0.5) / PIXELS_PER_CENTIMETRE);
        if (std::hypot(at.first, at.second) > std::hypot(tip.first, tip.second)) tip = at;
      }
    return tip;
  }
};

// Azimuth 0 is +z and grows towards -x; the shadow falls the other way.
TEST_F(PoleShadow, PointsAwayFromTheSunHoweverThatWasSet) {
  struct {
    char const* sun;
    // The direction that the settings should lead to, in radians. A rotation looks along the
    // light, so its heading is the azimuth less pi: 4 - 3.1416 = 0.8584, and a pitch of -1.1 is an
    // elevation of 1.1. The vector [3, 4, 0] points to +x, which is 1.5 pi. At noon in Berlin,
    // 0.9163 or 52.5 degrees north, the midsummer sun stands at 90 - 52.5 + 23.4 = 60.9 degrees.
    double azimuth, elevation;
  } const CASES[] = {
      {R"({"type": 1032153, "params": {"7004": 0.02}, "set": {"7021": 0, "7022": 0.9}})", 0, 0.9},
      {R"({"type": 1032153, "params": {"7004": 0.02}, "set": {"7021": 2.0, "7022": 0.9}})", 2, 0.9},
      {R"({"type": 1032153, "params": {"7004": 0.02}, "set": {"904": [0.8584073464, -1.1, 0]}})", 4, 1.1},
      {R"({"type": 1032153, "params": {"7004": 0.02}, "set": {"7020": [3, 4, 0]}})", 1.5 * PI, std::atan2(4, 3)},
      {R"({"type": 5102, "rot": [-1.1415926536, -0.9, 0], "params": {"90001": 0.02}, "tags": [{"type": 5678}]})", 2,
       0.9},
      // Berlin at midsummer noon; 45 degrees north in the afternoon of the equinox
      {R"({"type": 1032153, "params": {"7004": 0.02}, "tags": [{"type": 5678, "params":
          {"1001": true, "1002": 0.9163, "1003": 0.2339, "1004": 6, "1005": 21, "1006": 11.13}}]})",
       PI, 60.9 * PI / 180},
      {R"({"type": 5102, "params": {"90001": 0.02}, "tags": [{"type": 5678, "params":
          {"1001": true, "1002": 0.7854, "1004": 3, "1005": 21, "1006": 15.12}}]})",
       2.186, PI / 6}};
  for (auto const& c : CASES) {
    SCOPED_TRACE(c.sun);
    auto const [x, z] = getTip(c.sun);
    // At an elevation of 0.9 the shadow is 50 / 1.26 = 39.7 long. With azimuth 0 its tip is at (0,
    // -39.7), with azimuth 2 at about (36.1, 16.5).
    double const length = POLE / std::tan(c.elevation);
    EXPECT_NEAR(x, std::sin(c.azimuth) * length, 5);
    EXPECT_NEAR(z, -std::cos(c.azimuth) * length, 5);
  }
}

TEST_F(PoleShadow, PointsAwayFromTheSunThatWasDragged) {
  // Called to open the scene; the tip itself is not needed here.
  getTip(R"({"id": "sun", "type": 1032153, "params": {"7004": 0.02}, "set": {"7021": 0.5, "7022": 0.9}})");
  // Handles are dragged in a view of the host, so the document has to be in its list and active,
  // with the sun selected.
  InsertDocument(document);
  SetActiveDocument(document);
  BaseObject* const sun = document->FindObject("sun");
  document->SetSelection(sun, 0);
  // Drags in the view's own camera, not in the one that looks down from a height of 10000.
  document->GetActiveView()->UseCamera(nullptr);
  enum Handle { AzimuthHandle, ElevationHandle };
  ASSERT_TRUE(HostScript::Get().DragHandle(sun, AzimuthHandle, {{-60, 40}}));
  ASSERT_TRUE(HostScript::Get().DragHandle(sun, ElevationHandle, {{0, -20}}));
  // Read after both drags, so the shadow is compared with the angles that the object now holds.
  BaseContainer const& angles = *sun->GetDataInstance();
  double const azimuth = angles.GetFloat(SunParameter::Azimuth),
               length = POLE / std::tan(angles.GetFloat(SunParameter::Elevation));
  // The drags have to change both angles clearly; otherwise the comparison below would merely
  // repeat the starting position.
  EXPECT_GT(std::abs(azimuth - 0.5), 0.3);
  EXPECT_GT(std::abs(angles.GetFloat(SunParameter::Elevation) - 0.9), 0.1);

  // findTip takes its scale and its centre from this camera, so it has to be back before
  // rendering.
  document->GetActiveView()->UseCamera(document->FindObject("camera"));
  auto const [x, z] = findTip(renderDocument());
  EXPECT_NEAR(x, std::sin(azimuth) * length, 5);
  EXPECT_NEAR(z, -std::cos(azimuth) * length, 5);
  // The document was given to the host's list above, so it also leaves through the host.
  KillDocument(document);
}

// From left to right: the sky itself, a mirror, a pane of glass, and a white wall in the light of the sky.
class SkyPictures : public PictureTest {
 protected:
  // The mean brightness of one block for each way in which the sky can reach the camera.
  struct Seen {
    float camera, reflection, refraction, light;
  };
  // The scene stays the same but for the text of the sky, which comes last in the list of objects.
  // The sun in it gives the skies a direction to follow.
  Picture renderUnder(std::string const& sky, int passes) {
    return render(R"({"id": "mirror", "type": 1032100, "params": {"4101": false, "4103": true, "4541": 100.0}},
        {"id": "glass", "type": 1032100, "params": {"4101": false, "4104": true}},
        {"id": "blue", "type": 1032100, "params": {"4300": [0.2, 0.4, 0.8]}})",
                  R"({"type": 5168, "pos": [-50, 0, 0], "params": {"1230": 90.0, "1231": 300.0, "1300": 5},
                      "tags": [{"type": 5616, "material": "mirror"}]},
        {"type": 5159, "pos": [50, 0, 0], "params": {"1100": [90, 300, 10]},
         "tags": [{"type": 5616, "material": "glass"}]},
        {"type": 5168, "pos": [150, 0, 0], "params": {"1230": 90.0, "1231": 300.0, "1300": 5},
         "tags": [{"type": 5616, "material": "white"}]},
        {"type": 1032153, "params": {"7004": 0.02}, "set": {"7021": 0.6, "7022": 0.8}},
        {"id": "camera", "type": 5103, "pos": [0, 100, -1000], "rot": [0, 0.02, 0], "params": {"500": 85.0}}, )" +
                      sky,
                  passes);
  }
  Seen look(std::string const& sky) {
    Picture const picture = renderUnder(sky, 16);
    auto const get = [&](int column) {
      constexpr int ROW = 4;
      return picture.getBlock(column, ROW).getMean();
    };
    // Columns 1, 4, 7 and 10 lie on the free sky, the mirror, the glass and the wall; the order
    // has to be that of the fields of Seen.
    return {get(1), get(4), get(7), get(10)};
  }
};

TEST_F(SkyPictures, EachSwitchCountsForEveryEnvironment) {
  struct {
    // `type` goes into the params, `more` behind them, which is why it begins with a comma.
    char const *type, *more;
  } const ENVIRONMENTS[] = {{R"("21001": 0)", ""},
                            {R"("21001": 1, "21010": 0.05)", ""},
                            {R"("21001": 2, "21301": {"link": "colour"})",
                             R"(, "shaders": [{"id": "colour", "type": 5832, "params": {"1000": [0.3, 0.6, 0.9]}}])"},
                            {R"("21010": 1.0)", R"(, "tags": [{"type": 5616, "material": "blue"}])"}};
  for (auto const& environment : ENVIRONMENTS) {
    // Adds a switch to the params of the environment; an empty text leaves all of them on, as the
    // measure for the rest.
    auto const lookWithout = [&](char const* hidden) {
      return look(std::string(R"({"type": 1053478, "params": {)") + environment.type + hidden + "}" + environment.more +
                  "}");
    };
    Seen const all = lookWithout("");
    struct {
      char const* hidden;
      // A pointer to the field of Seen that the switch should darken, so one loop can check the
      // four fields alike.
      float Seen::*channel;
    } const SWITCHES[] = {{R"(, "21501": false)", &Seen::camera},
                          {R"(, "21502": false)", &Seen::reflection},
                          {R"(, "21503": false)", &Seen::refraction},
                          {R"(, "21504": false)", &Seen::light}};
    for (auto const& off : SWITCHES) {
      Seen const seen = lookWithout(off.hidden);
      // Each switch is checked against the four channels: its own has to fall below a tenth, the
      // other three have to stay within 15 %. This also catches a switch that is wired to the
      // wrong channel.
      for (auto const& each : SWITCHES) {
        SCOPED_TRACE(std::string(environment.type) + off.hidden + each.hidden);
        // Both bounds below are shares of this value, so it must not be next to nothing.
        EXPECT_GT(all.*each.channel, 0.01f);
        if (each.channel == off.channel)
          EXPECT_LT(seen.*each.channel, 0.1f * all.*each.channel);
        else
          EXPECT_NEAR(seen.*each.channel, all.*each.channel, 0.15f * all.*each.channel);
      }
    }
  }
}

// Sky object and sky shader keep their colours as they are displayed, the tag as light.
TEST_F(SkyPictures, TagObjectAndShaderLookAlike) {
  struct {
    // Colours are written differently for the tag and for the other two: 0.5019608 as displayed is
    // 0.2158605 as light. Settings without colours are the same for the three and stand in
    // `ofBoth`.
    char const *ofBoth, *ofTag, *ofObject;
  } const CASES[] = {{R"("5010": 3, "5310": 4.0, "5311": 800.0)", "", ""},
                     {R"("5010": 2, "5310": 6.0, "5030": 0.8)", "", ""},
                     {R"("5010": 0, "5050": false)", R"(, "5040": [0.2158605, 0.0, 0.2158605])",
                      R"(, "5040": [0.5019608, 0, 0.5019608])"},
                     {R"("5010": 1, "5230": 0.5)", R"(, "5210": [0.2158605, 0, 0])", R"(, "5210": [0.5019608, 0, 0])"}};
  for (auto const& c : CASES) {
    SCOPED_TRACE(c.ofBoth);
    Picture const ofTag = renderUnder(R"({"type": 5105, "tags": [{"type": 1032101, "params": {"5020": 0.03, )" +
                                          std::string(c.ofBoth) + c.ofTag + "}}]}",
                                      64),
                  ofObject = renderUnder(
                      R"({"type": 1053478, "params": {"21010": 0.03, )" + std::string(c.ofBoth) + c.ofObject + "}}",
                      64),
                  ofShader = renderUnder(R"({"type": 1053478, "params": {"21001": 2, "21301": {"link": "shader"}},
                                             "shaders": [{"id": "shader", "type": 1053507, "params": {"5020": 0.03, )" +
                                             std::string(c.ofBoth) + c.ofObject + "}}]}",
                                         64);
    for (int column = 0; column < WIDTH / BLOCK; ++column)
      for (int row = 0; row < HEIGHT / BLOCK; ++row) {
        Rgb const a = ofTag.getBlock(column, row);
        // 3 % of the block's mean and a fixed 0.001, so that nearly black blocks do not fail by
        // noise. A block of mean 0.2 may be off by 0.007.
        float const tolerance = 0.03f * a.getMean() + 1e-3f;
        // The tag is the reference, and the object and the shader are each compared with it.
        for (Picture const* other : {&ofObject, &ofShader}) {
          Rgb const b = other->getBlock(column, row);
          EXPECT_NEAR(a.r, b.r, tolerance) << column << ", " << row;
          EXPECT_NEAR(a.b, b.b, tolerance) << column << ", " << row;
        }
      }
  }
}

// Wherever the object stands, and with a texture tag as it is when new.
TEST_F(SkyPictures, MaterialsThatHoldOthersAreNamed) {
  std::pair<int, int> const HOLDERS[] = {{1035110, 12101}, {1036210, 16111}, {1052986, 23101}};  // with a link of each
  for (auto const& [type, link] : HOLDERS) {
    // Without this the line from the holder before would satisfy the search for the next one.
    ClearConsole();
    // One pass is enough, as the message in the console is tested and not the picture.
    render(R"({"id": "stack", "name": "stack", "type": )" + std::to_string(type) + R"(, "params": {"12150": 0.5, ")" +
               std::to_string(link) + R"(": {"link": "red"}}}, {"id": "red", "type": 1032100})",
           R"({"type": 5105, "tags": [{"type": 5616, "material": "stack"}]}, {"id": "camera", "type": 5103})", 1);
    EXPECT_TRUE(std::ranges::any_of(GetConsole(), [](::String const& line) {
      return line.ToUtf8().find("\"stack\" is black around the scene") != std::string::npos;
    })) << type;
  }
}

TEST_F(SkyPictures, BackgroundsLieFlatBehindTheScene) {
  // `place` is put among the fields of the background and so ends with a comma, `tag` goes behind
  // the material and so begins with one. The camera is turned, so a background that was laid out
  // in the world and not in the picture would show its quarters elsewhere.
  auto const show = [&](std::string const& place, std::string const& tag) {
    return render(
        R"({"id": "photo", "type": 1032100, "params": {"4101": false, "4105": true, "4702": {"link": "image"}},
        "shaders": [{"id": "image", "type": 5833, "params": {"1000": {"file": ")" FIXTURES R"(/quarters.png"}}}]})",
        R"({"type": 5122, )" + place + R"("tags": [{"type": 5616, "material": "photo")" + tag + R"(}]},
        {"id": "camera", "type": 5103, "pos": [0, 0, -300], "rot": [0.4, 0.2, 0]})",
        2);
  };
  std::string const away = R"("pos": [300, 200, 4000], )";
  auto const expectSameBlocks = [](Picture const& a, Picture const& b) {
    // Collects the colours of the blocks in steps of an eighth per channel, packed into one
    // number: (0.5, 0.25, 0) becomes 4 * 64 + 2 * 8 + 0 = 272.
    std::set<int> colors;
    for (int column = 0; column < WIDTH / BLOCK; ++column)
      for (int row = 0; row < HEIGHT / BLOCK; ++row) {
        Rgb const one = a.getBlock(column, row), other = b.getBlock(column, row);
        EXPECT_NEAR(one.r, other.r, 0.01f) << column << ", " << row;
        EXPECT_NEAR(one.g, other.g, 0.01f) << column << ", " << row;
        colors.insert(int(one.r * 8) * 64 + int(one.g * 8) * 8 + int(one.b * 8));
      }
    // Two blank pictures would have the same blocks, so at least three different colours must turn
    // up.
    EXPECT_GT(colors.size(), 2u);
  };
  // Compares two changes at once: a background far away with the tag's default projection, and one
  // at the origin with "1004" set to 4.
  expectSameBlocks(show(away, ""), show("", R"(, "params": {"1004": 4})"));
  std::string const cubic = R"(, "params": {"1004": 3})";
  // Here both have the same projection, so the place alone differs.
  expectSameBlocks(show(away, cubic), show("", cubic));
}

}
