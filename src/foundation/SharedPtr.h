#pragma once

#include <atomic>
#include <new>
#include <type_traits>
#include <utility>

#include "kestal/Memory.h"

namespace Kestal {
namespace Detail {
template<class T> struct DefaultDeleter {
  DefaultDeleter() = default;
  template<class U>
  requires std::is_convertible_v<U*, T*> DefaultDeleter(DefaultDeleter<U> const&) {}
  void operator()(T* t) const { delete t; }
};
}
template<class T, class Deleter = Detail::DefaultDeleter<T>> class AutoPtr;
template<class T> class SharedPtr;
template<class T> class WeakPtr;
struct EnableSharedFromThisTag {};
namespace Detail {
struct ControlBlockBase {
  std::atomic<int> strong{1}, weak{1};
  virtual void deleteResource() = 0;
  virtual void deleteThis() = 0;
  void addStrong() {
    ++strong;
    ++weak;
  }
  void addWeak() { ++weak; }
  void releaseStrong() {
    if (--strong == 0) deleteResource();
    releaseWeak();
  }
  void releaseWeak() {
    if (--weak == 0) deleteThis();
  }
  bool lock() {
    for (int s = strong; s;)
      if (strong.compare_exchange_weak(s, s + 1)) {
        ++weak;
        return true;
      }
    return false;
  }

 protected:
  ~ControlBlockBase() = default;
};
template<class T> struct CompositeControlBlock final : ControlBlockBase {
  alignas(T) unsigned char object[sizeof(T)];
  T* get() { return reinterpret_cast<T*>(object); }
  void deleteResource() override { get()->~T(); }
  void deleteThis() override {
    this->~CompositeControlBlock();
    kestalFree(this);
  }
};
template<class T, class D> struct DeleterControlBlock final : ControlBlockBase {
  T* object;
  D deleter;
  DeleterControlBlock(T* o, D d) : object(o), deleter(std::move(d)) {}
  void deleteResource() override { deleter(object); }
  void deleteThis() override { delete this; }
};
template<class T> using DefaultControlBlock = DeleterControlBlock<T, DefaultDeleter<T>>;
template<class T> void connect(T* object, ControlBlockBase* block);
}
template<class T> class SharedPtr {
 public:
  SharedPtr() = default;
  SharedPtr(decltype(nullptr)) {}
  explicit SharedPtr(T* object) { reset(object); }
  SharedPtr(SharedPtr const& o) : SharedPtr(o.mObject, o.mBlock) {
    if (mBlock) mBlock->addStrong();
  }
  SharedPtr(SharedPtr&& o) noexcept
      : mObject(std::exchange(o.mObject, nullptr)), mBlock(std::exchange(o.mBlock, nullptr)) {}
  template<class U>
  requires std::is_convertible_v<U*, T*> SharedPtr(SharedPtr<U> o)
      : mObject(std::exchange(o.mObject, nullptr)), mBlock(std::exchange(o.mBlock, nullptr)) {}
  template<class U>
  requires std::is_convertible_v<U*, T*> SharedPtr(AutoPtr<U>&& o) { reset(static_cast<T*>(o.release())); }
  SharedPtr& operator=(SharedPtr o) noexcept {
    std::swap(mObject, o.mObject);
    std::swap(mBlock, o.mBlock);
    return *this;
  }
  ~SharedPtr() {
    if (mBlock) mBlock->releaseStrong();
  }
  T* get() const { return mObject; }
  T* operator->() const { return mObject; }
  std::add_lvalue_reference_t<T> operator*() const { return *mObject; }
  explicit operator bool() const { return mObject != nullptr; }
  void reset() { *this = SharedPtr(); }
  void reset(T* object) { reset(object, Detail::DefaultDeleter<T>()); }
  template<class D> void reset(T* object, D deleter) {
    *this = object ? SharedPtr(object, new Detail::DeleterControlBlock<T, D>(object, std::move(deleter))) : SharedPtr();
    if (object) Detail::connect(object, mBlock);
  }
  int getStrongCount() const { return mBlock ? mBlock->strong.load() : 0; }
  template<class U> bool operator==(SharedPtr<U> const& o) const { return mObject == o.get(); }
  bool operator==(decltype(nullptr)) const { return !mObject; }
  // takes over one strong reference
  SharedPtr(T* object, Detail::ControlBlockBase* block) : mObject(object), mBlock(block) {}

 private:
  template<class> friend class SharedPtr;
  template<class> friend class WeakPtr;
  template<class U, class V> friend SharedPtr<U> staticPointerCast(SharedPtr<V> const&);
  template<class U, class V> friend SharedPtr<U> dynamicPointerCast(SharedPtr<V> const&);
  T* mObject = nullptr;
  Detail::ControlBlockBase* mBlock = nullptr;
};
template<class T> class WeakPtr {
 public:
  WeakPtr() = default;
  template<class U>
  requires std::is_convertible_v<U*, T*> WeakPtr(SharedPtr<U> const& o) : WeakPtr(o.mObject, o.mBlock) {}
  WeakPtr(T* object, Detail::ControlBlockBase* block) : mObject(object), mBlock(block) {
    if (mBlock) mBlock->addWeak();
  }
  WeakPtr(WeakPtr const& o) : WeakPtr(o.mObject, o.mBlock) {}
  WeakPtr& operator=(WeakPtr o) noexcept {
    std::swap(mObject, o.mObject);
    std::swap(mBlock, o.mBlock);
    return *this;
  }
  ~WeakPtr() {
    if (mBlock) mBlock->releaseWeak();
  }
  SharedPtr<T> lock() const { return mBlock && mBlock->lock() ? SharedPtr<T>(mObject, mBlock) : SharedPtr<T>(); }
  void reset() { *this = WeakPtr(); }

 private:
  T* mObject = nullptr;
  Detail::ControlBlockBase* mBlock = nullptr;
};
template<class T> class EnableSharedFromThis : public EnableSharedFromThisTag {
 public:
  SharedPtr<T> sharedFromThis() { return mSelf.lock(); }
  EnableSharedFromThis() = default;
  EnableSharedFromThis(EnableSharedFromThis const&) {}
  EnableSharedFromThis& operator=(EnableSharedFromThis const&) { return *this; }
  void connectSelf(T* object, Detail::ControlBlockBase* block) { mSelf = WeakPtr<T>(object, block); }

 private:
  WeakPtr<T> mSelf;
};
namespace Detail {
template<class T> void connect(T* object, ControlBlockBase* block) {
  if constexpr (std::is_base_of_v<EnableSharedFromThisTag, T>) object->connectSelf(object, block);
}
}
template<class T, class... A> SharedPtr<T> makeSharedPtr(A&&... a) {
  auto* block = ::new (kestalMalloc(sizeof(Detail::CompositeControlBlock<T>), 16)) Detail::CompositeControlBlock<T>;
  try {
    ::new (block->object) T(std::forward<A>(a)...);
  } catch (...) {
    block->deleteThis();
    throw;
  }
  SharedPtr<T> p(block->get(), block);
  Detail::connect(p.get(), block);
  return p;
}
template<class U, class V> SharedPtr<U> staticPointerCast(SharedPtr<V> const& v) {
  if (v.mBlock) v.mBlock->addStrong();
  return SharedPtr<U>(static_cast<U*>(v.mObject), v.mBlock);
}
template<class U, class V> SharedPtr<U> dynamicPointerCast(SharedPtr<V> const& v) {
  U* u = dynamic_cast<U*>(v.mObject);
  if (!u) return {};
  v.mBlock->addStrong();
  return SharedPtr<U>(u, v.mBlock);
}
}
