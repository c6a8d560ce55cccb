#include "cinema/src/net/ClientHost.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <optional>

#include "cinema/Console.h"
#include "cinema/Host.h"
#include "cinema/HostInfo.h"
#include "cinema/MainLoop.h"
#include "cinema/Memory.h"
#include "cinema/Problems.h"
#include "cinema/src/net/Builds.h"
#include "cinema/src/net/ClientRender.h"
#include "cinema/src/net/Connection.h"

namespace fs = std::filesystem;

namespace {

constexpr std::chrono::seconds Grace(5);  // for the end, once the server is gone
int gIn = -1, gOut = -1;
Connection::Way gWay{INT32_MAX, Connection::Near.send, false};  // who stopped the server here may let it go on

// The thread is the host's thread of the running job.
class ClientHost final : public C4DThread, public NetRenderService {
 public:
  ClientHost();
  ~ClientHost() override { End(true); }
  void Run();

  // for plug-ins, any thread
  RenderJob* GetActive() override;
  Int32 SendData(C4DUuid const& server, NetRenderBuffer const& out, NetRenderBuffer& answer, BaseThread*) override;
  Bool GetFile(Filename const& name, BaseThread*, Filename& localCopy) override;

 private:
  void Receive(Record&&);
  void Leave();
  void HandleMessage(Record const&);  // this and the next two on the main thread
  void TakeJob(Bytes);
  void Stop();
  void Main() override;
  char const* GetThreadName() override { return "Network render"; }
  void Render();
  Bool LeaveJob(String const& reason);  // false
  void ForgetUnusedFiles();
  Filename GetFolder() const { return GeGetStartupWritePath() + Filename("job"); }
  Filename GetFolderOfFiles() const { return GeGetStartupWritePath() + Filename("files"); }

  Bytes mReceivedJob;    // reading thread; the server may tell only what the next one has beyond it
  Bytes mNextJob, mJob;  // main thread; the second is the running one's
  std::atomic<Bool> mHasLeft{false};
  std::mutex mLock;  // guards what follows
  std::optional<RenderJob> mActive;
  struct Copy {
    Filename file;
    FileStamp stamp;       // of the server's file
    Bool isOfJob = false;  // of the running one; what the last one had may have changed since
  };
  std::map<std::string, Copy> mFiles;  // by the name that was asked for
  Int32 mCopies = 0;                   // that there ever were
  std::unique_ptr<Connection> mConnection;
};

ClientHost::ClientHost() {
  auto const hasRoom = [](Int64) { return true; };  // the server is trusted
  mConnection = std::make_unique<Connection>(
      gIn, gOut, gWay, hasRoom, [this](Record&& record) { Receive(std::move(record)); }, [this] { Leave(); });
}

void ClientHost::Run() {
  SetGlobalNetRenderService(this);
  std::string const builds = GetBuilds();
  auto const hello = std::make_shared<ByteBuffer>();
  hello->Append(builds.data(), Int64(builds.size()));
  mConnection->Send({RecordKind::Hello, 0, hello});
  ForwardProblems([this](String const& text, Bool isError) {
    std::string const words = GetFolder().GetString().ToUtf8() + '\n' + text.ToUtf8();
    auto const bytes = std::make_shared<ByteBuffer>();
    bytes->Append(words.data(), Int64(words.size()));
    mConnection->Send({isError ? RecordKind::Error : RecordKind::Warning, 0, bytes});
  });
  while (!mHasLeft) {
    Host::Get()->Pump(5);
    mConnection->AskForSign();
    if (mConnection->IsFrozen()) mConnection->Close();
    if (!mNextJob || IsRunning()) continue;
    mJob = std::move(mNextJob);
    if (!Start()) mConnection->Send({RecordKind::Idle, 0, nullptr});
  }
  End(false);
  while (IsRunning()) Host::Get()->Pump(5);  // a renderer may need the main loop to end
  ForwardProblems(nullptr);
  SetGlobalNetRenderService(nullptr);
}

// --- records ---

void ClientHost::Receive(Record&& record) {
  if (!record.bytes) return mConnection->Close();  // without the memory for it this machine is of no use
  switch (record.kind) {
    case RecordKind::NextJob:
      record.bytes = mReceivedJob ? ApplyChanges(*mReceivedJob, *record.bytes) : nullptr;
      if (!record.bytes) return mConnection->Close();
      [[fallthrough]];
    case RecordKind::Job:
      mReceivedJob = record.bytes;
      return PostToMainThread([this, job = std::move(record.bytes)] { TakeJob(job); });
    case RecordKind::Stop:
      return PostToMainThread([this] { Stop(); });
    case RecordKind::Message:
      return PostToMainThread([this, record = std::move(record)] { HandleMessage(record); });
    default:
      return;
  }
}

// What hangs must not outlive the server.
void ClientHost::Leave() {
  mHasLeft = true;
  std::thread([folder = GeGetStartupWritePath().GetString().ToUtf8()] {
    std::this_thread::sleep_for(Grace);
    std::error_code error;
    fs::remove_all(folder, error);
    std::_Exit(EXIT_SUCCESS);
  }).detach();
}

void ClientHost::HandleMessage(Record const& record) {
  BaseContainer message;
  Bool const isTaken = ReadMessage(*record.bytes, message) && Host::Get()->Send(MessageToClient, &message);
  mConnection->Send({RecordKind::MessageAnswer, record.number,
                     PackNumber(isTaken ? NetResult::Delivered : NetResult::CommunicationFailure)});
}

void ClientHost::TakeJob(Bytes job) {
  End(false);  // a former one that is still ending
  mNextJob = std::move(job);
}

void ClientHost::Stop() {
  End(false);
  if (std::exchange(mNextJob, nullptr)) mConnection->Send({RecordKind::Idle, 0, nullptr});
}

// --- a job ---

void ClientHost::Main() {
  Render();
  {
    std::lock_guard const guard(mLock);
    mActive.reset();
  }
  ForgetUnusedFiles();
  std::error_code error;
  fs::remove_all(GetFolder().GetString().ToUtf8(), error);
  mConnection->Send({RecordKind::Idle, 0, nullptr});
}

void ClientHost::Render() {
  std::error_code error;
  fs::create_directories(GetFolder().GetString().ToUtf8(), error);
  fs::create_directories(GetFolderOfFiles().GetString().ToUtf8(), error);
  RenderReceivedJob(*mJob, GetFolder() + Filename("job.c4d"), *this, *this, [this](JobRecord const& job) {
    std::lock_guard const guard(mLock);
    mActive.emplace(job.job, job.server, this, true);
  });
}

// --- what plug-ins ask of the server ---

RenderJob* ClientHost::GetActive() {
  std::lock_guard const guard(mLock);
  return mActive ? &*mActive : nullptr;
}

Int32 ClientHost::SendData(C4DUuid const&, NetRenderBuffer const& out, NetRenderBuffer& answer, BaseThread* thread) {
  Record record;
  Record::Lent const bytes{out.data, std::max(out.size, 0)};
  Int32 result = mConnection->Ask(RecordKind::Buffer, PackBufferHead(0, out), thread, 0, record, bytes);
  if (mHasLeft) return NetResult::CommunicationFailure;  // there is no such machine any more
  if (result != NetResult::Delivered) return result;
  NetRenderBuffer received;
  if (!ReadBuffer(*record.bytes, result, received)) return NetResult::NetworkFailure;
  void* const copy = HostAlloc(received.size);  // the record has the answer inside
  if (!copy) return NetResult::OutOfMemory;
  std::memcpy(copy, received.data, std::size_t(received.size));
  answer = received;
  answer.data = copy;
  return result;
}

// Without a file that the others have, its picture would spoil theirs.
Bool ClientHost::LeaveJob(String const& reason) {
  GePrint(reason + ". This machine does not take part in the picture.");
  End(false);
  return false;
}

Bool ClientHost::GetFile(Filename const& name, BaseThread* thread, Filename& localCopy) {
  std::string const key = name.GetString().ToUtf8();
  FileStamp known;
  {
    std::lock_guard const guard(mLock);
    if (auto const found = mFiles.find(key); found != mFiles.end()) {
      known = found->second.stamp;
      if (found->second.isOfJob) {
        localCopy = found->second.file;
        return true;
      }
    }
  }
  Record record;
  if (mConnection->Ask(RecordKind::FileWanted, PackWish(name, known), thread, 0, record) != NetResult::Delivered)
    return false;
  FileHead head;
  Int64 const size = record.bytes->GetSize() - Int64(sizeof head);
  if (size < 0) return LeaveJob("There is no memory for " + name.GetString());
  std::memcpy(&head, record.bytes->GetData(), sizeof head);
  if (head.state == FileHead::Missing) return false;

  std::lock_guard const guard(mLock);
  Copy& copy = mFiles[key];
  if (head.state == FileHead::New && !copy.isOfJob) {  // else another thread has asked, too
    // The number keeps files of one name from different folders apart, and what has changed from what it was.
    Filename const file = GetFolderOfFiles() + Filename(IntToString(mCopies++) + "-" + name.GetFileString());
    if (!WriteWholeFile(file, record.bytes->GetData() + sizeof head, size))
      return LeaveJob(file.GetString() + " cannot be written: " + String(std::strerror(errno)));
    std::error_code error;
    if (copy.file.IsSet()) fs::remove(copy.file.GetString().ToUtf8(), error);
    copy = {file, head.stamp};
  }
  copy.isOfJob = true;
  localCopy = copy.file;
  return true;
}

// The next frame of a film needs the others, too.
void ClientHost::ForgetUnusedFiles() {
  std::lock_guard const guard(mLock);
  for (auto next = mFiles.begin(); next != mFiles.end();) {
    auto const each = next++;
    Copy& copy = each->second;
    if (std::exchange(copy.isOfJob, false)) continue;
    std::error_code error;
    if (copy.file.IsSet()) fs::remove(copy.file.GetString().ToUtf8(), error);
    mFiles.erase(each);
  }
}

}  // namespace

Bool IsClientOfHost(Filename const& folder) {
  ucred server{};
  socklen_t size = sizeof server;
  std::error_code error;
  return ::getsockopt(STDIN_FILENO, SOL_SOCKET, SO_PEERCRED, &server, &size) == 0 && server.pid == ::getppid() &&
         fs::is_empty(folder.GetString().ToUtf8(), error) && !error;
}

void TakeClientLine(Bool isFromElsewhere) {
  if (isFromElsewhere) gWay = {60000, 60000, true};
  gIn = ::fcntl(STDIN_FILENO, F_DUPFD_CLOEXEC, STDERR_FILENO + 1);
  gOut = ::fcntl(STDOUT_FILENO, F_DUPFD_CLOEXEC, STDERR_FILENO + 1);
  int const nothing = ::open("/dev/null", O_RDONLY | O_CLOEXEC);
  ::dup2(nothing, STDIN_FILENO);
  ::close(nothing);
  ::dup2(STDERR_FILENO, STDOUT_FILENO);
}

std::string FindMissingLibrary() {
  Dl_info own;
  if (!::dladdr(reinterpret_cast<void const*>(&FindMissingLibrary), &own)) return {};
  std::error_code error;
  for (auto const& entry : fs::directory_iterator(fs::path(own.dli_fname).parent_path(), error)) {
    fs::path const& file = entry.path();
    if (file.extension() != ".so" || file.filename() == "libcinemapython.so") continue;  // few pictures have scripts
    if (!::dlopen(file.c_str(), RTLD_NOW | RTLD_LOCAL | RTLD_NODELETE)) return ::dlerror();
  }
  return {};
}

void RunClientHost() {
  // The system hangs up on a frozen client whose server has died, and wakes it: then it cleans up behind itself.
  std::signal(SIGHUP, SIG_IGN);
  // When memory runs out the system ends one process. Without a client the others render its part, without the server
  // the picture is lost.
  std::ofstream("/proc/self/oom_score_adj") << 1000;
  ClientHost().Run();
}
