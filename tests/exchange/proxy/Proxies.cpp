// Proxies as the artist uses them: in views, panels and while scrubbing.
#include <filesystem>
#include <fstream>

#include "../../renderer/InteractiveTest.h"
#include "cinema/AtomArray.h"
#include "cinema/AttributePanel.h"
#include "cinema/BaseDraw.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BasePlugin.h"
#include "cinema/BaseSelect.h"
#include "cinema/BaseTag.h"
#include "cinema/CommandData.h"
#include "cinema/Description.h"
#include "cinema/DocumentFile.h"
#include "cinema/HostScript.h"
#include "cinema/NodeMessages.h"
#include "cinema/PolygonObject.h"
#include "exchange/SaverTypes.h"
#include "exchange/proxy/MeshExporter.h"
#include "exchange/proxy/ProxyExporterParameters.h"
#include "exchange/proxy/ProxyImporter.h"
#include "exchange/proxy/ProxyObject.h"
#include "exchange/proxy/ProxyParameters.h"
#include "nubrixcore/src/scene/PackedMesh.h"

using namespace Kestal::Nubrix;
using namespace Kestal::Nubrix::ProxyParameter;

namespace {

// Filled slots have this type as well as empty ones: a test below casts such tags to TextureTag
// and reads their materials.
constexpr Int32 EMPTY_SLOT_TYPE = 5616;

// A bar that grows by 10 a frame from a length of 20. Its file has every half of the frames 0 to 90.
class Proxies : public InteractiveTest {
 protected:
  // The order matters: the document needs its path before the export, which puts the file in that
  // folder, and the proxy must be found before its button can be pressed. Afterwards the bar
  // itself is gone and only the proxy shows it.
  void SetUp() override {
    InteractiveTest::SetUp();
    std::string const objects = R"({ "id": "cam", "type": 5103, "pos": [0, 60, -300], "rot": [0, -0.2, 0] },
      { "type": 1032104, "pos": [-100, 200, -200], "rot": [-0.5, -0.7, 0] },
      { "name": "proxy", "type": 1035544 },
      { "name": "Bar/..", "type": 5159, "pos": [0, 50, 0],
        "keys": { "1100": [[0, [20, 20, 20]], [90, [920, 20, 20]]] } })";
    openAsUser(objects);
    document->SetDocumentPath(Filename(folder.c_str()));
    host->Pump();
    proxy = document->FindObject("proxy");
    exportObject(*document->FindObject("Bar/.."));
  }

  // Sends the message that a click on a button in the attribute panel would send.
  void press(Int32 button) {
    DescriptionCommand command{DescID(button)};
    proxy->Message(NodeMessage::Command, &command);
  }
  // Plays the artist: press the button, pick an object in the document, confirm the dialog. The
  // object is freed at the end, so the caller must not use it again.
  void exportObject(BaseObject& object) {
    // The answers are registered before the button is pressed, since the dialog needs them as soon
    // as it opens.
    HostScript::Get().OnDialog("Nubrix Proxy Mesh", [](DialogDriver& user) {
      constexpr Int32 OK = 1, SETTINGS = 1000;
      AttributePanel* const panel = user.Panel(SETTINGS);
      ASSERT_TRUE(panel);
      EXPECT_TRUE(panel->Edit(DescID(ProxyExportParameter::Animation), GeData(2)));
      // Two samples a frame: frames 0 to 90 give 90 * 2 + 1 = 181, the number that the summary
      // shows later.
      EXPECT_TRUE(panel->Edit(DescID(ProxyExportParameter::StepDivisor), GeData(2)));
      user.Press(OK);
    });
    press(ExportObject);
    AtomArray picked;
    picked.Append(&object);
    HostScript::Get().Pick(document, picked);
    // It has to leave the document before it is freed. Free() works on a pointer variable, hence
    // the local one.
    object.Remove();
    BaseObject* removed = &object;
    BaseObject::Free(removed);
  }

  // Changes a parameter without an undo step; UserSetParameter() is used where a test needs one.
  void set(Int32 id, GeData const& value) {
    proxy->SetParameter(DescID(id), value);
    finishEdit();
  }
  // Takes fractions too: 4.5 lies halfway between two frames.
  void scrub(double frame) {
    document->SetTime(BaseTime(frame, document->GetFps()));
    finishEdit();
  }
  // Files are loaded by jobs, so their effects are awaited by running the host's loop until done()
  // holds. Returns false when the time is up.
  template<class Done> bool waitUntil(Done done) { return host->PumpUntil(done, LONGEST_WAIT_MS); }
  // The box holds half extents. It is 0 as long as nothing is loaded, which many tests use as the
  // sign to wait for.
  double getLength() const { return 2 * proxy->GetBoxRadius().x; }
  std::string getSummary() const {
    GeData value;
    proxy->GetParameter(DescID(Summary), value);
    return value.GetString().ToUtf8();
  }
  // What a render gets; 0: nothing.
  double getRenderedLength() const {
    Kestal::ListPropertyValue<TriangleObject::Triangle> triangles;
    Kestal::ListPropertyValue<Kestal::CompressedPos> positions;
    if (!proxy->GetNodeData<ProxyObject>()->getTriangleData(document, triangles, positions)) return 0;
    float length = 0;
    for (auto const& position : positions) length = std::max(length, 2 * position.x);
    return length;
  }

  // Belongs to the document, which also frees it.
  BaseObject* proxy = nullptr;
};

}

TEST_F(Proxies, AreExportsWhenSavedFromTheFileMenu) {
  document->InsertObject(BaseObject::Alloc(5159), nullptr, nullptr);  // a proxy itself cannot be saved as one
  // Writing a proxy must not rename the document, as saving it under a new name otherwise would.
  String const name = document->GetDocumentName().GetString();
  Filename const file((folder / "all.nbgeo").c_str());
  // Cancel comes first: after OK the file would exist, and a cancelled save could no longer be
  // told from a completed one.
  for (Int32 const button : {2, 1}) {  // Cancel, OK
    HostScript::Get().Answer(Ask::File, file);
    HostScript::Get().OnDialog("Nubrix Proxy Mesh", [button](DialogDriver& user) { user.Press(button); });
    CallCommand(HostCommand::SaveDocumentAs);
    EXPECT_EQ(std::filesystem::exists(folder / "all.nbgeo"), button == 1);
  }
  EXPECT_EQ(document->GetDocumentName().GetString(), name);
}

// With a moment m in frames, the bar is 20 + 10 * m long. An offset is subtracted and a speed
// multiplies: frame 4 with offset 1.5 is moment 2.5, so 45, and frame 5 at speed 0.25 is moment
// 1.25, so 32.5. That last one lies between the samples at 1 and 1.5, with lengths 30 and 35, and
// is interpolated.
TEST_F(Proxies, ShowTheMomentThatTheirNumbersName) {
  // The values are written to the parameter as they are, so their order must match that of the
  // modes. Hold stays at the nearest end: moment -2 gives 20 and moment 95 gives 920. Nothing
  // shows the mesh up to 90 inclusive and no more at 91.
  enum Mode { Hold, Nothing, Repeat, BackAndForth };
  struct {
    double frame;
    // Repeat has a period of 181 half frames, 90.5, because the last sample lasts as long as the
    // others: frame 100 is moment 9.5, so 115, and moment -0.5 becomes 90, so 920. BackAndForth
    // turns at the ends with a period of 180: 95 becomes 85, 185 becomes 5, and -2 becomes 2.
    Mode mode;
    double offset, speed, length;  // 0: nothing
  } constexpr CASES[] = {
      {4, Hold, 0, 1, 60},           {4.5, Hold, 0, 1, 65},       {4, Hold, 1.5, 1, 45},
      {5, Hold, 0, 0.25, 32.5},      {1, Hold, 3, 1, 20},         {95, Hold, 0, 1, 920},
      {90, Nothing, 0, 1, 920},      {91, Nothing, 0, 1, 0},      {100, Repeat, 0, 1, 115},
      {1, Repeat, 1.5, 1, 920},      {4, Hold, 0, 0, 20},         {95, BackAndForth, 0, 1, 870},
      {185, BackAndForth, 0, 1, 70}, {1, BackAndForth, 3, 1, 40},
  };
  constexpr double ROUNDING = 0.1;  // files count in whole microseconds
  // Until the file is loaded every length is 0, and the cases below do not wait.
  ASSERT_TRUE(waitUntil([&] { return getLength() > 0; })) << getSummary();
  for (auto const& test : CASES) {
    SCOPED_TRACE("frame " + std::to_string(test.frame) + ", mode " + std::to_string(test.mode) + ", offset " +
                 std::to_string(test.offset) + ", speed " + std::to_string(test.speed));
    // Set without finishing the edit each time; scrub() does that once for all three.
    proxy->SetParameter(DescID(AnimationMode), GeData(Int32(test.mode)));
    proxy->SetParameter(DescID(AnimationOffset), GeData(test.offset));
    proxy->SetParameter(DescID(AnimationSpeed), GeData(test.speed));
    scrub(test.frame);
    EXPECT_NEAR(getRenderedLength(), test.length, ROUNDING);
    // Only the render is checked where nothing shows; the box in the view is left open for that
    // case.
    if (test.length > 0) { EXPECT_NEAR(getLength(), test.length, ROUNDING); }
  }
}

TEST_F(Proxies, FollowTheTimeInAnInteractiveRender) {
  ASSERT_TRUE(Interface::startRendering(Interface::StartFlag::Interactive));
  ASSERT_TRUE(waitForPicture());
  // Forwards and then back to the start, so that a picture which only follows rising times would
  // fail.
  for (double const frame : {3, 10, 0}) {
    scrub(frame);
    expectLikeFreshRender();
  }
  set(AnimationOffset, GeData(-5.0));
  // The time is still at frame 0, so an offset of -5 shows moment 5, a bar of length 70.
  expectLikeFreshRender();
  set(File, GeData(Filename()));
  expectLikeFreshRender();
}

TEST_F(Proxies, ViewsShowBoxPointsOrMesh) {
  set(PointShare, GeData(0.25));
  // Kept for the whole test: the display modes exchange only what hangs below this root.
  BaseObject* const root = proxy->GetCache();
  ASSERT_TRUE(root);

  set(Display, GeData(Int32(Box)));
  ASSERT_TRUE(waitUntil([&] { return getLength() > 0; }));
  ASSERT_TRUE(root->GetDown());
  EXPECT_EQ(root->GetDown()->GetType(), Ocube);

  // Adds up the points in the records of the active view. The share of 0.25 set above has to give
  // 2500.
  auto countPoints = [&] {
    size_t count = 0;
    for (DrawRecord const& record : document->GetActiveView()->GetRecords())
      if (record.kind == DrawKind::Points) count += record.points.size();
    return count;
  };
  set(Display, GeData(Int32(PointCloud)));
  EXPECT_TRUE(waitUntil([&] { return countPoints() == 2500; })) << countPoints();

  set(Display, GeData(Int32(FullMesh)));
  // Asked anew each time, since the child is exchanged when the mesh arrives and an old pointer
  // would dangle.
  auto getShown = [&] { return root->GetDown(); };
  ASSERT_TRUE(waitUntil([&] { return getShown() && getShown()->GetType() == Opolygon; }));
  // A cube has 8 corners, and its 6 sides are split into two triangles each.
  EXPECT_EQ(static_cast<PolygonObject*>(getShown())->GetPolygonCount(), 12);
  EXPECT_NE(getSummary().find("Vertices/Faces: 8/12"), std::string::npos) << getSummary();
  EXPECT_NE(getSummary().find("Samples: 181"), std::string::npos) << getSummary();

  // Off and on again
  proxy->SetDeformMode(false);
  finishEdit();
  EXPECT_FALSE(proxy->GetCache());
  proxy->SetDeformMode(true);
  finishEdit();
  // The very same object has to come back, not an equal one.
  EXPECT_EQ(proxy->GetCache(), root);
}

TEST_F(Proxies, MaterialSlotsAreTheirTextureTags) {
  BaseMaterial* const material = BaseMaterial::Alloc(MaterialType::General);
  document->InsertMaterial(material);
  // The slots in the description depend on what the file holds, so it must be loaded first.
  ASSERT_TRUE(waitUntil([&] { return getLength() > 0; }));
  Description description;
  ASSERT_TRUE(proxy->GetDescription(&description));
  // The bar had no material, so its file offers a single slot for the default one, and the note
  // that there are none is hidden.
  BaseContainer const* const slot = description.GetParameterI(DescID(FirstMaterial));
  ASSERT_TRUE(slot);
  EXPECT_EQ(slot->GetString(DescKey::Name), String("Default Material"));
  EXPECT_TRUE(description.GetParameterI(DescID(NoMaterials))->GetBool(DESC_HIDE));

  // Counts filled and empty slots alike.
  auto countTags = [&] {
    int count = 0;
    for (BaseTag* tag = proxy->GetFirstTag(); tag; tag = tag->GetNext()) count += tag->GetType() == EMPTY_SLOT_TYPE;
    return count;
  };
  set(FirstMaterial + 3, GeData(material));
  // Slot 3 can exist only behind 0, 1 and 2, so three empty tags are made in front of it.
  EXPECT_EQ(countTags(), 4);
  GeData value;
  ASSERT_TRUE(proxy->GetParameter(DescID(FirstMaterial + 3), value));
  EXPECT_EQ(value.GetLink(document), material);
  set(FirstMaterial + 1, GeData(material));
  set(FirstMaterial + 3, GeData(static_cast<BaseList2D*>(nullptr)));
  // With slot 3 cleared, 2 and 3 are empty at the end and go. Slot 0 is empty too but stays,
  // because it keeps slot 1 in its place.
  EXPECT_EQ(countTags(), 2) << "empty ones at the end go";

  // One step back and forth, whatever happens to the tags
  for (auto const& [slot, linked, count] : {std::tuple(4, material, 5), std::tuple(1, (BaseMaterial*)nullptr, 0)}) {
    document->UserSetParameter(proxy, DescID(FirstMaterial + slot), GeData(linked));
    EXPECT_EQ(countTags(), count);
    // A single undo has to restore the number of tags and the link together, although one edit
    // made or removed several tags.
    document->Undo();
    EXPECT_EQ(countTags(), 2);
    ASSERT_TRUE(proxy->GetParameter(DescID(FirstMaterial + 1), value));
    EXPECT_EQ(value.GetLink(document), material);
  }
}

TEST_F(Proxies, ABadFileIsNamedAndLeavesThePicture) {
  std::string const good = proxy->GetDataInstance()->GetFilename(File).GetString().ToUtf8();
  // The bar is called "Bar/..", which would lead to another folder if it were used as it stands.
  EXPECT_EQ(good, (folder / "Bar_.nbgeo").string());
  std::string const bad = (folder / "bad.nbgeo").string(), missing = (folder / "missing.nbgeo").string();
  std::ofstream(bad) << "no mesh";
  for (std::string const& file : {bad, missing}) {
    set(File, GeData(Filename(file.c_str())));
    ASSERT_TRUE(waitUntil([&] { return getSummary().starts_with("Error: "); })) << getSummary();
    EXPECT_NE(getSummary().find(file), std::string::npos) << getSummary();
    // Empties the list, so that only messages of the following render are counted.
    takeLines();
    renderAnew();
    int named = 0;
    for (std::string const& line : takeLines()) named += line.find(file) != line.npos;
    // Exactly once: silence would hide the reason, and repetition would flood the console.
    EXPECT_EQ(named, 1);
  }

  // Reloaded, it shows what the file has become.
  std::filesystem::copy_file(good, missing);
  // The path has not changed since the error, so nothing but the button makes the proxy read it
  // again.
  press(Reload);
  EXPECT_TRUE(waitUntil([&] { return getLength() > 0; })) << getSummary();
  set(File, GeData(Filename()));
  EXPECT_EQ(getSummary(), "[No proxy loaded]");
  EXPECT_EQ(getRenderedLength(), 0);
}

TEST_F(Proxies, MeshesOfTheHostKeepWhatTheFileHolds) {
  using Kestal::CompressedPos;
  MeshRecords mesh;
  // Two coordinates are specified for UVW channel 1, while channel 0 gets none.
  auto const vertices = mesh.specifyVertices(3), normals = mesh.specifyNormals(1), uvws = mesh.specifyUvwCoords(1, 2);
  vertices[1] = {1, 0, 0}, vertices[2] = {0, 1, 0}, normals[0] = {0, 0, 1}, uvws[1] = {0.5f, 0, 0};
  auto const triangles = mesh.specifyTriangles(2);
  for (int t = 0; t < 2; ++t)
    for (int i = 0; i < 3; ++i)
      triangles[t].vertex[i] = i, triangles[t].normal[i] = i;  // the normals 1 and 2 are missing
  triangles[1].edgeVisible[0] = triangles[1].edgeVisible[2] = 0;
  // One entry for each channel: -1 stands for no coordinate in channel 0, and in channel 1 the
  // last index, 7, is beyond the two that exist.
  triangles[1].uvw.push_back({{-1, -1, -1}});
  triangles[1].uvw.push_back({{0, 1, 7}});

  auto const object = Kestal::Nubrix::Io::convertMeshToPolygonObject(mesh);
  ASSERT_TRUE(object);
  // Polygons of the host have four corners, so a triangle repeats its third one as d.
  EXPECT_EQ(object->GetPolygons()[1].c, 2);
  EXPECT_EQ(object->GetPolygons()[1].d, 2);
  EXPECT_EQ(object->GetPoints()[1], Vector(1, 0, 0));
  CornerVectors const& directions = static_cast<NormalTag*>(object->GetTag(NodeType::NormalTag))->GetDataAddressR()[1];
  EXPECT_EQ(directions.a, Vector(0, 0, 1));
  // A normal that is missing becomes zero, and the rest of the mesh is kept.
  EXPECT_EQ(directions.b, Vector());
  CornerVectors const& second = static_cast<UVWTag*>(object->GetTag(NodeType::UvwTag, 1))->GetDataAddressR()[1];
  EXPECT_EQ(second.b, Vector(0.5, 0, 0));
  // Corner d repeats c, whose index 7 does not exist, so it is zero as well.
  EXPECT_EQ(second.d, Vector());
  std::vector<int> hidden;
  for (int edge = 0; edge < 8; ++edge)
    if (object->GetEdgeH()->IsSelected(edge)) hidden.push_back(edge);
  // Edges are numbered four to a polygon, so 4 and 5 are the sides a-b and b-c of the second one.
  // That fits flags which belong to the side opposite their corner: flag 0 is b-c and flag 2 is
  // a-b.
  EXPECT_EQ(hidden, (std::vector<int>{4, 5}));

  // Only the vertices 0 to 2 exist. Without a position there is no sensible triangle, so the whole
  // conversion gives null, unlike with normals and coordinates.
  triangles[0].vertex[1] = 3;
  EXPECT_FALSE(Kestal::Nubrix::Io::convertMeshToPolygonObject(mesh));
}

TEST_F(Proxies, BecomeMeshesAgain) {
  scrub(5);
  ASSERT_TRUE(waitUntil([&] { return getLength() > 0; }));
  press(ConvertToMesh);
  BaseObject* const made = proxy->GetNext();
  ASSERT_TRUE(made && made->GetType() == Opolygon);
  // The proxy stands where the exported bar stood, and the mesh takes over this place.
  EXPECT_EQ(made->GetMg().offset, Vector(0, 50, 0));
  // Frame 5 gives a length of 20 + 10 * 5 = 70, half of it on each side.
  EXPECT_NEAR(made->GetBoxRadius().x, 35, 1e-3);
  document->Undo();
  EXPECT_FALSE(proxy->GetNext());
}

TEST_F(Proxies, KeepTheirMaterialsAsMeshes) {
  // One triangle has a material of its own, the other one has none.
  String error;
  // Polygon 1 alone is in the selection and thus red; polygon 0 stays without a material.
  BaseDocument* source = ParseDocument(R"({ "cinema": 1, "materials": [{ "type": 5703, "id": "red" }], "objects": [
    { "type": 5100, "points": [[0,0,0],[9,0,0],[9,9,0],[0,9,0]], "polygons": [[0,1,2,2],[2,3,0,0]],
      "tags": [ { "type": 5673, "name": "half", "selection": [[1, 1]] },
                { "type": 5616, "material": "red", "params": { "1006": "half" } } ] } ] })",
                                       &error);
  ASSERT_TRUE(source) << error.ToUtf8();
  AtomArray objects;
  objects.Append(source->GetFirstObject());
  std::string const path = (folder / "two.nbgeo").string();
  auto const file = Kestal::Nubrix::Io::IMeshFile::create(Kestal::Io::Path(Kestal::String::fromUtf8(path)));
  // Written directly, without button and dialog. The source may be freed only after this, since
  // the exporter reads its objects.
  ASSERT_TRUE(file->write(MeshExporter(*source, objects, {}, Matrix())));
  BaseDocument::Free(source);

  set(File, GeData(Filename(path.c_str())));
  // A length above 0 would not do here, as the animated bar loaded before has one too; only the
  // new file is static.
  ASSERT_TRUE(waitUntil([&] { return getSummary().find("Static") == 0; }));
  BaseMaterial* const materials[] = {BaseMaterial::Alloc(MaterialType::General),
                                     BaseMaterial::Alloc(MaterialType::General)};
  for (int i = 0; i < 2; ++i) {
    document->InsertMaterial(materials[i]);
    set(FirstMaterial + i, GeData(materials[i]));
  }
  press(ConvertToMesh);
  BaseObject* const made = proxy->GetNext();
  ASSERT_TRUE(made && made->GetType() == Opolygon);
  for (int i = 0; i < 2; ++i) {
    auto* const texture = static_cast<TextureTag*>(made->GetTag(EMPTY_SLOT_TYPE, i));
    auto* const selection = static_cast<SelectionTag*>(made->GetTag(NodeType::SelectionTag, i));
    ASSERT_TRUE(texture && selection);
    EXPECT_EQ(texture->GetMaterial(), materials[i]);
    EXPECT_EQ(texture->GetDataInstance()->GetString(1006), selection->GetName());
    // Slot 0 is the material of the file and holds polygon 1; the default one follows in slot 1
    // and holds polygon 0. Hence each selection i contains polygon 1 - i and not i.
    EXPECT_TRUE(selection->GetBaseSelect()->IsSelected(1 - i));
    EXPECT_FALSE(selection->GetBaseSelect()->IsSelected(i));
  }
}

TEST_F(Proxies, DefaultMaterialKeepsItsPlaceBeforeAnotherAppears) {
  // The mesh with a material is there from frame 5 on.
  String error;
  BaseDocument* source = ParseDocument(R"({ "cinema": 1, "fps": 25, "materials": [{ "type": 5703, "id": "red" }],
    "objects": [ { "type": 5159, "params": { "1100": [100, 100, 20] } },
                 { "type": 5159, "pos": [0, 0, 500], "keys": { "906": [[0, 0], [4, 0], [5, 1]] },
                   "tags": [ { "type": 5616, "material": "red" } ] } ] })",
                                       &error);
  ASSERT_TRUE(source) << error.ToUtf8();
  AtomArray objects;
  for (BaseObject* object = source->GetFirstObject(); object; object = object->GetNext()) objects.Append(object);
  MeshExporter::ExportSettings settings;
  // The export has to reach frame 5, or the second cube and its material would not be in the file.
  settings.toFrame = 5;
  std::string const path = (folder / "later.nbgeo").string();
  auto const file = Kestal::Nubrix::Io::IMeshFile::create(Kestal::Io::Path(Kestal::String::fromUtf8(path)));
  ASSERT_TRUE(file->write(MeshExporter(*source, objects, settings, Matrix())));
  BaseDocument::Free(source);
  ASSERT_EQ(file->getMaterialCount(), 1);

  set(File, GeData(Filename(path.c_str())));
  constexpr Int32 COLOUR = 4300;
  // Slot 0, for the material of the file, is green; slot 1, for the default one, is red.
  for (int slot = 0; slot < 2; ++slot) {
    BaseMaterial* const material = BaseMaterial::Alloc(MaterialType::General);
    material->SetParameter(DescID(COLOUR), GeData(slot == 0 ? Vector(0, 1, 0) : Vector(1, 0, 0)));
    document->InsertMaterial(material);
    set(FirstMaterial + slot, GeData(material));
  }
  for (int const frame : {0, 5}) {
    scrub(frame);
    Picture const picture = renderAnew()[0];
    double red = 0, green = 0;
    // The picture is a row of triples, so i is the red and i + 1 the green value of a pixel.
    for (size_t i = 0; i < picture.size(); i += 3) red += picture[i], green += picture[i + 1];
    // At frame 0 only the cube without a material is there. If slots were counted by what is
    // visible at the moment, it would take slot 0 and be green; it must use slot 1 from the start.
    // At frame 5 it still stands in front.
    EXPECT_GT(red, 2 * green) << "frame " << frame;
  }
}

// Copies and instances reach the renderer through caches of other objects.
TEST_F(Proxies, StandInsideOfGenerators) {
  ASSERT_TRUE(waitUntil([&] { return getLength() > 0; }));
  // Counts the pixels whose red value is above 0.02, as a rough measure of the area that the bars
  // cover.
  auto countLit = [&] {
    int count = 0;
    Picture const picture = renderAnew()[0];
    for (size_t i = 0; i < picture.size(); i += 3) count += picture[i] > 0.02f;
    return count;
  };
  int const alone = countLit();
  EXPECT_GT(alone, 0);
  for (Int32 const mode : {0, 1}) {
    BaseObject* instance = BaseObject::Alloc(Oinstance);
    instance->GetDataInstance()->SetLink(1001, proxy);
    instance->GetDataInstance()->SetInt32(1002, mode);
    // The bar is 20 high, so a copy 100 further up does not cover it, and the lit area should
    // double. With 1000 pixels alone, 1500 to 2500 are accepted.
    instance->SetRelPos({0, 100, 0});
    document->InsertObject(instance, nullptr, proxy);
    EXPECT_NEAR(countLit(), 2 * alone, alone / 2) << "instance, mode " << mode;
    // Gone before the next mode, which would otherwise count three bars.
    BaseObject::Free(instance);
  }
  BaseObject* const array = BaseObject::Alloc(Oarray);
  document->InsertObject(array, nullptr, proxy);
  // A node has one place in the hierarchy, so it leaves the old one before it goes under the
  // array.
  proxy->Remove();
  proxy->InsertUnder(array);
  finishEdit();
  // Only a lower limit, since copies in an array may cover each other.
  EXPECT_GT(countLit(), alone * 3 / 2) << "array";
}

// While jobs still load what nobody wants any more
TEST_F(Proxies, AHundredComeAndGo) {
  // Fewer rounds than proxies: only the first 40 are disturbed, and the last one stays untouched
  // for the check at the end.
  constexpr int COUNT = 100, ROUNDS = 40;
  std::vector<BaseObject*> proxies;
  for (int i = 0; i < COUNT; ++i) {
    auto* const copy = static_cast<BaseObject*>(proxy->GetClone(COPYFLAGS::None));
    copy->SetParameter(DescID(AnimationSpeed), GeData(0.1 * i));
    copy->SetParameter(DescID(Display), GeData(Int32(i % 4)));
    document->InsertObject(copy, nullptr, nullptr);
    proxies.push_back(copy);
  }
  DescriptionCommand reload{DescID(Reload)};
  for (int round = 0; round < ROUNDS; ++round) {
    BaseObject& one = *proxies[size_t(round)];
    // Five kinds take turns: reloaded, switched off, robbed of their file, and two that are left
    // alone here but freed after the loop. The time moves on in every round, so requests for old
    // moments pile up.
    if (round % 5 == 0) one.Message(NodeMessage::Command, &reload);
    if (round % 5 == 1) one.SetDeformMode(false);
    if (round % 5 == 2) one.SetParameter(DescID(File), GeData(Filename()));
    scrub(round);
  }
  for (int round = 0; round < ROUNDS; ++round)
    if (round % 5 > 2) BaseObject::Free(proxies[size_t(round)]);
  scrub(5);
  // The last copy has i = 99 and so speed 9.9. At frame 5 it shows moment 49.5, a length of 20 +
  // 495 = 515, which it reaches only if its own request is served in spite of all the others.
  EXPECT_TRUE(waitUntil([&] { return std::abs(2 * proxies.back()->GetBoxRadius().x - (20 + 10 * 5 * 9.9)) < 0.5; }));
}
