/*
 * Checks when jobs behind futures run, are shared or are given up, depending on who still holds a
 * future. The fixture keeps a one-worker scheduler busy with a gate job, so that futures can be
 * dropped or revived before the worker reaches their jobs. The cache tests count runs to tell a
 * shared job from a new one, and the callback test checks that a value is there when its callback
 * is called.
 */
#include <gtest/gtest.h>

#include <barrier>
#include <latch>
#include <thread>

#include "foundation/FutureCache.h"

using namespace Kestal;

namespace {

// A scheduler with one worker that is busy while the gate is shut.
class FutureJobs : public testing::Test {
 protected:
  void shut() {
    gate = makeSharedPtr<SharedFutureTask<int>>([this] {
      while (!isOpen) std::this_thread::yield();
      return 0;
    });
    // Queued jobs could still be taken by the worker if this returned before the gate is running,
    // hence the wait for that state.
    scheduler.submit(gate, TaskPriority::Normal, TaskNesting::Independent);
    while (gate->getState() != Task::Running) std::this_thread::yield();
  }
  void open() {
    isOpen = true;
    gate->wait();
  }
  SharedPtr<SharedFutureTask<int>> start(Function<int()> job) {
    auto task = makeSharedPtr<SharedFutureTask<int>>(std::move(job));
    scheduler.submit(task, TaskPriority::Normal, TaskNesting::Independent);
    return task;
  }

  // Declared ahead of the scheduler, so it outlives the worker that polls it.
  std::atomic<bool> isOpen = false;
  Scheduler scheduler{1};
  SharedPtr<SharedFutureTask<int>> gate;
};

}

TEST_F(FutureJobs, RunOnlyWhenSomebodyWantsTheValue) {
  shut();
  std::atomic<int> runs = 0;
  auto job = [&] { return ++runs; };
  SharedFuture<int> wanted(start(job)), revived;
  SharedFutureWeakRef<int> unwantedRef, revivedRef;
  // Holding the task itself is no wish for its value. The only future for it is the temporary in
  // the next statement, gone before the gate opens.
  SharedPtr<SharedFutureTask<int>> unwantedTask = start(job);
  unwantedRef = SharedFuture<int>(unwantedTask);
  revivedRef = SharedFuture<int>(start(job));
  revived = revivedRef.lock();
  EXPECT_TRUE(revived);
  open();
  // The two wanted jobs return 1 and 2, in whichever order they run.
  EXPECT_EQ(wanted.get() + revived.get(), 1 + 2);
  // Returns although the job never ran, since giving up ends the wait too.
  unwantedTask->wait();
  EXPECT_EQ(runs, 2);
  EXPECT_EQ(unwantedTask->getState(), Task::GivenUp);
  EXPECT_FALSE(unwantedRef.lock());
}

TEST_F(FutureJobs, ValuesAreMovedOutOnce) {
  Future<int> future(start([] { return 7; })), failed(start([]() -> int { throw Exception("no"); }));
  EXPECT_EQ(future.moveValue(), Optional<int>(7));
  EXPECT_FALSE(future);
  EXPECT_FALSE(future.moveValue());
  // A failed job yields an empty optional here and leaves the future in place, so that get() can
  // still throw the exception.
  EXPECT_FALSE(failed.moveValue());
  EXPECT_TRUE(failed.isDone() && !failed.isFinishedWithValue());
  EXPECT_THROW(failed.get(), Exception);
}

TEST(WeakFutureCache, SharesJobsWhileTheyAreInUse) {
  WeakFutureCache<int, int> cache(TaskPriority::Normal);
  int runs = 0;
  auto job = [&] { return ++runs; };
  SharedFuture<int> first = cache.getOrStart(1, job), same = cache.getOrStart(1, job);
  EXPECT_EQ(first.getTask(), same.getTask());
  EXPECT_EQ(first.get(), 1);
  // A weak reference shows when the last holder is gone. Asking the cache sooner could still find
  // the old job and its value 1.
  SharedFutureWeakRef<int> ended(first);
  first = same = {};
  while (ended.lock()) std::this_thread::yield();  // the worker lets go of it a moment after the value is there
  SharedFuture<int> again = cache.getOrStart(1, job);
  EXPECT_EQ(again.get(), 2);
  // The entry goes although a future still holds its job, so the next request runs a third time
  // while the held value stays 2. Key 2 was never used, and invalidating it does nothing.
  cache.invalidate(1);
  cache.invalidate(2);
  EXPECT_EQ(cache.getOrStart(1, job).get(), 3);
  EXPECT_EQ(again.get(), 2);
}

// Whoever is told can ask for the value, and nobody waits meanwhile: the jobs have all workers.
TEST(StartJob, TellsWhenTheValueIsThere) {
  constexpr int WORKERS = 4;
  Scheduler scheduler(WORKERS);
  // Lets the jobs go on only when all four run at once, so a worker tied up by waiting would stall
  // the test.
  std::barrier together(WORKERS);
  std::atomic<int> sum = 0, told = 0;
  SharedFuture<int> futures[WORKERS];
  // The callbacks read the array, so no job may finish before the loop has filled it.
  std::latch started(1);
  for (int i = 0; i < WORKERS; ++i)
    futures[i] = startJob<int>(
        scheduler, TaskPriority::Normal,
        [&, i] {
          started.wait();
          together.arrive_and_wait();
          return i + 1;
        },
        [&, i] {
          if (futures[i].isFinishedWithValue()) sum += futures[i].get();
          ++told;
        });
  started.count_down();
  while (told < WORKERS) std::this_thread::yield();
  EXPECT_EQ(sum, 1 + 2 + 3 + 4);
}

TEST(WeakFutureCache, EightThreadsAtOnce) {
  constexpr int KEYS = 5, ROUNDS = 3000;
  WeakFutureCache<int, std::vector<int>> cache(TaskPriority::Normal);
  std::atomic<int> runningJobs[KEYS] = {};
  std::atomic<int> wrongValues = 0, doubleRuns = 0;
  auto use = [&](int seed) {
    std::vector<SharedFuture<std::vector<int>>> kept(3);
    for (int i = 0; i < ROUNDS; ++i) {
      // Neighbouring threads start on different keys and step through all five: seed 3 gives 3, 0,
      // 2, 4, 1.
      int key = (seed + i * 7) % KEYS;
      auto future = cache.getOrStart(key, [&runningJobs, &doubleRuns, key] {
        // A count above 1 means that two jobs for one key overlapped.
        if (++runningJobs[key] > 1) ++doubleRuns;
        std::vector<int> value(10, key);
        --runningJobs[key];
        return value;
      });
      if (i % 3 == 0) continue;  // lost interest
      if (future.get() != std::vector<int>(10, key)) ++wrongValues;
      // Slots 1 and 2 each hold a future for three rounds, which keeps some entries in use while
      // others lapse.
      kept[i % 3] = std::move(future);
    }
  };
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i) threads.emplace_back(use, i);
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(wrongValues, 0);
  EXPECT_EQ(doubleRuns, 0);
}
