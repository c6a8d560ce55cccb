// Values of the host: numbers, texts, times, selections, containers.
#include <gtest/gtest.h>

#include <cmath>
#include <limits>

#include "cinema/BaseContainer.h"
#include "cinema/BaseSelect.h"
#include "cinema/Colour.h"
#include "cinema/CustomData.h"
#include "cinema/RegularExprParser.h"

// Checks the value types by calling them with chosen inputs and comparing the results with known
// numbers or with a round trip. Each test stands alone and shares nothing with the others. Besides
// ordinary values they try the edges: matrices without an inverse, broken UTF-8, a zero
// denominator, numbers beyond the range of Int32, refused patterns. In these cases the types
// answer with a defined value such as zero, the nearest limit or false.
TEST(Matrices, KeepTheirSense) {
  Float const pi = std::acos(-1.0);
  // Half a turn of heading points the z axis backwards, and the pitch of -45 degrees tilts it
  // down, so y and z are both -sin(45°), about -0.7071.
  Matrix const sun = HPBToMatrix({-pi, -pi / 4, 0});
  EXPECT_NEAR(sun.zAxis.x, 0, 1e-9);
  EXPECT_NEAR(sun.zAxis.y, -0.70710678, 1e-8);
  EXPECT_NEAR(sun.zAxis.z, -0.70710678, 1e-8);

  // In the last set the pitch is a right angle, where heading and bank turn about the same axis
  // and cannot be told apart. The bank is 0 there, and the conversion back must put the whole turn
  // into the heading.
  for (Vector const angles : {Vector(0.3, -0.7, 1.2), Vector(-2.5, 1.1, -3), Vector(0.4, pi / 2, 0)}) {
    Vector const back = MatrixToHPB(HPBToMatrix(angles));
    EXPECT_LT((back - angles).GetLength(), 1e-6) << angles.x;
  }

  // The rightmost factor acts first: scale, then rotate, then move. The negative scale also
  // mirrors, which the inverse has to undo.
  Matrix const m = MatrixMove({10, 20, 30}) * HPBToMatrix({1, 2, 3}) * MatrixScale({2, 3, -4});
  Vector const point(5, -6, 7);
  EXPECT_LT((~m * (m * point) - point).GetLength(), 1e-12);
  // A scale of 0 cannot be undone, so the inverse is the identity matrix.
  EXPECT_EQ(~MatrixScale({1, 0, 1}), Matrix());
}

TEST(Colours, FollowTheCurveBothWays) {
  // 0.02 lies in the straight lower part of the sRGB curve and 0.5 in the curved part. 4.0 and
  // -0.5 lie outside 0 to 1 and must not be clipped, or they would not come back.
  for (Float const value : {0.0, 0.02, 0.5, 1.0, 4.0, -0.5}) {
    Vector const linear = TransformColor({value, value, value}, SrgbToLinear);
    EXPECT_NEAR(TransformColor(linear, LinearToSrgb).x, value, 1e-9);
  }
  EXPECT_NEAR(TransformColor({0.5, 0, 0}, SrgbToLinear).x, 0.2140411, 1e-6);
  Vector const colour(0.2, 0.7, 0.4);
  EXPECT_LT((HsvToRgb(RgbToHsv(colour)) - colour).GetLength(), 1e-12);
  // Hue runs from 0 to 1 for the whole circle, so blue at 240 degrees is 2/3.
  EXPECT_LT((RgbToHsv({0, 0, 1}) - Vector(2.0 / 3, 1, 1)).GetLength(), 1e-12);
}

TEST(Strings, HoldAnyCharacter) {
  char const* const text = "A\xC3\xA4\xE2\x82\xAC\xF0\x9F\x8E\xA8z";  // one to four bytes each
  String const string(text);
  // Length and index count characters, not bytes: the text has 1 + 2 + 3 + 4 + 1 = 11 bytes but 5
  // characters. Reading one place past the end gives 0.
  EXPECT_EQ(string.GetLength(), 5);
  EXPECT_EQ(string[3], 0x1F3A8u);
  EXPECT_EQ(string.ToUtf8(), text);
  EXPECT_EQ(string[5], 0u);

  // broken input gives replacement characters and never reads beyond its end
  struct {
    std::string bytes;
    Int64 length;
  } const broken[] = {{"\xE2\x82", 1}, {"\xFFz", 2}, {"\xC0\x80", 2}, {"\xED\xA0\x80", 1}, {"\xF0\x9F\x8E", 1}};
  // A sequence cut off at the end gives one replacement, while in "\xFFz" the z survives behind
  // it. The overlong form C0 80 gives two, one for each byte, and an encoded surrogate gives a
  // single one.
  for (auto const& each : broken) {
    String const read = String::FromUtf8(each.bytes.data(), Int64(each.bytes.size()));
    EXPECT_EQ(read.GetLength(), each.length);
    EXPECT_EQ(read[0], 0xFFFDu);
  }
}

TEST(Strings, CopiesAreIndependent) {
  String a("Mesh.Light");
  String const b = a;
  // "Mesh.Light" becomes "Mesh-Red.Light" and then loses its first character. b was copied before
  // and must not change with it.
  a.Insert(4, "-Red");
  a.Delete(0, 1);
  EXPECT_EQ(a, "esh-Red.Light");
  EXPECT_EQ(b, "Mesh.Light");
  Int64 pos = 0;
  EXPECT_TRUE(b.Find("Light", &pos));
  EXPECT_EQ(pos, 5);
  EXPECT_FALSE(b.Find("light", &pos));
  // The count is cut to what is left, here 5 characters.
  EXPECT_EQ(b.SubStr(5, 100), "Light");
  EXPECT_LT(String("abc"), String("abd"));
  UInt32 room[3];
  // The result is the full length of 10 though there is room for just 3, so a caller can see that
  // the text was cut. Null gives -1.
  EXPECT_EQ(b.CopyUtf32(room, 3), 10);
  EXPECT_EQ(b.CopyUtf32(nullptr, 3), -1);
}

TEST(Strings, FormatNumbersAsTheHostShowsThem) {
  EXPECT_EQ(FormatNumber(12.5, FourCC("fmet"), 25), "12.5 cm");
  EXPECT_EQ(FormatNumber(3.0, FourCC("fmet"), 25, false), "3");
  EXPECT_EQ(FormatNumber(Int32(-7), FourCC("flng"), 25), "-7");
  // Times are shown in frames: 2 seconds at 25 frames each are 50.
  EXPECT_EQ(FormatNumber(BaseTime(2.0), FourCC("ffrm"), 25), "50 F");
}

// Only a dot in the last part of the path begins a suffix, so "/a/b.c/d" has none. The root keeps
// its slash as directory, and joining directory and file gives back the whole name in each case.
TEST(Filenames, TakeNamesApart) {
  struct {
    char const *name, *directory, *file, *suffix;
  } const cases[] = {{"/a/b.c/d.tar.gz", "/a/b.c", "d.tar.gz", "gz"},
                     {"/a/b.c/d", "/a/b.c", "d", ""},
                     {"/d.png", "/", "d.png", "png"},
                     {"d.png", "", "d.png", "png"}};
  for (auto const& each : cases) {
    Filename const name(each.name);
    EXPECT_EQ(name.GetDirectory(), Filename(each.directory)) << each.name;
    EXPECT_EQ(name.GetFileString(), each.file);
    EXPECT_EQ(name.GetSuffix(), each.suffix);
    EXPECT_EQ(name.GetDirectory() + name.GetFile(), name);
  }
  Filename name("/a.b/c");
  name.SetSuffix("exr");
  EXPECT_EQ(name, Filename("/a.b/c.exr"));
  // An empty suffix takes the dot away too, but leaves the one in the directory.
  name.SetSuffix("");
  EXPECT_EQ(name, Filename("/a.b/c"));
  EXPECT_TRUE(Filename("asset://x/y").IsBrowserUrl());
  EXPECT_FALSE(Filename("/asset://x").IsBrowserUrl());
}

TEST(Times, CountFrames) {
  EXPECT_EQ(BaseTime(30, 25).GetFrame(25), 30);
  EXPECT_EQ(BaseTime(1, 0).GetFrame(25), 0);
  EXPECT_EQ(BaseTime(1, 0).Get(), 0);
  EXPECT_EQ(BaseTime(1e300, 1).GetFrame(25), std::numeric_limits<Int32>::max());
  BaseTime time(1.019);
  // 1.019 * 25 is 25.475, which lies in frame 25.
  EXPECT_EQ(time.Quantize(25).GetFrame(25), 25);
  BaseTime const sum = BaseTime(1, 25) + BaseTime(4, 25);
  EXPECT_EQ(sum.GetNumerator(), 1);
  // 1/25 + 4/25 is 5/25, kept in lowest terms as 1/5.
  EXPECT_EQ(sum.GetDenominator(), 5);
  EXPECT_TRUE(BaseTime(1, 25) < BaseTime(2, 25));
}

TEST(Selections, JoinRanges) {
  AutoAlloc<BaseSelect> selection, more;
  // Selected out of order, these give the ranges 3 to 5 and 7. The 6 merged in below closes the
  // gap, so one range from 3 to 7 remains.
  for (Int32 const index : {7, 3, 5, 4}) selection->Select(index);
  more->SelectRange(6, 6);
  // This range ends at the largest Int32, so computing its last index plus one in 32 bits would
  // overflow.
  more->SelectRange(100, std::numeric_limits<Int32>::max());
  selection->Merge(*more);
  Int32 first = 0, last = 0;
  ASSERT_TRUE(selection->GetRange(0, 1000, &first, &last));
  EXPECT_EQ(first, 3);
  EXPECT_EQ(last, 7);
  ASSERT_TRUE(selection->GetRange(1, 1000, &first, &last));
  // The limit of 1000 is exclusive and cuts the second range at 999. With a limit of 100, that
  // range lies wholly outside and is not found.
  EXPECT_EQ(last, 999);
  EXPECT_FALSE(selection->GetRange(1, 100, &first, &last));
  EXPECT_TRUE(selection->IsSelected(5));
  EXPECT_FALSE(selection->IsSelected(8));
  EXPECT_FALSE(selection->SelectRange(-1, 3));
}

TEST(TokenSearch, PrefersTheLongestAlternative) {
  AutoAlloc<RegularExprParser> parser;
  Int64 pos = -1;
  String match;
  // The pattern wants two more characters after the dot, and the digits 12 and 45 fit. In
  // "<u>.3<u>" the digit is followed by "<", so FindNext passes over it to "<u>.45".
  ASSERT_TRUE(parser->Init("<(udim|u|udimension)>.\x03\x03"));
  EXPECT_TRUE(parser->FindFirst("a<udim>.12<u>.3<u>.45", REGPARSEMODE::CONTAINS, false, pos, match));
  EXPECT_EQ(pos, 1);
  EXPECT_EQ(match, "<udim>.12");
  EXPECT_TRUE(parser->FindNext(pos, match));
  EXPECT_EQ(match, "<u>.45");
  EXPECT_FALSE(parser->FindNext(pos, match));
  EXPECT_TRUE(parser->FindFirst("a<udim>.12<u>.45", REGPARSEMODE::ENDS, false, pos, match));
  EXPECT_EQ(pos, 10);

  ASSERT_TRUE(parser->Init("(a|ab)"));
  EXPECT_TRUE(parser->FindFirst("xab", REGPARSEMODE::CONTAINS, false, pos, match));
  // The longest alternative wins, even though "a" stands first in the pattern.
  EXPECT_EQ(match, "ab");
  for (char const* const refused : {"(a", "a)", "", "(a|(b)"}) EXPECT_FALSE(parser->Init(refused)) << refused;
  // The pattern before the refused ones would match "a". Finding nothing shows that a failed Init
  // does not keep the old pattern.
  EXPECT_FALSE(parser->FindFirst("a", REGPARSEMODE::CONTAINS, false, pos, match));
}

// Reals are cut towards zero, so -5.9 gives -5. Values too large stop at the limit and NaN gives
// 0. Truth is tested before any cutting, so 0.5 is true. Texts and numbers are not turned into
// each other.
TEST(Values, ConvertNumbersOnly) {
  EXPECT_EQ(GeData(Int32(5)).GetType(), DataType::Integer);
  EXPECT_EQ(GeData(true).GetType(), DataType::Integer);
  EXPECT_EQ(GeData(Int64(5)).GetType(), DataType::Integer64);
  EXPECT_EQ(GeData(Int32(5)).GetFloat(), 5.0);
  EXPECT_EQ(GeData(-5.9).GetInt32(), -5);
  EXPECT_EQ(GeData(1e300).GetInt32(), std::numeric_limits<Int32>::max());
  EXPECT_EQ(GeData(std::nan("")).GetInt64(), 0);
  EXPECT_TRUE(GeData(0.5).GetBool());
  EXPECT_EQ(GeData("5").GetInt32(), 0);
  EXPECT_EQ(GeData(Int32(5)).GetString(), "");
  EXPECT_EQ(GeData::MakeDefault(123456789).GetType(), DataType::None);
}

TEST(Containers, KeepOrderAndRepeatedIds) {
  BaseContainer data(77);
  data.Append(5, "first");
  data.Append(5, "second");
  data.SetInt32(3, 1);
  // Setting an id changes its first entry and leaves later ones with the same id alone.
  data.SetString(5, "changed");
  EXPECT_EQ(data.GetString(5), "changed");
  EXPECT_EQ(data.DataAt(1)->GetString(), "second");
  // The order is now 5, 9, 5, 3. Remove(5) takes away just the first entry, which brings "second"
  // to the front for that id.
  data.InsertAfter(9, 1.5, data.DataAt(0));
  EXPECT_EQ(data.IdAt(1), 9);
  EXPECT_TRUE(data.Remove(5));
  EXPECT_EQ(data.GetString(5), "second");
  EXPECT_EQ(data.GetString(6, "preset"), "preset");
  // The entry exists, so its 1.5 is converted to 1 and the preset 4 is not used.
  EXPECT_EQ(data.GetInt32(9, 4), 1);

  BaseContainer const copy = data;
  EXPECT_EQ(copy, data);
  data.SetInt32(3, 2);
  EXPECT_FALSE(copy == data);
}

TEST(Containers, CountChangesOnly) {
  BaseContainer data;
  data.SetInt32(1, 5);
  data.SetContainer(2, BaseContainer());
  UInt32 const before = data.GetDirty();
  data.SetInt32(1, 5);
  // Assigning an equal container is no change either, so the counter stands still.
  data = BaseContainer(data);
  EXPECT_EQ(data.GetDirty(), before);
  data.SetFloat(1, 5);  // another type is another value
  EXPECT_EQ(data.GetDirty(), before + 1);
  // The nested container is edited through its own pointer, yet the outer counter must rise as
  // well.
  data.FindContainer(2)->SetBool(7, true);  // also inside
  EXPECT_EQ(data.GetDirty(), before + 2);
  BaseContainer moved = std::move(data);
  // After the move, the nested container has to be reachable and editable through its new owner.
  moved.FindContainer(2)->SetBool(7, false);
  EXPECT_GT(moved.GetDirty(), 1u);
}

TEST(CustomValues, GiveTheirCurves) {
  AutoAlloc<Gradient> gradient;
  gradient->InsertKnot({.colour = {1, 1, 1}, .position = 1});
  gradient->InsertKnot({.colour = {0, 0, 0}, .position = 0});
  EXPECT_NEAR(gradient->GetColour(0.25).x, 0.25, 1e-12);
  EXPECT_EQ(gradient->GetColour(2).x, 1);
  // Knots keep the index of their insertion, so 1 is the black one at position 0, although it
  // comes first along the gradient. Its bias of 0.25 moves the midpoint to the next knot there, so
  // the colour at 0.25 is 0.5.
  gradient->SetKnot(1, {.colour = {0, 0, 0}, .bias = 0.25});
  EXPECT_NEAR(gradient->GetColour(0.25).x, 0.5, 1e-12);

  AutoAlloc<SplineData> spline;
  // A fresh spline runs straight from (0, 0) to (1, 1) with each kind of interpolation, and
  // outside that range it holds the end values.
  for (auto const kind : {CustomSplineKnotInterpolation::Linear, CustomSplineKnotInterpolation::Bezier,
                          CustomSplineKnotInterpolation::Cubic}) {
    spline->SetInterpolation(kind);
    EXPECT_NEAR(spline->GetPoint(0.3).y, 0.3, 1e-9) << Int32(kind);
    EXPECT_EQ(spline->GetPoint(-1).y, 0);
    EXPECT_EQ(spline->GetPoint(2).y, 1);
  }

  AutoAlloc<UnitScaleData> centimetre, millimetre, nothing;
  millimetre->SetUnitScale(1, DOCUMENT_UNIT::Millimetre);
  nothing->SetUnitScale(0, DOCUMENT_UNIT::Metre);
  // One centimetre is 10 millimetres. A scale of 0 or a null pointer gives no usable ratio, so the
  // factor is then 1.
  EXPECT_DOUBLE_EQ(CalculateTranslationScale(centimetre, millimetre), 10);
  EXPECT_EQ(CalculateTranslationScale(centimetre, nothing), 1);
  EXPECT_EQ(CalculateTranslationScale(nullptr, millimetre), 1);
}
