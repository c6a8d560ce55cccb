/*
 * Runs the library's small value types on plain numbers: compressed normals, matrices, colours,
 * curves, gradients, sample interpolation and the set of excluded nodes. The tests share no
 * fixture or state, so their order does not matter. Several send a table of inputs through one
 * loop and compare with worked results, within a tolerance where rounding is expected. Degenerate
 * input such as NaN, an empty gradient or a singular matrix has a defined result, which is checked
 * as well.
 */
#include <gtest/gtest.h>

#include "kestal/ColorGradient.h"
#include "kestal/Curve.h"
#include "kestal/NodeHandles.h"
#include "kestal/SampleInterpolation.h"

using namespace Kestal;

TEST(Geometry, NormalsSurviveCompression) {
  EXPECT_EQ(CompressedNormal(Dir(0, 0, 1)), CompressedNormal());
  for (float z : {-1.0f, -0.999f, -0.3f, -0.0f, 0.0f, 0.5f, 1.0f})
    for (float angle = 0; angle < 6.3f; angle += 0.3f) {
      float radius = std::sqrt(1 - z * z);
      Dir given(radius * std::cos(angle), radius * std::sin(angle), z);
      EXPECT_LT(getLength(CompressedNormal(given).toDir() - given), 1e-5f) << z << " " << angle;
    }
}

TEST(Geometry, EveryDirectionCanBeNormalized) {
  float inf = std::numeric_limits<float>::infinity();
  struct Case {
    Dir given, expected;
  };
  // Zero and NaN fall back to +x. The square of 3e30 overflows a float, so that case fails if the
  // length is taken without scaling first. The last vector has to come back as it is: exact unit
  // length would be 1e-5 away, ten times the tolerance.
  for (Case const& c : {Case{{3, 0, 4}, {0.6f, 0, 0.8f}},
                        {{0, 0, 0}, {1, 0, 0}},
                        {{0, 3e30f, 0}, {0, 1, 0}},
                        {{5, -inf, 0}, {0, 1, 0}},
                        {{NAN, 0, 2}, {1, 0, 0}},
                        {{1.00001f, 0, 0}, {1.00001f, 0, 0}}})
    EXPECT_LT(getLength(getNormalized(c.given) - c.expected), 1e-6f) << c.given.x << " " << c.given.y;
}

TEST(Geometry, MatricesInvert) {
  AffineTm tm{{{2, 1, 0, 5}, {0, 3, 1, -7}, {1, 0, 4, 9}}};
  Pos point(1, 2, 3), back = (tm.inverse() * tm).transformPoint(point);
  EXPECT_LT(getLength(back - point), 1e-5f);
  // By rows: 2*1 + 1*2 + 5 = 9, 3*2 + 1*3 - 7 = 2 and 1*1 + 4*3 + 9 = 22. A direction leaves out
  // the last column.
  EXPECT_EQ(tm.transformPoint(point), Pos(9, 2, 22));
  EXPECT_EQ(tm.transformDir(Dir(1, 0, 0)), Dir(2, 0, 1));
  // The row of zeros makes this matrix singular; its inverse sends points to the default position
  // instead of to infinity.
  AffineTm flat{{{1, 0, 0, 5}, {0, 0, 0, 0}, {0, 0, 1, 0}}};
  EXPECT_EQ(flat.inverse().transformPoint(point), Pos());
}

TEST(Color, HsvBothWays) {
  // Blue at 3 shows that values above 1 are not clamped, grey has no hue of its own, and the last
  // colour has its hue just below 360, where the red sector wraps.
  for (Rgb color : {Rgb(1, 0, 0), Rgb(0.2f, 0.4f, 0.1f), Rgb(0, 0.1f, 3), Rgb(0.5f, 0.5f, 0.5f), Rgb(0.9f, 0, 0.4f)}) {
    Rgb back = toRgb(toHsv(color));
    EXPECT_NEAR(back.r, color.r, 1e-5f);
    EXPECT_NEAR(back.g, color.g, 1e-5f);
    EXPECT_NEAR(back.b, color.b, 1e-5f);
  }
  EXPECT_FLOAT_EQ(toHsv(Rgb(0, 0, 1)).h, 240);
}

TEST(Color, BlackbodiesFollowThePlanckianLocus) {
  struct Case {
    float kelvin, x, y;  // chromaticity
  };
  for (Case const& c : {Case{2000, 0.5267f, 0.4133f}, {6500, 0.3135f, 0.3237f}, {15000, 0.2637f, 0.2673f}}) {
    Pos xyz = blackbodyColor(c.kelvin);
    float sum = xyz.x + xyz.y + xyz.z;
    EXPECT_FLOAT_EQ(xyz.y, 1);
    EXPECT_NEAR(xyz.x / sum, c.x, 0.005f) << c.kelvin;
    EXPECT_NEAR(xyz.y / sum, c.y, 0.005f) << c.kelvin;
  }
  EXPECT_EQ(blackbodyColor(0), Pos());
  // At 1 K the exponent in Planck's law is in the tens of thousands for visible light, so the
  // spectrum underflows, and scaling it to y = 1 must not divide zero by zero.
  EXPECT_TRUE(std::isfinite(blackbodyColor(1).x));
}

TEST(Curve, PassesThroughItsPointsAndHoldsTheEnds) {
  Stack<Vector2> points{{0, 0}, {0.5f, 0.8f}, {1, 1}};
  Stack<StaticArray<Vector2, 2>> tangents;
  for (Vector2 const& p : points) tangents.push_back({Vector2(p.x - 0.2f, p.y), Vector2(p.x + 0.2f, p.y)});
  for (Curve const& curve : {Curve(points, Curve::Interpolation::Linear), Curve(points, Curve::Interpolation::Smooth),
                             Curve(points, tangents, Curve::Interpolation::Bezier)}) {
    for (Vector2 const& p : points) EXPECT_NEAR(curve(p.x), p.y, 1e-5f);
    EXPECT_EQ(curve(-1), 0);
    EXPECT_EQ(curve(2), 1);
    for (float x = 0; x < 1; x += 0.01f) EXPECT_LE(curve(x), curve(x + 0.01f) + 1e-6f) << x;
  }
  EXPECT_EQ(Curve()(0.3f), 0.3f);
  constexpr float NO_NUMBER = std::numeric_limits<float>::quiet_NaN();
  // The second x is out of order or no number. As every y is 1, the answer has to be 1, and a NaN
  // result would fail because it equals nothing.
  for (float middle : {2.f, -2.f, NO_NUMBER})  // a damaged one stays among its points, too
    EXPECT_EQ(Curve(Stack<Vector2>{{0, 1}, {middle, 1}, {0.2f, 1}, {1, 1}}, Curve::Interpolation::Linear)(0.5f), 1);
  StaticArray<Curve, 4, CurveChannel> channels;
  channels[CurveChannel::All] = Curve(Stack<Vector2>{{0, 0}, {1, 2}}, Curve::Interpolation::Linear);
  channels[CurveChannel::Green] = Curve(Stack<Vector2>{{0, 0.5f}}, Curve::Interpolation::Linear);
  // The channel's own curve comes first, then All, which doubles. Green goes 0.9 to 0.5 to 1; the
  // other order would end at 0.5. Red and blue have default curves, which change nothing.
  EXPECT_EQ(ColorCurve(channels)(Rgb(0.25f, 0.9f, 1)), Rgb(0.5f, 1, 2));
}

TEST(Curve, KeepsItsTangentsInAList) {
  Stack<Vector2> const points{{0, 0}, {0.5f, 0.8f}, {1, 1}};
  Stack<StaticArray<Vector2, 2>> const tangents{
      {{{0, 0}, {0.3f, 0}}}, {{{0.4f, 0.8f}, {0.6f, 0.8f}}}, {{{0.9f, 1}, {1.2f, 1}}}};
  constexpr auto BEZIER = Curve::Interpolation::Bezier;
  Curve const bent(points, tangents, BEZIER), straight(points, BEZIER);
  EXPECT_EQ(Curve::fromList(bent.toList(), BEZIER), bent);
  EXPECT_EQ(Curve::fromList(straight.toList(), BEZIER), straight);
  // Without tangents the list is just the points. Both calls of fromList pass the same
  // interpolation, so the list itself has to show which form it has.
  EXPECT_EQ(straight.toList(), points);
}

TEST(ColorGradient, BlendsBetweenSortedPoints) {
  ColorGradient gradient;
  EXPECT_EQ(gradient.getColorAt(0.5f), Hsv());
  gradient.points = {{Hsv{100, 1, 1}, 0.8f}, {Hsv{0, 0, 1}, 0.4f}};
  gradient.sort();
  EXPECT_EQ(gradient.getColorAt(0), (Hsv{0, 0, 1}));
  EXPECT_NEAR(gradient.getColorAt(0.6f).h, 50, 1e-4f);
  EXPECT_EQ(gradient.getColorAt(1), (Hsv{100, 1, 1}));
}

TEST(SampleInterpolation, Modes) {
  constexpr int NONE = -99;
  struct Case {
    float subSample;
    int mode, first, second;
    float amount;
  };
  // There are 4 samples, 0 to 3. Mode 0 clamps to the ends. Mode 1 rejects what lies outside, and
  // 3.5 would need a sample 4. Mode 2 repeats: -0.25 becomes 3.75, between 3 and 0. Mode 3 mirrors
  // without doubling the end samples, with a period of 6: 4 becomes 2, and 6.5 becomes 0.5.
  for (Case const& c : {Case{1.25f, 0, 1, 2, 0.25f},
                        {-2, 0, 0, NONE, 0},
                        {9, 0, 3, NONE, 0},
                        {3, 1, 3, NONE, 0},
                        {3.5f, 1, NONE, NONE, 0},
                        {3.5f, 2, 3, 0, 0.5f},
                        {-0.25f, 2, 3, 0, 0.75f},
                        {9, 2, 1, NONE, 0},
                        {4, 3, 2, NONE, 0},
                        {6.5f, 3, 0, 1, 0.5f},
                        {-1.5f, 3, 1, 2, 0.5f},
                        {NAN, 0, NONE, NONE, 0}}) {
    SampleInterpolation value = SampleInterpolation::calculate(c.subSample, 4, c.mode);
    SCOPED_TRACE(testing::Message() << c.subSample << " in mode " << c.mode);
    EXPECT_EQ(value.isValid() ? value.firstSample() : NONE, c.first);
    EXPECT_EQ(value.secondSample().value_or(NONE), c.second);
    EXPECT_NEAR(value.amount(), c.amount, 1e-5f);
  }
  SampleInterpolation belowZero = SampleInterpolation(0).shifted(-1);
  EXPECT_TRUE(belowZero.isValid());
  EXPECT_EQ(belowZero.floatValue(), -1);
  EXPECT_FALSE(SampleInterpolation::calculate(0, 0, 2).isValid());
}

TEST(ExcludedNodes, FindNodesOfAnyType) {
  int node = 0, other = 0;
  float typed = 0;
  ExcludedNodes excluded;
  EXPECT_TRUE(excluded.accepts(&node));
  excluded.insert(OpaqueHandle(&node));
  excluded.insert(OpaqueHandle(&typed, 0));
  EXPECT_TRUE(excluded.contains(&node) && excluded.contains(&typed) && !excluded.contains(&other));
  // The same list now names the nodes to accept instead of those to refuse.
  excluded.inclusive = true;
  EXPECT_TRUE(excluded.accepts(&node) && !excluded.accepts(&other));
}
