/*
 * Keeps its elements in one heap block that is exactly full; an empty array has no block and a
 * null pointer. Constructors and resize() get memory from allocate() and raise mCount only once
 * the elements exist, because dealloc() destroys just as many as mCount says. Indexing does not
 * check its range.
 */
#pragma once

#include <algorithm>

#include "foundation/Allocators.h"
#include "kestal/Base.h"

namespace Kestal {

// Owns exactly as many elements as it was made for: no spare room, a new buffer at every change of size. New elements
// are value-initialised.
template<class T, class Allocator = HeapAllocator, class Index = void> class Array {
 public:
  using IndexType = std::conditional_t<std::is_void_v<Index>, int, Index>;
  using value_type = T;

  Array() = default;
  // Delegating to Array() means that the destructor runs if an element's constructor throws: it
  // frees the block and, with mCount still 0, destroys nothing.
  explicit Array(IndexType count) : Array() {
    allocate(count);
    std::uninitialized_value_construct_n(mData, count);
    mCount = count;
  }
  explicit Array(ArrayView<T const> items) : Array(items.data(), int64_t(items.size())) {}
  Array(Array const& other) : Array(other.mData, int64_t(other.mCount)) {}
  Array(Array&& other) noexcept { swap(other); }
  Array& operator=(Array const& other) {
    // Equal counts reuse the block, which also covers self-assignment. Otherwise the copy is
    // complete before the old contents go.
    if (mCount == other.mCount)
      std::copy(other.begin(), other.end(), mData);
    else
      *this = Array(other);
    return *this;
  }
  Array& operator=(Array&& other) noexcept {
    // The detour keeps the contents when an array is moved onto itself.
    Array taken(std::move(other));
    swap(taken);
    return *this;
  }
  ~Array() { dealloc(); }

  T* begin() { return mData; }
  T* end() { return mData + mCount; }
  T const* begin() const { return mData; }
  T const* end() const { return mData + mCount; }
  T* data() { return mData; }
  T const* data() const { return mData; }
  IndexType size() const { return mCount; }
  bool empty() const { return mCount == 0; }
  T& operator[](IndexType i) { return mData[i]; }
  T const& operator[](IndexType i) const { return mData[i]; }

  void resize(IndexType count, bool keepContents = false) {  // the same count changes nothing
    if (count == mCount) return;
    Array next;
    // Going from 3 to 5 moves three elements and adds two new ones; without keepContents all five
    // are new.
    IndexType kept = keepContents ? std::min(count, mCount) : 0;
    next.allocate(count);
    std::uninitialized_move_n(mData, kept, next.mData);
    // Set in between so that the moved elements are destroyed if a new one throws.
    next.mCount = kept;
    std::uninitialized_value_construct_n(next.mData + kept, count - kept);
    next.mCount = count;
    swap(next);
  }
  void clear() { dealloc(); }
  void dealloc() {
    std::destroy(begin(), end());
    if (mData) kestalFree(mData);
    mData = nullptr;
    mCount = 0;
  }

  bool operator==(Array const& other) const {
    return mCount == other.mCount && std::equal(begin(), end(), other.begin());
  }

 private:
  Array(T const* items, int64_t count) : Array() {
    allocate(count);
    std::uninitialized_copy_n(items, count, mData);
    mCount = IndexType(count);
  }
  void allocate(int64_t count) {
    // A negative count turns huge as unsigned and throws in checkCount before memory is requested.
    if (count != 0) mData = Detail::allocateBlock<T>(Detail::checkCount<IndexType>(count)).release();
  }
  void swap(Array& other) noexcept {
    std::swap(mData, other.mData);
    std::swap(mCount, other.mCount);
  }

  T* mData = nullptr;
  IndexType mCount = 0;
};

}
