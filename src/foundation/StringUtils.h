#pragma once

#include "kestal/Serializer.h"

namespace Kestal {
template<class T> String toStr(T const& value) {
  SimpleTextSerializer s(" ", SimpleTextSerializer::Hidden);
  s.open({});
  if constexpr (std::is_same_v<T, bool>)
    s.writeBool(value);
  else if constexpr (std::is_floating_point_v<T>)
    s.writeFloat(value, sizeof(T));
  else if constexpr (std::is_signed_v<T>)
    s.writeInt(value, sizeof(T));
  else
    s.writeUnsigned(value, sizeof(T));
  s.close();
  return s.getResult();
}
namespace Str {
inline String listToStr(Stack<String> const& list, StringView separator, StringView last) {
  String r;
  for (int i = 0, n = list.size(); i < n; ++i) {
    r << list[i];
    if (n - i > 2)
      r << separator;
    else if (n - i == 2)
      r << last;
  }
  return r;
}
}
}
