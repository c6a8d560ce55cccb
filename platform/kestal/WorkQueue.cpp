/*
 * Keeps pieces of work in order by letting each new thread join its predecessor first.
 */
#include "kestal/WorkQueue.h"

#include <memory>
#include <system_error>

namespace Kestal {

void WorkQueue::run(std::function<void()> work) {
  // Shared, because the lambda gets copied and a std::thread cannot be.
  auto const former = std::make_shared<std::thread>(std::move(mThread));
  auto const runInTurn = [former, work = std::move(work)] {
    if (former->joinable()) former->join();
    work();
  };
  try {
    mThread = std::thread(runInTurn);
  } catch (std::system_error const&) { runInTurn(); }
}

void WorkQueue::finish() {
  if (mThread.joinable()) mThread.join();
}

}
