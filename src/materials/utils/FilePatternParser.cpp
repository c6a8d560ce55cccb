/*
 * Translates between names of tiled textures and patterns with tokens. parsePattern splits a
 * pattern into parts and finds its kind, and generateFileName fills these parts with the numbers
 * of a tile. detectFilePattern goes the other way, from an existing file to a kind with prefix and
 * suffix. modifyPatternType swaps the tokens for those of a standard kind and parses the result,
 * so the parser's state follows the pattern it returns.
 */
#include "materials/utils/FilePatternParser.h"

#include <algorithm>

#include "cinema/Memory.h"
#include "cinema/RegularExprParser.h"
#include "utils/Converter.h"

namespace Kestal::Nubrix {

namespace {

constexpr char TOKENS[] = "<(u|u2|uu|uuu|uuuu|U|U2|UU|UUU|UUUU|v|v2|vv|vvv|vvvv|V|V2|VV|VVV|VVVV|udim)>";
// Indexed by kind, so the order must follow that of the kinds.
constexpr char const* STANDARD_PATTERNS[] = {"", "", "<udim>", "u<u>_v<v>", "u<U>_v<V>", "u<uu>_v<vv>", "u<UU>_v<VV>"};

bool endsWith(::String const& text, ::String const& end) {
  // Negative when the text is shorter than the end, which then cannot match.
  Int64 const length = text.GetLength() - end.GetLength();
  return length >= 0 && text.SubStr(length, end.GetLength()) == end;
}
::String withoutEnd(::String const& text, ::String const& end) {
  return endsWith(text, end) ? text.SubStr(0, text.GetLength() - end.GetLength()) : text;
}

}

void FilePatternParser::parsePattern(::String const& pattern, Filename const& directory) {
  // Set before the early return: the same pattern may come with another directory, and that needs
  // no new parts.
  mDirectory = directory;
  if (pattern == mPattern) return;
  mPattern = pattern;
  mParts.clear();

  // Each part is a token and the text before it; the last one is what remains.
  AutoAlloc<RegularExprParser> parser;
  Int64 start = 0, at = 0;
  ::String token;
  // If the parser cannot be had, the whole pattern becomes one part of plain text.
  if (parser && parser->Init(TOKENS))
    for (Bool isFound = parser->FindFirst(pattern, REGPARSEMODE::CONTAINS, false, at, token); isFound;
         isFound = parser->FindNext(at, token)) {
      ::String const name = token.SubStr(1, token.GetLength() - 2);
      // "udim" has to be tested first, as it begins with a u as well.
      Token const type = name == "udim"   ? UdimNumber
                         : name[0] == 'u' ? UFrom0
                         : name[0] == 'U' ? UFrom1
                         : name[0] == 'v' ? VFrom0
                                          : VFrom1;
      // The length of the name is the number of digits: 3 for <uuu>, but 2 for <u2> as for <uu>.
      mParts.push_back({pattern.SubStr(start, at - start), type, int(name.GetLength())});
      start = at + token.GetLength();
    }
  // A pattern that ends with a token gets no closing part.
  if (start < pattern.GetLength()) mParts.push_back({pattern.SubStr(start, pattern.GetLength() - start)});
  mKind = findKind();
}

bool FilePatternParser::has(Token token) const {
  return std::ranges::any_of(mParts, [&](Part const& part) { return part.token == token; });
}

int FilePatternParser::findKind() const {
  auto const tokenCount = std::ranges::count_if(mParts, [](Part const& part) { return part.token != End; });
  // Plain text can only be the last part, so with one token the first part is that token, and with
  // two they are the first two.
  if (tokenCount == 1 && mParts[0].token == UdimNumber) return Udim;
  if (tokenCount != 2) return Custom;

  Part const &u = mParts[0], &v = mParts[1];
  // Only the exact spelling counts as standard: "rock_u<u>_v<v>.png" is UvFrom0, while another
  // separator, unequal widths or more than two digits make it Custom.
  if (!endsWith(u.text, "u") || !(v.text == "_v") || u.width != v.width || u.width > 2) return Custom;
  if (u.token == UFrom0 && v.token == VFrom0) return u.width == 1 ? UvFrom0 : UuvvFrom0;
  if (u.token == UFrom1 && v.token == VFrom1) return u.width == 1 ? UvFrom1 : UuvvFrom1;
  return Custom;
}

Io::Path FilePatternParser::generateFileName(int u, int v) const {
  // Indexed by Token, so the order must match. The tile u = 2, v = 1 has the UDIM number 1001 + 2
  // + 10 = 1013.
  int const numbers[] = {u, u + 1, v, v + 1, 1001 + u + 10 * v};
  ::String name;
  for (Part const& part : mParts) {
    name += part.text;
    if (part.token == End) continue;
    ::String const number = IntToString(numbers[part.token]);
    // Fills up with zeros in front: 7 becomes "07" at width 2. Longer numbers are not cut.
    for (Int64 digits = number.GetLength(); digits < part.width; ++digits) name += "0";
    name += number;
  }
  Io::Path path;
  Converter::convertPath(mDirectory + name, path);
  return path;
}

FilePatternParser::Naming FilePatternParser::detectFilePattern(Filename const& file) {
  struct {
    char const* pattern;  // the byte 3 is a digit
    int from0, from1;     // kinds
    ::String zero;
    // Offsets within the matched text: in "u01_v02" the numbers begin at 1 and 5.
    Int64 u, v;  // where the numbers begin
  } const NAMINGS[] = {{"\3\3\3\3", Udim, Udim, "", 0, 0},
                       {"u\3_v\3", UvFrom0, UvFrom1, "0", 1, 4},
                       {"u\3\3_v\3\3", UuvvFrom0, UuvvFrom1, "00", 1, 5}};
  Filename stem = file.GetFile();
  stem.SetSuffix({});
  ::String const suffix = file.GetSuffix();
  Naming naming{Custom, stem.GetString(), suffix.IsEmpty() ? "" : "." + suffix};
  AutoAlloc<RegularExprParser> parser;
  for (auto const& known : NAMINGS) {
    Int64 at = 0;
    ::String number;
    if (!parser || !parser->Init(known.pattern) ||
        !parser->FindFirst(naming.prefix, REGPARSEMODE::ENDS, false, at, number))
      continue;
    auto const isZero = [&](Int64 start) { return number.SubStr(start, known.zero.GetLength()) == known.zero; };
    // Counting from 1 has no zero, so one zero in either number proves counting from 0.
    // "rock_u0_v3.png" gives UvFrom0 with the prefix "rock_"; a file without a zero is taken as
    // counted from 1.
    naming.kind = isZero(known.u) || isZero(known.v) ? known.from0 : known.from1;
    naming.prefix = naming.prefix.SubStr(0, at);
    break;
  }
  return naming;
}

::String FilePatternParser::getStandardPattern(int kind) {
  return kind >= Custom && kind <= UuvvFrom1 ? STANDARD_PATTERNS[kind] : "";
}

::String FilePatternParser::modifyPatternType(int kind) {
  // Custom has no tokens to put in, so the current pattern stays and the result is empty.
  if (kind == Custom) return {};
  ::String pattern, end;
  // Gathers the text without the letters of the old naming and puts the new tokens before the last
  // text: "rock_u<u>_v<v>.png" becomes "rock_<udim>.png" for Udim.
  for (Part const& part : mParts) {
    if (part.token == End)
      end = part.text;
    else if (part.token == UdimNumber)
      pattern += part.text;
    else if (part.token == UFrom0 || part.token == UFrom1)
      pattern += withoutEnd(part.text, "u");
    else
      pattern += endsWith(part.text, "_v") ? withoutEnd(part.text, "_v") : withoutEnd(part.text, "v");
  }
  pattern += getStandardPattern(kind) + end;
  // Comes after the loop, because parsing replaces the parts that the loop reads.
  parsePattern(pattern, mDirectory);
  return pattern;
}

}
