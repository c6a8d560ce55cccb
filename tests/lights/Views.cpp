// Lights and the sun in the host's views: what they show, and what dragging their handles does.
#include <fstream>
#include <numbers>
#include <sstream>

#include "cinema/BaseDocument.h"
#include "cinema/BaseDraw.h"
#include "cinema/BaseObject.h"
#include "cinema/DocumentFile.h"
#include "cinema/GuiColors.h"
#include "cinema/HostScript.h"
#include "cinema/ObjectData.h"
#include "cinema/SplineObject.h"
#include "lights/LightParameters.h"
#include "lights/SunParameters.h"
#include "support/RunningPlugin.h"
#include "utils/DrawUtils.h"
#include "utils/NodePtr.h"

using namespace Kestal::Nubrix;

static constexpr double PI = std::numbers::pi;

class LightViews : public RunningPlugin {
 protected:
  // The values are written into the camera's parameter 1001 as they are.
  enum Seen { Perspective = 0, Front = 4, Top = 6 };

  // One object around the origin. Seen without perspective, a unit is a pixel.
  void open(std::string const& object, Seen from = Front) {
    // Tests call this repeatedly, and each call replaces the document and with it the light of the
    // call before.
    if (document) KillDocument(document);
    std::string const json =
        R"({ "cinema": 1, "objects": [ )" + object + R"(,
        { "id": "camera", "type": 5103, "pos": [0, 400, -400], "params": { "1000": 1.28, "1001": )" +
        std::to_string(int(from)) +
        R"( } } ], "render": [ { "params": { "5008": 800, "5009": 600 } } ], "camera": "camera" })";
    ::String error;
    document = ParseDocument(json.c_str(), &error);
    ASSERT_TRUE(document) << error.ToUtf8();
    // Dragging and drawing work on the active document and its view, so parsing alone is not
    // enough.
    InsertDocument(document);
    SetActiveDocument(document);
    UpdateDocument(document);
    // The object under test comes before the camera in the list. Where it is a group, the caller
    // steps down to the child itself.
    light = document->GetFirstObject();
  }
  // Every light starts with radius 100, length 120 and the sizes 100, 80 and 60 in x, y and z. The
  // parameters follow a comma, so they must not be empty.
  void openLight(std::string const& parameters, std::string const& rotation = "0, 0, 0") {
    open(R"({ "type": 1032104, "rot": [)" + rotation + R"(], "params": { "6030": 100, "6031": 120, "6032": 100,
         "6033": 80, "6034": 60, )" +
         parameters + " } }");
  }

  // The bytes of the saved document stand for its whole state, so a comparison also notices
  // changes in parameters that a test does not name.
  std::string getSaved() const {
    std::string const file = folder / "document";
    EXPECT_TRUE(SaveDocument(document, Filename(file.c_str()), 0, DocumentFormat::Binary));
    return (std::ostringstream() << std::ifstream(file).rdbuf()).str();
  }

  // Drags a handle, looks at a parameter, and takes all back with one undo.
  void expectDragged(Int32 handle, MouseStep const& way, Int32 parameter, double expected) {
    // Selecting comes before the first snapshot, so that it is not taken for a change that the
    // undo left behind.
    document->SetSelection(light, 0);
    std::string const before = getSaved();
    // Two steps show that a drag of several moves is one undo. The second step takes what the
    // first left over, so both add up to the full way even if halving rounds. Only the first step
    // carries the qualifier.
    MouseStep const half{way.dx / 2, way.dy / 2, way.qualifier};
    ASSERT_TRUE(HostScript::Get().DragHandle(light, handle, {half, {way.dx - half.dx, way.dy - half.dy}}));
    EXPECT_NEAR(light->GetDataInstance()->GetFloat(parameter), expected, 1e-6);
    ASSERT_TRUE(document->Undo());
    EXPECT_EQ(getSaved(), before);
  }

  std::vector<DrawRecord> getDrawn() {
    std::vector<DrawRecord> drawn;
    // Records are made by drawing, so the view is redrawn first. What the camera draws and what
    // belongs to other passes, such as handles, is left out.
    document->GetActiveView()->Redraw();
    for (DrawRecord const& record : document->GetActiveView()->GetRecords())
      if (record.owner == light && record.pass == DrawPass::Object) drawn.push_back(record);
    return drawn;
  }

  BaseDocument* document = nullptr;
  BaseObject* light = nullptr;
};

TEST_F(LightViews, EveryHandleOfALightSetsItsMeasure) {
  using namespace LightParameter;
  // The turns bring the object's z axis into the plane of the front view, where the mouse can move
  // along it.
  std::string const z = "-1.5707963267948966, 0, 0",
                    above = "0, 1.5707963267948966, 0";  // what points to the right, up
  // The sector opens by 90 degrees at first, so its handle sits on the rim 45 degrees from the
  // axis, 70.7 to the side and 70.7 up.
  double const rim = 100 * std::sqrt(0.5);
  struct {
    char const *name, *shape;
    std::string rotation;
    Int32 handle;
    // In pixels, with y growing downwards. Widths, heights and lengths are measured from side to
    // side, so 30 pixels make a width of 100 into 160, and the 5 pixels across count for nothing.
    // Past the centre the distance counts: the radius 100 moved by -130 becomes 30. The opening's
    // handle ends at (80.7, -29.3), about 110 degrees from the axis, which makes an opening of
    // about 220.
    MouseStep way;
    Int32 parameter;
    double expected;
  } const CASES[] = {
      {"rectangle's width", R"("6010": 0, "6020": 0)", "0, 0, 0", 0, {30, 5}, SizeX, 160},
      {"rectangle's height", R"("6010": 0, "6020": 0)", "0, 0, 0", 1, {5, -20}, SizeY, 120},
      {"disc's radius, past the centre", R"("6010": 0, "6020": 1)", "0, 0, 0", 0, {-130, 0}, Radius, 30},
      {"sector's radius", R"("6010": 1, "6021": 10)", z, 0, {20, 0}, Radius, 120},
      {"sector's opening",
       R"("6010": 1, "6021": 10)",
       above,
       1,
       {10, 100},
       Opening,
       2 * std::atan2(rim + 10, rim - 100)},
      {"sphere's radius", R"("6010": 2, "6022": 20)", "0, 0, 0", 0, {-50, 0}, Radius, 50},
      {"cube's width", R"("6010": 2, "6022": 21)", "0, 0, 0", 0, {10, 0}, SizeX, 120},
      {"cube's height", R"("6010": 2, "6022": 21)", "0, 0, 0", 1, {0, -10}, SizeY, 100},
      {"cube's depth, past the centre", R"("6010": 2, "6022": 21)", z, 2, {-80, 0}, SizeZ, 100},
      {"cylinder's radius", R"("6010": 2, "6022": 22)", "0, 0, 0", 0, {1, 0}, Radius, 101},
      {"cylinder's length", R"("6010": 2, "6022": 22)", z, 1, {10, 0}, Length, 140},
  };
  for (auto const& c : CASES) {
    SCOPED_TRACE(c.name);
    // A fresh document for each case, so every drag begins at the same measures.
    openLight(c.shape, c.rotation);
    expectDragged(c.handle, c.way, c.parameter, c.expected);
  }
}

// Azimuth 0 is +z, at the top when seen from above, and grows towards -x. The handles stand around the object, in the
// world's directions.
TEST_F(LightViews, TheHandlesOfTheSunSetItsAngles) {
  using namespace SunParameter;
  enum Handle { AzimuthHandle, ElevationHandle };
  // At azimuth PI / 2 and elevation PI / 4 the handle stands 70.7 to the left of the object and
  // 70.7 above it.
  double const high = 100 * std::sqrt(0.5);
  struct {
    char const* name;
    Seen from;
    double azimuth, elevation;
    Int32 handle;
    // Only the angle at which the mouse ends matters, not its distance: seen from above, the
    // azimuth's handle starts 100 above the centre, and 150 pixels down put it 50 below, which is
    // -z. "Below the horizon" ends 9.3 under the centre's height and gives a negative elevation.
    // Edge-on, the side of the centre decides: from -100 the 150 pixels lead to 50, which is all
    // the way to +x.
    MouseStep way;
    Int32 parameter;
    double expected;
  } const CASES[] = {
      {"to -x", Top, 0, PI / 4, AzimuthHandle, {-100, 100}, Azimuth, PI / 2},
      {"to +x", Top, 0, PI / 4, AzimuthHandle, {100, 100}, Azimuth, PI * 1.5},
      {"to -z", Top, 0, PI / 4, AzimuthHandle, {0, 150}, Azimuth, PI},
      {"higher", Front, PI / 2, PI / 4, ElevationHandle, {30, -20}, Elevation, std::atan2(high + 20, high - 30)},
      {"below the horizon", Front, PI / 2, PI / 4, ElevationHandle, {0, 80}, Elevation, std::atan2(high - 80, high)},
      {"both in one place, with Shift",
       Front,
       PI / 2,
       0,
       ElevationHandle,
       {100, -100, QUALIFIER::Shift},
       Elevation,
       PI / 2},
      // The circle of the handle is a line on the screen.
      {"edge-on", Front, PI / 2, PI / 4, AzimuthHandle, {150, 10}, Azimuth, PI * 1.5},
      {"edge-on from above", Top, PI / 2, PI / 4, ElevationHandle, {10, 0}, Elevation, 0},
  };
  for (auto const& c : CASES) {
    SCOPED_TRACE(c.name);
    // The parent is moved and turned, so a handle placed around the origin or in the parent's
    // directions would miss the expected angles.
    open(R"({ "type": 5140, "pos": [30, 0, 20], "rot": [1, 0, 0], "children": [ { "type": 1032153 } ] })", c.from);
    light = light->GetDown();
    light->SetParameter(Azimuth, c.azimuth);
    light->SetParameter(Elevation, c.elevation);
    expectDragged(c.handle, c.way, c.parameter, c.expected);
  }

  auto* const data = light->GetNodeData<ObjectData>();
  light->SetParameter(Elevation, 0.0);
  ::Vector const place = document->GetActiveView()->WorldToScreen(light->GetMg().offset + ::Vector(-100, 0, 0));
  // At elevation 0 both handles share one place. Without a key the azimuth's handle is found,
  // Shift reaches the elevation's, and Ctrl finds none.
  for (auto const& [qualifier, handle] :
       {std::pair(QUALIFIER::None, 0), std::pair(QUALIFIER::Shift, 1), std::pair(QUALIFIER::Ctrl, -1)})
    EXPECT_EQ(data->DetectHandle(light, document->GetActiveView(), Int32(place.x), Int32(place.y), qualifier), handle);
}

TEST_F(LightViews, TheSunStaysAheadWhenItIsDraggedAboveTheHorizon) {
  open(R"({ "type": 1032153, "pos": [0, 350, 400] })", Perspective);
  document->SetSelection(light, 0);
  light->SetParameter(SunParameter::Azimuth, 0.1);
  // The circle of the azimuth lies below the camera. Once the mouse is above the horizon, the ray
  // through it meets the circle's plane only behind the camera, which would throw the sun to the
  // opposite side.
  ASSERT_TRUE(HostScript::Get().DragHandle(light, 0, {{50, -20}, {50, -100}}));
  // A cosine above 0.9 keeps the azimuth within about 0.45 of straight ahead.
  EXPECT_GT(std::cos(light->GetDataInstance()->GetFloat(SunParameter::Azimuth)), 0.9);
}

TEST_F(LightViews, LightsShowTheirShapeInTheirColor) {
  openLight(R"("6010": 0, "6020": 0, "6111": [1, 0, 0])");
  std::vector<DrawRecord> drawn = getDrawn();
  ASSERT_EQ(drawn.size(), 4u);
  for (size_t i = 0; i < 4; ++i) {
    EXPECT_EQ(drawn[i].points[1], drawn[(i + 1) % 4].points[0]) << "the square is closed";
    // Corners lie at half the sizes 100 and 80.
    EXPECT_EQ(std::abs(drawn[i].points[0].x), 50);
    EXPECT_EQ(std::abs(drawn[i].points[0].y), 40);
    EXPECT_EQ(drawn[i].color, ::Vector(1, 0, 0));
  }
  document->SetSelection(light, 0);
  light->SetParameter(LightParameter::SizeX, 60.0);
  drawn = getDrawn();
  ASSERT_EQ(drawn.size(), 4u);
  EXPECT_EQ(std::abs(drawn[0].points[0].x), 30);
  // The selected light is drawn in white instead of its own red.
  EXPECT_EQ(drawn[0].color, ::Vector(1, 1, 1));

  openLight(R"("6010": 2, "6022": 20, "6040": 8)");
  drawn = getDrawn();
  ASSERT_EQ(drawn.size(), 3u) << "the host's circles";
  for (DrawRecord const& circle : drawn)
    for (::Vector const& point : circle.points) EXPECT_NEAR(point.GetLength(), 100, 1e-6);
  // A squeezed sphere can't be drawn with the host's circles, so it takes more records than three.
  // Doubling y undoes the squeeze and has to lead back to the radius 100.
  light->SetRelScale({1, 0.5, 1});
  for (DrawRecord const& line : getDrawn())
    for (::Vector const& p : line.points) EXPECT_NEAR(::Vector(p.x, 2 * p.y, p.z).GetLength(), 100, 1e-3);
  EXPECT_GT(getDrawn().size(), 3u);
}

TEST_F(LightViews, TheSunShowsWhereItStands) {
  open(R"({ "type": 1032153, "set": { "7021": 1.5707963267948966, "7022": 0.5 } })");
  ::Vector const sun(-100 * std::cos(0.5), 100 * std::sin(0.5), 0);
  // Counted before the selection, because the records that a selected sun adds follow these. They
  // serve as the offset into the later list.
  size_t const unselected = getDrawn().size();
  EXPECT_LT((getDrawn().front().points[1] - sun).GetLength(), 1e-6);
  light->SetParameter(SunParameter::Enabled, false);
  EXPECT_EQ(getDrawn().front().color, ::Vector(0.7, 0.7, 0.7));

  document->SetSelection(light, 0);
  std::vector<DrawRecord> const drawn = getDrawn();
  ASSERT_EQ(drawn.size(), unselected + 4) << "two lines and two arcs more";
  // The sun is still disabled here, but the colour of the selection goes before the grey.
  EXPECT_EQ(drawn.front().color, GetViewColor(ViewColor::SelectedObject));
  ::Vector const horizon(-100, 0, 0);
  // The first arc shows the azimuth, from +z along the horizon to the point below the sun. The
  // second goes on from that point up to the sun and shows the elevation.
  EXPECT_LT((drawn[unselected + 2].points.front() - ::Vector(0, 0, 100)).GetLength(), 1e-6);
  EXPECT_LT((drawn[unselected + 2].points.back() - horizon).GetLength(), 1e-6);
  EXPECT_LT((drawn[unselected + 3].points.front() - horizon).GetLength(), 1e-6);
  EXPECT_LT((drawn[unselected + 3].points.back() - sun).GetLength(), 1e-6);
}

TEST_F(LightViews, LogoAndStarAreDrawnAsLines) {
  open(R"({ "type": 5140 })");
  BaseDraw& view = *document->GetActiveView();
  // Counts what one call adds. The view isn't redrawn in between, so its records pile up and the
  // newest are at the end.
  auto const countLines = [&view](auto const& draw) {
    size_t const before = view.GetRecords().size();
    EXPECT_TRUE(draw());
    return view.GetRecords().size() - before;
  };
  NodePtr<SplineObject> const logo(DrawUtils::ConstructNubrixLogoSpline());
  ASSERT_TRUE(logo && logo->GetPointCount() == 40 && logo->GetSegmentCount() == 2);
  // The logo has two segments, and with 4 they come to 8 lines. With 0 there is nothing to draw,
  // which is reported as false.
  EXPECT_EQ(countLines([&] { return DrawUtils::DrawSpline(&view, logo.get(), 4); }), 8u);
  EXPECT_FALSE(DrawUtils::DrawSpline(&view, logo.get(), 0));

  ::Vector const place(7, 8, 9);
  EXPECT_EQ(countLines([&] { return DrawUtils::DrawLight(&view, 10, place); }), 9u);
  // Relies on the call just above having added the last nine records. Each line runs through the
  // place and is twice the given size long.
  for (auto line = view.GetRecords().end() - 9; line != view.GetRecords().end(); ++line) {
    EXPECT_LT(((line->points[0] + line->points[1]) / 2 - place).GetLength(), 1e-9);
    EXPECT_NEAR((line->points[1] - line->points[0]).GetLength(), 20, 0.01);
  }
}
