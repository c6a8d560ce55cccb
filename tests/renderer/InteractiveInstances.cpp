// Interactive renders follow what objects show of others: render instances, inherited tags, projecting cameras, shapes
// of lights.
#include <functional>

#include "InteractiveTest.h"
#include "cinema/BaseTag.h"
#include "cinema/NodeTypes.h"
#include "plugin/PluginIds.h"
#include "renderer/RenderParameters.h"
#include "tags/CompositingTagParameters.h"

using namespace Kestal::Nubrix;

namespace {

// A hidden group with a box, and with a pair of a ball and an instance of that box; two instances of the pair.
constexpr char OBJECTS[] = R"(
  { "type": 5103, "id": "cam", "name": "cam", "pos": [0, 0, -900] },
  { "type": 5103, "id": "projector", "name": "projector", "renderMode": 1, "pos": [0, 0, -900] },
  { "type": 1032104, "pos": [0, 0, -1000], "params": { "6125": 100 } },
  { "type": 5140, "name": "hidden", "renderMode": 1, "children": [
    { "type": 5159, "id": "box", "name": "box", "tags": [{ "type": 5616, "material": "red" }] },
    { "type": 5140, "id": "pair", "name": "pair", "pos": [500, 0, 0], "children": [
      { "type": 5160, "id": "ball", "name": "ball", "pos": [80, 0, 0], "params": { "1113": true } },
      { "type": 5126, "pos": [-80, 0, 0], "params": { "1001": { "link": "box" }, "1002": 1 } }] }] },
  { "type": 5140, "name": "group", "pos": [0, 100, 0], "children": [
    { "type": 5126, "name": "instance", "pos": [-250, 50, 0], "params": { "1001": { "link": "pair" }, "1002": 1 } }] },
  { "type": 5126, "name": "other", "pos": [200, 150, 0], "params": { "1001": { "link": "pair" }, "1002": 1 } },
  { "type": 5126, "pos": [350, -150, 0], "params": { "1001": { "link": "ball" }, "1002": 1 } },
  { "type": 5168, "name": "screen", "pos": [0, -200, 0], "params": { "1300": 5 }, "tags": [
    { "type": 5616, "material": "squares", "params": { "1004": 8, "1017": { "link": "projector" } } }] },
  { "type": 5100, "id": "panel", "name": "panel", "pos": [-350, -150, 0], "params": {},
    "points": [[-50, -50, 0], [50, -50, 0], [50, 50, 0], [-50, 50, 0]], "polygons": [[0, 1, 2, 3]] },
  { "type": 5102, "name": "lamp", "pos": [0, 0, -2000] })";
// Tags link to a material by its id, while paint() searches by name. Only red and blue carry a
// name, so squares can be worn from the start but can't be painted on later.
constexpr char MATERIALS[] = R"(
  { "type": 1032100, "id": "red", "name": "red", "params": { "4300": [0.8, 0.1, 0.1] } },
  { "type": 1032100, "id": "blue", "name": "blue", "params": { "4300": [0.1, 0.1, 0.8] } },
  { "type": 1032100, "id": "squares", "params": { "4301": { "link": "board" } }, "shaders": [
    { "type": 5800, "id": "board" }] })";

class InteractiveInstances : public InteractiveTest {
 protected:
  struct Edit {
    char const* name;
    std::function<void()> make;
  };
  // Looks the object up anew at each call, so an edit never works with a pointer from before a
  // deletion or an undo. The name has to exist in the scene, as the result is dereferenced.
  BaseObject& get(char const* name) const { return *document->FindObject(name); }
  // The way is added to the current position, so the moves of several edits add up: the ball at
  // (80, 0, 0) moved by (0, 40, 0) ends at (80, 40, 0).
  void move(char const* name, ::Vector const& way) const { get(name).SetAbsPos(get(name).GetAbsPos() + way); }
  void paint(char const* name, char const* colour) const {
    // The search stops at nothing but a matching name, so the colour has to be the name of a
    // material in the document.
    BaseMaterial* material = document->GetFirstMaterial();
    while (material->GetName() != colour) material = material->GetNext();
    static_cast<TextureTag*>(get(name).MakeTag(NodeType::TextureTag))->SetMaterial(material);
  }
  void set(char const* name, Int32 id, GeData const& value) const {
    // A parameter that the document refuses fails here, rather than later as a picture that didn't
    // change.
    EXPECT_TRUE(document->UserSetParameter(&get(name), DescID(id), value));
  }
};

}

// All edits run on one document in the order of the table, and each starts from what the ones
// before it left. Moving or removing an entry changes what the later ones show.
TEST_F(InteractiveInstances, ShowEveryEditOfWhatTheyShow) {
  // MODE is the parameter that the scene sets to 1 for its instances; the multi-instance edit
  // turns it to 2 for one of them.
  constexpr Int32 CUBE_SIZE = 1100, SHAPE = 100014, MODE = 1002, MULTI_INSTANCE = 2;
  // Three render modes occur in the edits: 0 shows an object even below a hidden parent, 1 hides
  // it, and 2 leaves it to the parent.
  Edit const EDITS[] = {
      {"moved instance",
       [&] {
         move("instance", {0, 40, 0});
       }},
      {"moved with its group",
       [&] {
         // The instance itself isn't touched, only what it inherits. It stood at (-250, 150, 0) in
         // the world, the edit before raised it to y = 190, and the group now takes it to x =
         // -220.
         move("group", {30, 0, 0});
       }},
      {"moved inside the original",
       [&] {
         // The ball lies in the hidden group, so this can be seen only through the instances.
         move("ball", {0, 40, 0});
       }},
      {"hidden box in another size", [&] { set("box", CUBE_SIZE, GeData(::Vector(60, 200, 60))); }},
      {"painted above the instance", [&] { paint("group", "blue"); }},
      {"painted inside the original", [&] { paint("pair", "red"); }},
      {"taken from the camera above the instance",
       [&] {
         get("group")
             .MakeTag(TagType::Compositing)
             ->SetParameter(DescID(CompositingParameter::SeenByCamera), GeData(false));
       }},
      {"given back",
       [&] {
         // Needs the tag that the edit before has made. The tag is removed rather than set to
         // true, so the group is again without one.
         BaseTag* tag = get("group").GetTag(TagType::Compositing);
         BaseList2D::Free(tag);
       }},
      {"one material over all, also over what the original does not lend its instances",
       [&] {
         namespace Id = Kestal::Nubrix::RenderParameters;
         BaseVideoPost& renderer = *RenderVP::find(document);
         // Link and switch are both set before finishEdit() runs, so they arrive as one change.
         // The next edit turns off the switch alone and leaves the link in place.
         renderer.SetParameter(DescID(Id::OverrideMaterial), GeData(document->GetFirstMaterial()));
         renderer.SetParameter(DescID(Id::OverrideOn), GeData(true));
       }},
      {"its own materials again",
       [&] {
         RenderVP::find(document)->SetParameter(DescID(Kestal::Nubrix::RenderParameters::OverrideOn), GeData(false));
       }},
      {"multi-instance",
       [&] {
         set("other", MODE, GeData(MULTI_INSTANCE));
         // Both places start at the instance's own matrix, and the second is then lowered by 120:
         // (200, 150, 0) and (200, 30, 0).
         std::vector<Matrix> places(2, get("other").GetMg());
         places[1].offset += ::Vector(0, -120, 0);
         static_cast<InstanceObject&>(get("other")).SetInstances(places, {});
       }},
      {"switched off", [&] { get("other").SetDeformMode(false); }},
      {"switched on", [&] { get("other").SetDeformMode(true); }},
      {"hidden instance", [&] { get("instance").SetRenderMode(1); }},
      {"ball switched on in the hidden instance", [&] { get("ball").SetRenderMode(0); }},
      {"hidden group switched on", [&] { get("hidden").SetRenderMode(0); }},
      {"hidden again with the ball",
       [&] {
         get("hidden").SetRenderMode(1);
         get("ball").SetRenderMode(2);
       }},
      {"deleted ball",
       [&] {
         BaseObject* ball = &get("ball");
         document->StartUndo();
         // The deletion has to be recorded before the object is freed, or the next edit would have
         // nothing to undo.
         document->AddUndo(UNDOTYPE::DELETEOBJ, ball);
         BaseObject::Free(ball);
         document->EndUndo();
       }},
      {"undone", [&] { document->Undo(); }},
      {"projecting camera",
       [&] {
         // The projector starts where the viewing camera stands. Only the projector moves, so the
         // squares slide over the screen while the view stays the same.
         move("projector", {70, 0, 0});
       }},
      {"panel is the shape of a light", [&] { set("lamp", SHAPE, GeData(&get("panel"))); }},
      {"panel again", [&] { set("lamp", SHAPE, GeData(static_cast<BaseList2D*>(nullptr))); }},
  };
  start(OBJECTS, MATERIALS);
  // Checks the scene before the first edit, so that a later mismatch can be put down to the edit
  // named in the trace.
  expectLikeFreshRender();
  for (Edit const& edit : EDITS) {
    SCOPED_TRACE(edit.name);
    Pictures const before = readShown();
    edit.make();
    finishEdit();
    expectLikeFreshRender();
    Pictures const after = readShown();
    // An edit without visible effect would match a fresh render even if it had been missed, so at
    // least one picture has to change. The first picture is left out of this, and both sets must
    // hold equally many.
    EXPECT_FALSE(std::equal(before.begin() + 1, before.end(), after.begin() + 1)) << "nothing to see";
  }
}

// The screen is hidden and seen only through its instance, so the projector's move has to reach a
// texture on an object that isn't rendered itself.
TEST_F(InteractiveInstances, OfHiddenObjectsFollowTheCameraThatProjectsTheirTextures) {
  start(R"({ "type": 5103, "id": "cam", "pos": [0, 0, -900] },
           { "type": 5103, "id": "projector", "name": "projector", "renderMode": 1, "pos": [0, 0, -900] },
           { "type": 1032104, "pos": [0, 0, -1000], "params": { "6125": 100 } },
           { "type": 5168, "id": "screen", "renderMode": 1, "params": { "1300": 5 }, "tags": [
             { "type": 5616, "material": "squares", "params": { "1004": 8, "1017": { "link": "projector" } } }] },
           { "type": 5126, "params": { "1001": { "link": "screen" }, "1002": 1 } })",
        MATERIALS);
  // The move has to come after a first picture, so that it updates a running render instead of
  // being part of its start.
  ASSERT_TRUE(waitForPicture());
  move("projector", {70, 0, 0});
  finishEdit();
  expectLikeFreshRender();
}

TEST_F(InteractiveInstances, ClonesOfGroupsAreWhole) {
  start(R"({ "type": 5103, "id": "cam", "pos": [0, 0, -900] }, { "type": 1032104, "pos": [0, 0, -1000] },
           { "type": 1018544, "children": [{ "type": 5140, "children": [
             { "type": 5159, "pos": [0, -200, 0] }, { "type": 5159, "name": "upper", "pos": [0, 200, 0] }] }] })");
  expectLikeFreshRender();
  // The box goes from y = 200 to 150 inside the group below the cloner, so the clone has to follow
  // a change two levels down.
  move("upper", {0, -50, 0});
  finishEdit();
  expectLikeFreshRender();
}
