#include "cinema/C4DThread.h"

#include <sys/resource.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <string>
#include <system_error>
#include <thread>

#include "cinema/Console.h"
#include "cinema/src/HostState.h"
#include "cinema/src/net/ThreadMachine.h"

namespace {

thread_local BaseThread* tCurrentThread = nullptr;

Int32 NiceValue(Int32 priority) {
  switch (priority) {
    case 1001:
      return 5;
    case 1002:
      return 10;
    default:
      return 0;
  }
}

}  // namespace

struct BaseThread::State {
  std::mutex lock;
  std::condition_variable ended;
  std::thread thread;  // joined by the next start or end
  std::thread::id runner;
  std::atomic<Bool> running{false};
  std::atomic<Bool> breakWanted{false};

  // The system thread is in its last steps once Main has returned: whoever takes it out of the record joins it.
  void JoinFinished(std::unique_lock<std::mutex>& guard) {
    if (!thread.joinable()) return;
    std::thread finished = std::move(thread);
    guard.unlock();
    finished.join();
    guard.lock();
  }
};

BaseThread::BaseThread() : mState(std::make_unique<State>()) {}
BaseThread::~BaseThread() = default;

Bool BaseThread::TestBreak() const {
  if (mState->breakWanted || IsHostStopping()) return true;
  return const_cast<C4DThread*>(static_cast<C4DThread const*>(this))->TestDBreak();
}

void BaseThread::End(Bool wait) {
  // Under the lock, so that a start on another thread either sees the wish or comes after it.
  std::unique_lock guard(mState->lock);
  mState->breakWanted = true;
  if (!wait || (mState->running && mState->runner == std::this_thread::get_id())) return;
  mState->ended.wait(guard, [this] { return !mState->running; });
  mState->JoinFinished(guard);
}

Bool BaseThread::IsRunning() const { return mState->running; }

C4DThread::C4DThread() = default;
C4DThread::~C4DThread() { End(true); }
char const* C4DThread::GetThreadName() { return "C4DThread"; }
Bool C4DThread::TestDBreak() { return false; }

Bool C4DThread::Start(Int32 mode, Int32 priority) {
  State& state = *mState;
  std::unique_lock guard(state.lock);
  if (state.running) return false;
  state.running = true;
  state.breakWanted = false;
  state.JoinFinished(guard);

  // Without memory the thread ends and the process goes on. Any other exception that leaves Main must end the process
  // and say so, which is what noexcept does.
  auto run = [this, &state]() noexcept {
    BaseThread* const outer = std::exchange(tCurrentThread, this);
    try {
      Main();
    } catch (std::bad_alloc const&) { GePrint("There was not enough memory to go on."); }
    tCurrentThread = outer;
    std::lock_guard finish(state.lock);
    state.running = false;
    state.runner = {};
    state.ended.notify_all();
  };

  if (mode == 0) {
    state.runner = std::this_thread::get_id();
    guard.unlock();
    run();
    return true;
  }

  try {
    std::string const name = std::string(GetThreadName()).substr(0, 15);  // the system keeps 15 characters
    state.thread = std::thread([run, name, priority, machine = GetThreadMachine()]() noexcept {
      SetThreadMachine(machine);
      pthread_setname_np(pthread_self(), name.c_str());
      if (Int32 const nice = NiceValue(priority)) setpriority(PRIO_PROCESS, id_t(gettid()), nice);
      run();
    });
  } catch (std::exception const&) {  // no more threads, or no memory for one
    state.running = false;
    state.ended.notify_all();
    return false;
  }
  state.runner = state.thread.get_id();
  return true;
}

BaseThread* GetCurrentThread() { return tCurrentThread; }

Int32 GetCurrentThreadId() {
  static std::atomic<Int32> last{0};
  thread_local Int32 const id = ++last;
  return id;
}

static std::atomic<Int32> gMainThread{0};  // id of the thread that started the host; 0 before

void MarkMainThread() { gMainThread = GetCurrentThreadId(); }

Bool GeIsMainThread() {
  Int32 const main = gMainThread;
  return main != 0 ? main == GetCurrentThreadId() : gettid() == getpid();
}

void GeSleep(Int32 ms) {
  if (ms > 0) std::this_thread::sleep_for(std::chrono::milliseconds(ms));
}
