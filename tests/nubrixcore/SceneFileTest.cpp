/*
 * Writes scenes to a file, reads them into a second core and compares what both render; the other
 * tests damage the file, cut it short or make writing fail. The fixture works in a folder of its
 * own, which it empties before a test and removes afterwards. save() takes the scene of the
 * fixture's core, load() builds a fresh core that shares nothing with it but the file, and
 * takeMessages() tells what either has logged since it was last asked. A test therefore has to
 * fill the scene before it saves, and to save before it loads.
 */
#include <sys/resource.h>

#include <csignal>
#include <filesystem>
#include <fstream>

#include "CoreFixture.h"
#include "nubrixcore/SceneFile.h"
#include "tintora/MultiMap.h"
#include "tintora/SkyMap.h"

namespace Kestal::Nubrix {

namespace fs = std::filesystem;

class SceneFileTest : public CoreTest {
 protected:
  SceneFileTest() {
    fs::remove_all(mFolder);
    fs::create_directories(mFolder);
  }
  ~SceneFileTest() override { fs::remove_all(mFolder); }

  // Knows no source objects and no names, so links between objects, such as the exclusions of a
  // lamp, have to survive without help from the caller.
  struct Config : ISceneExportConfig {
    int getInternalAxisConvention() const override { return 1; }
    OpaqueHandle getTrueSourceNode(IInstance const&) const override { return NO_SOURCE; }
    Optional<String> getSourceNodeName(OpaqueHandle const&) const override { return {}; }
  };
  void save() const { core->exportScene(mPath, Config()); }
  // Null if the import fails, so callers assert the result before they use it.
  SharedPtr<IRenderingCore> load() const {
    auto other = Core::createInstance(makeSharedPtr<MemorySettings>(), makeSharedPtr<TestLogger>(), "other");
    return importScene(mPath, *other) ? other : SharedPtr<IRenderingCore>();
  }
  // Empties the list as well, so a second call doesn't report old messages again. The cast needs a
  // core that was made with a TestLogger.
  static std::string takeMessages(IRenderingCore& target) {
    std::string text;
    auto& logger = static_cast<TestLogger&>(*target.getLogger());
    for (LogMsg const& message : logger.messages)
      if (message.kind >= 55) text += message.text.toUtf8() + "\n";
    logger.messages.clear();
    return text;
  }
  std::string readFile() const {
    std::ifstream file(mName, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
  }

  // Ten by ten tiles, whose colours are picked by object; a ball that moves.
  void addTiles() {
    auto const floor = makeEntity<TriangleObject>();
    TriangleObject::MbSnapshot corners;
    Stack<TriangleObject::Triangle> triangles;
    // Tile 37 lies in column 7 and row 3: x = 2, z = -2, and its corners are the vertices 148 to
    // 151.
    for (int i = 0; i < 100; ++i) {
      float const x = float(i % 10) - 5, z = float(i / 10) - 5;
      int const first = 4 * i;
      for (auto const& [dx, dz] : {std::pair(0.f, 0.f), {0.9f, 0.f}, {0.9f, 0.9f}, {0.f, 0.9f}})
        corners.vertices.appendItem({x + dx, 0.1f * x, z + dz});
      triangles.push_back({{first, first + 2, first + 1}});
      triangles.push_back({{first, first + 3, first + 2}});
    }
    floor->data.mbSnapshots.appendItem(corners);
    floor->data.triangles.setItems(ArrayView<TriangleObject::Triangle const>(triangles));

    auto const colors = makeEntity<MultiMap>();
    colors->data.entries.setItems({{ColorOrMap(Rgb(1, 0, 0))}, {ColorOrMap(Rgb(0, 1, 0))}, {ColorOrMap(Rgb(0, 0, 1))}});
    auto const tiles = makeEntity<NativeMtlHandle>();
    tiles->data.diffuse = MaterialMapSlot(Rgb(), colors);
    for (uint64_t i = 0; i < 8; ++i) {
      AffineTm moved;
      moved.m[1][3] = float(i) * 0.2f;
      moved.m[0][3] = float(i) * 0.4f;
      // Each floor gets another address as its node, by which a lamp can exclude a single one.
      IInstance* const instance = add(*core, floor, tiles, moved, OpaqueHandle(&mNodes[i]));
      instance->setUserProperties({Randomizer::INSTANCE_HASH}, {Any(i * 77)});
    }

    AnimatedType<AffineTm> flight;
    flight.samples = Array<AffineTm>(Stack<AffineTm>{AffineTm(), AffineTm()});
    // Both ends of the flight are at height 2; only x changes, from 0 to 1.
    flight.samples[0].m[1][3] = flight.samples[1].m[1][3] = 2;
    flight.samples[1].m[0][3] = 1;
    add(*core, makeEntity<SphereObject>(), makeDiffuse({0.8f, 0.8f, 0.8f}), flight, OpaqueHandle(&mNodes[8]));
  }

  // The process number keeps test programs that run side by side from deleting each other's files.
  // The name and the path below are built from this member, so it has to be declared before them.
  std::string const mFolder = (fs::temp_directory_path() / ("scene_files_" + std::to_string(getpid()))).string();
  std::string const mName = mFolder + "/scene.nbdo";
  Io::Path const mPath{String::fromUtf8(mName)};
  int mNodes[9] = {};
};

TEST_F(SceneFileTest, ReadScenesGiveTheSamePicture) {
  addTiles();
  auto const lamp = makeEntity<EmissiveMtlHandle>();
  EmissionData emission;
  emission.color = MaterialMapSlot(Rgb(30, 30, 30));
  emission.iesProfile = makeEntity<Io::IesLight>(Stack<float>{0, 60}, Stack<float>{0}, Stack<float>{3, 1});
  ExcludedNodes unlit;
  // Only the third floor is left out by the lamp. If the file lost this link, the floor would be
  // lit and the pictures would differ.
  unlit.insert(OpaqueHandle(&mNodes[2]));
  emission.excludedNodes = unlit;
  lamp->data.emission = emission;
  add(*core, makeQuad({0, 4, 0}, {1, 0, 0}, {0, 0, 1}), lamp);
  auto const sky = makeEntity<SkyMap>();
  sky->data.dirUp = sky->data.sun.dirTo = Dir(0, 1, 0);
  sky->data.sun.totalFlux = Rgb(1, 1, 1);
  sky->data.multiplier = 0.1f;
  sky->data.prg.enableVolumeShader = true;
  sky->data.prg.volumeShaderScale = 1000;
  core->getScene().setEnvironment(ColorOrMap(sky), {});
  core->getScene().setAtmosphere(IVolumeShader::createAtmosphericShader(sky));
  core->getSettings().set(Setting::MaxRayDepth, 3);
  RenderElementData depth;
  depth.elementType = Variant<RenderElementType, int>(RenderElementType::ZDepth);
  core->getFrameBuffer().addElement(depth);

  save();
  EXPECT_EQ(takeMessages(*core), "");
  auto const other = load();
  ASSERT_TRUE(other);
  EXPECT_LT(fs::file_size(mName), 60000);  // long lists are stored as they are
  core->render();
  other->render();
  for (int pass : {-1, 0}) {
    auto const expected = read(*core, pass), actual = read(*other, pass);
    ASSERT_EQ(actual.getSize(), expected.getSize());
    // Two black pictures would be equal, too.
    EXPECT_GT(getMean(expected).g, 0.01f);
    EXPECT_TRUE(std::equal(expected.data(), expected.data() + 48 * 32, actual.data())) << pass;
  }
}

TEST_F(SceneFileTest, WhatNeedsTheCallerIsNamed) {
  auto const material = makeEntity<NativeMtlHandle>();
  material->data.diffuse = MaterialMapSlot(Rgb(), makeEntity<MappedSky>());
  for (int i = 0; i < 2; ++i) add(*core, makeQuad({}, {0, 0, 5}, {5, 0, 0}), material);
  save();
  std::string const text = takeMessages(*core);
  EXPECT_NE(text.find("MappedSky"), std::string::npos) << text;
  // Two objects share the material, yet its map is reported once and not once per use.
  EXPECT_EQ(std::count(text.begin(), text.end(), '\n'), 1) << text;
  EXPECT_TRUE(load());
}

TEST_F(SceneFileTest, DamagedFilesAreRefusedByName) {
  addTiles();
  save();
  std::string const whole = readFile();
  auto const other = load();
  ASSERT_TRUE(other);
  auto refuses = [&](std::string const& content) {
    std::ofstream(mName, std::ios::binary) << content;
    // Refusing takes both: the import returns false, and a message names the file. Asking for the
    // messages also clears them, so the next damage has to be reported anew.
    return !importScene(mPath, *other) && takeMessages(*other).find(mName) != std::string::npos;
  };
  // Begins with an empty file and cuts at steps of 97 bytes.
  for (size_t length = 0; length < whole.size(); length += 97) EXPECT_TRUE(refuses(whole.substr(0, length))) << length;
  for (size_t place = 0; place < whole.size(); place += 101) {
    std::string damaged = whole;
    // Flips a single bit, 0x41 becoming 0x51 for example. The length stays right, so only a check
    // of the content can notice.
    damaged[place] = char(damaged[place] ^ 0x10);
    EXPECT_TRUE(refuses(damaged)) << place;
  }
  fs::remove(mName);
  EXPECT_FALSE(importScene(mPath, *other));

  // The core has the scene that it had
  core->render();
  // The file is gone by now and hundreds of imports may have failed, so this picture can only come
  // from the scene that was loaded first.
  other->render();
  auto const expected = read(*core), actual = read(*other);
  EXPECT_TRUE(std::equal(expected.data(), expected.data() + 48 * 32, actual.data()));
}

TEST_F(SceneFileTest, FailedWritingKeepsTheFormerFile) {
  addTiles();
  save();
  std::string const former = readFile();
  rlimit before;
  getrlimit(RLIMIT_FSIZE, &before);
  // By default this signal ends the process when a file grows past the limit. Ignored, it lets the
  // write fail with an error that save() can turn into an exception.
  auto const handler = std::signal(SIGXFSZ, SIG_IGN);
  // Only the soft limit sinks. A process without privileges could not raise the hard one again.
  rlimit const small{5000, before.rlim_max};
  setrlimit(RLIMIT_FSIZE, &small);
  // An expectation and not an assertion: the test must go on to restore the limit and the handler,
  // which hold for the whole process.
  EXPECT_THROW(save(), Exception);
  setrlimit(RLIMIT_FSIZE, &before);
  std::signal(SIGXFSZ, handler);
  EXPECT_EQ(readFile(), former);
  EXPECT_EQ(std::distance(fs::directory_iterator(mFolder), {}), 1);  // nothing unfinished is left
}

}
