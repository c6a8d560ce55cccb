/*
 * Checks that a mesh written to a file comes back unchanged, and that failed writing or damaged
 * data is reported. Small meshes made in code are the source; IMeshFile stores their snapshots,
 * and IMeshToIGeometryGroupLoader then reads source and file through the same IMesh interface, so
 * both can be compared corner by corner. The tests share one path in a folder that the fixture
 * empties before and after a test. Some open that path anew after writing, others go on with the
 * object that wrote it.
 */
#include <sys/resource.h>

#include <csignal>
#include <filesystem>
#include <fstream>

#include "CoreFixture.h"
#include "kestal/FileUtils.h"
#include "nubrixcore/MeshFile.h"

namespace Kestal::Nubrix {

namespace fs = std::filesystem;

// A roof of two slopes that rises by one unit per snapshot: smooth along its ridge, one slope without a material.
class Roof : public Io::IMesh {
 public:
  int snapshotCount = 3;
  int changingFrom = 100;  // from this snapshot on, one triangle is missing
  // The snapshot that cannot be read; -1 matches no index from 0 on, so by default none fails.
  int failingAt = -1;

  int64_t getAnimationTimeStart() const override { return 40000; }
  int64_t getTimePerAnimationSnapshot() const override { return 20000; }
  int getAnimationSnapshotCount() const override { return snapshotCount; }
  // Empty, so a correct box read from a file must have been worked out from the vertices.
  BoundingBox<Pos> getAnimationSnapshotBBox(int) const override { return {}; }
  bool getPointCloud(int, Stack<Pos>&, float) const override { return false; }
  String getObjectName() const override { return String("Roof"); }
  String getMaterialName() const override { return String("Tiles"); }
  float getScale() const override { return 0.1f; }
  bool hasChangingTopology() const override { return true; }  // as exporters say, who do not know

  bool getAnimationSnapshot(int index, Io::IMeshSnapshot& snapshot) const override {
    if (index == failingAt) return false;
    float const y = float(index);
    CompressedPos const corners[] = {{0, y, 0}, {0, y, 2}, {1, y + 1, 0}, {1, y + 1, 2}, {2, y, 0}, {2, y, 2}};
    auto vertices = snapshot.specifyVertices(6);
    std::copy(std::begin(corners), std::end(corners), &vertices[0]);
    int const faces[][3] = {{0, 1, 2}, {2, 1, 3}, {2, 3, 4}, {4, 3, 5}};
    int const count = index >= changingFrom ? 3 : 4;
    auto normals = snapshot.specifyNormals(12);
    auto triangles = snapshot.specifyTriangles(count);
    auto uvws = snapshot.specifyUvwCoords(0, 12);
    // The second channel has a single coordinate, to which the corners of all triangles point with
    // index 0.
    snapshot.specifyUvwCoords(1, 1)[0] = {};
    for (int t = 0; t < count; ++t) {
      Io::Triangle& triangle = triangles[t];
      triangle.materialId = t < 2 ? 4 : 0xFFFF;
      triangle.edgeVisible[1] = 0;
      triangle.uvw.push_back({{3 * t, 3 * t + 1, 3 * t + 2}});
      triangle.uvw.push_back({{0, 0, 0}});
      for (int i = 0; i < 3; ++i) {
        // Corners have normals and coordinates of their own, though vertices are shared. For t = 2
        // and i = 1 the vertex is 3 and the corner 7: it lies on the ridge, so its normal points
        // straight up and its coordinates are {1, 2, 0}.
        int const vertex = triangle.vertex[i] = faces[t][i], corner = 3 * t + i;
        if (t > 0) triangle.normal[i] = corner;  // the first one is flat
        normals[corner] = vertex / 2 == 1 ? CompressedPos{0, 1, 0} : CompressedPos{vertex < 2 ? -0.6f : 0.6f, 0.8f, 0};
        uvws[corner] = {corners[vertex].x, corners[vertex].z, 0};
      }
    }
    return true;
  }
};

class MeshFileTest : public CoreTest {
 protected:
  MeshFileTest() {
    fs::remove_all(mFolder);
    fs::create_directories(mFolder);
  }
  ~MeshFileTest() override { fs::remove_all(mFolder); }

  static Io::Path toPath(std::string const& name) { return Io::Path(String::fromUtf8(name)); }
  std::string readFile() const {
    std::ifstream file(mName, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
  }
  static EntityHolder<TriangleObject> load(Io::IMesh const& mesh, int first, int second, float amount,
                                           float scale = 1) {
    IMeshToIGeometryGroupLoader loader(1);
    // A snapshot that cannot be loaded gives an empty holder, which the tests take as false.
    if (!loader.loadTimeStepWithBlending(mesh, first, second, 0, amount, scale)) return {};
    return staticPointerCast<TriangleObject>(loader.outputIntoObject());
  }

  // Must stay above mName, which is built from it: members are initialised in the order of their
  // declaration, and both before the constructor's body uses the folder. The process id keeps test
  // runs at the same time apart.
  std::string const mFolder = (fs::temp_directory_path() / ("mesh_files_" + std::to_string(getpid()))).string();
  std::string const mName = mFolder + "/roof.nbgeo";
};

TEST_F(MeshFileTest, GivesBackWhatWasWritten) {
  ASSERT_TRUE(Io::IMeshFile::create(toPath(mName))->write(Roof()));
  // A second object, so that what follows comes from the disk and not from the memory of the
  // writer.
  auto const file = Io::IMeshFile::create(toPath(mName));
  ASSERT_TRUE(file->isUsable()) << file->getErrorText().toUtf8();
  EXPECT_EQ(file->getAnimationTimeStart(), 40000);
  EXPECT_EQ(file->getTimePerAnimationSnapshot(), 20000);
  EXPECT_EQ(file->getAnimationSnapshotCount(), 3);
  EXPECT_EQ(file->getObjectName(), String("Roof"));
  EXPECT_EQ(file->getScale(), 0.1f);
  EXPECT_EQ(file->getMaterialCount(), 5);
  EXPECT_TRUE(file->hasBareTriangles());
  EXPECT_FALSE(file->hasChangingTopology());  // looked at, not believed
  // In snapshot 2 the eaves are at height 2 and the ridge at 3, while x and z reach 2.
  EXPECT_EQ(file->getAnimationSnapshotBBox(2).max, Pos(2, 3, 2));

  // Every corner has the source's position, normal and coordinates, whatever shares an index by now.
  IMeshToIGeometryGroupLoader loaders[] = {IMeshToIGeometryGroupLoader(1), IMeshToIGeometryGroupLoader(1)};
  ASSERT_TRUE(loaders[0].loadTimeStep(Roof(), 1, 0, 1));
  ASSERT_TRUE(loaders[1].loadTimeStep(*file, 1, 0, 1));
  Io::IMeshSnapshot &source = loaders[0].asSnapshot(0), &read = loaders[1].asSnapshot(0);
  ASSERT_EQ(read.getTriangles().count, 4);
  ASSERT_EQ(read.getUvwChannelCount(), 2);
  for (int t = 0; t < 4; ++t) {
    Io::Triangle const &a = source.getTriangles()[t], &b = read.getTriangles()[t];
    EXPECT_EQ(b.materialId, t < 2 ? 4 : 0xFFFF);
    for (int i = 0; i < 3; ++i) {
      EXPECT_EQ(b.edgeVisible[i], i != 1);
      EXPECT_EQ(read.getVertices()[b.vertex[i]], source.getVertices()[a.vertex[i]]);
      // Coordinates are looked up through the corner and compared with the position, x and z,
      // since indices may differ from the source's.
      EXPECT_EQ(read.getUvwCoords(0)[b.uvw[0][i]], read.getVertices()[b.vertex[i]].z == 0
                                                       ? (CompressedPos{read.getVertices()[b.vertex[i]].x, 0, 0})
                                                       : (CompressedPos{read.getVertices()[b.vertex[i]].x, 2, 0}));
      CompressedPos const normal = read.getNormals()[b.normal[i]];
      // Triangle 0 has no normals of its own, so it gets that of its plane: the slope rises by 1
      // over 1, which gives (-1, 1, 0) / sqrt(2). The others keep 0 on the ridge and 0.6 to either
      // side.
      float const expected = t == 0 ? -std::sqrt(0.5f) : b.vertex[i] / 2 == 1 ? 0 : b.vertex[i] < 2 ? -0.6f : 0.6f;
      EXPECT_NEAR(normal.x, expected, 1e-5) << t << ' ' << i;
      EXPECT_GT(normal.y, 0.5f);
    }
  }
  EXPECT_EQ(read.getUvwCoords(1).count, 1);
  auto const object = load(*file, 0, 0, 0);
  EXPECT_EQ(object->data.triangles.get()[0].normal[0], -1);
  // Triangles 1 to 3 have nine corners but touch only the vertices 1 to 5; corners at the same
  // vertex share a normal.
  EXPECT_EQ(object->data.mbSnapshots.get()[0].normals.get().size(), 5);  // for nine corners
}

TEST_F(MeshFileTest, BlendsMomentsOfOneMeshOnly) {
  Roof source;
  source.snapshotCount = 4;  // the last two are alike
  source.changingFrom = 2;
  auto const file = Io::IMeshFile::create(toPath(mName));
  ASSERT_TRUE(file->write(source));
  EXPECT_TRUE(file->hasChangingTopology());
  // Between snapshots of equal topology heights are mixed: 0 and 1 at 0.25 give 0.25. Snapshots 1
  // and 2 have four and three triangles, so the nearer one is taken whole: 1 at 0.25, 2 at 0.75.
  // The height is that of vertex 0 before scaling by 10.
  struct {
    int first, second;
    float amount, height;
    int triangles;
  } const cases[] = {
      {0, 1, 0, 0, 4}, {0, 1, 0.25f, 0.25f, 4}, {0, 1, 1, 1, 4}, {1, 2, 0.25f, 1, 4}, {1, 2, 0.75f, 2, 3}};
  for (auto const& test : cases) {
    auto const object = load(*file, test.first, test.second, test.amount, 10);
    ASSERT_TRUE(object);
    EXPECT_FLOAT_EQ(object->data.mbSnapshots.get()[0].vertices.get()[0].y, test.height * 10);
    EXPECT_EQ(object->data.triangles.get().size(), test.triangles);
  }
  // Indices past either end are refused, also when only one of the two is wrong.
  EXPECT_FALSE(load(*file, 4, 4, 0));
  EXPECT_FALSE(load(*file, -1, 0, 0.5f));
}

TEST_F(MeshFileTest, PointCloudsLieOnTheMeshAndRiseWithIt) {
  // The cloud of a large mesh is kept in the file.
  struct Tiled : Roof {
    int copies = 1;
    bool getAnimationSnapshot(int index, Io::IMeshSnapshot& snapshot) const override {
      Roof::getAnimationSnapshot(index, snapshot);
      // Copied out first, because the next call specifies the triangles of the same snapshot
      // again.
      std::vector<Io::Triangle> const once(&snapshot.getTriangles()[0], &snapshot.getTriangles()[0] + 4);
      auto triangles = snapshot.specifyTriangles(4 * copies);
      for (int i = 0; i < 4 * copies; ++i) triangles[i] = once[size_t(i % 4)];
      return true;
    }
  } source;
  // That is 4 and 20000 triangles. Copies lie on top of each other, so the same surface is
  // expected from both.
  for (int const copies : {1, 5000}) {
    source.copies = copies;
    auto const file = Io::IMeshFile::create(toPath(mName));
    ASSERT_TRUE(file->write(source));
    Stack<Pos> before, after;
    ASSERT_TRUE(file->getPointCloud(0, before, 1) && file->getPointCloud(2, after, 1));
    ASSERT_EQ(before.size(), 10000);
    ASSERT_EQ(after.size(), before.size());
    for (int i = 0; i < before.size(); ++i) {
      // At snapshot 0 the roof is 0 high at x = 0 and x = 2, and 1 high at x = 1.
      EXPECT_NEAR(before[i].y, 1 - std::abs(before[i].x - 1), 1e-5f);
      EXPECT_NEAR(after[i].y - before[i].y, 2, 1e-5f);
      // An equal z shows that point i stays at the same spot of the mesh from one snapshot to
      // another.
      EXPECT_EQ(after[i].z, before[i].z);
    }
    EXPECT_FALSE(file->getPointCloud(3, after, 1));
  }
}

TEST_F(MeshFileTest, HairsKeepTheirThickness) {
  struct : Roof {
    bool getAnimationSnapshot(int, Io::IMeshSnapshot& snapshot) const override {
      auto vertices = snapshot.specifyVertices(5);
      for (int i = 0; i < 5; ++i) vertices[i] = {float(i), 0, 0};
      auto hairs = snapshot.specifyHairs(2);
      // First vertex, number of vertices, then the radii at both ends: this hair runs over the
      // vertices 2 to 4 and thins from 1 to 0.
      hairs[0] = {2, 3, 1, 0};
      hairs[1] = {0, 2, 0.5f, 0.5f};
      return true;
    }
  } const source;
  auto const file = Io::IMeshFile::create(toPath(mName));
  ASSERT_TRUE(file->write(source));
  IMeshToIGeometryGroupLoader loader(1);
  ASSERT_TRUE(loader.loadTimeStep(*file, 0, 0, 2));
  auto const object = loader.outputIntoObject();
  ASSERT_EQ(object->getType(), 1);
  auto const& data = static_cast<HairObject const&>(*object).data;
  auto const points = data.mbSnapshots.get()[0].vertices.get();
  ASSERT_EQ(points.size(), 5);
  // Points are stored in the order of the hairs, not of the source's vertices. The first hair has
  // x = 2, 3, 4, which the scale of 2 turns into 4, 6, 8 with radii 2, 1, 0; this is its middle.
  // The second hair therefore starts at point 3.
  EXPECT_EQ(points[1], (HairObject::PositionAndRadius{6, 0, 0, 1}));
  EXPECT_EQ(data.strands.get()[1], (HairObject::Strand{3, 2}));
}

TEST_F(MeshFileTest, FailedWritingKeepsTheFormerFile) {
  auto const file = Io::IMeshFile::create(toPath(mName));
  ASSERT_TRUE(file->write(Roof()));
  std::string const former = readFile();

  Roof failing;
  failing.failingAt = 2;
  EXPECT_FALSE(file->write(failing));
  EXPECT_NE(file->getErrorText().toUtf8().find(mName), std::string::npos);

  // a disk that is full after some bytes
  rlimit before;
  getrlimit(RLIMIT_FSIZE, &before);
  // Writing beyond the limit raises this signal, which ends the process by default. When it is
  // ignored, the write itself fails.
  auto const handler = std::signal(SIGXFSZ, SIG_IGN);
  // Only the soft limit is lowered; without privileges a lowered hard limit could not be raised
  // again.
  rlimit const small{500, before.rlim_max};
  setrlimit(RLIMIT_FSIZE, &small);
  // The result is kept until the limit is restored, as a message of the test may go to a file too.
  bool const isWritten = file->write(Roof());
  setrlimit(RLIMIT_FSIZE, &before);
  std::signal(SIGXFSZ, handler);
  EXPECT_FALSE(isWritten);

  EXPECT_EQ(readFile(), former);
  EXPECT_EQ(std::distance(fs::directory_iterator(mFolder), {}), 1);  // nothing unfinished is left
  EXPECT_TRUE(load(*file, 2, 2, 0));
}

TEST_F(MeshFileTest, DamagedFilesSayWhatIsWrong) {
  EXPECT_FALSE(Io::IMeshFile::create(toPath(mName))->isUsable());  // missing
  ASSERT_TRUE(Io::IMeshFile::create(toPath(mName))->write(Roof()));
  std::string const whole = readFile();
  auto use = [&](std::string const& content) {
    std::ofstream(mName, std::ios::binary) << content;
    auto const file = Io::IMeshFile::create(toPath(mName));
    bool isGood = file->isUsable();
    // Opening does not show all damage, so every snapshot is loaded as well.
    for (int i = 0; i < file->getAnimationSnapshotCount(); ++i) isGood &= bool(load(*file, i, i, 0));
    EXPECT_EQ(isGood, file->getErrorText().empty());
    EXPECT_TRUE(isGood || file->getErrorText().toUtf8().find(mName) != std::string::npos);
    return isGood;
  };
  EXPECT_TRUE(use(whole));
  for (size_t length = 0; length < whole.size(); length += 7) EXPECT_FALSE(use(whole.substr(0, length))) << length;
  for (size_t place = 0; place < whole.size(); place += 3) {
    std::string damaged = whole;
    damaged[place] = char(damaged[place] ^ 0xFF);
    // A changed byte may just give another valid value, so the result is open; only the checks
    // inside use apply.
    use(damaged);
  }

  // A file that is cut short while it is open; long enough not to lie in a buffer
  Roof longer;
  longer.snapshotCount = 200;
  auto const file = Io::IMeshFile::create(toPath(mName));
  ASSERT_TRUE(file->write(longer));
  fs::resize_file(mName, 100);
  EXPECT_FALSE(load(*file, 0, 0, 0));
  EXPECT_FALSE(file->getErrorText().empty());
}

// More snapshots than any disk holds: the second one tells.
TEST_F(MeshFileTest, NamesWhatTheDiskCannotHoldBeforeItWritesThat) {
  class Sand : public Roof {
   public:
    mutable int asked = 0;
    bool getAnimationSnapshot(int index, Io::IMeshSnapshot& snapshot) const override {
      ++asked;
      // Vertex 0 moves between the snapshots 0 and 1, so the second one is not a repetition of the
      // first.
      snapshot.specifyVertices(100000)[0] = {float(index), 0, 0};
      return true;
    }
  } sand;
  sand.snapshotCount = std::numeric_limits<int>::max();
  auto const file = Io::IMeshFile::create(toPath(mName));
  EXPECT_FALSE(file->write(sand));
  EXPECT_EQ(sand.asked, 2);
  EXPECT_TRUE(StringView(file->getErrorText()).find(L"not enough space")) << file->getErrorText().toUtf8();
  EXPECT_TRUE(fs::is_empty(mFolder));
}

}
