/*
 * Builds text from numbers, byte counts and durations, and reshapes, compares and escapes given
 * text. The functions share no state and do not call one another, and each leaves its input as it
 * is.
 */
#include "kestal/Str.h"

#include <charconv>
#include <cstdio>
#include <cwctype>
#include <numeric>
#include <vector>

namespace Kestal::Str {

String toHexadecimal(uint64_t number, bool prefix) {
  char text[20] = "0x";
  // 64 bits need at most 16 digits, so 18 of the 20 characters suffice with the prefix. Without it
  // the digits overwrite the "0x".
  char* digits = text + (prefix ? 2 : 0);
  char* end = std::to_chars(digits, std::end(text), number, 16).ptr;
  return String::fromAscii(text, int(end - text));
}

String getFormattedMemorySize(int64_t bytes) {
  constexpr char const* units[] = {"B", "KB", "MB", "GB", "TB", "PB", "EB"};
  double size = double(bytes);
  int unit = 0;
  // 1536 is divided once and gives "1.5 KB", while 1023 stays "1023 B". The bound keeps unit
  // inside the list.
  for (; std::abs(size) >= 1024 && unit < 6; ++unit) size /= 1024;
  char text[40];
  int length = std::snprintf(text, sizeof text, "%.*f %s", unit ? 1 : 0, size, units[unit]);
  return String::fromAscii(text, length);
}

String getFormattedTime(int64_t ms, StringView separator) {
  int64_t seconds = ms / 1000;
  // Adding 100 and skipping the first digit pads with zero: 7 becomes "107", then "07".
  auto twoDigits = [](int64_t n) { return String::fromAscii(std::to_string(100 + n).c_str() + 1); };
  return String::fromAscii(std::to_string(seconds / 3600).c_str()) + separator + twoDigits(seconds / 60 % 60) +
         separator + twoDigits(seconds % 60);
}

String camelCaseToTitleCase(StringView text) {
  String result;
  for (int i = 0; i < text.size(); ++i) {
    // A capital starts a word after anything but a capital, or when a small letter follows it. So
    // "HTMLFile" becomes "HTML File": only the F meets the second condition.
    bool startsWord = i > 0 && std::iswupper(text[i]) &&
                      (!std::iswupper(text[i - 1]) || (i + 1 < text.size() && std::iswlower(text[i + 1])));
    if (startsWord && text[i - 1] != L' ') result << L' ';
    result << (i == 0 ? wchar_t(std::towupper(text[i])) : text[i]);
  }
  return result;
}

int levenshteinDistance(StringView a, StringView b) {
  // One row of the distance table is enough: row[j] counts the edits that turn the part of a
  // handled so far into the first j characters of b. For the empty part that is j insertions.
  std::vector<int> row(b.size() + 1);
  std::iota(row.begin(), row.end(), 0);
  for (int i = 0; i < a.size(); ++i) {
    int diagonal = row[0]++;
    for (int j = 0; j < b.size(); ++j) {
      int replaced = diagonal + (a[i] != b[j]);
      // Saved before it is overwritten: it is the old value for this column, needed just below for
      // a deletion and in the next round for a replacement.
      diagonal = row[j + 1];
      row[j + 1] = std::min({replaced, diagonal + 1, row[j] + 1});
    }
  }
  return row.back();
}

String escapeFilename(StringView name) {
  constexpr StringView forbidden = L"/\\:*?\"<>|";
  String stem(name);
  for (wchar_t& c : std::span(stem.data(), stem.size()))
    if (c < 32 || c == 127 || forbidden.find({&c, 1})) c = L'_';

  // Some file systems drop dots and blanks at the ends: two names would meet on one file.
  auto isEnd = [](wchar_t c) { return c == L'.' || c == L' '; };
  StringView rest = stem;
  while (!rest.empty() && isEnd(rest[0])) rest = rest.substr(1);
  while (!rest.empty() && isEnd(rest[rest.size() - 1])) rest = rest.substr(0, rest.size() - 1);
  // " a/b. " ends as "a_b", and "..." has nothing left and becomes "_".
  return rest.empty() ? String("_") : String(rest);
}

String toLower(StringView text) {
  String result(text);
  for (wchar_t& c : std::span(result.data(), result.size())) c = std::towlower(c);
  return result;
}

std::string toAscii(StringView text, char replacement) {
  std::string result;
  for (wchar_t c : text) result += c >= 0 && c < 128 ? char(c) : replacement;
  return result;
}

String quote(StringView text) {
  String result("\"");
  for (wchar_t c : text) {
    // Without the escaped backslash, a text that ends in one would swallow the closing quote.
    if (c == L'"' || c == L'\\') result << L'\\';
    result << c;
  }
  return std::move(result << L'"');
}

}
