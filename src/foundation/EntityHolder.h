#pragma once

#include "foundation/SharedPtr.h"

namespace Kestal {
class Entity;
template<class T> class EntityHolder {
 public:
  EntityHolder() = default;
  EntityHolder(decltype(nullptr)) {}
  explicit EntityHolder(SharedPtr<T> p) : mPointer(std::move(p)) {}
  explicit EntityHolder(T& entity) {
    if (auto self = entity.getSelf().lock()) mPointer = staticPointerCast<T>(SharedPtr<Entity>(self));
  }
  template<class U>
  requires std::is_convertible_v<U*, T*> EntityHolder(EntityHolder<U> const& o) : mPointer(o.getShared()) {}
  T* get() const { return mPointer.get(); }
  T* operator->() const { return get(); }
  T& operator*() const { return *get(); }
  explicit operator bool() const { return bool(mPointer); }
  void reset() { mPointer.reset(); }
  template<class U> bool operator==(EntityHolder<U> const& o) const { return get() == o.get(); }
  bool operator==(decltype(nullptr)) const { return !get(); }
  SharedPtr<T> const& getShared() const { return mPointer; }

 private:
  SharedPtr<T> mPointer;
};
template<class T> class WeakEntityHolder {
 public:
  WeakEntityHolder() = default;
  WeakEntityHolder(EntityHolder<T> const& h) : mPointer(h.getShared()) {}
  EntityHolder<T> lock() const { return EntityHolder<T>(mPointer.lock()); }

 private:
  WeakPtr<T> mPointer;
};
template<class U, class T> EntityHolder<U> dynamicPointerCast(EntityHolder<T> const& h) {
  return EntityHolder<U>(dynamicPointerCast<U>(h.getShared()));
}
template<class U, class T> EntityHolder<U> staticPointerCast(EntityHolder<T> const& h) {
  return EntityHolder<U>(staticPointerCast<U>(h.getShared()));
}
}
