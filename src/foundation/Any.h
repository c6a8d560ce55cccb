#pragma once

#include <any>

#include "kestal/Base.h"

namespace Kestal {
class Any {
 public:
  Any() = default;
  template<class T>
  requires(!std::is_same_v<std::decay_t<T>, Any>) Any(T&& v) : mValue(std::forward<T>(v)) {}
  explicit operator bool() const { return mValue.has_value(); }
  template<class T> T const* getIf() const { return std::any_cast<T>(&mValue); }

 private:
  std::any mValue;
};
}
