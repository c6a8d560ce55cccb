#pragma once

#include <atomic>
#include <initializer_list>
#include <string>
#include <string_view>

#include "cinema/Types.h"

// Unicode text, shared between copies until one of them is edited. Copy, move and destruction never throw.
class String {
 public:
  String() = default;
  String(String const&) noexcept;
  String(String&&) noexcept;
  String& operator=(String const&) noexcept;
  String& operator=(String&&) noexcept;
  ~String();
  String(char const* utf8);
  template<class Char32>
  requires(sizeof(Char32) == 4) explicit String(Char32 const* text, Int64 count = -1)
      : String(FromUtf32(text, count)) {}  // -1 = up to the zero
  static String FromUtf8(void const* bytes, Int64 count);
  static String FromUtf32(void const* text, Int64 count);
  std::string ToUtf8() const;  // for platform code and tests
  char* NewCString() const;    // UTF-8 copy, released by the caller with HostFree
  // writes up to room characters, no zero; returns the length, -1 on failure
  Int64 CopyUtf32(UInt32* out, Int64 room) const;
  Int64 GetLength() const;
  Bool IsEmpty() const;
  UInt32 operator[](Int64) const;
  Bool Find(String const& what, Int64* pos, Int64 start = 0) const;  // exact case
  String SubStr(Int64 start, Int64 count) const;
  void Insert(Int64 pos, String const&);
  void Delete(Int64 pos, Int64 count);
  Int32 Compare(String const&) const;  // by code point: <0, 0, >0
  String& operator+=(String const&);
  friend String operator+(String const&, String const&);
  friend Bool operator==(String const&, String const&);
  friend Bool operator<(String const&, String const&);

 private:
  // the characters follow in memory
  struct Buffer {
    std::atomic<Int32> uses;
    Int64 length;
    char32_t* Text() { return reinterpret_cast<char32_t*>(this + 1); }
  };
  static Buffer* Reserve(Int64 length);  // null for no characters and when memory is exhausted
  static String Join(std::initializer_list<std::u32string_view>);
  std::u32string_view View() const;

  Buffer* mBuffer = nullptr;
};
String IntToString(Int64);
String FloatToString(Float, Int32 digits);
String FormatNumber(GeData const& value, Int32 format, Int32 fps, Bool unit = true);
