/*
 * Small header-only helpers that the rest of the library can build on: base classes, typed flags,
 * a view of items, a type's identity and a hash. They keep no shared state and need no setup.
 */
#pragma once

#include <compare>
#include <cstdint>
#include <initializer_list>
#include <span>
#include <type_traits>
#include <typeindex>

namespace Kestal {

using Hash = uint64_t;

// Deriving classes cannot be moved either, as no move is made where the copy is deleted.
struct Noncopyable {
  Noncopyable() = default;
  Noncopyable(Noncopyable const&) = delete;
  Noncopyable& operator=(Noncopyable const&) = delete;
};
struct Polymorphic {
  virtual ~Polymorphic() = default;
};

// as wide as E; Flags(E::A) | E::B
template<class E> class Flags {
 public:
  using Word = std::underlying_type_t<E>;
  constexpr Flags() = default;
  constexpr Flags(E flag) : mBits(Word(flag)) {}
  constexpr explicit Flags(Word bits) : mBits(bits) {}
  // The cast is needed because narrow words widen to int in the operation.
  constexpr Flags operator|(Flags f) const { return Flags(Word(mBits | f.mBits)); }
  constexpr Flags operator&(Flags f) const { return Flags(Word(mBits & f.mBits)); }
  // Also sets bits that belong to no flag, so use the result as a mask with & and do not compare
  // it.
  constexpr Flags operator~() const { return Flags(Word(~mBits)); }
  constexpr bool operator==(Flags const&) const = default;
  constexpr explicit operator bool() const { return mBits != 0; }
  // One common bit is enough if the flag has several.
  constexpr bool has(E flag) const { return bool(*this & flag); }
  constexpr Word getBits() const { return mBits; }

 private:
  Word mBits = 0;
};

// from Stack, Array, StaticArray, C arrays; ArrayView<T const> also from braces
template<class T> class ArrayView : public std::span<T> {
 public:
  using std::span<T>::span;
  constexpr ArrayView() = default;
  // The view does not keep the items. They end with the full expression, so braces suit an
  // argument but not a view that is stored.
  constexpr ArrayView(std::initializer_list<std::remove_const_t<T>> items) requires std::is_const_v<T>
      : std::span<T>(items.begin(), items.size()) {}
};

// identity of a type, the same in all libraries; const and reference do not count
class TypeIndex {
 public:
  TypeIndex() : mIndex(typeid(void)) {}
  template<class T> static TypeIndex of() { return TypeIndex(typeid(T)); }
  // May differ in the next run of the program, so it must not be stored.
  uint64_t getHash() const { return mIndex.hash_code(); }
  char const* getName() const { return mIndex.name(); }
  bool operator==(TypeIndex const&) const = default;
  auto operator<=>(TypeIndex const&) const = default;

 private:
  explicit TypeIndex(std::type_info const& info) : mIndex(info) {}
  std::type_index mIndex;
};

// FNV-1a, 64 bits
struct HashBuilder {
  Hash value = 0xcbf29ce484222325;
  // Calls simply continue the sum: "ab" then "c" gives the same as "a" then "bc". Add the lengths
  // where that matters.
  HashBuilder& addBytes(void const* data, int64_t count) {
    for (auto* byte = static_cast<uint8_t const*>(data); count > 0; --count) value = (value ^ *byte++) * 0x100000001b3;
    return *this;
  }
  HashBuilder& add(uint64_t number) { return addBytes(&number, 8); }  // lowest byte first
};

}
template<> struct std::hash<Kestal::TypeIndex> {
  size_t operator()(Kestal::TypeIndex type) const { return type.getHash(); }
};
