#pragma once

#include <optional>

#include "kestal/Exception.h"

namespace Kestal {
template<class T> class Optional {
 public:
  Optional() = default;
  Optional(std::nullopt_t) {}
  Optional(T const& v) : mValue(v) {}
  Optional(T&& v) : mValue(std::move(v)) {}
  Optional(Optional const&) = default;
  Optional(Optional&& o) : mValue(std::move(o.mValue)) { o.mValue.reset(); }
  Optional& operator=(Optional const&) = default;
  Optional& operator=(Optional&&) = default;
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
  template<class U> T value_or(U&& u) const { return mValue ? *mValue : T(std::forward<U>(u)); }
  template<class... A> T& emplace(A&&... a) { return mValue.emplace(std::forward<A>(a)...); }
  void reset() { mValue.reset(); }
  bool operator==(Optional const& o) const { return mValue == o.mValue; }

 private:
  std::optional<T> mValue;
};
}
