#pragma once

#include <algorithm>
#include <initializer_list>

#include "foundation/Allocators.h"
#include "kestal/Base.h"

namespace Kestal {

// Growable array that owns its elements. It grows by half, never shrinks by itself, and is allocated at the first
// element. Moving hands over the buffer (assignment exchanges the two); a hybrid stack copies instead. The element type
// may be incomplete as long as nothing is stored. A growth that fails leaves the stack as it was.
template<class T, class Allocator = HeapAllocator, class Index = void> class Stack {
  using Room = typename Allocator::template Room<T>;
  static constexpr bool IS_HYBRID = !std::is_same_v<Allocator, HeapAllocator>;

 public:
  using IndexType = std::conditional_t<std::is_void_v<Index>, int, Index>;
  using value_type = T;

  constexpr Stack() noexcept {}
  Stack(std::initializer_list<T> items) : Stack(items.begin(), int64_t(items.size())) {}
  explicit Stack(ArrayView<T const> items) : Stack(items.data(), int64_t(items.size())) {}
  Stack(Stack const& other) : Stack(other.mData, int64_t(other.mCount)) {}
  Stack(Stack&& other) noexcept(!IS_HYBRID) { *this = std::move(other); }
  Stack& operator=(Stack const& other) {
    copyAssignFromRange(other.begin(), other.end());
    return *this;
  }
  Stack& operator=(Stack&& other) noexcept(!IS_HYBRID) {
    if constexpr (IS_HYBRID) return *this = std::as_const(other);
    std::swap(mData, other.mData);
    std::swap(mCount, other.mCount);
    std::swap(mCapacity, other.mCapacity);
    return *this;
  }
  ~Stack() { dealloc(); }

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

  template<class... A> T& emplace_back(A&&... arguments) {
    if (mCount == mCapacity) return growAndAdd(T(std::forward<A>(arguments)...));
    IndexType index = mCount;  // read once: the compiler cannot know that the element does not overlap it
    T* item = std::construct_at(mData + index, std::forward<A>(arguments)...);
    mCount = index + 1;
    return *item;
  }
  void push_back(T const& item) { emplace_back(item); }
  void push_back(T&& item) { emplace_back(std::move(item)); }
  void append(ArrayView<T const> items);  // they may be elements of this stack
  void insert(IndexType at, T item);
  void erase(IndexType at) {
    std::move(mData + at + 1, end(), mData + at);
    pop_back();
  }
  void pop_back() { std::destroy_at(mData + --mCount); }
  void resize(IndexType count);  // new elements are value-initialised
  void reserve(IndexType capacity) {
    if (uint64_t(capacity) > uint64_t(mCapacity)) growBuffer(getGrownCapacity(capacity));
  }
  void shrinkToFit() {
    if (mCount < mCapacity) shrinkBuffer(mCount);
  }
  void clear() {  // keeps the buffer
    std::destroy(begin(), end());
    mCount = 0;
  }
  void dealloc() {
    clear();
    freeBuffer();
    mData = nullptr;
    mCapacity = 0;
  }

  bool operator==(Stack const& other) const {
    return mCount == other.mCount && std::equal(begin(), end(), other.begin());
  }

 private:
  Stack(T const* items, int64_t itemCount) {
    IndexType count = Detail::checkCount<IndexType>(itemCount);
    if (count != 0) replaceBuffer(count, count, [=](T* copies) { std::uninitialized_copy_n(items, count, copies); });
  }
  IndexType getGrownCapacity(int64_t needed) const {
    int64_t usual = mCapacity + int64_t(mCapacity) / 2;
    return std::max(Detail::checkCount<IndexType>(needed),
                    IndexType(std::min<int64_t>(usual, std::numeric_limits<IndexType>::max())));
  }
  T& growAndAdd(T item) {  // made before the growth: it may come from an element of this stack
    growBuffer(getGrownCapacity(int64_t(mCount) + 1));
    std::construct_at(end(), std::move(item));
    return mData[mCount++];
  }
  void growBuffer(IndexType capacity) {
    constexpr bool isPlain = std::is_trivially_copyable_v<T> && alignof(T) <= alignof(std::max_align_t);
    if (setCapacityInRoom(capacity)) return;
    if (!isPlain || !mData || isInRoom()) return moveToBuffer(capacity);
    mData = static_cast<T*>(kestalGrow(mData, uint64_t(mCount) * sizeof(T), Detail::getByteCount<T>(capacity)));
    mCapacity = capacity;
  }
  void shrinkBuffer(IndexType capacity) {
    if (capacity == 0)
      dealloc();
    else if (!setCapacityInRoom(capacity))
      moveToBuffer(capacity);
  }
  void moveToBuffer(IndexType capacity) {
    replaceBuffer(capacity, mCount, [this](T* items) { std::uninitialized_move(begin(), end(), items); });
  }
  void copyAssignFromRange(T const* first, T const* last);

  bool isInRoom() { return IS_HYBRID && mData == mRoom.get(); }
  bool setCapacityInRoom(IndexType capacity) {
    if (capacity > Room::CAPACITY || !isInRoom()) return false;
    mCapacity = capacity;
    return true;
  }
  // fill constructs the elements of the new buffer; only then do the old ones go
  template<class Fill> void replaceBuffer(IndexType capacity, IndexType count, Fill fill) {
    Detail::Block<T> block;
    if (capacity > Room::CAPACITY) block = Detail::allocateBlock<T>(capacity);
    T* items = block ? block.get() : mRoom.get();
    fill(items);
    std::destroy(begin(), end());
    freeBuffer();
    block.release();
    mData = items;
    mCount = count;
    mCapacity = capacity;
  }
  void freeBuffer() {
    if (mData && !isInRoom()) kestalFree(mData);
  }

  [[no_unique_address]] Room mRoom;
  T* mData = nullptr;
  IndexType mCount = 0, mCapacity = 0;
};

template<class T, class A, class I> void Stack<T, A, I>::append(ArrayView<T const> items) {
  T const* source = items.data();
  IndexType added = Detail::checkCount<IndexType>(int64_t(items.size()));
  if (added > mCapacity - mCount) {
    bool isOwn = !std::less<>()(source, mData) && std::less<>()(source, end());
    int64_t offset = isOwn ? source - mData : 0;
    growBuffer(getGrownCapacity(int64_t(mCount) + added));
    if (isOwn) source = mData + offset;
  }
  std::uninitialized_copy_n(source, added, end());
  mCount += added;
}

template<class T, class A, class I> void Stack<T, A, I>::insert(IndexType at, T item) {
  if (at == mCount) return push_back(std::move(item));
  if (mCount == mCapacity) growBuffer(getGrownCapacity(int64_t(mCount) + 1));
  std::construct_at(end(), std::move(back()));
  ++mCount;
  std::move_backward(mData + at, end() - 2, end() - 1);
  mData[at] = std::move(item);
}

template<class T, class A, class I> void Stack<T, A, I>::resize(IndexType count) {
  reserve(count);
  if (count > mCount)
    std::uninitialized_value_construct(end(), mData + count);
  else
    std::destroy(mData + count, end());
  mCount = count;
}

template<class T, class A, class I> void Stack<T, A, I>::copyAssignFromRange(T const* first, T const* last) {
  IndexType count = Detail::checkCount<IndexType>(last - first);
  if (count > mCapacity) {
    IndexType capacity = getGrownCapacity(count);
    if (!setCapacityInRoom(capacity))
      return replaceBuffer(capacity, count, [=](T* items) { std::uninitialized_copy(first, last, items); });
  }
  IndexType common = std::min(count, mCount);
  std::copy(first, first + common, mData);
  std::uninitialized_copy(first + common, last, mData + common);
  std::destroy(mData + count, mData + std::max(count, mCount));
  mCount = count;
}

}
