// The picture of a view: its surfaces, then what was drawn.
#include <algorithm>

#include "cinema/BaseBitmap.h"
#include "cinema/BaseDocument.h"
#include "cinema/ColorProfile.h"
#include "cinema/Colour.h"
#include "cinema/GuiColors.h"
#include "cinema/src/views/ShadedView.h"
#include "cinema/src/views/ViewScene.h"

namespace {
constexpr Float backgroundAbove = 0.3, backgroundBelow = 0.2;  // grey
constexpr Vector groundColor(0.32, 0.32, 0.32);

// Paints from back to front into bytes of its own: the background on construction, then ground,
// surfaces and records as they are called. Until surfaces are drawn, nothing hides a line.
class ViewPainter {
 public:
  ViewPainter(BaseView::Projection const& view, Int32 width, Int32 height, Float pixelRatio)
      : mView(view), mWidth(width), mHeight(height), mPixelRatio(pixelRatio), mPixels(std::size_t(width) * height * 3) {
    for (Int32 y = 0; y < height; ++y)
      std::fill_n(&mPixels[std::size_t(y) * width * 3], width * 3,
                  ToByte(backgroundAbove + (backgroundBelow - backgroundAbove) * y / height));
  }

  // Where the ground is, on which things stand.
  void DrawGround() {
    constexpr Float Reach = 1000, Step = 100;
    // Gives 21 lines in each direction, one through the origin included.
    for (Float at = -Reach; at <= Reach; at += Step) {
      DrawLine({at, 0, -Reach}, {at, 0, Reach}, groundColor);
      DrawLine({-Reach, 0, at}, {Reach, 0, at}, groundColor);
    }
  }

  void Draw(ShadedView const& surfaces) {
    UChar* below = mPixels.data();
    for (Int32 y = 0; y < mHeight; ++y) {
      ShadedView::Pixel const* const row = surfaces.GetRow(y);
      for (Int32 x = 0; x < mWidth; ++x, below += 3) {
        if (row[x].alpha == 0) continue;
        // The colours of the surface already contain its alpha, so only the background is scaled
        // by what is left open.
        Int32 const open = 255 - row[x].alpha;
        below[0] = UChar(row[x].red + below[0] * open / 255);
        below[1] = UChar(row[x].green + below[1] * open / 255);
        below[2] = UChar(row[x].blue + below[2] * open / 255);
      }
    }
    // From here on IsHidden compares with the depths of these surfaces, so the ground drawn next
    // stays behind the objects. They must outlive the painter's further drawing.
    mSurfaces = &surfaces;
    if (surfaces.HasFloor()) DrawGround();  // for it covers the first one
    DrawOutlines(surfaces);
    for (ViewWire const& wire : surfaces.GetWires()) {
      Vector const color = wire.isSelected ? GetViewColor(ViewColor::SelectedObject)
                                           : TransformColor(wire.color, COLORSPACETRANSFORMATION::LinearToSrgb);
      for (auto const& [a, b] : wire.lines) DrawLine(a, b, color);
    }
  }

  void Draw(DrawRecord const& record) {
    // Set anew for each record, so that handles stay visible through surfaces and the next record
    // is hidden again as usual.
    mIsOnTop = record.pass == DrawPass::Handles;
    switch (record.kind) {
      case DrawKind::Line:
        for (std::size_t i = 1; i < record.points.size(); ++i)
          DrawLine(record.points[i - 1], record.points[i], record.color);
        return;
      case DrawKind::Grip:
      case DrawKind::Points:
        // Colours per point are optional; if there are some, there must be one for each point.
        for (std::size_t i = 0; i < record.points.size(); ++i)
          DrawSquare(record.points[i], record.size * mPixelRatio,
                     record.colors.empty() ? record.color : record.colors[i]);
        return;
      case DrawKind::Texture:
        DrawTexture(record);
    }
  }

  void CopyTo(BaseBitmap& image) const {
    constexpr Int32 bytes = 3;
    for (Int32 y = 0; y < mHeight; ++y)
      image.WriteRow(0, y, mWidth, &mPixels[std::size_t(y) * mWidth * bytes], bytes, ColourMode::Rgb8);
  }

 private:
  static UChar ToByte(Float value) { return UChar(std::lround(std::clamp(value, 0.0, 1.0) * 255)); }

  void Plot(Int32 x, Int32 y, Vector const& color, Float alpha = 1) {
    // Lines and squares may reach past the rim and rely on this test.
    if (x < 0 || y < 0 || x >= mWidth || y >= mHeight) return;
    UChar* const pixel = &mPixels[(std::size_t(y) * mWidth + x) * 3];
    Float const parts[] = {color.x, color.y, color.z};
    for (Int32 i = 0; i < 3; ++i)
      pixel[i] = UChar(std::lround(pixel[i] * (1 - alpha) + std::clamp(parts[i], 0.0, 1.0) * 255 * alpha));
  }

  // Surfaces hide what is behind them, but not what lies on them.
  Bool IsHidden(Int32 x, Int32 y, Float depth) const {
    // Depths exist only inside the picture. Outside, the answer does not matter, because Plot
    // drops the pixel.
    if (mIsOnTop || !mSurfaces || x < 0 || y < 0 || x >= mWidth || y >= mHeight) return false;
    constexpr Float Room = 0.003;
    // The tolerance keeps lines on a surface from flickering. With perspective it grows with
    // distance: at depth 1000 a surface must be more than 3 units nearer to hide the line. In
    // parallel views it is two pixels wide. Where there is no surface the depth is endless and
    // hides nothing.
    return depth > mSurfaces->GetDepth(x, y) + (mView.parallel ? 2 / mView.pixelsPerUnit : depth * Room);
  }

  // Where some pixels around one belong to what is selected and others do not.
  void DrawOutlines(ShadedView const& surfaces) {
    Vector const color = GetViewColor(ViewColor::SelectedObject);
    PixelArea const selected = surfaces.GetSelected();
    if (selected.IsEmpty()) return;
    // One pixel more on each side, since the outline also falls on neighbours that show nothing
    // selected themselves.
    PixelArea const area =
        PixelArea{selected.left - 1, selected.top - 1, selected.right + 1, selected.bottom + 1}.CutTo(
            {0, 0, mWidth, mHeight});
    for (Int32 y = area.top; y < area.bottom; ++y)
      for (Int32 x = area.left; x < area.right; ++x) {
        Int32 least = ViewSamples::PerPixel, most = 0;
        for (Int32 row = std::max(y - 1, 0); row <= std::min(y + 1, mHeight - 1); ++row)
          for (Int32 column = std::max(x - 1, 0); column <= std::min(x + 1, mWidth - 1); ++column) {
            Int32 const part = surfaces.GetRow(row)[column].selected;
            least = std::min(least, part), most = std::max(most, part);
          }
        // The difference in covered samples is the opacity, which smooths the outline: 4 beside 0
        // paints it fully, 4 beside 2 by half. Inside and far outside both are equal and nothing
        // is drawn.
        if (most > least) Plot(x, y, color, Float(most - least) / ViewSamples::PerPixel);
      }
  }

  // One pixel of the view wide: in each column, or row of a steep line, the pixels next to it share it.
  void DrawLine(Vector const& a, Vector const& b, Vector const& color) {
    std::pair<Vector, Vector> line;
    if (!ProjectLine(mView, a, b, line)) return;
    auto& [from, to] = line;
    Bool const isSteep = std::abs(to.y - from.y) > std::abs(to.x - from.x);
    // With x and y exchanged, steep lines run through the same loop; the pixel is turned back
    // before it is plotted. Otherwise they would have gaps.
    if (isSteep) std::swap(from.x, from.y), std::swap(to.x, to.y);
    if (to.x < from.x) std::swap(from, to);
    Float const length = to.x - from.x, size = isSteep ? mHeight : mWidth;
    // Written as a negation so that NaN is turned down as well.
    if (!(length > 0) || to.x < 0 || from.x > size) return;

    // Takes the pixels whose middle lies from the start up to, but not including, the end: 2.3 to
    // 5.5 gives 2, 3 and 4. Lines that continue each other thus do not paint their common pixel
    // twice. The limits keep far ends from overflowing Int32.
    Int32 const first = Int32(std::ceil(std::max(from.x, 0.0) - 0.5)),
                end = Int32(std::ceil(std::min(to.x, size) - 0.5));
    for (Int32 along = first; along < end; ++along) {
      Float const part = (along + 0.5 - from.x) / length, across = from.y + (to.y - from.y) * part,
                  low = across - mPixelRatio / 2, high = across + mPixelRatio / 2;
      if (!(high > 0 && low < (isSteep ? mWidth : mHeight))) continue;
      // With perspective the reciprocal of depth runs evenly across the screen, not depth itself:
      // halfway between 100 and 300 the line is at 150.
      Float const depth =
          mView.parallel ? from.z + (to.z - from.z) * part : 1 / (1 / from.z + (1 / to.z - 1 / from.z) * part);
      for (Int32 place = Int32(std::floor(low)); place < high; ++place) {
        Int32 const x = isSteep ? place : along, y = isSteep ? along : place;
        // The part of the pixel that the line covers. With a width of 1 around 7.3 it reaches from
        // 6.8 to 7.8, so pixel 6 gets 0.2 and pixel 7 gets 0.8.
        Float const share = std::min(place + 1.0, high) - std::max<Float>(place, low);
        if (!IsHidden(x, y, depth)) Plot(x, y, color, share);
      }
    }
  }

  void DrawSquare(Vector const& point, Float size, Vector const& color) {
    Vector const place = mView.ToScreen(point);
    if (mView.IsBehind(place.z)) return;
    // Turned down before the conversions to Int32, which far places would overflow.
    if (place.x < -size || place.y < -size || place.x > mWidth + size || place.y > mHeight + size) return;
    Int32 const side = std::max(1, Int32(std::lround(size)));
    // Centres the square on the point: side 3 around 10.5 starts at 9 and ends with 11.
    Int32 const left = Int32(std::floor(place.x - (side - 1) / 2.0)),
                top = Int32(std::floor(place.y - (side - 1) / 2.0));
    // The middle decides for the whole square, so a grip is shown or hidden as one and is not cut
    // by a surface.
    if (IsHidden(Int32(std::floor(place.x)), Int32(std::floor(place.y)), place.z)) return;
    for (Int32 y = top; y < top + side; ++y)
      for (Int32 x = left; x < left + side; ++x) Plot(x, y, color);
  }

  // Two triangles, which share the corners 0 and 2.
  void DrawTexture(DrawRecord const& record) {
    BaseBitmap const& texture = *record.texture;
    Int32 const width = texture.GetWidth(), height = texture.GetHeight();
    // The texture is read once as four floats per pixel, with alpha last, before the loops look up
    // single texels.
    std::vector<Float32> pixels(std::size_t(width) * height * 4);
    for (Int32 y = 0; y < height; ++y) texture.ReadRow(0, y, width, &pixels[std::size_t(y) * width * 4]);
    Bool const isLinear = texture.GetProfile() && texture.GetProfile()->IsLinear();

    std::vector<Vector> corners = record.points;
    // The corners are in pixels of the view and the picture may have more of them, hence the
    // ratio.
    for (Vector& corner : corners) corner *= mPixelRatio;
    auto const [left, right] = std::ranges::minmax(corners, {}, &Vector::x);
    auto const [top, bottom] = std::ranges::minmax(corners, {}, &Vector::y);
    // Clamped to the picture, so a texture beside it gives an empty range; the 1 added at the end
    // takes in the pixel that is only partly covered.
    Int32 const firstX = Int32(std::clamp(left.x, 0.0, Float(mWidth))),
                endX = Int32(std::clamp(right.x + 1, 0.0, Float(mWidth)));
    Int32 const firstY = Int32(std::clamp(top.y, 0.0, Float(mHeight))),
                endY = Int32(std::clamp(bottom.y + 1, 0.0, Float(mHeight)));
    for (Int32 y = firstY; y < endY; ++y)
      for (Int32 x = firstX; x < endX; ++x)
        for (Int32 middle : {1, 3}) {
          Int32 const used[] = {0, middle, 2};
          Float weights[3];
          if (!GetWeights(corners[0], corners[middle], corners[2], x + 0.5, y + 0.5, weights)) continue;
          // Sums of weighted corner colours start at black; without such colours the tint is white
          // and changes nothing.
          Vector uv, tint = record.colors.empty() ? Vector(1, 1, 1) : Vector();
          for (Int32 i = 0; i < 3; ++i) {
            uv += record.uvs[used[i]] * weights[i];
            if (!record.colors.empty()) tint += record.colors[used[i]] * weights[i];
          }
          // A coordinate of exactly 1 would be one texel past the end, so it is held at the last.
          Int32 const u = std::clamp(Int32(uv.x * width), 0, width - 1),
                      v = std::clamp(Int32(uv.y * height), 0, height - 1);
          Float32 const* const texel = &pixels[(std::size_t(v) * width + u) * 4];
          Vector color(texel[0], texel[1], texel[2]);
          if (isLinear) color = TransformColor(color, COLORSPACETRANSFORMATION::LinearToView);
          Plot(x, y, color * tint, record.hasAlpha ? std::clamp(Float(texel[3]), 0.0, 1.0) : 1);
          // A pixel on the common edge lies in both triangles. Stopping at the first keeps a
          // transparent texture from being blended there twice.
          break;
        }
  }

  // False outside the triangle.
  static Bool GetWeights(Vector const& a, Vector const& b, Vector const& c, Float x, Float y, Float weights[3]) {
    // Twice the signed area. The weights divide by it, so the corners may run either way round.
    Float const area = (b.x - a.x) * (c.y - a.y) - (c.x - a.x) * (b.y - a.y);
    if (area == 0) return false;
    weights[1] = ((x - a.x) * (c.y - a.y) - (c.x - a.x) * (y - a.y)) / area;
    weights[2] = ((b.x - a.x) * (y - a.y) - (x - a.x) * (b.y - a.y)) / area;
    weights[0] = 1 - weights[1] - weights[2];
    return weights[0] >= 0 && weights[1] >= 0 && weights[2] >= 0;
  }

  BaseView::Projection const mView;
  Int32 const mWidth, mHeight;
  Float const mPixelRatio;
  std::vector<UChar> mPixels;  // red, green, blue
  ShadedView const* mSurfaces = nullptr;
  Bool mIsOnTop = false;
};
}

// The caller owns the image that is returned; null means that it could not be made.
BaseBitmap* PaintView(BaseDraw& view, ShadedView& surfaces) {
  Int32 width, height;
  BaseView::Projection const projection = view.GetImageProjection(width, height);
  BaseBitmap* image = BaseBitmap::Alloc();
  if (!image || image->Init(width, height) != 1) {
    BaseBitmap::Free(image);
    return nullptr;
  }
  ViewPainter painter(projection, width, height, view.GetPixelRatio());
  painter.DrawGround();
  if (view.GetDocument()) {
    // Has to come before the painter draws, which reads the rows and depths that it fills. Both
    // take their size from the same projection of the view.
    surfaces.Update(view);
    painter.Draw(surfaces);
  }
  // Records come last, so they lie over the surfaces, and later ones over earlier ones.
  for (DrawRecord const& record : view.GetRecords()) painter.Draw(record);
  painter.CopyTo(*image);
  return image;
}
