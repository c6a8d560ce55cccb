/*
 * Writes values as one line of readable text, with a separator between them and, if wanted, their
 * names before them. Each value is bracketed by open and close, or by open and abort, with its
 * content written in between. The stack of open values remembers where each began, so that an
 * abort can cut it off again. Numbers are formatted as plain characters first and then widened.
 */
#include <charconv>
#include <cmath>

#include "kestal/Serializer.h"

namespace Kestal {

SimpleTextSerializer::SimpleTextSerializer(String const& separator, VariableNames variableNames)
    : mSeparator(separator), mVariableNames(variableNames) {}

String SimpleTextSerializer::getResult() {
  // The next text must not begin with a separator.
  mIsSeparatorDue = false;
  return std::move(mText);
}

void SimpleTextSerializer::open(StringView name) {
  // The position is taken before the separator, so abort removes separator, name and content
  // together.
  mOpenValues.push_back(mText.size());
  if (mIsSeparatorDue) mText << mSeparator;
  // A value opened directly inside another gets no separator: p holding x and y with ", " reads
  // "p: x: 1, y: 2".
  mIsSeparatorDue = false;
  if (mVariableNames == Shown && !name.empty()) mText << name << L": ";
}

void SimpleTextSerializer::close() {
  mOpenValues.pop_back();
  mIsSeparatorDue = !mText.empty();
}

void SimpleTextSerializer::abort() noexcept {
  mText.truncate(mOpenValues.back());
  close();
}

void SimpleTextSerializer::write(char const* text, int64_t length) {
  // Callers pass at most 40 characters, the size of the largest buffer below.
  wchar_t wide[40];
  std::copy(text, text + length, wide);
  mText << StringView(wide, int(length));
}

void SimpleTextSerializer::writeInt(int64_t number, int) {
  // The longest 64-bit numbers take 20 characters, sign included.
  char text[24];
  write(text, std::to_chars(text, std::end(text), number).ptr - text);
}

void SimpleTextSerializer::writeUnsigned(uint64_t number, int) {
  char text[24];
  write(text, std::to_chars(text, std::end(text), number).ptr - text);
}

void SimpleTextSerializer::writeBool(bool value) { value ? write("true", 4) : write("false", 5); }

void SimpleTextSerializer::writeFloat(double number, int width) {
  double size = std::abs(number);
  // Plain digits from 0.00001 up to below 1e15, an exponent outside: 1e15 gives "1e+15". NaN fails
  // the comparisons and infinity the upper bound; to_chars then writes "nan" or "inf".
  auto format = size == 0 || (size >= 1e-5 && size < 1e15) ? std::chars_format::fixed : std::chars_format::scientific;
  char text[40];
  // A 4-byte value is formatted as float to get its shortest digits: 0.1f gives "0.1", as a double
  // it would give "0.10000000149011612".
  char* end = width == 4 ? std::to_chars(text, std::end(text), float(number), format).ptr
                         : std::to_chars(text, std::end(text), number, format).ptr;
  write(text, end - text);
}

void SimpleTextSerializer::writeText(StringView text) { mText << text; }

void SimpleTextSerializer::writeBytes(void const* data, int64_t count) {
  constexpr StringView digits = L"0123456789abcdef";
  auto* bytes = static_cast<uint8_t const*>(data);
  mText.reserve(mText.size() + int(count) * 2);
  // High half first: the byte 0x3f becomes "3f".
  for (int64_t i = 0; i < count; ++i) mText << digits[bytes[i] >> 4] << digits[bytes[i] & 15];
}

}
