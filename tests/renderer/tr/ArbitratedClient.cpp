// A client of the protocol in which the server asks for results; the test is the server.
#include <limits>
#include <mutex>

#include "cinema/Memory.h"
#include "renderer/tr/ClientTest.h"
#include "renderer/tr/NetworkMessageData.h"
#include "renderer/tr/ReceivedResult.h"
#include "renderer/tr/TeamRenderHandler.h"

using namespace Kestal::Nubrix;
using namespace Kestal::Nubrix::TeamRender;
using namespace Kestal::Nubrix::TeamRender::ArbitratedProtocol;

namespace {

// The test drives the client from both sides: tell() hands it a server's request directly, and
// SendData takes what it sends. Results gather in `result`, hasResult() says when one is whole,
// and mergeResult() moves it into the picture so that its passes can be counted.
class ArbitratedClient : public ClientTest {
 protected:
  void SetUp() override {
    ClientTest::SetUp();
    // Mode 3 is the arbitrated mode that also chooses interval and packet size by itself.
    getVideoPost()->SetParameter(DescID(RenderParameters::TeamRenderMode), GeData(3));
    // Both limits are easy to reach; the first test checks that the client renders on all the
    // same.
    getVideoPost()->SetParameter(DescID(RenderParameters::NoiseLimit), GeData(100.));
    getVideoPost()->SetParameter(DescID(RenderParameters::TimeLimit), GeData(1));
  }

  Int32 SendData(C4DUuid const&, NetRenderBuffer const& out, NetRenderBuffer& answer, BaseThread*) override {
    ReceivedNetworkMessage const message(out);
    // Counts down for results alone, so HELLO gets through. With 5, five results fail and the
    // sixth, which finds 0, is taken.
    if (message.metadata()->GetId() == RESULT && failures-- > 0) return NetResult::NetworkFailure;
    BaseContainer values;
    if (message.metadata()->GetId() == HELLO) values.SetBool(IS_FINISHED, isFinished);
    if (message.metadata()->GetId() == RESULT) {
      std::lock_guard const guard(lock);
      result.append(message, 1 << 30);
      // Replaced, not added: the client reports its total so far, while each result holds just the
      // passes since the one before.
      passes = int(message.metadata()->GetUInt64(PASSES));
    }
    message.setResponse(answer, AckResult::Accepted, values, {});
    return NetResult::Delivered;
  }
  bool hasResult() {
    std::lock_guard const guard(lock);
    return result.isComplete();
  }
  // Its passes.
  uint64_t mergeResult() {
    std::lock_guard const guard(lock);
    auto const merged = result.take().accumulateTo(gathered->getFrameBuffer());
    // From here hasResult() must be false until another result has come; the first test relies on
    // it.
    result.noteMerged();
    EXPECT_TRUE(merged);
    return merged ? merged->stats.passes : 0;
  }
  // False as long as no client takes the message, so tests repeat it within waitFor until the
  // render has begun.
  static bool tell(int request, bool end) {
    BaseContainer message(VideoPostType::Renderer);
    message.SetInt32(REQUEST, request);
    message.SetBool(IS_FINISHED, end);
    return TeamRenderHandler::handleClientMessage(message);
  }

  std::mutex lock;  // guards the result
  ReceivedResult result;
  std::atomic<int> passes{0}, failures{0};
  // Not atomic, so it must be set before the client starts.
  bool isFinished = false;
};

}

TEST_F(ArbitratedClient, SendsWhatItHasWheneverItIsAskedAndAtTheEnd) {
  client.Start();
  ASSERT_TRUE(waitFor([] { return tell(DATA_WANTED, false); }));
  ASSERT_TRUE(waitFor([&] { return hasResult(); }));
  int const first = passes;
  EXPECT_GT(first, 0);
  uint64_t merged = mergeResult();
  EXPECT_TRUE(tell(1, false));  // asks for nothing
  EXPECT_FALSE(waitFor([&] { return hasResult(); }, 500));
  EXPECT_TRUE(client.IsRunning()) << "its own limits must not end it";

  EXPECT_TRUE(tell(DATA_WANTED, true));
  ASSERT_TRUE(waitFor([&] { return !client.IsRunning(); }));
  EXPECT_TRUE(hasResult());
  EXPECT_GE(passes, first);
  // If the first result had 10 passes and the client reports 25 at the end, this one must bring
  // 15.
  merged += mergeResult();
  EXPECT_EQ(merged, uint64_t(passes)) << "each pass arrives once";
}

// Longer than a message is sent again by itself.
TEST_F(ArbitratedClient, LosesNothingWhenTheNetworkFailsForSomeTime) {
  client.Start();
  failures = 5;
  ASSERT_TRUE(waitFor([] { return tell(DATA_WANTED, false); }));
  // Stops at 1, not 0: the next result still fails, so none can have arrived when hasResult() is
  // checked.
  ASSERT_TRUE(waitFor([&] { return failures <= 1; }));
  EXPECT_FALSE(hasResult());
  failures = 5;
  tell(DATA_WANTED, true);
  ASSERT_TRUE(waitFor([&] { return !client.IsRunning(); }));
  ASSERT_TRUE(hasResult());
  EXPECT_EQ(mergeResult(), uint64_t(passes));
}

TEST_F(ArbitratedClient, EndsAtOnceWhenTheServerHasAll) {
  // Reaches the client with the answer to HELLO, before it has anything to send.
  isFinished = true;
  client.Start();
  ASSERT_TRUE(waitFor([&] { return !client.IsRunning(); }));
  EXPECT_FALSE(hasResult());
}

// The samples stay where they are until there is room for them.
TEST_F(ArbitratedClient, LosesNothingWhenThereIsNoMemoryForItsResult) {
  client.Start();
  // Memory may fail only once the client listens, or the render might not even start.
  ASSERT_TRUE(waitFor([] { return tell(NOTHING_WANTED, false); }));
  HostFailAllocation(0, std::numeric_limits<Int32>::max());
  tell(DATA_WANTED, false);
  std::string lines;
  bool const isTold = waitFor([&] {
    for (std::string const& line : takeLines()) lines += line;
    return lines.find("cannot be sent to the server") != lines.npos;
  });
  // Lifted before the assertion, which may leave the test and would take the failure along into
  // TearDown.
  HostFailAllocation(0, 0);
  ASSERT_TRUE(isTold) << lines;
  EXPECT_FALSE(hasResult());

  // Counted before the second request. Passes may be added meanwhile, but none of these may be
  // missing.
  int const rendered = int(getSession()->core->getStats().getPassCount());
  tell(DATA_WANTED, false);
  ASSERT_TRUE(waitFor([&] { return hasResult(); }));
  EXPECT_GE(passes, rendered);
}
