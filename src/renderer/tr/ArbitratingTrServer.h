#pragma once

#include <atomic>
#include <unordered_map>

#include "cinema/C4DThread.h"
#include "foundation/AutoPtr.h"
#include "foundation/Guarded.h"
#include "foundation/Random.h"
#include "kestal/Timer.h"
#include "renderer/tr/ITrServer.h"
#include "renderer/tr/ReceivedResult.h"
#include "renderer/tr/ServerRenderingThread.h"

namespace Kestal::Nubrix::TeamRender {

// Asks one client after the other for its whole frame buffer, the one first whose results are the oldest. Once there
// are enough passes it asks each of them for the rest and ends.
class ArbitratingTrServer : public ITrServer {
 public:
  ~ArbitratingTrServer() override;
  bool start(RenderSession&, TrSettings const&, ServerContext const&) override;
  void stop(StopType) override;
  Int32 getState() const override { return mSyncThread.IsRunning(); }
  bool handleMessage(C4DUuid const& sender, NetRenderBuffer const& in, NetRenderBuffer* out) override;
  void finalize(BaseDocument&) override;

 private:
  // Times in ms since the server started.
  struct ClientRecord {
    ::String name;
    bool isLocal = false;        // it runs in this process
    bool isActive = true;        // it answers; else it is tried again later, or when it says something
    bool hasLeft = false;        // it does not render, says the host
    bool isAskedForAll = false;  // it renders no more and sends what it still has
    bool isDone = false;
    int failures = 0;     // results in a row that were of no use
    int missed = 0;       // requests in a row that did not reach it
    uint64_t passes = 0;  // merged
    int64_t helloTime = 0, lastMessageTime = 0, lastRequestTime = 0, lastMergeTime = 0;
    ReceivedResult result;
    bool canBeAsked() const;
    void logSummary() const;
  };
  struct Clients {
    std::unordered_map<C4DUuid, ClientRecord, UuidHasherAndComparer, UuidHasherAndComparer> records;
    Optional<C4DUuid> asked;  // who is to send a result now
    Xorshift64StarRng seeds{0};
    bool awaitsPostProcess = true;
    ClientRecord* find(C4DUuid const&);
    void forgetRequest(C4DUuid const&);
  };
  class SyncThread : public C4DThread {
   public:
    explicit SyncThread(ArbitratingTrServer& server) : mServer(server) {}
    ~SyncThread() override { End(true); }
    void Main() override { mServer.arbitrate(*this); }
    char const* GetThreadName() override { return "TrSyncThread"; }

   private:
    ArbitratingTrServer& mServer;
  };

  void arbitrate(BaseThread&);
  void checkRenderCompletion();
  void updateClients(BaseThread&);
  bool mergeResults();                                                 // false: there was none
  Optional<uint64_t> merge(::String const& machine, ReceivedResult&);  // its passes; none: it is of no use
  bool hasEnoughPasses() const;
  void dropSilentClients();
  bool haveAllLeft();
  bool isWorthAsking();
  Optional<C4DUuid> chooseClient();
  void askForResult(C4DUuid const&, bool isLast, BaseThread&);
  void terminateClients(BaseThread&);
  bool sendMessage(C4DUuid const&, BaseContainer const&, bool isLocal, BaseThread&) const;
  int countClients();  // who still has something to send
  bool isRendering(C4DUuid const&) const;
  void updateBitmap();
  void updatePhase(TeamRenderPhase, int nodes);

  bool handleHello(C4DUuid const&, BaseContainer const& metadata, BaseContainer& answer);
  bool handleResult(C4DUuid const&, ReceivedNetworkMessage const&);
  bool handlePing(C4DUuid const&);

  RenderSession* mSession = nullptr;
  ServerContext mContext;
  Timer mTimeSinceStart, mInterval, mBitmapTimer, mWholeBitmapTimer;
  std::atomic<TeamRenderPhase> mPhase{TeamRenderPhase::INITIALIZATION};  // only goes up
  bool mIsBitmapDirty = false;
  int64_t mLargestResult = 0;  // bytes
  Guarded<Clients> mClients;   // never held while a message is sent or a result merged
  AutoPtr<ServerRenderingThread> mRenderingThread;
  SyncThread mSyncThread{*this};  // last: it uses all that stands above
};

}
