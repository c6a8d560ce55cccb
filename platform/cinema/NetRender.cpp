#include "cinema/NetRender.h"

#include "cinema/Files.h"

namespace {

// What a network call answers, apart from 1000 = delivered.
constexpr Int32 NoSuchReceiver = 1002;

}  // namespace

C4DUuid RenderJob::GetUuid() const { return mUuid; }
C4DUuid RenderJob::GetServerUuid() const { return mServer; }
NetRenderService* RenderJob::GetNetRenderService() const { return mService; }
Bool RenderJob::IsSingleFrame() const { return mSingleFrame; }
Float RenderJob::GetProgress() const { return mProgress; }
Bool RenderJob::IsFinal() const { return mFinal; }
JOBSTATE RenderJob::GetState() const { return mState; }

void RenderJob::UpdateProgress(Float progress, Bool final) {
  mProgress = progress;
  if (final) mFinal = true;
}

void RenderJob::SetState(JOBSTATE state, Bool flag) {
  if (flag) mState = state;
}

String Machine::GetName() const { return mName; }
C4DUuid Machine::GetUuid() const { return mUuid; }
Int32 Machine::GetCurrentJobCommand() const { return mCommand; }

RenderJob* NetRenderService::GetActive() { return mActive; }

Machine* NetRenderService::FindMachine(C4DUuid const& uuid, Int32, Int32) {
  for (auto const& machine : mMachines)
    if (machine->GetUuid() == uuid) return machine.get();
  return nullptr;
}

// This host neither serves nor joins render jobs yet, so there is nobody to talk to.
NetRenderService* GetGlobalNetRenderService() { return nullptr; }

Int32 NetSendData(NetRenderService*, C4DUuid const&, NetRenderBuffer*, NetRenderBuffer* answer, BaseThread*) {
  if (answer) *answer = {};
  return NoSuchReceiver;
}

Int32 NetGeSyncMessage(NetRenderService*, C4DUuid const&, BaseContainer const&, BaseThread*, Bool) {
  return NoSuchReceiver;
}

Bool NetRenderGetFileFromServer(NetRenderService*, Filename const&, BaseThread*, Filename&) { return false; }

Bool GenerateTexturePath(Filename const& documentPath, Filename const& texture, Filename const& suggestedFolder,
                         NetRenderService* service, BaseThread* thread, Filename& result) {
  if (!texture.IsSet()) return false;
  // A name that came with its folders from another machine is looked for by the file alone.
  Filename const file = texture.GetFile();
  Filename const places[] = {texture,
                             documentPath + texture,
                             documentPath + file,
                             documentPath + Filename("tex") + file,
                             suggestedFolder + file,
                             documentPath + suggestedFolder + file};
  for (Filename const& place : places) {
    if (!FileExists(place)) continue;
    result = place;
    return true;
  }
  return service && NetRenderGetFileFromServer(service, texture, thread, result);
}
