/*
 * Checks thread objects, a condition variable and the counting allocator of the host. A small
 * thread class runs whatever function a test hands it, so the body of a run stands inside the
 * test, and atomics carry its results back. Results are compared once a waiting End or a join has
 * made sure that the work is over. The memory test measures against the byte count taken at its
 * start, so it has to free what it allocates.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstring>
#include <functional>
#include <thread>
#include <vector>

#include "cinema/C4DThread.h"
#include "cinema/ConditionVariable.h"
#include "cinema/Memory.h"

namespace {

class WorkThread : public C4DThread {
 public:
  explicit WorkThread(std::function<void(WorkThread&)> work) : mWork(std::move(work)) {}
  // Waits while mWork and stopped still exist; a run that outlived this destructor would use
  // destroyed members.
  ~WorkThread() override { End(true); }
  void Main() override { mWork(*this); }
  Bool TestDBreak() override { return stopped; }
  std::atomic<Bool> stopped{false};

 private:
  std::function<void(WorkThread&)> const mWork;
};

void UntilBreak(WorkThread& thread) {
  while (!thread.TestBreak()) GeSleep(1);
}

Float Seconds(std::function<void()> const& work) {
  auto const start = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<Float>(std::chrono::steady_clock::now() - start).count();
}

}  // namespace

TEST(Thread, RestartsAsOftenAsAsked) {
  std::atomic<Int32> runs{0};
  WorkThread thread([&](WorkThread&) { ++runs; });
  for (Int32 i = 0; i < 500; ++i) {
    ASSERT_TRUE(thread.Start());
    // A remainder of 1 or 2 ends the run right after its start. The 500 expected below mean that
    // even such a run calls the work once.
    if (i % 3) thread.End(true);  // every third one is left to end by itself
    while (thread.IsRunning()) std::this_thread::yield();
  }
  EXPECT_EQ(runs, 500);
}

TEST(Thread, StartsAndEndsFromManyThreadsAtOnce) {
  std::atomic<Int32> inside{0}, started{0}, ran{0};
  WorkThread thread([&](WorkThread& self) {
    EXPECT_EQ(++inside, 1) << "two runs of one thread object";
    ++ran;
    // Keeps the run alive until some caller ends it, so the other callers meet a busy thread.
    UntilBreak(self);
    --inside;
  });
  std::vector<std::thread> callers;
  for (Int32 i = 0; i < 8; ++i)
    callers.emplace_back([&] {
      for (Int32 round = 0; round < 100; ++round) {
        if (thread.Start()) ++started;
        // Odd rounds wait for the end and even ones only ask for it, so a Start can meet a run
        // that is still finishing.
        thread.End(round % 2);
      }
    });
  for (std::thread& caller : callers) caller.join();
  thread.End(true);
  EXPECT_FALSE(thread.IsRunning());
  // Equal sums mean that a successful Start leads to one run, even if an End comes before the work
  // begins.
  EXPECT_EQ(started, ran);
}

TEST(Thread, BreaksForEveryReason) {
  WorkThread thread(UntilBreak);
  ASSERT_TRUE(thread.Start());
  EXPECT_FALSE(thread.Start()) << "runs already";
  // No End here: the run stops only because TestDBreak reports the flag.
  thread.stopped = true;
  while (thread.IsRunning()) std::this_thread::yield();

  // Left set, the flag would break the next run at once.
  thread.stopped = false;
  ASSERT_TRUE(thread.Start(1, 1002));
  EXPECT_FALSE(thread.TestBreak()) << "a break must not outlive the run it was meant for";
  thread.End(true);

  // Ending oneself only asks; waiting would never end.
  WorkThread own([](WorkThread& self) {
    self.End(true);
    EXPECT_TRUE(self.TestBreak());
    EXPECT_TRUE(self.IsRunning());
  });
  ASSERT_TRUE(own.Start());
  own.End(true);
}

TEST(Thread, KnowsWhoRuns) {
  std::atomic<Int32> id{-1};
  WorkThread thread([&](WorkThread& self) {
    EXPECT_EQ(GetCurrentThread(), &self);
    EXPECT_FALSE(GeIsMainThread());
    id = GetCurrentThreadId();
  });
  thread.Start();
  thread.End(true);
  EXPECT_NE(id, GetCurrentThreadId());
  EXPECT_EQ(GetCurrentThread(), nullptr);
  EXPECT_TRUE(GeIsMainThread());

  WorkThread onCaller([](WorkThread& self) {
    EXPECT_EQ(GetCurrentThread(), &self);
    EXPECT_TRUE(GeIsMainThread());
  });
  // With 0 the work runs inside Start on the calling thread, so it is over when Start returns.
  EXPECT_TRUE(onCaller.Start(0));
  EXPECT_FALSE(onCaller.IsRunning());
}

TEST(ConditionVariable, StaysSignalledUntilCleared) {
  using maxon::ConditionVariableInterface;
  using maxon::TimeValue;
  ConditionVariableInterface* condition = ConditionVariableInterface::Alloc();
  ASSERT_TRUE(condition);
  std::atomic<Int32> woken{0};
  std::vector<std::thread> waiters;
  // A Wait that begins only after Set succeeds too, so the order of the threads does not matter;
  // the 60 seconds merely bound a failure.
  for (Int32 i = 0; i < 4; ++i) waiters.emplace_back([&] { woken += condition->Wait(TimeValue::Seconds(60)); });
  condition->Set();
  for (std::thread& waiter : waiters) waiter.join();
  EXPECT_EQ(woken, 4);
  EXPECT_TRUE(condition->Wait(TimeValue::Seconds(0)));

  condition->Clear();
  Float const waited = Seconds([&] { EXPECT_FALSE(condition->Wait(TimeValue::Seconds(0.05))); });
  EXPECT_GE(waited, 0.05);
  ConditionVariableInterface::Free(condition);
  EXPECT_EQ(condition, nullptr);

  HostFailAllocation(0);
  EXPECT_EQ(ConditionVariableInterface::Alloc(), nullptr);
}

TEST(HostMemory, CountsAlignsAndFailsOnDemand) {
  Int64 const before = HostAllocatedBytes();
  auto* block = static_cast<UChar*>(HostAllocClear(1000));
  EXPECT_EQ(block[999], 0);
  block[999] = 7;
  // Growing over the border of the large blocks and back keeps the content.
  block = static_cast<UChar*>(HostRealloc(block, 6 << 20));
  EXPECT_EQ(std::uintptr_t(block) % (2 << 20), 0u);
  EXPECT_EQ(block[999], 7);
  EXPECT_GE(HostAllocatedBytes() - before, 6 << 20);
  block = static_cast<UChar*>(HostRealloc(block, 1000));
  EXPECT_EQ(block[999], 7);

  // A freed picture does not show through the next one.
  constexpr Int64 Picture = 5 << 20;
  void* const former = HostAlloc(Picture);
  // Leaves sevens behind, so reused memory that was not cleared would lower the count of zeros
  // below.
  std::memset(former, 7, Picture);
  HostFree(former);
  auto* const empty = static_cast<UChar*>(HostAllocClear(Picture));
  EXPECT_EQ(std::count(empty, empty + Picture, 0), Picture);
  HostFree(empty);

  // Lets one allocation pass and fails the two after it: first succeeds, the next HostAlloc and
  // the HostRealloc fail, last succeeds again.
  HostFailAllocation(1, 2);
  void* const first = HostAlloc(8);
  EXPECT_TRUE(first);
  EXPECT_FALSE(HostAlloc(8));
  EXPECT_FALSE(HostRealloc(block, 2000));
  EXPECT_EQ(block[999], 7) << "a failed growth leaves the block alone";
  void* const last = HostAlloc(8);
  EXPECT_TRUE(last);
  EXPECT_FALSE(HostAlloc(-1));

  for (void* used : {first, last, static_cast<void*>(block)}) HostFree(used);
  HostFree(nullptr);
  EXPECT_EQ(HostAllocatedBytes(), before);
}
