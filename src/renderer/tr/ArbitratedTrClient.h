#pragma once

#include <atomic>

#include "cinema/BaseContainer.h"
#include "foundation/Expected.h"
#include "kestal/Timer.h"
#include "nubrixcore/FrameBuffer.h"
#include "renderer/tr/ITrClient.h"
#include "renderer/tr/NetworkTransferInfo.h"

namespace Kestal::Nubrix::TeamRender {

// Renders, and sends its whole frame buffer whenever the server asks for it. What has been sent is cleared.
class ArbitratedTrClient : public ITrClient {
 public:
  ArbitratedTrClient();
  bool initialize(RenderSession&, TrSettings const&) override;
  void renderLoop(RenderSession&, BaseThread*) override;
  bool handleMessage(BaseContainer const&) override;

 private:
  bool renderUntilEnd(RenderSession&, BaseThread*);   // false: something cut it short
  bool sendData(IFrameBuffer&, Stats&, BaseThread*);  // false: the server cannot be reached now
  void sendPing(Stats&, BaseThread*);
  void handleServerResponse(Expected<BaseContainer> const&);
  void noteWishes(bool data, bool end);

  RenderJob* mJob = nullptr;
  NetworkTransferInfo mTransferInfo;
  int mPacketSize = 0;  // bytes
  enum Wish { Data = 1, End = 2 };
  std::atomic<int> mWishes{0};  // of the server; it may have both at once
  Timer mResponseTimeout, mPingTimer;
  int mResultCount = 0;
  int mShortages = 0;  // results without memory for them, in a row
};

}
