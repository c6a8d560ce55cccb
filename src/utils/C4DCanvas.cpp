/*
 * Draws lines, curves, boxes, circles, grids, text and images into a GeClipMap, and measures how
 * far a point is from a Bezier curve. A constructor opens the map, the drawing methods do nothing
 * without one, and finishDrawing closes it and shows it in the user area if there is one, so it
 * has to come last. Pen, background and flags are kept between calls. Lines and curves set their
 * pixels through a Plot from setupPlotting; round shapes go through RoundPainter, which mixes fill
 * and outline in each pixel.
 */
#include "utils/C4DCanvas.h"

#include <cmath>
#include <set>

#include "cinema/BaseBitmap.h"
#include "cinema/GeUserArea.h"
#include "cinema/GuiColors.h"

namespace Kestal::Nubrix {

namespace {

// Rounds, then clamps: 0.5 gives 128, and 1.2 gives 306 and so 255.
uint8_t toByte(double part) { return uint8_t(std::clamp(int(part * 255 + 0.5), 0, 255)); }
RgbaBytes withAlpha(RgbBytes c, int alpha) { return {c.r, c.g, c.b, uint8_t(std::clamp(alpha, 0, 255))}; }
RgbaBytes withAlpha(RgbaBytes c, int alpha) { return {c.r, c.g, c.b, uint8_t(std::clamp(alpha, 0, 255))}; }

// False: nothing would be visible.
bool useColor(GeClipMap& map, RgbaBytes c) {
  map.UseMode(c.a != 255, 255);
  map.UseColor(c.r, c.g, c.b, c.a);
  // Mode and colour are set on the map even when the answer is false; the caller only saves the
  // drawing.
  return c.a != 0;
}
void fill(GeClipMap& map, RgbaBytes c, Pixel topLeft, Pixel bottomRight) {
  if (useColor(map, c)) map.FillBox(topLeft.x, topLeft.y, bottomRight.x, bottomRight.y);
}

// Puts the corners in order.
struct Box {
  // Both corners belong to the box: (5, 9) and (2, 3) make columns 2 to 5 and rows 3 to 9, which
  // is 4 by 7 pixels.
  Box(Pixel a, Pixel b)
      : x0(std::min(a.x, b.x)), y0(std::min(a.y, b.y)), x1(std::max(a.x, b.x)), y1(std::max(a.y, b.y)) {}
  Pixel topLeft() const { return {x0, y0}; }
  Pixel bottomRight() const { return {x1, y1}; }
  // The constructor orders the corners, so a box can become empty only when its edges are moved
  // later, as drawRoundedRectangle does with rest.
  bool isEmpty() const { return x0 > x1 || y0 > y1; }
  bool contains(int x, int y) const { return x >= x0 && x <= x1 && y >= y0 && y <= y1; }
  int x0, y0, x1, y1;
};

// What the pen leaves on an outline: whole pixels on both sides of it, and a fainter one further out.
struct Outline {
  // Of the whole pixels the larger half goes inside, and the part after the point becomes the
  // alpha of one more pixel outside. A width of 3.5 with an opaque pen gives outside 1, inside 2
  // and fraction 127; a width of 0.5 leaves only the faint pixel.
  Outline(float width, RgbaBytes pen) : color(pen) {
    if (width < 0.1f || pen.a == 0) return;
    outside = int(width) / 2;
    inside = (int(width) + 1) / 2;
    fraction = int((width - std::trunc(width)) * pen.a);
  }
  RgbaBytes color;
  int outside = 0, inside = 0;
  int fraction = 0;  // alpha of the outermost pixel
  int getReach() const { return outside + (fraction ? 1 : 0); }
};

// Round shapes: each pixel gets its shares of the inside and of the outline at once, so that nothing shines through
// where they meet.
class RoundPainter {
 public:
  RoundPainter(GeClipMap& map, Outline const& outline, bool isSmooth)
      : mMap(map), mOutline(outline), mIsSmooth(isSmooth) {}

  // The part of a disc that lies in a box. The centre is a place between pixels.
  template<class F> void paint(Vector2 centre, float radius, Box const& box, F const& colorAt) const {
    mMap.UseMode(true, 255);
    // Clipped to the map, so a shape far larger than the map costs no more than the map has
    // pixels.
    int const right = std::min(box.x1, mMap.Width() - 1), bottom = std::min(box.y1, mMap.Height() - 1);
    // Depth is measured at the middle of a pixel, hence the halves. With centre (4, 4) and radius
    // 4, pixel (0, 3) is about 3.54 away and has a depth of about 0.46.
    for (int y = std::max(box.y0, 0); y <= bottom; ++y)
      for (int x = std::max(box.x0, 0); x <= right; ++x)
        put(x, y, radius - std::hypot(x + 0.5f - centre.x, y + 0.5f - centre.y), colorAt(x, y));
  }

 private:
  // depth: below the outline
  void put(int x, int y, float depth, RgbaBytes background) const {
    // Coverage by three discs, each reaching further out: up to the inner edge of the outline, up
    // to its outer edge, and one pixel beyond. The differences are the shares of the outline and
    // of its faint rim. Without a fraction, faint equals whole and the rim drops out.
    float const inside = getCoverage(depth - mOutline.inside), whole = getCoverage(depth + mOutline.outside);
    float const faint = mOutline.fraction ? getCoverage(depth + mOutline.outside + 1) : whole;
    // With opaque colours, inside 0.25 and whole 1, back is 63.75 and pen 191.25: an opaque pixel
    // that is one quarter background.
    float const back = inside * background.a;
    float const pen = (whole - inside) * mOutline.color.a + (faint - whole) * mOutline.fraction;
    float const sum = back + pen;
    // Such a pixel would round to alpha 0. Leaving here also keeps mix from dividing by zero.
    if (sum < 0.5f) return;
    auto const mix = [&](int behind, int drawn) { return int((behind * back + drawn * pen) / sum + 0.5f); };
    mMap.PutPixel(x, y, mix(background.r, mOutline.color.r), mix(background.g, mOutline.color.g),
                  mix(background.b, mOutline.color.b), int(sum + 0.5f));
  }
  // A smooth edge fades over one pixel, half of it on either side: depth 0 gives 0.5, and from
  // depth 0.5 on it is 1. A hard edge knows only 0 and 1.
  float getCoverage(float depth) const { return mIsSmooth ? std::clamp(depth + 0.5f, 0.f, 1.f) : depth >= 0; }

  GeClipMap& mMap;
  // Only a reference: the outline has to live as long as the painter.
  Outline const& mOutline;
  bool const mIsSmooth;
};

// --- curves (A. Zingl, A Rasterizing Algorithm for Drawing Curves, 2012) ---

template<class Plot> void plotLineWidth(Plot& plot, int x0, int y0, int x1, int y1, float width) {
  // Steps along the line pixel by pixel. error, divided by length, tells how far a pixel is off
  // the ideal line. Each round plots the pixel on the path and then its neighbours to the side,
  // and may step in x, in y or in both.
  int const dx = std::abs(x1 - x0), dy = std::abs(y1 - y0), sx = x0 < x1 ? 1 : -1, sy = y0 < y1 ? 1 : -1;
  // A line from a point to itself gets length 1, so that coverage doesn't divide by zero. With
  // width 1, half is 1: coverage falls from 255 on the line to 0 one pixel beside it. With width 3
  // the middle stays full and fading ends two pixels away.
  float const length = dx + dy == 0 ? 1 : std::hypot(float(dx), float(dy)), half = (width + 1) / 2;
  auto const coverage = [&](int error) { return std::min(255, int(255 * (half - float(std::abs(error)) / length))); };
  for (int error = dx - dy;;) {
    plot(x0, y0, coverage(error - dx + dy));
    int const former = error, formerX = x0;
    if (2 * former >= -dx) {
      int y = y0;
      // Widens the line until coverage would reach nothing. The sides are plotted before the test
      // for the end, so the last pixel gets them as well.
      for (int e = former + dy; float(e) < length * half && (y != y1 || dx > dy); e += dx)
        plot(x0, y += sy, coverage(e));
      if (x0 == x1) return;
      error -= dy;
      x0 += sx;
    }
    if (2 * former <= dy) {
      int x = formerX;
      for (int e = dx - former; float(e) < length * half && (x != x1 || dx < dy); e += dy)
        plot(x += sx, y0, coverage(e));
      if (y0 == y1) return;
      error += dx;
      y0 += sy;
    }
  }
}

// A piece that runs in one direction only.
template<class Plot> void plotQuadraticBezierSegment(Plot& plot, int x0, int y0, int x1, int y1, int x2, int y2) {
  // Needs a piece that turns back neither in x nor in y; plotQuadraticBezier cuts the curve for
  // that. curvature is the cross product of the two legs from the control point, so 0 means that
  // the three points lie on one line.
  double sx = x2 - x1, sy = y2 - y1, xx = x0 - x1, yy = y0 - y1, curvature = xx * sy - yy * sx;
  if (sx * sx + sy * sy > xx * xx + yy * yy) {  // the longer part first
    std::swap(x0, x2);
    std::swap(y0, y2);
    // Exchanging the ends turns the sign of the cross product. The legs themselves needn't be
    // exchanged, because from here on only their sums are used.
    curvature = -curvature;
  }
  // Where the curve bends by less than half a pixel, its steps would leave gaps.
  if (std::abs(curvature) <= std::hypot(x2 - x0, y2 - y0)) curvature = 0;
  if (curvature != 0) {
    int const stepX = x0 < x2 ? 1 : -1, stepY = y0 < y2 ? 1 : -1;
    xx = (xx + sx) * stepX;
    yy = (yy + sy) * stepY;
    double xy = 2 * xx * yy;
    xx *= xx;
    yy *= yy;
    // Turns all signs together so that curvature times both steps is positive. The loop then has
    // to deal with one way of bending only.
    if (curvature * stepX * stepY < 0) {
      xx = -xx;
      yy = -yy;
      xy = -xy;
      curvature = -curvature;
    }
    // How much error changes with a step in x and in y. The loop keeps both up to date by adding
    // xx, yy and xy, so no step has to evaluate the curve anew.
    double dx = 4.0 * stepY * (x1 - x0) * curvature + xx - xy, dy = 4.0 * stepX * (y0 - y1) * curvature + yy - xy;
    xx += xx;
    yy += yy;
    double error = dx + dy + xy;
    do {
      double const least = std::min(dx + xy, -xy - dy), most = std::max(dx + xy, -xy - dy);
      // Close to the hypotenuse of least and most, without a root: 3 and 4 give 4 + 72 / 73, about
      // 4.99. Dividing an error by it gives a distance in pixels, and fading turns that into
      // coverage.
      double const distance = most + 2 * most * least * least / (4 * most * most + least * least);
      double const fading = 255 / distance;
      auto const coverage = [&](double e) { return 255 - int(std::abs(e) * fading); };
      plot(x0, y0, coverage(error - dx - dy - xy));
      if (x0 == x2 || y0 == y2) break;
      // Kept from before the step: moving in x changes x0 and error, but the second neighbour and
      // the decision to go down belong to the pixel just plotted.
      int const formerX = x0;
      double const beside = dx - error;
      bool const goesDown = 2 * error + dy < 0;
      if (2 * error + dx > 0) {
        if (error - dy < distance) plot(x0, y0 + stepY, coverage(error - dy));
        x0 += stepX;
        dx -= xy;
        error += dy += yy;
      }
      if (goesDown) {
        if (beside < distance) plot(formerX + stepX, y0, coverage(beside));
        y0 += stepY;
        dy -= xy;
        error += dx += xx;
      }
    } while (dy < dx);
  }
  // Draws the whole piece when it is nearly straight, or the rest of it when the loop stopped at
  // the last column or row before reaching the end.
  if (x0 != x2 || y0 != y2 || curvature == 0) plotLineWidth(plot, x0, y0, x2, y2, 1);
}

// Cut where it turns back.
template<class Plot> void plotQuadraticBezier(Plot& plot, int x0, int y0, int x1, int y1, int x2, int y2) {
  // Rounds down after adding a half, which treats coordinates on both sides of zero alike; a plain
  // cast would cut towards zero.
  auto const round = [](double value) { return int(std::floor(value + 0.5)); };
  // True when b lies beyond both a and c: 0, 10, 4 turns back, and 0, 4, 10 does not.
  auto const turns = [](int a, int b, int c) { return double(a - b) * (c - b) > 0; };
  if (turns(x0, x1, x2)) {
    double const bend = x0 - 2.0 * x1 + x2;
    // When the curve turns in both directions, the turn in x has to come first, because the piece
    // before it is drawn at once and only the rest is tested for a turn in y. Exchanging the ends
    // brings it to the front.
    if (turns(y0, y1, y2) && std::abs((y0 - 2.0 * y1 + y2) / bend * (x0 - x1)) > std::abs(y0 - y1)) {
      std::swap(x0, x2);
      std::swap(y0, y2);
    }
    // t is where the slope in x vanishes, and cut is the place there. For x values 0, 10, 4 bend
    // is -16, t is 0.625 and cut is 6.25.
    double const t = (x0 - x1) / bend, cut = (double(x0) * x2 - double(x1) * x1) * t / (x0 - x1);
    int const x = round(cut), y = round((1 - t) * ((1 - t) * y0 + 2 * t * y1) + t * t * y2);
    // At the cut the curve runs straight up or down, so the control point of the piece has the x
    // of the cut; its y lies on the line from the start to the old control point.
    plotQuadraticBezierSegment(plot, x0, y0, x, round((y1 - y0) * (cut - x0) / (x1 - x0) + y0), x, y);
    // The old x1 is still needed here, so y1 is replaced first and x1 after it. The points then
    // describe the rest of the curve.
    y1 = round((y1 - y2) * (cut - x2) / (x1 - x2) + y2);
    x0 = x1 = x;
    y0 = y;
  }
  // The same for y, on what the first cut has left, with the roles of x and y exchanged.
  if (turns(y0, y1, y2)) {
    double const t = (y0 - y1) / (y0 - 2.0 * y1 + y2), cut = (double(y0) * y2 - double(y1) * y1) * t / (y0 - y1);
    int const y = round(cut), x = round((1 - t) * ((1 - t) * x0 + 2 * t * x1) + t * t * x2);
    plotQuadraticBezierSegment(plot, x0, y0, round((x1 - x0) * (cut - y0) / (y1 - y0) + x0), y, x, y);
    x1 = round((x1 - x2) * (cut - y2) / (y1 - y2) + x2);
    y0 = y1 = y;
    x0 = x;
  }
  plotQuadraticBezierSegment(plot, x0, y0, x1, y1, x2, y2);
}

// Adds the roots between 0 and 1; returns how many there are in all.
int solveQuadraticPolynomial01(std::set<float>& roots, float a, float b, float c) {
  constexpr float TINY = 1e-5f;
  auto const add = [&](float t) {
    // Roots at 0 and 1 are left out, since the callers treat the ends of the curve as limits
    // anyway.
    if (t > 0 && t < 1) roots.insert(t);
  };
  // Without a square term the equation is linear, and dividing by a would blow up. If b vanishes
  // too it counts as having no root.
  if (std::abs(a) < TINY) {
    if (std::abs(b) < TINY) return 0;
    add(-c / b);
    return 1;
  }
  float const discriminant = b * b - 4 * a * c;
  if (std::abs(discriminant) < TINY) {
    add(-b / (2 * a));
    return 1;
  }
  if (discriminant < 0) return 0;
  float const root = std::sqrt(discriminant);
  add((-b - root) / (2 * a));
  add((root - b) / (2 * a));
  return 2;
}

Vector2 operator+(Vector2 a, Vector2 b) { return {a.x + b.x, a.y + b.y}; }
Vector2 operator-(Vector2 a, Vector2 b) { return {a.x - b.x, a.y - b.y}; }
Vector2 operator*(Vector2 a, float f) { return {a.x * f, a.y * f}; }
float dot(Vector2 a, Vector2 b) { return a.x * b.x + a.y * b.y; }

// a t^3 + b t^2 + c t + start
struct Cubic {
  // The factors come from the four control points; at 1 their sum gives p3 again, at 0 only start
  // is left.
  Cubic(Vector2 p0, Vector2 p1, Vector2 p2, Vector2 p3)
      : a(p3 - p2 * 3 + p1 * 3 - p0), b(p2 * 3 - p1 * 6 + p0 * 3), c(p1 * 3 - p0 * 3), start(p0) {}
  Vector2 at(float t) const { return ((a * t + b) * t + c) * t + start; }
  Vector2 slopeAt(float t) const { return (a * (3 * t) + b * 2) * t + c; }
  Vector2 a, b, c, start;
};

}

// --- lifetime ---

C4DCanvas::C4DCanvas(GeUserArea& area, int x1, int y1, int x2, int y2)
    : mMap(GeClipMap::Alloc()), mOwnsMap(true), mArea(&area), mPosition(x1, y1) {
  GeClipMap::GetDefaultFont(0, mFont);
  // The last column and row belong to the area, hence the 1: from 10 to 19 the map is 10 pixels
  // wide.
  if (mMap->Create(x2 - x1 + 1, y2 - y1 + 1, 32))
    mMap->Begin();
  else
    GeClipMap::Free(mMap);
}

C4DCanvas::C4DCanvas(GeClipMap& map, Flags<InitializationFlag> flags)
    : C4DCanvas(map, map.Width(), map.Height(), flags) {}

C4DCanvas::C4DCanvas(GeClipMap& map, int width, int height, Flags<InitializationFlag> flags) {
  GeClipMap::GetDefaultFont(0, mFont);
  if (width <= 0 || height <= 0) return;
  bool const keeps = flags.has(InitializationFlag::KeepPixels);
  if (!keeps) {
    if (!map.Create(width, height, 32)) return;
  } else if (map.Width() != width || map.Height() != height) {
    // Create makes new pixels, so the former ones have to be copied before it and put back at the
    // top left after it.
    GeClipMap* former = GeClipMap::Alloc();
    bool const isKept = map.Bitmap() && former->Create(map.Bitmap());
    bool const isMade = map.Create(width, height, isKept ? 24 : 32);
    if (isMade && isKept) map.PutMap(0, 0, *former, 0, 0, former->Width() - 1, former->Height() - 1, 0);
    GeClipMap::Free(former);
    if (!isMade) return;
  }
  // Set only when the map has the wanted size. It still belongs to the caller, and finishDrawing
  // does not free it.
  mMap = &map;
  mMap->Begin();
}

void C4DCanvas::finishDrawing() {
  if (!mMap) return;
  mMap->End();
  int const width = mMap->Width(), height = mMap->Height();
  // Between End and Free: the drawing has to be closed first, and the bitmap belongs to the map
  // that is freed next. As mMap is null afterwards, a second call does nothing.
  if (mArea) mArea->PutBitmap(mMap->Bitmap(), mPosition.x, mPosition.y, width, height, 0, 0, width, height, 0);
  if (mOwnsMap) GeClipMap::Free(mMap);
  mMap = nullptr;
}

// --- colours ---

void C4DCanvas::setColor(Vector const& c, double alpha) {
  mColor = {toByte(c.x), toByte(c.y), toByte(c.z), toByte(alpha)};
}
void C4DCanvas::setColor(RgbBytes const& c) { mColor = withAlpha(c, 255); }
void C4DCanvas::setColor(RgbaBytes const& c) { mColor = c; }
// The colour is looked up now. If the interface colours change later, the canvas keeps the bytes
// it has.
void C4DCanvas::setColor(int guiColor, double opacity) { mColor = withAlpha(resolveColor(guiColor), toByte(opacity)); }
void C4DCanvas::setBackgroundColor(Vector const& c, double alpha) {
  mBackground = {toByte(c.x), toByte(c.y), toByte(c.z), toByte(alpha)};
}
void C4DCanvas::setBackgroundColor(RgbBytes const& c) { mBackground = withAlpha(c, 255); }
void C4DCanvas::setBackgroundColor(RgbaBytes const& c) { mBackground = c; }
void C4DCanvas::setBackgroundColor(int guiColor, double opacity) {
  mBackground = withAlpha(resolveColor(guiColor), toByte(opacity));
}

RgbBytes C4DCanvas::resolveColor(int guiColor) {
  Vector const c = GetGuiColor(guiColor);
  return {toByte(c.x), toByte(c.y), toByte(c.z)};
}
Vector C4DCanvas::resolveC4DColor(int guiColor) {
  Vector const c = GetGuiColor(guiColor);
  return {std::clamp(c.x, 0.0, 1.0), std::clamp(c.y, 0.0, 1.0), std::clamp(c.z, 0.0, 1.0)};
}
RgbBytes C4DCanvas::lerpColor(RgbBytes a, RgbBytes b, float t) {
  // The fraction is cut off: 0 and 255 at 0.5 give 127. t is not clamped, so the caller has to
  // keep it between 0 and 1.
  auto const mix = [t](uint8_t from, uint8_t to) { return uint8_t(to * t + from * (1 - t)); };
  return {mix(a.r, b.r), mix(a.g, b.g), mix(a.b, b.b)};
}
RgbBytes C4DCanvas::lerpColor(RgbBytes a, int guiColor, float t) { return lerpColor(a, resolveColor(guiColor), t); }
RgbBytes C4DCanvas::lerpColor(int guiColor, RgbBytes b, float t) { return lerpColor(resolveColor(guiColor), b, t); }

// --- lines and curves ---

// Sets pixels of a line. A graph has a million of them, so this is no stored function.
class C4DCanvas::Plot {
 public:
  Plot() = default;
  Plot(GeClipMap& map, RgbaBytes color, int alpha, bool isSmooth)
      : mMap(&map), mColor(color), mAlpha(alpha), mIsSmooth(isSmooth) {}
  explicit operator bool() const { return mMap; }      // false: nothing would be visible
  void operator()(int x, int y, int coverage) const {  // 255: the pen covers the pixel
    // With smoothing, the coverage is the alpha of the pixel, and the alpha of the pen comes in
    // through the mode that setupPlotting sets. Without it, only fully covered pixels are set,
    // with the alpha of the pen.
    if (coverage >= (mIsSmooth ? 1 : 255))
      mMap->PutPixel(x, y, mColor.r, mColor.g, mColor.b, mIsSmooth ? coverage : mAlpha);
  }

 private:
  GeClipMap* mMap = nullptr;
  RgbaBytes mColor;
  int mAlpha = 0;
  bool mIsSmooth = false;
};

C4DCanvas::Plot C4DCanvas::setupPlotting() {
  // A pen thinner than a pixel draws a whole pixel more faintly: width 0.5 at alpha 255 gives 127.
  // Width 0 gives alpha 0 and so an empty Plot. Wider pens change nothing here, and curves stay
  // one pixel wide.
  int const alpha = mPenWidth < 1 ? int(mColor.a * mPenWidth) : mColor.a;
  if (!mMap || alpha <= 0) return {};
  bool const isSmooth = mFlags.has(DrawingFlag::Antialiasing);
  isSmooth ? mMap->UseMode(true, alpha) : void(useColor(*mMap, withAlpha(mColor, alpha)));
  return {*mMap, mColor, alpha, isSmooth};
}

void C4DCanvas::drawLine(Pixel from, Pixel to) {
  constexpr float THICK = 1.5f;
  if (!mMap || mPenWidth <= 0) return;
  // Thin hard lines are left to the map. For the others the width is raised to at least 1, because
  // setupPlotting has already made up for a thinner pen through alpha.
  if (mPenWidth < THICK && !mFlags.has(DrawingFlag::Antialiasing)) {
    if (useColor(*mMap, withAlpha(mColor, int(float(mColor.a) * std::min(mPenWidth, 1.f)))))
      mMap->DrawLine(from.x, from.y, to.x, to.y);
  } else if (Plot plot = setupPlotting()) {
    plotLineWidth(plot, from.x, from.y, to.x, to.y, std::max(mPenWidth, 1.f));
  }
}

void C4DCanvas::drawBezier(Pixel p0, Pixel p1, Pixel p2) {
  if (Plot plot = setupPlotting()) plotQuadraticBezier(plot, p0.x, p0.y, p1.x, p1.y, p2.x, p2.y);
}

// As quadratic curves between the places where it turns.
void C4DCanvas::drawBezier(Vector2 p0, Vector2 p1, Vector2 p2, Vector2 p3) {
  constexpr float TINY = 1e-5f;
  Plot plot = setupPlotting();
  if (!plot) return;
  Cubic const curve(p0, p1, p2, p3);
  // The set keeps the cuts in rising order and each one once, which the loop below relies on. 1
  // ends the last part, and 0.5 splits even a curve that never turns.
  std::set<float> cuts{0.5f, 1.f};
  auto const cut = [&](float a, float b, float c) {
    // 3a, 2b and c are the factors of the slope. If the slope has no zero, this coordinate doesn't
    // turn, and the curve is cut where its bending changes sides instead.
    if (solveQuadraticPolynomial01(cuts, 3 * a, 2 * b, c) != 0 || std::abs(a) < TINY) return;
    float const inflection = -b / (3 * a);
    if (inflection > 0 && inflection < 1) cuts.insert(inflection);
  };
  cut(curve.a.x, curve.b.x, curve.c.x);
  cut(curve.a.y, curve.b.y, curve.c.y);
  float from = 0;
  for (float const to : cuts) {
    float const step = to - from;
    Vector2 const start = curve.at(from), end = curve.at(to);
    // The same as (3 (q1 + q2) - q0 - q3) / 4 for the control points q of this part, written with
    // the factors of the whole curve. If a is zero the cubic is a quadratic curve already, and the
    // result is exact.
    Vector2 const control = start + curve.slopeAt(from) * (step / 2) - curve.a * (step * step * step / 4);
    // Drawn twice, a faint pixel between two parts would shine.
    Pixel const first(int(start.x), int(start.y));
    // Each part but the first leaves out its starting pixel, which is the end of the part before.
    // The comparison is exact because both come from the same place on the curve, cut to whole
    // numbers alike.
    auto plotOnce = [&](int x, int y, int coverage) {
      if (from == 0 || x != first.x || y != first.y) plot(x, y, coverage);
    };
    plotQuadraticBezier(plotOnce, first.x, first.y, int(control.x), int(control.y), int(end.x), int(end.y));
    from = to;
  }
}

void C4DCanvas::drawBezier(Pixel p0, Pixel p1, Pixel p2, Pixel p3) {
  auto const exact = [](Pixel p) { return Vector2(float(p.x), float(p.y)); };
  drawBezier(exact(p0), exact(p1), exact(p2), exact(p3));
}

// --- boxes ---

void C4DCanvas::drawRectangle(Pixel a, Pixel b) {
  if (!mMap) return;
  Box const box(a, b);
  int inside = 0;
  if (mPenWidth > 0) {
    // Width 3 leaves 1 pixel outside the edge and 2 inside. At least one is inside, so a pen
    // thinner than a pixel still draws a line, only fainter.
    int const width = int(mPenWidth), outside = width / 2;
    inside = std::max(1, (width + 1) / 2);
    RgbaBytes const pen = withAlpha(mColor, width < 1 ? int(mColor.a * mPenWidth) : mColor.a);
    // Four bars that don't overlap, or a translucent pen would be darker at the corners. Top and
    // bottom take the full width, left and right what is between them. With rows 0 to 9 and width
    // 3 the bars cover -1 to 1 and 8 to 10, and the sides 2 to 7.
    int const left = box.x0 - outside, right = box.x1 + outside, top = box.y0 + inside, bottom = box.y1 - inside;
    fill(*mMap, pen, {left, box.y0 - outside}, {right, top - 1});
    fill(*mMap, pen, {left, std::max(bottom + 1, top)}, {right, box.y1 + outside});
    fill(*mMap, pen, {left, top}, {box.x0 + inside - 1, bottom});
    fill(*mMap, pen, {std::max(box.x1 - inside + 1, box.x0 + inside), top}, {right, bottom});
  }
  fill(*mMap, mBackground, {box.x0 + inside, box.y0 + inside}, {box.x1 - inside, box.y1 - inside});
}

void C4DCanvas::drawRoundedRectangle(Pixel a, Pixel b, RoundedRectangleParams const& params) {
  if (!mMap) return;
  Box const box(a, b);
  Outline const outline(mPenWidth, mColor);
  int const reach = outline.getReach(), inset = outline.inside;

  // What lies inside: a band along each side that has one, the rest is background. The sides drawn first keep the
  // corners.
  struct Area {
    Box box;
    RgbaBytes color;
  };
  Stack<Area> areas;
  Box rest({box.x0 + inset, box.y0 + inset}, {box.x1 - inset, box.y1 - inset});
  // With two different sides given, all four come up once, the chosen ones first: 0 and 1 give 0,
  // 1, 3, 2, while 0 and 2 give 0, 2, 3, 1.
  int const first = params.first & 3, second = params.second & 3, between = (first ^ second) & 1 ? 2 : 1;
  for (int const side : {first, second, (second + between) & 3, (first + between) & 3}) {
    SideBorder const& border = params.borders[side];
    int const width = int(border.width);
    if (width < 1 || border.color.a == 0 || rest.isEmpty()) continue;
    Box band = rest;
    // Each band is cut off from rest, so areas don't overlap and later sides get shorter. Rows 0
    // to 9 with a top border of 3 give a band of rows 0 to 2 and leave 3 to 9. The limits keep a
    // wide border from leaving the rest.
    if (side == Top) rest.y0 = (band.y1 = std::min(rest.y1, rest.y0 + width - 1)) + 1;
    if (side == Bottom) rest.y1 = (band.y0 = std::max(rest.y0, rest.y1 - width + 1)) - 1;
    if (side == Left) rest.x0 = (band.x1 = std::min(rest.x1, rest.x0 + width - 1)) + 1;
    if (side == Right) rest.x1 = (band.x0 = std::max(rest.x0, rest.x1 - width + 1)) - 1;
    areas.push_back({band, border.color});
  }
  if (!rest.isEmpty()) areas.push_back({rest, mBackground});
  auto const colorAt = [&](int x, int y) {
    // The outline's edge is mixed with the area next to it.
    x = std::clamp(x, box.x0 + inset, std::max(box.x0 + inset, box.x1 - inset));
    y = std::clamp(y, box.y0 + inset, std::max(box.y0 + inset, box.y1 - inset));
    for (Area const& area : areas)
      if (area.box.contains(x, y)) return area.color;
    return RgbaBytes();
  };

  // Corners; a radius of one pixel is none.
  int radii[4];
  // Two corners on one side must not overlap. For pixels 0 to 9 largest is 4, so a radius of 20
  // becomes 5, and two corners just fill the 10 pixels.
  int const largest = std::min(box.x1 - box.x0, box.y1 - box.y0) / 2;
  for (int i = 0; i < 4; ++i) radii[i] = params.radii[i] > 1 ? std::min(params.radii[i], largest) + 1 : 0;
  RoundPainter const painter(*mMap, outline, mFlags.has(DrawingFlag::Antialiasing));
  for (int corner = 0; corner < 4; ++corner) {
    int const radius = radii[corner];
    if (radius == 0) continue;
    bool const isLeft = corner == TopLeft || corner == BottomLeft, isTop = corner == TopLeft || corner == TopRight;
    // The centre is a place between pixels, and the box ends behind its last pixel, hence the 1 on
    // the right and at the bottom. With pixels 0 to 9 and radius 5 the centres of both sides are
    // at 5.
    Pixel const centre(isLeft ? box.x0 + radius : box.x1 + 1 - radius, isTop ? box.y0 + radius : box.y1 + 1 - radius);
    Pixel const inner(isLeft ? centre.x - 1 : centre.x, isTop ? centre.y - 1 : centre.y);
    Pixel const outer(isLeft ? box.x0 - reach : box.x1 + reach, isTop ? box.y0 - reach : box.y1 + reach);
    painter.paint({float(centre.x), float(centre.y)}, float(radius), {inner, outer}, colorAt);
  }

  // All else, row by row between the corners
  RgbaBytes const faint = withAlpha(mColor, outline.fraction);
  // Fills a part but spares the corners, which the painter has done; translucent colours would
  // otherwise be laid on twice. Rows beside a corner go one at a time, and those between the upper
  // and lower corners as one block.
  auto const fillRow = [&](Box part, RgbaBytes color) {
    for (int y = part.y0; y <= part.y1;) {
      int left = 0, right = 0, last = part.y1;
      if (y < box.y0 + std::max(radii[TopLeft], radii[TopRight])) {
        last = y;
        if (y < box.y0 + radii[TopLeft]) left = radii[TopLeft];
        if (y < box.y0 + radii[TopRight]) right = radii[TopRight];
      } else if (int const low = box.y1 - std::max(radii[BottomLeft], radii[BottomRight]); y > low) {
        last = y;
        if (y > box.y1 - radii[BottomLeft]) left = radii[BottomLeft];
        if (y > box.y1 - radii[BottomRight]) right = radii[BottomRight];
      } else {
        last = std::min(last, low);
      }
      // Without a corner in this row the part keeps its own edge, which for the outline may lie
      // outside the box.
      int const from = left ? std::max(part.x0, box.x0 + left) : part.x0;
      int const to = right ? std::min(part.x1, box.x1 - right) : part.x1;
      fill(*mMap, color, {from, y}, {to, last});
      y = last + 1;
    }
  };
  for (Area const& area : areas) fillRow(area.box, area.color);
  auto const frame = [&](int outside, int inside, RgbaBytes color) {
    // inside may be negative. The faint rim is called with outside + 1 and -outside, which leaves
    // a ring one pixel wide around the rest of the outline.
    if (outside + inside <= 0) return;
    Box const outer({box.x0 - outside, box.y0 - outside}, {box.x1 + outside, box.y1 + outside});
    int const top = box.y0 + inside, bottom = box.y1 - inside;
    fillRow({outer.topLeft(), {outer.x1, top - 1}}, color);
    fillRow({{outer.x0, bottom + 1}, outer.bottomRight()}, color);
    // Box would put top and bottom in order and turn an empty strip into a filled one.
    if (top > bottom) return;
    fillRow({{outer.x0, top}, {box.x0 + inside - 1, bottom}}, color);
    fillRow({{box.x1 - inside + 1, top}, {outer.x1, bottom}}, color);
  };
  frame(outline.outside, outline.inside, mColor);
  if (outline.fraction) frame(outline.outside + 1, -outline.outside, faint);
}

// --- circles ---

void C4DCanvas::drawCircle(Pixel a, Pixel b) {
  if (!mMap) return;
  Box const box(a, b);
  // The shorter side counts, and the circle sits at the top left: a box of 10 by 6 pixels gives
  // size 6 and radius 3.
  int const size = std::min(box.x1 - box.x0, box.y1 - box.y0) + 1;
  Outline const outline(mPenWidth, mColor);
  int const reach = outline.getReach() + 1;
  float const radius = float(size) / 2;
  RoundPainter(*mMap, outline, mFlags.has(DrawingFlag::Antialiasing))
      .paint({float(box.x0) + radius, float(box.y0) + radius}, radius,
             {{box.x0 - reach, box.y0 - reach}, {box.x0 + size - 1 + reach, box.y0 + size - 1 + reach}},
             [this](int, int) { return mBackground; });
}

void C4DCanvas::drawCircleArc(Pixel a, Pixel b, GE_CM_ARCSEGMENT segment) {
  if (!mMap) return;
  Box const box(a, b);
  int const size = std::min(box.x1 - box.x0, box.y1 - box.y0) + 1;
  Outline const outline(mPenWidth, mColor);
  int const reach = outline.getReach() + 1;
  bool const isLeft = segment == LeftTop || segment == LeftBottom, isTop = segment == LeftTop || segment == RightTop;
  // The centre lies at the corner opposite to the named one, so the radius is the whole size.
  // inner ends beside the centre and keeps the other quarters out.
  Pixel const centre(isLeft ? box.x0 + size : box.x0, isTop ? box.y0 + size : box.y0);
  Pixel const inner(isLeft ? centre.x - 1 : centre.x, isTop ? centre.y - 1 : centre.y);
  Pixel const outer(isLeft ? box.x0 - reach : box.x0 + size - 1 + reach,
                    isTop ? box.y0 - reach : box.y0 + size - 1 + reach);
  RoundPainter(*mMap, outline, mFlags.has(DrawingFlag::Antialiasing))
      .paint({float(centre.x), float(centre.y)}, float(size), {inner, outer}, [this](int, int) { return mBackground; });
}

// --- grid ---

void C4DCanvas::drawGrid(Pixel a, Pixel b, Vector2 offset, float spacing, GridInfo const& info) {
  if (!mMap) return;
  Box const box(a, b);
  fill(*mMap, mBackground, box.topLeft(), box.bottomRight());
  int const parts = std::max(1, info.subdivisions);
  // Grows by whole subdivisions while the lines would be too close. With spacing 2, 10
  // subdivisions and a reference of 100 the limit is 10, so step becomes 20 and small 2.
  float step = spacing;
  while (parts > 1 && step > 0 && step < info.referenceSpacing / float(parts)) step *= float(parts);
  float const small = step / float(parts);
  // Written as a negation so that a result that is no number leaves here too. With small at 0,
  // forLines would never reach its end.
  if (mColor.a == 0 || !(small >= 1)) return;  // lines without room between them

  // The fine lines come up as the view comes nearer.
  float fade = info.referenceSpacing > 0 ? std::min(1.f, step / info.referenceSpacing) : 1;
  if (info.squaredFade) fade *= fade;
  auto const mix = [&](int from, int to) { return uint8_t(float(from) + float(to - from) * fade + 0.5f); };
  RgbaBytes const fine{mix(mBackground.r, mColor.r), mix(mBackground.g, mColor.g), mix(mBackground.b, mColor.b),
                       mColor.a};
  auto const forLines = [&](float shift, int from, int to, auto const& draw) {
    // Lines are counted from the origin of the map, not of the box. fmod stays within one step of
    // 0, so after taking off another step the start lies before 0 and on a major line; that is why
    // i divisible by parts means major.
    float const start = std::fmod(-shift, step) - step;
    for (int i = 0;; ++i) {
      float const place = start + float(i) * small;
      if (place > float(to)) return;
      if (place >= float(from)) draw(int(place), i % parts == 0);
    }
  };
  auto const across = [&](int y) { mMap->DrawLine(box.x0, y, box.x1, y); };
  auto const down = [&](int x) { mMap->DrawLine(x, box.y0, x, box.y1); };
  // Fine lines first, so that the major ones lie on top where they cross.
  for (bool const isMajor : {false, true}) {
    useColor(*mMap, isMajor ? mColor : fine);
    forLines(offset.x, box.x0, box.x1, [&](int x, bool major) {
      if (major == isMajor) down(x);
    });
    forLines(offset.y, box.y0, box.y1, [&](int y, bool major) {
      if (major == isMajor) across(y);
    });
  }
}

// --- text and images ---

void C4DCanvas::drawText(Vector2 position, float height, ::String const& text) {
  constexpr float LEAST = 2, ABOVE_LETTERS = 0.2f;
  if (!mMap || height < LEAST || !useColor(*mMap, mColor)) return;
  mMap->UseFont(&mFont, height);
  // Raised by a fifth of the height: at y 50 and height 10 the text goes to 48.
  mMap->PutText(int(std::floor(position.x + 0.5f)), int(std::floor(position.y - ABOVE_LETTERS * height + 0.5f)), text);
}

bool C4DCanvas::hasRoomFor(::String const& text, Vector2 size) {
  if (!mMap || size.y < 2) return false;
  // The width depends on the font, so it has to be chosen before measuring, with the height that
  // drawText will use.
  mMap->UseFont(&mFont, size.y);
  return float(mMap->TextWidth(text)) <= size.x;
}

void C4DCanvas::drawEllipsedText(Vector2 position, Vector2 size, ::String text) {
  if (!mMap || size.y < 2) return;
  auto const fits = [&](::String const& shown) { return hasRoomFor(shown, size); };
  if (!fits(text)) {
    // As many letters as there is room for; of short texts and in narrow places without the dots.
    constexpr Int64 DOTS = 3;
    ::String cut;
    // Goes from the longest text to the shortest, and the first that fits ends the search. For six
    // letters of equal width with room for five signs, "abc..." is too wide and "ab..." fits.
    if (text.GetLength() > DOTS)
      for (Int64 kept = text.GetLength() - DOTS; kept > 0 && cut.IsEmpty(); --kept)
        if (::String const shown = text.SubStr(0, kept) + "..."; fits(shown)) cut = shown;
    // Tried only when nothing with dots fitted. If there is no room even for one letter, cut stays
    // empty.
    for (Int64 kept = std::min<Int64>(text.GetLength(), DOTS); kept > 0 && cut.IsEmpty(); --kept)
      if (::String const shown = text.SubStr(0, kept); fits(shown)) cut = shown;
    text = cut;
  }
  drawText(position, size.y, text);
}

void C4DCanvas::drawImage(Pixel position, GeClipMap& image) {
  if (!mMap || image.Width() <= 0 || image.Height() <= 0) return;
  mMap->UseMode(false, 256);
  mMap->PutMap(position.x, position.y, image, 0, 0, image.Width() - 1, image.Height() - 1, 0);
}

void C4DCanvas::drawImage(Pixel position, BaseBitmap& image) {
  int const width = image.GetWidth(), height = image.GetHeight();
  if (!mMap || width <= 0 || height <= 0) return;
  GeClipMap* map = GeClipMap::Alloc();
  // An image that can't be turned into a map leaves an opaque black box of its size.
  if (map->Create(&image))
    drawImage(position, *map);
  else
    fill(*mMap, {0, 0, 0, 255}, position, {position.x + width - 1, position.y + height - 1});
  GeClipMap::Free(map);
}

// --- tests ---

bool C4DCanvas::checkClipping(Vector2 a, Vector2 b) const {
  if (!mMap) return false;
  // Takes the two values in either order, and touching the edge counts. Only the box around both
  // points is tested, so true doesn't mean that something between them is visible.
  auto const overlaps = [](float p, float q, int size) {
    return std::max(0.f, std::min(p, q)) <= std::min(float(size), std::max(p, q));
  };
  return overlaps(a.x, b.x, mMap->Width()) && overlaps(a.y, b.y, mMap->Height());
}
bool C4DCanvas::checkClipping(Pixel a, Pixel b) const {
  return checkClipping(Vector2(float(a.x), float(a.y)), Vector2(float(b.x), float(b.y)));
}

float C4DCanvas::pointToBezierDistance(Vector2 point, Vector2 p0, Vector2 p1, Vector2 p2, Vector2 p3, float tolerance,
                                       Vector2* closestPoint, float* closestParameter) {
  constexpr int MOST_HALVINGS = 32;
  constexpr float TINY = 1e-5f;
  Cubic const curve(p0, p1, p2, p3);
  Vector2 const a = curve.a, b = curve.b, c = curve.c, d = point - p0;
  // Grows where the curve leaves the point.
  float const factors[] = {3 * dot(a, a),
                           5 * dot(a, b),
                           4 * dot(a, c) + 2 * dot(b, b),
                           3 * (dot(b, c) - dot(a, d)),
                           dot(c, c) - 2 * dot(b, d),
                           -dot(c, d)};
  // Half the slope of the squared distance at t: the way from the point to the curve, multiplied
  // by the direction of the curve. Above 0 the distance is growing, below 0 it is shrinking.
  auto const leaves = [&](float t) {
    float sum = 0;
    for (float const factor : factors) sum = sum * t + factor;
    return sum;
  };
  std::set<float> cuts{1.f};
  // Cuts the curve where it runs upright, level or along the diagonal on which x and y change
  // alike. Each part is then searched on its own, so that one near place doesn't hide another.
  for (Vector2 const axis : {Vector2(1, 0), Vector2(0, 1), Vector2(1, -1)})
    solveQuadraticPolynomial01(cuts, 3 * dot(a, axis), 2 * dot(b, axis), dot(c, axis));

  // The start of the curve is the first candidate, so there is an answer even if no part comes
  // nearer.
  float best = dot(d, d), bestParameter = 0, start = 0;
  for (float const end : cuts) {
    float from = start, to = end, middle = (from + to) / 2;
    Vector2 first = curve.at(from), last = curve.at(to);
    // Halves the part until its ends are within tolerance. If the distance grows at the middle,
    // the nearest place lies before it and the far end moves in, otherwise the near end does. The
    // limit on the rounds ends the search even with a tolerance of 0.
    for (int i = 0; i < MOST_HALVINGS && dot(last - first, last - first) > tolerance * tolerance; ++i) {
      float const slope = leaves(middle);
      if (std::abs(slope) < TINY) {
        first = last = curve.at(middle);
        break;
      }
      (slope > 0 ? to : from) = middle;
      (slope > 0 ? last : first) = curve.at(middle);
      middle = (from + to) / 2;
    }
    // The distance goes to the middle between the last two ends, whereas closestPoint is read from
    // the curve at the parameter. The two agree only as closely as tolerance makes them.
    Vector2 const away = (first + last) * 0.5f - point;
    if (dot(away, away) < best) {
      best = dot(away, away);
      bestParameter = middle;
    }
    start = end;
  }
  if (closestPoint) *closestPoint = curve.at(bestParameter);
  if (closestParameter) *closestParameter = bestParameter;
  return std::sqrt(best);
}

Vector2 C4DCanvas::closestPointOnBezier(Vector2 point, Vector2 p0, Vector2 p1, Vector2 p2, Vector2 p3,
                                        float tolerance) {
  Vector2 closest;
  pointToBezierDistance(point, p0, p1, p2, p3, tolerance, &closest);
  return closest;
}

Optional<C4DCanvas::CurveHit> C4DCanvas::checkBezierSelection(Vector2 point, Vector2 p0, Vector2 p1, Vector2 p2,
                                                              Vector2 p3, float maxDistance) {
  constexpr float ALWAYS_NEAR = 0.5f;
  // Even with a maxDistance of 0, a point within half a pixel counts as a hit.
  float const reach = std::max(maxDistance, ALWAYS_NEAR);
  auto const isOutside = [&](float Vector2::*axis) {
    // A Bezier curve stays within the box around its control points. A point further than reach
    // from that box can't be a hit, and the costly search is spared.
    auto const [least, most] = std::minmax({p0.*axis, p1.*axis, p2.*axis, p3.*axis});
    return point.*axis < least - reach || point.*axis > most + reach;
  };
  if (isOutside(&Vector2::x) || isOutside(&Vector2::y)) return {};
  CurveHit hit;
  // The search need be no finer than the reach: a reach of 0.5 gives a tolerance of 0.25, and from
  // 2 on it is 1.
  hit.distance = pointToBezierDistance(point, p0, p1, p2, p3, std::min(1.f, reach / 2), nullptr, &hit.parameter);
  if (hit.distance > reach) return {};
  return hit;
}

}
