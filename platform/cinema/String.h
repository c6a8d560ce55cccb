#pragma once

#include <string>

#include "cinema/Types.h"

class String {
 public:
  String();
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
};
String IntToString(Int64);
String FloatToString(Float, Int32 digits);
String FormatNumber(GeData const& value, Int32 format, Int32 fps, Bool unit = true);
