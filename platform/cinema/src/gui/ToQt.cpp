#include "cinema/src/gui/ToQt.h"

#include <QColor>
#include <QImage>
#include <algorithm>

#include "cinema/BaseBitmap.h"
#include "cinema/Icons.h"

namespace {

// Part of a bitmap; `alpha` may be null.
QImage Copy(BaseBitmap const& bitmap, BaseBitmap const* alpha, int left, int top, int width, int height) {
  QImage image(width, height, alpha ? QImage::Format_ARGB32 : QImage::Format_RGB32);
  for (int y = 0; y < image.height(); ++y) {
    auto* const line = reinterpret_cast<QRgb*>(image.scanLine(y));
    for (int x = 0; x < image.width(); ++x) {
      Int32 r, g, b;
      bitmap.GetPixel(left + x, top + y, r, g, b);
      line[x] = alpha ? qRgba(r, g, b, bitmap.GetAlpha(alpha, left + x, top + y)) : qRgb(r, g, b);
    }
  }
  return image;
}

}

QString ToQt(String const& text) { return QString::fromStdString(text.ToUtf8()); }
String FromQt(QString const& text) {
  QByteArray const utf8 = text.toUtf8();
  return String::FromUtf8(utf8.constData(), utf8.size());
}

QColor ToQt(Vector const& color) {
  auto const part = [](Float value) { return float(std::clamp(value, 0.0, 1.0)); };
  return QColor::fromRgbF(part(color.x), part(color.y), part(color.z));
}
Vector FromQt(QColor const& color) { return {color.redF(), color.greenF(), color.blueF()}; }

QImage ToQt(BaseBitmap const& bitmap) {
  return Copy(bitmap, bitmap.GetInternalAlpha(), 0, 0, bitmap.GetWidth(), bitmap.GetHeight());
}

QImage ToQt(NodeIcon const& icon) {
  if (!icon.bmp) return {};
  return Copy(*icon.bmp, icon.bmp->GetInternalAlpha(), icon.x, icon.y, icon.w, icon.h);
}

BaseBitmap* FromQt(QImage const& image) {
  AutoAlloc<BaseBitmap> bitmap;
  bool const hasAlpha = image.hasAlphaChannel();
  if (!bitmap || bitmap->Init(image.width(), image.height(), hasAlpha ? 32 : 24) != 1) return nullptr;
  BaseBitmap* const alpha = hasAlpha ? bitmap->GetInternalAlpha() : nullptr;
  QImage const plain = image.convertToFormat(QImage::Format_ARGB32);
  for (int y = 0; y < plain.height(); ++y) {
    auto const* const line = reinterpret_cast<QRgb const*>(plain.constScanLine(y));
    for (int x = 0; x < plain.width(); ++x) {
      bitmap->SetPixel(x, y, qRed(line[x]), qGreen(line[x]), qBlue(line[x]));
      if (alpha) bitmap->SetAlpha(alpha, x, y, qAlpha(line[x]));
    }
  }
  return bitmap.Release();
}

int ToPixels(Int32 size) {
  constexpr Int32 Shifted = 1 << 14;
  return size >= Shifted ? size >> 14 : std::max(size, 0);
}
