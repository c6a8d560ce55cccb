#pragma once

#include <memory>

#include "foundation/Random.h"
#include "kestal/Timer.h"
#include "nubrixcore/FrameBuffer.h"
#include "renderer/tr/ITrClient.h"
#include "renderer/tr/NetworkData.h"

namespace Kestal::Nubrix::TeamRender {

// Sends one band of its picture after the other, when it chooses. What has been sent is cleared, so that every band
// holds new samples only.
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
  int getPause() const;  // ms; the longer, the more has failed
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
  bool mIsFinishing = false;  // nothing is rendered any more, only sent
  bool mIsBroken = false;     // by the host
  bool mLacksRoom = false;    // for its results; the user knows
};

}
