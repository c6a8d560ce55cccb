#pragma once

#include <cstddef>

namespace Kestal {
struct HeapAllocator {
  template<class T> struct Room {
    T* get() { return nullptr; }
    static constexpr int count = 0;
  };
};
template<class T, int N> struct HybridAllocator {
  template<class> struct Room {
    alignas(T) unsigned char bytes[N * sizeof(T)];
    T* get() { return reinterpret_cast<T*>(bytes); }
    static constexpr int count = N;
  };
};
}
