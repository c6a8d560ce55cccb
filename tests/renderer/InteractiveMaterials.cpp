// Interactive renders follow edits of materials and of the textures in them.
#include <functional>
#include <latch>

#include "InteractiveTest.h"
#include "cinema/BaseBitmap.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseShader.h"
#include "cinema/BaseTag.h"
#include "cinema/MaterialPreview.h"
#include "kestal/Scheduler.h"
#include "materials/utils/ShaderTree.h"
#include "renderer/RenderParameters.h"

namespace {

// Each box with a tag wears a material of its own, so an edit shows exactly on the boxes whose
// material depends on it. The rock wears none; the distance texture refers to it by its id.
constexpr char OBJECTS[] = R"(
  { "type": 5103, "id": "cam", "pos": [0, 0, -700] },
  { "type": 1032104, "pos": [0, 0, -600], "params": { "6125": 100 } },
  { "type": 5159, "name": "rock", "id": "rock", "pos": [0, 0, 300] },
  { "type": 5159, "pos": [-250, 120, 0], "tags": [{ "type": 5616, "material": "host" }] },
  { "type": 5159, "pos": [0, 120, 0], "tags": [{ "type": 5616, "material": "plain" }] },
  { "type": 5159, "pos": [250, 120, 0], "tags": [{ "type": 5616, "material": "layered" }] },
  { "type": 5159, "name": "dressed", "pos": [-250, -120, 0], "tags": [{ "type": 5616, "material": "textured" }] },
  { "type": 5159, "pos": [0, -120, 0], "tags": [{ "type": 5616, "material": "sharing" }] },
  { "type": 5159, "pos": [250, -120, 0], "tags": [{ "type": 5616, "material": "near" }] })";

// "place 1" and "place 2" hold equal values under 1038380 and equal textures below them. No
// parameter of textured links to "place 1", so an edit of its "share" can be seen only if it
// reaches the box that wears sharing.
constexpr char MATERIALS[] = R"(
  { "type": 5703, "id": "host", "name": "host", "params": { "2100": [1, 0, 0], "2102": 0.5, "8000": { "link": "spots" } },
    "shaders": [{ "type": 5800, "id": "spots" }] },
  { "type": 1032100, "id": "plain", "name": "plain", "params": { "4300": [0, 1, 0] } },
  { "type": 1035110, "id": "layered", "name": "layered", "params": { "12100": { "link": "plain" } } },
  { "type": 1032100, "id": "textured", "name": "textured", "params": { "4301": { "link": "fusion" } }, "shaders": [
    { "type": 1011109, "id": "fusion", "name": "fusion", "params": { "1006": { "link": "base" } }, "shaders": [
      { "type": 5832, "id": "base", "name": "base", "params": { "1000": [0, 0, 1] } }] },
    { "type": 1040749, "id": "place 1", "name": "place", "params": { "11901": { "link": "share 1" },
        "1038380": { "container": [[0, { "int64": "1" }], [1, { "int64": "1" }]] } }, "shaders": [
      { "type": 5832, "id": "share 1", "name": "share", "params": { "1000": [1, 1, 0] } }] }] },
  { "type": 1032100, "id": "sharing", "name": "sharing", "params": { "4301": { "link": "place 2" } }, "shaders": [
    { "type": 1040749, "id": "place 2", "params": { "11901": { "link": "share 2" },
        "1038380": { "container": [[0, { "int64": "1" }], [1, { "int64": "1" }]] } }, "shaders": [
      { "type": 5832, "id": "share 2", "params": { "1000": [1, 1, 0] } }] }] },
  { "type": 1032100, "id": "near", "name": "near", "params": { "4301": { "link": "distance" } }, "shaders": [
    { "type": 1055348, "id": "distance", "name": "distance", "params": { "26011": 100.0, "26012": 500.0,
        "26051": { "custom": 1009290, "data": [["rock", 0]] } } }] })";

constexpr Int32 HOST_COLOUR = 2100, COLOUR = 4300, TEXTURE = 4301, LAYERED_BASE = 12100, SHADER_COLOUR = 1000,
                CUBE_SIZE = 1100;

class InteractiveMaterials : public InteractiveTest {
 protected:
  struct Edit {
    char const* name;
    std::function<void()> make;
  };

  // The name has to exist, as the search ends only at a match. Names are compared, not ids, so a
  // material without a name can't be found.
  BaseMaterial& getMaterial(char const* name) const {
    BaseMaterial* material = document->GetFirstMaterial();
    while (material->GetName() != name) material = material->GetNext();
    return *material;
  }
  // Searches the material's own shaders and those nested in them: "base" is found in textured
  // although it hangs below "fusion". A later match replaces an earlier one, so a name should
  // occur once per material, and it has to occur.
  BaseShader& getShader(char const* material, char const* name) const {
    BaseShader* found = nullptr;
    for (BaseShader* first = getMaterial(material).GetFirstShader(); first; first = first->GetNext())
      Kestal::Nubrix::visitShaders(*first, [&](BaseShader& shader) {
        if (shader.GetName() == name) found = &shader;
        return true;
      });
    return *found;
  }
  void set(BaseList2D& node, Int32 id, GeData const& value) const {
    EXPECT_TRUE(document->UserSetParameter(&node, DescID(id), value));
  }
  // Puts a new colour texture into textured and links it there. The former texture stays in the
  // material, unlinked, which is why a later edit can link to "fusion" again.
  void insertTexture(::Vector const& colour) const {
    BaseShader* const shader = BaseShader::Alloc(NodeType::ColourShader);
    set(*shader, SHADER_COLOUR, GeData(colour));
    // The material takes ownership of the shader here, before the link is set. The shader goes to
    // the front of the list, and later edits rely on that when they fetch it with
    // GetFirstShader().
    getMaterial("textured").InsertShader(shader);
    set(getMaterial("textured"), TEXTURE, GeData(shader));
  }
};

constexpr Vector WHITE(1, 1, 1), GREY(0.4, 0.4, 0.4), VIOLET(0.6, 0, 1);

}

// The edits form one sequence on one document: textures wander between materials, get deleted and
// come back, and later entries count on the links that earlier ones set. A new entry has to fit
// the state at its place in the table.
TEST_F(InteractiveMaterials, EveryEditReachesAllThatShowsIt) {
  Edit const EDITS[] = {
      {"colour", [&] { set(getMaterial("plain"), COLOUR, GeData(VIOLET)); }},
      {"colour of a host material", [&] { set(getMaterial("host"), HOST_COLOUR, GeData(GREY)); }},
      {"its colour again", [&] { set(getMaterial("host"), HOST_COLOUR, GeData(WHITE)); }},
      {"texture inside another", [&] { set(getShader("textured", "base"), SHADER_COLOUR, GeData(GREY)); }},
      {"shared texture", [&] { set(getShader("textured", "share"), SHADER_COLOUR, GeData(WHITE)); }},
      {"new texture", [&] { insertTexture(VIOLET); }},
      {"former texture", [&] { set(getMaterial("textured"), TEXTURE, GeData(&getShader("textured", "fusion"))); }},
      {"texture of another material",
       [&] { set(getMaterial("plain"), TEXTURE, GeData(&getShader("textured", "fusion"))); }},
      {"the same, moved to a third one",
       [&] {
         BaseShader& shader = getShader("textured", "fusion");
         // A shader can be in one list only, so it has to leave its old material before it enters
         // the next. The materials textured and plain still link to it from earlier edits, and the
         // new colour has to reach them although the shader now lives in near.
         shader.Remove();
         getMaterial("near").InsertShader(&shader);
         set(getShader("near", "base"), SHADER_COLOUR, GeData(VIOLET));
       }},
      {"moved back",
       [&] {
         // From here it is found under near, its current owner. Its base has gone from blue to
         // grey to violet and now turns white, so the picture differs after this move too.
         BaseShader& shader = getShader("near", "fusion");
         shader.Remove();
         getMaterial("textured").InsertShader(&shader);
         set(getShader("textured", "base"), SHADER_COLOUR, GeData(WHITE));
       }},
      {"object that a texture measures to",
       [&] {
         // Neither a material nor the box that wears it changes here. The rock's centre comes from
         // about 409 to 120 units from the centre of the box at (250, -120, 0), and only the
         // distance texture makes that show on the box.
         document->FindObject("rock")->SetAbsPos({250, 0, 0});
       }},
      {"other material in a layer", [&] { set(getMaterial("layered"), LAYERED_BASE, GeData(&getMaterial("near"))); }},
      {"deleted material",
       [&] {
         // "fusion" is back in this material and goes with it, so the box that wears plain loses
         // its texture along with the dressed one.
         BaseMaterial* material = &getMaterial("textured");
         document->StartUndo();
         document->AddUndo(UNDOTYPE::DELETEOBJ, material);
         BaseMaterial::Free(material);
         document->EndUndo();
       }},
      {"undone", [&] { document->Undo(); }},
      {"deleted again, and what wears it edited",
       [&] {
         // Redo deletes the material once more. The box that wears it changes in the same step, so
         // it has to be taken over anew while its material is gone.
         document->Redo();
         document->FindObject("dressed")->SetParameter(DescID(CUBE_SIZE), GeData(Vector(100, 200, 200)));
       }},
      {"undone again", [&] { document->Undo(); }},
      {"deleted texture",
       [&] {
         // The texture is freed with no undo step, while textured and plain have both been linked
         // to it.
         BaseShader* shader = &getShader("textured", "fusion");
         BaseShader::Free(shader);
       }},
      {"shared new texture",
       [&] {
         insertTexture(VIOLET);
         set(getMaterial("plain"), TEXTURE, GeData(getMaterial("textured").GetFirstShader()));
       }},
      {"another one, with the address of the deleted one", [&] {
         // No finishEdit() comes between freeing the old shader and allocating the new one, so the
         // new one may get the same address. Whoever tells shaders apart by address alone would go
         // on showing violet instead of grey.
         BaseShader* shader = getMaterial("textured").GetFirstShader();
         BaseShader::Free(shader);
         insertTexture(GREY);
       }}};
  start(OBJECTS, MATERIALS);
  expectLikeFreshRender();
  for (Edit const& edit : EDITS) {
    SCOPED_TRACE(edit.name);
    Picture const before = readShown()[0];
    edit.make();
    // Runs once per entry, so an entry with several calls reaches the render as one change.
    finishEdit();
    expectLikeFreshRender();
    EXPECT_NE(readShown()[0], before) << "nothing to see";
  }
}

TEST_F(InteractiveMaterials, WhatHasNoneHasItsOwnColour) {
  // The same parameter that the scene sets to green. The box has no texture tag, so this colour is
  // all that the edit changes.
  constexpr Int32 DISPLAY_COLOUR = 908;
  start(R"({ "type": 5103, "id": "cam", "pos": [0, 0, -500] }, { "type": 1032104, "pos": [0, 0, -600] },
           { "type": 5159, "name": "box", "params": { "907": 2, "908": [0, 1, 0] } })");
  expectLikeFreshRender();
  set(*document->FindObject("box"), DISPLAY_COLOUR, GeData(VIOLET));
  finishEdit();
  expectLikeFreshRender();
}

// The first picture doesn't wait for the disk.
TEST_F(InteractiveMaterials, ShowGreyUntilTheirImagesAreThere) {
  using namespace Kestal;
  std::latch areThere(1);
  // Keeps one worker thread busy until the latch opens. It holds a reference to the latch, which
  // therefore has to outlive all of these tasks.
  struct Obstacle : Task {
    explicit Obstacle(std::latch& end) : end(end) {}
    SharedPtr<Task> process() override {
      end.wait();
      return {};
    }
    std::latch& end;
  };
  Scheduler& readers = *Scheduler::highPriorityInstance();
  // One obstacle per worker, so that none is left to read images: four workers get four obstacles.
  // They have to be queued before start(), or an image could be read ahead of them.
  for (int i = 0; i < readers.parallelWorkerThreadsCount(); ++i)
    readers.submit(makeSharedPtr<Obstacle>(areThere), TaskPriority::Normal, TaskNesting::Independent);

  // The raw strings are interrupted at the file names because SOURCE_DIR is a macro and wouldn't
  // be expanded inside a literal.
  start(R"({ "type": 5103, "id": "cam", "pos": [0, 0, -500] }, { "type": 1032104, "pos": [0, 0, -600] },
           { "type": 5159, "tags": [{ "type": 5616, "material": "picture" }] },
           { "type": 1053478, "params": { "21001": 2, "21301": { "link": "sky" } }, "shaders": [
             { "type": 1036473, "id": "sky", "params": { "11520": { "file": ")" SOURCE_DIR
        R"(/examples/room.png" } } }] })",
        R"({ "type": 1032100, "id": "picture", "params": { "4301": { "link": "image" } }, "shaders": [
             { "type": 1036473, "id": "image", "params": { "11520": { "file": ")" SOURCE_DIR
        R"(/examples/first.png" } } }] })");
  auto const& session = *Interface::getSession();
  // An EXPECT and not an ASSERT: leaving the test here would skip count_down(), and the workers
  // would wait on a latch that no longer exists.
  EXPECT_TRUE(
      host->PumpUntil([&] { return session.hasEnoughBitmapData() && !session.frameData.rendering; }, LONGEST_WAIT_MS));
  Picture const grey = readShown()[0];
  // Releases all the waiting workers at once, after which the images can be read.
  areThere.count_down();
  expectLikeFreshRender();
  // Shows that the first picture really was made without the images; otherwise the wait above
  // would have proved nothing.
  EXPECT_NE(readShown()[0], grey);
}

// Another picture may lie under the same name by then.
TEST_F(InteractiveMaterials, ReadAnImageAnewWhenItsNameIsEnteredAgain) {
  std::filesystem::path const file = folder / "picture.png";
  // Overwrites the one file that both materials name, so the content changes while the path stays
  // the same.
  auto const put = [&](char const* picture) {
    std::filesystem::copy_file(std::filesystem::path(SOURCE_DIR "/examples") / picture, file,
                               std::filesystem::copy_options::overwrite_existing);
  };
  put("room.png");
  // Serves both shaders, which keep their file name under different parameters: 1000 for type 5833
  // and 11520 for the other. The text also closes the shader, the list of shaders and the
  // material.
  std::string const image = R"("params": { "1000": { "file": ")" + file.string() + R"(" }, "11520": { "file": ")" +
                            file.string() + R"(" } } }] })";
  start(R"({ "type": 5103, "id": "cam", "pos": [0, 0, -500] }, { "type": 1032104, "pos": [0, 0, -600] },
           { "type": 5159, "pos": [-110, 0, 0], "tags": [{ "type": 5616, "material": "host" }] },
           { "type": 5159, "pos": [110, 0, 0], "tags": [{ "type": 5616, "material": "own" }] })",
        R"({ "type": 1032100, "id": "host", "params": { "4301": { "link": "a" } }, "shaders": [
             { "type": 5833, "id": "a", )" +
            image + R"(, { "type": 1032100, "id": "own", "params": { "4301": { "link": "b" } }, "shaders": [
             { "type": 1036473, "id": "b", )" +
            image);
  auto const readViewTexture = [&] {
    // The result of this first call isn't used; it asks for the preview, which is fetched again
    // after the wait.
    document->GetFirstMaterial()->GetViewTexture();
    EXPECT_TRUE(WaitForPreviews(LONGEST_WAIT_MS));
    // Room for 64 pixels of four floats from the middle row. Without a preview the row stays zero,
    // and if that happens both times, the last comparison of the test fails.
    std::vector<Float32> row(4 * 64);
    if (BaseBitmap* const shown = document->GetFirstMaterial()->GetViewTexture())
      shown->ReadRow(0, shown->GetHeight() / 2, 64, row.data());
    return row;
  };
  expectLikeFreshRender();
  Picture const before = readShown()[0];
  auto const seenInView = readViewTexture();
  put("first.png");
  // Enters the very same path again in each material. The value is equal to the old one, so
  // comparing parameters wouldn't reveal that the image has to be read anew.
  for (BaseMaterial* material = document->GetFirstMaterial(); material; material = material->GetNext()) {
    BaseShader* const shader = material->GetFirstShader();
    DescID const name(shader->GetType() == 5833 ? 1000 : 11520);
    EXPECT_TRUE(document->UserSetParameter(shader, name, GeData(Filename(file.c_str()))));
  }
  finishEdit();
  expectLikeFreshRender();
  EXPECT_NE(readShown()[0], before);
  EXPECT_NE(readViewTexture(), seenInView);
}

// Settings are applied after the nodes that they link to, and follow them through undo.
TEST_F(InteractiveMaterials, SettingsFindTheMaterialThatOverridesAll) {
  namespace Id = Kestal::Nubrix::RenderParameters;
  start(OBJECTS, MATERIALS);
  ASSERT_TRUE(waitForPicture());
  BaseVideoPost& renderer = *RenderVP::find(document);
  BaseMaterial* material = BaseMaterial::Alloc(Kestal::Nubrix::MaterialType::General);
  set(*material, COLOUR, GeData(VIOLET));
  // The document owns the material from here on. It is inserted before the settings link to it,
  // and both reach the render in the same finishEdit().
  document->InsertMaterial(material);
  set(renderer, Id::OverrideOn, GeData(true));
  set(renderer, Id::OverrideMaterial, GeData(material));
  finishEdit();
  expectLikeFreshRender();

  document->StartUndo();
  document->AddUndo(UNDOTYPE::DELETEOBJ, material);
  BaseMaterial::Free(material);
  document->EndUndo();
  // The deletion is taken over first. The change of the ray depth after it makes the settings be
  // applied once more while the material they name is gone.
  finishEdit();
  set(renderer, Id::MaxRayDepth, GeData(4));
  finishEdit();
  SCOPED_TRACE("deleted");
  expectLikeFreshRender();
  // Each step back is followed by its own finishEdit(), so the state between the two also passes
  // through the render before the final comparison.
  for (int steps = 0; steps < 2; ++steps) {
    document->Undo();
    finishEdit();
  }
  // The trace "deleted" is still in scope, so a failure below lists both; the newer one tells
  // where it happened.
  SCOPED_TRACE("undone");
  expectLikeFreshRender();
}

TEST_F(InteractiveMaterials, TheSettingsSayWhetherForeignNodesAreConverted) {
  start(R"({ "type": 5103, "id": "cam", "pos": [0, 0, -500] },
           { "type": 5159, "tags": [{ "type": 5616, "material": "host" }] },
           { "type": 5102, "pos": [-150, 200, -300], "rot": [-0.3, -0.5, 0], "params": { "90002": 8 } })",
        R"({ "type": 5703, "id": "host", "params": { "2101": 0.5 } })");
  expectLikeFreshRender();
  // Starts with false because each round has to change the picture: the first one differs only if
  // the conversion is on by default, and the second one brings it back.
  for (bool const areConverted : {false, true}) {
    SCOPED_TRACE(areConverted);
    Picture const before = readShown()[0];
    set(*RenderVP::find(document), Kestal::Nubrix::RenderParameters::ConvertForeignNodes, GeData(areConverted));
    finishEdit();
    expectLikeFreshRender();
    EXPECT_NE(readShown()[0], before);
  }
}
