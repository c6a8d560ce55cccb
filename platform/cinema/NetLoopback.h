#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <vector>

#include "cinema/NetRender.h"
#include "cinema/RenderTypes.h"

class ByteBuffer;
class ClientProcess;
class LocalClient;

// A client of this host. Any thread.
class LoopbackMachine {
 public:
  explicit LoopbackMachine(String const& name);
  ~LoopbackMachine();
  C4DUuid GetUuid() const { return mMachine.GetUuid(); }
  String GetName() const { return mMachine.GetName(); }

  // A played client: a test speaks for it.
  Int32 Send(NetRenderBuffer* out, NetRenderBuffer* answer);  // as NetSendData from this machine
  std::function<Bool(BaseContainer const&)> onMessage;        // server's messages; none: kept in GetMessages
  std::vector<BaseContainer> GetMessages();
  void SetJobCommand(Int32 command);

  // Faults, for played and real clients; a count of -1: until cleared by 0.
  void FailSends(Int32 result, Int32 count = 1, Int32 every = 1);  // any number; the server is not reached
  void LoseAnswers(Int32 count = 1);          // the server handles the buffer, the client gets NetworkFailure
  void Delay(Int32 ms);                       // of every buffer on its way to the server
  void Disconnect() { SetConnected(false); }  // NetworkFailure both ways, and idle to the server
  void Reconnect() { SetConnected(true); }
  Int64 GetSentBytes() const { return mSentBytes; }

 private:
  friend class NetLoopback;
  friend class NetJob;
  Int32 Receive(BaseContainer const& message, BaseThread*);  // from the server: a NetResult
  void BeginJob(std::shared_ptr<ByteBuffer> const& record);  // a job begins once
  void EndJob();
  enum class Work { None, Unreachable, Runs };
  Work GetWork();  // of the job's thread, again and again: so frozen processes are noticed
  void SetConnected(Bool isConnected);
  void ShowCommand();
  Bool HasLeft() const;

  Machine mMachine;
  std::atomic<Int64> mSentBytes{0};
  std::mutex mLock;  // guards what follows
  std::vector<BaseContainer> mMessages;
  std::shared_ptr<ByteBuffer> mJob;
  Int32 mFailure = NetResult::Delivered, mFailures = 0, mFailsEvery = 1, mSends = 0, mLostAnswers = 0, mDelay = 0,
        mCommand = JobCommand::Idle;
  Bool mConnected = true, mAwake = true;
  std::atomic<Bool> mIsSpare{false};        // it only steps in for others, or was dismissed
  std::unique_ptr<ClientProcess> mProcess;  // neither this nor the next: played
  std::unique_ptr<LocalClient> mLocal;
};

// A render farm on this machine: the running host serves jobs to its client processes and to clients that tests play.
// No port is opened. Main thread, but where it is said.
class NetLoopback {
 public:
  static NetLoopback& Get();
  LoopbackMachine* AddPlayed(String const& name);
  LoopbackMachine* AddLocal(String const& name);  // a real client inside this process, at most one per job
  // `cinemahost --net-client` with the plug-ins of this host, side by side; those that answered within 20 s. They join
  // a running job.
  std::vector<LoopbackMachine*> AddProcesses(std::vector<String> const& names, Int32 api = 0);
  // The same on other machines, but for those that are there already. Each command runs there what is appended to it,
  // with its standard input and output as the line between them, and names the machine: "ssh node1". They join when
  // they answer, also in the midst of a job.
  void CallMachines(std::vector<String> const& commands);
  void CallLostMachines();                     // those that took part before; nobody waits for them
  void DismissMachine(String const& command);  // one that was called; also in the midst of a job
  void RemoveAll();                            // ends processes it started; no job may run
  // Any thread
  std::vector<LoopbackMachine*> GetMachines();
  Bool HasMachines();                // or called some
  Bool IsAwaited();                  // a machine that was called may still answer
  void Welcome(LoopbackMachine&);    // it has
  void RenderHereToo();              // this host becomes a client of the running job
  Machine* Find(C4DUuid const& id);  // null = unknown
  Int32 SendMessage(C4DUuid const& client, BaseContainer const& message, BaseThread* thread);  // a NetResult
  // Blocks; a RenderResult. The renderer saves the picture itself, where the settings say.
  Int32 RunJob(BaseDocument* doc, BaseContainer const& settings, MultipassBitmap* bitmap, RENDERFLAGS flags,
               BaseThread* thread);

 private:
  LoopbackMachine* Add(std::unique_ptr<LoopbackMachine>);
  void Call(std::vector<String> const& commands);

  std::mutex mLock;  // guards the lists; machines stay until RemoveAll
  std::vector<std::unique_ptr<LoopbackMachine>> mMachines, mCalled;
  Int64 mPatienceEnd = 0;  // ms; then nobody waits for those that were called
};
