/*
 * Connects callers with the network service that applies to their thread and supplies the answers
 * for when there is none. The free functions take a service, which may be null, and forward to its
 * virtual methods; the defaults here refuse, so a derived service overrides what it can really do.
 * Texture lookup tries local files first and the server last.
 */
#include "cinema/NetRender.h"

#include "cinema/Files.h"
#include "cinema/src/net/ThreadMachine.h"

// --- jobs ---

RenderJob::RenderJob(C4DUuid const& job, C4DUuid const& server, NetRenderService* service, Bool singleFrame)
    : mUuid(job), mServer(server), mService(service), mSingleFrame(singleFrame) {}

// Progress is stored before the final mark, so a reader that sees IsFinal also sees this progress.
// A later call with `final` false does not take the mark back.
void RenderJob::UpdateProgress(Float progress, Bool final) {
  mProgress = progress;
  if (final) mFinal = true;
}

void RenderJob::SetState(JOBSTATE state, Bool flag) {
  if (flag) mState = state;
}

// --- machines that reach nobody ---

Machine* NetRenderService::FindMachine(C4DUuid const&, Int32, Int32) { return nullptr; }
Int32 NetRenderService::SendData(C4DUuid const&, NetRenderBuffer const&, NetRenderBuffer&, BaseThread*) {
  return NetResult::CommunicationFailure;
}
Int32 NetRenderService::SendMessage(C4DUuid const&, BaseContainer const&, BaseThread*) {
  return NetResult::CommunicationFailure;
}
Bool NetRenderService::GetFile(Filename const&, BaseThread*, Filename&) { return false; }

// --- calls ---

static std::atomic<NetRenderService*> gService{nullptr};
// Starts empty in a new thread and, once set, wins over gService. It shares ownership, whereas
// gService is a plain pointer whose target its setter must keep alive.
static thread_local std::shared_ptr<NetRenderService> tMachine;

void SetThreadMachine(std::shared_ptr<NetRenderService> machine) { tMachine = std::move(machine); }
std::shared_ptr<NetRenderService> GetThreadMachine() { return tMachine; }

NetRenderService* GetGlobalNetRenderService() { return tMachine ? tMachine.get() : gService.load(); }
void SetGlobalNetRenderService(NetRenderService* service) { gService = service; }

Int32 NetSendData(NetRenderService* service, C4DUuid const& server, NetRenderBuffer* out, NetRenderBuffer* answer,
                  BaseThread* thread) {
  *answer = {};
  return service ? service->SendData(server, *out, *answer, thread) : NetResult::CommunicationFailure;
}

Int32 NetGeSyncMessage(NetRenderService* service, C4DUuid const& client, BaseContainer const& message,
                       BaseThread* thread, Bool) {
  return service ? service->SendMessage(client, message, thread) : NetResult::CommunicationFailure;
}

Bool NetRenderGetFileFromServer(NetRenderService* service, Filename const& name, BaseThread* thread,
                                Filename& localCopy) {
  // Without a service or a name nothing is requested and `localCopy` stays as it was.
  return service && name.IsSet() && service->GetFile(name, thread, localCopy);
}

Bool GenerateTexturePath(Filename const& documentPath, Filename const& texture, Filename const& suggestedFolder,
                         NetRenderService* service, BaseThread* thread, Filename& result) {
  if (!texture.IsSet()) return false;
  // A name that came with its folders from another machine is looked for by the file alone.
  Filename const file = texture.GetFile();
  // The first existing file wins. For document folder "/scene", texture "maps/wood.png" and
  // suggested folder "lib" the order is maps/wood.png, /scene/maps/wood.png, /scene/wood.png,
  // /scene/tex/wood.png, lib/wood.png, /scene/lib/wood.png.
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
  // The server is asked for the full name, not for the file alone.
  return service && NetRenderGetFileFromServer(service, texture, thread, result);
}
