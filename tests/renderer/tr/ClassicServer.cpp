// The server that gathers bands, with clients that the test plays.
#include <cstring>

#include "cinema/HyperFile.h"
#include "nubrixcore/SettingIds.h"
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

// One job runs from the first message to the end of the test.
class TeamRenderTest : public JobTest {
 protected:
  void SetUp() override {
    RenderTest::SetUp();
    client = NetLoopback::Get().AddPlayed("Anna");
    // The exposure changes from 0 to 3 within a second.
    open(R"({ "type": 5103, "id": "cam",
              "tags": [{ "type": 1032177, "params": { "9091": 1 }, "keys": { "9041": [[0, 0], [30, 3]] } }] })",
         10);
    document->SetTime(BaseTime(1));
    job.Start();
  }

  // The answer; no status: it was refused. Repeated until the server has begun.
  BaseContainer send(int kind, BaseContainer values = {}, char const* data = nullptr) {
    NetworkData message;
    message.metadata = values;
    message.metadata.SetId(kind);
    if (data) message.block = {data, int64_t(std::strlen(data))};
    Int32 result = NetResult::CommunicationFailure;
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
  static BaseContainer with(int id, int value) {
    BaseContainer values;
    values.SetInt32(id, value);
    return values;
  }

  LoopbackMachine* client = nullptr;
};

}

TEST_F(TeamRenderTest, AServerAcceptsWhatItUnderstands) {
  BaseContainer const hello = send(HELLO, with(VERSION, LEGACY_PROTOCOL_VERSION));
  EXPECT_EQ(hello.GetInt32(STATUS, -1), ACCEPTED);
  EXPECT_NE(hello.GetInt32(SEED), send(HELLO, with(VERSION, 1)).GetInt32(SEED));  // machines must not add up one noise
  BaseContainer const newer = send(HELLO, with(VERSION, LEGACY_PROTOCOL_VERSION + 1));
  EXPECT_EQ(newer.GetInt32(STATUS), UNSUPPORTED_VERSION);
  EXPECT_EQ(newer.GetInt32(SERVER_VERSION), LEGACY_PROTOCOL_VERSION);
  EXPECT_EQ(send(77).GetInt32(STATUS), NOT_USABLE);
  EXPECT_EQ(send(RESULT).GetInt32(STATUS), NOT_USABLE);
  EXPECT_EQ(send(RESULT, {}, "no picture").GetInt32(STATUS), NOT_USABLE);
}

// Others are heard all the same.
TEST_F(TeamRenderTest, AServerNoLongerReadsWhatALiarSends) {
  for (int i = 0; i < 6; ++i) ASSERT_EQ(send(RESULT, {}, "no picture").GetInt32(STATUS), NOT_USABLE);
  RenderJob* const running = GetGlobalNetRenderService()->GetActive();
  SentBuffer out(*running), answer(*running);
  NetworkData ping;
  ping.metadata.SetId(RESULT);
  ASSERT_TRUE(ping.store(out));
  EXPECT_EQ(client->Send(&out, &answer), NetResult::CommunicationFailure);
  client = NetLoopback::Get().AddPlayed("Ben");
  EXPECT_EQ(send(HELLO, with(VERSION, LEGACY_PROTOCOL_VERSION)).GetInt32(STATUS, -1), ACCEPTED);
}

// Else the first one to come could spoil the picture. The server brings its own document to the frame's time.
TEST_F(TeamRenderTest, ClientsDoNotChangeWhatTheDocumentSays) {
  BaseContainer look, hello = with(VERSION, LEGACY_PROTOCOL_VERSION);
  look.SetFloat(Setting::Exposure, 7);
  hello.SetContainer(POST_PROCESSING, look);
  ASSERT_EQ(send(HELLO, hello).GetInt32(STATUS, -1), ACCEPTED);
  EXPECT_EQ(getSession()->settings->get(Setting::Exposure).toFloat(), 3);
}

// The values of the settings page, by mode.
TEST(TeamRenderSettings, OnlyManualModesTakeTheUsersValues) {
  struct {
    int mode, seconds;
    double mebibytes;
    bool arbitrated, automatic;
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
