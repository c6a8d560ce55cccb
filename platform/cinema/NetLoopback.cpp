/*
 * Plays a render network inside one host. A client's buffer goes through LoopbackMachine::Send,
 * where faults can be injected, to NetJob::Receive; a message of the server goes through
 * NetLoopback::SendMessage to the machine's process, its local client, its callback or its list.
 * Machines called from elsewhere wait in mCalled until Welcome moves them to mMachines, where Find
 * and SendMessage look. The farm and the machines have a lock each, neither of them recursive, so
 * calls that may come back are made after unlocking.
 */
#include "cinema/NetLoopback.h"

#include <algorithm>

#include "cinema/C4DThread.h"
#include "cinema/Console.h"
#include "cinema/Host.h"
#include "cinema/MainLoop.h"
#include "cinema/Memory.h"
#include "cinema/src/net/ClientProcess.h"
#include "cinema/src/net/Connection.h"
#include "cinema/src/net/LocalClient.h"
#include "cinema/src/net/NetJob.h"

// --- a machine ---

LoopbackMachine::LoopbackMachine(String const& name) : mMachine(name) {}
// Defined here because the header only declares ClientProcess and LocalClient, and unique_ptr
// needs the complete types to delete them.
LoopbackMachine::~LoopbackMachine() = default;

std::vector<BaseContainer> LoopbackMachine::GetMessages() {
  std::lock_guard const guard(mLock);
  return mMessages;
}

// `every` must not be 0, as Send divides by it. It applies to the running number of sends, which
// is not reset here: after 4 sends, count = 2 and every = 3 fail the 6th and the 9th.
void LoopbackMachine::FailSends(Int32 result, Int32 count, Int32 every) {
  std::lock_guard const guard(mLock);
  mFailure = result;
  mFailures = count;
  mFailsEvery = every;
}
void LoopbackMachine::LoseAnswers(Int32 count) {
  std::lock_guard const guard(mLock);
  mLostAnswers = count;
}
void LoopbackMachine::Delay(Int32 ms) {
  std::lock_guard const guard(mLock);
  mDelay = ms;
}
void LoopbackMachine::SetJobCommand(Int32 command) {
  std::lock_guard const guard(mLock);
  mCommand = command;
  ShowCommand();
}
void LoopbackMachine::SetConnected(Bool isConnected) {
  std::lock_guard const guard(mLock);
  mConnected = isConnected;
  ShowCommand();
}
Bool LoopbackMachine::HasLeft() const { return mProcess && mProcess->HasLeft(); }
// The caller holds mLock. mCommand keeps the real command while the server is shown Idle, so a
// reconnected machine shows its job again.
void LoopbackMachine::ShowCommand() {
  mMachine.SetCurrentJobCommand(mConnected && mAwake ? mCommand : JobCommand::Idle);
}
// Refreshes mAwake before publishing the command. A machine without a process counts as awake, and
// a process that has left gives None rather than Unreachable, so that nobody waits for its return.
LoopbackMachine::Work LoopbackMachine::GetWork() {
  std::lock_guard const guard(mLock);
  mAwake = !mProcess || mProcess->IsAwake();
  if (HasLeft()) mCommand = JobCommand::Idle;  // perhaps before the job began
  ShowCommand();
  if (mCommand != JobCommand::Renders) return Work::None;
  return mConnected && mAwake ? Work::Runs : Work::Unreachable;
}

// A count goes down with every use; a negative one stays.
static Bool Use(Int32& count) {
  if (count == 0) return false;
  if (count > 0) --count;
  return true;
}

// A disconnected machine or an injected failure returns before the server sees the buffer, and
// neither uses up a lost answer. A lost answer is dropped after the server has done its work,
// which lets a client's repeated send be tested.
Int32 LoopbackMachine::Send(NetRenderBuffer* out, NetRenderBuffer* answer) {
  *answer = {};
  Int32 delay = 0;
  Bool isAnswerLost = false;
  {
    std::lock_guard const guard(mLock);
    if (!mConnected) return NetResult::NetworkFailure;
    if (++mSends % mFailsEvery == 0 && Use(mFailures)) return mFailure;
    isAnswerLost = Use(mLostAnswers);
    delay = mDelay;
  }
  // Sleeps without the lock, so that other threads can still reach the machine during the delay.
  GeSleep(delay);
  mSentBytes += out->size;
  Int32 const result = NetJob::Receive(GetUuid(), *out, *answer);
  if (!isAnswerLost) return result;
  // The caller is told that the send failed and will not free an answer, so it is freed here.
  HostFree(answer->data);
  *answer = {};
  return NetResult::NetworkFailure;
}

Int32 LoopbackMachine::Receive(BaseContainer const& message, BaseThread* thread) {
  {
    std::lock_guard const guard(mLock);
    if (!mConnected || !mAwake) return NetResult::NetworkFailure;
    if (!mProcess && !mLocal && !onMessage) {
      mMessages.push_back(message);
      return NetResult::Delivered;
    }
  }
  // Called without the lock, because a callback may use this machine, for instance SetJobCommand,
  // which locks it again.
  if (mProcess) return mProcess->SendMessage(message, thread);
  if (mLocal) return mLocal->SendMessage(message, thread);
  return onMessage(message) ? NetResult::Delivered : NetResult::CommunicationFailure;
}

void LoopbackMachine::BeginJob(Bytes const& job) {
  {
    std::lock_guard const guard(mLock);
    // Stores the new record and compares it with the previous one by pointer, not by content. A
    // second call with the same record does nothing until EndJob has reset mJob.
    if (std::exchange(mJob, job) == job) return;
  }
  SetJobCommand(JobCommand::Renders);
  if (mProcess) mProcess->BeginJob(job);
  if (mLocal) mLocal->BeginJob(job);
}
void LoopbackMachine::EndJob() {
  {
    std::lock_guard const guard(mLock);
    mJob.reset();
  }
  // A played client turns idle at once. For the others the request is passed on and mCommand is
  // left as it is here.
  if (mProcess)
    mProcess->EndJob();
  else if (mLocal)
    mLocal->End(false);
  else
    SetJobCommand(JobCommand::Idle);
}

// --- the farm ---

NetLoopback& NetLoopback::Get() {
  static NetLoopback farm;
  return farm;
}

// The list holds pointers, so the returned machine stays at its address when the list grows.
LoopbackMachine* NetLoopback::Add(std::unique_ptr<LoopbackMachine> machine) {
  SetGlobalNetRenderService(&NetJob::GetService());
  std::lock_guard const guard(mLock);
  return mMachines.emplace_back(std::move(machine)).get();
}

LoopbackMachine* NetLoopback::AddPlayed(String const& name) { return Add(std::make_unique<LoopbackMachine>(name)); }

LoopbackMachine* NetLoopback::AddLocal(String const& name) {
  LoopbackMachine* const machine = AddPlayed(name);
  machine->mLocal = std::make_unique<LocalClient>(*machine);
  return machine;
}

std::vector<LoopbackMachine*> NetLoopback::AddProcesses(std::vector<String> const& names, Int32 api) {
  constexpr Int32 Patience = 20000;
  std::vector<std::unique_ptr<LoopbackMachine>> started;
  for (String const& name : names) {
    started.push_back(std::make_unique<LoopbackMachine>(name));
    started.back()->mProcess = std::make_unique<ClientProcess>(*started.back(), api);
  }
  std::vector<LoopbackMachine*> added;
  // All processes were started above, so they start up while the first is being waited for. One
  // that does not answer is destroyed with `started`.
  for (auto& machine : started) {
    if (!machine->mProcess->WaitUntilReady(Patience)) continue;
    added.push_back(Add(std::move(machine)));
    NetJob::Join(*added.back());
  }
  return added;
}

// --- other machines ---

void NetLoopback::CallMachines(std::vector<String> const& commands) {
  if (commands.empty()) return;
  constexpr Int64 Patience = 20000;
  SetGlobalNetRenderService(&NetJob::GetService());
  {
    // A block of its own, since Call takes the same lock.
    std::lock_guard const guard(mLock);
    mPatienceEnd = Connection::GetTime() + Patience;
  }
  Call(commands);
}

// HasLeft is true only with a process, so following mProcess after it is fine. A machine that left
// twice is listed twice under one name; Call then skips the second if the first is still there.
void NetLoopback::CallLostMachines() {
  std::vector<String> commands;
  for (LoopbackMachine const* machine : GetMachines())
    if (machine->HasLeft() && machine->mProcess->IsElsewhere() && !machine->mIsSpare)
      commands.push_back(machine->GetName());
  Call(commands);
}

void NetLoopback::DismissMachine(String const& command) {
  std::lock_guard const guard(mLock);
  for (auto const* list : {&mMachines, &mCalled})
    for (auto const& machine : *list) {
      // The name and process tests come first, so the flag is set on matching machines alone. The
      // exchange lets a repeated dismissal pass without a second message, and the flag keeps
      // CallLostMachines from calling the machine again.
      if (machine->GetName() != command || !machine->mProcess || machine->mIsSpare.exchange(true)) continue;
      if (!machine->HasLeft()) GePrint(command + " has left the render network.");
      machine->mProcess->AskToEnd();
    }
}

void NetLoopback::Call(std::vector<String> const& commands) {
  // Declared before the guard, hence destroyed after it has unlocked.
  std::vector<std::unique_ptr<LoopbackMachine>> silent;  // since their last call; they end outside of the lock
  std::lock_guard const guard(mLock);                    // until all are in the list, nobody is welcome
  for (String const& command : commands) {
    auto const isThere = [&](auto const& machine) { return machine->GetName() == command && !machine->HasLeft(); };
    if (std::ranges::any_of(mMachines, isThere) || std::ranges::any_of(mCalled, isThere)) continue;
    // A match has left, or the test above would have skipped the command, so its slot is reused.
    // Entries in mMachines are not replaced, as their pointers have been handed out.
    auto const former = std::ranges::find(mCalled, command, &LoopbackMachine::GetName);
    auto& called = former == mCalled.end() ? mCalled.emplace_back() : *former;
    silent.push_back(std::exchange(called, std::make_unique<LoopbackMachine>(command)));
    LoopbackMachine& machine = *called;
    // The machine is in its slot before the process starts, because Welcome finds it by address.
    machine.mProcess = std::make_unique<ClientProcess>(machine, 0, command);
  }
}

Bool NetLoopback::HasMachines() {
  std::lock_guard const guard(mLock);
  return !mMachines.empty() || !mCalled.empty();
}

Bool NetLoopback::IsAwaited() {
  std::lock_guard const guard(mLock);
  return Connection::GetTime() < mPatienceEnd &&
         std::ranges::any_of(mCalled, [](auto const& machine) { return !machine->HasLeft(); });
}

void NetLoopback::Welcome(LoopbackMachine& machine) {
  {
    std::lock_guard const guard(mLock);
    auto const called = std::ranges::find(mCalled, &machine, &std::unique_ptr<LoopbackMachine>::get);
    // A machine that is not waiting in mCalled is ignored, so a repeated welcome has no effect.
    if (called == mCalled.end()) return;
    mMachines.push_back(std::move(*called));
    mCalled.erase(called);
  }
  GePrint(machine.GetName() + " takes part.");
  NetJob::Join(machine);
}

void NetLoopback::RenderHereToo() {
  // AddLocal belongs on the main thread. A spare local client from an earlier call is used again
  // instead of adding a second one.
  PostToMainThread([this] {
    std::vector<LoopbackMachine*> const machines = GetMachines();
    auto const spare =
        std::ranges::find_if(machines, [](LoopbackMachine* machine) { return machine->mIsSpare && machine->mLocal; });
    LoopbackMachine* const here = spare == machines.end() ? AddLocal("This machine") : *spare;
    here->mIsSpare = true;
    NetJob::Join(*here);
  });
}

std::vector<LoopbackMachine*> NetLoopback::GetMachines() {
  std::lock_guard const guard(mLock);
  std::vector<LoopbackMachine*> machines;
  for (auto const& machine : mMachines) machines.push_back(machine.get());
  return machines;
}

static LoopbackMachine* FindIn(std::vector<LoopbackMachine*> const& machines, C4DUuid const& id) {
  for (LoopbackMachine* machine : machines)
    if (machine->GetUuid() == id) return machine;
  return nullptr;
}

Machine* NetLoopback::Find(C4DUuid const& id) {
  LoopbackMachine* const machine = FindIn(GetMachines(), id);
  return machine ? &machine->mMachine : nullptr;
}

Int32 NetLoopback::SendMessage(C4DUuid const& client, BaseContainer const& message, BaseThread* thread) {
  // Works on a copy of the list, so the farm stays usable while the message waits for its answer.
  LoopbackMachine* const machine = FindIn(GetMachines(), client);
  return machine ? machine->Receive(message, thread) : NetResult::CommunicationFailure;
}

void NetLoopback::RemoveAll() {
  std::vector<std::unique_ptr<LoopbackMachine>> leaving;
  {
    std::lock_guard const guard(mLock);
    leaving.swap(mMachines);
    std::ranges::move(mCalled, std::back_inserter(leaving));
    // The moved entries are null now, and the searches by name would follow them.
    mCalled.clear();
  }
  for (auto const& machine : leaving)
    if (machine->mProcess) machine->mProcess->AskToEnd();
  // Cleared by hand so that the machines are gone before the service is withdrawn.
  leaving.clear();
  SetGlobalNetRenderService(nullptr);
}

// Clients that live in this process need the main loop.
Int32 NetLoopback::RunJob(BaseDocument* document, BaseContainer const& settings, MultipassBitmap* bitmap,
                          RENDERFLAGS flags, BaseThread* thread) {
  RenderRequest request;
  request.document = document;
  request.settings = settings;
  request.bitmap = bitmap;
  request.flags = flags;
  request.thread = thread;
  // Another thread may simply block here. The main thread has to keep pumping, so there the job
  // gets a thread of its own.
  if (!GeIsMainThread()) return NetJob::Run(std::move(request));

  class JobThread final : public C4DThread {
   public:
    explicit JobThread(RenderRequest& request) : mRequest(request) {}
    ~JobThread() override { End(true); }
    void Main() override { result = NetJob::Run(std::move(mRequest)); }
    Bool TestDBreak() override { return mOuter && mOuter->TestBreak(); }
    Int32 result = RenderResult::Failed;

   private:
    RenderRequest& mRequest;
    // Puts this thread into the request and keeps the caller's, whose break TestDBreak passes on.
    // mRequest must stay declared before it, as members are initialized in that order.
    BaseThread* const mOuter = std::exchange(mRequest.thread, this);
  } job(request);
  if (!job.Start()) return RenderResult::Failed;
  while (job.IsRunning()) Host::Get()->Pump(5);
  return job.result;
}
