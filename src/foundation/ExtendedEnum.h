/*
 * Turns the spelled list of an enumeration into a table of values and names at compile time, and
 * searches that table in either direction. The macros declare the enumeration, its table and an
 * enumItemsOf overload, through which the look-ups reach the table.
 */
#pragma once

#include <array>

#include "foundation/String.h"

namespace Kestal {

struct GenericEnumItem {
  int64_t value;
  StringView name;
};

// The argument E() only selects the overload, which is found by argument-dependent lookup beside
// the enumeration or among the friends of its class.
template<class E> constexpr ArrayView<GenericEnumItem const> enumItems() { return enumItemsOf(E()); }
// empty for a value outside the table
template<class E> Optional<StringView> enumName(E value) {
  for (GenericEnumItem const& item : enumItems<E>())
    if (item.value == int64_t(value)) return item.name;
  return {};
}
template<class E> Optional<E> enumFromName(StringView name) {
  for (GenericEnumItem const& item : enumItems<E>())
    if (item.name == name) return E(item.value);
  return {};
}

namespace Detail {
// One more than the commas: L"A, B, C" gives 3.
consteval int countNames(wchar_t const* list) {
  int n = 1;
  for (; *list; ++list) n += *list == L',';
  return n;
}
// The value is the position in the list: L"A, B" gives {0, "A"} and {1, "B"}. Enumerators
// therefore must not have initializers, whose "=" would be taken for a name. The names point into
// the literal, which lives as long as the program.
template<int N> consteval std::array<GenericEnumItem, N> splitNames(wchar_t const* list) {
  std::array<GenericEnumItem, N> items{};
  for (int i = 0; i < N; ++i) {
    while (*list == L' ' || *list == L',') ++list;
    wchar_t const* start = list;
    while (*list && *list != L' ' && *list != L',') ++list;
    items[i] = {i, StringView(start, int(list - start))};
  }
  return items;
}
}

}
// KESTAL_ENUM(Name, type, A, B, …): values from 0 without gaps, named as they are spelled; the second form for
// enumerations inside a class
#define KESTAL_ENUM_TABLE(E, TYPE, ...)                                                                 \
  enum class E : TYPE { __VA_ARGS__ };                                                                  \
  struct E##DefInternal {                                                                               \
    static constexpr auto mData =                                                                       \
        ::Kestal::Detail::splitNames<::Kestal::Detail::countNames(L"" #__VA_ARGS__)>(L"" #__VA_ARGS__); \
  };
#define KESTAL_ENUM(E, TYPE, ...)         \
  KESTAL_ENUM_TABLE(E, TYPE, __VA_ARGS__) \
  constexpr ::Kestal::ArrayView<::Kestal::GenericEnumItem const> enumItemsOf(E) { return E##DefInternal::mData; }
// A friend, since enumItems could not find a member function by argument-dependent lookup.
#define KESTAL_MEMBER_ENUM(E, TYPE, ...)  \
  KESTAL_ENUM_TABLE(E, TYPE, __VA_ARGS__) \
  friend constexpr ::Kestal::ArrayView<::Kestal::GenericEnumItem const> enumItemsOf(E) { return E##DefInternal::mData; }
