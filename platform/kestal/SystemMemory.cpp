/*
 * Reads memory figures from the proc tables and watches for the machine running short of memory.
 * The watcher keeps a thread that wakes once per period, compares free memory with a limit and
 * calls back when the limit is crossed downwards. The thread and its owner share one Watch object,
 * whose mutex guards the stop flag. A second mutex guards the test value that can replace the
 * measured free memory.
 */
#include "kestal/SystemMemory.h"

#include <condition_variable>
#include <fstream>
#include <system_error>
#include <thread>

#include "foundation/Function.h"
#include "kestal/Memory.h"
#include "kestal/Str.h"

namespace Kestal {

namespace {

constexpr int64_t KILOBYTE = 1024;

std::mutex freeMemoryMutex;
std::optional<int64_t> freeMemoryForTests;

// A value of one of the system's tables "Name:  1234 kB", in bytes; 0 when it is missing.
int64_t readSystemValue(char const* file, std::string_view name) {
  // The colon check keeps a name from matching a longer one that begins with it. atoll skips the
  // blanks and stops at the unit: "MemTotal:  2048 kB" gives 2048 * 1024 = 2097152.
  std::ifstream table(file);
  for (std::string line; std::getline(table, line);)
    if (line.starts_with(name) && line[name.size()] == ':')
      return std::atoll(line.c_str() + name.size() + 1) * KILOBYTE;
  return 0;
}

int64_t getTotalMemory() { return readSystemValue("/proc/meminfo", "MemTotal"); }

// The limit is a twentieth of the RAM but at least 512 MiB: with 8 GiB the twentieth is about 410
// MiB, so 512 MiB counts; with 64 GiB it is 3.2 GiB.
bool isMemoryLow() { return getFreeMemory() < std::max(getTotalMemory() / 20, int64_t(512) << 20); }

}

int64_t getFreeMemory() {
  std::lock_guard lock(freeMemoryMutex);
  return freeMemoryForTests ? *freeMemoryForTests : readSystemValue("/proc/meminfo", "MemAvailable");
}

int64_t getFreeSwap() {
  std::lock_guard lock(freeMemoryMutex);
  // A test value for free memory also sets swap to 0, so results do not depend on the machine.
  return freeMemoryForTests ? 0 : readSystemValue("/proc/meminfo", "SwapFree");
}

String getFormattedMemoryStatistics(String const& application) {
  using Str::getFormattedMemorySize;
  String text = getFormattedMemorySize(readSystemValue("/proc/self/status", "VmRSS"));
  text << L" of physical RAM used by the " << application << L" process\n";
  text << getFormattedMemorySize(readSystemValue("/proc/self/status", "VmHWM")) << L" at its peak\n";
  text << getFormattedMemorySize(getFreeMemory()) << L" of " << getFormattedMemorySize(getTotalMemory()) << L" free";
  return text;
}

struct LowSystemMemoryChecker::Watch {
  std::mutex mutex;
  std::condition_variable changed;
  bool isStopped = false;
  std::thread thread;

  void run(Function<void()> const& callback, std::chrono::milliseconds period) {
    bool wasLow = false;
    std::unique_lock lock(mutex);
    // wait_for returns false when the period passes without a stop, so the first look comes one
    // period after the start.
    while (!changed.wait_for(lock, period, [this] { return isStopped; })) {
      // The lock is released here because the callback may call stop, which takes the same mutex.
      lock.unlock();
      bool isLow = isMemoryLow();
      // Only the change to low calls back: low, low, enough, low makes two calls.
      if (isLow && !wasLow) callback();
      wasLow = isLow;
      lock.lock();
    }
  }
};

LowSystemMemoryChecker::LowSystemMemoryChecker(int periodMs) : mPeriod(periodMs) {}

LowSystemMemoryChecker::~LowSystemMemoryChecker() { stop(); }

void LowSystemMemoryChecker::start(Function<void()> callback) {
  stop();
  mWatch = std::make_shared<Watch>();
  try {
    // The thread holds its own reference to the Watch, which therefore outlives the checker if
    // stop detaches the thread.
    mWatch->thread = std::thread([watch = mWatch, callback = std::move(callback),
                                  period = std::chrono::milliseconds(mPeriod)] { watch->run(callback, period); });
  } catch (std::system_error const&) { mWatch.reset(); }  // no more threads: nobody watches
}

void LowSystemMemoryChecker::stop() {
  if (!mWatch) return;
  {
    std::lock_guard lock(mWatch->mutex);
    mWatch->isStopped = true;
  }
  mWatch->changed.notify_one();
  // A thread cannot join itself. When the callback calls stop, the thread is detached and leaves
  // its loop once the callback returns, as the flag is already set.
  bool isInsideCallback = mWatch->thread.get_id() == std::this_thread::get_id();
  isInsideCallback ? mWatch->thread.detach() : mWatch->thread.join();
  mWatch.reset();
}

// An empty value brings the measured figures back.
void LowSystemMemoryChecker::setFreeMemory(Optional<int64_t> bytes) {
  std::lock_guard lock(freeMemoryMutex);
  freeMemoryForTests.reset();
  if (bytes) freeMemoryForTests = *bytes;
}

}
