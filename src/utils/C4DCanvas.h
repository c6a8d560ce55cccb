#pragma once

#include "cinema/GeClipMap.h"
#include "cinema/Vector.h"
#include "foundation/Function.h"
#include "foundation/Optional.h"
#include "kestal/ColorBytes.h"
#include "kestal/Geometry.h"
#include "nubrix/Forward.h"

namespace Kestal::Nubrix {

// Smooth lines, curves, circles and text on the host's pixels, for the span of one drawing: make it, set colours and
// pen, draw, and let it go; the pixels then go where they belong. Without memory for them nothing is drawn and nobody
// complains. Coordinates are pixels of the map; rectangles are two corners in any order, both inside. Main thread.
class C4DCanvas : public Noncopyable {
 public:
  enum class DrawingFlag : int { Antialiasing = 1 };
  enum class InitializationFlag : int { KeepPixels = 1 };  // of a map that gets another size
  enum Corner { TopLeft, TopRight, BottomLeft, BottomRight };
  enum Side { Top, Right, Bottom, Left };
  struct SideBorder {
    RgbaBytes color;
    float width = 0;
  };
  struct RoundedRectangleParams {
    int radii[4] = {};              // by Corner
    SideBorder borders[4];          // by Side; bands inside the outline
    uint8_t first = 0, second = 0;  // the sides drawn first and second own the corners they share with others
  };
  struct GridInfo {
    float referenceSpacing = 0;  // the step at which lines between the major ones reach the full colour
    int subdivisions = 1;        // of a major cell
    bool squaredFade = false;
  };
  struct CurveHit {
    float distance, parameter;
  };

  C4DCanvas(GeUserArea&, int x1, int y1, int x2, int y2);  // during its DrawMsg; both corners inside
  explicit C4DCanvas(GeClipMap&, Flags<InitializationFlag> = {});
  C4DCanvas(GeClipMap&, int width, int height, Flags<InitializationFlag> = {});
  ~C4DCanvas() { finishDrawing(); }
  void finishDrawing();  // hands the pixels over; nothing can be drawn afterwards
  bool isInitialized() const { return mMap != nullptr; }

  // The pen draws lines and outlines, its fractional width as opacity; the background fills. Alpha 0: neither.
  void setColor(Vector const&, double alpha);
  void setColor(RgbBytes const&);
  void setColor(RgbaBytes const&);
  void setColor(int guiColor, double opacity);
  void setBackgroundColor(Vector const&, double alpha);
  void setBackgroundColor(RgbBytes const&);
  void setBackgroundColor(RgbaBytes const&);
  void setBackgroundColor(int guiColor, double opacity);
  void disableBackgroundColor() { mBackground.a = 0; }
  void setPenWidth(float width) { mPenWidth = width; }
  void disablePen() { mPenWidth = -1; }
  void setDrawingFlags(Flags<DrawingFlag> flags) { mFlags = flags; }

  static RgbBytes resolveColor(int guiColor);
  static Vector resolveC4DColor(int guiColor);
  static RgbBytes lerpColor(RgbBytes, RgbBytes, float t);
  static RgbBytes lerpColor(RgbBytes, int guiColor, float t);
  static RgbBytes lerpColor(int guiColor, RgbBytes, float t);

  void drawLine(Pixel from, Pixel to);
  void drawRectangle(Pixel, Pixel);
  void drawRoundedRectangle(Pixel, Pixel, RoundedRectangleParams const&);
  void drawCircle(Pixel, Pixel);  // in the square at the upper left
  void drawCircleArc(Pixel, Pixel, GE_CM_ARCSEGMENT);
  void drawGrid(Pixel, Pixel, Vector2 offset, float spacing, GridInfo const&);
  void drawText(Vector2 position, float height, ::String const&);
  void drawEllipsedText(Vector2 position, Vector2 size, ::String);
  bool hasRoomFor(::String const&, Vector2 size);  // false: the above would cut it
  void drawBezier(Pixel, Pixel, Pixel);
  void drawBezier(Vector2, Vector2, Vector2, Vector2);
  void drawBezier(Pixel, Pixel, Pixel, Pixel);
  void drawImage(Pixel position, GeClipMap&);
  void drawImage(Pixel position, BaseBitmap&);

  bool checkClipping(Vector2, Vector2) const;  // false: a box with these corners need not be drawn
  bool checkClipping(Pixel, Pixel) const;

  static float pointToBezierDistance(Vector2 point, Vector2, Vector2, Vector2, Vector2, float tolerance,
                                     Vector2* closestPoint = nullptr, float* closestParameter = nullptr);
  static Vector2 closestPointOnBezier(Vector2 point, Vector2, Vector2, Vector2, Vector2, float tolerance);
  // Half a pixel is always near enough; empty: too far.
  static Optional<CurveHit> checkBezierSelection(Vector2 point, Vector2, Vector2, Vector2, Vector2, float maxDistance);

 private:
  class Plot;
  Plot setupPlotting();

  GeClipMap* mMap = nullptr;  // null: nothing can be drawn
  bool mOwnsMap = false;
  GeUserArea* mArea = nullptr;  // gets the pixels, at mPosition
  Pixel mPosition;
  RgbaBytes mColor{255, 255, 255, 255}, mBackground;
  float mPenWidth = 1;
  Flags<DrawingFlag> mFlags = DrawingFlag::Antialiasing;
  BaseContainer mFont;
};

}
