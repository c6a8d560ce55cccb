#pragma once

#include <atomic>
#include <unordered_map>

#include "cinema/C4DThread.h"
#include "foundation/AutoPtr.h"
#include "foundation/Guarded.h"
#include "kestal/Timer.h"
#include "renderer/tr/ITrServer.h"
#include "renderer/tr/NetworkData.h"
#include "renderer/tr/ServerRenderingThread.h"

namespace Kestal::Nubrix::TeamRender {

// Adds up the bands that clients send when they choose. Once there are enough passes it tells each of them so, and ends
// when all have sent their last bands or have been silent for too long.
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
    std::vector<uint64_t> chunkPasses;           // that were rendered when it sent the band
    int finalChunks = 0, refusals = 0;           // in a row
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
  bool isFinished();  // enough passes, or stopped
  bool hasAllPasses() const;
  int countFullChunks(int first);  // from there on
  int countActiveClients();        // who still has something to send
  void updateBitmap(bool isWhole);
  void showProgress(bool isDone);

  bool isWorthReading(C4DUuid const& client, NetRenderBuffer const&);
  int getSyncInterval(int64_t receivedBytes) const;
  int handleHello(C4DUuid const& client, BaseContainer const& metadata);  // a status
  int handleResult(C4DUuid const& client, NetworkData const&);
  void logTimes(::String const& machine, ClientResult const&) const;

  RenderSession* mSession = nullptr;
  ServerContext mContext;
  ClassicProtocol::Chunks mChunks{0, 0, 0, 0};
  int mPassLimit = 0, mSyncInterval = 0, mLongestInterval = 0;  // ms
  int64_t mLargestMessage = 0;                                  // bytes
  Timer mTimeSinceStart;
  std::atomic<bool> mIsStopped{false}, mNeedsUpdate{false}, mAwaitsPostProcess{true};
  std::atomic<int> mHelloCount{0};
  std::atomic<uint32_t> mSeed{0};  // another one for every message
  Guarded<std::unordered_map<C4DUuid, ClientResult, UuidHasherAndComparer, UuidHasherAndComparer>> mClients;
  std::vector<uint64_t> mChunkPasses;  // of all clients, guarded like those
  AutoPtr<ServerRenderingThread> mRenderingThread;
  ServerThread mServerThread{*this};  // last: it uses all that stands above
};

}
