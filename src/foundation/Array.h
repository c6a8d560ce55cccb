#pragma once

#include "foundation/Stack.h"

namespace Kestal {
template<class T, class Allocator = HeapAllocator, class Index = void> class Array {
 public:
  using value_type = T;
  Array() = default;
  explicit Array(int count) { resize(count); }
  explicit Array(ArrayView<T const> v) {
    for (T const& t : v) mItems.push_back(t);
  }
  T* begin() { return mItems.begin(); }
  T* end() { return mItems.end(); }
  T const* begin() const { return mItems.begin(); }
  T const* end() const { return mItems.end(); }
  T* data() { return mItems.data(); }
  T const* data() const { return mItems.data(); }
  int size() const { return mItems.size(); }
  bool empty() const { return mItems.empty(); }
  void clear() { mItems.clear(); }
  T& operator[](int i) { return mItems[i]; }
  T const& operator[](int i) const { return mItems[i]; }
  void resize(int count, bool keepContents = false) {
    if (!keepContents) mItems.clear();
    mItems.resize(count);
  }
  bool operator==(Array const& o) const { return mItems == o.mItems; }

 private:
  Stack<T> mItems;
};
}
