/*
 * Loads the built plug-in library of each host version into a simulated host and checks how it
 * starts, renders, refuses and leaves. Each test starts a host of the version's API number, loads
 * a fresh copy of the library and launches; only the launch decides whether the library counts as
 * started. The outcome is read from the module's flag, the registered plug-ins and the console,
 * which is shared by the tests and therefore cleared before each.
 */
#include <malloc.h>

#include "cinema/BaseDocument.h"
#include "cinema/BasePlugin.h"
#include "cinema/Console.h"
#include "cinema/DocumentFile.h"
#include "cinema/Memory.h"
#include "cinema/MultipassBitmap.h"
#include "cinema/Registration.h"
#include "cinema/RenderData.h"
#include "cinema/RenderDocument.h"
#include "support/RunningHost.h"

namespace fs = std::filesystem;

namespace {

struct Version {
  char const* name;
  Int32 host;
  Int32 tooOld;  // a host that loads the library but is too old for it; 0: there is none
  char const* advice;
};
constexpr char UPDATE[] = "Please update your Cinema 4D.",
               INSTALL[] = "Please install corresponding version of plugin from the installer.";
constexpr Version VERSIONS[] = {{"R20", 20059, 20016, UPDATE},  {"R21", 21207, 0, ""},
                                {"S22", 22123, 21999, INSTALL}, {"R23", 23110, 22999, INSTALL},
                                {"S24", 24111, 23999, INSTALL}, {"R25", 25120, 25003, UPDATE}};
// GoogleTest finds this by its name and signature, so parameters show up as R20 and the like
// instead of raw bytes.
void PrintTo(Version const& version, std::ostream* out) { *out << version.name; }

// Looks at each console line by itself, so a text that is spread over two lines is not found.
bool isPrinted(char const* text) {
  for (String const& line : GetConsole())
    if (line.Find(text, nullptr)) return true;
  return false;
}

// Loads the delivered libraries. A library once loaded stays in the process, so every load takes a copy of its own; the
// copies stay to the end, since the loader takes a new file in the place of a removed one for the same.
class DeliveredLibrary : public RunningHost, public testing::WithParamInterface<Version> {
 protected:
  // The host keeps a few bytes from its first start on.
  static void SetUpTestSuite() {
    struct First : HostStarter {
      void run() { Start({}), host->Launch(); }
    };
    // The temporary is gone at the end of this statement, so what the host keeps for good is
    // already there when the first test takes its count.
    First().run();
  }
  void SetUp() override { ClearConsole(); }

  Filename copyLibrary() {
    struct Copies {
      fs::path const folder = fs::temp_directory_path() / ("nubrix_plugins_" + std::to_string(getpid()));
      int count = 0;
      ~Copies() { fs::remove_all(folder); }
    };
    // Shared by all tests of the process and destroyed at its exit, which is when the folder with
    // all copies goes.
    static Copies copies;
    std::string const name = std::string("nubrix4d") + GetParam().name + "_Release.so";
    // The counter goes up before each use, so the first copy lies in folder 101, the second in
    // 102. The file itself keeps its delivered name.
    fs::path const built = fs::path(BINARY_DIR) / "plugins" / GetParam().name / name,
                   target = copies.folder / std::to_string(100 + ++copies.count);
    fs::create_directories(target);
    fs::copy_file(built, target / name);
    // The library gets its resources beside it through a link, without a copy of them.
    fs::create_directory_symlink(fs::path(SOURCE_DIR) / "res", target / "res");
    return Filename((target / name).c_str());
  }
};

// Of all libraries of the process: the foundation's, the core's and those that they use, which keep small caches.
int64_t getAllocatedBytes() {
  struct mallinfo2 const heap = mallinfo2();
  // The first figure covers blocks in use within the heap, the second those that malloc maps on
  // their own. Without the second, a large buffer left behind would go unnoticed.
  return int64_t(heap.uordblks + heap.hblkhd);
}
constexpr int64_t SMALL_CACHES = 64 << 10;

// Mean of red over the image.
double renderCube() {
  String error;
  BaseDocument* document = ParseDocument(R"({ "cinema": 1,
      "objects": [{ "type": 5159, "name": "Cube" },
                  { "type": 1032104, "name": "Lamp", "pos": [0, 0, -400], "params": { "6125": 100 } }],
      "render": [{ "active": true, "params": { "5300": 1030480, "5008": 16, "5009": 16 },
                   "videoPosts": [{ "type": 1030480, "params": { "2501": 2 } }] }] })",
                                         &error);
  if (!document) throw std::runtime_error(error.ToUtf8());
  AutoAlloc<MultipassBitmap> bitmap(16, 16, ColourMode::RgbaFloat);
  Int32 const result = RenderDocument(document, document->GetActiveRenderData()->GetData(), nullptr, nullptr, bitmap,
                                      RENDERFLAGS::ExternalRender, nullptr);
  // Freed before the result is looked at, so that a failed render does not also show up as lost
  // memory.
  BaseDocument::Free(document);
  EXPECT_EQ(result, RenderResult::Ok);
  double sum = 0;
  for (int y = 0; y < 16; ++y) {
    Float32 row[16 * 4];
    static_cast<BaseBitmap*>(bitmap)->ReadRow(0, y, 16, row);
    // Four floats belong to each pixel, and red is the first of them. The sum over 16 x 16 pixels
    // is divided by 256.
    for (int x = 0; x < 16; ++x) sum += row[4 * x];
  }
  return sum / 256;
}

}

TEST_P(DeliveredLibrary, RendersAndLeavesNothingBehind) {
  Filename const file = copyLibrary();
  // The first life fills caches that stay with the process, so the whole heap is compared only in
  // the second. The host's own count must match exactly after both.
  for (int life = 0; life < 2; ++life) {
    Int64 const before = HostAllocatedBytes();
    int64_t const allBefore = getAllocatedBytes();
    Start({.api = GetParam().host});
    PluginModule* const library = host->Load(file);
    ASSERT_TRUE(library);
    host->Launch();
    ASSERT_TRUE(library->started);
    EXPECT_EQ(library->priority, 41);
    EXPECT_TRUE(isPrinted("Plugin successfully loaded"));
    EXPECT_TRUE(FindPlugin(1030480, PluginType::VideoPost));
    EXPECT_TRUE(FindPlugin(1032100, PluginType::Material));
    EXPECT_TRUE(FindPlugin(1032104, PluginType::Object));
    EXPECT_GT(renderCube(), 0.01);

    host->Stop();
    host = nullptr;
    // Lines left in the console would still hold memory when the count is taken.
    ClearConsole();
    EXPECT_EQ(HostAllocatedBytes(), before);
    if (life > 0) { EXPECT_LT(getAllocatedBytes() - allBefore, SMALL_CACHES); }
  }
}

TEST_P(DeliveredLibrary, RefusesASecondCopy) {
  Start({.api = GetParam().host});
  PluginModule* const first = host->Load(copyLibrary());
  PluginModule* const second = host->Load(copyLibrary());
  ASSERT_TRUE(first && second);
  host->Launch();
  EXPECT_TRUE(first->started);
  EXPECT_FALSE(second->started);
  EXPECT_TRUE(isPrinted("ERROR: Another version of plugin is already present!"));
  // The renderer that is registered must be the one from the first file, so the refused copy has
  // not replaced it.
  EXPECT_EQ(FindPlugin(1030480, PluginType::VideoPost)->GetFilename(), first->file);
}

// Without its renderer the plug-in is of no use; anything else that the host refuses leaves the rest working.
TEST_P(DeliveredLibrary, SaysWhatTheHostRefused) {
  struct Case {
    Int32 refused;
    Bool started;
    char const* text;
  };
  for (auto const& [refused, started, text] : {Case{1030480, false, "ERROR: Failed to register core!"},
                                               {1032104, true, "Some parts of plugin failed to load"}}) {
    // Each case needs a host of its own, since the refusal has to be in place before the launch
    // registers anything.
    Start({.api = GetParam().host});
    FailRegistration(refused);
    PluginModule* const library = host->Load(copyLibrary());
    ASSERT_TRUE(library);
    host->Launch();
    EXPECT_EQ(library->started, started) << refused;
    EXPECT_TRUE(isPrinted(text)) << refused;
    host->Stop();
    host = nullptr;
    ClearConsole();
  }
}

TEST_P(DeliveredLibrary, RefusesATooOldHost) {
  // R21 has 0 here and is skipped.
  if (!GetParam().tooOld) GTEST_SKIP() << "hosts before it take no plug-in of its kind";
  Start({.api = GetParam().tooOld});
  PluginModule* const library = host->Load(copyLibrary());
  // The host does accept the library; it is the plug-in that declines at launch and says why.
  ASSERT_TRUE(library);
  host->Launch();
  EXPECT_FALSE(library->started);
  EXPECT_TRUE(isPrinted("ERROR: Plugin was built for higher version of Cinema 4D"));
  EXPECT_TRUE(isPrinted(GetParam().advice));
}

// The version's name becomes the suffix of each test, as in RendersAndLeavesNothingBehind/S24.
INSTANTIATE_TEST_SUITE_P(All, DeliveredLibrary, testing::ValuesIn(VERSIONS),
                         [](auto const& info) { return info.param.name; });
