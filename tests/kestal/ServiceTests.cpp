/*
 * Checks the services around the main thread, timers, memory limits, version texts and background
 * work. Tasks and callbacks write to strings or counters, which show the order of the calls and
 * whether any came after a stop. Where another thread has to act first, the tests poll with a
 * generous time limit instead of counting on a fixed delay.
 */
#include <gtest/gtest.h>

#include <thread>

#include "kestal/Environment.h"
#include "kestal/MainThread.h"
#include "kestal/Memory.h"
#include "kestal/Thread.h"
#include "kestal/Timer.h"
#include "kestal/WorkQueue.h"
#include "support/ThreadRefusal.h"

using namespace Kestal;

namespace {

// Gives up after a minute and returns false, so a call that never comes fails the test and doesn't
// hang it. The condition is checked again in each turn and may have effects of its own.
template<class Condition> bool waitUntil(Condition isMet) {
  for (Timer timer(60000); !isMet(); std::this_thread::yield())
    if (timer.check()) return false;
  return true;
}

}

TEST(MainThread, RunsTasksInOrderAndNestedPumpsGoOn) {
  std::string order;
  auto post = [&](char const* name, MainThreadFlag flag = MainThreadFlag::Next) {
    executeInMainThread([&order, name] { order += name; }, flag);
  };
  post("idle ", MainThreadFlag::Idle);
  post("a ");
  executeInMainThread([&] {
    order += "( ";
    // Goes to the end of the queue, behind b, which was posted before the pump began.
    post("posted inside ");
    // The nested pump also runs the tasks queued behind this one, even the idle one once nothing
    // else is left. The deferred one has to wait until this task has returned.
    processMainThreadTasks();
    order += ") ";
  });
  post("deferred ", MainThreadFlag::Deferred);
  post("b ");
  // The exception must not stop the pump. It ends up in the log, which is searched below.
  executeInMainThread([] { throw Exception("dropped"); });
  // Even on the main thread, posting only queues.
  EXPECT_EQ(order, "");
  while (processMainThreadTasks()) {}
  EXPECT_EQ(order, "a ( b posted inside idle ) deferred ");

  std::string log;
  for (String const& line : DebugLogger::takeRecords()) log += line.toUtf8();
  EXPECT_NE(log.find("dropped"), std::string::npos);
}

TEST(MainThread, OtherThreadsOnlyPost) {
  bool hasRun = false;
  Thread thread([&] {
    executeInMainThread([&] { hasRun = isMainThread(); });
    EXPECT_FALSE(isMainThread());
    // Pumping on another thread runs nothing, so the task is still there for the main thread
    // afterwards.
    EXPECT_EQ(processMainThreadTasks(), 0);
  });
  thread.start();
  thread.join();
  EXPECT_EQ(processMainThreadTasks(), 1);
  EXPECT_TRUE(hasRun);
}

TEST(RepeatedCallback, CallsOnItsThreadUntilStopped) {
  std::atomic<int> calls = 0;
  RepeatedCallback worker([&] { ++calls; }, 1);
  worker.start(1);
  EXPECT_TRUE(waitUntil([&] { return calls >= 3; }));
  worker.stop();

  int mainCalls = 0;
  // With 0 the calls go through the main thread's queue, so none happens until it is pumped.
  RepeatedCallback main([&] { ++mainCalls; }, 0);
  main.start(1);
  Kestal::sleep(20);
  EXPECT_EQ(mainCalls, 0);
  for (int i = 0; i < 2; ++i) {
    int waiting = 0;
    EXPECT_TRUE(waitUntil([&] { return (waiting = processMainThreadTasks()) > 0; }));
    // Many intervals have passed since the start, but calls that are due don't pile up.
    EXPECT_EQ(waiting, 1) << "one call waits at a time";
  }
  // Gives another call time to queue up, which stopping must then make ineffective.
  Kestal::sleep(5);
  main.stop();
  mainCalls = 0;
  processMainThreadTasks();
  EXPECT_EQ(mainCalls, 0);
}

TEST(Timer, PeriodicOnesStartAgain) {
  Timer const start;
  Timer later(3600000), once(5), periodic(5, Timer::Periodic);
  EXPECT_FALSE(later.check());
  Kestal::sleep(6);
  // A timer that isn't periodic stays expired however often it is asked.
  EXPECT_TRUE(once.check() && once.check());
  EXPECT_GE(once.getElapsed(), 5);
  int64_t const before = start.getElapsed();
  EXPECT_TRUE(periodic.check());
  int64_t const sinceThen = periodic.getElapsed();
  // The successful check restarted the timer, and that was no earlier than the time noted before
  // it. If 6 ms had passed by then and 6 have passed now, it may show at most 1, whereas without a
  // restart it would show about 6.
  EXPECT_LE(sinceThen, start.getElapsed() - before + 1);  // each is rounded
}

TEST(Memory, CountsAndLimits) {
  int64_t before = getPeakKestalAllocatedMemory();
  // More than the former peak by itself, so the peak has to rise whatever is allocated now.
  void* large = kestalMalloc(uint64_t(before) + (64 << 20), 16);
  // Only 16 was asked for, but large blocks begin at a multiple of 2 MiB.
  EXPECT_EQ(uint64_t(large) % (2 << 20), 0u);
  EXPECT_GE(getPeakKestalAllocatedMemory(), before + (64 << 20));
  kestalFree(large);
  kestalFree(nullptr);

  setAllocationLimit(1 << 20);
  EXPECT_THROW(kestalMalloc(2 << 20, 16), OutOfMemoryException);
  // The largest possible size, where adding anything for bookkeeping would wrap round to a small
  // number.
  EXPECT_THROW(kestalMalloc(~0ull, 16), OutOfMemoryException);
  void* small = kestalMalloc(1000, 16);
  setAllocationLimit(0);
  kestalFree(small);
}

TEST(LowSystemMemoryChecker, CallsOncePerShortage) {
  constexpr int64_t PLENTY = int64_t(1) << 50, LITTLE = 1000;
  LowSystemMemoryChecker checker(1);
  std::atomic<int> calls = 0;
  LowSystemMemoryChecker::setFreeMemory(LITTLE);
  checker.start([&] { ++calls; });
  EXPECT_TRUE(waitUntil([&] { return calls > 0; }));
  // The shortage lasts over several more checks and must not be reported again.
  Kestal::sleep(10);
  EXPECT_EQ(calls, 1);

  // On a busy machine it may miss some that are so short.
  auto const beShort = [] {
    // Plenty ends one shortage so that little can begin another.
    for (int64_t const bytes : {PLENTY, LITTLE}) {
      LowSystemMemoryChecker::setFreeMemory(bytes);
      Kestal::sleep(5);
    }
  };
  EXPECT_TRUE(waitUntil([&] { return beShort(), calls > 1; }));
  checker.stop();
  int const last = calls;
  beShort();
  EXPECT_EQ(calls, last);
  LowSystemMemoryChecker::setFreeMemory({});
}

TEST(Environment, VersionsAndAddresses) {
  VersionInfo version{7, 2, 0x30, 12, "Sep 22 2021", {}};
  EXPECT_EQ(version.toString("for Cinema 4D"), "7.2 for Cinema 4D (Sep 22 2021)");
  // The third field is packed above the second, so the numbers sort like releases: 7rc2 has
  // 0x00072002 in its upper half, 7 has 0x00073000 and 7.2 has 0x00073002. The fourth field fills
  // the lower half.
  EXPECT_EQ(version.toInt64(), 0x00073002'0000000c);
  version = {7, 0, 0x30, 12, {}, {}};
  EXPECT_EQ(version.toString({}), "7");
  version = {7, 2, 0x20, 2, {}, {}};
  EXPECT_EQ(version.toString({}), "7rc2");
  version.release = 0;
  EXPECT_EQ(version.toString({}), "7.dev2");

  EXPECT_FALSE(openInBrowser("file:///etc/passwd"));
  String uuid = generateUuidAsString();
  // 32 hexadecimal digits and four hyphens.
  EXPECT_EQ(uuid.size(), 36);
  EXPECT_NE(uuid, generateUuidAsString());
}

TEST(WorkQueue, WorksInTurnAlsoWithoutAThread) {
  std::string order;
  {
    WorkQueue queue;
    queue.run([&] {
      // Keeps the first piece of work busy while the others are added, so that they really have to
      // wait their turn.
      Kestal::sleep(20);
      order += "first ";
    });
    queue.run([&] { order += "second "; });
    // From here on no new thread can be had, so the third piece runs in the caller, but still
    // after the two before it.
    ThreadRefusal const refusal;
    queue.run([&] { order += "third "; });
    EXPECT_EQ(order, "first second third ");  // it ran here
  }
  {
    // Leaving the block destroys the queue, which has to finish its work first.
    WorkQueue queue;
    queue.run([&] { order += "fourth"; });
  }
  EXPECT_EQ(order, "first second third fourth");
}
