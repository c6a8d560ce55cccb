/*
 * Starts a client program, here or through a command that reaches another machine, and serves it
 * over a socket pair until it ends. Records from the client come in through Receive, which notes
 * its state and queues its questions; a thread of its own answers them in AnswerQuestions, and
 * another one prints what the client writes to its error output. mLock guards the state and the
 * queue that they share, and mChange tells of changes. Without a started process mConnection stays
 * null, and the methods for jobs and messages then do nothing or report failure.
 */
#include "cinema/src/net/ClientProcess.h"

#include <fcntl.h>
#include <spawn.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <cstring>
#include <iterator>
#include <set>
#include <sstream>

#include "cinema/Console.h"
#include "cinema/Host.h"
#include "cinema/HostInfo.h"
#include "cinema/Memory.h"
#include "cinema/NetLoopback.h"
#include "cinema/Problems.h"
#include "cinema/src/HostState.h"
#include "cinema/src/net/Builds.h"
#include "cinema/src/net/NetJob.h"

namespace fs = std::filesystem;

namespace {

// What an awake client gets to end by itself before the destructor kills it.
constexpr std::chrono::milliseconds Grace(2000);
constexpr Int64 RecordCost = 1024;  // beside its bytes

// A question without bytes costs something, too, so a flood of empty ones also reaches the limit
// in HasRoom.
Int64 GetCost(Record const& record) { return RecordCost + (record.bytes ? record.bytes->GetSize() : 0); }

// ssh joins the words of a command, and the shell there splits them again, also when `env` or `sshpass` runs it. Other
// ways keep them as they are.
Bool JoinsWords(std::string const& way) {
  std::istringstream words(way);
  // Only the file name of a word counts: "env A=1 /usr/bin/ssh pc" joins words, "sshpass" alone
  // does not.
  return std::any_of(std::istream_iterator<std::string>(words), {},
                     [](std::string const& word) { return fs::path(word).filename() == "ssh"; });
}

// For a POSIX shell: it's becomes 'it'\''s'. A quote cannot stand inside single quotes, so they
// are closed around an escaped one.
std::string Quote(std::string const& word) {
  std::string quoted = "'";
  for (char const letter : word) quoted += letter == '\'' ? "'\\''" : std::string(1, letter);
  return quoted + "'";
}

// The host program beside the running one, with the plug-ins of this host. Another machine has them at the same place.
std::vector<std::string> MakeCommand(std::string const& way, fs::path const& folder, Int32 api) {
  std::error_code error;
  fs::path const program = fs::read_symlink("/proc/self/exe", error).parent_path() / "cinemahost";
  std::vector<std::string> command{program, "--api", std::to_string(api > 0 ? api : GetApiVersion())};
  // Only a client on this machine gets a folder from here; with a way the constructor leaves it
  // empty.
  if (!folder.empty()) command.insert(command.end(), {"--write", folder});
  if (Int32 const count = GetHostState()->options.cpuCount; count > 0)
    command.insert(command.end(), {"--cpus", std::to_string(count)});
  // A set, since several modules may lie in one folder, which is then named once.
  std::set<std::string> plugins;
  for (PluginModule const* module : Host::Get()->GetModules())
    if (module->file.GetSuffix() == String("so")) plugins.insert(module->file.GetDirectory().GetString().ToUtf8());
  for (std::string const& place : plugins) command.insert(command.end(), {"--plugins", place});
  command.push_back("--net-client");
  if (way.empty()) return command;
  // Just the command is quoted. The way itself is left for the local shell to split.
  if (JoinsWords(way)) std::ranges::transform(command, command.begin(), Quote);
  // "ssh pc" becomes: sh -c 'exec ssh pc "$@"' sh program --api and so on. The second "sh" fills
  // $0, so that "$@" begins with the program. Through exec the shell turns into the way, and
  // mProcess is the way's own number.
  command.insert(command.begin(), {"/bin/sh", "-c", "exec " + way + " \"$@\"", "sh"});
  return command;
}

// Among the temporary files where the host's own folder cannot be written.
fs::path MakeFolder() {
  std::error_code error;
  for (fs::path const& place :
       {fs::path(GeGetStartupWritePath().GetString().ToUtf8()), fs::temp_directory_path(error)}) {
    // mkdtemp replaces the six X in place, so name is the real folder afterwards.
    std::string name = place / "client-XXXXXX";
    if (!place.empty() && mkdtemp(name.data())) return name;
  }
  return {};
}

}  // namespace

ClientProcess::ClientProcess(LoopbackMachine& machine, Int32 api, String const& way)
    : mMachine(machine), mWay(way.ToUtf8()), mFolder(mWay.empty() ? MakeFolder() : fs::path()) {
  int line[] = {-1, -1}, errors[] = {-1, -1};
  auto const open = [](int* ends) { return ::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) == 0; };
  // Stops at the first failure, so errno still tells of that one in the message below.
  Bool const isPrepared = (!mWay.empty() || !mFolder.empty()) && open(line) && open(errors);
  if (!isPrepared) GePrint("No client can be started: " + String(std::strerror(errno)));
  Bool const isStarted = isPrepared && Start(line[1], errors[1], MakeCommand(mWay, mFolder, api));
  ::close(line[1]);
  ::close(errors[1]);
  // The client's ends are closed here by now: as long as this process held them, it would not see
  // the end of the line when the client goes.
  mErrors = errors[0];
  if (!isStarted) {
    ::close(line[0]);
    return;
  }
  mWords = std::thread([this] { RepeatWords(); });
  mConnection = std::make_unique<Connection>(
      line[0], line[0], mWay.empty() ? Connection::Near : Connection::Far,
      [this](Int64 length) { return HasRoom(length); }, [this](Record&& record) { Receive(std::move(record)); },
      [this] { Leave(); });
  // Last, because this thread answers through mConnection.
  mAnswers = std::thread([this] { AnswerQuestions(); });
}

// Takes the command by value: the argument pointers lead into its words, which must stay until the
// process is spawned.
Bool ClientProcess::Start(int line, int errors, std::vector<std::string> command) {
  std::vector<char*> arguments;
  for (std::string& word : command) arguments.push_back(word.data());
  arguments.push_back(nullptr);

  // The line is its standard input and output, and it gets no other file of this process. Ctrl+C is for this host: it
  // ends its clients when it has what they rendered. The way to another machine has no terminal to ask for a password.
  posix_spawn_file_actions_t files;
  posix_spawn_file_actions_init(&files);
  posix_spawn_file_actions_adddup2(&files, line, STDIN_FILENO);
  posix_spawn_file_actions_adddup2(&files, line, STDOUT_FILENO);
  posix_spawn_file_actions_adddup2(&files, errors, STDERR_FILENO);
  posix_spawn_file_actions_addclosefrom_np(&files, STDERR_FILENO + 1);
  posix_spawnattr_t attributes;
  posix_spawnattr_init(&attributes);
  // Both ways make the client the leader of a new process group, which the destructor needs to
  // kill it along with its children.
  posix_spawnattr_setflags(&attributes, mWay.empty() ? POSIX_SPAWN_SETPGROUP : POSIX_SPAWN_SETSID);
  // Returns the error instead of setting errno.
  int const error = ::posix_spawn(&mProcess, arguments[0], &files, &attributes, arguments.data(), environ);
  posix_spawnattr_destroy(&attributes);
  posix_spawn_file_actions_destroy(&files);
  if (error == 0) return true;
  // The destructor waits for and kills only a positive number; the negative of 0 would mean this
  // host's own group.
  mProcess = 0;
  GePrint("No client can be started, " + String(arguments[0]) + ": " + String(std::strerror(error)));
  return false;
}

void ClientProcess::RepeatWords() {
  // A duplicate, since fclose closes what it was given, and the destructor still needs mErrors to
  // shut the socket down.
  std::FILE* const words = ::fdopen(::dup(mErrors), "r");
  char* line = nullptr;
  std::size_t room = 0;
  while (::getline(&line, &room, words) > 0)
    GePrint(mMachine.GetName() + ": " + String::FromUtf8(line, Int64(std::strcspn(line, "\r\n"))));
  std::free(line);
  std::fclose(words);
}

void ClientProcess::AskToEnd() {
  {
    std::lock_guard const guard(mLock);
    // Set before the connection closes, so that Leave does not report an expected end.
    mIsEnding = true;
  }
  // A frozen client gets no time at all. The time runs from here, not from the destructor: clients
  // that are all asked first and destroyed afterwards spend it side by side.
  mEnd = Clock::now() + (IsAwake() ? Grace : Grace.zero());
  if (mConnection) mConnection->Close();
}

ClientProcess::~ClientProcess() {
  // The greatest time stands for a client that has not been asked yet.
  if (mEnd == Clock::time_point::max()) AskToEnd();
  // Before the connection goes, which this thread still uses.
  if (mAnswers.joinable()) mAnswers.join();
  mConnection.reset();
  if (mProcess > 0) {
    // 0 means that it still runs. Its number, once it has ended, or -1 on an error leaves the
    // loop.
    while (::waitpid(mProcess, nullptr, WNOHANG) == 0) {
      if (Clock::now() >= mEnd) ::kill(-mProcess, SIGKILL);  // and what it has started
      GeSleep(5);
    }
  }
  ::shutdown(mErrors, SHUT_RD);  // others may still hold the end of a process that has gone
  // The shutdown above gives getline its end of file, without which this could wait for ever.
  if (mWords.joinable()) mWords.join();
  ::close(mErrors);
  std::error_code error;
  // Only now that the process is gone, which could otherwise still write there.
  if (!mFolder.empty()) fs::remove_all(mFolder, error);
}

Bool ClientProcess::WaitUntilReady(Int32 ms) {
  std::unique_lock guard(mLock);
  // Also wakes for a client that has left, so that nobody sits out the whole time for it.
  mChange.wait_for(guard, std::chrono::milliseconds(ms), [this] { return mIsReady || mHasLeft || !mConnection; });
  // mIsReady stays set when a client leaves later, so both are needed.
  return mIsReady && !mHasLeft;
}

Bool ClientProcess::HasLeft() {
  std::lock_guard const guard(mLock);
  return mHasLeft || !mConnection;
}

// --- the server's side of a job ---

// The same for all machines that had the former job.
static Bytes FindChanges(Bytes const& former, Bytes const& next) {
  static std::mutex lock;
  // Weak, so that remembering the pair keeps no old job in memory. An expired one gives null and
  // matches no job, even if a new one lies at the same address.
  static std::weak_ptr<ByteBuffer> lastFormer, lastNext;
  static Bytes changes;
  std::lock_guard const guard(lock);
  if (lastFormer.lock() != former || lastNext.lock() != next) changes = PackChanges(*former, *next);
  lastFormer = former;
  lastNext = next;
  return changes;
}

void ClientProcess::BeginJob(Bytes job) {
  if (!mConnection) return;
  // Only a client reached by a way gets mere changes, and only from its second job on. Null, also
  // from FindChanges, means that the whole job is sent.
  Bytes const changes = mJob && !mWay.empty() ? FindChanges(mJob, job) : nullptr;
  mConnection->Send(changes ? Record{RecordKind::NextJob, 0, changes} : Record{RecordKind::Job, 0, job});
  // The client applies the next changes to the job it received last, so this must be exactly what
  // was sent.
  mJob = std::move(job);
}
void ClientProcess::EndJob() {
  if (mConnection) mConnection->Send({RecordKind::Stop, 0, nullptr});
}

Int32 ClientProcess::SendMessage(BaseContainer const& message, BaseThread* thread) {
  constexpr Int32 Patience = 5000;
  Record answer;
  if (!mConnection) return NetResult::NetworkFailure;
  Int32 const result = mConnection->Ask(RecordKind::Message, PackMessage(message), thread, Patience, answer);
  // Delivered says only that an answer came; whether a plug-in took the message is the number
  // inside it.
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
  // The allowance covers the cost that GetCost adds, so a single buffer of the largest size still
  // fits.
  Int64 const most = NetJob::GetLargestBuffer() + RecordCost;
  if (length > most) {
    if (!mHasLied.exchange(true))
      GePrint(mMachine.GetName() + " sent " + IntToString(length >> 20) + " MB at once, more than the picture needs.");
    return false;
  }
  std::lock_guard const guard(mLock);
  // This refusal may pass, unlike the one above: if 64 MB are allowed and 40 held, 30 more fit
  // only after AnswerQuestions has given some back.
  return length <= most - mHeldBytes;
}

void ClientProcess::Receive(Record&& record) {
  // Greet takes mLock itself, so it has to come before the guard below.
  if (record.kind == RecordKind::Hello) return Greet(record);
  if (record.kind == RecordKind::Warning || record.kind == RecordKind::Error) return RepeatProblem(record);
  if (record.kind == RecordKind::Idle) mMachine.SetJobCommand(JobCommand::Idle);
  std::lock_guard const guard(mLock);
  if (record.kind == RecordKind::Buffer || record.kind == RecordKind::FileWanted) {
    // Counted from here until the answer has been sent.
    mHeldBytes += GetCost(record);
    mQuestions.push_back(std::move(record));
  }
  mChange.notify_all();
}

void ClientProcess::RepeatProblem(Record const& record) const {
  if (!record.bytes) return;
  std::string const words(reinterpret_cast<char const*>(record.bytes->GetData()), std::size_t(record.bytes->GetSize()));
  // The client's job folder stands before the first line break, the text after it: "/tmp/a/job\nNo
  // texture" splits into these two. Without a break all of it is the folder and the text is empty.
  std::size_t const end = std::min(words.find('\n'), words.size());
  std::string const text =
      NetJob::TranslateProblem(words.substr(std::min(end + 1, words.size())), words.substr(0, end));
  auto* const print = record.kind == RecordKind::Error ? GePrintError : GePrintWarning;
  if (!text.empty()) print(mMachine.GetName() + ": " + String(text.c_str()));
}

// A client with other builds, or a greeting without bytes, counts as having left: waiting callers
// wake, and no question is answered.
void ClientProcess::Greet(Record const& hello) {
  auto const* const builds = hello.bytes ? reinterpret_cast<char const*>(hello.bytes->GetData()) : nullptr;
  Bool const isSame = builds && AreSameBuilds(GetBuilds(), std::string(builds, std::size_t(hello.bytes->GetSize())));
  {
    std::lock_guard const guard(mLock);
    (isSame ? mIsReady : mHasLeft) = true;
    if (!isSame) GePrint(mMachine.GetName() + " has another version of this program.");
    mChange.notify_all();
  }
  // Outside the lock, and only for clients that were reached by a way.
  if (isSame && !mWay.empty()) NetLoopback::Get().Welcome(mMachine);
}

void ClientProcess::Leave() {
  mMachine.SetJobCommand(JobCommand::Idle);
  std::lock_guard const guard(mLock);
  // Known are the ends that Greet has already reported and those that AskToEnd wanted; they print
  // nothing more.
  Bool const isKnown = std::exchange(mHasLeft, true) || mIsEnding;
  if (!isKnown)
    GePrint(mMachine.GetName() + (mIsReady ? " has left the render network."
                                           : " does not take part: no client of this host answers there."));
  mChange.notify_all();
}

void ClientProcess::AnswerQuestions() {
  std::unique_lock guard(mLock);
  while (true) {
    mChange.wait(guard, [this] { return mHasLeft || !mQuestions.empty(); });
    // Questions still in the queue are dropped, as nobody is there for the answers.
    if (mHasLeft) return;
    Record question = std::move(mQuestions.front());
    mQuestions.pop_front();
    // Receive and HasRoom need the lock while a render or a file takes its time here.
    guard.unlock();
    Record answer = Answer(question);
    Int64 const cost = GetCost(question);
    // Frees the question's bytes before the answer goes out.
    question = {};
    if (!answer.bytes) mConnection->Close();  // it would wait for ever
    mConnection->Send(std::move(answer));
    guard.lock();
    mHeldBytes -= cost;
  }
}

Record ClientProcess::Answer(Record const& question) const {
  // The bytes are missing, but the client still waits for this number, so it gets a failure.
  if (!question.bytes) return {RecordKind::Answer, question.number, PackBuffer(NetResult::NetworkFailure, {})};
  if (question.kind == RecordKind::FileWanted) {
    Filename name;
    FileStamp known;
    ReadWish(*question.bytes, name, known);
    // May be null; AnswerQuestions then closes the connection.
    Bytes const answer = NetJob::ReadFile(name, known);
    if (answer && answer->GetData()[0] == FileHead::Missing)
      GePrint(mMachine.GetName() + " asked for " + name.GetString() + ", which the job does not have.");
    return {RecordKind::File, question.number, answer};
  }
  NetRenderBuffer in, answer;
  // A question's head has a result field, too, which means nothing in this direction.
  Int32 result = NetResult::CommunicationFailure, unused = 0;
  if (ReadBuffer(*question.bytes, unused, in)) result = mMachine.Send(&in, &answer);
  Record record{RecordKind::Answer, question.number, PackBuffer(result, answer)};
  // The record has been packed by now, so the buffer that Send filled can go.
  HostFree(answer.data);
  return record;
}
