#pragma once

#include <malloc.h>

#include <atomic>
#include <cstdlib>
#include <memory>
#include <new>

#include "kestal/Base.h"

namespace Kestal {

template<class Signature> class Function;
template<class T> class Optional;
class String;

namespace Detail {
// Blocks from this size on are counted. The many small ones hardly add to the whole, and counting would slow them down.
constexpr uint64_t SMALLEST_COUNTED_BLOCK = 64 << 10;
extern std::atomic<bool> isAllocationLimited;
void* allocateAnyBlock(uint64_t size, uint64_t alignment);
void countBytes(int64_t change) noexcept;
}

// never null: throws OutOfMemoryException; alignments 4, 8, 16 occur
inline void* kestalMalloc(uint64_t size, uint64_t alignment) {
  bool isPlain = size < Detail::SMALLEST_COUNTED_BLOCK / 2 && alignment <= alignof(std::max_align_t);
  if (isPlain && !Detail::isAllocationLimited.load(std::memory_order_relaxed))
    if (void* block = std::malloc(size)) return block;
  return Detail::allocateAnyBlock(size, alignment);
}
// The same with zeros in it; the system clears large blocks page by page when they are first used.
void* kestalMallocClear(uint64_t size);
inline void kestalFree(void* block) noexcept {  // null allowed
  uint64_t size = malloc_usable_size(block);
  if (size >= Detail::SMALLEST_COUNTED_BLOCK) Detail::countBytes(-int64_t(size));
  std::free(block);
}
// A larger block with the first bytes of this one, which it replaces; alignment up to 16. Cheaper than a new block and
// a copy. When it throws, the old block is as it was.
void* kestalGrow(void* block, uint64_t usedBytes, uint64_t size);

// gives a class its memory from kestalMalloc
struct KestalAllocated {
  static void* operator new(size_t size) { return kestalMalloc(size, 16); }
  static void* operator new(size_t size, std::align_val_t alignment) { return kestalMalloc(size, uint64_t(alignment)); }
  static void* operator new(size_t, void* place) { return place; }
  static void operator delete(void* block) { kestalFree(block); }
  static void operator delete(void* block, std::align_val_t) { kestalFree(block); }
};

class OutOfMemoryException : public std::bad_alloc {
 public:
  char const* what() const noexcept override;
};

int64_t getPeakKestalAllocatedMemory();                          // of blocks from 64 KB on
String getFormattedMemoryStatistics(String const& application);  // lines: process total, peak, machine free / total
// tests: after this many more bytes allocation throws, whatever is freed meanwhile; 0 = no limit
void setAllocationLimit(int64_t bytes);

class LowSystemMemoryChecker : public Noncopyable {
 public:
  explicit LowSystemMemoryChecker(int periodMs);  // callers pass 10000
  ~LowSystemMemoryChecker();
  // own thread, first look after one period; called once each time free memory falls below max(5 %, 512 MiB)
  void start(Function<void()> callback);
  void stop();                                   // waits for a running call (unless inside it), as the destructor does
  static void setFreeMemory(Optional<int64_t>);  // tests

 private:
  struct Watch;
  int mPeriod;
  std::shared_ptr<Watch> mWatch;
};

}
