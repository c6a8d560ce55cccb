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
  ~BackgroundJob() {
    if (mThread.joinable()) mThread.join();
  }

  // Waits for work that goes on after it was stopped. False: stopped again before it ended.
  bool finishLast(std::atomic<bool> const& stop) {
    if (mLast) {
      std::unique_lock lock(mLast->mutex);
      while (!mLast->isDone && !stop) mLast->changed.wait_for(lock, std::chrono::milliseconds(2));
      if (!mLast->isDone) return false;
    }
    if (mThread.joinable()) mThread.join();
    mLast.reset();
    return true;
  }

  // False: stopped. An exception of the work is passed on.
  bool run(Function<void()> work, std::atomic<bool> const& stop) {
    if (!finishLast(stop)) return false;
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
    mLast = state;
    try {
      mThread = std::thread(runWork);
    } catch (std::system_error const&) { runWork(); }  // the system allows no more threads
    if (!finishLast(stop)) return false;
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
  SharedPtr<State> mLast;
  std::thread mThread;
};

}
