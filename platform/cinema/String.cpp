/*
 * Implements text as a reference-counted block of UTF-32 characters, with a null pointer for empty
 * text. Copies share the block; Insert, Delete and += build a new one through Join and then
 * replace their own pointer, so other holders keep the old text. UTF-8 is decoded on the way in
 * and encoded on the way out, with invalid characters replaced. The functions at the end format
 * numbers by way of UTF-8.
 */
#include "cinema/String.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <new>

#include "cinema/GeData.h"
#include "cinema/Memory.h"

namespace {

constexpr char32_t kReplacement = 0xFFFD;

// Reads one character and moves on; every malformed sequence gives one replacement character.
char32_t DecodeUtf8(UChar const*& next, UChar const* end) {
  UChar const first = *next++;
  if (first < 0x80) return first;
  Int32 const more = first >= 0xF0 ? 3 : first >= 0xE0 ? 2 : 1;
  // Refuses stray continuation bytes, 0xC0 and 0xC1, which could only begin overlong forms, and
  // leads beyond the Unicode range. Only this one byte is used up.
  if (first < 0xC2 || first > 0xF4) return kReplacement;

  // Keeps the payload bits of the lead byte. For E2 82 AC more is 2, the mask is 0x0F, and the
  // value grows from 2 to 0x82 to 0x20AC.
  char32_t character = first & (0x3F >> more);
  for (Int32 i = 0; i < more; ++i) {
    // The offending byte is not consumed, so E2 41 gives a replacement character followed by 'A'.
    if (next == end || (*next & 0xC0) != 0x80) return kReplacement;
    character = character << 6 | (*next++ & 0x3F);
  }
  constexpr char32_t kSmallest[] = {0, 0x80, 0x800, 0x10000};
  // Catches overlong forms, such as E0 80 80 for zero, as well as surrogates and values above
  // 0x10FFFF.
  Bool const valid = character >= kSmallest[more] && character < 0x110000 && (character < 0xD800 || character > 0xDFFF);
  return valid ? character : kReplacement;
}

void AppendUtf8(std::string& out, char32_t c) {
  if (c >= 0x110000 || (c >= 0xD800 && c <= 0xDFFF)) c = kReplacement;
  if (c < 0x80) {
    out += char(c);
    return;
  }
  Int32 const more = c < 0x800 ? 1 : c < 0x10000 ? 2 : 3;
  // The shifted 0xFF00 supplies the length marker: for 0x20AC more is 2, the marker is 0xE0 and
  // the byte 0xE2.
  out += char((0xFF00 >> (more + 1) & 0xFF) | c >> (6 * more));
  for (Int32 i = more - 1; i >= 0; --i) out += char(0x80 | (c >> (6 * i) & 0x3F));
}

}  // namespace

String::Buffer* String::Reserve(Int64 length) {
  if (length <= 0) return nullptr;
  // Header and characters share one allocation, and the use count starts at 1 for the String that
  // receives it.
  return new (::operator new(sizeof(Buffer) + std::size_t(length) * sizeof(char32_t))) Buffer{1, length};
}

// The parts may point into the string that is about to be replaced, because the result is complete
// before the caller assigns it.
String String::Join(std::initializer_list<std::u32string_view> parts) {
  Int64 length = 0;
  for (auto const& part : parts) length += Int64(part.size());
  String result;
  result.mBuffer = Reserve(length);
  if (!result.mBuffer) return result;
  char32_t* out = result.mBuffer->Text();
  for (auto const& part : parts) out = std::copy(part.begin(), part.end(), out);
  return result;
}

std::u32string_view String::View() const {
  return mBuffer ? std::u32string_view(mBuffer->Text(), std::size_t(mBuffer->length)) : std::u32string_view();
}

String::String(char const* utf8) : String(FromUtf8(utf8, utf8 ? Int64(std::strlen(utf8)) : 0)) {}

String::String(String const& other) noexcept : mBuffer(other.mBuffer) {
  // Relaxed order is enough, since the source already keeps the block alive.
  if (mBuffer) mBuffer->uses.fetch_add(1, std::memory_order_relaxed);
}

String::String(String&& other) noexcept : mBuffer(std::exchange(other.mBuffer, nullptr)) {}

String& String::operator=(String const& other) noexcept { return *this = String(other); }

String& String::operator=(String&& other) noexcept {
  // The old block moves into the other string and is released when that one is destroyed or
  // reassigned.
  std::swap(mBuffer, other.mBuffer);
  return *this;
}

String::~String() {
  // fetch_sub returns the count before the decrement, so 1 means last user. Acquire-release order
  // makes the other threads' use of the block finish before it is freed.
  if (mBuffer && mBuffer->uses.fetch_sub(1, std::memory_order_acq_rel) == 1) ::operator delete(mBuffer);
}

String String::FromUtf8(void const* bytes, Int64 count) {
  if (!bytes || count <= 0) return {};
  auto const* const begin = static_cast<UChar const*>(bytes);
  auto const* const end = begin + count;

  // ASCII, nearly always: one character per byte
  String result;
  if (std::all_of(begin, end, [](UChar c) { return c < 0x80; })) {
    result.mBuffer = Reserve(count);
    std::copy(begin, end, result.mBuffer->Text());
    return result;
  }

  Int64 length = 0;
  // The first pass only counts; the second must decode in exactly the same way, or it would
  // overrun the block.
  for (auto const* next = begin; next != end; ++length) DecodeUtf8(next, end);
  result.mBuffer = Reserve(length);
  if (!result.mBuffer) return result;
  char32_t* out = result.mBuffer->Text();
  for (auto const* next = begin; next != end;) *out++ = DecodeUtf8(next, end);
  return result;
}

String String::FromUtf32(void const* text, Int64 count) {
  if (!text) return {};
  auto const* const characters = static_cast<char const*>(text);
  auto const at = [&](Int64 i) {
    char32_t c;
    // Copying bytes allows text that is not aligned for char32_t.
    std::memcpy(&c, characters + i * Int64(sizeof c), sizeof c);
    return c;
  };
  if (count < 0)
    for (count = 0; at(count) != 0;) ++count;
  String result;
  result.mBuffer = Reserve(count);
  // Characters are taken over unchecked; invalid ones are replaced only by ToUtf8.
  if (result.mBuffer) std::memcpy(result.mBuffer->Text(), characters, std::size_t(count) * sizeof(char32_t));
  return result;
}

std::string String::ToUtf8() const {
  std::string result;
  result.reserve(std::size_t(GetLength()));
  for (char32_t const c : View()) AppendUtf8(result, c);
  return result;
}

char* String::NewCString() const {
  std::string const text = ToUtf8();
  auto* copy = static_cast<char*>(HostAlloc(Int64(text.size()) + 1));
  // The additional byte carries the terminating zero.
  if (copy) std::memcpy(copy, text.c_str(), text.size() + 1);
  return copy;
}

// The result is the full length even if less fits: 5 characters with room for 3 write 3 and return
// 5. Null with room 0 just asks for the length.
Int64 String::CopyUtf32(UInt32* out, Int64 room) const {
  if (room < 0 || (!out && room > 0)) return -1;
  std::u32string_view const text = View();
  std::copy_n(text.begin(), std::min(Int64(text.size()), room), out);
  return Int64(text.size());
}

Int64 String::GetLength() const { return mBuffer ? mBuffer->length : 0; }

Bool String::IsEmpty() const { return !mBuffer; }

UInt32 String::operator[](Int64 i) const { return i >= 0 && i < GetLength() ? UInt32(mBuffer->Text()[i]) : 0; }

Bool String::Find(String const& what, Int64* pos, Int64 start) const {
  // A negative start searches from the beginning, and one behind the end finds nothing. `pos` is
  // written only on success.
  std::size_t const found = View().find(what.View(), std::size_t(std::max<Int64>(start, 0)));
  if (found == std::u32string_view::npos) return false;
  if (pos) *pos = Int64(found);
  return true;
}

String String::SubStr(Int64 start, Int64 count) const {
  // A negative start is moved to 0 without shortening the count: SubStr(-2, 3) of "abcde" gives
  // "abc".
  Int64 const first = std::clamp<Int64>(start, 0, GetLength());
  if (count <= 0) return {};
  if (first == 0 && count >= GetLength()) return *this;
  return Join({View().substr(std::size_t(first), std::size_t(count))});
}

void String::Insert(Int64 pos, String const& text) {
  auto const at = std::size_t(std::clamp<Int64>(pos, 0, GetLength()));
  *this = Join({View().substr(0, at), text.View(), View().substr(at)});
}

void String::Delete(Int64 pos, Int64 count) {
  if (pos < 0 || count <= 0 || pos >= GetLength()) return;
  // Comparing with the remaining length first avoids an overflow in pos + count when the count is
  // huge.
  auto const behind = std::size_t(count >= GetLength() - pos ? GetLength() : pos + count);
  *this = Join({View().substr(0, std::size_t(pos)), View().substr(behind)});
}

Int32 String::Compare(String const& other) const {
  // Shared blocks, and two empty strings, are equal without looking at characters.
  if (mBuffer == other.mBuffer) return 0;
  Int32 const order = View().compare(other.View());
  return order < 0 ? -1 : order > 0 ? 1 : 0;
}

String& String::operator+=(String const& other) {
  if (IsEmpty()) return *this = other;
  if (!other.IsEmpty()) *this = Join({View(), other.View()});
  return *this;
}

String operator+(String const& a, String const& b) {
  String result = a;
  result += b;
  return result;
}

Bool operator==(String const& a, String const& b) { return a.Compare(b) == 0; }
Bool operator<(String const& a, String const& b) { return a.Compare(b) < 0; }

String IntToString(Int64 value) { return std::to_string(value).c_str(); }

String FloatToString(Float value, Int32 digits) {
  char text[400];  // the longest number has 309 digits before the point
  auto const end =
      std::to_chars(text, text + sizeof text, value, std::chars_format::fixed, std::clamp(digits, 0, 60)).ptr;
  return String::FromUtf8(text, end - text);
}

// The unit is added for 'ffrm' and 'fmet' only; formats not named here give three decimals.
String FormatNumber(GeData const& value, Int32 format, Int32 fps, Bool unit) {
  if (format == FourCC("flng")) return IntToString(value.GetInt64());
  if (format == FourCC("ffrm")) return IntToString(value.GetTime().GetFrame(fps)) + (unit ? " F" : "");
  if (format != FourCC("fmet")) return FloatToString(value.GetFloat(), 3);

  std::string length = FloatToString(value.GetFloat(), 3).ToUtf8();
  if (length.find('.') != std::string::npos) {
    // Drops trailing zeros, then a bare point: "2.500" becomes "2.5" and "10.000" becomes "10".
    length.erase(length.find_last_not_of('0') + 1);
    if (length.back() == '.') length.pop_back();
  }
  // Small negative values round to this: -0.0001 is first "-0.000", then "-0".
  if (length == "-0") length = "0";
  return (length + (unit ? " cm" : "")).c_str();
}
