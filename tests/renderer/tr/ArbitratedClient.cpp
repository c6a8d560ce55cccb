// A client of the protocol in which the server asks for results; the test is the server.
#include <filesystem>
#include <fstream>
#include <mutex>

#include "cinema/HostInfo.h"
#include "cinema/src/render/RenderRun.h"
#include "renderer/RenderParameters.h"
#include "renderer/RenderTest.h"
#include "renderer/tr/NetworkMessageData.h"
#include "renderer/tr/ReceivedResult.h"
#include "renderer/tr/TeamRenderHandler.h"

using namespace Kestal::Nubrix;
using namespace Kestal::Nubrix::TeamRender;
using namespace Kestal::Nubrix::TeamRender::ArbitratedProtocol;

namespace {

constexpr int SIZE = 64;

class ArbitratedClient : public RenderTest, public NetRenderService {
 protected:
  void SetUp() override {
    RenderTest::SetUp();
    open(R"({ "type": 5103, "id": "cam", "pos": [0, 0, -500] }, { "type": 5159 },
            { "type": 1032104, "pos": [200, 300, -600], "params": { "6125": 100 } })",
         2);
    getVideoPost()->SetParameter(DescID(RenderParameters::TeamRenderMode), GeData(3));
    SetGlobalNetRenderService(this);
  }
  void TearDown() override {
    client.End(true);
    SetGlobalNetRenderService(nullptr);
    RenderTest::TearDown();
  }

  RenderJob* GetActive() override { return &job; }
  Int32 SendData(C4DUuid const&, NetRenderBuffer const& out, NetRenderBuffer& answer, BaseThread*) override {
    ReceivedNetworkMessage const message(out);
    BaseContainer values;
    if (message.metadata()->GetId() == HELLO) values.SetBool(IS_FINISHED, isFinished);
    if (message.metadata()->GetId() == RESULT) {
      std::lock_guard const guard(lock);
      result.append(message, 1 << 30);
      passes = int(message.metadata()->GetUInt64(PASSES));
    }
    message.setResponse(answer, AckResult::Accepted, values, {});
    return NetResult::Delivered;
  }
  bool hasResult() {
    std::lock_guard const guard(lock);
    return result.isComplete();
  }
  static bool tell(int request, bool end) {
    BaseContainer message(VideoPostType::Renderer);
    message.SetInt32(REQUEST, request);
    message.SetBool(IS_FINISHED, end);
    return TeamRenderHandler::handleClientMessage(message);
  }
  bool waitFor(std::function<bool()> const& isTrue, int ms = 30000) { return host->PumpUntil(isTrue, ms); }

  class ClientThread : public C4DThread {
   public:
    explicit ClientThread(ArbitratedClient& test) : mTest(test) {}
    void Main() override {
      NetRenderContext context{true, &mTest};
      AutoAlloc<MultipassBitmap> bitmap(SIZE, SIZE, ColourMode::RgbaFloat);
      RenderRequest request;
      request.document = mTest.document;
      request.settings = mTest.document->GetActiveRenderData()->GetData();
      request.bitmap = bitmap;
      request.flags = RENDERFLAGS::ExternalRender | RENDERFLAGS::NoDocumentClone | RENDERFLAGS::NetworkRender;
      request.thread = this;
      request.net = &context;
      RenderRun::Run(std::move(request));
    }

   private:
    ArbitratedClient& mTest;
  };

  RenderJob job{C4DUuid::Create(), C4DUuid::Create(), this, true};
  ClientThread client{*this};
  std::mutex lock;  // guards the result
  ReceivedResult result;
  std::atomic<int> passes{0};
  bool isFinished = false;
};

}

TEST_F(ArbitratedClient, SendsWhatItHasWheneverItIsAskedAndAtTheEnd) {
  client.Start();
  ASSERT_TRUE(waitFor([] { return tell(DATA_WANTED, false); }));
  ASSERT_TRUE(waitFor([&] { return hasResult(); }));
  int const first = passes;
  EXPECT_GT(first, 0);
  {
    std::lock_guard const guard(lock);
    result.take();
  }
  EXPECT_TRUE(tell(1, false));  // asks for nothing
  EXPECT_FALSE(waitFor([&] { return hasResult(); }, 500));
  EXPECT_TRUE(client.IsRunning()) << "its own pass limit must not end it";

  EXPECT_TRUE(tell(DATA_WANTED, true));
  ASSERT_TRUE(waitFor([&] { return !client.IsRunning(); }));
  EXPECT_TRUE(hasResult());
  EXPECT_GE(passes, first);
}

TEST_F(ArbitratedClient, EndsAtOnceWhenTheServerHasAll) {
  isFinished = true;
  client.Start();
  ASSERT_TRUE(waitFor([&] { return !client.IsRunning(); }));
  EXPECT_FALSE(hasResult());
}

// No room for a large result: the samples stay where they are until there is some.
TEST_F(ArbitratedClient, LosesNothingWhenItCannotWriteItsResult) {
  namespace fs = std::filesystem;
  getVideoPost()->SetParameter(DescID(RenderParameters::TeamRenderMode), GeData(2));
  getVideoPost()->SetParameter(DescID(RenderParameters::TeamRenderPacketSize), GeData(0.));  // the smallest
  fs::path const folder = fs::path(GeGetStartupWritePath().GetString().ToUtf8()) / "nubrix" / "temp";
  fs::remove_all(folder);
  fs::create_directories(folder.parent_path());
  std::ofstream(folder) << "in the way";
  client.Start();
  ASSERT_TRUE(waitFor([] { return tell(DATA_WANTED, false); }));
  std::string lines;
  ASSERT_TRUE(waitFor([&] {
    for (std::string const& line : takeLines()) lines += line;
    return lines.find("cannot be sent to the server") != lines.npos;
  })) << lines;
  EXPECT_FALSE(hasResult());

  int const rendered = int(getSession()->core->getStats().getPassCount());
  fs::remove(folder);
  tell(DATA_WANTED, false);
  ASSERT_TRUE(waitFor([&] { return hasResult(); }));
  EXPECT_GE(passes, rendered);
}
