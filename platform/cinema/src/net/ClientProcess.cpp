#include "cinema/src/net/ClientProcess.h"

#include <fcntl.h>
#include <spawn.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstring>
#include <set>
#include <string>
#include <vector>

#include "cinema/Console.h"
#include "cinema/Host.h"
#include "cinema/HostInfo.h"
#include "cinema/Memory.h"
#include "cinema/NetLoopback.h"
#include "cinema/src/net/ClientHost.h"
#include "cinema/src/net/NetJob.h"

namespace fs = std::filesystem;

namespace {

constexpr std::chrono::milliseconds Grace(2000);
constexpr Int64 RecordCost = 1024;  // beside its bytes

Int64 GetCost(Record const& record) { return RecordCost + (record.bytes ? record.bytes->GetSize() : 0); }

// The host program beside the running one, with the plug-ins of this host.
std::vector<std::string> MakeCommand(fs::path const& folder, Int32 api) {
  std::error_code error;
  fs::path const program = fs::read_symlink("/proc/self/exe", error).parent_path() / "cinemahost";
  std::vector<std::string> command{
      program,   "--api", std::to_string(api > 0 ? api : GetApiVersion()), "--cpus", std::to_string(GetCpuCount()),
      "--write", folder};
  std::set<std::string> plugins;
  for (PluginModule const* module : Host::Get()->GetModules())
    if (module->file.GetSuffix() == String("so")) plugins.insert(module->file.GetDirectory().GetString().ToUtf8());
  for (std::string const& place : plugins) command.insert(command.end(), {"--plugins", place});
  command.push_back("--net-client");
  return command;
}

fs::path MakeFolder() {
  std::string name = fs::path(GeGetStartupWritePath().GetString().ToUtf8()) / "client-XXXXXX";
  return mkdtemp(name.data()) ? fs::path(name) : fs::path();
}

}  // namespace

ClientProcess::ClientProcess(LoopbackMachine& machine, Int32 api) : mMachine(machine), mFolder(MakeFolder()) {
  int sockets[2];
  if (mFolder.empty() || ::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, sockets) != 0) {
    GePrint("No client can be started: " + String(std::strerror(errno)));
    return;
  }
  Bool const isStarted = Start(sockets[1], api);
  ::close(sockets[1]);
  if (!isStarted) {
    ::close(sockets[0]);
    return;
  }
  mConnection = std::make_unique<Connection>(
      sockets[0], [this](Int64 length) { return HasRoom(length); },
      [this](Record&& record) { Receive(std::move(record)); }, [this] { Leave(); });
  mAnswers = std::thread([this] { AnswerQuestions(); });
}

Bool ClientProcess::Start(int socket, Int32 api) {
  std::vector<std::string> command = MakeCommand(mFolder, api);
  std::vector<char*> arguments;
  for (std::string& word : command) arguments.push_back(word.data());
  arguments.push_back(nullptr);

  // It gets its end of the socket pair and no other file of this process. Ctrl+C is for this host: it ends its clients
  // when it has what they rendered.
  posix_spawn_file_actions_t files;
  posix_spawn_file_actions_init(&files);
  posix_spawn_file_actions_adddup2(&files, socket, ClientSocket);
  posix_spawn_file_actions_addclosefrom_np(&files, ClientSocket + 1);
  posix_spawnattr_t attributes;
  posix_spawnattr_init(&attributes);
  posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETPGROUP);
  int const error = ::posix_spawn(&mProcess, arguments[0], &files, &attributes, arguments.data(), environ);
  posix_spawnattr_destroy(&attributes);
  posix_spawn_file_actions_destroy(&files);
  if (error == 0) return true;
  mProcess = 0;
  GePrint("No client can be started, " + String(arguments[0]) + ": " + String(std::strerror(error)));
  return false;
}

void ClientProcess::AskToEnd() {
  {
    std::lock_guard const guard(mLock);
    mIsEnding = true;
  }
  mEnd = Clock::now() + (IsAwake() ? Grace : Grace.zero());
  if (mConnection) mConnection->Close();
}

ClientProcess::~ClientProcess() {
  if (mEnd == Clock::time_point::max()) AskToEnd();
  if (mAnswers.joinable()) mAnswers.join();
  mConnection.reset();
  if (mProcess > 0) {
    while (::waitpid(mProcess, nullptr, WNOHANG) == 0) {
      if (Clock::now() >= mEnd) ::kill(mProcess, SIGKILL);
      GeSleep(5);
    }
  }
  std::error_code error;
  if (!mFolder.empty()) fs::remove_all(mFolder, error);
}

Bool ClientProcess::WaitUntilReady(Int32 ms) {
  std::unique_lock guard(mLock);
  mChange.wait_for(guard, std::chrono::milliseconds(ms), [this] { return mIsReady || mHasLeft || !mConnection; });
  return mIsReady && !mHasLeft;
}

// --- the server's side of a job ---

void ClientProcess::BeginJob(Bytes job) {
  if (mConnection) mConnection->Send({RecordKind::Job, 0, std::move(job)});
}
void ClientProcess::EndJob() {
  if (mConnection) mConnection->Send({RecordKind::Stop, 0, nullptr});
}

Int32 ClientProcess::SendMessage(BaseContainer const& message, BaseThread* thread) {
  constexpr Int32 Patience = 5000;
  Record answer;
  if (!mConnection) return NetResult::NetworkFailure;
  Int32 const result = mConnection->Ask(RecordKind::Message, PackMessage(message), thread, Patience, answer);
  return result == NetResult::Delivered ? ReadNumber(*answer.bytes, NetResult::CommunicationFailure) : result;
}

Bool ClientProcess::IsAwake() {
  if (!mConnection) return false;
  mConnection->AskForSign();
  return !mConnection->IsFrozen();
}

// --- what the client says ---

// Who sends without waiting for its answers, or more than a picture has, must not fill the memory.
Bool ClientProcess::HasRoom(Int64 length) {
  Int64 const most = NetJob::GetLargestBuffer() + RecordCost;
  if (length > most) {
    if (!mHasLied.exchange(true))
      GePrint(mMachine.GetName() + " sent " + IntToString(length >> 20) + " MB at once, more than the picture needs.");
    return false;
  }
  std::lock_guard const guard(mLock);
  return length <= most - mHeldBytes;
}

void ClientProcess::Receive(Record&& record) {
  if (record.kind == RecordKind::Idle) mMachine.SetJobCommand(JobCommand::Idle);
  std::lock_guard const guard(mLock);
  if (record.kind == RecordKind::Hello) mIsReady = true;
  if (record.kind == RecordKind::Buffer || record.kind == RecordKind::FileWanted) {
    mHeldBytes += GetCost(record);
    mQuestions.push_back(std::move(record));
  }
  mChange.notify_all();
}

void ClientProcess::Leave() {
  mMachine.SetJobCommand(JobCommand::Idle);
  std::lock_guard const guard(mLock);
  mHasLeft = true;
  if (!mIsEnding) GePrint(mMachine.GetName() + " has left the render network.");
  mChange.notify_all();
}

void ClientProcess::AnswerQuestions() {
  std::unique_lock guard(mLock);
  while (true) {
    mChange.wait(guard, [this] { return mHasLeft || !mQuestions.empty(); });
    if (mHasLeft) return;
    Record question = std::move(mQuestions.front());
    mQuestions.pop_front();
    guard.unlock();
    Record answer = Answer(question);
    Int64 const cost = GetCost(question);
    question = {};
    if (!answer.bytes) mConnection->Close();  // it would wait for ever
    mConnection->Send(std::move(answer));
    guard.lock();
    mHeldBytes -= cost;
  }
}

Record ClientProcess::Answer(Record const& question) const {
  if (!question.bytes) return {RecordKind::Answer, question.number, PackBuffer(NetResult::NetworkFailure, {})};
  if (question.kind == RecordKind::FileWanted) {
    Filename const name = ReadName(*question.bytes);
    Bytes const content = NetJob::ReadFile(name);
    if (content && content->GetData()[0] == 0)
      GePrint(mMachine.GetName() + " asked for " + name.GetString() + ", which the job does not have.");
    return {RecordKind::File, question.number, content};
  }
  NetRenderBuffer in, answer;
  Int32 result = NetResult::CommunicationFailure, unused = 0;
  if (ReadBuffer(*question.bytes, unused, in)) result = mMachine.Send(&in, &answer);
  Record record{RecordKind::Answer, question.number, PackBuffer(result, answer)};
  HostFree(answer.data);
  return record;
}
