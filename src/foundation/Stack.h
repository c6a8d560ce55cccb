#pragma once

#include <algorithm>
#include <initializer_list>
#include <memory>
#include <utility>

#include "foundation/Allocators.h"
#include "kestal/Base.h"
#include "kestal/Memory.h"

namespace Kestal {
namespace Detail {
struct NoRoom {};
template<class T, class A> struct RoomOf { using Type = NoRoom; };
template<class T, int N> struct RoomOf<T, HybridAllocator<T, N>> {
  using Type = typename HybridAllocator<T, N>::template Room<T>;
};
}
template<class T, class Allocator = HeapAllocator, class Index = void> class Stack {
 public:
  using IndexType = std::conditional_t<std::is_void_v<Index>, int, Index>;
  using value_type = T;
  Stack() = default;
  Stack(std::initializer_list<T> l) { assign(l.begin(), l.end()); }
  explicit Stack(ArrayView<T const> v) { assign(v.begin(), v.end()); }
  Stack(Stack const& o) { assign(o.begin(), o.end()); }
  Stack(Stack&& o) {
    if constexpr (hybrid)
      assign(o.begin(), o.end());
    else
      swap(o);
  }
  Stack& operator=(Stack const& o) {
    if (this != &o) {
      clear();
      assign(o.begin(), o.end());
    }
    return *this;
  }
  Stack& operator=(Stack&& o) {
    if constexpr (hybrid)
      *this = std::as_const(o);
    else
      swap(o);
    return *this;
  }
  ~Stack() {
    clear();
    release();
  }
  T* begin() { return mData; }
  T* end() { return mData + mCount; }
  T const* begin() const { return mData; }
  T const* end() const { return mData + mCount; }
  T* data() { return mData; }
  T const* data() const { return mData; }
  IndexType size() const { return mCount; }
  bool empty() const { return mCount == 0; }
  IndexType capacity() const { return mCapacity; }
  T& operator[](IndexType i) { return mData[i]; }
  T const& operator[](IndexType i) const { return mData[i]; }
  T& front() { return *mData; }
  T& back() { return mData[mCount - 1]; }
  T const& front() const { return *mData; }
  T const& back() const { return mData[mCount - 1]; }
  void reserve(IndexType n) {
    if (n > mCapacity) growBuffer(n - mCount);
  }
  void resize(IndexType n) {
    reserve(n);
    while (mCount > n) pop_back();
    while (mCount < n) std::construct_at(mData + mCount++);
  }
  template<class... A> T& emplace_back(A&&... a) {
    if (mCount == mCapacity) {
      T value(std::forward<A>(a)...);
      growBuffer(1);
      return *std::construct_at(mData + mCount++, std::move(value));
    }
    return *std::construct_at(mData + mCount++, std::forward<A>(a)...);
  }
  void push_back(T const& v) { emplace_back(v); }
  void push_back(T&& v) { emplace_back(std::move(v)); }
  void pop_back() { std::destroy_at(mData + --mCount); }
  void insert(IndexType at, T v) {
    emplace_back(std::move(v));
    std::rotate(mData + at, mData + mCount - 1, mData + mCount);
  }
  void erase(IndexType at) {
    std::move(mData + at + 1, mData + mCount, mData + at);
    pop_back();
  }
  void clear() {
    while (mCount) pop_back();
  }
  bool operator==(Stack const& o) const { return mCount == o.mCount && std::equal(begin(), end(), o.begin()); }

 private:
  static constexpr bool hybrid = !std::is_same_v<Allocator, HeapAllocator>;
  template<class It> void assign(It first, It last) {
    reserve(IndexType(last - first));
    for (; first != last; ++first) std::construct_at(mData + mCount++, *first);
  }
  void growBuffer(IndexType n) {
    IndexType capacity = std::max<IndexType>(mCount + n, mCapacity + mCapacity / 2);
    T* data = static_cast<T*>(kestalMalloc(uint64_t(capacity) * sizeof(T), alignof(T)));
    std::uninitialized_move(begin(), end(), data);
    std::destroy(begin(), end());
    release();
    mData = data;
    mCapacity = capacity;
  }
  void release() {
    kestalFree(mData);
    mData = nullptr;
    mCapacity = 0;
  }
  void swap(Stack& o) {
    std::swap(mData, o.mData);
    std::swap(mCount, o.mCount);
    std::swap(mCapacity, o.mCapacity);
  }
  [[no_unique_address]] typename Detail::RoomOf<T, Allocator>::Type mRoom;
  T* mData = nullptr;
  IndexType mCount = 0, mCapacity = 0;
};
}
