#pragma once

#include <variant>

#include "kestal/Exception.h"

namespace Kestal {
class String;
template<class T, class E = String> class Expected {
 public:
  Expected(T v) : mValue(std::in_place_index<0>, std::move(v)) {}
  Expected(E e) : mValue(std::in_place_index<1>, std::move(e)) {}
  explicit operator bool() const { return mValue.index() == 0; }
  bool has_value() const { return mValue.index() == 0; }
  T& value() {
    if (!*this) throw Exception("bad_expected_access");
    return *std::get_if<0>(&mValue);
  }
  T const& value() const { return const_cast<Expected*>(this)->value(); }
  T& operator*() { return value(); }
  T* operator->() { return &value(); }
  T const& operator*() const { return value(); }
  T const* operator->() const { return &value(); }
  E const& error() const { return *std::get_if<1>(&mValue); }

 private:
  std::variant<T, E> mValue;
};
}
