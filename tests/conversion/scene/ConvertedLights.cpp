// What a converted light has beside its light: who links to it, the layer it stands on, and its rank among others.
#include "cinema/Animation.h"
#include "cinema/CustomData.h"
#include "cinema/Layer.h"
#include "cinema/NodeTypes.h"
#include "conversion/scene/ConversionTest.h"
#include "conversion/scene/Environment.h"
#include "renderer/utils/ObjectVisibility.h"

namespace Environment = Conversion::Environment;
namespace ObjectVisibility = Kestal::Nubrix::ObjectVisibility;

namespace {

// `more` stands before the tags and has to end with a comma, while `tag` may hold several tags.
// The name is the id as well, so links and findObject() reach the same lamp.
std::string makeLamp(char const* name, std::string const& tag, std::string const& more = "") {
  return R"({ "type": 5102, "id": ")" + std::string(name) + R"(", "name": ")" + name + "\", " + more + R"("tags": [)" +
         tag + "] }";
}
// `more` goes on inside the parameters, so it has to start with a comma.
std::string makeTarv(int kind, std::string const& more = "") {
  return R"({ "type": 1020441, "params": { "1095": )" + std::to_string(kind) + more + " } }";
}
constexpr int INFINITY_LIGHT = 2, AREA = 3;
std::string const SUN = R"({ "type": 5678 })", FLAT = makeTarv(AREA), SKY = makeTarv(INFINITY_LIGHT),
                  DOME = makeTarv(AREA, R"(, "1009": 2, "1035": true, "1036": 1)");

class ConvertedLights : public ConversionTest {};

}

// Four kinds of lamps, with and without undo, make eight conversions. Three sorts of link have to
// lead to the new light: that of an instance, that of a target tag, and an entry in a list.
TEST_F(ConvertedLights, AreLinkedToAsBefore) {
  for (std::string const& tag : {SUN, FLAT, SKY, DOME})
    for (bool const hasUndo : {true, false}) {
      SCOPED_TRACE(tag + (hasUndo ? "" : ", without undo"));
      open(R"("objects": [)" + makeLamp("lamp", tag) + R"(,
          { "type": 5126, "name": "instance", "params": { "1001": { "link": "lamp" } } },
          { "type": 5103, "name": "camera", "tags": [{ "type": 5676, "params": { "1001": { "link": "lamp" } } }] }])");
      constexpr Int32 LIST = 424243;
      InExcludeData list;
      // The 5 is a mark: the entry has to keep its flags when the new light takes the lamp's place
      // in the list.
      list.InsertObject(findObject("lamp"), 5);
      findObject("camera")->GetDataInstance()->SetData(LIST, GeData(InExcludeData::ID, list));
      if (hasUndo)
        convert();
      else
        SceneConverter::convertScene(*document, Type::Objects, {}, false);

      // Searched again by name, as the object found before has been replaced. The type then proves
      // that a new object has taken over the name.
      BaseObject* const lamp = findObject("lamp");
      ASSERT_NE(lamp->GetType(), Olight);
      EXPECT_EQ(findObject("instance")->GetDataInstance()->GetLink(1001, document), lamp);
      EXPECT_EQ(findObject("camera")->GetTag(NodeType::TargetTag)->GetDataInstance()->GetLink(1001, document), lamp);
      auto const* const linked =
          static_cast<InExcludeData*>(findObject("camera")->GetDataInstance()->FindCustomData(LIST, InExcludeData::ID));
      Int32 const index = linked->IndexOf(lamp, document);
      ASSERT_GE(index, 0);
      EXPECT_EQ(linked->FlagsAt(index), 5);
      // A sun's sky is a part of its light.
      EXPECT_EQ(linked->GetCount(), tag == SKY ? 2 : 1);
    }
}

// With the layer off both lamps are hidden; with it on, "on" shows and "off" does not. This fails
// if the conversion writes the state of the layer into the lamp's own switch, or if it loses that
// switch.
TEST_F(ConvertedLights, StandOnTheirLayersWithTheirSwitches) {
  for (std::string const& tag : {SUN, FLAT, SKY, DOME}) {
    SCOPED_TRACE(tag);
    open(R"("layers": [{ "id": "quiet", "name": "quiet", "params": { "990004": false } }], "objects": [)" +
         makeLamp("on", tag, R"("layer": "quiet", )") + ", " +
         makeLamp("off", tag, R"("layer": "quiet", "params": { "906": false }, )") + "]");
    convert();
    BaseList2D* const layer = document->GetFirstLayer();
    for (char const* const name : {"on", "off"}) {
      EXPECT_EQ(GetLayer(*findObject(name)), layer) << name;
      EXPECT_FALSE(ObjectVisibility::isVisible(*findObject(name), nullptr)) << name;
    }
    constexpr Int32 RENDERS = 990004;
    layer->SetParameter(RENDERS, true);
    EXPECT_TRUE(ObjectVisibility::isVisible(*findObject("on"), nullptr));
    EXPECT_FALSE(ObjectVisibility::isVisible(*findObject("off"), nullptr));
  }
}

// Renders take the first sun and one sky.
TEST_F(ConvertedLights, KeepTheMainSunAndItsSky) {
  // A sun's own sky goes before a dome, even one that stands earlier, but it counts with the main
  // sun alone: where "plain" is the main sun, the sky of "second" is not shown, and a dome is
  // taken if there is one. Null stands for no sun or no sky.
  struct {
    std::string lamps;
    char const *sun, *sky;  // by their names
  } const CASES[] = {
      {makeLamp("first", SUN) + ", " + makeLamp("second", SUN), "first", nullptr},
      {makeLamp("dome", DOME) + ", " + makeLamp("sun", SKY), "sun", "sun"},
      {makeLamp("dome", DOME) + ", " + makeLamp("plain", SUN) + ", " + makeLamp("second", SKY), "plain", "dome"},
      {makeLamp("first", DOME) + ", " + makeLamp("second", DOME), nullptr, "first"},
      {makeLamp("plain", SUN) + ", " + makeLamp("second", SKY), "plain", nullptr},
  };
  auto const getName = [](BaseObject const* object) { return object ? object->GetName().ToUtf8() : ""; };
  for (auto const& test : CASES) {
    SCOPED_TRACE(test.lamps);
    open(R"("objects": [)" + test.lamps + "]");
    EXPECT_EQ(getName(Environment::collectAllSuns(*document, nullptr)), test.sun ? test.sun : "");
    EXPECT_EQ(getName(Environment::findShownSky(*document).light), test.sky ? test.sky : "");
    convert();
    EXPECT_EQ(getName(Environment::collectAllSuns(*document, nullptr)), test.sun ? test.sun : "");
    // Looks along the top level for the first sky whose resolveRenderMode() is 0 and passes over
    // the others.
    BaseObject* first = document->GetFirstObject();
    while (first && (first->GetType() != Osky || ObjectVisibility::resolveRenderMode(*first))) first = first->GetNext();
    ASSERT_EQ(bool(first), bool(test.sky));
    if (!first) continue;
    // A sky with this tag belongs to the sun and is compared by the word "sun", so the lamp of the
    // second case has to keep that name.
    bool const isOfSun = first->GetTag(Kestal::Nubrix::TagType::Sky);
    EXPECT_EQ(isOfSun ? "sun" : getName(first), test.sky);
  }
}

// The aim may go once the lamps that used it are converted suns. Where a camera or a lamp without
// Tarv's tag still points at it, it has to stay.
TEST_F(ConvertedLights, LeaveTheAimThatOthersHave) {
  std::string const aimed = R"({ "type": 5676, "params": { "1001": { "link": "aim" } } }, )";
  // `aimed` ends with a comma and a space for the tag that follows; the camera has no further tag,
  // so both are cut off.
  for (std::string const& other :
       {makeLamp("other", aimed + SKY), makeLamp("other", aimed),
        std::string(R"({ "type": 5103, "tags": [)") + aimed.substr(0, aimed.size() - 2) + "] }"}) {
    SCOPED_TRACE(other);
    open(R"("objects": [{ "type": 5140, "id": "aim", "name": "aim" }, )" + makeLamp("sun", aimed + SKY) + ", " + other +
         "]");
    convert();
    bool const isUsed = other.find("1020441") == other.npos;  // the other is no sun
    EXPECT_EQ(bool(findObject("aim")), isUsed);
  }
}

// Tarv's shaders become others, whose keys are calculated.
TEST_F(ConvertedLights, HaveTexturesThatMoveOn) {
  constexpr char const* TEXTURE = R"("shaders": [{ "type": 1026701, "id": "checks", "params": { "1000": 47 },
      "keys": { "245515359": [[0, [1, 0, 0]], [24, [0, 1, 0]]] } }])";
  open(R"("objects": [)" +
       makeLamp("lamp", R"({ "type": 1020441, "params": { "1095": 3, "1009": 2, "1030": true,
                             "1031": { "link": "checks" } }, )" +
                            std::string(TEXTURE) + " }") +
       "]");
  convert();
  // The scene has no material of its own, so this one comes from the conversion.
  BaseMaterial* const material = document->GetFirstMaterial();
  ASSERT_TRUE(material && material->GetFirstShader());
  EXPECT_FALSE(GetAnimation(*material->GetFirstShader()).empty());
}

TEST_F(ConvertedLights, NameWhatMovesNoMore) {
  std::string const turning = R"("keys": { "904": [[0, [0, 0, 0]], [24, [1, 0, 0]]] }, )",
                    switched = R"("keys": { "906": [[0, true], [24, false]] }, )";
  // A turning parent is a loss for a sun or a sky but not for a flat light, and a sky that turns
  // by itself loses nothing. A switch with keys is a loss for a sky and a dome, but not for a
  // plain sun.
  struct {
    std::string above, lamp;
    char const* loss;  // null: none
  } const CASES[] = {
      {turning, makeLamp("lamp", SKY), "turns it from above"},
      {turning, makeLamp("lamp", SUN), "turns it from above"},
      {turning, makeLamp("lamp", FLAT), nullptr},
      {"", makeLamp("lamp", SKY, turning), nullptr},
      {"", makeLamp("lamp", SKY, switched), "switch of its sky"},
      {"", makeLamp("lamp", SUN, switched), nullptr},
      {"", makeLamp("lamp", DOME, switched), "Enabled"},
  };
  for (auto const& test : CASES) {
    SCOPED_TRACE(test.above + test.lamp);
    open(R"("objects": [{ "type": 5140, )" + test.above + R"("children": [)" + test.lamp + "] }]");
    takeLines();
    SceneConverter::convertScene(*document, Type::Objects, {}, true);
    std::vector<std::string> const lines = takeLines();
    // A loss gives one line, anything else none. The assertion also guards the access to lines[0]
    // below.
    ASSERT_EQ(lines.size(), test.loss ? 1u : 0u) << (lines.empty() ? "" : lines[0]);
    if (!test.loss) continue;
    EXPECT_NE(lines[0].find(test.loss), std::string::npos) << lines[0];
  }
}
