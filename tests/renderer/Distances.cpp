// Distances that are measured from the scene.
#include "RenderTest.h"
#include "cinema/BaseContainer.h"
#include "gui/DistanceDataType.h"

namespace {

using Mode = DistanceDataType::Mode;
using Point = DistanceDataType::MinMaxMode;
constexpr Int32 DISTANCE = 5000000;  // any parameter that the host's objects do not have

class Distances : public RenderTest {
 protected:
  // The camera looks along z. At the top of the document lie a turned cube and a null, which stands behind the camera;
  // a sphere far behind the cube lies below the null.
  void SetUp() override {
    RenderTest::SetUp();
    open(R"({ "type": 5103, "id": "cam", "pos": [0, 0, -500], "params": { "1122": 30, "1128": 4000 } },
            { "type": 5159, "name": "cube", "rot": [0.7853981634, 0, 0], "params": { "1100": [100, 100, 100] } },
            { "type": 5140, "name": "null", "pos": [0, 0, -600], "children": [
              { "type": 5160, "name": "ball", "pos": [0, 0, 3600] } ] })");
  }
  Float measure(DistanceDataType const& distance, Point point) const {
    return distance.EvaluateActiveCameraDistance(document, point);
  }
};

}

TEST_F(Distances, AreDepthsAlongTheView) {
  DistanceDataType typed, scene, clipping;
  typed.SetValueDistance(12);
  scene.SetSceneDistance();
  clipping.mode = Mode::CameraClipping;
  auto const to = [&](char const* name, bool box) {
    DistanceDataType distance;
    distance.SetObjectDistance(document->FindObject(name), box);
    return distance;
  };
  Float const corner = 50 * std::sqrt(2);
  struct {
    char const* what;
    DistanceDataType distance;
    Float min, centre, max;
  } const cases[] = {
      {"typed", typed, 12, 12, 12},
      {"a turned cube", to("cube", true), 500 - corner, 500, 500 + corner},
      {"its centre", to("cube", false), 500, 500, 500},
      {"a child", to("ball", true), 3400, 3500, 3600},
      {"behind the camera", to("null", true), 0, 0, 0},
      {"the scene without children", scene, 0, (500 + corner - 100) / 2, 500 + corner},
      {"clipping that is off", clipping, 0, (500 + corner - 100) / 2, 500 + corner},
  };
  for (auto const& [what, distance, min, centre, max] : cases) {
    SCOPED_TRACE(what);
    EXPECT_NEAR(measure(distance, Point::Min), min, 1e-6);
    EXPECT_NEAR(measure(distance, Point::Center), centre, 1e-6);
    EXPECT_NEAR(measure(distance, Point::Max), max, 1e-6);
  }

  BaseContainer& camera = *document->GetFirstObject()->GetDataInstance();
  camera.SetBool(1123, true);
  camera.SetBool(1129, true);
  EXPECT_EQ(measure(clipping, Point::Min), 30);
  EXPECT_EQ(measure(clipping, Point::Max), 4000);
}

// As a parameter, in both kinds of files and in copies of the document, where it means the copy of its object.
TEST_F(Distances, StayWithTheirDocument) {
  DistanceDataType distance;
  distance.SetObjectDistance(document->FindObject("cube"), false);
  document->FindObject("null")->GetDataInstance()->SetData(DISTANCE, GeData(DistanceDataType::ID, distance));

  auto const expectKept = [](BaseDocument* other) {
    ASSERT_TRUE(other);
    other->FindObject("cube")->SetAbsPos({0, 0, 100});
    GeData const& value = other->FindObject("null")->GetDataInstance()->GetData(DISTANCE);
    auto const* const kept = static_cast<DistanceDataType*>(value.GetCustomData(DistanceDataType::ID));
    ASSERT_TRUE(kept);
    EXPECT_FALSE(kept->useBoundingBox);
    EXPECT_EQ(kept->EvaluateActiveCameraDistance(other, Point::Max), 600);
    BaseDocument::Free(other);
  };
  expectKept(static_cast<BaseDocument*>(document->GetClone(COPYFLAGS::Document)));
  for (Int32 const format : {DocumentFormat::Binary, DocumentFormat::Json}) {
    SCOPED_TRACE(format);
    Filename const file((folder / "distance").c_str());
    ASSERT_TRUE(SaveDocument(document, file, 0, format));
    expectKept(LoadDocument(file, SCENEFILTER(0)));
  }
}
