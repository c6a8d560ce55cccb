// scarcity FIRST COUNT: loads, renders and saves a document with a bit of everything, COUNT times from number FIRST on,
// and each time another allocation finds no memory. Every time must end in the right result, or in a message and a
// failure. Prints the calls behind what does not, and ends there when the process cannot go on. `run` beside this file
// does the rest.
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <functional>

#include "FailingAllocation.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseObject.h"
#include "cinema/C4DThread.h"
#include "cinema/Console.h"
#include "cinema/DocumentFile.h"
#include "cinema/Host.h"
#include "cinema/HyperFile.h"
#include "cinema/MultipassBitmap.h"
#include "cinema/RenderData.h"
#include "cinema/RenderDocument.h"

namespace fs = std::filesystem;

namespace {

constexpr Int32 WIDTH = 64, HEIGHT = 48, BINARY = DocumentFormat::Binary;

using Bytes = std::vector<UChar>;  // what a piece of work brings about; empty: it failed

[[noreturn]] void endHere(char const* finding) {
  stopFailing();
  std::printf("FOUND %s\n", finding);
  std::fflush(stdout);
  printFailedAllocation();
  _exit(1);
}

class RenderThread : public C4DThread {
 public:
  explicit RenderThread(BaseDocument& document) : mDocument(document) {}
  ~RenderThread() override { End(true); }
  void Main() override {
    result = RenderDocument(&mDocument, mDocument.GetActiveRenderData()->GetData(), nullptr, nullptr, bitmap,
                            RENDERFLAGS::ExternalRender, this);
  }
  Int32 result = RenderResult::Failed;
  AutoAlloc<MultipassBitmap> bitmap{WIDTH, HEIGHT, ColourMode::RgbaFloat};

 private:
  BaseDocument& mDocument;
};

Bytes render(BaseDocument& document) {
  constexpr Int32 LONGEST = 30000;
  RenderThread thread(document);
  if (!thread.bitmap || !thread.Start()) return {};
  if (!Host::Get()->PumpUntil([&] { return !thread.IsRunning(); }, LONGEST)) endHere("The render does not end.");
  stopFailing();
  if (thread.result != RenderResult::Ok) return {};
  std::vector<Float32> pixels(WIDTH * HEIGHT * 4);
  for (Int32 y = 0; y < HEIGHT; ++y) thread.bitmap->ReadRow(0, y, WIDTH, &pixels[std::size_t(y * WIDTH * 4)]);
  auto const* const bytes = reinterpret_cast<UChar const*>(pixels.data());
  return {bytes, bytes + pixels.size() * sizeof(Float32)};
}

Bytes save(BaseDocument& document) {
  Filename const file("saved.c4d");
  Bytes bytes;
  Bool const isSaved = SaveDocument(&document, file, 0, BINARY);
  stopFailing();
  if (isSaved) ReadWholeFile(file, bytes);
  return bytes;
}

// Every marker is new in a loaded document, so its objects are counted.
Bytes load(BaseDocument&) {
  String error;
  BaseDocument* document = LoadDocument(SOURCE_DIR "/tests/fuzz/scarcity/document.json", {}, nullptr, &error);
  stopFailing();
  Bytes bytes;
  if (!document) GePrint(error);
  for (BaseObject* object = document ? document->GetFirstObject() : nullptr; object; object = object->GetNext())
    bytes.push_back(UChar(object->GetType()));
  BaseDocument::Free(document);
  return bytes;
}

struct Work {
  char const* name;
  Bytes (*run)(BaseDocument&);
  long allocationCount = 0;
  Bytes right;
};

// The process may go on after a wrong result.
void check(Work const& work, BaseDocument& document, long number) {
  ClearConsole();
  Bytes result;
  bool isTold = false;
  failAllocation(number);
  try {
    result = work.run(document);
  } catch (std::bad_alloc const&) { isTold = true; }
  stopFailing();
  for (String const& line : GetConsole())
    isTold |= result.empty() && (line.Find("memory", nullptr) || line.Find("cannot", nullptr));
  if (result == work.right || isTold) return;
  std::printf("FOUND %s without allocation %ld: %s\n", work.name, number,
              result.empty() ? "fails in silence" : "is wrong");
  std::fflush(stdout);
  printFailedAllocation();
}

}

int main(int argc, char** argv) {
  if (argc < 3) return std::fputs("usage: scarcity FIRST COUNT\n", stderr), 2;
  for (int signal : {SIGSEGV, SIGABRT, SIGBUS, SIGFPE, SIGILL})
    std::signal(signal, [](int) { endHere("The process ends."); });

  fs::path const folder = fs::temp_directory_path() / ("scarcity_" + std::to_string(getpid()));
  fs::create_directories(folder);
  fs::current_path(folder);
  HostOptions options;
  options.kind = HostKind::CommandLine;
  options.writeFolder = Filename(folder.c_str());
  Host* const host = Host::Start(options);
  if (!host || !host->Load(Filename(PLUGIN))) endHere("The plug-in cannot be loaded.");
  host->Launch();
  BaseDocument* document = LoadDocument(SOURCE_DIR "/tests/fuzz/scarcity/document.json", {});
  if (!document) endHere("The document cannot be loaded.");

  // The second time shows how it goes when everything that is made once is there.
  Work works[] = {{"Rendering", render}, {"Saving", save}, {"Rendering", render}, {"Loading", load}};
  for (Work& work : works)
    for (int time = 0; time < 2; ++time) {
      failAllocation(-1);
      work.right = work.run(*document);
      work.allocationCount = stopFailing();
      if (work.right.empty()) endHere("The work fails even with all memory.");
    }

  for (long round = std::atol(argv[1]), end = round + std::atol(argv[2]); round < end; ++round) {
    std::printf("round %ld\n", round);
    std::fflush(stdout);
    // Leaps over the allocations that come in time to all of them.
    constexpr long LEAP = 7919;
    Work const& work = works[round % long(std::size(works))];
    check(work, *document, round * LEAP % work.allocationCount);
  }
  BaseDocument::Free(document);
  host->Stop();
  fs::current_path("/");
  fs::remove_all(folder);
  return 0;
}
