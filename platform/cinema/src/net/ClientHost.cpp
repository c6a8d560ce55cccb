#include "cinema/src/net/ClientHost.h"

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
#include "cinema/src/net/Builds.h"
#include "cinema/src/net/ClientRender.h"
#include "cinema/src/net/Connection.h"

namespace fs = std::filesystem;

namespace {

constexpr std::chrono::seconds Grace(5);  // for the end, once the server is gone
int gIn = -1, gOut = -1;
Connection::Way gWay{INT32_MAX, Connection::Near.send, false, false};  // who stopped the server here may let it go on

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
  Filename GetFolder() const { return GeGetStartupWritePath() + Filename("job"); }

  Bytes mNextJob, mJob;  // main thread; the second is the running one's
  std::atomic<Bool> mHasLeft{false};
  std::mutex mLock;  // guards what follows
  std::optional<RenderJob> mActive;
  std::map<std::string, Filename> mFiles;  // copies of the server's, by the name that was asked for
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
  SetGlobalNetRenderService(nullptr);
}

// --- records ---

void ClientHost::Receive(Record&& record) {
  if (!record.bytes) return mConnection->Close();  // without the memory for it this machine is of no use
  switch (record.kind) {
    case RecordKind::Job:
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
    mFiles.clear();
  }
  std::error_code error;
  fs::remove_all(GetFolder().GetString().ToUtf8(), error);
  mConnection->Send({RecordKind::Idle, 0, nullptr});
}

void ClientHost::Render() {
  std::error_code error;
  fs::create_directories(GetFolder().GetString().ToUtf8(), error);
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
  {
    std::lock_guard const guard(mLock);
    if (auto const known = mFiles.find(key); known != mFiles.end()) {
      localCopy = known->second;
      return true;
    }
  }
  Record record;
  if (mConnection->Ask(RecordKind::FileWanted, PackName(name), thread, 0, record) != NetResult::Delivered) return false;
  if (record.bytes->GetSize() == 0) return LeaveJob("There is no memory for " + name.GetString());
  if (record.bytes->GetData()[0] == 0) return false;  // see NetJob::ReadFile

  // The number keeps files of one name from different folders apart.
  std::lock_guard const guard(mLock);
  Filename const file = GetFolder() + Filename(IntToString(Int64(mFiles.size())) + "-" + name.GetFileString());
  if (!WriteWholeFile(file, record.bytes->GetData() + 1, record.bytes->GetSize() - 1)) {
    return LeaveJob(file.GetString() + " cannot be written: " + String(std::strerror(errno)));
  }
  mFiles[key] = localCopy = file;
  return true;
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
  if (isFromElsewhere) gWay = {60000, 60000, true, false};
  gIn = ::fcntl(STDIN_FILENO, F_DUPFD_CLOEXEC, STDERR_FILENO + 1);
  gOut = ::fcntl(STDOUT_FILENO, F_DUPFD_CLOEXEC, STDERR_FILENO + 1);
  int const nothing = ::open("/dev/null", O_RDONLY | O_CLOEXEC);
  ::dup2(nothing, STDIN_FILENO);
  ::close(nothing);
  ::dup2(STDERR_FILENO, STDOUT_FILENO);
}

void RunClientHost() {
  // The system hangs up on a frozen client whose server has died, and wakes it: then it cleans up behind itself.
  std::signal(SIGHUP, SIG_IGN);
  // When memory runs out the system ends one process. Without a client the others render its part, without the server
  // the picture is lost.
  std::ofstream("/proc/self/oom_score_adj") << 1000;
  ClientHost().Run();
}
