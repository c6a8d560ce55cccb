#include "kestal/Memory.h"

#include <malloc.h>
#include <sys/mman.h>

#include <atomic>
#include <cstdlib>

namespace Kestal {

namespace {

constexpr uint64_t HUGE_PAGE = 2 << 20;

// Counts allocated bytes. Threads collect their changes and hand them over in portions, since a counter that all of
// them write at every allocation would cost more than the allocation.
constexpr int64_t PORTION = 64 << 10;
std::atomic<int64_t> allocatedBytes, peakBytes;
std::atomic<int64_t> limitBytes;  // 0: none
[[gnu::tls_model("initial-exec")]] thread_local int64_t pendingBytes;
[[gnu::tls_model("initial-exec")]] thread_local bool isThreadKnown;

void handOverPendingBytes() {
  int64_t now = allocatedBytes.fetch_add(pendingBytes, std::memory_order_relaxed) + pendingBytes;
  pendingBytes = 0;
  int64_t peak = peakBytes.load(std::memory_order_relaxed);
  while (now > peak && !peakBytes.compare_exchange_weak(peak, now, std::memory_order_relaxed)) {}
}

void handOverAtThreadEnd() {
  struct LastPortion {
    ~LastPortion() { handOverPendingBytes(); }
  };
  static thread_local LastPortion lastPortion;
  isThreadKnown = true;
}

void countBytes(int64_t change) {
  if (!isThreadKnown) handOverAtThreadEnd();
  pendingBytes += change;
  if (pendingBytes > PORTION || pendingBytes < -PORTION) handOverPendingBytes();
}

void checkAllocationLimit(uint64_t size) {
  int64_t limit = limitBytes.load(std::memory_order_relaxed);
  if (limit == 0) return;
  handOverPendingBytes();
  if (size > uint64_t(limit) || allocatedBytes + int64_t(size) > limit) throw OutOfMemoryException();
}

// Huge pages make the first use of a large block several times faster.
void* allocateLargeBlock(uint64_t size) {
  void* block = nullptr;
  if (posix_memalign(&block, HUGE_PAGE, size) != 0) return nullptr;
  madvise(block, size / HUGE_PAGE * HUGE_PAGE, MADV_HUGEPAGE);
  return block;
}

}

void* kestalMalloc(uint64_t size, uint64_t alignment) {
  checkAllocationLimit(size);
  void* block = nullptr;
  if (size >= 2 * HUGE_PAGE)
    block = allocateLargeBlock(size);
  else if (alignment <= alignof(std::max_align_t))
    block = std::malloc(size ? size : 1);
  else if (posix_memalign(&block, alignment, size) != 0)
    block = nullptr;
  if (!block) throw OutOfMemoryException();
  countBytes(int64_t(malloc_usable_size(block)));
  return block;
}

void kestalFree(void* block) {
  if (!block) return;
  countBytes(-int64_t(malloc_usable_size(block)));
  std::free(block);
}

char const* OutOfMemoryException::what() const noexcept { return "out of memory"; }

int64_t getPeakKestalAllocatedMemory() {
  handOverPendingBytes();
  return peakBytes;
}

void setAllocationLimit(int64_t bytes) {
  handOverPendingBytes();
  limitBytes = bytes > 0 ? allocatedBytes + bytes : 0;
}

}
