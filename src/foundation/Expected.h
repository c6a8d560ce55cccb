/*
 * Keeps a result or an error in one variant: alternative 0 is the value, 1 the error. Callers test
 * has_value() first, as a read of the absent alternative ends in get(), which throws.
 */
#pragma once

#include <variant>

#include "kestal/Exception.h"

namespace Kestal {

class String;

// The value of an operation or what went wrong; reading the one that is not there throws.
template<class T, class E = String> class Expected {
 public:
  Expected(T value) : mValue(std::in_place_index<0>, std::move(value)) {}
  // T and E must be different types, or both constructors would have the same signature.
  Expected(E error) : mValue(std::in_place_index<1>, std::move(error)) {}

  explicit operator bool() const { return has_value(); }
  bool has_value() const { return mValue.index() == 0; }
  T& value() { return get<0>(); }
  T const& value() const { return const_cast<Expected*>(this)->value(); }
  T& operator*() { return value(); }
  T* operator->() { return &value(); }
  T const& operator*() const { return value(); }
  T const* operator->() const { return &value(); }
  // The cast only reaches the non-const get(); the caller still receives a const reference.
  E const& error() const { return const_cast<Expected*>(this)->template get<1>(); }

 private:
  template<int INDEX> auto& get() {
    auto* value = std::get_if<INDEX>(&mValue);
    if (!value) throw Exception("bad_expected_access");
    return *value;
  }

  std::variant<T, E> mValue;
};

}
