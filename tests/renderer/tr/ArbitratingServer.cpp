// The server that asks for results, with clients that the test plays.
#include <numeric>
#include <optional>

#include "foundation/Random.h"
#include "renderer/RenderParameters.h"
#include "renderer/tr/JobTest.h"
#include "renderer/tr/NetworkMessageData.h"
#include "renderer/tr/NetworkTransferInfo.h"
#include "renderer/tr/ReceivedNetworkMessage.h"
#include "utils/IoUtils.h"
#include "utils/RenderSettingsParameters.h"

using namespace Kestal::Nubrix;
using namespace Kestal::Nubrix::TeamRender;
using namespace Kestal::Nubrix::TeamRender::ArbitratedProtocol;

namespace {

// Each played result holds 3 passes, so a job of 4 * DUMP_PASSES = 12 needs four of them.
constexpr int SIZE = 16, DUMP_PASSES = 3;

// Sends the same result whenever it is asked.
class PlayedClient : public NetRenderService, public C4DThread {
 public:
  PlayedClient(char const* name, std::string const& result)
      : machine(*NetLoopback::Get().AddPlayed(name)), result(result) {
    // Returning false tells the sender that the message was not taken.
    machine.onMessage = [this](BaseContainer const& message) {
      // The exchange swallows a single message and resets itself; a deaf client never gets that
      // far and keeps the flag.
      if (isDeaf || missesNext.exchange(false) || message.GetId() != VideoPostType::Renderer) return false;
      bool const isFinished = message.GetBool(IS_FINISHED), isWanted = message.GetInt32(REQUEST) == DATA_WANTED;
      // Wishes are joined, not replaced: an END that comes before Main has looked does not wipe
      // out a DATA. Two requests for data in that time become one.
      mWishes |= (isWanted ? DATA : 0) | (isFinished ? END : 0);
      return true;
    };
  }
  // Waits for the thread, which uses the members until it returns.
  ~PlayedClient() override { End(true); }
  // Valid only after Main has filled mJob, which it does before its first message.
  RenderJob* GetActive() override { return &*mJob; }
  Int32 SendData(C4DUuid const&, NetRenderBuffer const& out, NetRenderBuffer& answer, BaseThread*) override {
    NetRenderBuffer sent = out;
    return machine.Send(&sent, &answer);
  }

  void Main() override {
    RenderJob* running = nullptr;
    while (!running && !TestBreak()) running = GetGlobalNetRenderService()->GetActive();
    if (!running) return;
    // Made anew at each start, since the storm ends and restarts clients. A stranger gets a random
    // job id, so its messages belong to no job the server knows.
    mJob.emplace(isOfOtherJob ? C4DUuid::Create() : running->GetUuid(), running->GetServerUuid(), this, true);
    // A restarted client counts its results from 1 again and forgets what was asked of its former
    // run.
    mNumber = mWishes = 0;
    while (!TestBreak() && !send(HELLO)) GeSleep(5);
    while (!TestBreak()) {
      // Takes all wishes in one step; one that arrives right after this stays for the next round.
      int const wishes = mWishes.exchange(0);
      if (wishes & DATA) {
        // A failed result is not repeated here. The client pings until the server answers and then
        // waits to be asked again, so `accepted` counts results whose answer came back.
        if (send(RESULT))
          ++accepted;
        else
          while (!TestBreak() && !send(PING)) GeSleep(5);
      }
      // Checked after DATA, so a request with both wishes still gets its last result before the
      // thread ends.
      if (wishes & END) return;
      GeSleep(5);
    }
  }

  LoopbackMachine& machine;
  std::string const result;
  int packetSize = 0;
  bool isOfOtherJob = false;
  std::atomic<bool> isDeaf{false}, missesNext{false};
  std::atomic<int> accepted{0}, seed{0};

 private:
  enum Wish { DATA = 1, END = 2 };

  bool send(int kind) {
    NetworkMessageData message(*mJob, PROTOCOL_VERSION);
    message.metadata()->SetId(kind);
    if (kind == RESULT) {
      message.metadata()->SetInt32(RESULT_NUMBER, ++mNumber);
      message.metadata()->SetUInt64(PASSES, 1'000'000'000'000'000'000);  // nobody must believe it
      std::ranges::copy(result, message.writeBinaryData(Int64(result.size()), packetSize));
    }
    NetworkTransferInfo info;
    // Equal bounds keep the packet size fixed, so a test decides into how many messages a result
    // is split.
    info.minPacketSize = info.maxPacketSize = packetSize;
    Kestal::Expected<BaseContainer> const answer = message.sendToServer(info, this, PROTOCOL_VERSION);
    // Stays 0 until the server has answered HELLO, so a test can also use it to see that the
    // client is known.
    if (answer && kind == HELLO) seed = answer->GetInt32(SEED);
    return bool(answer);
  }

  std::optional<RenderJob> mJob;
  std::atomic<int> mWishes{0};
  int mNumber = 0;
};

// SetUp renders the scene once without clients and keeps both its pixels and a dump of its
// samples. The played clients all send this dump. Adding the same samples again leaves their mean
// as it is, so the server's picture must equal `expected` however many results it takes and
// whoever sends them.
class ArbitratingServer : public JobTest {
 protected:
  // A render of this machine alone is what the clients send.
  void SetUp() override {
    JobTest::SetUp();
    openScene(DUMP_PASSES);
    AutoAlloc<MultipassBitmap> alone(SIZE, SIZE, ColourMode::RgbaFloat);
    // The dump is taken when the frame is done, while the session still has its frame buffer.
    renderWatched(alone, Phase::FrameDone, [&](RenderSession& session) {
      Kestal::Io::MemoryOutputStream stream;
      EXPECT_TRUE(session.core->getFrameBuffer().dump({{0, 0}, {SIZE, SIZE}}, stream));
      result.assign(static_cast<char const*>(stream.getData()), size_t(stream.getWrittenLength()));
    });
    expected = read(alone);
    // Red of the middle pixel: 4 * (8 * 16 + 8) = 544. Were the scene black, an empty picture
    // would pass every comparison.
    ASSERT_GT(expected[4 * (SIZE / 2 * SIZE + SIZE / 2)], 0.01f);
  }
  void openScene(int passes) {
    using namespace RenderParameters;
    open(R"({ "type": 5103, "id": "cam", "pos": [0, 0, -500] }, { "type": 5159 },
            { "type": 1032104, "pos": [200, 300, -600], "params": { "6125": 100 } })",
         passes);
    // Mode 2 takes the interval from the settings, where mode 3 would use 5000 ms whatever they
    // say.
    getVideoPost()->SetParameter(DescID(TeamRenderMode), GeData(2));
    getVideoPost()->SetParameter(DescID(TeamRenderInterval), GeData(0));
  }
  static std::vector<Float32> read(MultipassBitmap* picture) {
    std::vector<Float32> pixels(4 * SIZE * SIZE);
    // Four floats a pixel: row 2 starts at 4 * 16 * 2 = 128.
    for (int y = 0; y < SIZE; ++y) picture->GetLine(0, y, SIZE, &pixels[size_t(4 * SIZE * y)]);
    return pixels;
  }
  // The reference stays valid when more clients are added, as the vector holds pointers. Tests set
  // the plain fields through it before start(), because the threads read them afterwards.
  PlayedClient& add(char const* name) { return *clients.emplace_back(std::make_unique<PlayedClient>(name, result)); }
  PlayedClient& add(char const* name, std::string const& other) {
    return *clients.emplace_back(std::make_unique<PlayedClient>(name, other));
  }
  void start(int passes) {
    using namespace RenderSettingsParameter;
    openScene(passes);
    // Has to follow openScene, which opens the document that these settings belong to.
    BaseContainer& settings = *document->GetActiveRenderData()->GetDataInstance();
    settings.SetBool(SavesImage, true);
    settings.SetFilename(ImageFile, saved);
    settings.SetInt32(ImageFormat, PNG);
    job.Start();
    for (auto const& client : clients) client->Start();
  }
  bool waitFor(std::function<bool()> const& isTrue) { return host->PumpUntil(isTrue, 60000); }
  // Checks both ways out of the job: the host's bitmap in floats, and the saved file.
  void expectThePicture() {
    EXPECT_TRUE(bitmap->GetProfile()) << "formats for light are converted from it";
    std::vector<Float32> const pixels = read(bitmap);
    for (size_t i = 0; i < pixels.size(); ++i) ASSERT_NEAR(pixels[i], expected[i], 1e-4f) << i;
    AutoAlloc<BaseBitmap> file;
    ASSERT_EQ(file->Init(saved), 1);
    for (Int32 i = 0; i < SIZE * SIZE; ++i) {
      Int32 red, green, blue;
      file->GetPixel(i % SIZE, i / SIZE, red, green, blue);
      // The file has 8 bits a channel, so values above 1 are cut off there and one step is 1/255,
      // about 0.004. The tolerance covers two steps. Red stands for all channels.
      ASSERT_NEAR(Float32(red) / 255, std::min(expected[size_t(4 * i)], 1.f), 0.01f) << i;
    }
  }
  void TearDown() override {
    // The job goes first, then the clients' destructors wait for their threads, and the base class
    // cleans up when nobody renders or sends any more.
    job.End(true);
    clients.clear();
    JobTest::TearDown();
  }

  static constexpr Int32 PNG = 9001;
  Filename const saved{(folder / "picture.png").c_str()};
  std::string result;
  std::vector<Float32> expected;
  std::vector<std::unique_ptr<PlayedClient>> clients;
};

}

TEST_F(ArbitratingServer, AddsUpWhatItAskedForUntilThereIsEnough) {
  add("Anna").packetSize = 4096;
  add("Ben").machine.LoseAnswers(2);  // what is sent again counts once
  // 12 passes at 3 a result make exactly four, whoever sends them. If the server believed the
  // PASSES in the metadata, the first result would end the job.
  start(4 * DUMP_PASSES);
  ASSERT_TRUE(waitFor([&] { return !job.IsRunning(); }));
  EXPECT_EQ(job.result, RenderResult::Ok);
  expectThePicture();
  EXPECT_GE(clients[0]->accepted, 1);
  EXPECT_GE(clients[1]->accepted, 1);
  EXPECT_EQ(clients[0]->accepted + clients[1]->accepted, 4);
  EXPECT_NE(clients[0]->seed, clients[1]->seed) << "they would add up the same noise";
}

// Those who lie, don't listen or leave change nothing for the others.
TEST_F(ArbitratingServer, GetsItsPictureFromTheHonest) {
  add("Anna");
  add("Deaf").isDeaf = true;
  add("Noise", std::string(5000, 'x'));
  // Starts like a proper dump and breaks off in the middle.
  add("Half", result.substr(0, result.size() / 2));
  // 40 MiB in packets of 1 MiB, so the server can refuse it on the way; the next client sends the
  // same with the default packet size.
  add("Endless", std::string(40 << 20, 'x')).packetSize = 1 << 20;
  add("Bulk", std::string(40 << 20, 'x'));
  add("Gone").machine.Disconnect();
  add("Stranger").isOfOtherJob = true;
  start(4 * DUMP_PASSES);
  ASSERT_TRUE(waitFor([&] { return !job.IsRunning(); }));
  EXPECT_EQ(job.result, RenderResult::Ok);
  // All four results that the 12 passes need come from Anna, so nothing of the others was counted.
  EXPECT_EQ(clients[0]->accepted, 4);
  EXPECT_LT(clients[4]->machine.GetSentBytes(), 40 << 20) << "the server took more than a picture can have";
  expectThePicture();
}

TEST_F(ArbitratingServer, AStopBringsInWhatClientsStillHave) {
  add("Anna");
  add("Ben");
  // Without a pass limit, so that nothing but the stop below ends the job.
  start(0);
  ASSERT_TRUE(waitFor([&] { return clients[0]->accepted > 0 && clients[1]->accepted > 0; }));
  int const before[] = {clients[0]->accepted, clients[1]->accepted};
  // Anna does not hear the next message. She must still deliver once more and end, so the server
  // has to tell her again.
  clients[0]->missesNext = true;
  getSession()->tryStopRender(false);
  ASSERT_TRUE(waitFor([&] { return !job.IsRunning(); }));
  for (int i = 0; i < 2; ++i) {
    EXPECT_GT(clients[i]->accepted, before[i]);
    // Main leaves its loop by itself only on END, so a thread that has stopped was told.
    EXPECT_FALSE(clients[i]->IsRunning()) << "it was not told that the job ends";
  }
  expectThePicture();
}

// The job ends before the host's picture is updated for the first time.
TEST_F(ArbitratingServer, SavesWhatCameLast) {
  add("Anna");
  start(DUMP_PASSES);
  ASSERT_TRUE(waitFor([&] { return !job.IsRunning(); }));
  expectThePicture();
}

TEST_F(ArbitratingServer, LeavesAFormerPictureWhenNobodyRenderedANewOne) {
  // It says HELLO but never hears a request, so the job has a client and no result.
  add("Deaf").isDeaf = true;
  WriteWholeFile(saved, "former", 6);
  start(0);
  ASSERT_TRUE(waitFor([&] { return clients[0]->seed != 0; }));
  job.End(false);
  ASSERT_TRUE(waitFor([&] { return !job.IsRunning(); }));
  // A PNG is longer than this: its signature alone takes 8 bytes.
  EXPECT_EQ(std::filesystem::file_size(saved.GetString().ToUtf8()), 6u);
}

// Sends fail, answers are lost, clients are slow, cut off and started anew.
TEST_F(ArbitratingServer, ComesToItsPictureThroughAStorm) {
  for (char const* name : {"A", "B", "C", "D", "E", "F", "G", "H"}) add(name).packetSize = 4096;
  // 45 passes, that is 15 results, so the job lasts long enough to meet many of the faults.
  start(15 * DUMP_PASSES);
  // The fixed seed repeats the order of faults from run to run, though not the moment at which
  // they hit.
  Kestal::Xorshift64StarRng rng(5);
  uint64_t merged = 0;
  ASSERT_TRUE(waitFor([&] {
    // The condition is also the storm: each time it is polled, it waits 50 ms and rolls for one
    // client.
    GeSleep(50);
    PlayedClient& client = *clients[rng.next() % clients.size()];
    // Of 20 outcomes six do harm, three reconnect and eleven do nothing. Reconnecting is three
    // times as likely as disconnecting, so clients do not stay away for good.
    switch (rng.next() % 20) {
      case 0:
        client.machine.FailSends(NetResult::NetworkFailure, Int32(rng.next() % 6));
        break;
      case 1:
        client.machine.FailSends(NetResult::CommunicationFailure);
        break;
      case 2:
        client.machine.LoseAnswers(Int32(rng.next() % 6));
        break;
      case 3:
        client.machine.Delay(Int32(rng.next() % 100));
        break;
      case 4:
        client.machine.Disconnect();
        break;
      case 5:
        // Waits until the thread has ended; the new run then says HELLO again and numbers its
        // results from 1.
        client.End(true);
        client.Start();
        break;
      case 6:
      case 7:
      case 8:
        client.machine.Reconnect();
    }
    if (auto const core = getSession()->getCore(); core && job.IsRunning()) {
      uint64_t const now = core->getStats().getPassCount();
      // Whatever is lost or repeated, passes once merged must not vanish.
      EXPECT_GE(now, merged);
      merged = now;
    }
    return !job.IsRunning();
  }));
  EXPECT_EQ(job.result, RenderResult::Ok);
  expectThePicture();
}

// The client in this process renders a document and a session of its own; the server speaks to it without the network.
TEST_F(ArbitratingServer, RendersOnItsOwnMachineToo) {
  LoopbackMachine* const here = NetLoopback::Get().AddLocal("Here");
  // No client is played here, so all 200 passes have to come from the local machine.
  start(200);
  ASSERT_TRUE(waitFor([&] { return !job.IsRunning(); }));
  EXPECT_EQ(job.result, RenderResult::Ok);
  EXPECT_GT(here->GetSentBytes(), 0);
  std::vector<Float32> const pixels = read(bitmap);
  auto const sum = [](std::vector<Float32> const& of) { return std::accumulate(of.begin(), of.end(), 0.0); };
  // Its noise is not that of the dump, so single pixels differ. The sums over the picture must
  // agree within 2%.
  EXPECT_NEAR(sum(pixels) / sum(expected), 1, 0.02);
}
