#pragma once

#include <atomic>
#include <concepts>
#include <utility>

#include "foundation/Inplace.h"
#include "kestal/Memory.h"

namespace Kestal {

namespace Detail {

// deletes the way the object's class allocates
template<class T> struct DefaultDeleter {
  DefaultDeleter() = default;
  template<class U>
  requires std::convertible_to<U*, T*> DefaultDeleter(DefaultDeleter<U> const&) {}
  void operator()(T* object) const { delete object; }
};

}

template<class T, class Deleter = Detail::DefaultDeleter<T>> class AutoPtr;  // foundation/AutoPtr.h

namespace Detail {

// Holds the counts of one shared object. Every strong reference is a weak one too, so the block outlives the object's
// destructor, and the last reference of either kind frees it. May be counted from any thread.
class ControlBlockBase : public KestalAllocated {
 public:
  virtual ~ControlBlockBase() = default;
  virtual void deleteResource() = 0;  // ends the object's life, keeps the block
  virtual void deleteThis() { delete this; }

  void addStrong() { mCounts += STRONG + WEAK; }
  void addWeak() { mCounts += WEAK; }
  bool lock();  // one more strong reference, unless the object has died
  void releaseStrong() noexcept;
  void releaseWeak() noexcept {
    if ((mCounts -= WEAK) < WEAK) deleteThis();
  }
  int getStrongCount() const { return int(mCounts.load()); }

 private:
  // Two 32-bit counts, the strong one first in memory: one word, so that a copy costs one atomic step.
  static constexpr uint64_t STRONG = 1, WEAK = uint64_t(1) << 32;
  std::atomic<uint64_t> mCounts{STRONG + WEAK};
};

inline bool ControlBlockBase::lock() {
  uint64_t counts = mCounts;
  while (uint32_t(counts) != 0)
    if (mCounts.compare_exchange_weak(counts, counts + STRONG + WEAK)) return true;
  return false;
}
inline void ControlBlockBase::releaseStrong() noexcept {
  uint64_t counts = mCounts;
  while (uint32_t(counts) > 1)
    if (mCounts.compare_exchange_weak(counts, counts - STRONG - WEAK)) return;
  // Probably the last one: the weak reference must hold the block while the object's destructor runs.
  if (uint32_t(mCounts -= STRONG) == 0) deleteResource();
  releaseWeak();
}

// the object lies in the block; Finally ends its life
template<class T, class Finally> class CompositeControlBlock final : public ControlBlockBase {
 public:
  template<class... A>
  explicit CompositeControlBlock(Finally finally, A&&... arguments) : mFinally(std::move(finally)) {
    std::construct_at(mObject.get(), std::forward<A>(arguments)...);
  }
  T* get() { return mObject.get(); }
  void deleteResource() override { mFinally(*get()); }

 private:
  UninitializedStorage<T> mObject;
  [[no_unique_address]] Finally mFinally;
};

// the object was allocated by its maker
template<class T, class Deleter> class DeleterControlBlock final : public ControlBlockBase {
 public:
  DeleterControlBlock(T* object, Deleter deleter) : mObject(object), mDeleter(std::move(deleter)) {}
  void deleteResource() override {
    if (mObject) mDeleter(std::exchange(mObject, nullptr));
  }

 private:
  T* mObject;
  [[no_unique_address]] Deleter mDeleter;
};
template<class T> using DefaultControlBlock = DeleterControlBlock<T, DefaultDeleter<T>>;

// An object and its control block with one strong reference: what SharedPtr and EntityHolder are made of.
template<class T> class SharedPtrBase {
 public:
  SharedPtrBase() = default;
  SharedPtrBase(T* object, ControlBlockBase* block) noexcept
      : mObject(object), mBlock(block) {}  // takes over a reference
  SharedPtrBase(SharedPtrBase const& other) noexcept : SharedPtrBase(other.mObject, other.mBlock) {
    if (mBlock) mBlock->addStrong();
  }
  SharedPtrBase(SharedPtrBase&& other) noexcept
      : mObject(std::exchange(other.mObject, nullptr)), mBlock(std::exchange(other.mBlock, nullptr)) {}
  template<class U>
  requires std::convertible_to<U*, T*> SharedPtrBase(SharedPtrBase<U>&& other)
  noexcept : mObject(other.get()) { mBlock = other.detach(); }
  // The old object goes last: it may own the source.
  SharedPtrBase& operator=(SharedPtrBase other) noexcept {
    std::swap(mObject, other.mObject);
    std::swap(mBlock, other.mBlock);
    return *this;
  }
  ~SharedPtrBase() {
    if (mBlock) mBlock->releaseStrong();
  }

  T* get() const { return mObject; }
  T* operator->() const { return mObject; }
  std::add_lvalue_reference_t<T> operator*() const { return *mObject; }
  explicit operator bool() const { return mObject != nullptr; }
  template<class U> bool operator==(SharedPtrBase<U> const& other) const { return mObject == other.get(); }
  bool operator==(std::nullptr_t) const { return !mObject; }

  void reset() noexcept { *this = SharedPtrBase(); }
  int getStrongCount() const { return mBlock ? mBlock->getStrongCount() : 0; }
  ControlBlockBase* getControlBlock() const { return mBlock; }
  ControlBlockBase* detach() noexcept {  // the caller takes over the reference
    mObject = nullptr;
    return std::exchange(mBlock, nullptr);
  }

 private:
  T* mObject = nullptr;
  ControlBlockBase* mBlock = nullptr;
};

template<class T, class V> SharedPtrBase<T> shareAs(T* object, SharedPtrBase<V> const& owner) {
  if (!object || !owner) return {};
  if (owner.getControlBlock()) owner.getControlBlock()->addStrong();
  return {object, owner.getControlBlock()};
}

}

struct EnableSharedFromThisTag {};

// Shared owner of an object. One SharedPtr belongs to one thread at a time, the object's owners to any. Without a
// control block it points at an object that never goes, and copies cost nothing.
template<class T> class SharedPtr : public Detail::SharedPtrBase<T> {
  using Base = Detail::SharedPtrBase<T>;

 public:
  SharedPtr() = default;
  SharedPtr(std::nullptr_t) {}
  SharedPtr(T* object, Detail::ControlBlockBase* block) noexcept : Base(object, block) {}  // takes over a reference
  explicit SharedPtr(Base base) noexcept : Base(std::move(base)) {}
  explicit SharedPtr(T* object) { reset(object); }
  template<class U>
  requires std::convertible_to<U*, T*> SharedPtr(SharedPtr<U> other)
  noexcept : Base(std::move(other)) {}
  template<class U>
  requires std::convertible_to<U*, T*> SharedPtr(AutoPtr<U, Detail::DefaultDeleter<U>>&& other)
      : SharedPtr(SharedPtr<U>(other.release())) {}

  using Base::reset;
  void reset(T* object) { reset(object, Detail::DefaultDeleter<T>()); }
  // the object must not be shared yet; it is deleted when there is no memory for its control block
  template<class D> void reset(T* object, D deleter);
};

// Observes a shared object without keeping it alive.
template<class T> class WeakPtr {
 public:
  WeakPtr() = default;
  WeakPtr(T* object, Detail::ControlBlockBase* block) noexcept : mObject(object), mBlock(block) {
    if (mBlock) mBlock->addWeak();
  }
  template<class U>
  requires std::convertible_to<U*, T*> WeakPtr(Detail::SharedPtrBase<U> const& owner)
  noexcept : WeakPtr(owner.get(), owner.getControlBlock()) {}
  WeakPtr(WeakPtr const& other) noexcept : WeakPtr(other.mObject, other.mBlock) {}
  WeakPtr(WeakPtr&& other) noexcept
      : mObject(std::exchange(other.mObject, nullptr)), mBlock(std::exchange(other.mBlock, nullptr)) {}
  WeakPtr& operator=(WeakPtr other) noexcept {
    std::swap(mObject, other.mObject);
    std::swap(mBlock, other.mBlock);
    return *this;
  }
  ~WeakPtr() {
    if (mBlock) mBlock->releaseWeak();
  }
  // empty when the object has died
  SharedPtr<T> lock() const { return mBlock && mBlock->lock() ? SharedPtr<T>(mObject, mBlock) : SharedPtr<T>(); }
  void reset() noexcept { *this = WeakPtr(); }

 private:
  T* mObject = nullptr;
  Detail::ControlBlockBase* mBlock = nullptr;
};

// Base of an object that hands out shared references to itself; empty before a SharedPtr has taken it.
template<class T> class EnableSharedFromThis : public EnableSharedFromThisTag {
 public:
  EnableSharedFromThis() = default;
  EnableSharedFromThis(EnableSharedFromThis const&) {}  // the self reference is never copied
  EnableSharedFromThis& operator=(EnableSharedFromThis const&) { return *this; }
  SharedPtr<T> sharedFromThis() const { return mSelf.lock(); }
  void connectSelf(T* object, Detail::ControlBlockBase* block) { mSelf = WeakPtr<T>(object, block); }

 private:
  WeakPtr<T> mSelf;
};

namespace Detail {
template<class T> void connectSelf(T* object, ControlBlockBase* block) {
  if constexpr (std::is_base_of_v<EnableSharedFromThisTag, T>)
    const_cast<std::remove_const_t<T>*>(object)->connectSelf(const_cast<std::remove_const_t<T>*>(object), block);
}
}

template<class T> template<class D> void SharedPtr<T>::reset(T* object, D deleter) {
  reset();
  if (!object) return;
  Detail::ControlBlockBase* block;
  try {
    block = new Detail::DeleterControlBlock<T, D>(object, deleter);
  } catch (...) {
    deleter(object);
    throw;
  }
  *this = SharedPtr(object, block);
  Detail::connectSelf(object, block);
}

// object and counts in one allocation; finally(T&) ends the object's life in place
template<class T, class Finally, class... A> SharedPtr<T> makeSharedPtrFinally(Finally finally, A&&... arguments) {
  auto* block = new Detail::CompositeControlBlock<T, Finally>(std::move(finally), std::forward<A>(arguments)...);
  SharedPtr<T> result(block->get(), block);
  Detail::connectSelf(result.get(), block);
  return result;
}
template<class T, class... A> SharedPtr<T> makeSharedPtr(A&&... arguments) {
  return makeSharedPtrFinally<T>([](T& object) { destroyInplace(object); }, std::forward<A>(arguments)...);
}

template<class U, class V> SharedPtr<U> staticPointerCast(SharedPtr<V> const& pointer) {
  return SharedPtr<U>(Detail::shareAs(static_cast<U*>(pointer.get()), pointer));
}
template<class U, class V> SharedPtr<U> dynamicPointerCast(SharedPtr<V> const& pointer) {
  return SharedPtr<U>(Detail::shareAs(dynamic_cast<U*>(pointer.get()), pointer));
}

}
