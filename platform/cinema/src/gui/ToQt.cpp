/*
 * Converts text, colours and images between the host's types and Qt's, and turns size values into
 * pixels. Both conversions of a picture to Qt go through ViewOf, which clips the wanted part to
 * the bitmap and then either points to the stored pixels or builds a new image row by row. Since
 * the first way only borrows memory, those two conversions copy its result before they return it.
 * The way back writes whole rows for an opaque image, and pixel by pixel for one with alpha.
 */
#include "cinema/src/gui/ToQt.h"

#include <QColor>
#include <QImage>
#include <algorithm>
#include <vector>

#include "cinema/BaseBitmap.h"
#include "cinema/Icons.h"
#include "cinema/src/render/BitmapContent.h"
#include "cinema/src/render/PixelBuffer.h"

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

QImage ViewOf(BaseBitmap const& bitmap, int x, int y, int width, int height, Bool withAlpha) {
  PixelBuffer const* const pixels = ContentOf(bitmap).pixels.get();
  QRect const part = QRect(x, y, width, height) & QRect(0, 0, bitmap.GetWidth(), bitmap.GetHeight());
  if (!pixels || part.isEmpty()) return {};
  BaseBitmap const* const alpha = withAlpha ? bitmap.GetInternalAlpha() : nullptr;
  // The stored bytes can serve as they are only if they are 8-bit RGB and no alpha has to be mixed
  // in. The stride is that of the whole bitmap, not of the part, so that each step down lands in
  // the same column. QImage does not own this memory: such a view must not outlive the bitmap's
  // pixels.
  if (pixels->mode == ColourMode::Rgb8 && !alpha)
    return QImage(pixels->At(part.x(), part.y()), part.width(), part.height(), pixels->width * pixels->pixelBytes,
                  QImage::Format_RGB888);

  QImage image(part.size(), alpha ? QImage::Format_ARGB32 : QImage::Format_RGB32);
  // Four floats for each pixel, so a part 10 pixels wide needs 40. Of the alpha bitmap only the
  // first of the four is used.
  std::vector<Float32> color(std::size_t(part.width()) * 4), opacity(color.size());
  // Adding 0.5 rounds instead of cutting off: 0.5 gives 128, and 1.0 gives 255.5, which is cut to
  // 255.
  auto const toByte = [](Float32 value) { return int(std::clamp(value, 0.f, 1.f) * 255 + 0.5f); };
  for (int row = 0; row < image.height(); ++row) {
    auto* const line = reinterpret_cast<QRgb*>(image.scanLine(row));
    bitmap.ReadRow(part.x(), part.y() + row, part.width(), color.data());
    if (alpha) alpha->ReadRow(part.x(), part.y() + row, part.width(), opacity.data());
    for (std::size_t i = 0; i < color.size(); i += 4)
      line[i / 4] =
          qRgba(toByte(color[i]), toByte(color[i + 1]), toByte(color[i + 2]), alpha ? toByte(opacity[i]) : 255);
  }
  return image;
}

QImage ToQt(BaseBitmap const& bitmap) { return ViewOf(bitmap, 0, 0, bitmap.GetWidth(), bitmap.GetHeight()).copy(); }
QImage ToQt(NodeIcon const& icon) {
  return icon.bmp ? ViewOf(*icon.bmp, icon.x, icon.y, icon.w, icon.h).copy() : QImage();
}

BaseBitmap* FromQt(QImage const& image) {
  AutoAlloc<BaseBitmap> bitmap;
  bool const hasAlpha = image.hasAlphaChannel();
  // Until Release hands the bitmap over, it belongs to the AutoAlloc, so this early return leaves
  // nothing behind.
  if (!bitmap || bitmap->Init(image.width(), image.height(), hasAlpha ? 32 : 24) != 1) return nullptr;
  if (!hasAlpha) {
    QImage const plain = image.convertToFormat(QImage::Format_RGB888);
    for (int y = 0; y < plain.height(); ++y)
      bitmap->WriteRow(0, y, plain.width(), plain.constScanLine(y), 3, ColourMode::Rgb8);
    return bitmap.Release();
  }

  BaseBitmap* const alpha = bitmap->GetInternalAlpha();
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
  // From 1 << 14 on, a size counts as pixels shifted up by 14 bits: 100 << 14 gives 100. Below
  // that it is plain pixels, so 16383 stays 16383 while 16384 gives 1. Negative sizes become 0.
  constexpr Int32 Shifted = 1 << 14;
  return size >= Shifted ? size >> 14 : std::max(size, 0);
}
