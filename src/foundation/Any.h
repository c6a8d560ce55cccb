#pragma once

#include <any>

#include "kestal/Base.h"

namespace Kestal {
class Any {
 public:
  Any() = default;
  template<class T>
  requires(!std::is_same_v<std::decay_t<T>, Any>) Any(T&& v)
      : mValue(std::forward<T>(v)),
        mGetData([](std::any const& value) -> void const* { return std::any_cast<std::decay_t<T>>(&value); }) {}
  explicit operator bool() const { return mValue.has_value(); }
  template<class T> T const* getIf() const { return std::any_cast<T>(&mValue); }
  void const* getData() const { return mGetData ? mGetData(mValue) : nullptr; }  // address of the value; null: empty

 private:
  std::any mValue;
  void const* (*mGetData)(std::any const&) = nullptr;
};
}
