// Suns of other renderers, and the skies that they bring.
#include "cinema/NodeTypes.h"
#include "conversion/scene/ConversionTest.h"
#include "conversion/scene/Environment.h"
#include "conversion/scene/definitions/lights/NubrixSun.h"
#include "lights/NubrixSkyUi.h"
#include "plugin/PluginIds.h"
#include "renderer/utils/ObjectVisibility.h"
#include "tags/SkyTag.h"
#include "utils/NodeUtils.h"

namespace Environment = Conversion::Environment;
namespace ObjectVisibility = Kestal::Nubrix::ObjectVisibility;
using Kestal::Nubrix::NubrixSkyUi;
using Kestal::Nubrix::Sun;
using Kestal::Nubrix::TagType::Sky;
using ObjectIterator = Kestal::Nubrix::Detail::C4DNodeIterator<BaseObject>;

namespace {

// Converts lights that other renderers treat as suns and compares what a render would see before
// and after. The sun is read through the same functions each time, whether a foreign tag or a
// converted object provides it, and so is the sky that a foreign sun brings along without an
// object of its own. Later tests turn to what surrounds the light: its parents, children, targets,
// visibility and place in the list.
class ForeignSuns : public ConversionTest {
 protected:
  // A lamp below an object that is turned and scaled.
  void openLamp(std::string const& tags, char const* further = "") {
    // The parent's rotation and scale make a conversion that takes only the lamp's own coordinates
    // point the sun elsewhere. Text in further lands beside the parent, not below it, and has to
    // begin with a comma.
    open(R"("objects": [{ "type": 5140, "name": "above", "scale": [2, 2, 2], "rot": [0.7, 0.4, -0.3], "children": [
              { "type": 5102, "name": "lamp", "pos": [10, 20, 30], "rot": [0.5, -0.6, 0.2],
                "params": { "90000": [1, 0.5, 0.25], "90001": 0.4 }, "tags": [)" +
         tags + "]}]}" + further + "]");
  }
  BaseObject* findSun() const { return Environment::collectAllSuns(*document, nullptr); }
  // As renders have it.
  Kestal::Optional<Sun> getSun() const {
    BaseObject* const object = findSun();
    // Without a sun the result is empty, so tests that dereference it need a document that has
    // one.
    if (!object) return {};
    Sun sun;
    Environment::sunData(*object, sun);
    return sun;
  }
  Environment::FakeSky getSky() const {
    // A sun that is not there is passed on as empty, so this may also be called for dark scenes.
    auto sun = getSun();
    return Environment::fakeSky(sun, findSun(), *document);
  }
};

std::string const DOME = R"({ "type": 1020441, "params": { "1095": 3, "1009": 2, "1035": true, "1036": 1 } })";

// Further parameters follow the first one and must begin with a comma. An empty string leaves the
// tag with its kind alone.
std::string tarvLight(std::string const& parameters) {
  return R"({ "type": 1020441, "params": { "1095": 2)" + parameters + "} }";
}

}

TEST_F(ForeignSuns, HaveTheValuesOfNewNodes) {
  EXPECT_EQ(getDifferences<Conversion::Lights::Nubrix::Sun>(), std::set<Int32>{});
}

TEST_F(ForeignSuns, ShineAsBeforeWhenConverted) {
  for (std::string const& tag :
       {std::string(R"({ "type": 5678 })"), tarvLight(""), tarvLight(R"(, "1129": [1, 0.5, 0.2], "1097": false)")}) {
    SCOPED_TRACE(tag);
    openLamp(tag);
    // A copy, as the light from which it was read may be gone after the conversion.
    Sun const before = *getSun();
    convert();
    SameLook().expect(Kestal::asGeneric(*getSun()), Kestal::asGeneric(before));
  }
}

TEST_F(ForeignSuns, MoveAsBefore) {
  open(R"("objects": [{ "type": 5102, "rot": [0.5, -0.6, 0.2],
      "keys": { "904": [[0, [0.5, -0.6, 0.2]], [20, [4, -1, 0.2]]] }, "tags": [{ "type": 1020441,
        "params": { "1095": 2 }, "keys": { "1026": [[0, 1], [20, 3]], "1129": [[0, [1, 0, 0]], [20, [0, 1, 0]]] } }] }])");
  auto const setFrame = [&](Int32 frame) {
    document->SetTime(BaseTime(frame, document->GetFps()));
    document->ExecutePasses(nullptr, true, true, true, BUILDFLAGS(0));
  };
  // Frame 10 lies halfway between the keys at 0 and 20, so the comparison needs the interpolation
  // to agree and not only the keys.
  setFrame(10);
  Sun const before = *getSun();
  // Back to the start before converting. Otherwise the values of frame 10 would be the current
  // ones and would look right even if the keys were lost.
  setFrame(0);
  convert();
  setFrame(10);
  SameLook().expect(Kestal::asGeneric(*getSun()), Kestal::asGeneric(before));
}

// A sun turns by itself alone, and the light's keys turn it within what lies above.
TEST_F(ForeignSuns, BelowTurnedObjectsStayInPlaceAndSaySo) {
  open(R"("objects": [{ "type": 5140, "rot": [0.7, 0.4, -0.3], "children": [{ "type": 5102, "name": "lamp",
      "keys": { "904": [[0, [0.5, -0.6, 0.2]], [20, [4, -1, 0.2]]] },
      "tags": [{ "type": 1020441, "params": { "1095": 2 } }] }] }])");
  // Taken at the time at which the document opens, since that is the direction that has to stay.
  Sun const before = *getSun();
  takeLines();
  convert();
  // Exactly this one line: the rotation is the only track that is given up, and the light is
  // named.
  EXPECT_EQ(takeLines(), std::vector<std::string>{"\"lamp\" has lost the animation of Rotation"});
  // Halfway through the old keys the sun must still point as it did before, which shows that none
  // of them was left behind.
  document->SetTime(BaseTime(10, document->GetFps()));
  document->ExecutePasses(nullptr, true, true, true, BUILDFLAGS(0));
  SameLook().expect(Kestal::asGeneric(*getSun()), Kestal::asGeneric(before));
}

TEST_F(ForeignSuns, AreAsBrightAsRealOnesForRealCameras) {
  // The strings are put into the text as JSON values. The second brightness holds when 1099 is off
  // in the camera's tag.
  for (auto const& [isPhysical, intensity] : {std::pair("true", 1.f), std::pair("false", 0.0375f)}) {
    SCOPED_TRACE(isPhysical);
    open(R"("camera": "camera", "objects": [{ "type": 5102, "tags": [)" + tarvLight("") +
         R"(] }, { "type": 5103, "id": "camera", "tags": [{ "type": 1020898, "params": { "1099": )" + isPhysical +
         " } }] }]");
    // Checked before and after, so that an error shared by both sides cannot hide as it would in a
    // mere comparison.
    EXPECT_NEAR(getSun()->colorMultiplier.get().r, intensity, 1e-6f);
    convert();
    EXPECT_NEAR(getSun()->colorMultiplier.get().r, intensity, 1e-6f);
  }
}

TEST_F(ForeignSuns, BringTheSameSkyWhenConverted) {
  openLamp(tarvLight(R"(, "1038": 2.0, "1012": 5.0, "1027": false, "1037": false)"));
  Environment::FakeSky const before = getSky();
  ASSERT_TRUE(before.found);
  EXPECT_EQ(before.source, findObject("lamp"));
  convert();
  // The sky is now a real object, so none may be made up beside it, or there would be two.
  EXPECT_FALSE(getSky().found);
  BaseObject* const sky = document->GetFirstObject();
  ASSERT_EQ(sky->GetType(), Osky);
  BaseTag* const tag = sky->GetTag(Sky);
  ASSERT_TRUE(tag);
  auto after = tag->GetNodeData<Kestal::Nubrix::SkyTag>()->getSkyParams();
  // The sun belongs to the parameters of a sky but is an object of its own, so it is filled in
  // here before the two sets are compared.
  NubrixSkyUi::fillSunParamsForNode(tag, findSun(), after);
  // Made equal so that this one member does not count in the comparison.
  after.prg = before.map->data.prg;  // of another model
  SameLook().expect(Kestal::asGeneric(after), Kestal::asGeneric(before.map->data));
  using Kestal::Nubrix::CastShadowsHandling;
  EXPECT_EQ(before.visibility, Kestal::Nubrix::MaterialRayVisibility(*sky, CastShadowsHandling::Ignore));
  // Makes sure that the parameters did restrict something. Two full visibilities would be equal
  // without any having been carried over.
  EXPECT_FALSE(before.visibility.isFull());
}

// As renders have them.
TEST_F(ForeignSuns, BringSkiesBeforeThoseOfTheHost) {
  // The host's sky is first in the document, and the studio light lies below a turned object.
  // After the conversion the order is the sky of the sun, the studio, then the host's.
  open(R"("objects": [{ "type": 5105, "name": "host" }, { "type": 5140, "rot": [1, 0, 0], "children": [
              { "type": 5102, "name": "studio", "rot": [0.5, 0, 0], "tags": [)" +
       DOME + R"(] }] }, { "type": 5102, "tags": [)" + tarvLight("") + "] }]");
  // In world space and read before the conversion. The studio ends at the top level, so the turn
  // of its former parent has to be in its own matrix.
  Vector const direction = findObject("studio")->GetMg().zAxis;
  convert();
  BaseObject *const first = document->GetFirstObject(), *const studio = first->GetNext();
  EXPECT_TRUE(first->GetTag(Sky));
  EXPECT_EQ(studio->GetName(), String("studio"));
  EXPECT_LT((studio->GetMg().zAxis - direction).GetLength(), 1e-9);
  EXPECT_EQ(studio->GetNext(), findObject("host"));
}

TEST_F(ForeignSuns, StayDarkWhenConverted) {
  for (std::string const& tag : {std::string(R"({ "type": 5678 })"), tarvLight(""), DOME}) {
    SCOPED_TRACE(tag);
    // Two ways to be dark: the first light is switched off itself, the second hangs below an
    // object that is hidden from renders.
    open(R"("objects": [{ "type": 5102, "params": { "906": false }, "tags": [)" + tag +
         R"(] }, { "type": 5140, "renderMode": 1, "children": [{ "type": 5102, "tags": [)" + tag + "] }] }]");
    EXPECT_FALSE(findSun());
    EXPECT_FALSE(getSky().found);
    convert();
    EXPECT_FALSE(findSun());
    // A converted sky may well exist, but then its render mode, resolved through its parents, must
    // not be 0.
    for (ObjectIterator object(document->GetFirstObject()); object; ++object)
      EXPECT_TRUE((*object)->GetType() != Osky || ObjectVisibility::resolveRenderMode(**object));
  }
}

TEST_F(ForeignSuns, AreLightsWhenTarvsTagSaysSo) {
  openLamp(tarvLight(R"(, "1011": false)"));
  EXPECT_FALSE(findSun());
  convert();
  // With 1011 off the tag makes no sun, so the lamp remains a light of the host and only the tag
  // goes.
  EXPECT_EQ(findObject("lamp")->GetType(), Olight);
  EXPECT_FALSE(findObject("lamp")->GetFirstTag());
}

// Only what was there for the light alone goes with it.
TEST_F(ForeignSuns, TakeTheirTargetsWithThem) {
  // The first tag aims at "aim" alone. The second names a group that has a child and an object
  // that is more than an empty one.
  std::string const tags = R"({ "type": 5676, "params": { "1001": {"link": "aim"}, "1002": {"link": "aim"} } },
                              { "type": 5676, "params": { "1001": {"link": "group"}, "1002": {"link": "model"} } }, )";
  openLamp(tags + tarvLight(R"(, "1019": false)"),
           R"(, { "type": 5140, "id": "aim", "name": "aim" }, { "type": 5159, "id": "model", "name": "model" },
                { "type": 5140, "id": "group", "name": "group", "children": [{ "type": 5159 }] })");
  convert();
  // An empty object without children that served as a target has no use once the light is gone.
  // The group and the model have content and stay.
  EXPECT_FALSE(findObject("aim"));
  EXPECT_TRUE(findObject("model") && findObject("group"));
  EXPECT_EQ(document->GetFirstObject(), findObject("above"));  // no sky
}

TEST_F(ForeignSuns, LeaveWhatLiesBelowThem) {
  for (std::string const& tag : {std::string(R"({ "type": 5678 })"), tarvLight("")}) {
    SCOPED_TRACE(tag);
    open(
        R"("objects": [{ "type": 5102, "name": "lamp", "pos": [10, 20, 30], "rot": [0.5, -0.6, 0.2], "tags": [)" + tag +
        R"(], "children": [{ "type": 5159, "name": "first", "pos": [0, 0, 50] }, { "type": 5159, "name": "second" }] }])");
    // World position of the child while the lamp is still above it. The lamp is moved and turned,
    // so keeping the child's local coordinates would not be enough if its parent changed.
    Matrix const place = findObject("first")->GetMg();
    convert();
    ASSERT_TRUE(findObject("first") && findObject("second"));
    // Both children have to survive in their old order, whatever now lies above them.
    EXPECT_EQ(findObject("first")->GetNext(), findObject("second"));
    EXPECT_LT((findObject("first")->GetMg().offset - place.offset).GetLength(), 1e-6);
  }
}
