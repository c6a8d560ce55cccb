// Post-processing between the render settings, the camera that overrides them, and the last render.
#include "RenderTest.h"
#include "app/Plugin.h"
#include "cinema/BaseDraw.h"
#include "cinema/BaseTag.h"
#include "cinema/CustomData.h"
#include "nubrix/C4DNodeUuid.h"
#include "plugin/PluginIds.h"
#include "renderer/RenderParameters.h"
#include "renderer/RenderVP.h"
#include "renderer/utils/CameraPostProcessing.h"
#include "renderer/utils/RenderSettingSynchronizer.h"
#include "renderer/utils/SynchronizedSettings.h"
#include "tags/CameraParameters.h"
#include "utils/CustomTypes.h"

using namespace Kestal::Nubrix;
using Kestal::Stack;
using Kestal::Vector2;
using LoadFlag = CameraPostProcessingProperties::LoadFlag;

namespace {

class PostProcessing : public RenderTest {
 protected:
  // Closes the document that a test leaves in the member, before the base class cleans up. A test
  // that opens several closes the others itself.
  void TearDown() override {
    KillDocument(document);
    RenderTest::TearDown();
  }
  // Hands the document to the host and makes it the active one, as changes from the frame-buffer
  // window have to find it there. The white balance of 3000 and the denoise mode are known
  // starting points for the later comparisons.
  void openAsUser(std::string const& objects) {
    open(objects);
    InsertDocument(document);
    SetActiveDocument(document);
    BaseContainer& settings = getSettings();
    settings.SetFloat(RenderParameters::WhiteBalance, 3000);
    settings.SetInt32(RenderParameters::DenoiseMode, 1);
  }
  // Renders the active settings into a small bitmap with the flags of a picture viewer render.
  // Callers wrap it in ASSERT_NO_FATAL_FAILURE, since its own ASSERT ends just this helper.
  void renderInWindow() {
    AutoAlloc<MultipassBitmap> bitmap(16, 16, ColourMode::RgbaFloat);
    ASSERT_EQ(RenderDocument(document, document->GetActiveRenderData()->GetData(), nullptr, nullptr, bitmap,
                             RENDERFLAGS::ExternalRender | RENDERFLAGS::PictureViewer, nullptr),
              RenderResult::Ok);
  }
  // A reference into the video post's own container: writing to it changes the document, and
  // keeping the old values takes a copy.
  BaseContainer& getSettings() const { return *getVideoPost()->GetDataInstance(); }
  // Relies on the scenes here listing their camera first.
  BaseObject* getCamera() const { return document->GetFirstObject(); }
};

}

TEST_F(PostProcessing, CamerasOverrideGroups) {
  // The render settings get 3000 below, so that number means the camera leaves white balance
  // alone. The last row shows that groups are separate: it overrides bloom and sharpening, yet
  // 3000 stays. In the fourth row 9092 switches tone mapping on and the tag's 5000 wins.
  struct {
    char const *camera, *overrides;
    float whiteBalance;
  } const cases[] = {
      {R"("type": 5103, "params": { "1311": 4000 })", "white balance", 4000},
      {R"("type": 5140)", "", 3000},
      {R"("type": 5103, "tags": [{ "type": 1032177 }])", "", 3000},
      {R"("type": 5140, "tags": [{ "type": 1032177, "params": { "9092": 1, "9044": 5000 } }])", "tone mapping", 5000},
      {R"("type": 5103, "tags": [{ "type": 1032177, "params": { "9091": 1, "9092": 1, "9093": 1, "9044": 5000 } }])",
       "exposure, tone mapping and vignette", 5000},
      {R"("type": 5103, "tags": [{ "type": 1032177, "params": { "9094": 1, "9096": 1 } }])",
       "bloom and glare and sharpening", 3000},
  };
  for (auto const& [camera, overrides, whiteBalance] : cases) {
    SCOPED_TRACE(camera);
    open(std::string(R"({ "id": "cam", )") + camera + " }");
    getSettings().SetFloat(RenderParameters::WhiteBalance, 3000);
    CameraPostProcessingProperties properties;
    properties.update(getSettings(), getCamera(), false, LoadFlag::ResetAndExposure);
    EXPECT_EQ(properties.getOverridesNames().toUtf8(), overrides);
    EXPECT_EQ(properties.getActiveProperty(Setting::WhiteBalance).toFloat(), whiteBalance);
  }
}

TEST_F(PostProcessing, TellsWhatIsSynchronised) {
  openAsUser(R"({ "type": 5103, "id": "cam", "name": "Closeup" })");
  CameraPostProcessingProperties properties;
  auto load = [&] { properties.update(getSettings(), getCamera(), false, LoadFlag::ResetAndExposure); };
  auto expect = [&](std::string const& text, uint32_t controls) {
    auto const info = properties.getInfoText();
    EXPECT_EQ(info.text.toUtf8(), text);
    EXPECT_EQ(info.controlMask, controls);
  };
  load();
  // No links have been attached yet, which reads as a closed document.
  expect("Document was closed, values won't be synchronized.", 0xFFFC0);
  properties.attachLinks(document->GetMarker(), C4DNodeUuid(getCamera()));
  expect("White balance controls are synchronized with 'Closeup'.", 0xFFFC0);
  // The document is still known but the camera's id is empty, which is how a removed camera looks.
  properties.attachLinks(document->GetMarker(), {});
  expect("Camera was removed, controls for white balance won't be synchronized.", 0xFFFC0);

  getSettings().SetBool(RenderParameters::PhotographicExposure, true);
  getSettings().SetInt32(RenderParameters::DenoiseMode, 0);
  // Loads the changed settings again. The links survive this, as the text still speaks of a
  // removed camera and not of a closed document. The mask goes from 0xFFFC0 to 0xFF780, so it
  // loses the two bits 0x40 and 0x800 while the text gains two paragraphs.
  load();
  expect(
      "Camera was removed, controls for white balance won't be synchronized.\n\n"
      "EV spinner is disabled because photographic exposure is being used.\n\n"
      "To use 'Denoise amount', enable denoising in Render Settings before rendering.",
      0xFF780);
  // Replaces the messages gathered so far and clears the whole mask.
  properties.disableByAnimation();
  expect("Tone mapping is not supported during rendering of animation.", 0);
}

// What the frame-buffer window changes after a render lands in the document.
TEST_F(PostProcessing, ChangesReachTheDocument) {
  openAsUser(R"({ "type": 5103, "id": "cam" }, { "type": 5160 })");
  getSettings().SetFloat(RenderParameters::Exposure, 0.1);
  // A copy on purpose: a reference would be compared with itself further down.
  BaseContainer const before = getSettings();
  ASSERT_NO_FATAL_FAILURE(renderInWindow());
  // Gives changes that arrive through the host's event loop time to show up before the comparison.
  host->PumpUntil([] { return false; }, 50);
  EXPECT_TRUE(getSettings() == before) << "a render alone changes nothing";

  SynchronizedSettings& settings = *getNubrixPlugin()->globalSession->settings;
  // Three values come in before the host is pumped, as when a control is dragged. What counts is
  // that the document ends at the last one, 1.5.
  for (float const dragged : {0.5f, 1.f, 1.5f}) settings.set(Setting::Exposure, dragged);
  EXPECT_TRUE(host->PumpUntil([&] { return getSettings().GetFloat(RenderParameters::Exposure) == 1.5; }, 60000));
  settings.set(Setting::WhiteBalance, 4500.f);
  // This camera overrides white balance, so the change goes to the camera, and the render settings
  // keep their 3000.
  EXPECT_TRUE(host->PumpUntil(
      [&] { return getCamera()->GetDataInstance()->GetFloat(HostCamera::WhiteBalance) == 4500; }, 60000));
  EXPECT_EQ(getSettings().GetFloat(RenderParameters::WhiteBalance), 3000);

  for (bool on : {true, false}) {
    settings.set(Setting::PhotographicExposure, on);
    EXPECT_TRUE(
        host->PumpUntil([&] { return getSettings().GetBool(RenderParameters::PhotographicExposure) == on; }, 60000));
    // The two exposure switches exclude each other: turning one on turns the other off, and back
    // again.
    EXPECT_EQ(getSettings().GetBool(RenderParameters::SimpleExposure), !on);
  }

  // The coordinates are fractions that a float holds exactly, so the list can be compared for
  // equality after its way through the container.
  Stack<Vector2> const corners{{0, 0}, {1, 0}, {1, 1}, {0, 1}, {0.25f, 0.5f}};
  settings.set(Setting::RenderRegions, corners);
  auto getRegions = [&] {
    return reinterpretVec2Array(RenderParameters::RenderRegions, getSettings(), PropertyType::Vec2Array);
  };
  EXPECT_TRUE(host->PumpUntil([&] { return getRegions() == Property(corners); }, 60000));
}

TEST_F(PostProcessing, ChangesStayOutOfTheNextDocument) {
  openAsUser(R"({ "type": 5103, "id": "cam" }, { "type": 5160 })");
  ASSERT_NO_FATAL_FAILURE(renderInWindow());
  // Keeps the first document open while the member is free for the second one.
  BaseDocument* former = std::exchange(document, nullptr);
  openAsUser(R"({ "type": 5103, "id": "cam" }, { "type": 5160 })");
  Float const exposure = getSettings().GetFloat(RenderParameters::Exposure);
  SynchronizedSettings& settings = *getNubrixPlugin()->globalSession->settings;
  // Set while the last render still belongs to the former document, and not pumped before the next
  // render starts. It is therefore pending at the moment when the target changes.
  settings.set(Setting::Exposure, 1.5f);
  ASSERT_NO_FATAL_FAILURE(renderInWindow());
  settings.set(Setting::Vignette, 0.5f);
  // This change comes after the second render and has to arrive. Waiting for it makes sure that
  // the host has had its turn, so the exposure check below doesn't pass merely by coming too
  // early.
  EXPECT_TRUE(host->PumpUntil([&] { return getSettings().GetFloat(RenderParameters::Vignette) == 0.5; }, 60000));
  EXPECT_EQ(getSettings().GetFloat(RenderParameters::Exposure), exposure);
  // TearDown closes the document in the member, which is the second one by now.
  KillDocument(former);
}

TEST_F(PostProcessing, CurvesKeepTheirHandles) {
  SplineData drawn;
  // Leaves the three knots below as the only ones.
  drawn.FlushKnots();
  for (double const x : {0., 0.5, 1.})
    drawn.InsertKnot({.position = {x, x, 0}, .leftTangent = {-0.25, 0.125, 0}, .rightTangent = {0.25, 0, 0}});
  Property const value = reinterpret<Property>(GeData(CustomType::Spline, drawn), PropertyType::Vec2Array);
  GeData const returned = reinterpret<GeData>(value, -1);
  auto const* const spline = static_cast<SplineData const*>(returned.GetCustomData(CustomType::Spline));
  ASSERT_TRUE(spline);
  // These places lie between the knots at 0, 0.5 and 1, where the curve depends on the handles.
  for (double const x : {0.1, 0.3, 0.7, 0.9}) EXPECT_NEAR(spline->GetPoint(x).y, drawn.GetPoint(x).y, 1e-6);
  // The knots lie on the line y = x, so a curve without handles would give 0.3 here. Were the
  // drawn one that straight, losing the handles would go unnoticed above.
  EXPECT_GT(std::abs(drawn.GetPoint(0.3).y - 0.3), 0.02) << "bent";
}

// The settings show beside their value who has another one.
TEST_F(PostProcessing, CamerasFocusByThemselves) {
  constexpr int SETTINGS_NODE = 1;
  // Stands for one row of the settings: the container's id names the parameter, and the link put
  // into it names the node that is shown.
  BaseContainer field(RenderParameters::FocusDistance);
  for (std::string const tag : {"", R"(, "tags": [{ "type": 1032177 }])"}) {
    openAsUser(R"({ "type": 5103, "id": "cam")" + tag + " }");
    // The lookup gets just the field, so the camera has to be the one the view uses.
    document->GetActiveView()->UseCamera(getCamera());
    field.SetLink(SETTINGS_NODE, getVideoPost());
    BaseList2D* expected = getCamera();
    // With a camera tag the tag holds the value, and without one the camera itself does.
    if (!tag.empty()) expected = getCamera()->GetTag(TagType::Camera);
    EXPECT_EQ(RenderVP::findOverridingNode(field), expected);
    // The second document is left for TearDown.
    if (tag.empty()) KillDocument(document);
  }
}
