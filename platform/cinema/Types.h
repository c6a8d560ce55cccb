#pragma once

#include <cstddef>
#include <cstdint>
#include <utility>

#include "cinema/Forward.h"

#ifndef CINEMA_API
#define CINEMA_API 25000  // host library, tests; every plug-in build sets its own
#endif
using Bool = bool;
using Int32 = std::int32_t;
using UInt32 = std::uint32_t;
using Int64 = std::int64_t;
using UInt64 = std::uint64_t;
using Float = double;
using Float32 = float;
using UChar = std::uint8_t;
using Int16 = std::int16_t;
using UInt16 = std::uint16_t;

// "meta" -> 0x6D657461, first character most significant
constexpr Int32 FourCC(char const (&s)[5]) {
  return Int32(UInt32(UChar(s[0])) << 24 | UInt32(UChar(s[1])) << 16 | UInt32(UChar(s[2])) << 8 | UInt32(UChar(s[3])));
}

#define CINEMA_FLAGS(E) /* operators for an enum class of flags */   \
  constexpr E operator|(E a, E b) { return E(Int32(a) | Int32(b)); } \
  constexpr E operator&(E a, E b) { return E(Int32(a) & Int32(b)); } \
  constexpr E operator^(E a, E b) { return E(Int32(a) ^ Int32(b)); } \
  constexpr E operator~(E a) { return E(~Int32(a)); }                \
  constexpr E& operator|=(E& a, E b) { return a = a | b; }           \
  constexpr E& operator&=(E& a, E b) { return a = a & b; }
template<class E> constexpr Bool Has(E flags, E bit) { return (Int32(flags) & Int32(bit)) != 0; }

// owns what T::Alloc made of the arguments, gives it to T::Free
template<class T> class AutoAlloc {
 public:
  // T may use its base's Alloc: AutoAlloc<TextureTag>(5616)
  template<class... A>
  explicit AutoAlloc(A&&... arguments) : mObject(static_cast<T*>(T::Alloc(std::forward<A>(arguments)...))) {}
  AutoAlloc(AutoAlloc&& other) noexcept : mObject(other.Release()) {}
  ~AutoAlloc() { T::Free(mObject); }
  T* Release() { return std::exchange(mObject, nullptr); }
  T* operator->() const { return mObject; }
  operator T*() const { return mObject; }

 private:
  T* mObject;
};

// base of everything a plug-in registers
class BaseData {
 public:
  virtual ~BaseData();
  static void* operator new(std::size_t) noexcept;  // host memory, zero-filled; `new` gives null when exhausted
  static void operator delete(void*);
};
