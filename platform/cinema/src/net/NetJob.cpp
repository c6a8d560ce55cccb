/*
 * Has one picture rendered by the machines of the render network. Run prepares the document and
 * claims the single place for a job; RunPicture sets up the renderer, packs the document, opens
 * the job to clients and waits until the picture is final or nobody works on it. Clients call the
 * static methods on threads of their own, which find the job in gOpen and hold the gate while they
 * use it. So the job must be complete before it opens, and must be closed before the renderer's
 * frame is freed.
 */
#include "cinema/src/net/NetJob.h"

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <shared_mutex>

#include "cinema/BaseDocument.h"
#include "cinema/Console.h"
#include "cinema/Files.h"
#include "cinema/MultipassBitmap.h"
#include "cinema/NetLoopback.h"
#include "cinema/NodeMessages.h"
#include "cinema/VideoPostData.h"
#include "cinema/src/NodeCore.h"
#include "cinema/src/net/Connection.h"
#include "cinema/src/nodes/ShaderInputs.h"

namespace {

// Run compares the two: only a job where they are equal goes to other machines.
constexpr Int32 FirstTime = 5017, LastTime = 5018;  // of the render settings

// Held for the whole job, so that there is one at a time; gOpen is set only for the part in which
// clients may call.
std::atomic<NetJob*> gRunning{nullptr};
// Clients call the job under the gate's shared lock. Its end takes the whole lock; nobody new comes in meanwhile.
std::shared_mutex gGate;
std::atomic<NetJob*> gOpen{nullptr};
std::atomic<Int64> gLargestBuffer{1 << 20};  // before the first job nobody has results

class ServingService final : public NetRenderService {
 public:
  RenderJob* GetActive() override { return NetJob::GetActive(); }
  Machine* FindMachine(C4DUuid const& id, Int32, Int32) override { return NetLoopback::Get().Find(id); }
  Int32 SendMessage(C4DUuid const& client, BaseContainer const& message, BaseThread* thread) override {
    return NetLoopback::Get().SendMessage(client, message, thread);
  }
  // Threads that all share may ask for a client inside this process.
  Bool GetFile(Filename const& name, BaseThread*, Filename& localCopy) override {
    localCopy = NetJob::FindFile(name);
    return localCopy.IsSet();
  }
};

// The first video post of the type that the settings name as their engine. One without node data
// is passed over, since RunPicture uses that data untested. Null if there is none.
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
  // Declared ahead of the job, so that it outlives it: mEngine points into this copy.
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
  // Test and claim are one step, so two calls at the same time cannot both go on. Without an
  // engine the claim is not even tried, and nothing has to be undone.
  if (!job.mEngine || !gRunning.compare_exchange_strong(none, &job)) {
    GePrint(job.mEngine ? "Another job of the render network is running." : "Nothing can render the job.");
    return RenderResult::Failed;
  }
  RenderNotificationData notification{request.document, nullptr, true, true};
  job.mEngine->Message(NodeMessage::RenderNotification, &notification);
  Int32 const result = job.RunPicture();
  // The engine hears of the end whatever the picture came to.
  notification.start = false;
  job.mEngine->Message(NodeMessage::RenderNotification, &notification);
  // After the last message, so that GetActive still finds the job while the engine deals with it.
  gRunning = nullptr;
  return result;
}

Int32 NetJob::RunPicture() {
  auto& renderer = *mEngine->GetNodeData<VideoPostData>();
  BaseDocument& document = *mRequest.document;
  RenderBuffers buffers;
  if (!buffers.Create(mRequest.bitmap, mRequest.settings, document.GetActiveRenderData())) return RenderResult::Failed;
  NetRenderData data{mRequest.bitmap->GetWidth(), mRequest.bitmap->GetHeight(), 0, mRequest.settings};
  auto const count = Int32(NetLoopback::Get().GetMachines().size());
  Int32 result = RenderResult::Ok;
  // A renderer may refuse without giving a reason; a result that is still zero then becomes
  // Failed.
  if (!renderer.NetCreateBuffer(mEngine) ||
      !renderer.NetFrameInit(mEngine, &document, &mJob, count, &data, buffers.GetMain(), mRequest.thread, result))
    return result ? result : RenderResult::Failed;

  // Clients may answer before all of them have the document.
  gLargestBuffer = mJob.GetLargestBuffer();
  NetLoopback::Get().CallLostMachines();
  // The files and the record have to be complete before SetOpen, as clients read both under the
  // shared lock only, and nothing may change them afterwards.
  CollectFiles();
  mRecord = PackJob({mJob.GetUuid(), mJob.GetServerUuid(), data.width, data.height, mRequest.settings}, document);
  // Before the first BeginJob: a client may ask for a file at once and would be turned away from a
  // closed job.
  SetOpen(true);
  if (mRecord)
    for (LoopbackMachine* machine : NetLoopback::Get().GetMachines())
      if (!machine->mIsSpare) machine->BeginJob(mRecord);
  if (!mRecord) GePrint("There is not enough memory to give the document to other machines.");

  result = mRecord ? WaitForEnd() : RenderResult::Failed;
  // Returns when the last caller is out, so NetFrameFree takes nothing from under a
  // NetFrameMessage that still runs.
  SetOpen(false);
  renderer.NetFrameFree(mEngine);
  for (LoopbackMachine* machine : NetLoopback::Get().GetMachines()) machine->EndJob();
  return result;
}

// Needs no gate, and keeps the value of the last job after its end.
Int64 NetJob::GetLargestBuffer() { return gLargestBuffer; }

// For a machine that comes while the job is open. The gate is held during BeginJob, so RunPicture
// cannot close the job and call EndJob before this is through.
void NetJob::Join(LoopbackMachine& machine) {
  std::shared_lock const guard(gGate);
  if (NetJob const* const job = gOpen; job && job->mRecord) machine.BeginJob(job->mRecord);
}

void NetJob::CollectFiles() {
  constexpr Int32 ResolveNames = 4;
  std::vector<Filename> names;
  CollectAssets(mRequest.document, ResolveNames, names);
  InitRenderStruct const render(mRequest.document);
  // Keeps both the name in the document and the place where the file was found. A file without a
  // place stays in the list, for FindPlace has to know that it is missing.
  for (Filename const& name : names) mFiles.push_back({name, FindTexture(name, render)});
}

static constexpr Int32 Look = 10;  // ms

// Once its clients have ended the renderer needs a moment to bring in their last results. If it goes on waiting, nobody
// would ever come. Those that are frozen or cut off may return.
Int32 NetJob::WaitForEnd() {
  using Work = LoopbackMachine::Work;
  constexpr Int32 Patience = 10000, PatienceWithUnreachable = 60000;
  Int64 lastWork = Connection::GetTime();
  Bool wasHelped = false, rendersHere = false;
  while (!mJob.IsFinal()) {
    if (mRequest.thread && mRequest.thread->TestBreak()) {
      GatherRest();
      return RenderResult::UserBreak;
    }
    constexpr Float Unknown = -1;  // also without a limit
    Float const progress = mJob.GetProgress();
    if (mRequest.hook) mRequest.hook(progress > 0 ? progress : Unknown, mRequest.user);
    GeSleep(Look);
    Int64 const now = Connection::GetTime();
    Work best = Work::None;
    for (LoopbackMachine* machine : NetLoopback::Get().GetMachines()) best = std::max(best, machine->GetWork());
    wasHelped |= best != Work::None;
    // While a machine is still awaited, or there is none at all, this counts as work, and the
    // patience does not begin to run out.
    if (NetLoopback::Get().IsAwaited() || !NetLoopback::Get().HasMachines()) best = Work::Runs;
    if (best == Work::Runs) lastWork = now;
    // If nobody has ever helped, this machine steps in at the first look. If all have ended it
    // waits 10 seconds, and if some are only out of reach, 60. Once it renders here, too, it no
    // longer gives up at once, which leaves the new client time to start.
    Int32 const patience = !wasHelped && !rendersHere ? 0 : best == Work::None ? Patience : PatienceWithUnreachable;
    // Counted from the later of the last work and the last message: with work until 5000, a
    // message at 9000 and all clients idle, the wait goes on until 19000.
    if (best == Work::Runs || now - std::max(lastWork, mLastSign.load()) < patience) continue;
    // The first time this machine takes over the rest and the wait begins anew; the second time
    // the picture has failed.
    if (std::exchange(rendersHere, true)) {
      GePrint("No machine of the render network works on the picture any more.");
      return RenderResult::Failed;
    }
    GePrint("No other machine works on the picture. This one renders the rest.");
    NetLoopback::Get().RenderHereToo();
    lastWork = now;
  }
  return RenderResult::Ok;
}

// The renderer sees the break, too. Clients may speak every few seconds only.
void NetJob::GatherRest() {
  // Each message that Receive hands to the renderer starts this time anew, so results may go on
  // coming in for longer than 25 seconds.
  constexpr Int32 Patience = 25000;
  mLastSign = Connection::GetTime();
  while (!mJob.IsFinal() && Connection::GetTime() - mLastSign < Patience) {
    GeSleep(Look);
    for (LoopbackMachine* machine : NetLoopback::Get().GetMachines())
      machine->GetWork();  // else it waits for the frozen
  }
}

// --- clients ---

void NetJob::SetOpen(Bool isOpen) {
  // First the pointer, then the lock: who comes later finds no job, and the whole lock is free
  // only when those who found it before have left.
  gOpen = isOpen ? this : nullptr;
  std::lock_guard const lastCallers(gGate);
}

Int32 NetJob::Receive(C4DUuid const& sender, NetRenderBuffer const& in, NetRenderBuffer& answer) {
  std::shared_lock const guard(gGate);
  NetJob* const job = gOpen;
  if (!job) return NetResult::CommunicationFailure;
  // A client may still send results of a former job, which must not get into this picture.
  if (!(in.uuid == job->mJob.GetUuid())) {
    if (Machine const* machine = NetLoopback::Get().Find(sender))
      GePrint(machine->GetName() + " sent something for another job.");
    return NetResult::CommunicationFailure;
  }
  answer = {in.id, in.uuid};
  auto& renderer = *job->mEngine->GetNodeData<VideoPostData>();
  Bool const isTaken = renderer.NetFrameMessage(job->mEngine, sender, in, &answer);
  // Noted after the renderer is done, so that a long merge does not count as silence.
  job->mLastSign = Connection::GetTime();
  return isTaken ? NetResult::Delivered : NetResult::CommunicationFailure;
}

// How many names of folders and files two paths have in common at their ends.
static std::ptrdiff_t CountEqualEnds(Filename const& a, Filename const& b) {
  // Whole names are compared from the end: /a/tex/wood.png and /b/tex/wood.png have 2 in common,
  // oldwood.png and wood.png none.
  std::filesystem::path const one = a.GetString().ToUtf8(), other = b.GetString().ToUtf8();
  std::vector<std::filesystem::path> const x(one.begin(), one.end()), y(other.begin(), other.end());
  return std::ranges::mismatch(x.rbegin(), x.rend(), y.rbegin(), y.rend()).in1 - x.rbegin();
}

// The name only chooses from the list: whatever a client asks for, it gets no other file. Nodes may list another name
// than they render with, and files in different folders may have one name. Where one of them is missing nobody gets
// another in its place.
Filename NetJob::FindPlace(Filename const& name) const {
  // An exact name decides alone, even if its file is missing and the place is empty.
  if (auto const found = std::ranges::find(mFiles, name, &File::name); found != mFiles.end()) return found->place;
  Filename best;
  std::ptrdiff_t most = 0;
  for (File const& file : mFiles) {
    std::ptrdiff_t const count = std::max(CountEqualEnds(file.place, name), CountEqualEnds(file.name, name));
    // Among equals a missing file wins, in either order: if two listed files are both called
    // wood.png and one has no place, a request that fits them equally well gets none. Among those
    // that are there, the first stays.
    if (count == 0 || count < most || (count == most && file.place.IsSet())) continue;
    most = count;
    best = file.place;
  }
  return best;
}

Filename NetJob::FindFile(Filename const& name) {
  std::shared_lock const guard(gGate);
  NetJob const* const job = gOpen;
  return job ? job->FindPlace(name) : Filename();
}

std::string NetJob::TranslateProblem(std::string text, std::string const& clientFolder) {
  std::shared_lock const guard(gGate);
  NetJob* const job = gOpen;
  if (!job) return text;
  std::string const folder = job->mRequest.document->GetDocumentPath().GetString().ToUtf8();
  // Goes on behind the text put in: if the client's folder is /tmp and the document's /x/tmp, the
  // new text contains the old one and would be replaced for ever.
  for (std::size_t at = 0; !clientFolder.empty() && (at = text.find(clientFolder, at)) != text.npos;
       at += folder.size())
    text.replace(at, clientFolder.size(), folder);
  // A time at the start does not make a problem a new one: "12:30:05 No texture" is remembered as
  // "No texture".
  std::size_t const time = std::min(text.find_first_not_of("0123456789/: "), text.size());
  // The gate is only shared here, so two clients may come at once; the set needs a lock of its
  // own.
  std::lock_guard const lock(job->mLock);
  // Empty if this job has had the same problem before, also from another client.
  return job->mProblems.insert(text.substr(time)).second ? text : std::string();
}

// Null means too little memory. Without an open job, or if the file cannot be found or opened, the
// answer is a head in its initial state.
Bytes NetJob::ReadFile(Filename const& name, FileStamp const& known) {
  auto bytes = std::make_shared<ByteBuffer>();
  FileHead head;
  if (!bytes->Append(&head, sizeof head)) return nullptr;
  std::shared_lock const guard(gGate);
  NetJob const* const job = gOpen;
  if (!job) return bytes;
  Filename const place = job->FindPlace(name);
  AutoAlloc<BaseFile> file;
  if (!place.IsSet() || !file->Open(place)) return bytes;
  head = {FileHead::New, FileStamp(place)};
  // The client has this very file already, so the head goes without the bytes.
  if (head.stamp == known) head.state = FileHead::Known;
  if (head.state == FileHead::New) {
    Int64 const size = file->GetLength();
    if (!bytes->Resize(Int64(sizeof head) + size)) return nullptr;
    if (file->TryReadBytes(bytes->GetData() + sizeof head, size) != size) head = {};
  }
  // Written last, over the one put there at the start: only now is its state settled, and a file
  // that could not be read in full has set it back.
  std::memcpy(bytes->GetData(), &head, sizeof head);
  return bytes;
}
