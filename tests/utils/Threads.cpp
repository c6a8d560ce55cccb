/*
 * Exercises the threading helpers against real threads: delayed execution with its conditions, an
 * event counter two threads wait on, and a deleter that frees finished threads. Progress is read
 * from atomic counters, mostly by polling with a generous limit, so a lost wake-up shows as a
 * failed check instead of a hang.
 */
#include <atomic>
#include <thread>

#include "kestal/Timer.h"
#include "support/RunningHost.h"
#include "utils/DelayedExecutionThread.h"
#include "utils/EventCounter.h"
#include "utils/ThreadDeleter.h"

using namespace Kestal;
using namespace Kestal::Nubrix;

namespace {

constexpr int LONG = 60000;  // ms; a test that needs it has failed

using WaitFor = DelayedExecutionThread::WaitFor;
using Immediate = DelayedExecutionThread::ImmediateExecution;

bool waitUntil(Function<bool()> const& done) {
  Timer const limit(LONG);
  while (!done()) {
    if (limit.getElapsed() > limit.getInterval()) return false;
    GeSleep(1);
  }
  return true;
}

// Counts its runs; the callback stays inside until `hold` is cleared.
class DelayedThread : public RunningHost {
 protected:
  void SetUp() override {
    RunningHost::SetUp();
    thread.setCallback([this] {
      ++runs;
      while (hold) GeSleep(1);
    });
  }
  void TearDown() override {
    // The callback loops while this is set, so it must be cleared before the thread is cancelled.
    hold = false;
    thread.cancelAndReset();
    RunningHost::TearDown();
  }
  std::atomic<int> runs{0};
  std::atomic<bool> hold{false};
  // Declared last and so destroyed first, while the counters its callback uses still exist.
  DelayedExecutionThread thread;
};

}

TEST_F(DelayedThread, RunsWhenDelayAndConditionSay) {
  thread.restart(-1, false);
  GeSleep(20);
  EXPECT_EQ(runs, 0) << "asking the condition again starts nothing";

  // Started before the request, so the measured time cannot come out shorter than the delay.
  Timer const timer;
  thread.restart(120, false);
  ASSERT_TRUE(waitUntil([&] { return runs == 1; }));
  EXPECT_GE(timer.getElapsed(), 120);

  std::atomic<int> answer{LONG};
  thread.cancelAndReset();
  thread.setCallback([this] { ++runs; });
  // The delay of 0 is over at once, but the condition still answers 60000 and holds the run back
  // until it answers 0 and is asked again.
  thread.setCondition([&] { return answer.load(); }, WaitFor::DelayAndCondition);
  thread.restart(0, false);
  GeSleep(100);
  EXPECT_EQ(runs, 1);
  answer = 0;
  thread.askAgain();
  EXPECT_TRUE(waitUntil([&] { return runs == 2; }));

  thread.cancelAndReset();
  thread.setCallback([this] { ++runs; });
  thread.setCondition([&] { return 0; }, WaitFor::DelayOrCondition);
  thread.restart(LONG, false);
  EXPECT_TRUE(waitUntil([&] { return runs == 3; })) << "whichever comes first";
  // The condition keeps answering 0; the pause would reveal a second run.
  GeSleep(20);
  EXPECT_EQ(runs, 3);
}

TEST_F(DelayedThread, RunsAtOnceOnTheCaller) {
  thread.restart(LONG, false);
  EXPECT_TRUE(thread.executeImmediately(Immediate::SkipIfBusy));
  EXPECT_EQ(runs, 1);

  hold = true;
  thread.restart(0, false);
  ASSERT_TRUE(waitUntil([&] { return runs == 2; }));
  EXPECT_FALSE(thread.executeImmediately(Immediate::SkipIfBusy));
  hold = false;
  // Waits for the held second run to end, then makes the third on this thread, so the count needs
  // no polling.
  thread.executeImmediately(Immediate::WaitIfBusy);
  EXPECT_EQ(runs, 3);
}

// Whenever a request comes, also while the thread ends, the callback runs after it.
TEST_F(DelayedThread, LosesNoRequest) {
  for (int i = 0; i < 500; ++i) {
    // Read before the requests, since the run may be over before the wait begins.
    int const before = runs;
    thread.restart(-1, false);
    thread.restart(0, false);
    ASSERT_TRUE(waitUntil([&] { return runs > before; })) << i;
  }
}

// Each waits for the other, again and again.
TEST(EventCounter, NobodySleepsThroughAnEvent) {
  constexpr int ROUNDS = 20000;
  EventCounter events;
  std::atomic<int> turn{0};
  Timer const timer;
  auto const play = [&](int player) {
    for (int next = player; next < ROUNDS; next += 2) {
      // The count is taken before the turn is checked. An event arriving between check and wait
      // makes the count differ from the one seen, so the wait returns at once; otherwise it would
      // last the full limit and fail the time check below.
      for (uint64_t seen = events.getCount(); turn != next; seen = events.waitForNext(seen, LONG)) {}
      // The turn changes before the event is added, or the other player could wake, see the old
      // turn and sleep again.
      ++turn;
      events.add();
    }
  };
  std::thread other(play, 1);
  play(0);
  other.join();
  EXPECT_LT(timer.getElapsed(), LONG);
}

TEST_F(RunningHost, DeleterFreesFinishedThreads) {
  struct Worker : C4DThread {
    std::atomic<int>& alive;
    bool const endless;
    Worker(std::atomic<int>& alive, bool endless) : alive(alive), endless(endless) { ++alive; }
    ~Worker() override {
      // The thread must have ended before the members that its Main reads are destroyed.
      End(true);
      --alive;
    }
    void Main() override {
      while (endless && !TestBreak()) GeSleep(1);
    }
  };
  std::atomic<int> alive{0};
  auto add = [&](ThreadDeleter& deleter, bool endless) {
    AutoPtr<Worker> worker(new Worker(alive, endless));
    worker->Start();
    deleter.registerThread(std::move(worker));
  };
  {
    ThreadDeleter deleter;
    for (int i = 0; i < 3; ++i) add(deleter, false);
    ASSERT_TRUE(waitUntil([&] { return alive == 0; }));
    // Waits until the deleter's own thread has stopped too, so that the next registration has to
    // start it anew.
    ASSERT_TRUE(waitUntil([&] { return !deleter.IsRunning(); }));
    add(deleter, false);
    ASSERT_TRUE(waitUntil([&] { return alive == 0; })) << "it starts again";
    add(deleter, true);
  }
  EXPECT_EQ(alive, 0) << "its end frees those that still run";
}
