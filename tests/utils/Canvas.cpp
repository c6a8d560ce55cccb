/*
 * Draws with C4DCanvas into a small GeClipMap and reads single pixels back to compare them. draw()
 * makes a new canvas with a red pen and a green background for each picture, and that canvas is
 * gone before at() reads the map. Curves are also compared with the functions that measure the
 * distance to them.
 */
#include <gtest/gtest.h>

#include "cinema/GeUserArea.h"
#include "utils/C4DCanvas.h"

using namespace Kestal;
using namespace Kestal::Nubrix;

namespace {

class Canvas : public testing::Test {
 protected:
  static constexpr int SIZE = 40;
  // The map is allocated with the fixture, so each test has its own and gives it back here.
  ~Canvas() override { GeClipMap::Free(map); }
  // On black
  template<class F> void draw(F const& shapes) {
    C4DCanvas canvas(*map, SIZE, SIZE);
    canvas.setColor(RgbBytes(200, 0, 0));
    canvas.setBackgroundColor(RgbBytes(0, 200, 0));
    shapes(canvas);
  }
  RgbBytes at(int x, int y) const {
    Int32 r, g, b, a;
    map->ReadPixel(x, y, r, g, b, a);
    return RgbBytes(uint8_t(r), uint8_t(g), uint8_t(b));
  }
  GeClipMap* map = GeClipMap::Alloc();
  static constexpr RgbBytes NOTHING{}, PEN{200, 0, 0}, FILLED{0, 200, 0};
};

TEST_F(Canvas, OutlinesEncloseWhatIsFilled) {
  C4DCanvas::RoundedRectangleParams round;
  for (int& radius : round.radii) radius = 8;
  using Draw = void (*)(C4DCanvas&, C4DCanvas::RoundedRectangleParams const&);
  Draw const shapes[] = {
      [](C4DCanvas& c, auto&) {
        c.drawRectangle({10, 10}, {29, 29});
      },
      [](C4DCanvas& c, auto& params) {
        // The corners are given in reverse order and must yield the same shape.
        c.drawRoundedRectangle({29, 29}, {10, 10}, params);
      },
      [](C4DCanvas& c, auto&) {
        c.drawCircle({10, 10}, {29, 29});
      },
  };
  for (int i = 0; i < int(std::size(shapes)); ++i)
    for (bool const isFilled : {true, false}) {
      draw([&](C4DCanvas& canvas) {
        canvas.setPenWidth(2);
        if (!isFilled) canvas.disableBackgroundColor();
        shapes[i](canvas, round);
      });
      EXPECT_EQ(at(20, 20), isFilled ? FILLED : NOTHING) << i;
      EXPECT_EQ(at(20, 10), PEN) << i;
      EXPECT_EQ(at(29, 20), PEN) << i;
      // Three pixels above the edge, out of reach of a pen two pixels wide.
      EXPECT_EQ(at(20, 7), NOTHING) << i;
      // Only the plain rectangle, shape 0, paints its corner; the two others are round there.
      EXPECT_EQ(at(9, 9) == NOTHING, i > 0) << i;  // corners
    }
}

TEST_F(Canvas, SeeThroughShapesHaveNoSeams) {
  C4DCanvas::RoundedRectangleParams round;
  for (int& radius : round.radii) radius = 8;
  round.borders[C4DCanvas::Left] = {{0, 200, 0, 128}, 3};
  round.borders[C4DCanvas::Top] = {{0, 200, 0, 128}, 5};
  draw([&](C4DCanvas& canvas) {
    canvas.disablePen();
    canvas.setBackgroundColor(RgbaBytes{0, 200, 0, 128});
    canvas.drawRoundedRectangle({2, 2}, {37, 37}, round);
  });
  // 200 * 128 / 255 is 100. Where two parts overlapped, a second layer would give about 150, and a
  // gap would leave 0.
  for (int y = 5; y < 35; ++y)
    for (int x = 5; x < 35; ++x) ASSERT_EQ(at(x, y), RgbBytes(0, 100, 0)) << x << " " << y;
}

TEST_F(Canvas, CurvesAreFoundWhereTheyAreDrawn) {
  // The inner points lie outside the canvas on both sides, so the curve bends strongly.
  Vector2 const points[] = {{3, 5}, {60, 8}, {-20, 30}, {36, 34}};
  draw([&](C4DCanvas& canvas) { canvas.drawBezier(points[0], points[1], points[2], points[3]); });
  int found = 0;
  for (int y = 0; y < SIZE; ++y)
    for (int x = 0; x < SIZE; ++x) {
      Vector2 const pixel{float(x), float(y)};
      auto const hit = C4DCanvas::checkBezierSelection(pixel, points[0], points[1], points[2], points[3], 2);
      // Looks at strongly red pixels only, since the soft edge of the line may lie outside the
      // tolerance of 2.
      if (at(x, y).r > 150) {
        EXPECT_TRUE(hit) << x << " " << y;
        ++found;
      }
      bool const isFar = C4DCanvas::pointToBezierDistance(pixel, points[0], points[1], points[2], points[3], 0.1f) > 3;
      EXPECT_TRUE(!isFar || at(x, y) == NOTHING) << x << " " << y;
    }
  // Makes sure that a curve was drawn at all, or else the checks above would prove little.
  EXPECT_GT(found, 30);
}

TEST_F(Canvas, AlmostStraightCurvesHaveNoGaps) {
  // With growing reach the inner points pass each other, up to x = 82 and x = -44, so the curve
  // folds back on itself while staying nearly flat.
  for (int reach = 0; reach <= 2 * SIZE; ++reach)
    for (int drop = -4; drop <= 4; ++drop) {
      float const end = 20.f + drop;
      draw([&](C4DCanvas& c) { c.drawBezier({2, 20}, {2.f + reach, 20}, {36.f - reach, end}, Vector2(36, end)); });
      for (int x = 2; x <= 36; ++x) {
        int brightest = 0;
        // The line may be spread over several rows, so the brightest pixel of the column decides.
        for (int y = 10; y < 30; ++y) brightest = std::max(brightest, int(at(x, y).r));
        ASSERT_GT(brightest, 40) << "column " << x << ", reach " << reach << ", drop " << drop;
      }
    }
}

TEST_F(Canvas, KeepsPixelsOfAMapThatGrows) {
  draw([](C4DCanvas& canvas) { canvas.drawRectangle({0, 0}, {5, 5}); });
  // The circle lies apart from the rectangle, so the pixel read at (3, 3) can only come from the
  // first picture.
  C4DCanvas(*map, SIZE + 10, SIZE, C4DCanvas::InitializationFlag::KeepPixels).drawCircle({20, 20}, {30, 30});
  EXPECT_EQ(map->Width(), SIZE + 10);
  EXPECT_EQ(at(3, 3), FILLED);
  GeUserArea area;
  // 2^30 by 2^30 pixels are far beyond 32 bits, and the canvas has to report that it could not be
  // set up.
  EXPECT_FALSE(C4DCanvas(area, 0, 0, 1 << 30, 1 << 30).isInitialized());
}

}
