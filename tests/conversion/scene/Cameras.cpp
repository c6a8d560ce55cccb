// Cameras that get the renderer's camera tag.
#include "cinema/BaseTag.h"
#include "cinema/NodeTypes.h"
#include "cinema/RenderData.h"
#include "conversion/scene/ConversionTest.h"
#include "conversion/scene/definitions/objects/CinemaCamera.h"
#include "conversion/scene/definitions/tags/NubrixCameraTag.h"
#include "conversion/scene/definitions/tags/TarvCameraTag.h"
#include "plugin/PluginIds.h"
#include "renderer/RenderVP.h"
#include "renderer/utils/CameraPostProcessing.h"
#include "renderer/utils/CameraProperties.h"
#include "tags/CameraParameters.h"

using namespace Kestal::Nubrix;

namespace Tag = Kestal::Nubrix::CameraTagParameter;

namespace {

// Converts host cameras, bare or with a Tarv tag, and checks that the renderer is given the same
// values as before. Apart from the check of new nodes, the tests open a small scene from JSON, run
// `convert`, which leaves the redone result in the document, and then look nodes up by name again.
// The render settings hold an exposure unlike that of the Tarv tags, so an expected number shows
// which of the two sources it came from.
class ForeignCameras : public ConversionTest {
 protected:
  // Settings of the user's own, none of which is a new tag's.
  void openCamera(std::string const& members) {
    // `members` is pasted into the camera's JSON object as it stands, so it has to be a
    // comma-separated list without a comma at its end.
    open(R"("objects": [{ "type": 5103, "name": "camera", )" + members + R"( }],
         "render": [{ "params": { "5300": 1030480 }, "videoPosts": [{ "type": 1030480, "params": {
           "2302": 4.0, "2303": 125.0, "2305": 800.0, "2603": 1.5, "2604": 2.0, "2605": 1.2, "2601": 5000,
           "2615": 0.5 } }] }])");
  }
  // What post-processing gets, and the sensor's values.
  std::vector<Property> getLook() const {
    BaseContainer const* const settings = RenderVP::find(document)->GetDataInstance();
    BaseObject* const camera = findObject("camera");
    CameraPostProcessingProperties properties;
    properties.update(settings, camera, false, CameraPostProcessingProperties::LoadFlag::ResetAndExposure);
    std::vector<Property> look;
    for (PostProcessPropertyInfo const& row : PostProcessPropertyInfo::getProperties())
      look.push_back(properties.getActiveProperty(row.coreId));
    CameraSensorProperties sensor;
    sensor.load(settings, camera);
    // Narrowed to float, so before and after are compared at that precision.
    for (double const value : {sensor.sensorWidth, sensor.fNumber, sensor.iso, sensor.shutter})
      look.push_back(float(value));
    return look;
  }
  // Needs the renderer's tag on the camera, so call it only after `convert`.
  GeData get(Int32 id) const {
    GeData value;
    findObject("camera")->GetTag(TagType::Camera)->GetParameter(id, value);
    return value;
  }
};

// Gives one complete "tags" member, to which a caller may append further members after a comma.
std::string tarvCamera(std::string const& parameters) {
  return R"("tags": [{ "type": 1020898, "params": { )" + parameters + " } }]";
}

}

TEST_F(ForeignCameras, HaveTheValuesOfNewNodes) {
  // A value equal to the definition's preset is not written. Were the preset unlike a new node's
  // value, the node would silently keep the wrong one.
  EXPECT_EQ(getDifferences<Conversion::Objects::Cinema::Camera>(), std::set<Int32>{});
  EXPECT_EQ(getDifferences<Conversion::Tags::Tarv::CameraTag>(), std::set<Int32>{});
  EXPECT_EQ(getDifferences<Conversion::Tags::Nubrix::CameraTag>(), std::set<Int32>{});
}

TEST_F(ForeignCameras, LookAsBeforeWhenConverted) {
  for (std::string const& members : {std::string(R"("params": { "1311": 3200.0 })"), tarvCamera(R"("1099": false)")}) {
    SCOPED_TRACE(members);
    openCamera(members);
    auto const before = getLook();
    convert();
    ASSERT_TRUE(findObject("camera")->GetTag(TagType::Camera));
    EXPECT_FALSE(findObject("camera")->GetTag(NodeType::TarvCameraTag));
    auto const after = getLook();
    // Both lists hold the same rows in the same order, so an index means the same property in
    // each.
    for (size_t i = 0; i < before.size(); ++i) EXPECT_TRUE(before[i] == after[i]) << i;
    EXPECT_TRUE(get(Tag::OverrideExposure).GetBool() && get(Tag::OverrideToneMapping).GetBool());
    EXPECT_FALSE(get(Tag::OverrideVignette).GetBool());  // still the render settings'
  }
}

TEST_F(ForeignCameras, TakeOverWhatTarvsTagSays) {
  openCamera(tarvCamera(R"("1010": 400.0, "1004": 2.0, "1005": 30.0, "1024": 5, "1002": 2.0)"));
  convert();
  // The host's camera says the same, and so the tag does not follow it back.
  BaseObject* const camera = findObject("camera");
  EXPECT_EQ(get(Tag::Iso).GetFloat(), 400);
  EXPECT_EQ(get(Tag::FNumber).GetFloat(), 2);
  EXPECT_NEAR(get(Tag::Shutter).GetFloat(), 30, 1e-9);
  // 5500 stands neither in the tag's parameters nor in the render settings above.
  EXPECT_EQ(get(Tag::WhiteBalance).GetFloat(), 5500);
  EXPECT_FALSE(get(Tag::OverrideToneMapping).GetBool());
  // The factor 2 in 1002 is multiplied into the focal length: 36 * 2 = 72.
  EXPECT_EQ(camera->GetDataInstance()->GetFloat(HostCamera::FocalLength), 72);

  openCamera(tarvCamera(R"("1015": false, "1024": 1, "1017": [1, 0.8, 0.6], "1002": 3.0)") +
             R"(, "params": { "1001": 4, "500": 50.0 })");
  convert();
  // With 1015 off the shutter is the 125 of the render settings.
  EXPECT_EQ(get(Tag::Shutter).GetFloat(), 125);
  EXPECT_TRUE(get(Tag::OverrideToneMapping).GetBool());
  EXPECT_EQ(get(Tag::Tint).GetVector(), Vector(1, 0.8, 0.6));
  // With 1001 at 4 the factor goes to the host's zoom instead, and the focal length stays 50
  // rather than becoming 150.
  EXPECT_EQ(findObject("camera")->GetDataInstance()->GetFloat(HostCamera::Zoom), 3);
  EXPECT_EQ(findObject("camera")->GetDataInstance()->GetFloat(HostCamera::FocalLength), 50);
}

TEST_F(ForeignCameras, MoveAsBefore) {
  openCamera(R"("keys": { "500": [[0, 36], [10, 72]] }, "tags": [{ "type": 1020898, "params": { "1002": 2.0 },
                  "keys": { "1010": [[0, 100], [10, 400]] } }])");
  convert();
  // Keys take effect only when the passes run at the new time; frame 10 is the last key of both
  // tracks.
  document->SetTime(BaseTime(10, document->GetFps()));
  document->ExecutePasses(nullptr, true, true, true, BUILDFLAGS(0));
  // The keys are scaled as well, not just the resting value: 72 * 2 = 144.
  EXPECT_EQ(findObject("camera")->GetDataInstance()->GetFloat(HostCamera::FocalLength), 144) << "with Tarv's zoom";
  EXPECT_EQ(get(Tag::Iso).GetFloat(), 400);
}
