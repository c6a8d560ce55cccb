#include "kestal/Memory.h"

#include <sys/mman.h>

#include <cstring>
#include <new>

namespace Kestal {

std::atomic<bool> Detail::isAllocationLimited;

namespace {

constexpr uint64_t HUGE_PAGE = 2 << 20;

std::atomic<int64_t> countedBytes, peakBytes;
std::atomic<int64_t> allowedBytes;  // while limited

// Pages that are new to the process cost far more than their use, so the blocks that the system would otherwise map one
// by one are taken from memory that was used before. Its own limits end at these values too, but slowly.
[[maybe_unused]] bool const isReusing = mallopt(M_MMAP_THRESHOLD, 32 << 20) && mallopt(M_TRIM_THRESHOLD, 64 << 20);

// Whoever watches the memory of the process hears of it as with `new`.
[[noreturn]] void refuseMemory() {
  try {
    if (std::new_handler handler = std::get_new_handler()) handler();
  } catch (std::bad_alloc const&) {}
  throw OutOfMemoryException();
}

void checkLimit(uint64_t size) {
  if (!Detail::isAllocationLimited.load(std::memory_order_relaxed)) return;
  bool isAllowed = int64_t(size) >= 0 && allowedBytes >= int64_t(size) && (allowedBytes -= int64_t(size)) >= 0;
  if (!isAllowed) refuseMemory();
}

uint64_t getCountedSize(void* block) {
  uint64_t size = malloc_usable_size(block);
  return size < Detail::SMALLEST_COUNTED_BLOCK ? 0 : size;
}

// Huge pages make the first use of a large block several times faster.
void useHugePages(void* block, uint64_t size) {
  uint64_t first = (uint64_t(block) + HUGE_PAGE - 1) / HUGE_PAGE * HUGE_PAGE;
  uint64_t last = (uint64_t(block) + size) / HUGE_PAGE * HUGE_PAGE;
  if (first < last) madvise(reinterpret_cast<void*>(first), last - first, MADV_HUGEPAGE);
}

void* noteBlock(void* block, uint64_t size) {
  if (!block) refuseMemory();
  if (size >= 2 * HUGE_PAGE) useHugePages(block, size);
  if (uint64_t counted = getCountedSize(block)) Detail::countBytes(int64_t(counted));
  return block;
}

}

void Detail::countBytes(int64_t change) noexcept {
  int64_t now = countedBytes.fetch_add(change, std::memory_order_relaxed) + change;
  int64_t peak = peakBytes.load(std::memory_order_relaxed);
  while (now > peak && !peakBytes.compare_exchange_weak(peak, now, std::memory_order_relaxed)) {}
}

void* Detail::allocateAnyBlock(uint64_t size, uint64_t alignment) {
  checkLimit(size);
  bool isHuge = size >= 2 * HUGE_PAGE;
  void* block = nullptr;
  if (posix_memalign(&block, isHuge ? HUGE_PAGE : std::max(alignment, alignof(std::max_align_t)), size) != 0)
    refuseMemory();
  return noteBlock(block, size);
}

void* kestalMallocClear(uint64_t size) {
  checkLimit(size);
  return noteBlock(std::calloc(size, 1), size);
}

void* kestalGrow(void* block, uint64_t usedBytes, uint64_t size) {
  constexpr uint64_t LARGEST_COPIED = 1024;  // the system is slow to change the size of small blocks
  if (size <= malloc_usable_size(block)) return block;
  if (size <= LARGEST_COPIED) {
    void* larger = std::memcpy(kestalMalloc(size, alignof(std::max_align_t)), block, usedBytes);
    kestalFree(block);
    return larger;
  }

  checkLimit(size);
  uint64_t countedBefore = getCountedSize(block);
  void* larger = std::realloc(block, size);
  if (!larger) refuseMemory();
  if (size >= 2 * HUGE_PAGE) useHugePages(larger, size);
  if (int64_t change = int64_t(getCountedSize(larger) - countedBefore)) Detail::countBytes(change);
  return larger;
}

char const* OutOfMemoryException::what() const noexcept { return "out of memory"; }

int64_t getPeakKestalAllocatedMemory() { return peakBytes; }

void setAllocationLimit(int64_t bytes) {
  allowedBytes = bytes;
  Detail::isAllocationLimited = bytes > 0;
}

}
