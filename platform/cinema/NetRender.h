#pragma once

#include <atomic>

#include "cinema/BaseContainer.h"
#include "cinema/C4DUuid.h"

// bytes from HostAlloc
struct NetRenderBuffer {
  Int32 id = 0;
  C4DUuid uuid;  // of the job
  Int32 size = 0;
  void* data = nullptr;
};
struct NetRenderData {
  Int32 width = 0, height = 0, flags = 0;
  BaseContainer settings;
};
enum class JOBSTATE : Int32 { Assembling = 1014, Postprocessing = 1015 };

// What a call to another machine answers. CommunicationFailure: the receiver refused, or there is no such machine or
// job. NetworkFailure also after a break of the thread that waits.
namespace NetResult {
constexpr Int32 Delivered = 1000, NetworkFailure = 1001, CommunicationFailure = 1002, OutOfMemory = 1003;
}

// One job of the render network, as one of its machines sees it. Any thread.
class RenderJob {
 public:
  RenderJob(C4DUuid const& job, C4DUuid const& server, NetRenderService* service, Bool singleFrame);
  C4DUuid GetUuid() const { return mUuid; }
  C4DUuid GetServerUuid() const { return mServer; }
  NetRenderService* GetNetRenderService() const { return mService; }
  void UpdateProgress(Float progress, Bool final);
  void SetState(JOBSTATE state, Bool flag);
  Bool IsSingleFrame() const { return mSingleFrame; }
  // The most that a client has to send at once, and the server to keep of it; the host refuses more.
  void SetLargestBuffer(Int64 bytes) { mLargestBuffer = bytes; }
  Int64 GetLargestBuffer() const { return mLargestBuffer; }
  Float GetProgress() const { return mProgress; }
  Bool IsFinal() const { return mFinal; }
  JOBSTATE GetState() const { return mState; }  // read back

 private:
  C4DUuid const mUuid, mServer;
  NetRenderService* const mService;
  Bool const mSingleFrame;
  std::atomic<Float> mProgress{0};
  std::atomic<Bool> mFinal{false};
  std::atomic<Int64> mLargestBuffer{(Int64(1) << 30) + (1 << 20)};
  std::atomic<JOBSTATE> mState{JOBSTATE::Assembling};
};

namespace JobCommand {
constexpr Int32 Idle = 1000, Renders = 1004;
}
// A machine of the network. Any thread.
class Machine {
 public:
  explicit Machine(String const& name) : mName(name), mUuid(C4DUuid::Create()) {}
  String GetName() const { return mName; }
  C4DUuid GetUuid() const { return mUuid; }
  Int32 GetCurrentJobCommand() const { return mCommand; }
  void SetCurrentJobCommand(Int32 command) { mCommand = command; }  // for the host

 private:
  String const mName;
  C4DUuid const mUuid;
  std::atomic<Int32> mCommand{JobCommand::Idle};
};

// A machine's place in the network: as the server of jobs or as a client. Any thread.
class NetRenderService {
 public:
  virtual ~NetRenderService() = default;
  virtual RenderJob* GetActive() = 0;                                                     // its job, or null
  virtual Machine* FindMachine(C4DUuid const& uuid, Int32 listKind, Int32 verification);  // 7, 0; null = unknown

  // What the functions below do on this machine; a client reaches its server only, a server its clients.
  virtual Int32 SendData(C4DUuid const& server, NetRenderBuffer const& out, NetRenderBuffer& answer, BaseThread*);
  virtual Int32 SendMessage(C4DUuid const& client, BaseContainer const& message, BaseThread*);
  virtual Bool GetFile(Filename const& name, BaseThread*, Filename& localCopy);
};
// of the calling machine; null in a host that neither serves nor joined a job
NetRenderService* GetGlobalNetRenderService();
void SetGlobalNetRenderService(NetRenderService*);  // for the host
// Blocks until the server's renderer has answered. Both blocks belong to the caller afterwards.
Int32 NetSendData(NetRenderService*, C4DUuid const& server, NetRenderBuffer* out, NetRenderBuffer* answer,
                  BaseThread* thread);
// Reaches the plug-ins of the client's process on its main thread; waits for at most five seconds.
Int32 NetGeSyncMessage(NetRenderService*, C4DUuid const& client, BaseContainer const& message, BaseThread* thread,
                       Bool flag);
// A copy that stays until the job ends. Only files that the document of the job names.
Bool NetRenderGetFileFromServer(NetRenderService*, Filename const& name, BaseThread* thread, Filename& localCopy);
Bool GenerateTexturePath(Filename const& documentPath, Filename const& texture, Filename const& suggestedFolder,
                         NetRenderService*, BaseThread*, Filename& result);
