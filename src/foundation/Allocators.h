#pragma once

#include <limits>
#include <memory>

#include "foundation/Inplace.h"
#include "kestal/Memory.h"

namespace Kestal {

// Where a container keeps its elements: in blocks of kestalMalloc; a hybrid one has room for the first N inside itself.
struct HeapAllocator {
  template<class T> struct Room {
    static constexpr int CAPACITY = 0;
    T* get() { return nullptr; }
  };
};
template<class T, int N> struct HybridAllocator {
  template<class> struct Room {
    static constexpr int CAPACITY = N;
    T* get() { return items[0].get(); }
    UninitializedStorage<T> items[N];
  };
};

namespace Detail {

// raw storage; whoever puts elements into it takes it over with release()
struct BlockDeleter {
  void operator()(void* block) const { kestalFree(block); }
};
template<class T> using Block = std::unique_ptr<T, BlockDeleter>;

template<class T> uint64_t getByteCount(int64_t count) {
  if (uint64_t(count) > uint64_t(std::numeric_limits<int64_t>::max()) / sizeof(T)) throw OutOfMemoryException();
  return uint64_t(count) * sizeof(T);
}
template<class T> Block<T> allocateBlock(int64_t count) {
  return Block<T>(static_cast<T*>(kestalMalloc(getByteCount<T>(count), alignof(T))));
}

// the count as the container keeps it; negative ones come from sizes that were too large for their type
template<class Index> Index checkCount(int64_t count) {
  if (uint64_t(count) > uint64_t(std::numeric_limits<Index>::max())) throw OutOfMemoryException();
  return Index(count);
}

}

}
