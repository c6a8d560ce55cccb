#include "cinema/src/net/NetJob.h"

#include <algorithm>
#include <shared_mutex>

#include "cinema/BaseDocument.h"
#include "cinema/Console.h"
#include "cinema/Files.h"
#include "cinema/MultipassBitmap.h"
#include "cinema/NetLoopback.h"
#include "cinema/NodeMessages.h"
#include "cinema/VideoPostData.h"
#include "cinema/src/NodeCore.h"
#include "cinema/src/nodes/ShaderInputs.h"

namespace {

constexpr Int32 FirstTime = 5017, LastTime = 5018;  // of the render settings

std::atomic<NetJob*> gRunning{nullptr};
// Clients call the job under the gate's shared lock. Its end takes the whole lock; nobody new comes in meanwhile.
std::shared_mutex gGate;
std::atomic<NetJob*> gOpen{nullptr};

class ServingService final : public NetRenderService {
 public:
  RenderJob* GetActive() override { return NetJob::GetActive(); }
  Machine* FindMachine(C4DUuid const& id, Int32, Int32) override { return NetLoopback::Get().Find(id); }
  Int32 SendMessage(C4DUuid const& client, BaseContainer const& message, BaseThread* thread) override {
    return NetLoopback::Get().SendMessage(client, message, thread);
  }
};

BaseVideoPost* FindEngine(BaseDocument& document, BaseContainer const& settings) {
  RenderData* const renderData = document.GetActiveRenderData();
  BaseVideoPost* post = renderData ? renderData->GetFirstVideoPost() : nullptr;
  while (post && (post->GetType() != settings.GetInt32(RDATA_RENDERENGINE) || !post->GetNodeData()))
    post = post->GetNext();
  return post;
}

}  // namespace

NetRenderService& NetJob::GetService() {
  static ServingService service;
  return service;
}

RenderJob* NetJob::GetActive() {
  NetJob* const job = gRunning;
  return job ? &job->mJob : nullptr;
}

NetJob::NetJob(RenderRequest& request)
    : mRequest(request),
      mJob(C4DUuid::Create(), C4DUuid::Create(), &GetService(), true),
      mEngine(FindEngine(*request.document, request.settings)) {}

Int32 NetJob::Run(RenderRequest request) {
  if (!request.document || !request.bitmap || request.bitmap->GetWidth() < 1) return RenderResult::Failed;
  NodeCore::Owned copy;
  if (!Has(request.flags, RENDERFLAGS::NoDocumentClone) && !request.isPrivateCopy) {
    copy.reset(request.document->GetClone(COPYFLAGS::Document));
    if (!copy) return RenderResult::Failed;
    request.document = static_cast<BaseDocument*>(copy.get());
    request.isPrivateCopy = true;
  }
  // The renderer saves the picture where the settings of its document say.
  RenderRun::CompleteSettings(request.settings, *request.bitmap, *request.document);
  if (RenderData* const renderData = request.document->GetActiveRenderData())
    *renderData->GetDataInstance() = request.settings;

  // The frames of a range are rendered here, one after another.
  if (!(request.settings.GetTime(FirstTime) == request.settings.GetTime(LastTime)))
    return RenderRun::Run(std::move(request));

  NetJob job(request);
  NetJob* none = nullptr;
  if (!job.mEngine || !gRunning.compare_exchange_strong(none, &job)) {
    GePrint(job.mEngine ? "Another job of the render network is running." : "Nothing can render the job.");
    return RenderResult::Failed;
  }
  RenderNotificationData notification{request.document, nullptr, true, true};
  job.mEngine->Message(NodeMessage::RenderNotification, &notification);
  Int32 const result = job.RunPicture();
  notification.start = false;
  job.mEngine->Message(NodeMessage::RenderNotification, &notification);
  gRunning = nullptr;
  return result;
}

Int32 NetJob::RunPicture() {
  auto& renderer = *mEngine->GetNodeData<VideoPostData>();
  BaseDocument& document = *mRequest.document;
  RenderBuffers buffers;
  if (!buffers.Create(mRequest.bitmap, mRequest.settings, document.GetActiveRenderData())) return RenderResult::Failed;
  NetRenderData data{mRequest.bitmap->GetWidth(), mRequest.bitmap->GetHeight(), 0, mRequest.settings};
  std::vector<LoopbackMachine*> const machines = NetLoopback::Get().GetMachines();
  Int32 result = RenderResult::Ok;
  if (!renderer.NetCreateBuffer(mEngine) || !renderer.NetFrameInit(mEngine, &document, &mJob, Int32(machines.size()),
                                                                   &data, mRequest.bitmap, mRequest.thread, result))
    return result ? result : RenderResult::Failed;

  // Clients may answer before all of them have the document.
  CollectFiles();
  SetOpen(true);
  Bytes const record =
      PackJob({mJob.GetUuid(), mJob.GetServerUuid(), data.width, data.height, mRequest.settings}, document);
  if (record)
    for (LoopbackMachine* machine : machines) machine->BeginJob(record);
  else
    GePrint("There is not enough memory to give the document to other machines.");

  if (record) WaitForEnd();
  Bool const isDone = mJob.IsFinal();
  SetOpen(false);
  renderer.NetFrameFree(mEngine);
  for (LoopbackMachine* machine : machines) machine->EndJob();
  if (!record) return RenderResult::Failed;
  return isDone ? RenderResult::Ok : RenderResult::UserBreak;
}

void NetJob::CollectFiles() {
  constexpr Int32 ResolveNames = 4;
  std::vector<Filename> names;
  CollectAssets(mRequest.document, ResolveNames, names);
  InitRenderStruct const render(mRequest.document);
  for (Filename const& name : names)
    if (Filename const place = FindTexture(name, render); place.IsSet()) mFiles.push_back({name, place});
}

void NetJob::WaitForEnd() const {
  constexpr Int32 Look = 10;  // ms
  while (!mJob.IsFinal() && !(mRequest.thread && mRequest.thread->TestBreak())) {
    if (mRequest.hook) mRequest.hook(mJob.GetProgress(), mRequest.user);
    GeSleep(Look);
  }
}

// --- clients ---

void NetJob::SetOpen(Bool isOpen) {
  gOpen = isOpen ? this : nullptr;
  std::lock_guard const lastCallers(gGate);
}

Int32 NetJob::Receive(C4DUuid const& sender, NetRenderBuffer const& in, NetRenderBuffer& answer) {
  std::shared_lock const guard(gGate);
  NetJob* const job = gOpen;
  if (!job || !(in.uuid == job->mJob.GetUuid())) return NetResult::CommunicationFailure;
  answer = {in.id, in.uuid};
  auto& renderer = *job->mEngine->GetNodeData<VideoPostData>();
  Bool const isTaken = renderer.NetFrameMessage(job->mEngine, sender, in, &answer);
  return isTaken ? NetResult::Delivered : NetResult::CommunicationFailure;
}

Bytes NetJob::ReadFile(Filename const& name) {
  auto bytes = std::make_shared<ByteBuffer>();
  if (!bytes->Resize(1)) return nullptr;
  bytes->GetData()[0] = 0;
  std::shared_lock const guard(gGate);
  NetJob const* const job = gOpen;
  if (!job) return bytes;

  // The name only chooses from the list: whatever a client asks for, it gets no other file.
  auto found = std::ranges::find(job->mFiles, name, &File::name);
  if (found == job->mFiles.end())
    found = std::ranges::find(job->mFiles, name.GetFile(), [](File const& file) { return file.place.GetFile(); });
  AutoAlloc<BaseFile> file;
  if (found == job->mFiles.end() || !file->Open(found->place)) return bytes;
  Int64 const size = file->GetLength();
  if (!bytes->Resize(1 + size)) return nullptr;
  bytes->GetData()[0] = file->TryReadBytes(bytes->GetData() + 1, size) == size;
  return bytes;
}
