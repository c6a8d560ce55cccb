/*
 * Draws shapes, other maps and text straight into the buffers of a bitmap that the map owns.
 * Lines, boxes, ovals, quarters and triangles are split into runs or boxes that end in
 * ClipPixels::Fill, which cuts them and chooses between copying and blending; single pixels, maps
 * and text do their own cutting. Pen, mode, opacity and font last from call to call, and neither
 * Create nor Clear resets them. Before Create and after Clear the size is 0, so drawing stops at
 * the bounds before it touches a buffer.
 */
#include "cinema/GeClipMap.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <vector>

#include "cinema/BaseBitmap.h"
#include "cinema/WorldContainer.h"
#include "cinema/src/gui/ClipText.h"
#include "cinema/src/render/BitmapContent.h"

namespace {

constexpr Int32 Opaque = 255, FontPreferences = 21050;
constexpr Int32 FontSize = 500, FontWeight = 502, BoldWeight = 700;  // in the container of a font

// Rounded and exact for products of two bytes.
Int32 DivideByOpaque(Int32 value) { return (value + 128 + ((value + 128) >> 8)) >> 8; }
// Treats 255 as one: 255 with 255 stays 255, and 128 with 128 gives 64.
Int32 Multiply(Int32 a, Int32 b) { return DivideByOpaque(a * b); }
// The two weights add up to 255, so the result can't leave the byte range. From 0 to 200 with part
// 128 gives 100; part 255 gives exactly `to`.
UChar Mix(Int32 from, Int32 to, Int32 part) { return UChar(DivideByOpaque(from * (Opaque - part) + to * part)); }
UChar Clamp(Int32 value) { return UChar(std::clamp(value, 0, Opaque)); }

struct Colour {
  UChar r, g, b, a;
};

}

// The pixels are those of the bitmap: colours in one buffer, alpha in another.
struct ClipPixels {
  std::unique_ptr<BaseBitmap> bitmap;
  std::shared_ptr<PixelBuffer> colours, alpha;  // alpha: null at 24 bits
  Int32 width = 0, height = 0;
  Colour pen{255, 255, 255, 255};
  Bool blends = false;
  Int32 opacity = Opaque;
  ClipFont font{11, false};

  // Neither Set nor Blend checks the position; callers have to cut first.
  void Set(Int32 x, Int32 y, Colour c) {
    UChar* const pixel = colours->At(x, y);
    pixel[0] = c.r;
    pixel[1] = c.g;
    pixel[2] = c.b;
    if (alpha) *alpha->At(x, y) = c.a;
  }
  // `part` is the share of the new colour, 0 to 255. c.a isn't read, so callers multiply it into
  // `part`. Alpha moves towards opaque by the same share: 0 with part 128 becomes 128.
  void Blend(Int32 x, Int32 y, Colour c, Int32 part) {
    if (part <= 0) return;
    UChar* const pixel = colours->At(x, y);
    pixel[0] = Mix(pixel[0], c.r, part);
    pixel[1] = Mix(pixel[1], c.g, part);
    pixel[2] = Mix(pixel[2], c.b, part);
    if (!alpha) return;
    UChar* const below = alpha->At(x, y);
    *below = Mix(*below, Opaque, part);
  }
  // Rows of the pen's colour; both ends inside.
  void Fill(Int64 x1, Int32 y1, Int64 x2, Int32 y2) {
    // The columns come as Int64 because slanted lines and round shapes compute them and may land
    // far outside; they are narrowed only after the cut.
    Int32 const from = Int32(std::max<Int64>(x1, 0)), to = Int32(std::min<Int64>(x2, width - 1));
    Int32 const first = std::max(y1, 0), last = std::min(y2, height - 1);
    if (from > to || first > last) return;
    Int32 const part = Multiply(pen.a, opacity);
    // A part of 255 needs pen alpha and opacity both at 255. Blending would then yield just the
    // pen's colour, so the quicker copy below serves for it.
    if (blends && part < Opaque) {
      for (Int32 y = first; y <= last; ++y)
        for (Int32 x = from; x <= to; ++x) Blend(x, y, pen, part);
      return;
    }
    auto const count = std::size_t(to - from) + 1;
    // Only the first row is written pixel by pixel; the others are copied from it.
    UChar* const row = colours->At(from, first);
    for (std::size_t i = 0; i < count * 3; i += 3) {
      row[i] = pen.r;
      row[i + 1] = pen.g;
      row[i + 2] = pen.b;
    }
    for (Int32 y = first + 1; y <= last; ++y) std::memcpy(colours->At(from, y), row, count * 3);
    if (!alpha) return;
    // Copying stores the pen's alpha as it is, so a clear pen can make pixels clear again.
    // Blending can only raise alpha.
    for (Int32 y = first; y <= last; ++y) std::memset(alpha->At(from, y), pen.a, count);
  }
  void Span(Int64 x1, Int64 x2, Int32 y) { Fill(x1, y, x2, y); }
};

GeClipMap::GeClipMap() : mPixels(std::make_unique<ClipPixels>()) {}
GeClipMap::~GeClipMap() = default;
GeClipMap* GeClipMap::Alloc() { return new GeClipMap; }
// Also nulls the caller's pointer, so it can't be used or freed a second time by mistake.
void GeClipMap::Free(GeClipMap*& map) {
  delete map;
  map = nullptr;
}

Bool GeClipMap::Create(Int32 w, Int32 h, Int32 bits) {
  constexpr Int32 Done = 1, WithAlpha = 32;
  // Clearing first means that a failure leaves an empty map and not the old picture.
  Clear();
  std::unique_ptr<BaseBitmap> bitmap(BaseBitmap::Alloc());
  // Depths other than 32 are made as 24 bits, without alpha.
  if (bitmap->Init(w, h, bits == WithAlpha ? WithAlpha : 24) != Done) return false;
  ClipPixels& pixels = *mPixels;
  pixels.colours = ContentOf(*bitmap).pixels;
  if (BaseBitmap const* const alpha = bitmap->GetInternalAlpha()) pixels.alpha = ContentOf(*alpha).pixels;
  pixels.bitmap = std::move(bitmap);
  pixels.width = w;
  pixels.height = h;
  return true;
}

Bool GeClipMap::Create(BaseBitmap const* bmp) {
  BaseBitmap const* const alpha = bmp ? bmp->GetInternalAlpha() : nullptr;
  // The depth follows the source: 32 bits only if it has an internal alpha.
  if (!bmp || !Create(bmp->GetWidth(), bmp->GetHeight(), alpha ? 32 : 24)) return false;
  PixelBuffer const& source = *ContentOf(*bmp).pixels;
  Bool const isSame = source.mode == mPixels->colours->mode;
  std::vector<Float32> row(std::size_t(Width()) * 4), opacity(row.size());
  // Adding 0.5 rounds to the nearest byte: 0.5 becomes 127.5, then 128.
  auto const toByte = [](Float32 value) { return UChar(std::clamp(value, 0.f, 1.f) * Opaque + 0.5f); };
  for (Int32 y = 0; y < Height(); ++y) {
    // Rows of the same pixel format are copied as bytes. With alpha, or in another format, each
    // pixel goes through floats.
    if (isSame && !alpha) {
      std::memcpy(mPixels->colours->At(0, y), source.At(0, y), std::size_t(Width()) * source.pixelBytes);
      continue;
    }
    // A row has four floats for each pixel. The alpha bitmap is read in the same layout, and the
    // first of its four is taken as the opacity.
    bmp->ReadRow(0, y, Width(), row.data());
    if (alpha) alpha->ReadRow(0, y, Width(), opacity.data());
    for (Int32 x = 0; x < Width(); ++x) {
      Float32 const* const pixel = &row[std::size_t(x) * 4];
      UChar const a = alpha ? toByte(opacity[std::size_t(x) * 4]) : UChar(Opaque);
      mPixels->Set(x, y, {toByte(pixel[0]), toByte(pixel[1]), toByte(pixel[2]), a});
    }
  }
  return true;
}

void GeClipMap::Clear() {
  mPixels->bitmap = nullptr;
  mPixels->colours = mPixels->alpha = nullptr;
  mPixels->width = mPixels->height = 0;
}

Int32 GeClipMap::Width() const { return mPixels->width; }
Int32 GeClipMap::Height() const { return mPixels->height; }
// Begin and End have nothing to do, because drawing goes directly into the bitmap's own buffers.
void GeClipMap::Begin() {}
void GeClipMap::End() {}
BaseBitmap* GeClipMap::Bitmap() { return mPixels->bitmap.get(); }

void GeClipMap::UseColor(Int32 r, Int32 g, Int32 b, Int32 a) {
  mPixels->pen = {Clamp(r), Clamp(g), Clamp(b), Clamp(a)};
}
void GeClipMap::UseMode(Bool blend, Int32 opacity) {
  mPixels->blends = blend;
  mPixels->opacity = Clamp(opacity);
}

void GeClipMap::PutPixel(Int32 x, Int32 y, Int32 r, Int32 g, Int32 b, Int32 a) {
  ClipPixels& pixels = *mPixels;
  if (x < 0 || y < 0 || x >= pixels.width || y >= pixels.height) return;
  Colour const colour{Clamp(r), Clamp(g), Clamp(b), Clamp(a)};
  // Takes its own colour and leaves the pen alone. The opacity counts only when blending; a copy
  // stores the given alpha unchanged.
  pixels.blends ? pixels.Blend(x, y, colour, Multiply(colour.a, pixels.opacity)) : pixels.Set(x, y, colour);
}

void GeClipMap::ReadPixel(Int32 x, Int32 y, Int32& r, Int32& g, Int32& b, Int32& a) const {
  // Zeros are set before the bounds test, so the outputs are defined for positions outside too.
  r = g = b = a = 0;
  ClipPixels const& pixels = *mPixels;
  if (x < 0 || y < 0 || x >= pixels.width || y >= pixels.height) return;
  UChar const* const pixel = pixels.colours->At(x, y);
  r = pixel[0];
  g = pixel[1];
  b = pixel[2];
  a = pixels.alpha ? *pixels.alpha->At(x, y) : Opaque;
}

// --- shapes ---

void GeClipMap::DrawLine(Int32 x1, Int32 y1, Int32 x2, Int32 y2) {
  ClipPixels& pixels = *mPixels;
  Int64 const dx = Int64(x2) - x1, dy = Int64(y2) - y1;
  // Level and upright lines and single points are plain boxes, whichever end comes first. After
  // this neither difference is 0, so the division by `along` below is sound.
  if (dx == 0 || dy == 0) return pixels.Fill(std::min(x1, x2), std::min(y1, y2), std::max(x1, x2), std::max(y1, y2));
  // One pixel for each step of the longer way, and only for those inside: lines may be of any length.
  Bool const isFlat = std::abs(dx) > std::abs(dy);
  // From here on the line is described by its longer direction, so one loop serves both flat and
  // steep lines.
  Int64 const along = isFlat ? dx : dy, across = isFlat ? dy : dx, start = isFlat ? x1 : y1, side = isFlat ? y1 : x1;
  Int64 const last = (isFlat ? pixels.width : pixels.height) - 1;
  // Only the longer direction is cut here; Span drops pixels that leave the map sideways.
  Int64 const from = std::max<Int64>(std::min(start, start + along), 0);
  Int64 const to = std::min<Int64>(std::max(start, start + along), last);
  for (Int64 step = from; step <= to; ++step) {
    // From (0, 0) to (4, 2) the steps 0 to 4 give rows 0, 1, 1, 2, 2, as halves round away from
    // zero. When the line runs backwards, step - start and `along` are both negative and the
    // quotient keeps its sign.
    Int64 const other = side + Int64(std::lround(Float((step - start) * across) / Float(along)));
    isFlat ? pixels.Span(step, step, Int32(other)) : pixels.Span(other, other, Int32(step));
  }
}

void GeClipMap::DrawBox(Int32 x1, Int32 y1, Int32 x2, Int32 y2) {
  ClipPixels& pixels = *mPixels;
  if (x1 > x2 || y1 > y2) return;
  // The corners belong to the top and bottom rows, and the sides start one row further in. With
  // the tests for a height or width of one, no pixel is drawn twice, which would show when
  // blending.
  pixels.Span(x1, x2, y1);
  if (y2 > y1) pixels.Span(x1, x2, y2);
  pixels.Fill(x1, y1 + 1, x1, y2 - 1);
  if (x2 > x1) pixels.Fill(x2, y1 + 1, x2, y2 - 1);
}

// Corners in the wrong order leave an empty range in Fill, so nothing is drawn.
void GeClipMap::FillBox(Int32 x1, Int32 y1, Int32 x2, Int32 y2) { mPixels->Fill(x1, y1, x2, y2); }

namespace {

// The pixels of a row whose middles lie in an oval around `centre`: how far it reaches on each side.
Float HalfWidth(Float y, Float centre, Float radiusX, Float radiusY) {
  // Measures at the middle of the row, y + 0.5, and solves the equation of the ellipse for x. The
  // result -1 marks a row that the oval doesn't reach.
  Float const part = (y + 0.5 - centre) / radiusY, inside = 1 - part * part;
  return inside > 0 ? radiusX * std::sqrt(inside) : -1;
}
// The middle of pixel n lies at n + 0.5. An edge at 2.5 makes 2 the first pixel inside, an edge at
// 2.6 makes it 3.
Int64 FirstInside(Float edge) { return Int64(std::ceil(edge - 0.5)); }
Int64 LastInside(Float edge) { return Int64(std::floor(edge - 0.5)); }

}

void GeClipMap::FillOval(Int32 x1, Int32 y1, Int32 x2, Int32 y2) {
  // Both corners belong to the oval, hence the + 1: columns and rows 0 to 9 give radius 5 around
  // 5. In row 0 the half width is about 2.18, so columns 3 to 6 are filled.
  Float const radiusX = (Float(x2) - x1 + 1) / 2, radiusY = (Float(y2) - y1 + 1) / 2;
  Float const centreX = x1 + radiusX, centreY = y1 + radiusY;
  if (radiusX <= 0 || radiusY <= 0) return;
  // Rows are cut before the loop, so a huge oval costs no more than the visible rows.
  for (Int32 y = std::max(y1, 0); y <= std::min(y2, Height() - 1); ++y) {
    Float const half = HalfWidth(y, centreY, radiusX, radiusY);
    if (half >= 0) mPixels->Span(FirstInside(centreX - half), LastInside(centreX + half), y);
  }
}

void GeClipMap::FillQuarter(Int32 x1, Int32 y1, Int32 x2, Int32 y2, GE_CM_ARCSEGMENT segment) {
  // The radii span the whole box, not half of it as in FillOval, because only one quarter of the
  // oval lies in it.
  Float const radiusX = Float(x2) - x1 + 1, radiusY = Float(y2) - y1 + 1;
  if (radiusX <= 0 || radiusY <= 0) return;
  Bool const isRight = segment == RightTop || segment == RightBottom, isTop = segment == RightTop || segment == LeftTop;
  // The centre sits on the outer edge of a pixel: x1 is the left edge of the first column, x2 + 1
  // the right edge of the last.
  Float const centreX = isRight ? x1 : Float(x2) + 1, centreY = isTop ? Float(y2) + 1 : y1;
  for (Int32 y = std::max(y1, 0); y <= std::min(y2, Height() - 1); ++y) {
    Float const half = HalfWidth(y, centreY, radiusX, radiusY);
    if (half < 0) continue;
    // The straight side runs to the border of the box; only the round side is computed.
    isRight ? mPixels->Span(x1, LastInside(centreX + half), y) : mPixels->Span(FirstInside(centreX - half), x2, y);
  }
}

void GeClipMap::FillTriangle(Int32 x1, Int32 y1, Int32 x2, Int32 y2, Int32 x3, Int32 y3) {
  struct Corner {
    Int32 x, y;
  };
  // The first corner is repeated so that side i always runs from corner i to corner i + 1.
  Corner const corners[] = {{x1, y1}, {x2, y2}, {x3, y3}, {x1, y1}};
  Int32 const first = std::max(std::min({y1, y2, y3}), 0), last = std::min(std::max({y1, y2, y3}), Height() - 1);
  for (Int32 y = first; y <= last; ++y) {
    Float left = HUGE_VAL, right = -HUGE_VAL;
    for (Int32 i = 0; i < 3; ++i) {
      // Puts the upper end first, so the range test and the interpolation work for sides in either
      // direction.
      auto const [a, b] = std::minmax(corners[i], corners[i + 1], [](Corner p, Corner q) { return p.y < q.y; });
      if (y < a.y || y > b.y) continue;
      // With corners (0, 0), (4, 0) and (0, 4), row 2 meets the slanted side at 4 - 4 * 2 / 4 = 2
      // and the upright one at 0, so columns 0 to 2 are filled. A level side has no slope to
      // divide by and gives both its ends instead.
      Float const x = a.y == b.y ? a.x : a.x + (Float(b.x) - a.x) * (Float(y) - a.y) / (Float(b.y) - a.y);
      left = std::min({left, x, a.y == b.y ? Float(b.x) : x});
      right = std::max({right, x, a.y == b.y ? Float(b.x) : x});
    }
    if (left <= right) mPixels->Span(Int64(std::lround(left)), Int64(std::lround(right)), y);
  }
}

void GeClipMap::PutMap(Int32 x, Int32 y, GeClipMap const& source, Int32 sx1, Int32 sy1, Int32 sx2, Int32 sy2, Int32) {
  // UseMode decides between copying and blending here, not the last argument.
  ClipPixels& to = *mPixels;
  ClipPixels const& from = *source.mPixels;
  // What lies outside on either side is cut.
  Int32 const left = std::max({sx1, 0, sx1 - x}), top = std::max({sy1, 0, sy1 - y});
  // The borders of the target are expressed in columns of the source. With x = -3 and sx1 = 0,
  // reading starts at column 3 and writing at 0.
  Int32 const right = std::min({sx2, from.width - 1, sx1 - x + to.width - 1});
  Int32 const bottom = std::min({sy2, from.height - 1, sy1 - y + to.height - 1});
  for (Int32 row = top; row <= bottom; ++row) {
    Int32 const goal = y + row - sy1, start = x + left - sx1, count = right - left + 1;
    if (count <= 0) return;
    if (!to.blends) {
      // memmove, because source and target may be the same map and the two runs of a row may
      // overlap.
      std::memmove(to.colours->At(start, goal), from.colours->At(left, row), std::size_t(count) * 3);
      if (to.alpha && from.alpha)
        std::memmove(to.alpha->At(start, goal), from.alpha->At(left, row), std::size_t(count));
      // A source without alpha counts as opaque.
      if (to.alpha && !from.alpha) std::memset(to.alpha->At(start, goal), Opaque, std::size_t(count));
      continue;
    }
    for (Int32 i = 0; i < count; ++i) {
      UChar const* const pixel = from.colours->At(left + i, row);
      Int32 const a = from.alpha ? *from.alpha->At(left + i, row) : Opaque;
      // The pen plays no part. Blend ignores the alpha inside the colour, so 0 is passed there and
      // the source's alpha goes into the share.
      to.Blend(start + i, goal, {pixel[0], pixel[1], pixel[2], 0}, Multiply(a, to.opacity));
    }
  }
}

// --- text ---

void GeClipMap::GetDefaultFont(Int32, BaseContainer& font) {
  BaseContainer const* const preferences = WorldPreferences();
  // Without preferences the container is empty, and GetFontSize then answers with its usual size.
  font = preferences ? preferences->GetContainer(FontPreferences) : BaseContainer();
}
Float GeClipMap::GetFontSize(BaseContainer const& font, Int32 sizeType) {
  constexpr Float Usual = 11;
  return font.GetFloat(FontSize + sizeType, Usual);
}
void GeClipMap::StoreFontSize(BaseContainer& font, Int32 sizeType, Float size) {
  font.SetFloat(FontSize + sizeType, size);
}

Bool GeClipMap::UseFont(BaseContainer const* font, Float height) {
  constexpr Float Tallest = 1000;
  // Only the weight is read from the container; the size comes from `height`, held between 1 and
  // 1000 and cut to a whole number.
  mPixels->font = {Int32(std::clamp(height, 1.0, Tallest)), font && font->GetInt32(FontWeight) >= BoldWeight};
  return true;
}
Int32 GeClipMap::TextWidth(String const& text) const { return MeasureText(mPixels->font, text); }
Int32 GeClipMap::TextHeight() const { return GetFontHeight(mPixels->font); }

void GeClipMap::PutText(Int32 x, Int32 y, String const& text) {
  ClipPixels& pixels = *mPixels;
  if (x >= pixels.width || y >= pixels.height) return;
  TextMask const& mask = DrawText(pixels.font, text);
  // Text is mixed in by its coverage even in copy mode, to keep the edges of letters smooth. Copy
  // mode only leaves out the opacity.
  Int32 const part = pixels.blends ? Multiply(pixels.pen.a, pixels.opacity) : pixels.pen.a;
  // With x = -3 the first three columns of the mask are skipped, so drawing begins at column 0 of
  // the map.
  Int32 const firstColumn = std::max(0, -x), columns = std::min(mask.width, pixels.width - x);
  for (Int32 row = std::max(0, -y); row < std::min(mask.height, pixels.height - y); ++row) {
    UChar const* const covered = mask.coverage.data() + std::size_t(row) * std::size_t(mask.width);
    for (Int32 column = firstColumn; column < columns; ++column)
      if (covered[column]) pixels.Blend(x + column, y + row, pixels.pen, Multiply(covered[column], part));
  }
}
