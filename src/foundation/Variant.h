#pragma once

#include <algorithm>
#include <memory>
#include <type_traits>
#include <utility>

#include "kestal/Exception.h"

namespace Kestal {

namespace Detail {

// Storage for one object of several types. The owner knows which one lives there and names its type by number.
template<class... T> class Union {
 public:
  template<class P> P& as() { return *reinterpret_cast<P*>(mBytes); }
  template<class P> P const& as() const { return *reinterpret_cast<P const*>(mBytes); }

  void copyConstructByIndex(int index, Union const& source) {
    visit<void>(index, [&]<class P>(P*) { std::construct_at(&as<P>(), source.template as<P>()); });
  }
  void moveConstructByIndex(int index, Union& source) {
    visit<void>(index, [&]<class P>(P*) { std::construct_at(&as<P>(), std::move(source.template as<P>())); });
  }
  void copyAssignByIndex(int index, Union const& source) {
    visit<void>(index, [&]<class P>(P*) { as<P>() = source.template as<P>(); });
  }
  void moveAssignByIndex(int index, Union& source) {
    visit<void>(index, [&]<class P>(P*) { as<P>() = std::move(source.template as<P>()); });
  }
  void destroyByIndex(int index) {
    visit<void>(index, [&]<class P>(P*) { std::destroy_at(&as<P>()); });
  }

  // calls the function with a null pointer of the type of that number
  template<class R, class F> static R visit(int index, F&& function) { return visitFrom<R, F, T...>(index, function); }

 private:
  template<class R, class F, class First, class... Rest> static R visitFrom(int index, F& function) {
    if (index == 0) return function(static_cast<First*>(nullptr));
    if constexpr (sizeof...(Rest) != 0)
      return visitFrom<R, F, Rest...>(index - 1, function);
    else
      KESTAL_STOP();
  }

  alignas(T...) unsigned char mBytes[std::max({sizeof(T)...})];
};

}

// Holds a value of one of the types, or none. A moved-from variant is empty.
template<class... T> class Variant {
  static constexpr int EMPTY = sizeof...(T);
  static_assert(EMPTY < 256);
  template<class U> static constexpr bool isAlternative = (std::is_same_v<U, T> || ...);
  template<class U> static constexpr int getIndexOf() {
    int index = 0;
    (void)((std::is_same_v<U, T> || (++index, false)) || ...);
    return index;
  }

 public:
  Variant() = default;
  template<class U>
  requires isAlternative<std::decay_t<U>> Variant(U&& value) { emplace<std::decay_t<U>>(std::forward<U>(value)); }
  Variant(Variant const& other) {
    if (other) mUnion.copyConstructByIndex(other.mIndex, other.mUnion);
    mIndex = other.mIndex;
  }
  Variant(Variant&& other) noexcept((std::is_nothrow_move_constructible_v<T> && ...)) { moveConstructFrom(other); }
  Variant& operator=(Variant const& other) {
    if (other && mIndex == other.mIndex)
      mUnion.copyAssignByIndex(mIndex, other.mUnion);
    else
      *this = Variant(other);
    return *this;
  }
  Variant& operator=(Variant&& other) noexcept(((std::is_nothrow_move_constructible_v<T> &&
                                                 std::is_nothrow_move_assignable_v<T>)&&...)) {
    if (this == &other) return *this;
    Variant taken(std::move(other));  // first: the source may be a part of the old value
    if (taken && mIndex == taken.mIndex) {
      mUnion.moveAssignByIndex(mIndex, taken.mUnion);
    } else {
      destroy();
      moveConstructFrom(taken);
    }
    return *this;
  }
  ~Variant() { destroy(); }

  int index() const { return mIndex; }  // the number of types when empty
  explicit operator bool() const { return mIndex != EMPTY; }
  template<class U> bool is() const { return mIndex == getIndexOf<U>(); }
  template<class U> U* getIf() {
    static_assert(isAlternative<U>);
    return is<U>() ? &mUnion.template as<U>() : nullptr;
  }
  template<class U> U const* getIf() const { return const_cast<Variant*>(this)->template getIf<U>(); }
  template<class U> U& get() {
    if (!is<U>()) KESTAL_STOP();
    return *getIf<U>();
  }
  template<class U> U const& get() const { return const_cast<Variant*>(this)->template get<U>(); }

  template<class U, class... A> U& emplace(A&&... arguments) {
    static_assert(isAlternative<U>);
    destroy();
    U* value = std::construct_at(&mUnion.template as<U>(), std::forward<A>(arguments)...);
    mIndex = getIndexOf<U>();
    return *value;
  }
  void destroy() {
    if (*this) mUnion.destroyByIndex(mIndex);
    mIndex = EMPTY;
  }

  // the function takes every type and returns the same from each
  template<class F> decltype(auto) visit(F&& function) const {
    using R = std::common_type_t<std::invoke_result_t<F&, T const&>...>;
    if (!*this) throw Exception("Visiting Variant without type");
    return Detail::Union<T...>::template visit<R>(mIndex,
                                                  [&]<class P>(P*) -> R { return function(mUnion.template as<P>()); });
  }

  bool operator==(Variant const& other) const {
    if (mIndex != other.mIndex) return false;
    if (!*this) return true;
    return Detail::Union<T...>::template visit<bool>(
        mIndex, [&]<class P>(P*) { return bool(mUnion.template as<P>() == other.mUnion.template as<P>()); });
  }

 private:
  void moveConstructFrom(Variant& other) {
    if (other) mUnion.moveConstructByIndex(other.mIndex, other.mUnion);
    mIndex = other.mIndex;
    other.destroy();
  }

  Detail::Union<T...> mUnion;
  unsigned char mIndex = EMPTY;
};

}
