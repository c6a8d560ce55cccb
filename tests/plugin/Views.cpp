// What the views of all six hosts show, with the delivered libraries.
#include <map>
#include <random>

#include "cinema/BaseBitmap.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseDraw.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseObject.h"
#include "cinema/BaseTag.h"
#include "cinema/Colour.h"
#include "cinema/DocumentFile.h"
#include "cinema/HostScript.h"
#include "cinema/MaterialPreview.h"
#include "cinema/NodeTypes.h"
#include "cinema/WorldContainer.h"
#include "cinema/src/views/ViewHand.h"
#include "support/RunningHost.h"

namespace {

// One host to test against: the name builds the path of its library and ends the test's name, the
// number is the API that the host is started with.
struct Version {
  char const* name;
  Int32 host;
};
// GoogleTest finds this by the type of its argument and prints R20 for a parameter, where it would
// otherwise dump the bytes of the struct.
void PrintTo(Version const& version, std::ostream* out) { *out << version.name; }

class ViewsOfAllHosts : public RunningHost, public testing::WithParamInterface<Version> {
 protected:
  // The preference is on before the plug-in loads, and the launch comes last. If the library can't
  // be loaded, the assertion leaves SetUp and GoogleTest skips the body of the test.
  void SetUp() override {
    Start({.api = GetParam().host});
    constexpr Int32 RENDERER = 1030480, VIEWPORT_MATERIALS = 2023;
    WorldPreferences(RENDERER)->SetBool(VIEWPORT_MATERIALS, true);
    std::string const name = GetParam().name;
    // For R20 this ends in /plugins/R20/nubrix4dR20_Release.so: directory and file both carry the
    // name.
    ASSERT_TRUE(host->Load(Filename((BINARY_DIR "/plugins/" + name + "/nubrix4d" + name + "_Release.so").c_str())));
    host->Launch();
  }

  // The view of a new document.
  BaseDraw& open(std::string const& json, Int32 width, Int32 height) {
    String error;
    document = ParseDocument(json.c_str(), &error);
    // Throws because ASSERT_TRUE can only leave a function that returns nothing, and this one owes
    // its caller a view. GoogleTest reports the exception as a failure of the test.
    if (!document) throw std::runtime_error(error.ToUtf8());
    InsertDocument(document);
    SetActiveDocument(document);
    UpdateDocument(document);
    BaseDraw& view = *document->GetActiveView();
    view.Resize(width, height);
    return view;
  }
  // A failed assertion ends only this function; the test that called it goes on with what the view
  // shows by then.
  void redrawWithTextures(BaseDraw& view) const {
    constexpr Int32 MOST_MS = 60000;
    // Asks for them, and then for the previews of materials without a colour.
    for (Int32 i = 0; i < 2; ++i) {
      view.GetImage();
      ASSERT_TRUE(WaitForPreviews(MOST_MS));
      // The previews came after the picture that asked for them, so it has to be drawn anew.
      view.Redraw();
    }
  }
  // What stands at a place of the world, as the screen shows it.
  static Vector look(BaseDraw& view, Float x, Float y) {
    // Takes the point on the plane z = 0 and cuts its screen position down to whole pixels. The
    // parts of the result go from 0 to 255.
    Vector const place = view.WorldToScreen({x, y, 0});
    Int32 r, g, b;
    view.GetImage()->GetPixel(Int32(place.x), Int32(place.y), r, g, b);
    return Vector(r, g, b);
  }

  BaseDocument* document = nullptr;
};

// Things in front of each other, in each other and seen through an instance, each in a colour of its own.
constexpr char SCENE[] = R"({ "cinema": 1,
  "materials": [ {"id": "red", "type": 1032100, "params": {"4300": [0.8, 0.1, 0.1]}},
                 {"id": "green", "type": 1032100, "params": {"4300": [0.1, 0.7, 0.2]}},
                 {"id": "blue", "type": 1032100, "params": {"4300": [0.1, 0.2, 0.8]}},
                 {"id": "violet", "type": 5703, "params": {"2100": [0.6, 0.1, 0.7]}} ],
  "objects": [
    {"type": 5168, "params": {"1230": 800.0, "1231": 800.0}, "tags": [{"type": 5616, "material": "green"}]},
    {"type": 5160, "pos": [-60, 90, 0], "tags": [{"type": 5616, "material": "red"}]},
    {"type": 5159, "pos": [60, 80, 60], "rot": [0.5, 0.3, 0], "tags": [{"type": 5616, "material": "blue"}]},
    {"id": "cone", "type": 9000013, "pos": [150, 60, -150]},
    {"type": 5126, "pos": [-200, 60, -100], "params": {"1001": {"link": "cone"}, "1002": 1}, "tags": [{"type": 5616, "material": "violet"}]} ] })";

// Scales the pixel to 0 to 1, makes it linear and keeps only its direction, so that brightness
// cancels out: linear (0.2, 0.1, 0.1) and (0.4, 0.2, 0.2) give the same result.
Vector getColor(BaseDraw& view, Int32 x, Int32 y) {
  Int32 r, g, b;
  view.GetImage()->GetPixel(x, y, r, g, b);
  return TransformColor(Vector(r, g, b) / 255, SrgbToLinear).GetNormalized();
}

// Of the object's material, whatever shines on it. Without one everything is grey.
Vector getColor(BaseObject const* object) {
  // The background, a null object, goes the same way as an object without a tag: three equal parts
  // of about 0.577.
  auto const* const tag = object ? static_cast<TextureTag const*>(object->GetTag(NodeType::TextureTag)) : nullptr;
  if (!tag) return Vector(1, 1, 1).GetNormalized();
  constexpr Int32 DIFFUSE = 4300, STANDARD_COLOR = 2100;
  BaseMaterial* const material = tag->GetMaterial();
  // The two kinds of material keep their colour under different ids: in SCENE the violet one sets
  // 2100, the other three set 4300.
  Int32 const id = material->GetType() == NodeType::StandardMaterial ? STANDARD_COLOR : DIFFUSE;
  return TransformColor(material->GetDataInstance()->GetVector(id), SrgbToLinear).GetNormalized();
}

}

// Holds picking against drawing: FindObject tells what lies at a pixel, and the pixel must have
// the hue of that object's material.
TEST_P(ViewsOfAllHosts, ShowInItsColourWhatAClickSelects) {
  constexpr Int32 WIDTH = 400, HEIGHT = 300, POINTS = 1000;
  BaseDraw& view = open(SCENE, WIDTH, HEIGHT);
  redrawWithTextures(view);

  // The fixed seed gives all hosts the same points, so a failure can be repeated.
  std::mt19937 random(1);
  std::map<BaseObject*, Int32> counts;
  for (Int32 i = 0; i < POINTS; ++i) {
    // Stays one pixel away from the border, so that the neighbours asked for below exist: x runs
    // from 1 to 398, and x - 1 to x + 1 stays within 0 to 399.
    Int32 const x = std::uniform_int_distribution(1, WIDTH - 2)(random),
                y = std::uniform_int_distribution(1, HEIGHT - 2)(random);
    BaseObject* const object = FindObject(view, x, y);
    // A point counts only if all nine pixels around it belong to one object. At an outline the
    // colours of two may mix, and a comparison would prove nothing.
    Bool isInside = true;
    for (Int32 const dx : {-1, 0, 1})
      for (Int32 const dy : {-1, 0, 1}) isInside &= FindObject(view, x + dx, y + dy) == object;
    if (!isInside) continue;
    ++counts[object];
    // Both vectors have length one, so this is the cosine of the angle between them, and 0.98
    // allows about 11 degrees. Pure red against grey would give 0.58.
    EXPECT_GT(Dot(getColor(view, x, y), getColor(object)), 0.98)
        << x << ", " << y << ": " << (object ? object->GetName().ToUtf8() : "nothing");
  }
  // The background has an entry of its own, under the null pointer.
  EXPECT_EQ(counts.size(), 6U) << "all five objects, and the background";
  // More than 20 of the 1000 points each, so that no object passes on a few lucky hits.
  for (auto const& [object, count] : counts) EXPECT_GT(count, POINTS / 50);
}

// Each shows by itself what it is like once the host knows that.
TEST_P(ViewsOfAllHosts, ShowMetalAsItsPreviewDoesAndWhereLampsStand) {
  constexpr Int32 MOST_MS = 60000;
  BaseDraw& view = open(R"({ "cinema": 1,
    "materials": [ {"id": "gold", "type": 1032100, "params": {"4101": false, "4103": true, "4500": [0.9, 0.6, 0.1], "4541": 20}},
                   {"id": "white", "type": 1032100, "params": {"4300": [0.9, 0.9, 0.9]}} ],
    "objects": [ {"type": 5160, "pos": [-200, 0, 0], "tags": [{"type": 5616, "material": "gold"}]},
                 {"type": 5160, "pos": [200, 0, 0], "tags": [{"type": 5616, "material": "white"}]},
                 {"type": 1032104, "name": "lamp", "pos": [1000, 0, 0], "rot": [1.5708, 0, 0]},
                 {"id": "camera", "type": 5103, "pos": [0, 0, -1000]} ], "camera": "camera" })",
                        200, 200);
  // Draws at each call, since the preview may arrive between two of them and must be drawn before
  // it can be seen.
  auto const isGold = [&] {
    view.Redraw();
    Vector const color = look(view, -200, 0);
    // Gold such as (100, 70, 20) passes, with 100 above both 60 and 40. A grey of 120 fails, as it
    // isn't above 240.
    return color.x > 60 && color.x > 2 * color.z;
  };
  EXPECT_TRUE(host->PumpUntil(isGold, MOST_MS));

  // This place is 90 to the right of the white sphere's centre, on the side that faces the lamp at
  // x = 1000. It is read before the lamp changes.
  Float const lit = look(view, 290, 0).x;
  // Mode 1 turns the lamp off in the editor; the update and the redraw must follow before the
  // place is read again.
  document->FindObject("lamp")->SetEditorMode(1);
  UpdateDocument(document);
  view.Redraw();
  EXPECT_GT(lit, look(view, 290, 0).x + 20) << "the lamp was on the right";
}

// From left to right: a picture of four colours; two polygons, one of them with a material of its own, and clear glass
// before it; red glass in front of green glass, and the other way round.
constexpr char PANELS[] = R"({ "cinema": 1, "settings": {"2101": 0},
  "materials": [ {"id": "picture", "type": 1032100, "params": {"4301": {"link": "image"}}, "shaders": [
                   {"id": "image", "type": 1036473, "params": {"11520": {"file": "PICTURE"}}}]},
                 {"id": "red", "type": 1032100, "params": {"4300": [1, 0, 0], "4109": true, "4752": 0.6}},
                 {"id": "green", "type": 1032100, "params": {"4300": [0, 1, 0], "4109": true, "4752": 0.6}},
                 {"id": "blue", "type": 1032100, "params": {"4300": [0, 0, 1]}},
                 {"id": "clear", "type": 1032100, "params": {"4101": false, "4104": true, "4600": [1, 1, 1]}},
                 {"id": "white", "type": 1032100, "params": {"4300": [1, 1, 1]}} ],
  "objects": [
    {"type": 5168, "pos": [-30, -25, -20], "params": {"1230": 20.0, "1231": 20.0, "1300": 5}, "tags": [{"type": 5616, "material": "clear"}]},
    {"type": 5100, "points": [[-190, -40, 0], [-190, 40, 0], [-110, 40, 0], [-110, -40, 0]], "polygons": [[0, 1, 2, 3]], "tags": [
      {"type": 5616, "material": "picture", "params": {"1004": 6}}, {"type": 5671, "uvw": [[[0, 1, 0], [0, 0, 0], [1, 0, 0], [1, 1, 0]]]}]},
    {"type": 5100, "points": [[-90, -40, 0], [-90, 40, 0], [-50, 40, 0], [-50, -40, 0], [-10, 40, 0], [-10, -40, 0]],
      "polygons": [[0, 1, 2, 3], [3, 2, 4, 5]], "tags": [{"type": 5616, "material": "white"},
      {"type": 5616, "material": "blue", "params": {"1006": "right"}}, {"type": 5673, "name": "right", "selection": [[1, 1]]}]},
    {"type": 5168, "pos": [50, 0, -20], "params": {"1230": 80.0, "1231": 80.0, "1300": 5}, "tags": [{"type": 5616, "material": "red"}]},
    {"type": 5168, "pos": [50, 0, 20], "params": {"1230": 80.0, "1231": 80.0, "1300": 5}, "tags": [{"type": 5616, "material": "green"}]},
    {"type": 5168, "pos": [150, 0, 20], "params": {"1230": 80.0, "1231": 80.0, "1300": 5}, "tags": [{"type": 5616, "material": "red"}]},
    {"type": 5168, "pos": [150, 0, -20], "params": {"1230": 80.0, "1231": 80.0, "1300": 5}, "tags": [{"type": 5616, "material": "green"}]},
    {"id": "camera", "type": 5103, "pos": [0, 0, -1000], "params": {"1008": 0.4}} ], "camera": "camera" })";

TEST_P(ViewsOfAllHosts, ShowTexturesSelectionsAndGlassInTheirPlaces) {
  std::string json = PANELS;
  // The search minds upper and lower case, so it passes over the material called "picture" and
  // hits the file name. The 7 is the length of the placeholder.
  json.replace(json.find("PICTURE"), 7, SOURCE_DIR "/tests/pictures/fixtures/quarters.png");
  BaseDraw& view = open(json, 400, 100);
  redrawWithTextures(view);
  struct Place {
    Float x, y;
    Vector color;  // the brightest of its parts are about as bright
  };
  // The first four are the quarters of the picture. Then come the white polygon, the blue one
  // beside it, and the blue one again behind clear glass. In the last two the pane nearer to the
  // camera, the one at z = -20, gives the colour.
  for (auto const& [x, y, color] : {Place{-170, 20, {1, 0, 0}}, Place{-130, 20, {0, 1, 0}}, Place{-170, -20, {0, 0, 1}},
                                    Place{-130, -20, {1, 1, 0}}, Place{-70, 0, {1, 1, 1}}, Place{-30, 0, {0, 0, 1}},
                                    Place{-30, -25, {0, 0, 1}}, Place{50, 0, {1, 0, 0}}, Place{150, 0, {0, 1, 0}}}) {
    Vector const seen = look(view, x, y);
    Float const most = std::max({seen.x, seen.y, seen.z});
    // Marks the parts above 80 percent of the largest: (200, 190, 40) has its limit at 160 and
    // becomes (1, 1, 0). Black becomes (0, 0, 0), which no place expects.
    Vector const bright(seen.x > 0.8 * most, seen.y > 0.8 * most, seen.z > 0.8 * most);
    EXPECT_EQ(bright, color) << x << ", " << y << ": " << seen.x << " " << seen.y << " " << seen.z;
  }
  // The red pane in front has no more green than blue in its colour, so a surplus of green speaks
  // for the pane behind it.
  Vector const glass = look(view, 50, 0);
  EXPECT_GT(glass.y, glass.z + 20) << "the green one shines through";
}

// Runs each test once per host. The function at the end puts the host's name into the test's name,
// where GoogleTest would put an index.
INSTANTIATE_TEST_SUITE_P(All, ViewsOfAllHosts,
                         testing::Values(Version{"R20", 20059}, Version{"R21", 21207}, Version{"S22", 22123},
                                         Version{"R23", 23110}, Version{"S24", 24111}, Version{"R25", 25120}),
                         [](auto const& info) { return info.param.name; });
