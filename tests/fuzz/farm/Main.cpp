// farm SEED [COUNT]: for each seed machines render a picture together while they are killed, frozen, woken, slowed
// down, cut off and started anew, their lines stall, break and come back, and one send in ten fails. The picture must
// be that of one machine all the same, and nothing may be left behind on any side. Then they render another one, which
// the user stops or cancels while some of them are frozen. In a quarter of the storms clients choose themselves when
// they send.
#include <atomic>
#include <chrono>
#include <csignal>

#include "api/NubrixPluginInterface.h"
#include "cinema/BaseDocument.h"
#include "cinema/C4DThread.h"
#include "cinema/CommandData.h"
#include "cinema/DocumentFile.h"
#include "cinema/MultipassBitmap.h"
#include "cinema/RenderData.h"
#include "cinema/RenderDocument.h"
#include "fuzz/farm/Machines.h"
#include "fuzz/storm/Seeds.h"
#include "renderer/RenderParameters.h"

using namespace Kestal::Nubrix;

namespace {

// 160 and 96 must match the numbers in the scene text below, and both must be multiples of BLOCK:
// 10 by 6 blocks with three channels make 180 values.
constexpr Int32 WIDTH = 160, HEIGHT = 96, BLOCK = 16, PASSES = 1500, COMMAND_RENDER = 3;
enum Mode { ClientsChoose = 1, ServerAsks = 3 };

using Clock = std::chrono::steady_clock;
double secondsSince(Clock::time_point start) { return std::chrono::duration<double>(Clock::now() - start).count(); }

// The caller owns the document: a Job frees it, or the host takes it over and KillDocument() ends
// it.
BaseDocument* makeDocument(Int32 mode, Int32 passes) {
  BaseDocument* const document = ParseDocument(R"({ "cinema": 1, "camera": "cam",
      "objects": [ { "type": 5103, "id": "cam", "pos": [0, 150, -500], "rot": [0, -0.25, 0] },
                   { "type": 5168, "params": { "1230": 800.0, "1231": 800.0 } },
                   { "type": 5159, "pos": [0, 100, 0], "rot": [0.5, 0, 0] },
                   { "type": 1032104, "pos": [200, 400, -300], "rot": [0.6, -0.8, 0], "params": { "6032": 100.0, "6033": 100.0 } } ],
      "render": [ { "active": true, "params": { "5300": 1030480, "5008": 160, "5009": 96 },
                    "videoPosts": [ { "type": 1030480 } ] } ] })");
  BaseContainer& values = *document->GetActiveRenderData()->GetFirstVideoPost()->GetDataInstance();
  values.SetInt32(RenderParameters::PassLimit, passes);
  values.SetInt32(RenderParameters::TeamRenderMode, mode);
  return document;
}

// --- pictures ---

using Blocks = std::vector<Float>;  // the means of 16 x 16 pixels

// Renders a document on a thread of its own and owns that document. While it runs the main thread
// reads only the two atomics; the picture and the result are for afterwards.
class Job : public C4DThread {
 public:
  Job(BaseDocument* document, RENDERFLAGS flags) : mDocument(document), mFlags(flags) {}
  ~Job() override {
    // The thread must be over before its document is freed. The bitmap is a member and goes only
    // after this body, so the thread does not write into a dead one.
    End(true);
    BaseDocument::Free(mDocument);
  }
  void Main() override {
    auto const note = [](Float progress, void* user) {
      Job& job = *static_cast<Job*>(user);
      // Compared before the new value is stored, and never reset: 0.5 followed by 0.4 marks the
      // job for good. Progress begins at -1, so a first report of 0 is no fall.
      job.hasFallen = job.hasFallen || progress < job.progress;
      job.progress = progress;
    };
    result = RenderDocument(mDocument, mDocument->GetActiveRenderData()->GetData(), note, this, mBitmap,
                            RENDERFLAGS::ExternalRender | mFlags, this);
  }
  Blocks getBlocks() {
    Blocks blocks(WIDTH / BLOCK * (HEIGHT / BLOCK) * 3);
    std::vector<Float32> row(WIDTH * 4);
    for (Int32 y = 0; y < HEIGHT; ++y) {
      mBitmap->ReadRow(0, y, WIDTH, row.data());
      // Channel 1 of pixel 33 in row 20 has i = 133: block row 1, column 2, so block 12 and value
      // 37. Dividing by 256, the pixels of a block, makes the sum a mean; alpha is left out.
      for (Int32 i = 0; i < WIDTH * 4; ++i)
        if (Int32 const channel = i % 4; channel < 3)
          blocks[std::size_t((y / BLOCK * (WIDTH / BLOCK) + i / 4 / BLOCK) * 3 + channel)] += row[std::size_t(i)] / 256;
    }
    return blocks;
  }
  std::atomic<Float> progress{-1};
  std::atomic<Bool> hasFallen{false};
  // Stays Failed if the thread does not get to its end.
  Int32 result = RenderResult::Failed;

 private:
  BaseDocument* mDocument;
  RENDERFLAGS const mFlags;
  AutoAlloc<MultipassBitmap> mBitmap{WIDTH, HEIGHT, ColourMode::RgbaFloat};
};

Float compare(Blocks const& a, Blocks const& b) {
  Float largest = 0;
  // The largest difference counts, not the mean, so that one wrong block is not hidden by 59 good
  // ones. Both lists must have the same length.
  for (std::size_t i = 0; i < a.size(); ++i) largest = std::max(largest, std::abs(a[i] - b[i]));
  return largest;
}

// A busy machine needs longer than an idle one: only who does not come further hangs.
void waitForEnd(Host& host, Job const& job, char const* finding) {
  constexpr unsigned LONGEST_STOP = 300;  // seconds
  auto const hasEnded = [&] { return !job.IsRunning(); };
  while (!hasEnded()) {
    alarm(2 * LONGEST_STOP);  // the main loop may hang, too
    Float const before = job.progress;
    // The 300 seconds begin anew with each change of progress, so a slow job may take far longer
    // in all. The alarm of 600 is for the case that PumpUntil() itself does not return.
    if (!host.PumpUntil([&] { return hasEnded() || job.progress != before; }, Int32(LONGEST_STOP) * 1000))
      report(finding);
  }
}

Blocks renderAlone(Host& host) {
  Job job(makeDocument(ServerAsks, PASSES), RENDERFLAGS(0));
  if (!job.Start()) report("one machine does not start");
  waitForEnd(host, job, "one machine does not end");
  return job.getBlocks();
}

// --- jobs ---

void renderThroughStorm(Host& host, Dice& dice, Int32 mode, Blocks const& expected) {
  constexpr Int32 LONGEST_PAUSE = 1500;
  constexpr double STORM_SECONDS = 12;
  constexpr Float MOST_NOISE = 0.001;
  Machines::add(3, dice);
  Job job(makeDocument(mode, PASSES), RENDERFLAGS::NetworkRender);
  auto const hasEnded = [&] { return !job.IsRunning(); };
  auto const start = Clock::now();
  if (!job.Start()) report("the job does not start");
  while (!hasEnded() && secondsSince(start) < STORM_SECONDS) {
    Machines::strike(dice);
    // Up to a second and a half between strikes, cut short when the job ends.
    host.PumpUntil(hasEnded, dice.roll(LONGEST_PAUSE));
  }
  Bool const wasStormy = hasEnded();
  // Without this a job whose machines are all frozen or dead might not come to an end.
  if (!wasStormy) Machines::calm(dice);
  waitForEnd(host, job, "the job does not end");
  Float const difference = compare(job.getBlocks(), expected);
  std::printf("  %s: %.1f s%s, result %d, off by %.5f\n", mode == ServerAsks ? "server asks" : "clients choose",
              secondsSince(start), wasStormy ? " in the storm" : "", job.result, difference);
  if (job.result != RenderResult::Ok) report("the job fails");
  if (job.hasFallen) report("passes were lost");
  if (difference > MOST_NOISE) report("the picture is another one");
}

// The user at the desk. A busy machine needs longer than an idle one: six seconds there.
void endWithFrozenClients(Host& host, Dice& dice, Int32 mode) {
  constexpr Int32 LONGEST_START = 300000, LONGEST_END = 60000;
  BaseDocument* document = makeDocument(mode, 0);
  InsertDocument(document);
  SetActiveDocument(document);
  CallCommand(HostCommand::TeamRender);
  auto const hasResult = [] {
    return std::ranges::any_of(GetConsole(), [](String const& line) {
      return line.Find("preview render chunk", nullptr) || line.Find("Received data", nullptr);
    });
  };
  // Lines from the storm before would make hasResult true at once.
  ClearConsole();
  double longestTurn = 0;  // of the main loop
  // Turns the main loop itself, to time the single turns; the longest is printed, not judged. The
  // condition is asked once more when the time is up, so what came true in the last turn counts.
  auto const pumpUntil = [&](auto const& isTrue, Int32 milliseconds) {
    for (auto const start = Clock::now(); !isTrue() && secondsSince(start) * 1000 < milliseconds;) {
      auto const turn = Clock::now();
      host.Pump(5);
      longestTurn = std::max(longestTurn, secondsSince(turn));
    }
    return isTrue();
  };
  if (!pumpUntil(hasResult, LONGEST_START)) report("no client sends anything");

  std::vector<pid_t> const clients = Machines::find();
  // With three clients, 1 to 3 freeze. find() lists the local ones first, so those behind lines
  // freeze only after them.
  std::size_t const frozen = 1 + std::size_t(dice.roll(Int64(clients.size())));
  for (std::size_t i = 0; i < frozen; ++i) kill(clients[i], SIGSTOP);
  // For up to five seconds the job goes on with the frozen ones before it is ended.
  pumpUntil([] { return false; }, dice.roll(5000));
  Bool const cancels = dice.chance(0.5);
  auto const start = Clock::now();
  if (cancels)
    NubrixPluginInterface().cancelRendering();
  else
    StopExternalRenderer();
  Bool const hasEnded = pumpUntil([] { return !CheckIsRunning(COMMAND_RENDER); }, LONGEST_END);
  std::printf("  %s with %zu of %zu frozen: %.1f s, the main loop took %.3f s at most\n",
              cancels ? "cancelled" : "stopped", frozen, clients.size(), secondsSince(start), longestTurn);
  if (!hasEnded) report("the job goes on");
  KillDocument(document);
}

void live(Host& host, Dice& dice) {
  // Rendered once in the process, before this function adds machines, and then kept for later
  // seeds.
  static Blocks const expected = renderAlone(host);
  Int32 const mode = dice.chance(0.25) ? ClientsChoose : ServerAsks;
  renderThroughStorm(host, dice, mode, expected);
  // Clearing away here also gives the second job new clients, none of them frozen or slowed by the
  // storm.
  if (std::string const remains = Machines::remove(); !remains.empty()) report("left behind:" + remains);
  Machines::add(3, dice);
  endWithFrozenClients(host, dice, mode);
  if (std::string const remains = Machines::remove(); !remains.empty()) report("left behind:" + remains);
}

}

int main(int argc, char** argv) {
  // The 0 keeps a platform that the environment already names.
  setenv("QT_QPA_PLATFORM", "offscreen", 0);
  auto const load = [](Host& host) { return host.Load(Filename(PLUGIN)) != nullptr; };
  return runSeeds(argc, argv, {.cpuCount = 1, .load = load, .live = live});
}
