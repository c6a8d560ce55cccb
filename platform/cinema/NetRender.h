#pragma once

#include <atomic>
#include <memory>
#include <vector>

#include "cinema/BaseContainer.h"
#include "cinema/C4DUuid.h"

// bytes from HostAlloc
struct NetRenderBuffer {
  Int32 id = 0;
  C4DUuid uuid;
  Int32 size = 0;
  void* data = nullptr;
};
struct NetRenderData {
  Int32 width = 0, height = 0, flags = 0;
  BaseContainer settings;
};
enum class JOBSTATE : Int32 { Assembling = 1014, Postprocessing = 1015 };

// One job of the render network on this machine. Any thread.
class RenderJob {
 public:
  C4DUuid GetUuid() const;
  C4DUuid GetServerUuid() const;
  NetRenderService* GetNetRenderService() const;
  void UpdateProgress(Float progress, Bool final);
  void SetState(JOBSTATE state, Bool flag);
  Bool IsSingleFrame() const;
  Float GetProgress() const;
  Bool IsFinal() const;
  JOBSTATE GetState() const;  // read back

 private:
  C4DUuid mUuid, mServer;
  NetRenderService* mService = nullptr;
  Bool mSingleFrame = true;
  std::atomic<Float> mProgress{0};
  std::atomic<Bool> mFinal{false};
  std::atomic<JOBSTATE> mState{JOBSTATE::Assembling};
};
// 1004 = renders the job, 1000 = idle
class Machine {
 public:
  String GetName() const;
  C4DUuid GetUuid() const;
  Int32 GetCurrentJobCommand() const;

 private:
  String mName;
  C4DUuid mUuid;
  std::atomic<Int32> mCommand{1000};
};
class NetRenderService {
 public:
  RenderJob* GetActive();                                                         // job of the calling machine, or null
  Machine* FindMachine(C4DUuid const& uuid, Int32 listKind, Int32 verification);  // 7, 0; null = unknown

 private:
  RenderJob* mActive = nullptr;
  std::vector<std::unique_ptr<Machine>> mMachines;
};
// of the calling machine; null in a host that neither serves nor joined a job
NetRenderService* GetGlobalNetRenderService();
Int32 NetSendData(NetRenderService*, C4DUuid const& server, NetRenderBuffer* out, NetRenderBuffer* answer,
                  BaseThread* thread);
Int32 NetGeSyncMessage(NetRenderService*, C4DUuid const& client, BaseContainer const& message, BaseThread* thread,
                       Bool flag);
Bool NetRenderGetFileFromServer(NetRenderService*, Filename const& name, BaseThread* thread, Filename& localCopy);
Bool GenerateTexturePath(Filename const& documentPath, Filename const& texture, Filename const& suggestedFolder,
                         NetRenderService*, BaseThread*, Filename& result);
