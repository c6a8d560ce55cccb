#pragma once

#include <memory>

#include "cinema/C4DThread.h"
#include "foundation/Random.h"
#include "kestal/Timer.h"
#include "nubrixcore/FrameBuffer.h"
#include "renderer/tr/ITrClient.h"
#include "renderer/tr/NetworkData.h"

namespace Kestal::Nubrix::TeamRender {

// Sends bands of its picture, when it chooses and in the order that suits the server. What has been sent is cleared, so
// that every band holds new samples only.
class TeamRenderClient : public ITrClient {
 public:
  bool initialize(RenderSession&, TrSettings const&) override;
  void renderLoop(RenderSession&, BaseThread*) override;
  bool handleMessage(BaseContainer const&) override { return true; }  // this server sends none

 private:
  MessageResult sayHello(RenderSession&);
  MessageResult sendMessageToServer(NetworkData const&);
  MessageResult handleResponse(NetworkData const& request, BaseContainer const& response, int64_t elapsed);
  int getNextDelay(int interval, int64_t elapsed);  // ms
  bool synchronize(IFrameBuffer&, Stats&);          // true: a band has been sent
  bool dumpChunk(IFrameBuffer&, NetworkData::Block&);
  void noteFailure(MessageResult);
  bool isBroken() const { return mThread && mThread->TestBreak(); }  // by the host
  int getPause() const;                                              // ms; the longer, the more has failed
  bool sentAllFinalChunks() const { return mFinalChunksSent >= mChunks.count; }

  int mProtocolVersion = LEGACY_PROTOCOL_VERSION;  // -1: the server's cannot be spoken
  ClassicProtocol::Chunks mChunks{0, 0, 0, 0};
  int mChunkIndex = 0, mFinalChunksSent = 0;
  struct Room {
    std::unique_ptr<uint8_t[]> bytes;
    int64_t size = 0;
  } mRoom;                // for one band after the other: fresh memory costs as much time as to fill it
  int mTransferRate = 0;  // bytes per second
  int mSyncInterval = 0;  // ms
  int mBackoff = 0;       // doubles with every failure
  Xorshift64StarRng mRng{0};
  uint32_t mSeed = 0;
  Timer mSyncTimer, mRetryTimer;
  BaseThread* mThread = nullptr;  // the render loop's
  bool mIsAwaited = false;        // with the next band
  bool mIsFinishing = false;      // nothing is rendered any more, only sent
  bool mLacksRoom = false;        // for its results; the user knows
};

}
