#include "cinema/Memory.h"

#include <fcntl.h>
#include <malloc.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <mutex>
#include <new>
#include <utility>

namespace {

constexpr std::size_t HugePage = std::size_t(2) << 20;
constexpr Int64 HugeBlock = Int64(4) << 20;

// Threads that allocate all the time would wait for one common number, so some count apart.
struct alignas(64) ByteCount {
  std::atomic<Int64> bytes{0};
};
ByteCount gAllocatedBytes[16];

void CountBytes(Int64 change) {
  static std::atomic<UInt32> threads{0};
  thread_local UInt32 const thread = threads++;
  gAllocatedBytes[thread % std::size(gAllocatedBytes)].bytes.fetch_add(change, std::memory_order_relaxed);
}

// Allocations that failed.
std::atomic<Int64> gFailureCount{0};
thread_local Int64 tFailureCount = 0;

// Given back when memory runs out, so that there is some for messages and for the way out.
std::atomic<void*> gReserve{nullptr};

void TakeReserve() {
  constexpr std::size_t Size = 1 << 20;
  void* nothing = nullptr;
  if (gReserve) return;
  void* const reserve = std::malloc(Size);
  if (!gReserve.compare_exchange_strong(nothing, reserve)) std::free(reserve);
}

// The whole pages of a large block.
void Advise(void* block, std::size_t size, int advice) {
  auto const start = reinterpret_cast<std::uintptr_t>(block), first = (start + HugePage - 1) / HugePage * HugePage,
             end = (start + size) / HugePage * HugePage;
  if (first < end) madvise(reinterpret_cast<void*>(first), end - first, advice);
}

// Large blocks that were freed last. Whoever exchanges pictures needs the same sizes again and again, and to clear
// fresh pages takes the system as long as to fill them. It may have these back whenever it needs some.
class SpareBlocks {
 public:
  void* Take(std::size_t bytes) {
    std::lock_guard const guard(mLock);
    for (void*& block : mBlocks) {
      std::size_t const size = block ? malloc_usable_size(block) : 0;
      if (size >= bytes && size <= bytes + bytes / 4) return std::exchange(block, nullptr);
    }
    return nullptr;
  }
  void Keep(void* block) {
    std::size_t const size = malloc_usable_size(block);
    if (IsKept(size)) {
      Advise(block, size, MADV_FREE);
      std::lock_guard const guard(mLock);
      std::swap(block, mBlocks[mOldest]);
      mOldest = (mOldest + 1) % std::size(mBlocks);
    }
    std::free(block);
  }
  Bool Clear() {  // false: there was none
    std::lock_guard const guard(mLock);
    Bool const hasSome = std::any_of(std::begin(mBlocks), std::end(mBlocks), [](void* block) { return block; });
    for (void*& block : mBlocks) std::free(std::exchange(block, nullptr));
    return hasSome;
  }

 private:
  static Bool IsKept(std::size_t size) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    return size == 0;  // their runtimes follow each block until it is freed
#else
    constexpr std::size_t Largest = std::size_t(128) << 20;
    return Int64(size) >= HugeBlock && size <= Largest;
#endif
  }

  std::mutex mLock;
  void* mBlocks[4] = {};
  std::size_t mOldest = 0;
};
constinit SpareBlocks gSpareBlocks;

// Called by every `new` that finds no memory, in all libraries of the process; returning, it tries again.
void RefuseMemory() {
  if (gSpareBlocks.Clear()) return;
  CountMemoryFailure();
  std::free(gReserve.exchange(nullptr));
  throw std::bad_alloc();
}
[[maybe_unused]] std::new_handler const gFormerHandler = std::set_new_handler(RefuseMemory);

std::atomic<Int64> gFreeMemoryForTests{-1};

// In bytes, as the system estimates it; needs no memory itself.
Int64 ReadFreeMemory() {
  char text[512] = {};
  int const file = open("/proc/meminfo", O_RDONLY | O_CLOEXEC);
  if (file < 0) return INT64_MAX;
  ssize_t const size = read(file, text, sizeof text - 1);
  close(file);
  char const* const value = size > 0 ? std::strstr(text, "MemAvailable:") : nullptr;
  return value ? std::atoll(value + std::strlen("MemAvailable:")) * 1024 : INT64_MAX;
}

// Failures that a test asked for. The flag keeps the lock out of the way of everyone else.
struct PlannedFailures {
  std::atomic<Bool> pending{false};
  std::mutex lock;
  Int64 skip = 0, count = 0;

  Bool TakeOne() {
    if (!pending.load(std::memory_order_relaxed)) return false;
    std::lock_guard guard(lock);
    if (count == 0) return false;
    if (skip > 0) {
      --skip;
      return false;
    }
    if (--count == 0) pending = false;
    return true;
  }
};
PlannedFailures gPlannedFailures;

// Large blocks start on a huge page: the kernel then maps 2 MB per fault instead of 4 KB.
void* TakeBlock(std::size_t bytes) {
  if (Int64(bytes) < HugeBlock) return std::malloc(bytes);
  if (void* const spare = gSpareBlocks.Take(bytes)) return spare;
  void* block = nullptr;
  while (posix_memalign(&block, HugePage, bytes) != 0)
    if (!gSpareBlocks.Clear()) return nullptr;
  Advise(block, bytes, MADV_HUGEPAGE);
  return block;
}

void* CountBlock(void* block) {
  if (block)
    CountBytes(Int64(malloc_usable_size(block)));
  else
    CountMemoryFailure();
  return block;
}

Bool FailsAsPlanned() {
  Bool const fails = gPlannedFailures.TakeOne();
  if (fails) CountMemoryFailure();
  return fails;
}

}  // namespace

void* HostAlloc(Int64 bytes, char const*, Int32) {
  if (bytes < 0 || FailsAsPlanned()) return nullptr;
  return CountBlock(TakeBlock(bytes > 0 ? std::size_t(bytes) : 1));
}

// Large ones come fresh from the system, which clears each page when it is first used.
void* HostAllocClear(Int64 bytes, char const* file, Int32 line) {
  if (bytes < HugeBlock) {
    void* block = HostAlloc(bytes, file, line);
    if (block) std::memset(block, 0, std::size_t(bytes));
    return block;
  }
  if (FailsAsPlanned()) return nullptr;
  void* const block = std::calloc(std::size_t(bytes), 1);
  if (block) Advise(block, std::size_t(bytes), MADV_HUGEPAGE);
  return CountBlock(block);
}

void* HostRealloc(void* block, Int64 bytes) {
  if (!block) return HostAlloc(bytes);
  if (bytes < 0 || FailsAsPlanned()) return nullptr;

  Int64 const former = Int64(malloc_usable_size(block));
  if (bytes < HugeBlock) {
    void* const moved = std::realloc(block, bytes > 0 ? std::size_t(bytes) : 1);
    moved ? CountBytes(Int64(malloc_usable_size(moved)) - former) : CountMemoryFailure();
    return moved;
  }
  if (bytes <= former) return block;
  void* const moved = CountBlock(TakeBlock(std::size_t(bytes)));
  if (!moved) return nullptr;
  std::memcpy(moved, block, std::size_t(former));
  HostFree(block);
  return moved;
}

void HostFree(void* block) {
  if (!block) return;
  auto const size = Int64(malloc_usable_size(block));
  CountBytes(-size);
  size < HugeBlock ? std::free(block) : gSpareBlocks.Keep(block);
}

Int64 HostAllocatedBytes() {
  Int64 bytes = 0;
  for (ByteCount const& count : gAllocatedBytes) bytes += count.bytes;
  return bytes;
}

void HostFailAllocation(Int32 skip, Int32 count) {
  std::lock_guard guard(gPlannedFailures.lock);
  gPlannedFailures.skip = skip;
  gPlannedFailures.count = count;
  gPlannedFailures.pending = count > 0;
}

MemoryWatch::MemoryWatch(Scope scope)
    : mScope(scope), mFormerCount(scope == ThisThread ? tFailureCount : gFailureCount.load()) {
  TakeReserve();
}

Bool MemoryWatch::HasFailed() const {
  return (mScope == ThisThread ? tFailureCount : gFailureCount.load()) != mFormerCount;
}

Bool IsMemoryShort() {
  constexpr Int64 Reserve = Int64(512) << 20;
  constexpr UInt32 NodesPerLook = 4096;  // some 10 MB
  thread_local UInt32 nodes = 0;
  Int64 free = gFreeMemoryForTests.load(std::memory_order_relaxed);
  if (free < 0) {
    if (++nodes % NodesPerLook != 0) return false;
    free = ReadFreeMemory();
  }
  if (free >= Reserve) return false;
  CountMemoryFailure();
  return true;
}

void ReturnFreeMemory() {
  gSpareBlocks.Clear();
  malloc_trim(0);
}

void CountMemoryFailure() {
  ++gFailureCount;
  ++tFailureCount;
}

void HostSetFreeMemory(Int64 bytes) { gFreeMemoryForTests = bytes; }

BaseData::~BaseData() = default;
void* BaseData::operator new(std::size_t bytes) noexcept { return HostAllocClear(Int64(bytes)); }
void BaseData::operator delete(void* block) { HostFree(block); }
