#include "kestal/Memory.h"

#include <malloc.h>
#include <sys/mman.h>

#include <atomic>
#include <cstdlib>

namespace Kestal {

namespace {

constexpr uint64_t PAGE = 4096, HUGE_PAGE = 2 << 20;

// Blocks from this size on begin with a page and are counted. The many small ones hardly add to the whole and would
// take twice as long.
constexpr uint64_t SMALLEST_COUNTED = 64 << 10;

std::atomic<int64_t> countedBytes, peakBytes;
std::atomic<bool> isLimited;
std::atomic<int64_t> allowedBytes;  // while limited

void countBlock(void* block, int sign) {
  int64_t size = uint64_t(block) % PAGE == 0 ? int64_t(malloc_usable_size(block)) : 0;
  if (size < int64_t(SMALLEST_COUNTED)) return;
  size *= sign;
  int64_t now = countedBytes.fetch_add(size, std::memory_order_relaxed) + size;
  int64_t peak = peakBytes.load(std::memory_order_relaxed);
  while (now > peak && !peakBytes.compare_exchange_weak(peak, now, std::memory_order_relaxed)) {}
}

bool isAllowed(uint64_t size) {
  return int64_t(size) >= 0 && allowedBytes >= int64_t(size) && (allowedBytes -= int64_t(size)) >= 0;
}

void* allocateLargeBlock(uint64_t size, uint64_t alignment) {
  // Huge pages make the first use of a large block several times faster.
  bool isHuge = size >= 2 * HUGE_PAGE;
  void* block = nullptr;
  if (posix_memalign(&block, std::max(alignment, isHuge ? HUGE_PAGE : PAGE), size) != 0) throw OutOfMemoryException();
  if (isHuge) madvise(block, size / HUGE_PAGE * HUGE_PAGE, MADV_HUGEPAGE);
  countBlock(block, 1);
  return block;
}

}

void* kestalMalloc(uint64_t size, uint64_t alignment) {
  if (isLimited.load(std::memory_order_relaxed) && !isAllowed(size)) throw OutOfMemoryException();
  if (size >= SMALLEST_COUNTED) return allocateLargeBlock(size, alignment);
  void* block = nullptr;
  if (alignment <= alignof(std::max_align_t))
    block = std::malloc(size);
  else if (posix_memalign(&block, alignment, size) != 0)
    block = nullptr;
  if (!block) throw OutOfMemoryException();
  countBlock(block, 1);  // the system may have rounded it up to a counted size
  return block;
}

void kestalFree(void* block) {
  countBlock(block, -1);
  std::free(block);
}

char const* OutOfMemoryException::what() const noexcept { return "out of memory"; }

int64_t getPeakKestalAllocatedMemory() { return peakBytes; }

void setAllocationLimit(int64_t bytes) {
  allowedBytes = bytes;
  isLimited = bytes > 0;
}

}
