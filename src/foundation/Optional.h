/*
 * Wraps std::optional so that reads through *, -> and value() are all checked: each ends in the
 * non-const value(), which throws when nothing is there. With std::optional, * and -> on an empty
 * one are undefined behaviour.
 */
#pragma once

#include <optional>

#include "kestal/Exception.h"

namespace Kestal {

// A value that may be missing; reading a missing one throws. Move construction empties the source, move assignment
// leaves a moved-from value in it.
template<class T> class Optional {
 public:
  Optional() = default;
  Optional(std::nullopt_t) {}
  Optional(T const& value) : mValue(value) {}
  Optional(T&& value) : mValue(std::move(value)) {}
  Optional(Optional const&) = default;
  Optional(Optional&& other) noexcept(std::is_nothrow_move_constructible_v<T>) : mValue(std::move(other.mValue)) {
    // std::optional would keep a moved-from value here and still report one.
    other.mValue.reset();
  }
  Optional& operator=(Optional const&) = default;
  Optional& operator=(Optional&& other) noexcept(
      std::is_nothrow_move_constructible_v<T>&& std::is_nothrow_move_assignable_v<T>) {
    // Without the test, self-assignment would move the value onto itself.
    if (this != &other) mValue = std::move(other.mValue);
    return *this;
  }

  explicit operator bool() const { return mValue.has_value(); }
  bool has_value() const { return mValue.has_value(); }
  T& operator*() { return value(); }
  T const& operator*() const { return value(); }
  T* operator->() { return &value(); }
  T const* operator->() const { return &value(); }
  T& value() {
    if (!mValue) throw Exception("bad_optional_access");
    return *mValue;
  }
  T const& value() const { return const_cast<Optional*>(this)->value(); }
  // Returns a copy; the fallback is converted to T only when the value is missing.
  template<class U> T value_or(U&& other) const { return mValue ? *mValue : T(std::forward<U>(other)); }

  // An old value is destroyed first, so a constructor that throws leaves this empty.
  template<class... A> T& emplace(A&&... arguments) { return mValue.emplace(std::forward<A>(arguments)...); }
  void reset() { mValue.reset(); }
  bool operator==(Optional const& other) const { return mValue == other.mValue; }

 private:
  std::optional<T> mValue;
};

}
