// The core's camera sees points where the host's view shows them.
#include "RenderTest.h"
#include "cinema/BaseDraw.h"
#include "cinema/Render.h"
#include "nubrixcore/src/scene/Cameras.h"
#include "nubrixcore/testing/CoreTest.h"
#include "renderer/newir/IrLinkTranslator.h"
#include "renderer/utils/CameraHandler.h"

using Kestal::Nubrix::CameraModel;
using Kestal::Nubrix::RenderSession;

namespace {

// Compares where the core and the host place the same world points on screen, then checks that an
// interactive render can be pointed at a copied camera. Each row of the table becomes scene text,
// is opened as a document and rendered, and the comparison runs inside the render's callback,
// where the prepared scene is available. The second test needs no render: it drives the camera
// handler by hand, with a link record that leads from the chosen camera to its copy.
struct CameraCase {
  char const* name;
  int width, height;
  // Members without outer braces, because the test splices them in after the camera's id. An empty
  // string would leave a dangling comma there.
  char const* camera;  // position, rotation, parameters
};
// The names become test names, so they must be unique and consist of letters and digits.
constexpr CameraCase CAMERAS[] = {
    {"Standard", 320, 240, R"("pos": [0, 0, -500])"},
    {"Turned", 640, 360, R"("pos": [300, 200, -400], "rot": [0.6, -0.4, 0.3])"},
    {"Upright", 200, 500, R"("pos": [-250, 80, 350], "rot": [3.5, 0.1, -1.2], "params": { "500": 50 })"},
    {"Telephoto", 333, 77, R"("pos": [0, 5000, -9000], "rot": [0, -0.507, 0], "params": { "500": 400, "1006": 24 })"},
    {"Scaled", 300, 200, R"("pos": [0, 0, -500], "scale": [2, 3, 0.5])"},
    {"Shifted", 320, 240, R"("pos": [0, 0, -500], "params": { "1118": 0.25, "1119": -0.4 })"},
    {"FarAway", 320, 240, R"("pos": [100000, 0, -500], "rot": [1.5708, 0, 0], "params": { "500": 36 })"},
    {"Parallel", 320, 240, R"("pos": [40, 90, -500], "rot": [0.3, -0.2, 0.1], "params": { "1001": 1 })"},
    {"ParallelZoomed", 512, 100,
     R"("pos": [0, 0, -500], "params": { "1001": 1, "1000": 3.5, "1118": -0.1, "1119": 0.3 })"},
    {"Right", 300, 200, R"("pos": [500, 0, 0], "rot": [0.5, 0.5, 0], "params": { "1001": 2 })"},
    {"Left", 300, 200, R"("pos": [-500, 0, 0], "params": { "1001": 3 })"},
    {"Front", 300, 200, R"("pos": [0, 10, -500], "params": { "1001": 4 })"},
    {"Back", 300, 200, R"("pos": [0, 0, 500], "params": { "1001": 5 })"},
    {"Top", 300, 200, R"("pos": [0, 500, 0], "params": { "1001": 6 })"},
    {"Bottom", 300, 200, R"("pos": [0, -500, 0], "params": { "1001": 7 })"},
};
// The test library finds this by argument lookup, so it has to stay in the namespace of
// CameraCase.
void PrintTo(CameraCase const& camera, std::ostream* out) { *out << camera.name; }

class Camera : public RenderTest, public testing::WithParamInterface<CameraCase> {};

}

TEST_P(Camera, AgreesWithTheHostsView) {
  auto const [name, width, height, parameters] = GetParam();
  open(std::string(R"({ "type": 5103, "id": "cam", )") + parameters + " }");
  Kestal::Nubrix::Testing::recordOnly(true);
  AutoAlloc<MultipassBitmap> bitmap(width, height, ColourMode::RgbaFloat);
  // The expectations sit in a callback that might not run at all; the count checked at the end
  // keeps the test from passing without a comparison.
  int compared = 0;
  Int32 const result =
      renderWatched(bitmap, Phase::ScenePrepared, [&, height = height, width = width](RenderSession& session) {
        CameraModel const camera(session.core->getScene().getCameraData(), {width, height});
        BaseDraw const* view = document->GetRenderBaseDraw();
        // A grid of three columns and three rows, each point 300 units deeper than the one before.
        // For 320 x 240, i = 5 gives column 2 and row 1: the screen point (320, 120) at depth
        // 1800.
        for (int i = 0; i < 9; ++i) {
          // Points all over the picture, near and far.
          Vector const point = view->ScreenToWorld(width * (i % 3) / 2.0, height * (i / 3) / 2.0, 300.0 * (1 + i));
          Vector const expected = view->WorldToScreen(point);
          auto const seen = camera.project({float(point.x), float(point.y), float(point.z)});
          EXPECT_NEAR(seen.x, expected.x, 0.5) << "point " << i;
          // The core counts y from the bottom and the host from the top: in a picture 240 high, 60
          // in the core is 180 in the host.
          EXPECT_NEAR(height - seen.y, expected.y, 0.5) << "point " << i;
          ++compared;
        }
      });
  EXPECT_EQ(result, RenderResult::Ok);
  EXPECT_EQ(compared, 9);
}

INSTANTIATE_TEST_SUITE_P(All, Camera, testing::ValuesIn(CAMERAS), [](auto const& info) { return info.param.name; });

// An interactive render shows the copy of the camera that the user looks through.
TEST_F(RenderTest, InteractiveRendersFollowTheUsersCamera) {
  // The order matters: the second camera serves as the copy and the third as the one the user
  // chose, both reached through GetNext.
  open(R"({ "type": 5103, "id": "cam" }, { "type": 5103 }, { "type": 5103 })");
  BaseDraw const* view = document->GetRenderBaseDraw();
  BaseObject* const copy = document->GetFirstObject()->GetNext();
  auto& chosen = static_cast<CameraObject&>(*copy->GetNext());
  VideoPostStruct call;
  call.document = document;
  Kestal::Nubrix::IrLinkTranslator links;
  // Leads from the chosen camera to the copy that stands for it in the render.
  links.records.forward[&chosen] = copy;

  Kestal::Nubrix::CameraHandler handler;
  EXPECT_TRUE(handler.isDirty(chosen));
  handler.overrideCamera(chosen);
  // The view does not look through the copy yet, so a difference is reported until
  // useOverriddenCamera has set it.
  EXPECT_TRUE(handler.overriddenCameraDiffers(call, links));
  handler.useOverriddenCamera(call, links);
  EXPECT_EQ(view->GetSceneCamera(document), copy);
  EXPECT_FALSE(handler.overriddenCameraDiffers(call, links));

  links.records.forward.clear();  // the editor camera has no copy
  EXPECT_TRUE(handler.overriddenCameraDiffers(call, links));
  handler.useOverriddenCamera(call, links);
  // Without a link the view must drop the earlier copy and hold no scene camera, and that state
  // counts as up to date.
  EXPECT_EQ(view->GetSceneCamera(document), nullptr);
  EXPECT_FALSE(handler.overriddenCameraDiffers(call, links));
}
