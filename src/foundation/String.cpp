#include "foundation/String.h"

#include <algorithm>
#include <cstring>
#include <cwctype>
#include <limits>

namespace Kestal {

namespace {

constexpr wchar_t REPLACEMENT_CHARACTER = 0xfffd;

bool isCodePoint(uint32_t c) { return c < 0xd800 || (c >= 0xe000 && c <= 0x10ffff); }

int checkLength(int64_t length) {
  if (length > std::numeric_limits<int>::max()) throw Exception("The text is too long");
  return int(length);
}

// Reads one character and moves on; a malformed sequence costs one byte.
wchar_t readUtf8Character(char const*& at, char const* end) {
  uint8_t first = *at++;
  if (first < 0x80) return first;
  int following = first >= 0xf0 && first < 0xf5   ? 3
                  : first >= 0xe0 && first < 0xf0 ? 2
                  : first >= 0xc2 && first < 0xe0 ? 1
                                                  : 0;
  if (following == 0 || end - at < following) return REPLACEMENT_CHARACTER;
  uint32_t c = first & (0x3f >> following);
  for (int i = 0; i < following; ++i) {
    if ((at[i] & 0xc0) != 0x80) return REPLACEMENT_CHARACTER;
    c = c << 6 | (at[i] & 0x3f);
  }
  constexpr uint32_t smallest[] = {0, 0x80, 0x800, 0x10000};
  if (c < smallest[following] || !isCodePoint(c)) return REPLACEMENT_CHARACTER;
  at += following;
  return wchar_t(c);
}

void appendUtf8(std::string& text, wchar_t character) {
  uint32_t c = isCodePoint(uint32_t(character)) ? uint32_t(character) : REPLACEMENT_CHARACTER;
  if (c < 0x80) {
    text += char(c);
  } else if (c < 0x800) {
    text += {char(0xc0 | c >> 6), char(0x80 | (c & 0x3f))};
  } else if (c < 0x10000) {
    text += {char(0xe0 | c >> 12), char(0x80 | (c >> 6 & 0x3f)), char(0x80 | (c & 0x3f))};
  } else {
    text +=
        {char(0xf0 | c >> 18), char(0x80 | (c >> 12 & 0x3f)), char(0x80 | (c >> 6 & 0x3f)), char(0x80 | (c & 0x3f))};
  }
}

}

Optional<int> StringView::find(StringView text) const {
  size_t position = std::wstring_view(mData, mLength).find(std::wstring_view(text.mData, text.mLength));
  if (position == std::wstring_view::npos) return {};
  return int(position);
}

StringView StringView::substr(int start, int count) const {
  start = std::clamp(start, 0, mLength);
  int rest = mLength - start;
  return {mData + start, count < 0 ? rest : std::min(count, rest)};
}

StringView StringView::getTrimmed() const {
  int first = 0, last = mLength;
  while (first < last && std::iswspace(mData[first])) ++first;
  while (first < last && std::iswspace(mData[last - 1])) --last;
  return {mData + first, last - first};
}

Stack<StringView> StringView::explode(StringView separator) const {
  Stack<StringView> parts;
  StringView rest = *this;
  while (!separator.empty()) {
    Optional<int> next = rest.find(separator);
    if (!next) break;
    parts.push_back(rest.substr(0, *next));
    rest = rest.substr(*next + separator.size());
  }
  parts.push_back(rest);
  return parts;
}

bool StringView::startsWith(StringView text) const { return substr(0, text.mLength) == text; }
bool StringView::endsWith(StringView text) const {
  return mLength >= text.mLength && substr(mLength - text.mLength) == text;
}

String::String(String const& other) : String(StringView(other)) {}

String::String(StringView text) {
  if (text.empty()) return;
  reserve(text.size());
  std::copy(text.begin(), text.end(), mData);
  mLength = text.size();
}

String::String(String&& source) noexcept
    : mData(std::exchange(source.mData, nullptr)),
      mLength(std::exchange(source.mLength, 0)),
      mCapacity(std::exchange(source.mCapacity, 0)) {}

String String::fromAscii(char const* text) { return fromAscii(text, int(std::strlen(text))); }

String String::fromAscii(char const* text, int count) {
  String result;
  result.reserve(count);
  for (int i = 0; i < count; ++i) result.mData[i] = (unsigned char)text[i];
  result.mLength = count;
  return result;
}

String String::fromUtf8(std::string_view text) {
  String result;
  result.reserve(checkLength(int64_t(text.size())));
  char const *at = text.data(), *end = at + text.size();
  while (at < end) result.mData[result.mLength++] = readUtf8Character(at, end);
  return result;
}

String::~String() { kestalFree(mData); }

String& String::operator=(String const& other) {
  if (this != &other) *this = String(other);
  return *this;
}

String& String::operator=(String&& source) noexcept {
  String taken(std::move(source));
  std::swap(mData, taken.mData);
  std::swap(mLength, taken.mLength);
  std::swap(mCapacity, taken.mCapacity);
  return *this;
}

std::string String::toUtf8() const {
  std::string result;
  result.reserve(mLength);
  for (wchar_t c : StringView(*this)) appendUtf8(result, c);
  return result;
}

void String::clear() { *this = String(); }

void String::reserve(int capacity) {
  if (capacity <= mCapacity) return;
  auto* data = static_cast<wchar_t*>(kestalMalloc(uint64_t(capacity) * sizeof(wchar_t), alignof(wchar_t)));
  std::copy(mData, mData + mLength, data);
  kestalFree(mData);
  mData = data;
  mCapacity = capacity;
}

void String::replaceAll(StringView from, StringView to) {
  if (from.empty()) return;
  StringView rest = *this;
  String result;
  for (Optional<int> next = rest.find(from); next; next = rest.find(from)) {
    result << rest.substr(0, *next) << to;
    rest = rest.substr(*next + from.size());
  }
  if (rest.size() == mLength) return;
  result << rest;
  *this = std::move(result);
}

String operator+(StringView left, StringView right) {
  String result;
  result.reserve(checkLength(int64_t(left.size()) + right.size()));
  return std::move(result << left << right);
}

String operator+(String&& left, StringView right) {
  left << right;
  return std::move(left);
}

String& operator<<(String& text, StringView more) {
  if (more.empty()) return text;
  int length = checkLength(int64_t(text.mLength) + more.size());
  if (length > text.mCapacity) {
    // Built beside the old buffer: more may be a part of it.
    String larger;
    larger.reserve(int(std::clamp<int64_t>(text.mCapacity * int64_t(3) / 2, length, std::numeric_limits<int>::max())));
    std::copy(text.mData, text.mData + text.mLength, larger.mData);
    std::copy(more.begin(), more.end(), larger.mData + text.mLength);
    text = std::move(larger);
  } else {
    std::copy(more.begin(), more.end(), text.mData + text.mLength);
  }
  text.mLength = length;
  return text;
}

String& operator<<(String& text, wchar_t character) { return text << StringView(&character, 1); }

bool operator==(StringView a, StringView b) {
  return a.size() == b.size() && std::equal(a.begin(), a.end(), b.begin());
}

std::strong_ordering operator<=>(StringView a, StringView b) {
  return std::lexicographical_compare_three_way(a.begin(), a.end(), b.begin(), b.end());
}

}

size_t std::hash<Kestal::StringView>::operator()(Kestal::StringView text) const {
  return std::hash<std::wstring_view>()({text.data(), size_t(text.size())});
}
