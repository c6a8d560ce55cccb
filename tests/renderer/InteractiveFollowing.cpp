// Interactive renders follow edits that reach the picture on a detour, without waiting for another one.
#include <functional>

#include "InteractiveTest.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseTag.h"
#include "cinema/NodeTypes.h"
#include "lights/LightParameters.h"
#include "renderer/utils/SynchronizedSettings.h"
#include "tags/CameraParameters.h"
#include "utils/NodeUtils.h"

namespace {

namespace Id = Kestal::Nubrix::RenderParameters;

constexpr Int32 CUBE_SIZE = 1100;
// CAMERA, LAMP and FLOOR each end in a comma so that they can be chained; at least one more object
// has to follow them in a scene.
constexpr char CAMERA[] =
    R"({ "type": 5103, "id": "cam", "name": "cam", "pos": [0, 100, -700], "rot": [0, -0.15, 0] },)";
constexpr char LAMP[] =
    R"({ "type": 1032104, "pos": [0, 400, -600], "rot": [0, -0.6, 0], "params": { "6125": 100 } },)";
constexpr char FLOOR[] = R"({ "type": 5168, "pos": [0, -100, 0] },)";

// A test builds a scene from JSON text and hands a list of edits to expectFollowed, which makes
// them one after another in the same running render. The edits add up: each starts from the
// document that the one before has left.
class InteractiveFollowing : public InteractiveTest {
 protected:
  // The name labels failures. The function runs only when its turn comes, so it has to look up by
  // name whatever an earlier edit may have replaced or deleted.
  struct Edit {
    char const* name;
    std::function<void()> make;
  };

  // The object must exist, as the result is dereferenced at once.
  BaseObject& get(char const* name) const { return *document->FindObject(name); }
  BaseMaterial& getMaterial(char const* name) const {
    // The walk ends only at a match, so the material must exist in the document.
    BaseMaterial* material = document->GetFirstMaterial();
    while (material->GetName() != name) material = material->GetNext();
    return *material;
  }
  BaseVideoPost& getSettings() const { return *RenderVP::find(document); }
  void set(BaseList2D& node, Int32 id, GeData const& value) const {
    // A parameter that the host refuses fails the test here, before it could be mistaken for an
    // edit that the render missed.
    EXPECT_TRUE(document->UserSetParameter(&node, DescID(id), value));
  }
  void move(char const* name, Vector const& place) const { get(name).SetAbsPos(place); }
  void putUnder(char const* name, BaseObject* parent) const {
    BaseObject& object = get(name);
    // Taken out before GetFirstObject is asked, so the object can't be named as its own
    // predecessor. Without a parent it lands on the top level, right behind the first object
    // there.
    object.Remove();
    document->InsertObject(&object, parent, parent ? nullptr : document->GetFirstObject());
  }

  // Each must show, and as a fresh render shows it.
  void expectFollowed(std::vector<Edit> const& edits) {
    // The untouched scene has to match first; otherwise a difference that was there from the start
    // would be blamed on the first edit.
    expectLikeFreshRender();
    for (auto const& [name, make] : edits) {
      SCOPED_TRACE(name);
      // Read again for each edit, so the comparison is with the step before and not with the
      // start. That is why an edit may restore an earlier state and still count as visible.
      Picture const before = readShown()[0];
      make();
      finishEdit();
      expectLikeFreshRender();
      // Without this an edit that changes neither the followed nor the fresh picture would pass
      // and prove nothing.
      EXPECT_NE(readShown()[0], before) << "nothing to see";
    }
  }
};

}

// They are the core's spheres, or meshes.
TEST_F(InteractiveFollowing, SphereLightsScaledUnevenly) {
  // The uneven scale can come from the lamp itself, from the group above it, or from an array that
  // makes copies of its child; the edits take these in turn.
  start(std::string(CAMERA) + FLOOR + R"(
    { "type": 5140, "name": "group", "pos": [-150, 0, 0], "children": [
      { "type": 1032104, "name": "lamp", "params": { "6010": 2, "6022": 20, "6125": 100 } }] },
    { "type": 5150, "name": "array", "pos": [150, 0, 0], "params": { "1000": 60, "1001": 2 }, "children": [
      { "type": 1032104, "params": { "6010": 2, "6022": 20, "6125": 30 } }] })");
  // Only y changes: 3 makes the scale uneven and 1 makes it even again, so each pair of edits
  // crosses between the two forms in both directions. Name and factor are captured by value
  // because the edit runs after this call has returned.
  auto const scale = [&](char const* name, double y) { return [=, this] { get(name).SetRelScale({1, y, 1}); }; };
  expectFollowed({{"lamp", scale("lamp", 3)},
                  {"lamp as it was", scale("lamp", 1)},
                  {"group", scale("group", 3)},
                  {"group as it was", scale("group", 1)},
                  {"array", scale("array", 3)},
                  {"array as it was", scale("array", 1)}});
}

// A lamp in a hidden group shines where render instances show it.
TEST_F(InteractiveFollowing, LightsBelowRenderInstances) {
  namespace Light = Kestal::Nubrix::LightParameter;
  // Both instances link "shown", one from the top level and one from inside a group. The group
  // "hidden" itself isn't rendered, so a change to the lamp can reach the picture only through
  // them.
  start(std::string(CAMERA) + FLOOR + R"(
    { "type": 5159, "name": "box", "params": { "1100": [80, 80, 80] } },
    { "type": 5140, "name": "hidden", "renderMode": 1, "children": [
      { "type": 5140, "id": "shown", "name": "shown", "children": [
        { "type": 1032104, "name": "lamp", "params": { "6010": 2, "6022": 20, "6125": 60 } },
        { "type": 5159, "name": "shade", "pos": [0, 60, 0], "params": { "1100": [100, 10, 100] } }] }] },
    { "type": 5126, "name": "left", "pos": [-150, 0, 0], "params": { "1001": { "link": "shown" }, "1002": 1 } },
    { "type": 5140, "name": "group", "pos": [150, 0, 0], "children": [
      { "type": 5126, "name": "right", "params": { "1001": { "link": "shown" }, "1002": 1 } }] })");
  auto const scale = [&](char const* name, double y) { return [=, this] { get(name).SetRelScale({1, y, 1}); }; };
  // The height stays at 20 in these moves; only x and z vary.
  auto const place = [&](char const* name, double x, double z) { return [=, this] { move(name, {x, 20, z}); }; };
  expectFollowed({{"another colour", [&] { set(get("lamp"), Light::Color, GeData(::Vector(1, 0.3, 0.1))); }},
                  {"stretched", scale("lamp", 3)},
                  {"as it was", scale("lamp", 1)},
                  {"stretched instance", scale("left", 3)},
                  {"stretched group", scale("group", 3)},
                  {"moved", place("lamp", 0, -40)},
                  {"moved instance", place("left", -100, 50)},
                  {"taken out", [&] { putUnder("lamp", &get("hidden")); }},
                  {"put back", [&] { putUnder("lamp", &get("shown")); }},
                  {"another one",
                   [&] {
                     // This second lamp stays when "lamp" is deleted in the next edit, so the
                     // instances must lose one light and keep the other.
                     BaseObject* const lamp = BaseObject::Alloc(Kestal::Nubrix::ObjectType::Light);
                     lamp->SetAbsPos({0, 0, -100});
                     document->InsertObject(lamp, &get("shown"), nullptr);
                   }},
                  {"deleted", [&] {
                     BaseObject* lamp = &get("lamp");
                     BaseObject::Free(lamp);
                   }}});
}

TEST_F(InteractiveFollowing, ListsWithChildren) {
  struct {
    // The name labels the case. "lamp" is the inside of a JSON object without its braces, and
    // "floor" is text appended to the floor's material after its id, which is why it starts with a
    // comma unless it is empty.
    char const *name, *lamp, *floor;
  } const cases[] = {
      {"lamp", R"("type": 1032104, "params": { "6125": 100, "6220": { "custom": 1009290, "data": [["listed", 0]] } })",
       ""},
      {"light material", R"("type": 5100, "points": [[-50, -50, 0], [50, -50, 0], [50, 50, 0], [-50, 50, 0]],
        "polygons": [[0, 3, 2, 1]], "tags": [{ "type": 5616, "material": "glowing" }])",
       ""},
      {"distance", R"("type": 1032104, "params": { "6125": 100 })",
       R"(, "params": { "4301": { "link": "map" } }, "shaders": [
            { "type": 1055348, "id": "map", "params": { "26011": 100.0, "26012": 200.0,
              "26051": { "custom": 1009290, "data": [["listed", 0]] }, "26052": true } }])"},
      {"ambient occlusion", R"("type": 1032104, "params": { "6125": 100 })",
       R"(, "params": { "4301": { "link": "map" } }, "shaders": [
            { "type": 1034433, "id": "map", "params": { "11030": 200.0, "11004": 1.0, "11060": 0,
              "11070": { "custom": 1009290, "data": [["listed", 0]] }, "11080": true } }])"},
      {"round edges", R"("type": 1032104, "params": { "6125": 100 })",
       R"(, "params": { "4108": true, "4850": 1.0, "4851": { "link": "map" } }, "shaders": [
            { "type": 1036079, "id": "map", "params": { "11201": 80.0, "11260": 0,
              "11270": { "custom": 1009290, "data": [["listed", 0]] }, "11280": true } }])"},
  };
  // Each case puts the list that names "listed" somewhere else: in a light, in a light material,
  // or in a shader of the floor's material. The same four edits then change only what hangs below
  // "listed", never the list itself.
  for (auto const& [name, lamp, floor] : cases) {
    SCOPED_TRACE(name);
    start(
        std::string(CAMERA) + R"(
      { "pos": [0, 300, -500], "rot": [0, -0.5, 0], )" +
            lamp + R"( },
      { "type": 5140, "id": "listed", "name": "listed", "children": [{ "type": 5140, "name": "inner" }] },
      { "type": 5159, "name": "box", "pos": [0, -50, 0], "params": { "1100": [150, 150, 150] } },
      { "type": 5168, "pos": [0, -100, 0], "tags": [{ "type": 5616, "material": "measured" }] })",
        std::string(
            R"({ "type": 1035372, "id": "glowing", "params": { "14110": 100, "14121": true, "14270": { "custom": 1009290,
                "data": [["listed", 0]] } } }, { "type": 1032100, "id": "measured")") +
            floor + "}");
    // The list names the outer group and the box goes into "inner", two levels below it, so
    // looking at direct children alone would miss it.
    expectFollowed({{"dragged into the group", [&] { putUnder("box", &get("inner")); }},
                    {"dragged out", [&] { putUnder("box", nullptr); }},
                    {"another one inserted",
                     [&] {
                       BaseObject* const box = BaseObject::Alloc(Ocube);
                       // Named so that the next edit can find and delete it; "box" is on the top
                       // level again by then.
                       box->SetName("other");
                       box->SetAbsPos({150, 0, 50});
                       document->InsertObject(box, &get("listed"), nullptr);
                     }},
                    {"deleted", [&] {
                       BaseObject* box = &get("other");
                       BaseObject::Free(box);
                     }}});
    stop();
    // The render has to end before the document that it follows is destroyed. The next case opens
    // its own.
    KillDocument(document);
    document = nullptr;
  }
}

// A shadow catcher shows the sky that it links, as the sky is now.
TEST_F(InteractiveFollowing, SkiesBehindShadowCatchers) {
  constexpr Int32 SUN_AZIMUTH = 7021, GROUND = 5040;
  // Two catchers link two skies. The first shows "sky", which takes its light from the sun; the
  // second shows "painted", which is not rendered itself and gets its colour from the material
  // "blue".
  start(
      std::string(CAMERA) + R"(
    { "type": 1032153, "name": "sun", "params": { "7004": 0.02 }, "set": { "7021": 0, "7022": 0.3 } },
    { "type": 1053478, "id": "sky", "name": "sky", "params": { "21010": 0.05 } },
    { "type": 5105, "id": "painted", "name": "painted", "renderMode": 1, "tags": [
      { "type": 5616, "material": "blue" }] },
    { "type": 5168, "pos": [0, -100, 0], "tags": [{ "type": 5616, "material": "catcher" }] },
    { "type": 5159, "pos": [0, 0, 100], "tags": [{ "type": 5616, "material": "other" }] })",
      R"({ "type": 1039477, "id": "catcher", "name": "catcher", "params": { "18131": 1, "18100": { "link": "sky" } } },
           { "type": 1039477, "id": "other", "params": { "18131": 1, "18100": { "link": "painted" } } },
           { "type": 5703, "id": "blue", "name": "blue", "params": { "2000": false, "2002": true,
             "2300": [0.3, 0.5, 1] } })");
  // None of the edits touches a catcher. The sun changes what the linked sky shows, the ground
  // belongs to the sky itself, and "blue" is two links away: from the catcher to "painted", and
  // from there to its material.
  expectFollowed({{"moved sun", [&] { set(get("sun"), SUN_AZIMUTH, GeData(2.5)); }},
                  {"ground of the sky", [&] { set(get("sky"), GROUND, GeData(::Vector(0.9, 0.1, 0.1))); }},
                  {"material of the sky", [&] { set(getMaterial("blue"), 2300, GeData(::Vector(1, 0.2, 0.1))); }}});
}

TEST_F(InteractiveFollowing, SkiesBelowOtherObjects) {
  // A light, an array and a plain group, given as text because they are spliced into the scene.
  // The sky is the child of each in turn.
  for (char const* const above : {"1032104", "5150", "5140"}) {
    SCOPED_TRACE(above);
    start(std::string(CAMERA) + LAMP + R"({ "type": )" + above + R"(, "children": [{ "type": 5105, "name": "sky" }] },
      { "type": 5159, "pos": [0, 0, 100] })");
    // No edit follows: what matters is that the interactive render finds the sky below such a
    // parent at all, as a fresh render does.
    expectLikeFreshRender();
    stop();
    KillDocument(document);
    document = nullptr;
  }
}

// Without a linked sun it has the document's.
TEST_F(InteractiveFollowing, SunsOfSkyShaders) {
  constexpr Int32 SUN_AZIMUTH = 7021, SUN_ELEVATION = 7022;
  // The shader "map" links no sun, so nothing in the material points to the object that the edits
  // change.
  start(std::string(CAMERA) + LAMP + R"(
    { "type": 1032153, "name": "sun", "params": { "7004": 0.001 }, "set": { "7021": 0, "7022": 0.3 } },
    { "type": 5159, "tags": [{ "type": 5616, "material": "painted" }] })",
        R"({ "type": 1032100, "id": "painted", "params": { "4301": { "link": "map" } }, "shaders": [
             { "type": 1053507, "id": "map", "params": { "5020": 0.02 } }] })");
  // The order matters: the sun is switched on again before it is removed, so that its removal
  // shows, and the new one comes when there is none left.
  expectFollowed({{"moved", [&] { set(get("sun"), SUN_AZIMUTH, GeData(2.5)); }},
                  {"off", [&] { set(get("sun"), 7001, GeData(false)); }},
                  {"on", [&] { set(get("sun"), 7001, GeData(true)); }},
                  {"removed",
                   [&] {
                     BaseObject* sun = &get("sun");
                     document->StartUndo();
                     // Recorded for undo, as when a user deletes it. The sun is then gone from the
                     // document although an undo could bring it back, and the shader must not go
                     // on using it.
                     document->AddUndo(UNDOTYPE::DELETEOBJ, sun);
                     BaseObject::Free(sun);
                     document->EndUndo();
                   }},
                  {"another one", [&] {
                     // Differs from the removed sun in its elevation, 1.2 instead of 0.3, so a
                     // render that still held the old one would show another sky.
                     BaseObject* const sun = BaseObject::Alloc(Kestal::Nubrix::ObjectType::Sun);
                     sun->SetName("new sun");
                     document->InsertObject(sun, nullptr, nullptr);
                     set(*sun, 7004, GeData(0.001));
                     set(*sun, SUN_ELEVATION, GeData(1.2));
                   }}});
}

TEST_F(InteractiveFollowing, OriginalsOfInstancesThatAreMeasured) {
  // The measured object is in turn a render instance of the box, an ordinary instance of it, and
  // an instance of "other", which is itself an instance of the box. In the last case a change has
  // to pass through two links.
  for (char const* instance :
       {R"("1001": { "link": "box" }, "1002": 1)", R"("1001": { "link": "box" })", R"("1001": { "link": "other" })"}) {
    SCOPED_TRACE(instance);
    // The distance shader lists only "instance". The box is not rendered itself, and "other"
    // stands 9000 away, so what changes near the floor comes from the listed instance.
    start(std::string(CAMERA) + LAMP + R"(
    { "type": 5140, "name": "group", "children": [
      { "type": 5159, "id": "box", "name": "box", "renderMode": 1, "params": { "1100": [100, 100, 100] } }] },
    { "type": 5126, "id": "other", "pos": [9000, 0, 0], "params": { "1001": { "link": "box" } } },
    { "type": 5126, "id": "instance", "pos": [-100, 0, 0], "params": { )" +
              instance + R"( } },
    { "type": 5168, "pos": [0, -100, 0], "tags": [{ "type": 5616, "material": "near" }] })",
          R"({ "type": 1032100, "id": "near", "params": { "4301": { "link": "distance" } }, "shaders": [
             { "type": 1055348, "id": "distance", "params": { "26011": 50.0, "26012": 200.0,
               "26051": { "custom": 1009290, "data": [["instance", 0]] } } }] })");
    expectFollowed({{"larger", [&] { set(get("box"), CUBE_SIZE, GeData(::Vector(300, 150, 100))); }},
                    {"another object below it", [&] {
                       BaseObject* const ball = BaseObject::Alloc(Osphere);
                       // The box is 300 wide by now and reaches to x = 150, so a ball centred at
                       // 250 sticks out at its side and changes the measured distances.
                       ball->SetAbsPos({250, 0, 0});
                       document->InsertObject(ball, &get("box"), nullptr);
                     }}});
    stop();
    KillDocument(document);
  }
}

TEST_F(InteractiveFollowing, VolumesInSelectMaterials) {
  start(std::string(CAMERA) + LAMP + FLOOR + R"({ "type": 5159 })",
        R"({ "type": 1035373, "id": "fog", "name": "fog", "params": { "15120": 2000.0, "15210": [0.5, 0.5, 0.5] } },
           { "type": 1035373, "id": "smoke", "name": "smoke", "params": { "15120": 300.0, "15210": [0.1, 0.1, 0.5] } },
           { "type": 1052986, "id": "choice", "name": "choice", "params": { "23101": { "link": "fog" },
             "23111": { "link": "smoke" } } })");
  // The settings link "choice", and that links "fog" and "smoke". Making the fog denser changes
  // neither the settings nor "choice", so the render has to follow the links down to it; the last
  // edit switches to the other branch.
  expectFollowed({{"on",
                   [&] {
                     // Switch and material are set before one finishEdit, so they arrive together.
                     getSettings().SetParameter(DescID(Id::VolumeOn), GeData(true));
                     getSettings().SetParameter(DescID(Id::VolumeMaterial), GeData(&getMaterial("choice")));
                   }},
                  {"denser", [&] { set(getMaterial("fog"), 15120, GeData(500.0)); }},
                  {"the other one", [&] { set(getMaterial("choice"), 23110, GeData(true)); }}});
}

// Something that is at the same place at the frames 0 and 20, on its way to the right and up; and what it carries.
TEST_F(InteractiveFollowing, MotionBlur) {
  constexpr Int32 POSITION = 903;
  // Frame 0 lies midway between the keys at -10 and 10, with x from -200 to 200, and frame 20
  // midway between those at 15 and 25, with y from -150 to 150. Both give the origin, so only the
  // motion tells them apart. The ball has no keys and is carried along; the other box stands
  // still.
  start(std::string(CAMERA) + LAMP + FLOOR + R"(
    { "type": 5159, "name": "bob", "params": { "1100": [100, 100, 100] }, "children": [
        { "type": 5160, "pos": [0, 100, 0], "params": { "1110": 40 } }],
      "keys": { "903": [[-10, [-200, 0, 0]], [10, [200, 0, 0]], [15, [0, -150, 0]], [25, [0, 150, 0]]] } },
    { "type": 5159, "pos": [150, 50, -100], "params": { "1100": [50, 50, 50] } })");
  // The type of the value decides what GeData holds, so a setting with a fraction needs 4.0 and
  // not 4.
  auto const setting = [&](Int32 id, auto value) {
    return [=, this] { getSettings().SetParameter(DescID(id), GeData(value)); };
  };
  // Blur stays on until "off", so the edits between are judged by their streaks. The new key at 25
  // raises y from 150 to 300: the height at frame 20 goes from 0 to 75, and the speed from 30 to
  // 45 a frame. "On again" must use this key, not the motion known when blur was last on.
  expectFollowed({{"on", setting(Id::ObjectBlur, true)},
                  {"longer exposure", setting(Id::Shutter, 4.0)},
                  {"offset", setting(Id::FrameOffset, -3.0)},
                  {"another time", [&] { document->SetTime(BaseTime(20, document->GetFps())); }},
                  {"other keys",
                   [&] {
                     get("bob").SetKey(DescID(POSITION), BaseTime(25, document->GetFps()), GeData(::Vector(0, 300, 0)));
                     get("bob").SetDirty(Dirty::Data);
                   }},
                  {"off", setting(Id::ObjectBlur, false)},
                  {"on again", setting(Id::ObjectBlur, true)}});
}

// The lens changes what is sharp, and the exposure of finished pictures, too.
TEST_F(InteractiveFollowing, FNumberInDepthOfField) {
  // From the camera at z = -700 one box is about 400 away and the other about 1000, so they can't
  // both be in focus.
  start(std::string(CAMERA) + LAMP + FLOOR + R"(
    { "type": 5159, "pos": [-100, 0, -300] }, { "type": 5159, "pos": [100, 0, 300] })");
  auto const setting = [&](Int32 id, auto value) {
    return [=, this] { getSettings().SetParameter(DescID(id), GeData(value)); };
  };
  // Depth of field is on before the f-number changes, so the second edit has to alter the blur and
  // not only the brightness.
  expectFollowed({{"on", setting(Id::DepthOfField, true)}, {"open", setting(Id::FNumber, 0.2)}});
}

TEST_F(InteractiveFollowing, DetailOfRelief) {
  start(std::string(CAMERA) + LAMP + R"({ "type": 5159, "tags": [{ "type": 5616, "material": "rough" }] })",
        R"({ "type": 1032100, "id": "rough", "params": { "4106": true, "4801": 20.0, "4802": { "link": "noise" } },
             "shaders": [{ "type": 1011116, "id": "noise" }] })");
  auto const setting = [&](Int32 id, auto value) {
    return [=, this] { getSettings().SetParameter(DescID(id), GeData(value)); };
  };
  // The second edit keeps the 20 pixels of the first, so the bump is all that can differ between
  // the two pictures.
  expectFollowed({{"coarser", setting(Id::DisplacementPixels, 20.0)}, {"without bump", setting(Id::AutoBump, false)}});
}

// Nothing is selected: all of it stays.
TEST_F(InteractiveFollowing, TheRestOfThePictureWhereItMayStay) {
  constexpr int SELECTED_OBJECTS = 3;
  start(std::string(CAMERA) + LAMP + FLOOR + R"({ "type": 5159 })");
  ASSERT_TRUE(waitForPicture());
  Picture const before = readShown()[0];
  // Both settings go into one edit. If the mask arrived while the frame buffer was still cleared,
  // the picture to be kept would be lost.
  getSettings().SetParameter(DescID(Id::ClearFrameBuffer), GeData(false));
  getSettings().SetParameter(DescID(Id::MaskType), GeData(SELECTED_OBJECTS));
  finishEdit();
  ASSERT_TRUE(waitForPicture());
  // Compared with the picture before and not with a fresh render, which would have no earlier
  // picture to keep.
  Picture const after = readShown()[0];
  // Guards the loop below: two black pictures would match as well.
  EXPECT_GT(std::ranges::max(before), 0.01f);
  // The tolerance is 0.001 plus a thousandth of the old value: 0.001 for a black pixel, 0.002 for
  // one of 1.
  for (size_t i = 0; i < before.size(); ++i) ASSERT_NEAR(after[i], before[i], 1e-3f + 1e-3f * before[i]);
}

TEST_F(InteractiveFollowing, PhotographicExposure) {
  namespace Tag = Kestal::Nubrix::CameraTagParameter;
  using namespace Kestal::Nubrix;
  openAsUser(std::string(CAMERA) + LAMP + FLOOR + R"({ "type": 5159 })");
  getSettings().SetParameter(DescID(Id::PhotographicExposure), GeData(true));
  // Waits until all three values stand in the session's settings together. Both sides are compared
  // as float, since 2.8 as a double differs from 2.8 stored as a float.
  auto const expect = [&](double iso, double fNumber, double shutter) {
    ISettings const& shown = *getNubrixPlugin()->globalSession->settings;
    EXPECT_TRUE(host->PumpUntil(
        [&] {
          return shown.get(Setting::Iso).toFloat() == float(iso) &&
                 shown.get(Setting::FNumber).toFloat() == float(fNumber) &&
                 shown.get(Setting::Shutter).toFloat() == float(shutter);
        },
        LONGEST_WAIT_MS))
        << iso << ", " << fNumber << ", " << shutter;
  };
  // The second round stops the render before the edits, so the values must reach the session even
  // when nothing is rendering any more.
  for (bool isFinished : {false, true}) {
    SCOPED_TRACE(isFinished ? "finished" : "running");
    ASSERT_TRUE(Interface::startRendering(Interface::StartFlag::Interactive));
    ASSERT_TRUE(waitForPicture());
    if (isFinished) stop();
    BaseVideoPost& settings = getSettings();
    settings.SetParameter(DescID(Id::Iso), GeData(400.0));
    settings.SetParameter(DescID(Id::FNumber), GeData(2.8));
    settings.SetParameter(DescID(Id::Shutter), GeData(100.0));
    finishEdit();
    expect(400, 2.8, 100);
    BaseTag* const tag = get("cam").MakeTag(TagType::Camera);
    // The tag's values differ from those of the settings in all three places, so a mixture of both
    // sources can't pass.
    for (auto const& [id, value] : {std::pair(Tag::Iso, 800.0), {Tag::FNumber, 4.0}, {Tag::Shutter, 25.0}})
      tag->SetParameter(DescID(id), GeData(value));
    tag->SetParameter(DescID(Tag::ExposureOn), GeData(true));
    finishEdit();
    expect(800, 4, 25);
    // The tag keeps its values and is only switched off; the settings, untouched since 400, 2.8
    // and 100, must count again.
    tag->SetParameter(DescID(Tag::ExposureOn), GeData(false));
    finishEdit();
    expect(400, 2.8, 100);
    // Changes the settings alone, to show that they are still followed after the tag has had its
    // turn.
    settings.SetParameter(DescID(Id::Iso), GeData(100.0));
    finishEdit();
    expect(100, 2.8, 100);
    stop();
  }
}

// Some of the host's area lights are no surfaces for the core.
TEST_F(InteractiveFollowing, AreaLightsWithoutSurface) {
  namespace Light = Kestal::Nubrix::HostLightParameter;
  constexpr Int32 ENABLED = 906;
  // Two ways to get such a light: by a parameter of the lamp itself, or by a tag on it.
  for (char const* const kind :
       {R"("params": { "90002": 8, "100015": 7 })",
        R"("params": { "90002": 8 }, "tags": [{ "type": 1020441, "params": { "1095": 0 } }])"}) {
    SCOPED_TRACE(kind);
    // LAMP is left out, so the light under test is the only one in the scene and each of the edits
    // to it shows clearly.
    start(std::string(CAMERA) + FLOOR + R"({ "type": 5159 },
      { "type": 5102, "name": "lamp", "pos": [-150, 200, -200], )" +
          kind + "}");
    expectFollowed({{"darker", [&] { set(get("lamp"), Light::Brightness, GeData(0.4)); }},
                    {"another colour", [&] { set(get("lamp"), Light::Colour, GeData(::Vector(1, 0.2, 0.1))); }},
                    {"off", [&] { set(get("lamp"), ENABLED, GeData(false)); }}});
    stop();
    KillDocument(document);
    document = nullptr;
  }
}

TEST_F(InteractiveFollowing, FloorsUnderDistantLights) {
  // Starts without a floor, so that both the surface and what shades it arrive as edits.
  start(std::string(CAMERA) + R"({ "type": 5159, "params": { "1100": [50, 50, 50] } },
    { "type": 5102, "rot": [0.3, -0.8, 0], "params": { "90002": 3 } })");
  expectFollowed({{"floor",
                   [&] {
                     BaseObject* const floor = BaseObject::Alloc(NodeType::Floor);
                     floor->SetAbsPos({0, -100, 0});
                     document->InsertObject(floor, nullptr, nullptr);
                   }},
                  {"roof", [&] {
                     BaseObject* const roof = BaseObject::Alloc(Ocube);
                     roof->SetAbsPos({0, 1500, 0});
                     // The light falls at 0.8 below the horizontal, so the ray that meets the box
                     // at the origin passes y = 1500 about 1460 to the side, some 1390 along one
                     // axis and 430 along the other. The roof reaches 1500 each way and so shades
                     // it.
                     roof->GetDataInstance()->SetVector(CUBE_SIZE, {3000, 10, 3000});
                     document->InsertObject(roof, nullptr, nullptr);
                   }}});
}

TEST_F(InteractiveFollowing, TexturesOfDomesInMaterials) {
  constexpr Int32 SHADER_COLOUR = 1000;
  // The texture belongs to the material "holder", which no object wears; only the light's tag
  // links it. An edit to it marks neither the light nor a visible material as the thing that
  // changed.
  start(std::string(CAMERA) + FLOOR + R"({ "type": 5159 },
    { "type": 5102, "tags": [{ "type": 1020441,
      "params": { "1095": 3, "1009": 2, "1030": true, "1031": { "link": "map" } } }] })",
        R"({ "type": 1032100, "name": "holder", "shaders": [
             { "type": 5832, "id": "map", "params": { "1000": [0.2, 0.4, 0.9] } }] })");
  expectFollowed({{"another colour", [&] {
                     set(*getMaterial("holder").GetFirstShader(), SHADER_COLOUR, GeData(::Vector(0.9, 0.3, 0.1)));
                   }}});
}

// Who waits for passes must not get those of the render before.
TEST_F(InteractiveTest, ANewRenderBeginsWithoutPasses) {
  openAsUser(R"({ "type": 5103, "id": "cam" }, { "type": 5159, "pos": [0, 0, 500] })");
  // The second round is the real case, as only then has the same session rendered before.
  for (int i = 0; i < 2; ++i) {
    // Declared before the callback and so destroyed after it, which keeps the list alive for as
    // long as the lambda exists.
    std::vector<uint64_t> passes;
    auto const callback = Interface::getSession()->addRenderCallback([&](RenderSession& session, float, Phase phase) {
      // Read as soon as the scene is prepared, when a count left over from the render before would
      // still show.
      if (phase == Phase::ScenePrepared) passes.push_back(session.core->getStats().getPassCount());
    });
    ASSERT_TRUE(Interface::startRendering(Interface::StartFlag::Interactive));
    ASSERT_TRUE(waitForPicture());
    stop();
    // Exactly one entry of 0: the phase was reported once in this render, and no pass was counted
    // by then.
    EXPECT_EQ(passes, std::vector<uint64_t>{0});
  }
}
