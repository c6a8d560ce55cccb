// storm SEED [COUNT]: makes a random document for each seed, and saves, loads, copies, renders, breaks off and frees
// it.
#include "Documents.h"
#include "Seeds.h"
#include "cinema/C4DThread.h"
#include "cinema/DocumentFile.h"
#include "cinema/MultipassBitmap.h"
#include "cinema/RenderData.h"
#include "cinema/RenderDocument.h"
#include "exchange/SaverTypes.h"

namespace {

constexpr Int32 BINARY = DocumentFormat::Binary, JSON = DocumentFormat::Json;

// Renders the document in a thread of its own. It holds only a reference, so the document must
// outlive it. The destructor waits for the end, because Main uses a member that is about to go.
class RenderThread : public C4DThread {
 public:
  explicit RenderThread(BaseDocument& document) : mDocument(document) {}
  ~RenderThread() override { End(true); }
  // Needs active render data in the document. The thread passes itself to the renderer, which can
  // thereby learn that it is to break off.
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
  // Four renders in ten get little patience. The power spreads it evenly over the magnitudes:
  // exponents 0, 0.5 and 1 give 1, 22 and 500.
  Int32 const patience = dice.chance(0.4) ? Int32(std::pow(500, dice.between(0, 1))) : LONGEST;
  if (host.PumpUntil(hasEnded, patience)) return;
  // Only asks for the end, without waiting, so that this thread goes on pumping the host while the
  // render winds down.
  thread.End(false);
  if (!host.PumpUntil(hasEnded, LONGEST_END)) report("the render does not end");
}

// The caller owns the document returned, which is never null, as report ends the process. The
// original stays with the caller too.
BaseDocument* saveAndLoad(BaseDocument& document, Int32 format) {
  Filename const file(format == BINARY ? "storm.c4d" : "storm.json");
  if (!SaveDocument(&document, file, 0, format)) report("the document cannot be saved");
  String error;
  BaseDocument* const loaded = LoadDocument(file, SCENEFILTER(0), nullptr, &error);
  if (!loaded) report("the saved document cannot be read: " + error.ToUtf8());
  return loaded;
}

void saveMesh() {
  BaseDocument* source = ParseDocument(R"({ "cinema": 1, "objects": [ { "type": 5160 } ] })");
  if (!SaveDocument(source, STORM_MESH, 0, Kestal::Nubrix::SaverType::Proxy)) report("the mesh cannot be saved");
  BaseDocument::Free(source);
}

void live(Host& host, Dice& dice, std::vector<Filename> const& files) {
  if (!std::filesystem::exists(STORM_MESH)) saveMesh();
  BaseDocument* document = makeDocument(dice, files, dice.chance(0.3));
  // The argument is evaluated before the call, so the old document is still alive while it is
  // saved or cloned, and is freed only afterwards. A failed clone leaves null here, which is
  // tested below.
  auto const replace = [&](BaseDocument* by) {
    BaseDocument::Free(document);
    document = by;
  };
  if (dice.chance(0.5)) replace(saveAndLoad(*document, BINARY));
  if (dice.chance(0.1)) replace(saveAndLoad(*document, JSON));
  if (dice.chance(0.2)) replace(document->GetClone(COPYFLAGS::Document));
  if (!document) report("the document cannot be copied");
  // One document in five is rendered one to three times, the others once. useFiles changes it
  // after each render, so a later one meets what the earlier left behind.
  for (Int32 count = dice.chance(0.2) ? 1 + dice.roll(3) : 1; count > 0; --count) {
    render(host, dice, *document);
    useFiles(dice, *document);
  }
  BaseDocument::Free(document);
}

}

int main(int argc, char** argv) {
  // Collected once, in sorted order, so that a seed picks the same files again on the next run.
  std::vector<Filename> const files = findFiles(SOURCE_DIR "/tests");
  auto const load = [](Host& host) { return host.Load(Filename(PLUGIN)) != nullptr; };
  auto const liveOnce = [&](Host& host, Dice& dice) { live(host, dice, files); };
  return runSeeds(argc, argv, {.kind = HostKind::CommandLine, .load = load, .live = liveOnce});
}
