// Foreign lights with an area: how bright a white card below them is follows from their numbers.
#include "PictureTest.h"
#include "cinema/BaseObject.h"
#include "cinema/BaseTag.h"
#include "cinema/NodeTypes.h"
#include "conversion/scene/SceneConverter.h"

namespace Kestal::Nubrix {

namespace {

// The light hangs a thousand times as far away as the card is wide, so it acts almost like a point
// and lights the card evenly.
constexpr double PI = std::numbers::pi, DISTANCE = 10000;

// What documents count lengths in.
constexpr struct {
  char const *name, *setting;
  double metres;
} DOCUMENTS[] = {{"metres", "[1, 2]", 1}, {"centimetres", "[1, 3]", 0.01}, {"inches", "[1, 10]", 0.0254}};

// Tests write a document with open, render it with getLight and mostly compare the mean brightness
// with getCard. Where convert follows, it changes that same document in place, and a second
// getLight has to give the same number.
class AreaLights : public PictureTest {
 protected:
  // The light hangs above the card, which fills the picture, and shines down; a negative pitch of 90 degrees does that.
  void open(char const* unit, std::string const& light, std::string const& pitch = "-1.5707963267948966",
            std::string const& more = "") {
    // The pieces are pasted in as raw JSON: light continues the object of type 5102, and more
    // stands before the camera, so unless empty it has to end with a comma.
    std::string const json = R"({ "cinema": 1, "settings": {"2101": 1, "2117": {"custom": 200000275, "data": )" +
                             std::string(unit) + R"(}},
      "materials": [ {"id": "white", "type": 1032100, "params": {"4300": [1, 1, 1]}} ],
      "objects": [
        {"type": 5168, "params": {"1230": 10.0, "1231": 10.0}, "tags": [{"type": 5616, "material": "white"}]},
        {"type": 5102, "pos": [0, 10000, 0], "rot": [0, )" +
                             pitch + ", 0], " + light + "}, " + more + R"(
        {"id": "camera", "type": 5103, "pos": [0, 5, 0], "rot": [0, -1.5707963267948966, 0]} ],
      "render": [ {"active": true, "params": {"5300": 1030480},
                   "videoPosts": [{"type": 1030480, "params": {"2501": 8}}]} ], "camera": "camera" })";
    BaseList2D::Free(document);
    ::String error;
    document = ParseDocument(json.c_str(), &error);
    ASSERT_TRUE(document) << error.ToUtf8();
  }

  double getLight() {
    Picture const picture = renderDocument();
    double sum = 0;
    // The second of four values per pixel; dividing each by the count makes the sum a mean.
    for (int i = 0; i < WIDTH * HEIGHT; ++i) sum += picture.light[4 * i + 1] / double(WIDTH * HEIGHT);
    return sum;
  }
  // How bright the card is below a surface of this radiance that shows it so much of itself.
  static double getCard(double radiance, double visibleArea, double distance = DISTANCE) {
    // A white card sends back irradiance / pi, and the irradiance from far away is radiance * area
    // / distance². A radiance of 30000 and an area of 2400 give 7.2e7 / 3.14e8 = 0.229.
    return radiance * visibleArea / (PI * distance * distance);
  }

  void convert() {
    using Type = SceneConverter::ConversionType;
    SceneConverter::convertScene(*document, Flags(Type::Objects) | Type::Materials, {}, true);
  }
};

}

TEST_F(AreaLights, OfTheHostLightByTheirShapes) {
  // 60 wide, 40 high, 80 deep, as far as they are; how much surface they have, and how much of it the card sees
  constexpr double DISC = PI * 30 * 30, SIDE = 2 * PI * 30 * 80;
  // The two areas play different parts: the power is spread over surface, while the card sees only
  // the outline from below. The box has 2 * (2400 + 3200 + 4800) = 20800 and shows 2400. Squeezing
  // a disc to 40 / 60 shrinks what is seen but not the surface that counts.
  constexpr struct {
    char const* name;
    int shape;
    double surface, visible;
  } SHAPES[] = {{"disc, squeezed", 0, DISC, DISC * 40 / 60},
                {"rectangle", 1, 60 * 40, 60 * 40},
                {"ellipsoid", 2, 4 * DISC, DISC * 40 / 60},
                {"cylinder, squeezed", 3, 2 * DISC + SIDE, DISC * 40 / 60},
                {"box", 4, 2 * (60 * 40 + 40 * 80 + 80 * 60), 60 * 40},
                {"hemisphere, from its side", 5, 2 * DISC, DISC / 2 * 40 / 60},
                {"lying cylinder", 8, 2 * PI * 20 * 20 + 2 * PI * 20 * 60, 60 * 40}};
  // Hides the member of the same name inside the loop; open, getLight and convert still work on
  // the member.
  for (auto const& document : DOCUMENTS)
    for (auto const& shape : SHAPES) {
      SCOPED_TRACE(std::string(shape.name) + " in " + document.name);
      open(document.setting, R"("params": {"90002": 8, "90001": 9000.0, "90025": 100.0, "100010": 60.0, "100011": 40.0,
                                           "100012": 80.0, "100015": )" +
                                 std::to_string(shape.shape) + "}");
      // The larger the surface, the weaker each part of it shines. For the rectangle this is 9000
      // * 10000 / 2400 / 2 = 18750, and the card gets 18750 * 2400 / (pi * 1e8) = 0.143.
      double const radiance = 9000 * 100 * 100 / shape.surface / 2;
      EXPECT_NEAR(getLight() / getCard(radiance, shape.visible), 1, 0.02);
      convert();
      EXPECT_NEAR(getLight() / getCard(radiance, shape.visible), 1, 0.02);
    }

  // A line has no surface: the host itself says how it lights.
  open("[1, 3]", R"("params": {"90002": 8, "90001": 0.5, "100015": 7})");
  // There is no area to divide by: the 0.5 set in the parameters is itself the expected
  // brightness, so getCard has no part in it.
  EXPECT_NEAR(getLight(), 0.5, 0.01);
}

TEST_F(AreaLights, OfTheHostShineToTheirFrontOnlyWhenToldSo) {
  for (char const* const isOneSided : {"false", "true"})
    for (char const* const pitch : {"-1.5707963267948966", "1.5707963267948966"}) {
      SCOPED_TRACE(std::string(isOneSided) + " " + pitch);
      open("[1, 3]",
           R"("params": {"90002": 8, "90001": 9000.0, "90025": 100.0, "100007": )" + std::string(isOneSided) + "}",
           pitch);
      // A pitch without a minus turns the light upwards, away from the card, which then is dark
      // only if the light is also told to shine from one side.
      bool const isDark = *isOneSided == 't' && *pitch != '-';
      // No size is given, and 100 by 100 is expected: 9000 * 10000 / 10000 / 2 = 9000 * 0.5.
      EXPECT_NEAR(getLight() / getCard(9000 * 0.5, 100 * 100), !isDark, 0.02);
    }
}

TEST_F(AreaLights, OfTheHostLightByTheFrontOfAnObject) {
  auto const light = [&](std::string const& points) {
    open(
        "[1, 3]",
        R"("params": {"90002": 8, "90001": 9000.0, "90025": 100.0, "100015": 6, "100014": {"link": "shape"}})", "0",
        R"({"type": 5100, "id": "shape", "pos": [0, 9000, 0], "points": [[0, 0, 0], [0, 0, 100], [100, 0, 100], [100, 0, 0]],
             "polygons": [[)" +
            points + "]]}, ");
    return getLight();
  };
  // The polygon at height 9000 shines, not the light's own place at 10000, hence the distance
  // given here. The order of points decides the front: 3, 2, 1, 0 faces down to the card, the
  // reverse faces up and leaves it black.
  EXPECT_NEAR(light("3, 2, 1, 0") / getCard(9000 * 0.5, 100 * 100, 9000), 1, 0.02);
  EXPECT_EQ(light("0, 1, 2, 3"), 0);
}

TEST_F(AreaLights, OfSizesThatAreNoneBreakNothing) {
  constexpr Int32 HOST_SIZES[] = {100010, 100011, 100012}, TARV_SIZES[] = {1022, 1024};
  auto const expectPicture = [&](std::string const& light, bool isTarvs, std::span<Int32 const> sizes) {
    for (double const size : {0., 1e30, double(NAN)}) {
      SCOPED_TRACE(light + ": " + std::to_string(size));
      open("[1, 3]", light);
      BaseObject* const object = document->GetFirstObject()->GetNext();
      // Lights described by a tag keep their sizes there, the others on the object itself.
      BaseList2D* const node = isTarvs ? static_cast<BaseList2D*>(object->GetFirstTag()) : object;
      // Set in the data directly, because JSON has no number for NaN.
      for (Int32 const parameter : sizes) node->GetDataInstance()->SetFloat(parameter, size);
      EXPECT_TRUE(std::isfinite(getLight()));
      if (!isTarvs) continue;
      convert();
      EXPECT_TRUE(std::isfinite(getLight()));
    }
  };
  for (int shape = 0; shape <= 8; ++shape)
    expectPicture(R"("params": {"90002": 8, "100015": )" + std::to_string(shape) + "}", false, HOST_SIZES);
  for (int shape = 0; shape <= 1; ++shape)
    expectPicture(
        R"("tags": [{"type": 1020441, "params": {"1095": 3, "1060": 1, "1009": )" + std::to_string(shape) + "}}]", true,
        TARV_SIZES);
}

TEST_F(AreaLights, OfTarvLightByTheirUnits) {
  constexpr double LUMENS_PER_WATT = 683, SCALE = 0.02;
  constexpr struct {
    char const *name, *parameters;
    double surface, visible;  // the surface as Tarv counts it
  } SHAPES[] = {{"rectangle", R"("1022": 60.0, "1023": 40.0)", 0.6 * 0.4, 60 * 40},
                {"disc", R"("1105": true, "1024": 30.0)", PI * 0.3 * 0.3, PI * 30 * 30},
                {"sphere", R"("1009": 1, "1024": 30.0)", 4 * PI * 0.3 * 0.3, PI * 30 * 30}};
  for (auto const& document : DOCUMENTS)
    for (auto const& shape : SHAPES) {
      // Depends on the document's unit of length: 0.02 for metres, 0.02 / 0.01² = 200 for
      // centimetres, 31 for inches.
      double const scale = SCALE / (document.metres * document.metres);
      // The radiance that a value of 1 means in each unit. Dividing by it below makes all five
      // units ask for the same 30000: in centimetres the rectangle has 200 / 0.24 = 833 for unit
      // 1, so 36 is written.
      double const units[] = {1, scale / shape.surface, scale * PI, scale * LUMENS_PER_WATT / shape.surface,
                              scale * LUMENS_PER_WATT * PI};
      for (int unit = 0; unit < 5; ++unit) {
        SCOPED_TRACE(std::string(shape.name) + " in " + document.name + ", unit " + std::to_string(unit));
        double const radiance = 30000;
        open(document.setting, R"("tags": [{"type": 1020441, "params": {"1095": 3, "1060": )" + std::to_string(unit) +
                                   R"(, "1061": )" + std::to_string(radiance / units[unit]) + ", " + shape.parameters +
                                   "}}]");
        EXPECT_NEAR(getLight() / getCard(radiance, shape.visible), 1, 0.02);
        convert();
        EXPECT_NEAR(getLight() / getCard(radiance, shape.visible), 1, 0.02);
      }
    }
}

TEST_F(AreaLights, InGeneratorsLightAsOutside) {
  constexpr Int32 CONVERTS = 2925, COUNT = 990001;
  for (char const* const light :
       {R"("params": {"90002": 8, "90000": [1, 0.5, 0], "90001": 9000.0, "100010": 60.0, "100011": 40.0})",
        R"("tags": [{"type": 1020441, "params": {"1095": 3, "1061": 30000.0, "1105": true, "1024": 30.0}}])"})
    for (bool const isConverted : {true, false}) {
      SCOPED_TRACE(std::string(light) + (isConverted ? ", converted" : ", as the host has it"));
      open("[1, 3]", light);
      document->GetActiveRenderData()->GetFirstVideoPost()->GetDataInstance()->SetBool(CONVERTS, isConverted);
      double const outside = getLight();
      BaseObject* const lamp = document->GetFirstObject()->GetNext();
      BaseObject* const cloner = BaseObject::Alloc(NodeType::Cloner);
      // A single copy, so the cloner must leave the amount of light as it was.
      cloner->GetDataInstance()->SetInt32(COUNT, 1);
      document->InsertObject(cloner, nullptr, nullptr);
      lamp->Remove();
      lamp->InsertUnder(cloner);
      // A dark light would make the ratio below meaningless.
      EXPECT_GT(outside, 0);
      EXPECT_NEAR(getLight() / outside, 1, 0.01);
    }
}

TEST_F(AreaLights, OfTarvAroundTheSceneStayWhenConverted) {
  auto const render = [&](std::string const& parameters, bool isConverted) {
    std::string const json = R"({ "cinema": 1, "settings": {"2101": 1},
      "materials": [ {"id": "white", "type": 1032100, "params": {"4300": [1, 1, 1]}} ],
      "objects": [
        {"type": 5160, "tags": [{"type": 5616, "material": "white"}]},
        {"type": 5102, "rot": [0.7, 0.3, 0], "tags": [{"type": 1020441,
          "params": {"1095": 3, "1009": 2, "1030": true, "1031": {"link": "image"}, )" +
                             parameters + R"(},
          "shaders": [{"id": "image", "type": 5833, "params": {"1000": {"file": ")" FIXTURES R"(/quarters.png"}}}]}]},
        {"id": "camera", "type": 5103, "pos": [0, 0, -400]} ],
      "render": [ {"active": true, "params": {"5300": 1030480},
                   "videoPosts": [{"type": 1030480, "params": {"2501": 32}}]} ], "camera": "camera" })";
    BaseList2D::Free(document);
    ::String error;
    document = ParseDocument(json.c_str(), &error);
    EXPECT_TRUE(document) << error.ToUtf8();
    if (isConverted) convert();
    Picture const picture = renderDocument();
    // Pictures are kept for a look only when the variable is set; the checks don't need them.
    if (std::getenv("PICTURE_FOLDER")) save(picture, isConverted ? "converted" : "shown");
    return picture;
  };
  for (char const* const parameters : {R"("1061": 0.5)", R"("1036": 7)", R"("1010": true)"}) {
    SCOPED_TRACE(parameters);
    // The document is parsed afresh for each picture, so the conversion for the second cannot
    // touch the first.
    Picture const before = render(parameters, false), after = render(parameters, true);
    for (int row = 0; row < HEIGHT / BLOCK; ++row)
      for (int column = 0; column < WIDTH / BLOCK; ++column) {
        // Whole blocks are compared, as single pixels of two renderings may differ by noise.
        Rgb const a = before.getBlock(column, row), b = after.getBlock(column, row);
        EXPECT_NEAR(a.r, b.r, 0.02f) << column << ", " << row;
        EXPECT_NEAR(a.b, b.b, 0.02f) << column << ", " << row;
      }
    // Two black pictures would agree as well, so the ball has to be lit.
    EXPECT_GT(before.getBlock(6, 3).getMean(), 0.05f);  // the ball
  }
}

}
