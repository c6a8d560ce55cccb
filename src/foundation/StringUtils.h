#pragma once

#include "kestal/Serializer.h"

namespace Kestal {

// the text of a number or truth value, the same everywhere
template<class T> String toStr(T const& value) {
  SimpleTextSerializer serializer(" ", SimpleTextSerializer::Hidden);
  serializer.open({});
  if constexpr (std::is_same_v<T, bool>)
    serializer.writeBool(value);
  else if constexpr (std::is_floating_point_v<T>)
    serializer.writeFloat(value, sizeof(T));
  else if constexpr (std::is_signed_v<T>)
    serializer.writeInt(value, sizeof(T));
  else
    serializer.writeUnsigned(value, sizeof(T));
  serializer.close();
  return serializer.getResult();
}

namespace Str {

// "a, b and c" with ", " and " and "
inline String listToStr(Stack<String> const& list, StringView separator, StringView lastSeparator) {
  String text;
  for (int i = 0, count = list.size(); i < count; ++i) {
    text << list[i];
    if (i + 2 < count)
      text << separator;
    else if (i + 2 == count)
      text << lastSeparator;
  }
  return text;
}

}

}
