// Objects saved as mesh files, as the host does it and as it reads them back.
#include <filesystem>
#include <fstream>
#include <set>

#include "cinema/BaseDocument.h"
#include "cinema/BasePlugin.h"
#include "cinema/DocumentFile.h"
#include "cinema/NodeMessages.h"
#include "exchange/SaverTypes.h"
#include "exchange/proxy/ProxyExporterParameters.h"
#include "kestal/Memory.h"
#include "nubrixcore/MeshFile.h"
#include "nubrixcore/src/scene/PackedMesh.h"
#include "support/RunningPlugin.h"
#include "utils/Converter.h"

using namespace Kestal::Nubrix;
using namespace Kestal::Nubrix::ProxyExportParameter;

namespace {

// Exports small documents through the proxy saver and reads the mesh files back. Tests call open()
// with objects as JSON, then save(), which announces the document to the saver, sets the choices
// and writes into the test's folder. read() and getMaterials() fetch one snapshot of that file.
// The document and the saver are shared between these helpers, so a document must be open before a
// save, and a save must succeed before reading.
class MeshExport : public RunningPlugin {
 protected:
  void SetUp() override {
    RunningPlugin::SetUp();
    RetrievePrivateData request;
    // The saver is not created here: the plugin hands out its own node in answer to this message,
    // so the fixture does not free it.
    FindPlugin(SaverType::Proxy, PluginType::SceneSaver)->Message(NodeMessage::PrivateData, &request);
    saver = static_cast<BaseList2D*>(request.data);
  }
  void TearDown() override {
    // The document was not inserted into the host, so the fixture frees it, here and before
    // opening another.
    BaseDocument::Free(document);
    RunningPlugin::TearDown();
  }

  void open(std::string const& objects) {
    BaseDocument::Free(document);
    String error;
    // The objects are put inside the array, so several are separated by commas. The tests count on
    // the rest: 25 frames per second, frames 0 to 10, the materials red and blue, and the layer
    // "hidden".
    std::string const json =
        R"({ "cinema": 1, "fps": 25, "range": [0, 10], "layers": [{ "id": "hidden", "params": { "990004": false } }],
            "materials": [{ "type": 5703, "id": "red" }, { "type": 5703, "id": "blue" }], "objects": [)" +
        objects + "] }";
    document = ParseDocument(json.c_str(), &error);
    ASSERT_TRUE(document) << error.ToUtf8();
  }
  // As the host exports: it tells the saver, lets the user choose, and saves.
  FILEERROR save(std::vector<std::pair<Int32, GeData>> const& choices = {}, std::string const& name = "mesh.nbgeo") {
    SaverStart start{document};
    saver->Message(NodeMessage::SaverStarts, &start);
    for (auto const& [id, value] : choices) saver->SetParameter(DescID(id), value);
    Filename const file((folder / name).c_str());
    return saver->GetNodeData<SceneSaverData>()->Save(saver, file, document, SCENEFILTER::ProgressAllowed);
  }
  MeshRecords read(int snapshot, std::string const& name = "mesh.nbgeo") const {
    auto const file = Io::IMeshFile::create(Io::Path(Kestal::String::fromUtf8((folder / name).string())));
    // ASSERT cannot be used in a function that returns a value, so a failure is noted here and the
    // test goes on.
    EXPECT_TRUE(file->isUsable()) << file->getErrorText().toUtf8();
    MeshRecords records;
    EXPECT_TRUE(file->getAnimationSnapshot(snapshot, records));
    return records;
  }
  // Of cubes
  std::vector<int> getMaterials(int snapshot) const {
    MeshRecords mesh = read(snapshot);
    std::vector<int> materials;
    // A cube has 12 triangles, so every twelfth one begins the next cube. Two cubes give two
    // numbers, from triangles 0 and 12.
    for (int i = 0; i < mesh.getTriangles().count; i += 12) materials.push_back(mesh.getTriangles()[i].materialId);
    return materials;
  }

  BaseDocument* document = nullptr;
  BaseList2D* saver = nullptr;
};

}

TEST_F(MeshExport, SurfacesKeepPlacesMaterialsEdgesAndUvws) {
  open(R"({ "type": 5140, "pos": [0, 100, 0], "children": [
      { "type": 5100, "points": [[0,0,0],[1,0,0],[1,1,0],[0,1,0],[2,0,0]], "polygons": [[0,1,2,3],[1,4,2,2]],
        "hiddenEdges": [[3, 3]], "pos": [5, 0, 0],
        "tags": [ { "type": 5673, "name": "half", "selection": [[1, 1]] },
                  { "type": 5616, "material": "red", "params": { "1006": "half" } },
                  { "type": 5671, "uvw": [[[0,0,0],[1,0,0],[1,1,0],[0,1,0]],[[0,0,0],[0.5,0,0],[0,0.5,0],[0,0,0]]] } ] },
      { "type": 5100, "points": [[0,0,0],[1,0,0],[1,1,0]], "polygons": [[0,1,2,2]], "pos": [7, 0, 0] } ] })");
  ASSERT_EQ(save(), FILEERROR::None);
  MeshRecords mesh = read(0);

  // Positions count from the first mesh
  ASSERT_EQ(mesh.getVertices().count, 8);
  EXPECT_EQ(mesh.getVertices()[4], Kestal::CompressedPos(2, 0, 0));
  // The first point of the second mesh: it stands at 7 and the first mesh at 5, which leaves 2.
  // The group's height of 100 is common to both and drops out.
  EXPECT_EQ(mesh.getVertices()[5], Kestal::CompressedPos(2, 0, 0));

  // The quad gives two triangles. A polygon that repeats its third point gives one, so there are 2
  // + 1 + 1.
  struct {
    int corners[3];
    // In the first triangle the edge opposite corner 1 is the quad's diagonal, which is not drawn.
    // In the second the diagonal is opposite point 3, and the edge from 3 to 0, opposite point 2,
    // is hidden by the object itself.
    uint8_t edges[3];  // opposite the corners
    // 0xFFFF where no material applies. The selection "half" holds polygon 1, so red, as number 0,
    // reaches just the third triangle.
    uint16_t material;
    // The u of the third corner. It is 1 at point 2 of the quad and 0 at point 0; the second mesh
    // has no UVW tag and gives 0.
    float lastU;
  } constexpr TRIANGLES[] = {{{0, 1, 2}, {1, 0, 1}, 0xFFFF, 1},
                             {{2, 3, 0}, {0, 0, 1}, 0xFFFF, 0},
                             {{1, 4, 2}, {1, 1, 1}, 0, 0},
                             {{5, 6, 7}, {1, 1, 1}, 0xFFFF, 0}};
  ASSERT_EQ(mesh.getTriangles().count, 4);
  for (int i = 0; i < 4; ++i) {
    SCOPED_TRACE(i);
    Io::Triangle const& triangle = mesh.getTriangles()[i];
    EXPECT_TRUE(std::equal(triangle.vertex, triangle.vertex + 3, TRIANGLES[i].corners));
    EXPECT_TRUE(std::equal(triangle.edgeVisible, triangle.edgeVisible + 3, TRIANGLES[i].edges));
    EXPECT_EQ(triangle.materialId, TRIANGLES[i].material);
    EXPECT_EQ(mesh.getUvwCoords(0)[triangle.uvw[0][2]].x, TRIANGLES[i].lastU);
  }
}

TEST_F(MeshExport, EverySnapshotShowsItsMoment) {
  // The second one stands still, also beside a first one that moves; a document that stands later keeps its time.
  open(R"({ "type": 5159, "keys": { "903": [[4, [0,0,0]], [8, [40,0,0]]] } }, { "type": 5159, "pos": [0, 0, 500] })");
  document->SetTime(BaseTime(7, 25));
  document->ExecutePasses(nullptr, true, true, true, BUILDFLAGS(0));
  ASSERT_EQ(save({{Animation, GeData(2)}, {StepDivisor, GeData(2)}}), FILEERROR::None);
  // The export steps through the frames and must put the document back to where it stood.
  EXPECT_EQ(document->GetTime().GetFrame(25), 7);

  auto const file = Io::IMeshFile::create(Io::Path(Kestal::String::fromUtf8((folder / "mesh.nbgeo").string())));
  // Frames 0 to 10 at two steps per frame: 10 * 2 + 1, with both ends included.
  EXPECT_EQ(file->getAnimationSnapshotCount(), 21);
  // In microseconds: a frame at 25 per second lasts 40000, and half of it 20000.
  EXPECT_EQ(file->getTimePerAnimationSnapshot(), 20000);
  EXPECT_FALSE(file->hasChangingTopology());
  auto getX = [&](int snapshot, int vertex) { return read(snapshot).getVertices()[vertex].x; };
  // Snapshot 11 is frame 5.5. The keys go from 0 at frame 4 to 40 at frame 8, so 1.5 / 4 * 40 =
  // 15.
  EXPECT_NEAR(getX(11, 0) - getX(0, 0), 15, 1e-3);
  EXPECT_NEAR(getX(20, 0) - getX(0, 0), 40, 1e-3);
  // Vertex 8 is the first one of the second cube. Were the origin to move along with the first
  // cube, that cube would seem to stand and this one would drift.
  EXPECT_EQ(getX(11, 8), getX(0, 8));
}

TEST_F(MeshExport, ObjectsGetFilesOfTheirOwn) {
  open(R"({ "type": 5159, "name": "Cube" }, { "type": 5159, "name": "cube" }, { "type": 5159, "name": "Cube1" },
          { "type": 5159, "name": "../a:b" }, { "type": 5159, "name": "" })");
  // Both "all" and "all-1" are taken, one by a folder and one by a file, so the export has to go
  // to "all-2".
  std::filesystem::create_directory(folder / "all");
  std::ofstream(folder / "all-1") << "a file";
  ASSERT_EQ(save({{FilePerObject, GeData(1)}}, "all.nbgeo"), FILEERROR::None);
  std::set<std::string> names;
  for (auto const& entry : std::filesystem::directory_iterator(folder / "all-2")) names.insert(entry.path().filename());
  // "cube" differs from "Cube" just in case and would collide where file names ignore it, so it
  // gets a number. Characters that lead out of the folder or are not allowed in names are
  // replaced, and an empty name becomes "object".
  EXPECT_EQ(names, (std::set<std::string>{"Cube.nbgeo", "cube0.nbgeo", "Cube1.nbgeo", "_a_b.nbgeo", "object.nbgeo"}));
}

TEST_F(MeshExport, FailuresKeepTheFormerFileAndSayWhy) {
  open(R"({ "type": 5159, "keys": { "903": [[0, [0,0,0]], [8, [40,0,0]]] } })");
  ASSERT_EQ(save(), FILEERROR::None);
  EXPECT_TRUE(saver->GetDataInstance()->GetFilename(ResultFile).IsSet());
  // So that the lines taken below come from the second save alone.
  ClearConsole();

  EXPECT_EQ(save({{Animation, GeData(2)}}, "missing/mesh.nbgeo"), FILEERROR::Memory);
  // The name left by the save before must not pass for the result of this one.
  EXPECT_FALSE(saver->GetDataInstance()->GetFilename(ResultFile).IsSet());
  EXPECT_EQ(document->GetTime().GetFrame(25), 0);
  std::vector<std::string> const lines = takeLines();
  // One line for the whole export, although it covers several frames.
  ASSERT_EQ(lines.size(), 1);
  EXPECT_NE(lines[0].find("missing/mesh.nbgeo"), std::string::npos) << lines[0];
}

TEST_F(MeshExport, RangeAndFramesFollowEachOther) {
  open(R"({ "type": 5159 }, { "type": 5159 })");
  SaverStart start{document};
  saver->Message(NodeMessage::SaverStarts, &start);
  auto set = [&](Int32 id, Int32 value) { saver->SetParameter(DescID(id), GeData(value)); };
  auto get = [&](Int32 id) { return saver->GetDataInstance()->GetInt32(id); };
  auto isEnabled = [&](Int32 id) { return saver->GetEnabling(DescID(id), GeData(), DESCFLAGS_ENABLE(0), nullptr); };
  EXPECT_FALSE(isEnabled(FromFrame));
  set(Animation, 1);
  EXPECT_TRUE(isEnabled(FromFrame));
  EXPECT_FALSE(isEnabled(TimingCount));
  set(FromFrame, 3);
  EXPECT_EQ(get(Animation), 1);
  set(FromFrame, 0);
  // A start at 3 covers a part of the document's frames 0 to 10, and Animation stays 1. A start at
  // 0 covers all of them again, and Animation turns to 2.
  EXPECT_EQ(get(Animation), 2);
  EXPECT_TRUE(isEnabled(FilePerObject));
  EXPECT_FALSE(isEnabled(SelectedOnly));
}

// Wherever it comes from, and nothing else.
TEST_F(MeshExport, HoldsWhatRendersShow) {
  // Without its braces, so that a case can add an id, a place or a layer to the same object.
  std::string const triangle = R"("type": 5100, "points": [[0,0,0],[1,0,0],[1,1,0]], "polygons": [[0,1,2,2]])";
  struct {
    char const* name;
    std::string objects;
    int triangleCount;
    // Shows where the copies went. With the first mesh at 3 and an instance at 10, the sum is 0 +
    // 7. The nested instances stand at 0, 5 and 20 + 5, which gives 30. The cloner's four copies
    // are 2 apart: 0 + 2 + 4 + 6 = 12.
    double sumOfX;  // of the triangles' first corners, seen from the first mesh
    // The console lines expected from the save; an empty list means that it must stay silent.
    std::vector<std::string> told;
  } const CASES[] = {
      {"below a hidden group",
       R"({ "type": 5140, "renderMode": 1, "children": [{ )" + triangle + "}] }, {" + triangle + "}",
       1,
       0,
       {}},
      {"render instance of what hidden parents have",
       R"({ "pos": [3, 0, 0], )" + triangle + R"(},
          { "type": 5140, "renderMode": 1, "pos": [50, 0, 0], "children": [{ "id": "a", )" +
           triangle + R"(}] },
          { "type": 5126, "pos": [10, 0, 0], "params": { "1001": {"link": "a"}, "1002": 1 } })",
       2,
       7,
       {}},
      {"instances inside of what an instance shows",
       R"({ "id": "a", )" + triangle + R"(},
          { "type": 5140, "id": "b", "children": [{ "type": 5126, "pos": [5, 0, 0], "params": { "1001": {"link": "a"}, "1002": 1 } }] },
          { "type": 5126, "pos": [20, 0, 0], "params": { "1001": {"link": "b"}, "1002": 1 } })",
       3,
       30,
       {}},
      {"instance inside of what it shows",
       R"({ "type": 5140, "id": "a", "children": [{ )" + triangle +
           R"(}, { "type": 5126, "pos": [5, 0, 0], "params": { "1001": {"link": "a"}, "1002": 1 } }] })",
       1,
       0,
       {}},
      {"on a layer that renders leave out", R"({ "layer": "hidden", )" + triangle + "}, {" + triangle + "}", 1, 0, {}},
      {"cloner with render instances",
       R"({ "type": 1018544, "params": { "1025": 1, "990001": 4, "990002": [2, 0, 0] }, "children": [{ )" + triangle +
           "}] }",
       4,
       12,
       {}},
      {"what stands for proxies and volumes in views",
       R"({ "type": 5150, "children": [{ "type": 1035544, "name": "P" }, { "type": 1055637, "name": "V" }, { )" +
           triangle + "}] }",
       3,
       300,
       {"The proxy \"P\" is not saved with the mesh.", "The volume \"V\" is not saved with the mesh."}},
  };
  for (auto const& test : CASES) {
    SCOPED_TRACE(test.name);
    // A failed ASSERT inside open() ends just open(), so the test has to stop here itself before
    // it saves.
    ASSERT_NO_FATAL_FAILURE(open(test.objects));
    ClearConsole();
    ASSERT_EQ(save(), FILEERROR::None);
    EXPECT_EQ(takeLines(), test.told);
    MeshRecords mesh = read(0);
    ASSERT_EQ(mesh.getTriangles().count, test.triangleCount);
    double sum = 0;
    // The triangles share no vertices, so triangle i begins at vertex 3 * i. The count was
    // asserted above, which keeps the index in range.
    for (int i = 0; i < test.triangleCount; ++i) sum += mesh.getVertices()[3 * i].x;
    EXPECT_NEAR(sum, test.sumOfX, 1e-4);
  }
}

TEST_F(MeshExport, WhatWasPickedCountsAlthoughItIsHidden) {
  open(R"({ "type": 5140, "renderMode": 1, "children": [
      { "type": 5140, "name": "picked", "renderMode": 1, "children": [ { "type": 5159 }, { "type": 5159, "renderMode": 1 } ] } ] })");
  saver->GetDataInstance()->SetLink(SourceObject, document->FindObject("picked"));
  ASSERT_EQ(save({{WithChildren, GeData(false)}}), FILEERROR::None) << "a group means what it holds";
  // One cube: the picked group is exported although it and its parent are hidden, but its second
  // child is hidden itself and stays out.
  EXPECT_EQ(read(0).getTriangles().count, 12);

  // Nobody takes a file without a mesh for one that has it
  for (Int32 const perObject : {0, 1}) {
    open(R"({ "type": 5140 }, { "type": 5159, "renderMode": 1 })");
    ClearConsole();
    EXPECT_NE(save({{FilePerObject, GeData(perObject)}}, "none.nbgeo"), FILEERROR::None);
    EXPECT_EQ(takeLines(), std::vector<std::string>{"Nothing was saved: the objects have no mesh that renders show."});
    EXPECT_FALSE(std::filesystem::exists(folder / "none.nbgeo") || std::filesystem::exists(folder / "none"));
  }
}

// Instances cost next to nothing until each becomes a mesh.
TEST_F(MeshExport, WhatIsTooLargeForMemoryIsNamedBeforeItIsMade) {
  // A hundred thousand copies of one object, held as instances until the export turns them into
  // meshes.
  open(R"({ "type": 1018544, "params": { "1025": 1, "990001": 100000 }, "children": [{ "type": 5160 }] })");
  ClearConsole();
  // Makes the check fail on any machine, however much memory it has.
  Kestal::LowSystemMemoryChecker::setFreeMemory(0);
  EXPECT_EQ(save(), FILEERROR::Memory);
  // The setting is static and would reach later tests, so it is taken back before the first
  // ASSERT; the save above uses EXPECT for the same reason.
  Kestal::LowSystemMemoryChecker::setFreeMemory({});
  std::vector<std::string> const lines = takeLines();
  ASSERT_EQ(lines.size(), 1);
  EXPECT_NE(lines[0].find("more memory than is free"), std::string::npos) << lines[0];
  EXPECT_FALSE(std::filesystem::exists(folder / "mesh.nbgeo"));
}

TEST_F(MeshExport, MaterialsKeepTheirNumbersWhenAnotherAppears) {
  // The first cube is there from frame 5 on; the other one's texture moves.
  open(R"({ "type": 5159, "keys": { "906": [[0, 0], [4, 0], [5, 1]] }, "tags": [{ "type": 5616, "material": "blue" }] },
          { "type": 5159, "tags": [{ "type": 5616, "material": "red", "keys": { "1000": [[0, 0], [10, 1]] } }] })");
  ASSERT_EQ(save({{Animation, GeData(2)}}), FILEERROR::None);
  EXPECT_EQ(getMaterials(0), std::vector<int>{0});
  EXPECT_EQ(getMaterials(4), std::vector<int>{0});
  // Red was alone at the start and has number 0. Blue comes first among the objects but appears
  // later, so it gets the next free number, 1, and red keeps its own.
  EXPECT_EQ(getMaterials(10), (std::vector<int>{1, 0}));
}

// Who shows the file can only let one of them move when each has a material of its own.
TEST_F(MeshExport, TexturesThatWillMoveApartHaveNumbersOfTheirOwn) {
  std::string const still = R"({ "type": 5159, "tags": [{ "type": 5616, "material": "red" }] })";
  open(still +
       R"(, { "type": 5159, "tags": [{ "type": 5616, "material": "red", "keys": { "1000": [[0, 0], [10, 1]] } }] }, )" +
       still);
  ASSERT_EQ(save({{Animation, GeData(2)}}), FILEERROR::None);
  // The cubes that stand still share 0 and the one between them has 1. This holds in snapshot 0
  // already, before its texture has moved, so the export must know of the motion from the
  // beginning.
  for (int const snapshot : {0, 10}) EXPECT_EQ(getMaterials(snapshot), (std::vector<int>{0, 1, 0}));
  ASSERT_EQ(save({{Animation, GeData(0)}}), FILEERROR::None);
  // Without animation nothing moves apart, and one number serves all three.
  EXPECT_EQ(getMaterials(0), (std::vector<int>{0, 0, 0}));
}
