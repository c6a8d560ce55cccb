#pragma once

#include <cstdint>
#include <functional>

namespace Kestal {

// The order of sorted containers: the operator < of the keys, which may be of different types; pointers by address.
template<class T> using HeteroOperatorLess = std::less<void>;

namespace Detail {
// The first of the sorted items that is not before what is looked for. Without a branch on the comparison, which the
// processor would guess wrong every other time.
template<class T, class IsBefore> T* bisect(T* first, int64_t count, IsBefore isBefore) {
  if (count == 0) return first;
  for (int64_t half; count > 1; count -= half) {
    half = count / 2;
    first += half & -int64_t(isBefore(first[half - 1]));
  }
  return first + isBefore(*first);
}
}

}
