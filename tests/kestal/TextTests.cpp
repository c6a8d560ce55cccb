/*
 * Checks strings, views, text formatting and regular expressions by comparing results with
 * literals. Most cases sit at edges: empty strings, arguments that point into the string being
 * changed, malformed UTF-8, and positions past the end. Views and matched groups refer to text
 * owned elsewhere, which several tests rely on or check by comparing pointers.
 */
#include <gtest/gtest.h>

#include "foundation/StringUtils.h"
#include "kestal/RegExp.h"
#include "kestal/Str.h"

using namespace Kestal;

namespace {

std::string utf8(StringView text) { return String(text).toUtf8(); }

// The brackets make empty parts and spaces at the edges visible.
std::string join(Stack<StringView> const& parts) {
  std::string text;
  for (StringView part : parts) text += "[" + utf8(part) + "]";
  return text;
}

}

TEST(String, EmptyOnesOwnNothingAndViewsAreNeverNull) {
  String empty, literal("");
  EXPECT_EQ(empty.data(), nullptr);
  EXPECT_EQ(literal.data(), nullptr);
  // The string has no buffer, but its view still points to a terminator and can be read as a C
  // string.
  EXPECT_EQ(*StringView(empty).data(), L'\0');
  String text("abc"), moved(std::move(text));
  EXPECT_EQ(text.data(), nullptr);
  EXPECT_EQ(moved, "abc");
  moved.clear();
  EXPECT_EQ(moved.data(), nullptr);
}

TEST(String, AppendsAndReplacesPartsOfItself) {
  String text("ab");
  // The argument is the string that grows, so its old characters must survive a new buffer. Two
  // characters doubled four times make 32.
  for (int i = 0; i < 4; ++i) text << text;
  EXPECT_EQ(text.size(), 32);
  text = String("a.b.c");
  // Both arguments refer to the text being changed. Each dot of a.b.c becomes the whole old text:
  // a, a.b.c, b, a.b.c, c.
  text.replaceAll(StringView(text).substr(1, 1), text);
  EXPECT_EQ(text, "aa.b.cba.b.cc");
  // An empty pattern matches nowhere and must not loop.
  text.replaceAll(L"", L"x");
  EXPECT_EQ(text + "!" + StringView(L"?"), "aa.b.cba.b.cc!?");
}

TEST(String, Utf8BothWays) {
  for (std::string text : {"", "plain", "Größe €", "\xf0\x9f\x98\x80 smile", "\xf4\x8f\xbf\xbf"})
    EXPECT_EQ(String::fromUtf8(text).toUtf8(), text);
  // Four bytes become one character, so sizes and positions count code points.
  EXPECT_EQ(String::fromUtf8("\xf0\x9f\x98\x80").size(), 1);
  // Lone, cut, overlong and forbidden sequences cost one character per byte and nothing more.
  for (std::string bad : {"\x80", "\xe2\x82", "\xc0\xaf", "\xed\xa0\x80", "\xff"}) {
    String text = String::fromUtf8("a" + bad + "b");
    // The two bytes of a cut sequence become two replacement characters, which with a and b makes
    // 4. The b must not be swallowed.
    EXPECT_EQ(text.size(), int(bad.size()) + 2);
    EXPECT_EQ(text.data()[1], 0xfffd);
  }
}

TEST(String, OrdersByCharacterThenLength) {
  // Sorted by character code, so capitals come before small letters, and a prefix before the
  // longer text.
  Stack<StringView> ascending{L"", L"B", L"a", L"aa", L"ab", L"\u00e9"};
  for (int i = 0; i < ascending.size(); ++i)
    for (int j = 0; j < ascending.size(); ++j) {
      EXPECT_EQ(ascending[i] < ascending[j], i < j);
      EXPECT_EQ(ascending[i] == ascending[j], i == j);
    }
}

TEST(StringView, Parts) {
  StringView text = L"  one, two,,three ";
  // Three separators make four parts. Nothing is trimmed, and neighbouring separators leave an
  // empty part.
  EXPECT_EQ(join(text.explode(L",")), "[  one][ two][][three ]");
  EXPECT_EQ(utf8(text.getTrimmed()), "one, two,,three");
  EXPECT_EQ(*text.find(L"two"), 7);
  // The search returns an optional, and using an empty one throws.
  EXPECT_THROW(*text.find(L"four"), Exception);
  EXPECT_EQ(utf8(text.substr(7, 3)), "two");
  EXPECT_EQ(utf8(text.substr(30)), "");
  // The last suffix is one character longer than the text, so it can't match and must not be
  // looked up before the start.
  EXPECT_TRUE(text.startsWith(L"  o") && text.endsWith(L"three ") && !text.endsWith(L"  one, two,,three  "));
}

TEST(Str, ListToStr) {
  struct Case {
    Stack<String> list;
    char const* text;
  };
  for (Case const& c : {Case{{}, ""}, {{"a"}, "a"}, {{"a", "b"}, "a and b"}, {{"a", "b", "c", "d"}, "a, b, c and d"}})
    EXPECT_EQ(Str::listToStr(c.list, L", ", L" and ").toUtf8(), c.text);
}

TEST(Str, ToStr) {
  EXPECT_EQ(toStr(-12), "-12");
  EXPECT_EQ(toStr(18446744073709551615ull), "18446744073709551615");
  EXPECT_EQ(toStr(true), "true");
  // The shortest digits that give the same float, not those of its exact value.
  EXPECT_EQ(toStr(0.1f), "0.1");
  EXPECT_EQ(toStr(100000.0), "100000");
  EXPECT_EQ(toStr(0.0), "0");
  EXPECT_EQ(toStr(1e300), "1e+300");
  EXPECT_EQ(toStr(-2.5e-7), "-2.5e-07");
}

TEST(Str, Formatting) {
  EXPECT_EQ(Str::toHexadecimal(0xBEEF, true), "0xbeef");
  EXPECT_EQ(Str::getFormattedMemorySize(1000), "1000 B");
  // Units are powers of 1024: 3 << 29 is one and a half times 1 << 30, while 1000 is still below
  // the first step.
  EXPECT_EQ(Str::getFormattedMemorySize(int64_t(3) << 29), "1.5 GB");
  // 3723500 ms are 1 hour, 2 minutes and 3.5 seconds, and the fraction is dropped.
  EXPECT_EQ(Str::getFormattedTime(3723500, L":"), "1:02:03");
  EXPECT_EQ(Str::camelCaseToTitleCase(L"GoldOldRough"), "Gold Old Rough");
  // The last capital of a run starts the next word, so IORMap splits before the M.
  EXPECT_EQ(Str::camelCaseToTitleCase(L"useIORMap"), "Use IOR Map");
  EXPECT_EQ(Str::levenshteinDistance(L"kitten", L"sitting"), 3);
  EXPECT_EQ(Str::quote(L"a \"b\" \\"), "\"a \\\"b\\\" \\\\\"");
  EXPECT_EQ(Str::toAscii(L"Gr\u00f6\u00dfe", '_'), "Gr__e");
  // Spaces and dots at both ends go, and the slash, colon, asterisk and line break each become an
  // underscore. If nothing is left, a single underscore stands in.
  EXPECT_EQ(Str::escapeFilename(L" ../a:b*\n. "), "_a_b__");
  EXPECT_EQ(Str::escapeFilename(L"..."), "_");
}

TEST(RegExp, MatchesTheWholeAndSearchesParts) {
  RegExp name("(.*?)\\.(\\d+)");
  String subject("Cube.Big.12");
  RegExpMatch match = name.match(subject);
  ASSERT_TRUE(match);
  // The group points into the subject and copies nothing, so the subject has to outlive the match.
  EXPECT_EQ(match.getGroup(1).string().data(), subject.data());
  EXPECT_EQ(match.getGroup(1).string(), "Cube.Big");
  EXPECT_FALSE(name.match(L"Cube.1a"));
  EXPECT_FALSE(match.getGroup(7).isMatched());

  // The lookahead rejects a number with another digit after it, so the 2 is passed over and the
  // last number is found. It starts at 5 because the emoji counts as one character.
  RegExpGroup number = RegExp("(-?\\d+)(?!.*\\d)").search(L"\U0001F600 v2 0012.vdb").getGroup(1);
  EXPECT_EQ(number.string(), "0012");
  EXPECT_EQ(number.getStart(), 5);
  // Long enough to exhaust the stack if matching took a nested call per character.
  EXPECT_TRUE(RegExp("a+").match(String::fromAscii(std::string(100000, 'a').c_str())));
  EXPECT_THROW(RegExp("(a"), Exception);
}
