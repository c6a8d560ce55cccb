/*
 * Drives the host's main loop by hand, one Pump at a time, and checks what a turn does with posted
 * tasks, background handlers, core messages, timers and deferred frees. Work comes in from other
 * threads or from callbacks, and the tests then read what these left in counters and vectors.
 * Handlers that cannot capture share their state through function statics, which the test sets
 * anew before use.
 */
#include "cinema/MainLoop.h"

#include <atomic>
#include <thread>
#include <vector>

#include "cinema/C4DThread.h"
#include "cinema/Console.h"
#include "cinema/MessageData.h"
#include "cinema/Registration.h"
#include "cinema/src/gui/Interface.h"
#include "support/RunningHost.h"

namespace {

class MainLoop : public RunningHost {};

// Posts to the main thread for as long as it lives.
class PostingThread : public C4DThread {
 public:
  explicit PostingThread(std::atomic<Int32>& done) : mDone(done) {}
  // Waits here, while mDone and posted still exist, because Main uses both until it returns.
  ~PostingThread() override { End(true); }
  void Main() override {
    // Posts at least 1000 tasks even if the break comes at once. The count carries over between
    // starts, so a later round may post nothing and the total still matches.
    for (; !TestBreak() || posted < 1000; ++posted) PostToMainThread([this] { ++mDone; });
  }
  Int32 posted = 0;

 private:
  std::atomic<Int32>& mDone;
};

// Writes down what it gets, and when.
class Listener : public MessageData {
 public:
  explicit Listener(std::vector<Int32>& heard) : mHeard(heard) {}
  Int32 GetTimer() override { return 100; }
  Bool CoreMessage(Int32 id, BaseContainer const& msg) override {
    // An id that disagrees with its message is noted as -1, so one comparison of the list checks
    // both.
    mHeard.push_back(id == msg.GetId() ? id : -1);
    return true;
  }

 private:
  std::vector<Int32>& mHeard;
};

}  // namespace

TEST_F(MainLoop, TasksWaitWhileTheMainThreadWaitsForTheirSender) {
  std::atomic<Int32> done{0};
  PostingThread thread(done);
  for (Int32 round = 0; round < 20; ++round) {
    ASSERT_TRUE(thread.Start());
    thread.End(true);
    ASSERT_EQ(done, 0) << "a task ran inside the wait";
  }
  host->Pump();
  EXPECT_EQ(done, thread.posted);
}

TEST_F(MainLoop, RunsTasksInOrderAndLaterOnesNextTurn) {
  std::vector<Int32> order;
  PostToMainThread([&] {
    order.push_back(1);
    // Queued behind 2 and 3, which the nested Pump below runs first; 5 comes last because that
    // Pump has to return before it is pushed.
    PostToMainThread([&] { order.push_back(4); });
    // A task may turn the loop itself, as a modal dialog does: the others go on.
    Host::Get()->Pump();
    order.push_back(5);
  });
  PostToMainThread([&] { order.push_back(2); });
  PostToMainThread([&] { order.push_back(3); });
  host->Pump();
  EXPECT_EQ(order, (std::vector<Int32>{1, 2, 3, 4, 5}));
}

TEST_F(MainLoop, WakesForATask) {
  std::atomic<Bool> done{false};
  std::thread sender([&] {
    GeSleep(20);
    PostToMainThread([&] { done = true; });
  });
  EXPECT_TRUE(host->PumpUntil([&] { return done.load(); }, 60000));
  sender.join();
  EXPECT_FALSE(host->PumpUntil([] { return false; }, 10));
}

TEST_F(MainLoop, ServesBackgroundHandlersByPriority) {
  static std::vector<Int32> calls;
  static Bool busy;
  calls.clear();
  busy = false;
  // The argument is the handler's priority; the more important one runs once and is then busy.
  auto const handler = [](void* data, Int32 command, Int32) -> Bool {
    Int32 const priority = Int32(reinterpret_cast<std::intptr_t>(data));
    // Command 100 only asks whether the handler is busy; any other command counts as a call.
    if (command == 100) return priority == 5 && busy;
    calls.push_back(priority);
    if (priority == 5) busy = true;
    return true;
  };
  GeAddBackgroundHandler(handler, reinterpret_cast<void*>(std::intptr_t(-10)), 77, -10);
  GeAddBackgroundHandler(handler, reinterpret_cast<void*>(std::intptr_t(5)), 78, 5);
  host->Pump();
  host->Pump();
  // Both calls of -10 have to come from the first two turns, since its handler is gone before the
  // third.
  RemoveBackgroundHandlers(77);
  host->Pump();
  EXPECT_EQ(calls, (std::vector<Int32>{5, -10, -10}));
}

TEST_F(MainLoop, TellsMessagePluginsOfEventsAndTime) {
  Restart({.manualClock = true});
  std::vector<Int32> heard;
  ASSERT_TRUE(RegisterMessagePlugin(1000001, "listener", 0, new Listener(heard)));
  host->Pump();
  EXPECT_TRUE(heard.empty());

  std::thread([] { PostCoreMessage(-1008); }).join();
  host->Pump();
  EXPECT_EQ(heard, std::vector<Int32>{-1008});

  heard.clear();
  // 25 steps of 10 make 250, so a timer of 100 fires twice, at 100 and 200, each time with id 0.
  for (Int32 i = 0; i < 25; ++i) {
    host->Advance(10);
    host->Pump();
  }
  EXPECT_EQ(heard, (std::vector<Int32>{0, 0}));
  EXPECT_EQ(GeGetTimer(), 250);
}

// A colour dialog that a plug-in opens in its idle turn stands on the panel that asked for it.
TEST_F(MainLoop, NothingIsFreedBelowAPluginThatWaitsInItsIdleTurn) {
  static Host* waiting;
  static Int32 freed, freedBelow;
  waiting = host;
  freed = freedBelow = 0;
  auto const idles = [](EntryAction action, Int32, void*) {
    if (action == EntryAction::Start) return 1;
    if (action != EntryAction::Idle || !waiting) return 0;
    // The pointer is cleared before the nested Pump, so an Idle call from inside it returns at
    // once instead of pumping again.
    Host& box = *std::exchange(waiting, nullptr);
    FreeLater([] { ++freed; });
    box.Pump();
    freedBelow = freed;
    return 0;
  };
  host->Attach(idles, folder.c_str());
  host->Launch();
  host->Pump();
  EXPECT_EQ(freedBelow, 0);
  host->Pump();
  EXPECT_EQ(freed, 1);
}
