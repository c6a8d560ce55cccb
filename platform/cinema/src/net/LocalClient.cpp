/*
 * Renders a job on a thread within the server's own process. BeginJob starts the thread; Main
 * binds the service to it, renders the record and reports the machine idle. The service has an
 * active job only from Begin to End, and its lock guards the change, as other threads may ask
 * meanwhile. Messages to plug-ins take another way, through the main thread.
 */
#include "cinema/src/net/LocalClient.h"

#include <future>
#include <mutex>
#include <optional>

#include "cinema/Host.h"
#include "cinema/HostInfo.h"
#include "cinema/MainLoop.h"
#include "cinema/NetLoopback.h"
#include "cinema/src/net/ClientHost.h"
#include "cinema/src/net/ClientRender.h"
#include "cinema/src/net/NetJob.h"
#include "cinema/src/net/ThreadMachine.h"

// Threads that a plug-in keeps may outlive the client: then there is no job.
class LocalClient::Service final : public NetRenderService {
 public:
  explicit Service(LoopbackMachine& machine) : mMachine(machine) {}
  void Begin(JobRecord const& job) {
    std::lock_guard const guard(mLock);
    mActive.emplace(job.job, job.server, this, true);
  }
  void End() {
    std::lock_guard const guard(mLock);
    mActive.reset();
  }

  RenderJob* GetActive() override {
    std::lock_guard const guard(mLock);
    return mActive ? &*mActive : nullptr;
  }
  Int32 SendData(C4DUuid const&, NetRenderBuffer const& out, NetRenderBuffer& answer, BaseThread*) override {
    if (!GetActive()) return NetResult::CommunicationFailure;
    NetRenderBuffer sent = out;
    return mMachine.Send(&sent, &answer);
  }
  Bool GetFile(Filename const& name, BaseThread*, Filename& localCopy) override {
    localCopy = NetJob::FindFile(name);  // the disk is the same
    return localCopy.IsSet();
  }

 private:
  LoopbackMachine& mMachine;
  std::mutex mLock;
  std::optional<RenderJob> mActive;
};

LocalClient::LocalClient(LoopbackMachine& machine) : mMachine(machine), mService(std::make_shared<Service>(machine)) {}

LocalClient::~LocalClient() {
  // Only asks the thread to end; waiting for it here would stop the main loop.
  End(false);
  while (IsRunning()) Host::Get()->Pump(5);  // a renderer may need the main loop to end
  End(true);
}

void LocalClient::BeginJob(Bytes job) {
  End(true);  // a former one that is still ending
  // Main reads mJob without a lock, so it may change only when no thread runs.
  mJob = std::move(job);
  // Without a thread Main never reports that the machine is idle, so it is done here.
  if (!Start()) mMachine.SetJobCommand(JobCommand::Idle);
}

void LocalClient::Main() {
  SetThreadMachine(mService);
  RenderReceivedJob(*mJob, GeGetStartupWritePath() + Filename("local") + Filename("job.c4d"), *mService, *this,
                    [this](JobRecord const& job) { mService->Begin(job); });
  // In this order, so that a machine reported idle has no active job any more.
  mService->End();
  mMachine.SetJobCommand(JobCommand::Idle);
}

Int32 LocalClient::SendMessage(BaseContainer const& message, BaseThread* thread) {
  constexpr std::chrono::milliseconds Patience(5000), Look(10);
  // Shared with the posted function, which may run after the caller has given up; the message is
  // copied for the same reason.
  auto const answer = std::make_shared<std::promise<Bool>>();
  std::future<Bool> isTaken = answer->get_future();
  PostToMainThread([answer, sent = BaseContainer(message)]() mutable {
    answer->set_value(Host::Get()->Send(MessageToClient, &sent));
  });
  // At most 500 looks of 10 ms, with the thread's break tested after each.
  for (auto waited = Look; waited <= Patience; waited += Look) {
    if (isTaken.wait_for(Look) == std::future_status::ready)
      return isTaken.get() ? NetResult::Delivered : NetResult::CommunicationFailure;
    if (thread && thread->TestBreak()) return NetResult::NetworkFailure;
  }
  return NetResult::CommunicationFailure;
}
