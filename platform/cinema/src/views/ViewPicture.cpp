// The picture of a view: edges of polygons, then what was drawn.
#include <algorithm>

#include "cinema/BaseBitmap.h"
#include "cinema/BaseDocument.h"
#include "cinema/ColorProfile.h"
#include "cinema/Colour.h"
#include "cinema/GuiColors.h"
#include "cinema/src/views/ViewScene.h"

namespace {
constexpr Vector backgroundColor(0.25, 0.25, 0.25), groundColor(0.32, 0.32, 0.32), edgeColor(0.5, 0.5, 0.5);

class ViewPainter {
 public:
  ViewPainter(BaseDraw& view, BaseBitmap& image, Int32 width, Int32 height)
      : mView(view.GetProjection()), mImage(image), mWidth(width), mHeight(height) {
    for (Int32 y = 0; y < height; ++y)
      for (Int32 x = 0; x < width; ++x) Plot(x, y, backgroundColor);
  }

  // Where the ground is, on which things stand.
  void DrawGround() {
    constexpr Float Reach = 1000, Step = 100;
    for (Float at = -Reach; at <= Reach; at += Step) {
      DrawLine({at, 0, -Reach}, {at, 0, Reach}, groundColor);
      DrawLine({-Reach, 0, at}, {Reach, 0, at}, groundColor);
    }
  }

  void Draw(ShownMesh const& shown) {
    Vector const color = shown.object->HasBits(NodeBit::Selected) ? GetViewColor(ViewColor::SelectedObject) : edgeColor;
    Vector const* const points = shown.mesh->GetPoints();
    for (Int32 i = 0; i < shown.mesh->GetPolygonCount(); ++i) {
      auto const& [a, b, c, d] = shown.mesh->GetPolygons()[i];
      for (auto const& [from, to] : {std::pair(a, b), std::pair(b, c), std::pair(c, d), std::pair(d, a)})
        DrawLine(shown.place * points[from], shown.place * points[to], color);
    }
  }

  void Draw(DrawRecord const& record) {
    switch (record.kind) {
      case DrawKind::Line:
        for (std::size_t i = 1; i < record.points.size(); ++i)
          DrawLine(record.points[i - 1], record.points[i], record.color);
        return;
      case DrawKind::Grip:
      case DrawKind::Points:
        for (std::size_t i = 0; i < record.points.size(); ++i)
          DrawSquare(record.points[i], record.size, record.colors.empty() ? record.color : record.colors[i]);
        return;
      case DrawKind::Texture:
        DrawTexture(record);
    }
  }

 private:
  void Plot(Int32 x, Int32 y, Vector const& color, Float alpha = 1) {
    Int32 r = 0, g = 0, b = 0;
    if (alpha < 1) mImage.GetPixel(x, y, r, g, b);
    auto const mix = [alpha](Int32 below, Float above) {
      return Int32(std::lround(below * (1 - alpha) + std::clamp(above, 0.0, 1.0) * 255 * alpha));
    };
    mImage.SetPixel(x, y, mix(r, color.x), mix(g, color.y), mix(b, color.z));
  }

  void DrawLine(Vector const& a, Vector const& b, Vector const& color) {
    std::pair<Vector, Vector> line;
    if (!ProjectLine(mView, a, b, line)) return;
    Vector const from = line.first, way = line.second - from;

    // The part of it that lies in the picture.
    Float start = 0, end = 1;
    for (auto const& [place, step, size] : {std::tuple(from.x, way.x, mWidth), std::tuple(from.y, way.y, mHeight)}) {
      if (step == 0 && (place < 0 || place >= size)) return;
      if (step == 0) continue;
      Float const enters = -place / step, leaves = (size - place) / step;
      start = std::max(start, std::min(enters, leaves));
      end = std::min(end, std::max(enters, leaves));
    }
    if (start > end) return;

    Int32 const steps = std::max(1, Int32(std::ceil(std::max(std::abs(way.x), std::abs(way.y)) * (end - start))));
    for (Int32 i = 0; i <= steps; ++i) {
      Vector const place = from + way * (start + (end - start) * i / steps);
      Plot(Int32(std::floor(place.x)), Int32(std::floor(place.y)), color);
    }
  }

  void DrawSquare(Vector const& point, Float size, Vector const& color) {
    Vector const place = mView.ToScreen(point);
    if (mView.IsBehind(place.z)) return;
    if (place.x < -size || place.y < -size || place.x > mWidth + size || place.y > mHeight + size) return;
    Int32 const side = std::max(1, Int32(std::lround(size)));
    Int32 const left = Int32(std::floor(place.x - (side - 1) / 2.0)),
                top = Int32(std::floor(place.y - (side - 1) / 2.0));
    for (Int32 y = top; y < top + side; ++y)
      for (Int32 x = left; x < left + side; ++x) Plot(x, y, color);
  }

  // Two triangles, which share the corners 0 and 2.
  void DrawTexture(DrawRecord const& record) {
    BaseBitmap const& texture = *record.texture;
    Int32 const width = texture.GetWidth(), height = texture.GetHeight();
    std::vector<Float32> pixels(std::size_t(width) * height * 4);
    for (Int32 y = 0; y < height; ++y) texture.ReadRow(0, y, width, &pixels[std::size_t(y) * width * 4]);
    Bool const isLinear = texture.GetProfile() && texture.GetProfile()->IsLinear();

    auto const& corners = record.points;
    auto const [left, right] = std::ranges::minmax(corners, {}, &Vector::x);
    auto const [top, bottom] = std::ranges::minmax(corners, {}, &Vector::y);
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
          Vector uv, tint = record.colors.empty() ? Vector(1, 1, 1) : Vector();
          for (Int32 i = 0; i < 3; ++i) {
            uv += record.uvs[used[i]] * weights[i];
            if (!record.colors.empty()) tint += record.colors[used[i]] * weights[i];
          }
          Int32 const u = std::clamp(Int32(uv.x * width), 0, width - 1),
                      v = std::clamp(Int32(uv.y * height), 0, height - 1);
          Float32 const* const texel = &pixels[(std::size_t(v) * width + u) * 4];
          Vector color(texel[0], texel[1], texel[2]);
          if (isLinear) color = TransformColor(color, COLORSPACETRANSFORMATION::LinearToView);
          Plot(x, y, color * tint, record.hasAlpha ? std::clamp(Float(texel[3]), 0.0, 1.0) : 1);
          break;
        }
  }

  // False outside the triangle.
  static Bool GetWeights(Vector const& a, Vector const& b, Vector const& c, Float x, Float y, Float weights[3]) {
    Float const area = (b.x - a.x) * (c.y - a.y) - (c.x - a.x) * (b.y - a.y);
    if (area == 0) return false;
    weights[1] = ((x - a.x) * (c.y - a.y) - (c.x - a.x) * (y - a.y)) / area;
    weights[2] = ((b.x - a.x) * (y - a.y) - (x - a.x) * (b.y - a.y)) / area;
    weights[0] = 1 - weights[1] - weights[2];
    return weights[0] >= 0 && weights[1] >= 0 && weights[2] >= 0;
  }

  BaseView::Projection const mView;
  BaseBitmap& mImage;
  Int32 const mWidth, mHeight;
};
}

BaseBitmap* PaintView(BaseDraw& view) {
  Int32 right, bottom;
  view.GetFrameScreen(nullptr, nullptr, &right, &bottom);
  BaseBitmap* image = BaseBitmap::Alloc();
  if (!image || image->Init(right + 1, bottom + 1) != 1) {
    BaseBitmap::Free(image);
    return nullptr;
  }
  ViewPainter painter(view, *image, right + 1, bottom + 1);
  painter.DrawGround();
  if (BaseDocument* const document = view.GetDocument())
    for (ShownMesh const& shown : GetShownMeshes(*document)) painter.Draw(shown);
  for (DrawRecord const& record : view.GetRecords()) painter.Draw(record);
  return image;
}
