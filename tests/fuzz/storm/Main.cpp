// storm SEED [COUNT]: makes a random document for each seed, and saves, loads, copies, renders, breaks off and frees
// it. Ends at the first finding; the last line "seed …" tells which document it was. `run` beside this file does the
// rest.
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <filesystem>

#include "Documents.h"
#include "cinema/C4DThread.h"
#include "cinema/Console.h"
#include "cinema/DocumentFile.h"
#include "cinema/Host.h"
#include "cinema/MultipassBitmap.h"
#include "cinema/RenderData.h"
#include "cinema/RenderDocument.h"

namespace fs = std::filesystem;

namespace {

constexpr Int32 BINARY = 1001026, JSON = 1001027;

[[noreturn]] void report(std::string const& finding) {
  for (String const& line : GetConsole()) std::printf("  | %s\n", line.ToUtf8().c_str());
  std::printf("%s\n", finding.c_str());
  std::fflush(stdout);
  std::_Exit(1);
}

class RenderThread : public C4DThread {
 public:
  explicit RenderThread(BaseDocument& document) : mDocument(document) {}
  ~RenderThread() override { End(true); }
  void Main() override {
    AutoAlloc<MultipassBitmap> bitmap(STORM_WIDTH, STORM_HEIGHT, ColourMode::RgbaFloat);
    RenderDocument(&mDocument, mDocument.GetActiveRenderData()->GetData(), nullptr, nullptr, bitmap,
                   RENDERFLAGS::ExternalRender, this);
  }

 private:
  BaseDocument& mDocument;
};

// A render ends by itself or soon after it is broken off.
void render(Host& host, Dice& dice, BaseDocument& document) {
  constexpr Int32 LONGEST = 20000, LONGEST_END = 60000;
  RenderThread thread(document);
  if (!thread.Start()) report("the render does not start");
  auto const hasEnded = [&] { return !thread.IsRunning(); };
  Int32 const patience = dice.chance(0.4) ? Int32(std::pow(500, dice.between(0, 1))) : LONGEST;
  if (host.PumpUntil(hasEnded, patience)) return;
  thread.End(false);
  if (!host.PumpUntil(hasEnded, LONGEST_END)) report("the render does not end");
}

BaseDocument* saveAndLoad(BaseDocument& document, Int32 format) {
  Filename const file(format == BINARY ? "storm.c4d" : "storm.json");
  if (!SaveDocument(&document, file, 0, format)) report("the document cannot be saved");
  String error;
  BaseDocument* const loaded = LoadDocument(file, SCENEFILTER(0), nullptr, &error);
  if (!loaded) report("the saved document cannot be read: " + error.ToUtf8());
  return loaded;
}

void live(Host& host, Dice& dice, std::vector<Filename> const& files) {
  BaseDocument* document = makeDocument(dice, files, dice.chance(0.3));
  auto const replace = [&](BaseDocument* by) {
    BaseDocument::Free(document);
    document = by;
  };
  if (dice.chance(0.5)) replace(saveAndLoad(*document, BINARY));
  if (dice.chance(0.1)) replace(saveAndLoad(*document, JSON));
  if (dice.chance(0.2)) replace(document->GetClone(COPYFLAGS::Document));
  if (!document) report("the document cannot be copied");
  for (Int32 count = dice.chance(0.2) ? 1 + dice.roll(3) : 1; count > 0; --count) render(host, dice, *document);
  BaseDocument::Free(document);
}

std::vector<Filename> findFiles() {
  std::vector<Filename> files;
  for (char const* folder : {SOURCE_DIR "/tests/fuzz/seeds", SOURCE_DIR "/tests/pictures/fixtures"})
    for (fs::directory_entry const& entry : fs::recursive_directory_iterator(folder))
      if (entry.is_regular_file()) files.emplace_back(entry.path().c_str());
  std::ranges::sort(files, {}, [](Filename const& file) { return file.GetString().ToUtf8(); });
  return files;
}

}

int main(int argc, char** argv) {
  if (argc < 2) return std::fputs("usage: storm SEED [COUNT]\n", stderr), 2;
  UInt64 const first = std::strtoull(argv[1], nullptr, 10), count = argc > 2 ? std::strtoull(argv[2], nullptr, 10) : 1;

  // What it saves goes to a folder of its own.
  fs::path const folder = fs::temp_directory_path() / ("storm_" + std::to_string(getpid()));
  fs::create_directories(folder);
  fs::current_path(folder);
  HostOptions options;
  options.kind = HostKind::CommandLine;
  options.writeFolder = Filename(folder.c_str());
  Host* const host = Host::Start(options);
  if (!host || !host->Load(Filename(PLUGIN))) report("the plug-in cannot be loaded");
  host->Launch();

  std::vector<Filename> const files = findFiles();
  constexpr unsigned LONGEST_LIFE = 180;  // seconds
  for (UInt64 seed = first; seed < first + count; ++seed) {
    std::printf("seed %llu\n", (unsigned long long)seed);
    std::fflush(stdout);
    alarm(LONGEST_LIFE);
    ClearConsole();
    Dice dice(seed);
    live(*host, dice, files);
  }
  alarm(0);
  host->Stop();
  fs::remove_all(folder);
  std::puts("all done");  // what follows is the search for leaks
  return 0;
}
