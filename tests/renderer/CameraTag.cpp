// The tag that gives a camera its own exposure, lens and post-processing.
#include <numbers>

#include "RenderTest.h"
#include "app/Plugin.h"
#include "cinema/BaseTag.h"
#include "cinema/NodeMessages.h"
#include "cinema/TagData.h"
#include "nubrixcore/src/scene/Cameras.h"
#include "nubrixcore/testing/CoreTest.h"
#include "plugin/PluginIds.h"
#include "renderer/RenderParameters.h"
#include "renderer/utils/CameraProperties.h"
#include "renderer/utils/SynchronizedSettings.h"
#include "tags/CameraParameters.h"

using namespace Kestal::Nubrix;
namespace Tag = CameraTagParameter;
namespace Testing = Kestal::Nubrix::Testing;

namespace {

// Checks the camera tag from its parameters through to what a render receives. The fixture opens a
// document with a camera and a null object and puts a new tag on the camera; the tests then edit
// the tag or the camera and read the other side. SetParameter runs the tag's own handling, while
// writes through GetDataInstance go straight into the container, so the two are not
// interchangeable here. Several tests run a table of cases on one tag, where each row starts from
// what the rows before it left.
class CameraTags : public RenderTest {
 protected:
  void SetUp() override {
    RenderTest::SetUp();
    open(R"({ "type": 5103, "id": "cam" }, { "type": 5140, "name": "null" })");
    camera = document->GetFirstObject();
    tag = camera->MakeTag(TagType::Camera);
    // A failure here skips the test's body, which would otherwise use a null tag or one without
    // its plugin data.
    ASSERT_TRUE(tag && tag->GetNodeData<TagData>());
  }
  void TearDown() override {
    // One test puts the document into the host's list, so it is closed through the host, and
    // before the base fixture is torn down.
    KillDocument(document);
    RenderTest::TearDown();
  }
  // Reads any number as a double, so whole-numbered presets can be compared as well. A refused
  // read fails the test but does not stop it.
  static double get(BaseList2D* node, Int32 id) {
    GeData value;
    EXPECT_TRUE(node->GetParameter(id, value));
    return value.GetFloat();
  }
  bool isEnabled(Int32 id) const { return tag->GetEnabling(id, {}, {}, nullptr); }

  BaseObject* camera = nullptr;
  BaseTag* tag = nullptr;
};

}

TEST_F(CameraTags, ShareValuesWithTheCamera) {
  // Presets are scaled whole numbers: shutter by 1000, f-number and sensor width by 10, ISO by 1.
  // The tag holds the shutter as a reciprocal, so 30 is 1/30 s in the camera and preset 30000, and
  // preset 500 is 0.5, or 2 s. A shutter of 0 becomes 1000 s instead of a division by zero.
  // F-number 2.000005 still matches preset 20, but 2.00002 does not.
  struct {
    Int32 id;
    double value;
    Int32 cameraId;
    double ofCamera;
    // The preset expected after the edit; 0 stands for a value that no preset has.
    Int32 presetId, preset;
  } const cases[] = {
      {Tag::Shutter, 30, HostCamera::ShutterTime, 1 / 30., Tag::ShutterPreset, 30000},
      {Tag::Shutter, 45, HostCamera::ShutterTime, 1 / 45., Tag::ShutterPreset, 0},
      {Tag::Shutter, 0, HostCamera::ShutterTime, 1000, Tag::ShutterPreset, 0},
      {Tag::FNumber, 5.6, HostCamera::FNumber, 5.6, Tag::FNumberPreset, 56},
      {Tag::FNumber, 5.65, HostCamera::FNumber, 5.65, Tag::FNumberPreset, 0},
      {Tag::FNumber, 2.000005, HostCamera::FNumber, 2.000005, Tag::FNumberPreset, 20},
      {Tag::FNumber, 2.00002, HostCamera::FNumber, 2.00002, Tag::FNumberPreset, 0},
      {Tag::SensorWidth, 22, HostCamera::SensorWidth, 22, Tag::SensorPreset, 220},
      {Tag::Iso, 400, HostCamera::Iso, 400, Tag::IsoPreset, 400},
      {Tag::Iso, 300, HostCamera::Iso, 300, Tag::IsoPreset, 0},
      {Tag::Iso, 12800, HostCamera::Iso, 12800, Tag::IsoPreset, 0},
      // A preset sets the value, in both.
      {Tag::FNumberPreset, 80, HostCamera::FNumber, 8, Tag::FNumberPreset, 80},
      {Tag::ShutterPreset, 500, HostCamera::ShutterTime, 2, Tag::ShutterPreset, 500},
      {Tag::SensorPreset, 525, HostCamera::SensorWidth, 52.5, Tag::SensorPreset, 525},
      {Tag::IsoPreset, 0, HostCamera::Iso, 12800, Tag::IsoPreset, 0},
      {Tag::IsoPreset, 1600, HostCamera::Iso, 1600, Tag::IsoPreset, 1600},
      {Tag::WhiteBalance, 4000, HostCamera::WhiteBalance, 4000, Tag::IsoPreset, 1600},
      {Tag::FocusDistance, 70, HostCamera::FocusDistance, 70, Tag::IsoPreset, 1600},
  };
  // The order of the rows counts. ISO preset 0 keeps the 12800 of an earlier row, and the last two
  // rows check that the ISO preset is still 1600 after other values change.
  for (auto const& test : cases) {
    SCOPED_TRACE(std::to_string(test.id) + " = " + std::to_string(test.value));
    tag->SetParameter(test.id, test.value);
    EXPECT_NEAR(get(camera, test.cameraId), test.ofCamera, 1e-9);
    EXPECT_EQ(get(tag, test.presetId), test.preset);
  }
  // Edits of the camera show in the tag, and a render reads them there.
  camera->SetParameter(HostCamera::ShutterTime, 1 / 125.);
  EXPECT_NEAR(get(tag, Tag::Shutter), 125, 1e-9);
  // The container itself must hold the new value, not only the answer that GetParameter gives.
  EXPECT_NEAR(tag->GetDataInstance()->GetFloat(Tag::Shutter), 125, 1e-9);
  EXPECT_EQ(get(tag, Tag::ShutterPreset), 125000);
}

// A render may look from any object; what a camera would say stands in the tag alone then.
TEST_F(CameraTags, GiveOtherObjectsALens) {
  BaseObject* const null = document->FindObject("null");
  BaseTag* const lens = null->MakeTag(TagType::Camera);
  // A null object has no camera parameters to share, so the values have to stay in the tag.
  lens->SetParameter(Tag::SensorWidth, 22);
  lens->SetParameter(Tag::FocusDistance, 70);
  BaseContainer const& settings = *getVideoPost()->GetDataInstance();
  CameraSensorProperties sensor;
  // The argument named null is the object, not a null pointer; the loader gets the object and has
  // to find the tag on it.
  sensor.load(settings, null);
  EXPECT_EQ(sensor.sensorWidth, 22);
  CameraDofProperties dof;
  dof.load(*document, settings, null, false);
  EXPECT_EQ(dof.focusDistance, 70);
}

TEST_F(CameraTags, UndoAlsoReachesTheCamera) {
  // One preset and one plain value: 40 means f/4 for the first and ISO 40 for the second.
  for (auto const& [id, cameraId] :
       {std::pair(Tag::FNumberPreset, HostCamera::FNumber), std::pair(Tag::Iso, HostCamera::Iso)}) {
    double const before = get(camera, cameraId);
    document->StartUndo();
    DescriptionCheck check{document, id};
    // The test adds nothing to the undo step itself. What Undo restores in the camera must have
    // been recorded by the tag, so the announcement and the edit both come between StartUndo and
    // EndUndo.
    tag->Message(NodeMessage::CheckUpdate, &check);
    tag->SetParameter(id, 40);
    document->EndUndo();
    // Without a real change the comparison after Undo would prove nothing.
    EXPECT_NE(get(camera, cameraId), before);
    EXPECT_TRUE(document->Undo());
    EXPECT_EQ(get(camera, cameraId), before);
  }
}

TEST_F(CameraTags, BeginWithWhatTheDocumentRenders) {
  BaseContainer& settings = *getVideoPost()->GetDataInstance();
  // Set before the Created message is sent, because the tag copies the document's values when it
  // handles that message.
  settings.SetFloat(RenderParameters::Exposure, 1.5);
  settings.SetFloat(RenderParameters::Vignette, 0.25);
  EXPECT_FALSE(isEnabled(Tag::Exposure));
  tag->Message(NodeMessage::Created, document);
  EXPECT_EQ(get(tag, Tag::Exposure), 1.5);
  EXPECT_EQ(get(tag, Tag::Vignette), 0.25);
  // The message also turns on the switches these parameters depend on: exposure was disabled
  // before it.
  for (Int32 const id : {Tag::Exposure, Tag::Contrast, Tag::Vignette, Tag::BloomSize, Tag::SharpenAmount, Tag::Iso})
    EXPECT_TRUE(isEnabled(id)) << id;
  // Depth of field and projection stay off until the user asks for them.
  for (Int32 const id : {Tag::Dof, Tag::Projection}) EXPECT_FALSE(isEnabled(id)) << id;
  EXPECT_NEAR(get(tag, Tag::EyeDistance), 6.3, 1e-9);
}

TEST_F(CameraTags, OfferWhatTheirChoicesNeed) {
  EXPECT_TRUE(isEnabled(Tag::FocusDistance));
  // A focus object determines the distance, so the typed distance is no longer offered.
  camera->GetDataInstance()->SetLink(HostCamera::FocusObject, document->FindObject("null"));
  EXPECT_FALSE(isEnabled(Tag::FocusDistance));

  using Values = std::vector<std::pair<Int32, Int32>>;
  // The rows build on each other. Row three sets only the aperture to 2 and relies on the depth of
  // field switched on in rows one and two; row five sets projection 5 and relies on the stereo
  // setting of row four.
  struct {
    Values values;
    std::vector<Int32> on, off;
  } const cases[] = {
      {{{Tag::DofOn, 1}}, {Tag::Dof, Tag::WhiteBalance}, {Tag::Aperture, Tag::Blades, Tag::Iso}},
      {{{Tag::Dof, 1}, {Tag::Aperture, 1}}, {Tag::Aperture, Tag::Blades}, {Tag::BokehShader}},
      {{{Tag::Aperture, 2}}, {Tag::BokehShader}, {Tag::Blades}},
      {{{Tag::ProjectionOn, 1}, {Tag::Projection, 1}, {Tag::Stereo, 1}}, {Tag::CylinderHeight}, {Tag::EyeDistance}},
      {{{Tag::Projection, 5}}, {Tag::EyeDistance, Tag::FisheyeCrop}, {Tag::Convergence, Tag::FisheyeFocalLength}},
      {{{Tag::FisheyeFormat, 3}, {Tag::ConvergenceMode, 1}},
       {Tag::FisheyeFocalLength, Tag::Convergence},
       {Tag::FisheyeCrop}},
  };
  for (auto const& test : cases) {
    for (auto const& [id, value] : test.values) tag->SetParameter(id, value);
    for (Int32 const id : test.on) EXPECT_TRUE(isEnabled(id)) << id;
    for (Int32 const id : test.off) EXPECT_FALSE(isEnabled(id)) << id;
  }
}

TEST_F(CameraTags, KeepTheFisheyeWithinItsMapping) {
  constexpr double PI = std::numbers::pi;
  // The limits, in radians, follow pi / |mapping|: 2 gives pi / 2 and -1 gives pi. They are capped
  // at a full turn for mappings up to 0, and about one degree below it for positive ones, so 0.5
  // gives 6.265732. Mappings 0, -0.5, -1 and 0.5 are presets 0 to 3; others show as 4.
  struct {
    double mapping, limit;
    Int32 preset;
  } constexpr cases[] = {{0, 6.2831855, 0},     {0.25, 6.265732, 4}, {2, PI / 2, 4},
                         {-0.25, 6.2831855, 4}, {-1, PI, 2},         {0.5, 6.265732, 3}};
  for (auto const& [mapping, limit, preset] : cases) {
    SCOPED_TRACE(mapping);
    tag->SetParameter(Tag::FisheyeMapping, mapping);
    // 7 is more than a full turn, so it exceeds the limit of each row and has to be cut by the
    // CheckValues message that follows.
    tag->SetParameter(Tag::FisheyeFov, 7);
    tag->Message(NodeMessage::CheckValues, nullptr);
    EXPECT_NEAR(get(tag, Tag::FisheyeFov), limit, 1e-6);
    EXPECT_EQ(get(tag, Tag::FisheyeMappingPreset), preset);
  }
  tag->SetParameter(Tag::FisheyeMappingPreset, 1);
  EXPECT_EQ(get(tag, Tag::FisheyeMapping), -0.5);
}

// Halfway to the edge of a picture of 180 degrees each mapping shows another angle.
TEST_F(CameraTags, FisheyesRenderWithTheirMapping) {
  constexpr int SIZE = 64, FISHEYE = 5;
  // Indexed by preset, for a point halfway between the centre and an edge at 90 degrees. Preset 0
  // is linear: 90 / 2 = 45. Preset 1 is 2 asin(sin 45° / 2) = 41.41, preset 2 is asin(1 / 2) = 30,
  // and preset 3 is 2 atan(tan 45° / 2) = 53.13.
  constexpr double DEGREES[] = {45, 41.41, 30, 53.13};
  tag->SetParameter(Tag::ProjectionOn, true);
  tag->SetParameter(Tag::Projection, FISHEYE);
  Testing::recordOnly(true);
  for (Int32 preset = 0; preset < Int32(std::size(DEGREES)); ++preset) {
    SCOPED_TRACE(preset);
    tag->SetParameter(Tag::FisheyeMappingPreset, preset);
    AutoAlloc<MultipassBitmap> bitmap(SIZE, SIZE, ColourMode::RgbaFloat);
    // The model is built inside the render, so the mapping is checked after its whole way from the
    // tag into the core's camera data.
    renderWatched(bitmap, Phase::ScenePrepared, [&](RenderSession& session) {
      CameraModel const model(session.core->getScene().getCameraData(), {SIZE, SIZE});
      Sampler sampler(0, 0, {}, 0);
      CameraSample sample;
      // Pixel (48, 32) lies on the middle row, halfway to the right edge. On failure the assertion
      // leaves only this callback, and the loop goes on.
      ASSERT_TRUE(model.createSample({SIZE * 0.75f, SIZE * 0.5f}, sampler, sample));
      // The z component of a unit direction is the cosine of its angle to the viewing axis.
      EXPECT_NEAR(std::acos(sample.ray.direction.z) * 180 / std::numbers::pi, DEGREES[preset], 0.01);
    });
  }
}

// Former tags had no switch for bloom and glare.
TEST_F(CameraTags, FormerOnesKeepTheirGlow) {
  BaseContainer& c = *tag->GetDataInstance();
  // Levels 0 and 1 predate the switch, so it is derived from the bloom: 0.2 turns it on, 0 leaves
  // it off. At level 2 the stored switch counts, even with bloom at 0.2.
  for (auto const& [level, bloom, isOn] : {std::tuple(0, 0.2, true), {1, 0.2, true}, {1, 0., false}, {2, 0.2, false}}) {
    c.SetBool(Tag::BloomGlare, false);
    c.SetFloat(Tag::BloomIntensity, bloom);
    c.SetFloat(Tag::BloomThreshold, 0);
    // The values already stand in the container, so Read gets no file and only the conversion by
    // level is tested.
    EXPECT_TRUE(tag->GetNodeData<TagData>()->Read(tag, nullptr, level));
    EXPECT_EQ(c.GetBool(Tag::BloomGlare), isOn) << level;
  }
}

// After a render, edits of its camera's tag change the picture, and those of other cameras' tags do not.
TEST_F(CameraTags, EditsReachTheRender) {
  InsertDocument(document);
  SetActiveDocument(document);
  tag->GetDataInstance()->SetBool(Tag::OverrideExposure, true);
  AutoAlloc<MultipassBitmap> bitmap(16, 16, ColourMode::RgbaFloat);
  // This flag makes the render use the global session, whose settings are inspected afterwards.
  ASSERT_EQ(RenderDocument(document, document->GetActiveRenderData()->GetData(), nullptr, nullptr, bitmap,
                           RENDERFLAGS::ExternalRender | RENDERFLAGS::PictureViewer, nullptr),
            RenderResult::Ok);
  SynchronizedSettings& settings = *getNubrixPlugin()->globalSession->settings;
  tag->SetParameter(Tag::Exposure, 1.25);
  // 1.25 is exact in single precision, so the values can be compared without a tolerance.
  EXPECT_EQ(settings.get(Setting::Exposure).toFloat(), 1.25f);

  getVideoPost()->GetDataInstance()->SetFloat(RenderParameters::Exposure, -2);
  // With its override off, the tag gives way to the document's exposure, which was changed to -2
  // just before.
  tag->SetParameter(Tag::OverrideExposure, false);
  EXPECT_EQ(settings.get(Setting::Exposure).toFloat(), -2);

  BaseObject* const other = BaseObject::Alloc(Ocamera);
  document->InsertObject(other, nullptr, nullptr);
  BaseTag* const ofOther = other->MakeTag(TagType::Camera);
  ofOther->SetParameter(Tag::OverrideExposure, true);
  ofOther->SetParameter(Tag::Exposure, 3);
  // The other camera's 3 must not replace the -2 of the camera that was rendered.
  EXPECT_EQ(settings.get(Setting::Exposure).toFloat(), -2);
}
