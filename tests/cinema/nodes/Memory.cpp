// What becomes of documents when memory runs out.
#include "cinema/Memory.h"

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "cinema/BaseDocument.h"
#include "cinema/Console.h"
#include "cinema/DocumentFile.h"
#include "cinema/NodeTypes.h"
#include "cinema/PolygonObject.h"
#include "cinema/src/NodeCore.h"

namespace {
using Document = NodeCore::Owned;

// The handle holds a plain node; the cast is right only because this file puts nothing but
// documents in it. It must not be empty.
BaseDocument& Get(Document const& document) { return static_cast<BaseDocument&>(*document); }

// Lets a child process do the work, which gets no more than a few megabytes. Its answer.
template<class Work> Bool HoldsInLittleMemory(Work const& work) {
  // 8 MiB, far less than the 48 MB of points in the large document.
  constexpr rlim_t Room = 8 << 20;
  // The child gets a copy of this process, so `work` can use the objects made before. The limit
  // and whatever the work leaves behind die with it.
  pid_t const child = fork();
  if (child == 0) {
    rlim_t pages = 0;
    // The first number in that file is the size of the address space in pages, which is also what
    // RLIMIT_AS limits.
    std::ifstream("/proc/self/statm") >> pages;
    rlim_t const size = pages * rlim_t(getpagesize()) + Room;
    rlimit const limit{size, size};
    // _exit ends the child without running destructors or exit handlers, which belong to the test
    // program that goes on in the parent.
    _exit(setrlimit(RLIMIT_AS, &limit) == 0 && work() ? 0 : 1);
  }
  // If fork fails, waitpid is asked for -1 and answers -1, which equals `child`. This starting
  // value is not a normal exit, so the result is false even then.
  int status = -1;
  return waitpid(child, &status, 0) == child && WIFEXITED(status) && WEXITSTATUS(status) == 0;
}

Bool ConsoleHas(char const* text) {
  for (String const& line : GetConsole())
    if (line.Find(text, nullptr)) return true;
  return false;
}
}

TEST(Memory, ALargeDocumentIsSavedWithoutAndRefusedWithAReason) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
  GTEST_SKIP() << "sanitizers take the address space for themselves";
#endif
  constexpr Int32 Points = 2'000'000;  // 48 MB
  // The process number keeps test runs that happen at the same time apart.
  std::string const folder = testing::TempDir() + "nubrix-memory-" + std::to_string(getpid());
  std::filesystem::create_directories(folder);
  Filename const file((folder + "/large.c4d").c_str());
  Document const document(BaseDocument::Alloc());
  auto* const mesh = static_cast<PolygonObject*>(BaseObject::Alloc(Opolygon));
  Get(document).InsertObject(mesh, nullptr, nullptr);
  ASSERT_TRUE(mesh->Resize(Points, 0));
  // The very last point is set, so that a file cut short or a block left out shows after loading.
  mesh->EditPoints()[Points - 1] = {1, 2, 3};

  // There is no room for a second copy of the points, so saving has to write them piece by piece.
  // The child writes to the real file, which the parent loads further down.
  EXPECT_TRUE(HoldsInLittleMemory([&] { return SaveDocument(&Get(document), file, 0, DocumentFormat::Binary); }));
  EXPECT_TRUE(HoldsInLittleMemory([&] {
    String error;
    // Loading does need the 48 MB. It must return null with a reason; a crash of the child would
    // count as false.
    return !LoadDocument(file, {}, nullptr, &error) && error.Find("not enough memory", nullptr);
  }));

  Document const loaded(LoadDocument(file, {}));
  ASSERT_TRUE(loaded);
  auto* const same = static_cast<PolygonObject*>(Get(loaded).GetFirstObject());
  ASSERT_EQ(same->GetPointCount(), Points);
  EXPECT_EQ(same->EditPoints()[Points - 1], Vector(1, 2, 3));
  std::filesystem::remove_all(folder);
}

// Whatever allocation fails: an object shows all or nothing, and nothing is said with its name.
TEST(Memory, AGeneratorMakesAllOrNamesItself) {
  constexpr char const* Fence = R"({ "cinema": 1, "objects": [
    { "type": 5150, "name": "Fence", "children": [ { "type": 5150, "name": "Posts", "children": [ { "type": 5159 } ] } ] },
    { "type": 5140, "name": "Empty" } ] })";
  Bool failed = true;
  // Each round lets one more allocation pass before the failure, until a round ends without any.
  // That last one checks the opposite: the cache is there and the console is silent.
  for (Int32 skipped = 0; failed; ++skipped) {
    // A new document each time, so no cache of an earlier round can pass for a result.
    Document const document(ParseDocument(Fence));
    ASSERT_TRUE(document);
    ClearConsole();
    MemoryWatch const memory;
    HostFailAllocation(skipped);
    EXPECT_TRUE(Get(document).ExecutePasses(nullptr, true, true, true, {}));
    // Ends the failures before the checks, which allocate memory themselves.
    HostFailAllocation(0, 0);
    failed = memory.HasFailed();
    EXPECT_EQ(Get(document).FindObject("Fence")->GetCache() == nullptr, failed) << skipped;
    EXPECT_EQ(ConsoleHas("\"Fence\" needs more memory"), failed) << skipped;
    // Bounds the loop in case failures never stop being reported.
    ASSERT_LT(skipped, 1000);
  }

  // The system would rather end the process than refuse.
  Document const document(ParseDocument(Fence));
  HostSetFreeMemory(0);
  EXPECT_TRUE(Get(document).ExecutePasses(nullptr, true, true, true, {}));
  EXPECT_FALSE(Get(document).FindObject("Fence")->GetCache());
  HostSetFreeMemory(-1);
  // The same document recovers once memory is back, although nothing in it was edited.
  EXPECT_TRUE(Get(document).ExecutePasses(nullptr, true, true, true, {}));
  EXPECT_TRUE(Get(document).FindObject("Fence")->GetCache());
}
