// File names of textures that consist of tiles.
#include <gtest/gtest.h>

#include "materials/utils/FilePatternParser.h"

using namespace Kestal::Nubrix;

// Tiles are counted from 0 in u and v, and the pattern decides what is written: tile (2, 0)
// becomes u03 and v01 where counting starts at 1, and <udim> gives 1001 + 3 + 10 * 1 = 1014 for
// tile (3, 1). Mixed or swapped placeholders still work but count as Custom, and a bracketed word
// that is no placeholder stays in the name as it is.
TEST(FilePatterns, NameTheFileOfEveryTile) {
  struct {
    char const* pattern;
    int u, v;
    char const* file;
    int kind;
  } const CASES[] = {{"wood_u<u>_v<v>.png", 12, 0, "/tex/wood_u12_v0.png", FilePatternParser::UvFrom0},
                     {"wood_u<UU>_v<VV>.png", 2, 0, "/tex/wood_u03_v01.png", FilePatternParser::UuvvFrom1},
                     {"wood.<udim>.exr", 3, 1, "/tex/wood.1014.exr", FilePatternParser::Udim},
                     {"<V2>x<u2>", 3, 1, "/tex/02x03", FilePatternParser::Custom},
                     {"wood_u<u>_v<vv>.png", 3, 1, "/tex/wood_u3_v01.png", FilePatternParser::Custom},
                     {"<wood>.png", 3, 1, "/tex/<wood>.png", FilePatternParser::Custom}};
  FilePatternParser pattern;
  for (auto const& test : CASES) {
    pattern.parsePattern(test.pattern, "/tex");
    EXPECT_EQ(pattern.generateFileName(test.u, test.v).genericStr().toUtf8(), test.file);
    EXPECT_EQ(pattern.getKind(), test.kind) << test.pattern;
  }
  // An empty folder adds no slash in front. The parser has been through the cases above, so
  // parsePattern must replace whatever it held before.
  pattern.parsePattern("<wood>.png", "");  // beside the document
  EXPECT_EQ(pattern.generateFileName(0, 0).genericStr().toUtf8(), "<wood>.png");
}

// Where counting starts is read from one name: a number 0, as in u1_v0, means from 0, while u1_v2
// and u01_v10 are taken to start at 1. Digits that don't stand where a tile number belongs, as in
// 1001.wood, leave the whole stem as the prefix.
TEST(FilePatterns, ComeFromTheNameOfOneTile) {
  struct {
    char const* file;
    int kind;
    char const* prefix;
  } const CASES[] = {
      {"/tex/wood.1001.png", FilePatternParser::Udim, "wood."},
      {"/tex/wood_u0_v0.png", FilePatternParser::UvFrom0, "wood_"},
      {"/tex/wood_u1_v0.png", FilePatternParser::UvFrom0, "wood_"},
      {"/tex/wood_u1_v2.png", FilePatternParser::UvFrom1, "wood_"},
      {"/tex/wood_u03_v00.png", FilePatternParser::UuvvFrom0, "wood_"},
      {"/tex/wood_u01_v10.png", FilePatternParser::UuvvFrom1, "wood_"},
      {"/tex/wood_u0v0.png", FilePatternParser::Custom, "wood_u0v0"},
      {"/tex/1001.wood.png", FilePatternParser::Custom, "1001.wood"},
  };
  for (auto const& test : CASES) {
    FilePatternParser::Naming const naming = FilePatternParser::detectFilePattern(test.file);
    EXPECT_EQ(naming.kind, test.kind) << test.file;
    EXPECT_EQ(naming.prefix.ToUtf8(), test.prefix);
    EXPECT_EQ(naming.extension.ToUtf8(), ".png");
  }
}

TEST(FilePatterns, AreRenumbered) {
  struct {
    char const* pattern;
    int kind;
    char const* result;
  } const CASES[] = {{"wood_u<u>_v<v>.png", FilePatternParser::Udim, "wood_<udim>.png"},
                     {"wood.<udim>.png", FilePatternParser::UuvvFrom0, "wood.u<uu>_v<vv>.png"},
                     {"wood_u<u>_v<v>.png", FilePatternParser::Custom, ""}};
  for (auto const& test : CASES) {
    FilePatternParser pattern;
    pattern.parsePattern(test.pattern, "/tex");
    EXPECT_EQ(pattern.modifyPatternType(test.kind).ToUtf8(), test.result);
    // An empty result stands for a refused change, after which the parser keeps the kind that
    // parsePattern found.
    EXPECT_EQ(pattern.getKind(), *test.result ? test.kind : int(FilePatternParser::UvFrom0));
  }
}
