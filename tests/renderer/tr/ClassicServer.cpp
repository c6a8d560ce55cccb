// The server that gathers bands, with clients that the test plays.
#include <set>

#include "cinema/HyperFile.h"
#include "nubrixcore/SettingIds.h"
#include "nubrixcore/src/frame/FrameStore.h"
#include "renderer/RenderParameters.h"
#include "renderer/tr/JobTest.h"
#include "renderer/tr/NetworkData.h"
#include "renderer/tr/ServerCall.h"
#include "renderer/tr/TeamRenderHandler.h"
#include "renderer/utils/SynchronizedSettings.h"

using namespace Kestal::Nubrix;
using namespace Kestal::Nubrix::TeamRender;
using namespace Kestal::Nubrix::TeamRender::ClassicProtocol;

namespace {

// 64 rows are enough for more than two bands at the smallest packet size, which the test of
// complete pictures needs.
constexpr int SIZE = 64, PASSES = 10;

// One job runs from the first message to the end of the test. Its picture has several bands.
class TeamRenderTest : public JobTest {
 protected:
  explicit TeamRenderTest(int passes = PASSES) : JobTest(SIZE), mPasses(passes) {}
  void SetUp() override {
    RenderTest::SetUp();
    client = NetLoopback::Get().AddPlayed("Anna");
    // The exposure changes from 0 to 3 within a second.
    open(R"({ "type": 5103, "id": "cam",
              "tags": [{ "type": 1032177, "params": { "9091": 1 }, "keys": { "9041": [[0, 0], [30, 3]] } }] })",
         mPasses);
    // One limit always holds: with passes there is no time limit, and without them the render ends
    // after 3 seconds.
    getVideoPost()->SetParameter(DescID(RenderParameters::TimeLimit), GeData(BaseTime(mPasses ? 0 : 3)));
    getVideoPost()->SetParameter(DescID(RenderParameters::TeamRenderMode), GeData(0));
    getVideoPost()->SetParameter(DescID(RenderParameters::TeamRenderPacketSize), GeData(0.));  // the smallest
    // The end of the exposure curve, where its value is 3; the last test of this fixture looks for
    // it.
    document->SetTime(BaseTime(1));
    // The job already runs when a test begins, but may not take messages yet; send() bridges that
    // time.
    job.Start();
  }

  // The answer; no status: it was refused. Repeated until the server has begun.
  BaseContainer send(int kind, BaseContainer values = {}, std::string_view data = {}) {
    NetworkData message;
    message.metadata = values;
    // After the assignment, which would overwrite it with the id of `values`.
    message.metadata.SetId(kind);
    if (!data.empty()) message.block = {data.data(), int64_t(data.size())};
    Int32 result = NetResult::CommunicationFailure;
    // Only a communication failure is tried again, as it is what a server that has not begun
    // returns. Another failure, or the end of the job, leads to the empty answer.
    while (job.IsRunning() && result == NetResult::CommunicationFailure && kind != 0) {
      RenderJob* const running = GetGlobalNetRenderService()->GetActive();
      if (!running) continue;
      SentBuffer out(*running), answer(*running);
      EXPECT_TRUE(message.store(out));
      result = client->Send(&out, &answer);
      if (result == NetResult::Delivered) return NetworkData(answer).metadata;
    }
    return {};
  }
  // A band with ten samples in each pixel, and the passes that its client has not told yet.
  static std::string makeBand(int chunk, int newPasses) {
    Stats stats;
    FrameStore store("", stats);
    FrameRegion const all{{0, 0}, {SIZE, SIZE}};
    store.setSizeAndRegion(all.max, all);
    for (int i = 0; i < SIZE * SIZE; ++i) (*store.getLayout()->sums)[i] = {10, 10, 5, 5};
    stats.setValue(StatId::Passes, newPasses);
    std::string band;
    int const rows = Chunks(SIZE, SIZE, 0, 0).rowsPerChunk;
    // The store asks for memory once it knows the size and writes there, so the string must not be
    // resized after that. Chunk 2 covers the rows from 2 * rows up to, but without, 3 * rows.
    EXPECT_TRUE(store.take({{0, chunk * rows}, {SIZE, (chunk + 1) * rows}}, [&](int64_t size) {
      band.resize(size_t(size));
      return reinterpret_cast<uint8_t*>(band.data());
    }));
    return band;
  }
  // The rate is only claimed, not measured, so a test can play a fast or a slow line without
  // waiting.
  BaseContainer sendBand(int chunk, int newPasses, bool isFinal, int bytesPerSecond) {
    BaseContainer values = with(CHUNK, chunk);
    values.SetBool(IS_FINAL, isFinal);
    values.SetInt32(TRANSFER_RATE, bytesPerSecond);
    return send(RESULT, values, makeBand(chunk, newPasses));
  }
  static BaseContainer with(int id, int value) {
    BaseContainer values;
    values.SetInt32(id, value);
    return values;
  }

  LoopbackMachine* client = nullptr;

 private:
  int const mPasses;
};

// Has no pass limit, so its job ends by time.
class TimedTeamRender : public TeamRenderTest {
 protected:
  TimedTeamRender() : TeamRenderTest(0) {}
};

}

TEST_F(TeamRenderTest, AServerAcceptsWhatItUnderstands) {
  BaseContainer const hello = send(HELLO, with(VERSION, LEGACY_PROTOCOL_VERSION));
  // The default of -1 keeps an answer without a status from passing for ACCEPTED.
  EXPECT_EQ(hello.GetInt32(STATUS, -1), ACCEPTED);
  EXPECT_NE(hello.GetInt32(SEED), send(HELLO, with(VERSION, 1)).GetInt32(SEED));  // machines must not add up one noise
  BaseContainer const newer = send(HELLO, with(VERSION, LEGACY_PROTOCOL_VERSION + 1));
  EXPECT_EQ(newer.GetInt32(STATUS), UNSUPPORTED_VERSION);
  // The refusal names the server's own version, so that the client can tell what is expected.
  EXPECT_EQ(newer.GetInt32(SERVER_VERSION), LEGACY_PROTOCOL_VERSION);
  EXPECT_EQ(send(77).GetInt32(STATUS), NOT_USABLE);
  EXPECT_EQ(send(RESULT).GetInt32(STATUS), NOT_USABLE);
  EXPECT_EQ(send(RESULT, {}, "no picture").GetInt32(STATUS), NOT_USABLE);
  std::string const band = makeBand(0, 1);
  // One below the first band, one behind the last, and the largest number, which would overflow if
  // it were multiplied by the rows of a band.
  for (int const chunk : {-1, Chunks(SIZE, SIZE, 0, 0).count, INT32_MAX})
    EXPECT_EQ(send(RESULT, with(CHUNK, chunk), band).GetInt32(STATUS), NOT_USABLE) << chunk;
  // The same band with a valid number is taken, so the refusals above were due to the number
  // alone.
  EXPECT_EQ(send(RESULT, with(CHUNK, 0), band).GetInt32(STATUS, -1), ACCEPTED);
}

// All passes are rendered, but known of one band only. Who sends fast stops and brings the rest; over a slow line it
// goes on rendering.
TEST_F(TeamRenderTest, APictureIsCompleteWhenEachBandHasItsPasses) {
  constexpr int FAST = 1 << 30, SLOW = 1;
  int const count = Chunks(SIZE, SIZE, 0, 0).count;
  // Fewer bands would never reach i > 1, where the client is told to finish.
  ASSERT_GT(count, 2);
  BaseContainer answer = send(HELLO, with(VERSION, LEGACY_PROTOCOL_VERSION));
  std::set<int> sent;
  for (int i = 0; i < count; ++i) {
    EXPECT_FALSE(answer.GetBool(IS_COMPLETE)) << i;
    int const next = answer.GetInt32(NEXT_CHUNK, -1);
    EXPECT_TRUE(sent.insert(next).second) << next;
    bool const isFinal = answer.GetBool(IS_FINISHED);
    // The answer to HELLO and the one to the slow band let the client go on; from the first fast
    // band on it is to finish.
    EXPECT_EQ(isFinal, i > 1);
    // The first band tells all 10 passes and the others 0, since the same passes are not told
    // twice. The picture is complete only when the last band has come.
    answer = sendBand(next, i == 0 ? PASSES : 0, isFinal, i == 0 ? SLOW : FAST);
    EXPECT_EQ(answer.GetBool(IS_AWAITED), i == 0);
  }
  EXPECT_TRUE(answer.GetBool(IS_COMPLETE));
  ASSERT_TRUE(host->PumpUntil([&] { return !job.IsRunning(); }, 60000));
  EXPECT_EQ(job.result, RenderResult::Ok);
}

TEST_F(TimedTeamRender, NobodyWaitsForAMachineThatHasDied) {
  ASSERT_EQ(send(HELLO, with(VERSION, LEGACY_PROTOCOL_VERSION)).GetInt32(STATUS, -1), ACCEPTED);
  ASSERT_EQ(sendBand(0, 1, false, 1 << 30).GetInt32(STATUS, -1), ACCEPTED);
  // The machine leaves with one band delivered and the others missing; the job must still end in
  // good order.
  client->SetJobCommand(JobCommand::Idle);
  ASSERT_TRUE(host->PumpUntil([&] { return !job.IsRunning(); }, 60000));
  EXPECT_EQ(job.result, RenderResult::Ok);
}

// Others are heard all the same.
TEST_F(TeamRenderTest, AServerNoLongerReadsWhatALiarSends) {
  for (int i = 0; i < 6; ++i) ASSERT_EQ(send(RESULT, {}, "no picture").GetInt32(STATUS), NOT_USABLE);
  RenderJob* const running = GetGlobalNetRenderService()->GetActive();
  SentBuffer out(*running), answer(*running);
  NetworkData ping;
  ping.metadata.SetId(RESULT);
  ASSERT_TRUE(ping.store(out));
  // Sent directly, because send() would repeat a communication failure for as long as the job
  // runs.
  EXPECT_EQ(client->Send(&out, &answer), NetResult::CommunicationFailure);
  // send() uses whatever `client` points to, so from here on it speaks for a second machine.
  client = NetLoopback::Get().AddPlayed("Ben");
  EXPECT_EQ(send(HELLO, with(VERSION, LEGACY_PROTOCOL_VERSION)).GetInt32(STATUS, -1), ACCEPTED);
}

// Else the first one to come could spoil the picture. The server brings its own document to the frame's time.
TEST_F(TeamRenderTest, ClientsDoNotChangeWhatTheDocumentSays) {
  BaseContainer look, hello = with(VERSION, LEGACY_PROTOCOL_VERSION);
  look.SetFloat(Setting::Exposure, 7);
  hello.SetContainer(POST_PROCESSING, look);
  ASSERT_EQ(send(HELLO, hello).GetInt32(STATUS, -1), ACCEPTED);
  // The client said 7; the document's curve says 3 at this time.
  EXPECT_EQ(getSession()->settings->get(Setting::Exposure).toFloat(), 3);
}

// The values of the settings page, by mode.
TEST(TeamRenderSettings, OnlyManualModesTakeTheUsersValues) {
  struct {
    int mode, seconds;
    double mebibytes;
    bool arbitrated, automatic;
    // Milliseconds and bytes. Mode 3 ignores the user's values; 0.5 MiB become 1 << 19 bytes. In
    // the last case 3,000,000 s would be 3,000,000,000 ms, more than an Int32 holds, so both
    // values stop at INT32_MAX.
    int interval, packet;
  } constexpr CASES[] = {{3, 1, 8, true, true, 5000, 64 << 20},
                         {2, 1, 8, true, false, 1000, 8 << 20},
                         {7, 2, 0.5, false, false, 2000, 1 << 19},
                         {0, 3'000'000, 1e9, false, false, INT32_MAX, INT32_MAX}};
  for (auto const& [mode, seconds, mebibytes, arbitrated, automatic, interval, packet] : CASES) {
    SCOPED_TRACE(mode);
    BaseContainer values;
    values.SetInt32(RenderParameters::TeamRenderMode, mode);
    values.SetInt32(RenderParameters::TeamRenderInterval, seconds);
    values.SetFloat(RenderParameters::TeamRenderPacketSize, mebibytes);
    TrSettings const settings = TeamRenderHandler::loadSettings(values);
    EXPECT_EQ(settings.arbitrated, arbitrated);
    EXPECT_EQ(settings.automatic, automatic);
    EXPECT_EQ(settings.syncInterval, interval);
    EXPECT_EQ(settings.packetSize, packet);
  }
}
