#pragma once

#include <memory>

#include "cinema/BaseContainer.h"

struct ClipPixels;

enum GE_CM_ARCSEGMENT : Int32 { RightTop = 0, RightBottom = 1, LeftBottom = 2, LeftTop = 3 };

// RGBA pixels to draw into. Whatever lies outside is cut. Made by Alloc, owned by the caller; main thread.
class GeClipMap {
 public:
  static GeClipMap* Alloc();
  static void Free(GeClipMap*& map);
  Bool Create(Int32 w, Int32 h, Int32 bits);  // 24 or 32; black, opaque at 24 bits, clear at 32; false: out of memory
  Bool Create(BaseBitmap const* bmp);
  void Clear();  // no pixels, size 0
  Int32 Width() const;
  Int32 Height() const;
  void Begin();
  void End();
  BaseBitmap* Bitmap();  // drawing stands between the two; the map's own bitmap, current after End

  void UseColor(Int32 r, Int32 g, Int32 b, Int32 a = 255);
  void UseMode(Bool blend, Int32 opacity);  // copy or blend; 0..255, 256 counts as 255
  void PutPixel(Int32 x, Int32 y, Int32 r, Int32 g, Int32 b, Int32 a = 255);       // when blending, a times the opacity
  void ReadPixel(Int32 x, Int32 y, Int32& r, Int32& g, Int32& b, Int32& a) const;  // zeros outside
  void DrawLine(Int32 x1, Int32 y1, Int32 x2, Int32 y2);
  void DrawBox(Int32 x1, Int32 y1, Int32 x2, Int32 y2);  // outline
  // both corners inside
  void FillBox(Int32 x1, Int32 y1, Int32 x2, Int32 y2);
  void FillOval(Int32 x1, Int32 y1, Int32 x2, Int32 y2);
  // quarter disc, centre in the opposite corner of the square
  void FillQuarter(Int32 x1, Int32 y1, Int32 x2, Int32 y2, GE_CM_ARCSEGMENT segment);
  void FillTriangle(Int32 x1, Int32 y1, Int32 x2, Int32 y2, Int32 x3, Int32 y3);
  // 0 copy; when blending, with the alpha of the source
  void PutMap(Int32 x, Int32 y, GeClipMap const& source, Int32 sx1, Int32 sy1, Int32 sx2, Int32 sy2, Int32 mode);

  static void GetDefaultFont(Int32 type, BaseContainer& font);          // type 0
  static Float GetFontSize(BaseContainer const& font, Int32 sizeType);  // type 0; default 11
  static void StoreFontSize(BaseContainer& font, Int32 sizeType, Float size);
  Bool UseFont(BaseContainer const* font, Float height);  // null: default; key 502 = 700 is bold
  Int32 TextWidth(String const& text) const;
  Int32 TextHeight() const;
  void PutText(Int32 x, Int32 y, String const& text);  // top left corner

 private:
  GeClipMap();
  ~GeClipMap();
  std::unique_ptr<ClipPixels> const mPixels;
};
