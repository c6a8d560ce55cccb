#pragma once

#include <string_view>

#include "foundation/Optional.h"
#include "foundation/Stack.h"

namespace Kestal {

// {characters, length}; the pointer is never null
class StringView {
 public:
  constexpr StringView() = default;
  constexpr StringView(wchar_t const* data, int length) : mData(length ? data : L""), mLength(length) {}
  template<int N> constexpr StringView(wchar_t const (&literal)[N]) : mData(literal), mLength(N - 1) {}
  constexpr wchar_t const* data() const { return mData; }
  constexpr int size() const { return mLength; }
  constexpr bool empty() const { return mLength == 0; }
  constexpr wchar_t operator[](int i) const { return mData[i]; }
  constexpr wchar_t const* begin() const { return mData; }
  constexpr wchar_t const* end() const { return mData + mLength; }
  Optional<int> find(StringView text) const;           // reading the empty result is how a missing marker fails
  StringView substr(int start, int count = -1) const;  // −1: to the end
  StringView getTrimmed() const;
  Stack<StringView> explode(StringView separator) const;
  bool startsWith(StringView) const;
  bool endsWith(StringView) const;

 private:
  wchar_t const* mData = L"";
  int mLength = 0;
};

// {characters, length, capacity} from kestalMalloc; empty = null, 0, 0
class String {
 public:
  String() = default;
  String(String const&);
  String(String&& source) noexcept;  // leaves the source empty
  explicit String(StringView);
  template<int N> String(char const (&literal)[N]) : String(fromAscii(literal, N - 1)) {}
  static String fromAscii(char const* text);
  static String fromAscii(char const* text, int count);
  static String fromUtf8(std::string_view);  // bytes that are no UTF-8 become U+FFFD
  ~String();
  String& operator=(String const&);
  String& operator=(String&&) noexcept;
  operator StringView() const { return {mData, mLength}; }
  std::string toUtf8() const;
  wchar_t const* data() const { return mData; }
  wchar_t* data() { return mData; }
  int size() const { return mLength; }
  bool empty() const { return mLength == 0; }
  void clear();
  void reserve(int);
  void truncate(int length) { mLength = std::min(length, mLength); }
  void replaceAll(StringView from, StringView to);  // looks no further into what it put in

 private:
  friend String& operator<<(String&, StringView);
  wchar_t* mData = nullptr;
  int mLength = 0, mCapacity = 0;
};

String operator+(StringView, StringView);
String operator+(String&&, StringView);
template<int N> String operator+(StringView left, char const (&right)[N]) { return left + StringView(String(right)); }
template<int N> String operator+(String&& left, char const (&right)[N]) {
  return std::move(left) + StringView(String(right));
}
template<int N> String operator+(char const (&left)[N], StringView right) { return String(left) + right; }
String& operator<<(String&, StringView);  // appends
String& operator<<(String&, wchar_t);

bool operator==(StringView, StringView);
std::strong_ordering operator<=>(StringView, StringView);  // signed 32-bit characters, then the shorter first
template<int N> bool operator==(StringView left, char const (&right)[N]) {
  return left.size() == N - 1 &&
         std::equal(left.begin(), left.end(), right, [](wchar_t a, char b) { return a == (unsigned char)b; });
}

}
template<> struct std::hash<Kestal::StringView> { size_t operator()(Kestal::StringView) const; };
template<> struct std::hash<Kestal::String> {
  size_t operator()(Kestal::String const& text) const { return std::hash<Kestal::StringView>()(text); }
};
