#pragma once

#include "foundation/SharedPtr.h"

namespace Kestal {

class Entity;

// Shared owner of an entity; two holders are equal when they hold the same one.
template<class T> class EntityHolder : public Detail::SharedPtrBase<T> {
  using Base = Detail::SharedPtrBase<T>;

 public:
  EntityHolder() = default;
  EntityHolder(std::nullptr_t) {}
  explicit EntityHolder(Base base) noexcept : Base(std::move(base)) {}
  // one more holder of a living entity; empty when it is not shared or is being destroyed
  explicit EntityHolder(T& entity) : Base(Detail::shareAs(&entity, entity.getSelf().lock())) {}
  template<class U>
  requires std::convertible_to<U*, T*> EntityHolder(EntityHolder<U> other)
  noexcept : Base(std::move(other)) {}
};

template<class T> class WeakEntityHolder {
 public:
  WeakEntityHolder() = default;
  WeakEntityHolder(EntityHolder<T> const& holder) : mPointer(holder) {}
  EntityHolder<T> lock() const { return EntityHolder<T>(mPointer.lock()); }

 private:
  WeakPtr<T> mPointer;
};

template<class U, class V> EntityHolder<U> staticPointerCast(EntityHolder<V> const& holder) {
  return EntityHolder<U>(Detail::shareAs(static_cast<U*>(holder.get()), holder));
}
template<class U, class V> EntityHolder<U> dynamicPointerCast(EntityHolder<V> const& holder) {
  return EntityHolder<U>(Detail::shareAs(dynamic_cast<U*>(holder.get()), holder));
}

}
