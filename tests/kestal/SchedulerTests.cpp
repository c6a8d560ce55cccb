/*
 * Checks the order, nesting, waiting and ending of tasks on schedulers with one to eight workers.
 * Jobs wrap plain functions, and their effects on counters and strings show what ran and when.
 * With a single worker the order is fixed, so those tests compare whole strings, often after a
 * last job whose end proves that the earlier ones are done. Others stop the scheduler, change its
 * number of workers or refuse it new threads, and look at the state in which tasks end.
 */
#include <gtest/gtest.h>

#include <numeric>
#include <set>
#include <thread>

#include "kestal/Exception.h"
#include "kestal/ParallelFor.h"
#include "kestal/Scheduler.h"
#include "kestal/Thread.h"
#include "support/ThreadRefusal.h"

using namespace Kestal;

namespace {

// A task made from a function. What the function returns is the task to go on with, and null ends
// the chain.
class Job : public Task {
 public:
  explicit Job(std::function<SharedPtr<Task>(Job&)> work) : mWork(std::move(work)) {}
  SharedPtr<Task> process() override { return mWork(*this); }

 private:
  std::function<SharedPtr<Task>(Job&)> mWork;
};

SharedPtr<Job> makeJob(std::function<void()> work) {
  return makeSharedPtr<Job>([work = std::move(work)](Job&) {
    work();
    return SharedPtr<Task>();
  });
}

// Nesting comes before priority here, the other way round than in the scheduler's own method.
void submit(Scheduler& scheduler, SharedPtr<Job> const& job, TaskNesting nesting = TaskNesting::Independent,
            TaskPriority priority = TaskPriority::Normal) {
  scheduler.submit(job, priority, nesting);
}

// Keeps the only worker of a scheduler busy until it goes.
class Blocker {
 public:
  // Returns only once the job is running, so whatever is submitted afterwards has to queue.
  explicit Blocker(Scheduler& scheduler)
      : mJob(makeJob([this] {
          while (!mIsOpen) std::this_thread::yield();
        })) {
    submit(scheduler, mJob);
    while (mJob->getState() != Task::Running) std::this_thread::yield();
  }
  // The gate must open before the wait, or the job would spin forever. Waiting also keeps the flag
  // alive until the job has stopped reading it.
  ~Blocker() {
    mIsOpen = true;
    mJob->wait();
  }

 private:
  std::atomic<bool> mIsOpen = false;
  SharedPtr<Job> mJob;
};

// Splits itself in two down to single units and waits for one half inside: every worker both waits and helps.
int64_t countLeaves(Scheduler& scheduler, int depth) {
  if (depth == 0) return 1;
  int64_t left = 0, right = 0;
  auto child = makeJob([&] { left = countLeaves(scheduler, depth - 1); });
  submit(scheduler, child, TaskNesting::Child);
  right = countLeaves(scheduler, depth - 1);
  child->wait();
  return left + right;
}

}

TEST(Scheduler, RunsEveryTaskOnceAndWaitsForChildren) {
  Scheduler scheduler(8);
  std::vector<std::atomic<int>> runs(20000);
  std::vector<SharedPtr<Job>> jobs;
  for (int i = 0; i < 2000; ++i)
    jobs.push_back(makeJob([&, i] {
      // Waiting for a parent covers its children, so the counters can be checked right after that
      // wait. Child 4 of parent 3 has counter 34.
      for (int j = 0; j < 10; ++j) submit(scheduler, makeJob([&, i, j] { ++runs[i * 10 + j]; }), TaskNesting::Child);
    }));
  std::vector<std::thread> submitters;
  for (int t = 0; t < 8; ++t)
    submitters.emplace_back([&, t] {
      // Thread t takes jobs t, t + 8, t + 16 and so on, so each job is submitted by exactly one
      // thread.
      for (int i = t; i < 2000; i += 8) submit(scheduler, jobs[i]);
    });
  for (std::thread& thread : submitters) thread.join();
  for (int i = 0; i < 2000; ++i) {
    jobs[i]->wait();
    ASSERT_EQ(jobs[i]->getState(), Task::Ended);
    for (int j = 0; j < 10; ++j) ASSERT_EQ(runs[i * 10 + j], 1);
  }
}

TEST(Scheduler, WaitingWorkersHelp) {
  // With one worker the test would hang if a waiting worker did not run the child itself.
  for (int workers : {1, 3, 8}) {
    Scheduler scheduler(workers);
    int64_t leaves = 0;
    auto root = makeJob([&] { leaves = countLeaves(scheduler, 12); });
    submit(scheduler, root);
    root->wait();
    EXPECT_EQ(leaves, 1 << 12) << workers;
  }
}

TEST(Scheduler, HelpsOnlyWithWhatItWaitsFor) {
  Scheduler scheduler(1);
  std::string order;
  auto awaited = makeJob([&] { order += "awaited "; });
  auto waiting = makeJob([&] {
    // Queued ahead of the awaited job at the same priority, and yet it must run later: the waiting
    // worker takes only what it waits for.
    submit(scheduler, makeJob([&] { order += "other "; }));
    submit(scheduler, awaited);
    awaited->wait();
    order += "waited ";
  });
  submit(scheduler, waiting);
  waiting->wait();
  // Comes after the other job in the queue of the only worker, so the string is complete when this
  // one ends.
  auto last = makeJob([] {});
  submit(scheduler, last);
  last->wait();
  EXPECT_EQ(order, "awaited waited other ");
}

TEST(Scheduler, ParallelForVisitsEachElementOnce) {
  Scheduler scheduler(8);
  std::vector<int> items(100000, 0);
  // The grains include 0 and one larger than the whole range. Each of the four passes adds 1 to
  // every item, so the set of all values is just 4.
  for (int64_t grain : {0, 1, 10, 1000000}) {
    auto body = [](int& item) { ++item; };
    using Loop = Detail::ParallelForTask<int*, decltype(body)>;
    auto loop = makeSharedPtr<Loop>(items.data(), items.data() + items.size(), body, grain, -1);
    scheduler.submit(loop, TaskPriority::Normal, TaskNesting::Independent);
    loop->wait();
  }
  EXPECT_EQ(std::set<int>(items.begin(), items.end()), std::set{4});
}

TEST(Scheduler, GoesOnWithTheReturnedTask) {
  Scheduler scheduler(1);
  int steps = 0;
  bool hasFollowed = false;
  auto next = makeJob([&] { hasFollowed = true; });
  // Returns itself after steps 1 and 2 and the next job after step 3, so one submission leads to
  // three runs and then the follower.
  auto first =
      makeSharedPtr<Job>([&](Job& self) { return ++steps < 3 ? self.sharedFromThis() : SharedPtr<Task>(next); });
  std::thread early([&] { next->wait(); });  // waits before the task is part of anything
  submit(scheduler, first);
  first->wait();
  // This join, not the wait for the first job, guarantees that the follower has ended before its
  // flag is read.
  early.join();
  EXPECT_EQ(steps, 3);
  EXPECT_TRUE(hasFollowed);
  EXPECT_EQ(next->getState(), Task::Ended);
  // A task that has ended can't be submitted again.
  EXPECT_THROW(submit(scheduler, first), StopException);
}

TEST(Scheduler, AFailureIsTheTasksOwn) {
  Scheduler scheduler(2);
  auto child = makeJob([] { throw Exception("no"); });
  auto parent = makeJob([&] { submit(scheduler, child, TaskNesting::Child); });
  submit(scheduler, parent);
  // The child's exception neither comes out of this wait nor changes the parent's state.
  parent->wait();
  EXPECT_EQ(child->getState(), Task::Failed);
  EXPECT_EQ(parent->getState(), Task::Ended);
}

TEST(Scheduler, RunsHigherPriorityFirstAndElseInOrder) {
  Scheduler scheduler(1);
  std::string order;
  {
    // All four jobs are queued before the block ends and frees the worker, so priority and not
    // timing decides: c and d overtake a and b.
    Blocker blocker(scheduler);
    for (char name : {'a', 'b'}) submit(scheduler, makeJob([&order, name] { order += name; }), {}, TaskPriority::Low);
    for (char name : {'c', 'd'}) submit(scheduler, makeJob([&order, name] { order += name; }));
  }
  auto last = makeJob([] {});
  // Low as well, otherwise it would run before a and b and the string would be read too early.
  submit(scheduler, last, TaskNesting::Independent, TaskPriority::Low);
  last->wait();
  EXPECT_EQ(order, "cdab");
}

TEST(Scheduler, ShutdownGivesUpWaitingTasks) {
  Scheduler scheduler(1);
  std::atomic<bool> isRunning = false;
  auto waiting = makeJob([] {}), late = makeJob([] {}), revived = makeJob([] {});
  auto running = makeJob([&] {
    isRunning = true;
    // Ends when shutdown gives up the queued job, which therefore has to happen while this one
    // still runs. The limit of about a minute keeps a failure from hanging the test.
    for (int ms = 0; ms < 60000 && waiting->getState() != Task::GivenUp; ++ms) Kestal::sleep(1);
  });
  submit(scheduler, running);
  submit(scheduler, waiting);
  while (!isRunning) std::this_thread::yield();
  // Already blocked or about to be, this thread must be released when the job is given up.
  std::thread waiter([&] { waiting->wait(); });
  scheduler.shutdown();
  waiter.join();
  submit(scheduler, late);
  EXPECT_EQ(running->getState(), Task::Ended);
  EXPECT_EQ(waiting->getState(), Task::GivenUp);
  EXPECT_EQ(late->getState(), Task::GivenUp);

  scheduler.startup();
  submit(scheduler, revived);
  revived->wait();
  EXPECT_EQ(revived->getState(), Task::Ended);
}

TEST(Scheduler, WorkerIndicesStayDense) {
  Scheduler scheduler(8);
  for (int count : {8, 3, 5, 1}) {
    scheduler.setParallelWorkerThreadsCount(count);
    EXPECT_EQ(scheduler.parallelWorkerThreadsCount(), count);
    std::vector<std::atomic<int>> users(8);
    std::atomic<bool> isShared = false;
    std::vector<SharedPtr<Job>> jobs;
    for (int i = 0; i < 200; ++i) {
      jobs.push_back(makeJob([&] {
        int index = Scheduler::getWorkerThreadIndex();
        // Indices must lie below the current count, 0 to 2 for three workers, and no two running
        // jobs may have the same one.
        if (index >= count || ++users[index] > 1) isShared = true;
        // Makes the jobs overlap, as a shared index only shows while both are running.
        std::this_thread::sleep_for(std::chrono::microseconds(50));
        --users[index];
      }));
      submit(scheduler, jobs.back());
    }
    for (auto& job : jobs) job->wait();
    EXPECT_FALSE(isShared) << count;
  }
}

TEST(Scheduler, GoesOnWithTheThreadsThatItGets) {
  Scheduler started(4), empty(4);
  std::atomic<int> count = 0;
  auto countUp = [&](int64_t) { ++count; };
  // Gives this scheduler a thread before the refusal begins, while the other one has none yet.
  runParts(started, 1, TaskNesting::Independent, countUp);
  SharedPtr<Job> refused = makeJob([&] { ++count; });
  {
    ThreadRefusal refusal;
    runParts(started, 100, TaskNesting::Independent, countUp);
    // With no thread at all the submission fails, and the job is given up so that the wait below
    // returns.
    EXPECT_THROW(submit(empty, refused), Exception);
  }
  refused->wait();
  EXPECT_EQ(refused->getState(), Task::GivenUp);
  runParts(empty, 10, TaskNesting::Independent, countUp);
  // The parts add 1, 100 and 10, and the refused job adds nothing.
  EXPECT_EQ(count, 111);
}

TEST(Scheduler, WaitForEndsInTime) {
  Scheduler scheduler(1);
  Blocker blocker(scheduler);
  auto job = makeJob([] {});
  submit(scheduler, job);
  EXPECT_FALSE(job->waitFor(5));
  // Running out of time leaves the job in the queue. The blocker is destroyed before the scheduler
  // and frees the worker.
  EXPECT_EQ(job->getState(), Task::Waiting);
}
