// The tag that takes objects away from rays and numbers them for masks.
#include "RenderTest.h"
#include "cinema/Description.h"
#include "renderer/RenderParameters.h"
#include "tags/CompositingTag.h"

using namespace Kestal::Nubrix;

namespace {

// Checks how compositing tags number objects for masks and hide them from rays, first through the
// tag's functions and then in rendered pixels. Scenes are written as text behind a fixed camera,
// and tags are looked up by the name of their object. Both the plugin's tag and the host's own
// compositing tag are covered, since either can supply ids and visibility.
constexpr Int32 SHOWN_IDS = 15292;

class Compositing : public RenderTest {
 protected:
  // The text follows a comma after the camera, so it must hold at least one object.
  void openSeen(std::string const& objects) {
    open(R"({ "type": 5103, "id": "cam", "pos": [0, 0, -500] }, )" + objects);
  }
  // The lookup also climbs to parents: "below" has no tag of its own and gets the one on "host".
  BaseTag* getTag(char const* object) { return CompositingTag::GetCompositing(document->FindObject(object)); }
  // A nonzero single asks for that entry alone, which the tag must still fill in. "no entry" tells
  // a missing entry from one with an empty name.
  static std::string getShownIds(BaseTag& tag, Int32 single = 0) {
    Description description;
    if (single) description.SetSingleId(single);
    EXPECT_TRUE(tag.GetDescription(&description, {}));
    BaseContainer const* const entry = description.GetParameterI(SHOWN_IDS);
    return entry ? entry->GetString(DescKey::Name).ToUtf8() : "no entry";
  }
};

}

TEST_F(Compositing, NumbersObjectsForMasks) {
  // "own" sets ids 7 and 2 and does not ask for inherited ones. "heir" turns on 15291, which adds
  // 5 and 12 from "host" to its own 8. "heir's heir" adds its 1 to those three, across an untagged
  // object between them.
  openSeen(R"(
    { "type": 5140, "name": "plain" },
    { "type": 5140, "name": "new", "tags": [{ "type": 1036017 }] },
    { "type": 5140, "name": "host", "tags": [{ "type": 5637, "params": { "1010": true, "1110": 5, "1141": true, "1125": 12 } }],
      "children": [
        { "type": 5140, "name": "below" },
        { "type": 5140, "name": "own", "tags": [{ "type": 1036017, "params": { "15200": true, "15201": 7, "15206": true,
                                                                              "15207": 2, "15060": 0 } }] },
        { "type": 5140, "name": "heir", "tags": [{ "type": 1036017, "params": { "15214": true, "15291": true, "15060": 1 } }],
          "children": [{ "type": 5140, "children": [
            { "type": 5140, "name": "heir's heir", "tags": [{ "type": 1036017, "params": { "15202": true, "15203": 1,
                                                                                          "15291": true } }] }] }] }] },
    { "type": 5140, "name": "both", "tags": [{ "type": 5637, "params": { "1010": true, "1110": 5 } },
                                             { "type": 1036017, "params": { "15200": true, "15291": true } }] })");
  // Ids come sorted and without repeats. "both" carries two tags, and only the plugin's counts:
  // its id is 1, and the 5 of the host's tag beside it is not inherited, because inheritance comes
  // from above.
  struct {
    char const *object, *ids;
    Kestal::Optional<bool> flag;
  } const cases[] = {
      {"plain", "", {}},      {"new", "", {}},           {"host", "5 12 ", {}}, {"below", "5 12 ", {}},
      {"own", "2 7 ", false}, {"heir", "5 8 12 ", true}, {"both", "1 ", {}},    {"heir's heir", "1 5 8 12 ", {}}};
  for (auto const& test : cases) {
    SCOPED_TRACE(test.object);
    CompositingTag::BufferIds const found = CompositingTag::GetObjectBufferIDs(getTag(test.object));
    std::string ids;
    // A space follows each number, the last one too, as in the expected strings.
    for (uint32_t const id : found.ids) ids += std::to_string(id) + " ";
    EXPECT_EQ(ids, test.ids);
    // Compares the optionals themselves, so an unset flag is not taken for false. The flag is not
    // inherited: "heir" has true, "heir's heir" has none.
    EXPECT_TRUE(found.flag == test.flag);
  }

  // The panel shows them, and nothing keeps what it shows.
  EXPECT_EQ(getShownIds(*getTag("new")), "");
  EXPECT_EQ(getShownIds(*getTag("own")), "2, 7");
  EXPECT_EQ(getShownIds(*getTag("heir"), SHOWN_IDS), "5, 8, 12");
  getTag("own")->SetParameter(SHOWN_IDS, String("9"));
  // Type 0 means that the container has no such entry: the edit was not stored.
  EXPECT_EQ(getTag("own")->GetDataInstance()->GetType(SHOWN_IDS), 0);
}

TEST_F(Compositing, TagsAboveGeneratedObjectsHold) {
  openSeen(R"({ "type": 5140, "name": "above", "tags": [{ "type": 1036017 }], "children": [
              { "type": 5159, "name": "cube" }] })");
  // The cache is what the cube generates. It is not listed in the document, so the lookup has to
  // get from it back to the cube and on to the cube's parent.
  BaseObject* const generated = document->FindObject("cube")->GetCache();
  ASSERT_TRUE(generated);
  EXPECT_EQ(CompositingTag::GetCompositing(generated),
            document->FindObject("above")->GetTag(CompositingTag::PLUGIN_ID));
}

TEST_F(Compositing, TakesObjectsAwayFromRays) {
  // Each row turns one switch off on a new tag; an off of 0 leaves the tag as it was made.
  struct {
    Int32 type, off;
    // Casting shadows has no flag of its own. Fold counts it with the first flag and Ignore leaves
    // it out, so 15050 gives {false, true, true, true} with the one and the default {} with the
    // other.
    MaterialRayVisibility expected, withoutShadows;
  } const cases[] = {
      {CompositingTag::PLUGIN_ID, 0, {}, {}},
      {CompositingTag::PLUGIN_ID, 15010, {true, true, true, false}, {true, true, true, false}},
      {CompositingTag::PLUGIN_ID, 15020, {true, false, true, true}, {true, false, true, true}},
      {CompositingTag::PLUGIN_ID, 15030, {true, true, false, true}, {true, true, false, true}},
      {CompositingTag::PLUGIN_ID, 15040, {false, true, true, true}, {false, true, true, true}},
      {CompositingTag::PLUGIN_ID, 15050, {false, true, true, true}, {}},
      {NodeType::CompositingTag, 1000, {false, true, true, true}, {}},
      {NodeType::CompositingTag, 1002, {true, true, true, false}, {true, true, true, false}},
      {NodeType::CompositingTag, 1003, {true, false, false, true}, {true, false, false, true}},
      {NodeType::CompositingTag, 1129, {true, true, false, true}, {true, true, false, true}},
  };
  for (auto const& test : cases) {
    SCOPED_TRACE(test.off);
    openSeen(R"({ "type": 5140, "name": "object" })");
    BaseTag* const tag = document->FindObject("object")->MakeTag(test.type);
    if (test.off) tag->GetDataInstance()->SetBool(test.off, false);
    EXPECT_EQ(CompositingTag::getVisibility(tag, CastShadowsHandling::Fold), test.expected);
    EXPECT_EQ(CompositingTag::getVisibility(tag, CastShadowsHandling::Ignore), test.withoutShadows);

    // The host's record of the object says the same afterwards, whatever it said before.
    CompositingTag const* const own = CompositingTag::compositingTagCast(tag);
    // Starting from all off and from all on shows that the override both sets and clears, rather
    // than only adding to what is there.
    for (int const before : {0, 1}) {
      RayObject ray{};
      ray.switch1000 = ray.switch1002 = ray.switch1017 = UChar(before);
      ray.rayVisibility = before ? 1 | 2 | 4 | 16 : 0;
      // The host's tag is not a CompositingTag, so the cast gives null and there is no override to
      // test.
      if (!own) continue;
      own->OverrideVisibility(ray);
      EXPECT_EQ(MaterialRayVisibility(ray), test.expected);
      EXPECT_EQ(MaterialRayVisibility(ray, CastShadowsHandling::Ignore), test.withoutShadows);
      // Bits 1 and 16 must keep whatever they held before.
      EXPECT_EQ(ray.rayVisibility & (1 | 16), before ? 1 | 16 : 0);
    }
  }
}

TEST_F(Compositing, ThePictureFollowsTheTag) {
  constexpr int SIZE = 16;
  // Only 15010 hides the object from the camera; 15020 and 15030 leave it in the picture. With
  // object id 40, a mask of 40 shows it and a mask of 3 does not.
  struct {
    char const* parameters;
    int mask;  // a buffer id; 0: everything is rendered
    bool isSeen;
  } constexpr cases[] = {{"", 0, true},
                         {R"("15010": false)", 0, false},
                         {R"("15020": false, "15030": false)", 0, true},
                         {R"("15204": true, "15205": 40)", 40, true},
                         {R"("15204": true, "15205": 40)", 3, false}};
  for (auto const& test : cases) {
    SCOPED_TRACE(std::string(test.parameters) + " / " + std::to_string(test.mask));
    openSeen(R"({ "type": 5160, "tags": [{ "type": 1036017, "params": {)" + std::string(test.parameters) + "} }] }");
    constexpr Int32 BY_BUFFER = 4;
    BaseContainer& settings = *getVideoPost()->GetDataInstance();
    settings.SetInt32(RenderParameters::MaskType, test.mask ? BY_BUFFER : 0);
    settings.SetInt32(RenderParameters::MaskId, test.mask);
    AutoAlloc<MultipassBitmap> bitmap(SIZE, SIZE, ColourMode::RgbaFloat);
    ASSERT_EQ(render(bitmap), RenderResult::Ok);
    Float32 row[4 * SIZE];
    bitmap->GetLine(0, SIZE / 2, SIZE, row);
    // Four floats per pixel: 4 * 8 + 3 = 35 is the alpha of the middle pixel, which the object
    // covers if it was rendered.
    EXPECT_EQ(row[4 * (SIZE / 2) + 3] > 0.5f, test.isSeen);
  }
}
