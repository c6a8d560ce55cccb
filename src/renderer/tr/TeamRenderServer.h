#pragma once

#include <atomic>
#include <unordered_map>

#include "cinema/C4DThread.h"
#include "foundation/AutoPtr.h"
#include "foundation/Guarded.h"
#include "kestal/Timer.h"
#include "renderer/tr/ChunkPlan.h"
#include "renderer/tr/NetworkData.h"
#include "renderer/tr/ServerRenderingThread.h"

namespace Kestal::Nubrix::TeamRender {

// Adds up the bands that clients send when they choose, until each band has enough passes. Once all are rendered, it
// tells the clients to stop and to send what is still missing. Where that takes long they go on rendering meanwhile: so
// a slow line is in use until the end, and half of what they would have to send then is never needed. Nobody is waited
// for who has been silent for too long.
class TeamRenderServer : public ITrServer {
 public:
  ~TeamRenderServer() override;
  bool start(RenderSession&, TrSettings const&, ServerContext const&) override;
  void stop(StopType) override;
  Int32 getState() const override { return mServerThread.IsRunning(); }
  bool handleMessage(C4DUuid const& sender, NetRenderBuffer const& in, NetRenderBuffer* out) override;
  void finalize(BaseDocument&) override;

 private:
  struct ClientResult {
    ClientResult();
    uint64_t passes = 0;
    int finalChunks = 0, refusals = 0;           // in a row
    int64_t chunkTime = 0;                       // ms that a band takes on its line
    Timer timeout;                               // of its silence
    int64_t helloTime = 0, lastPreviewTime = 0;  // ms since the server started
  };
  class ServerThread : public C4DThread {
   public:
    explicit ServerThread(TeamRenderServer& server) : mServer(server) {}
    ~ServerThread() override { End(true); }
    void Main() override { mServer.gatherResults(*this); }
    char const* GetThreadName() override { return "TeamRenderThread"; }

   private:
    TeamRenderServer& mServer;
  };

  void gatherResults(BaseThread&);
  bool isFinished();          // complete, or stopped
  bool hasAllPasses() const;  // but maybe not in each band yet
  int countActiveClients();   // who still has something to send
  void updateBitmap(bool isWhole);
  void showProgress(bool isDone);

  bool isWorthReading(C4DUuid const& client, NetRenderBuffer const&);
  int64_t getRest(int64_t interval) const;  // ms until all passes are rendered; -1: nobody knows
  int getSyncInterval(int64_t receivedBytes) const;
  bool isSendingSlow(int chunkCount);  // slower than to render another pass
  bool isAwaited(C4DUuid const& client);
  int handleHello(C4DUuid const& client, BaseContainer const& metadata);  // a status
  int handleResult(C4DUuid const& client, NetworkData const&);
  void sayGoodbye(C4DUuid const& client);  // it knows that the picture is complete
  void logTimes(::String const& machine, ClientResult const&) const;

  RenderSession* mSession = nullptr;
  ServerContext mContext;
  ClassicProtocol::Chunks mChunks{0, 0, 0, 0};
  int mPassLimit = 0, mSyncInterval = 0, mLongestInterval = 0;  // ms
  int64_t mLargestMessage = 0;                                  // bytes
  Timer mTimeSinceStart;
  std::atomic<bool> mIsStopped{false}, mIsComplete{false}, mNeedsUpdate{false}, mAwaitsPostProcess{true};
  std::atomic<uint32_t> mSeed{0};  // another one for every message
  Guarded<std::unordered_map<C4DUuid, ClientResult, UuidHasherAndComparer, UuidHasherAndComparer>> mClients;
  Guarded<ChunkPlan> mPlan;
  AutoPtr<ServerRenderingThread> mRenderingThread;
  ServerThread mServerThread{*this};  // last: it uses all that stands above
};

}
