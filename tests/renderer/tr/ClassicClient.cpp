// A client that chooses itself when it sends; the test is the server.
#include "renderer/tr/ClientTest.h"
#include "renderer/tr/NetworkData.h"
#include "renderer/tr/ServerCall.h"

using namespace Kestal::Nubrix;
using namespace Kestal::Nubrix::TeamRender;
using namespace Kestal::Nubrix::TeamRender::ClassicProtocol;

namespace {

// SendData plays the server: it merges the band that arrives into `gathered` and names the next
// one in its answer. A band that comes must be the one last wanted. The client decides when to
// send, and ends after it was told that the job is finished.
class ClassicClient : public ClientTest {
 protected:
  void SetUp() override {
    ClientTest::SetUp();
    getVideoPost()->SetParameter(DescID(RenderParameters::TeamRenderMode), GeData(0));
    getVideoPost()->SetParameter(DescID(RenderParameters::TeamRenderPacketSize), GeData(0.));  // the smallest
  }

  // Every third result is lost on its way. The bands are wanted from the last to the first.
  Int32 SendData(C4DUuid const&, NetRenderBuffer const& out, NetRenderBuffer& answer, BaseThread*) override {
    constexpr int ENOUGH = 3;
    NetworkData const message(out);
    int const count = Chunks(SIZE, SIZE, getSession()->core->getFrameBuffer().getElementCount(), 0).count;
    if (message.metadata.GetId() == RESULT) {
      // Noted before a result can be lost, so at the end it is the client's count at its last
      // attempt.
      rendered = getSession()->core->getStats().getPassCount();
      EXPECT_EQ(message.metadata.GetInt32(CHUNK), wanted);
      // Leaves before `wanted` moves on, so the lost band is still the one expected next.
      if (++results % 3 == 0) return NetResult::NetworkFailure;
      auto const merged = gathered->getFrameBuffer().merge(message.block.bytes, message.block.size);
      EXPECT_TRUE(merged);
      // A band tells only passes that were not told before, so the plain sum is the client's
      // total.
      if (merged) passes += merged->stats.passes;
    }
    // With 4 bands 0 is followed by 3, 2, 1 and 0 again; adding count keeps the value from going
    // below zero.
    wanted = (wanted + count - 1) % count;
    NetworkData response;
    response.metadata.SetInt32(STATUS, ACCEPTED);
    response.metadata.SetInt32(SYNC_INTERVAL, 1);
    response.metadata.SetInt32(NEXT_CHUNK, wanted);
    // The third result is lost and gets no answer, so the client first hears this with the fourth.
    response.metadata.SetBool(IS_FINISHED, results >= ENOUGH);
    return response.store(answer) ? NetResult::Delivered : NetResult::OutOfMemory;
  }

  int results = 0, wanted = 0;
  uint64_t passes = 0, rendered = 0;
};

}

TEST_F(ClassicClient, SendsAllBandsAndEveryPassOnce) {
  client.Start();
  ASSERT_TRUE(waitFor([&] { return !client.IsRunning(); }));
  EXPECT_GT(passes, 0u);
  EXPECT_EQ(passes, rendered);
  for (int y = 0; y < SIZE; ++y) {
    // One row at a time. The wall fills the picture, so a row that is still 0 belongs to a band
    // that never came.
    PixelBlock const row = gathered->getFrameBuffer().readRegion(-1, 0, {{0, y}, {SIZE, y + 1}});
    EXPECT_GT(row.pixels[0], 0) << y;
    // The caller owns the pixels that readRegion returns.
    Kestal::kestalFree(row.pixels);
  }
}

// Another version may say more, before the data and behind them.
TEST(ClassicMessages, HoldTheirDataWhateverElseIsThere) {
  std::string const data = "a band";
  AutoAlloc<MemoryFileStruct> target;
  Filename memory;
  memory.SetMemoryWrite(target);
  AutoAlloc<HyperFile> file;
  file->Open(FourCC("nbrx"), memory, FILEOPEN::Write);
  file->WriteInt32(FourCC("meta"));
  file->WriteContainer(BaseContainer(RESULT));
  file->WriteInt32(FourCC("what"));
  file->WriteInt32(FourCC("data"));
  // The length, here 6, tells where the band ends, so what follows is not taken for a part of it.
  file->WriteInt32(Int32(data.size()));
  file->WriteArray(data.data(), 1, 1, Int64(data.size()));
  file->WriteInt32(FourCC("more"));
  file->WriteString("behind them");
  ASSERT_TRUE(file->Close());
  SentBuffer received(RenderJob(C4DUuid::Create(), C4DUuid::Create(), nullptr, true));
  Int64 size = 0;
  ASSERT_TRUE(target->Detach(received.data, size));
  received.size = Int32(size);

  NetworkData const message(received);
  EXPECT_EQ(message.metadata.GetId(), RESULT);
  EXPECT_EQ(std::string_view(static_cast<char const*>(message.block.bytes), size_t(message.block.size)), data);
}
