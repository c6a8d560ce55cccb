#pragma once

#include <type_traits>
#include <utility>

namespace Kestal {

// A fixed number of elements in place and nothing else; the index may be an enumeration.
template<class T, int N, class Index = int> struct StaticArray {
  T items[N];

  using value_type = T;
  constexpr T& operator[](Index i) { return items[int(i)]; }
  constexpr T const& operator[](Index i) const { return items[int(i)]; }
  constexpr T* begin() { return items; }
  constexpr T* end() { return items + N; }
  constexpr T const* begin() const { return items; }
  constexpr T const* end() const { return items + N; }
  constexpr T* data() { return items; }
  constexpr T const* data() const { return items; }
  static constexpr int size() { return N; }
  constexpr bool operator==(StaticArray const& other) const {
    if (this == &other) return true;
    for (int i = 0; i < N; ++i)
      if (!(items[i] == other.items[i])) return false;
    return true;
  }
};

// the element type is T, or that of the values
template<class T = void, class... V> auto makeStaticArray(V&&... values) {
  using Element = std::conditional_t<std::is_void_v<T>, std::common_type_t<std::decay_t<V>...>, T>;
  return StaticArray<Element, int(sizeof...(V)), int>{{Element(std::forward<V>(values))...}};
}

}
