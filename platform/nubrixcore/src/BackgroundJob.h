#pragma once

#include <atomic>
#include <condition_variable>
#include <exception>
#include <system_error>
#include <thread>

#include "foundation/Function.h"

namespace Kestal::Nubrix {

// Runs work that takes a while to notice that it should stop, such as the building of a large tree: the caller comes
// back at once when `stop` is set, the work ends on its own thread. One piece of work at a time; it must own or share
// all that it touches.
class BackgroundJob : public Noncopyable {
 public:
  ~BackgroundJob() { finishLeftover(); }

  // False: stopped. An exception of the work is passed on.
  bool run(Function<void()> work, std::atomic<bool> const& stop) {
    finishLeftover();
    auto state = makeSharedPtr<State>();
    state->work = std::move(work);
    auto runWork = [state] {
      try {
        state->work();
      } catch (...) { state->error = std::current_exception(); }
      state->work = {};  // what it shares is given back here, on the side that has time
      std::lock_guard guard(state->mutex);
      state->isDone = true;
      state->changed.notify_all();
    };
    try {
      mThread = std::thread(runWork);
    } catch (std::system_error const&) { runWork(); }  // the system allows no more threads
    std::unique_lock lock(state->mutex);
    while (!state->isDone && !stop) state->changed.wait_for(lock, std::chrono::milliseconds(5));
    if (!state->isDone) return false;
    lock.unlock();
    finishLeftover();
    if (state->error) std::rethrow_exception(state->error);
    return !stop;
  }

 private:
  struct State {
    std::mutex mutex;
    std::condition_variable changed;
    bool isDone = false;
    Function<void()> work;
    std::exception_ptr error;
  };
  void finishLeftover() {
    if (mThread.joinable()) mThread.join();
  }
  std::thread mThread;
};

}
