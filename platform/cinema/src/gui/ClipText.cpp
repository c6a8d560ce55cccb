/*
 * Turns short texts into 8-bit coverage masks with Qt, and keeps the sign widths and finished
 * masks of each font. Measuring, asking for the height and drawing go through Find, which makes a
 * font at its first use and empties the whole store once it holds too much. A mask returned by
 * DrawText lives in that store, so a later call with another font or text may destroy it.
 */
#include "cinema/src/gui/ClipText.h"

#include <QApplication>
#include <QFontMetricsF>
#include <QPainter>
#include <array>
#include <cmath>
#include <map>
#include <string>

#include "cinema/src/gui/ToQt.h"

namespace {

constexpr std::size_t SimpleSigns = 0x300;  // from there on neighbours change each other's shape

struct Font {
  explicit Font(ClipFont wanted) : qt(QApplication::font()), metrics(qt) {
    qt.setPixelSize(wanted.height);
    qt.setBold(wanted.isBold);
    qt.setKerning(false);  // so that widths add up
    metrics = QFontMetricsF(qt);
    // -1 marks a sign not measured yet; 0 would not do, since a sign may really have no width.
    widths.fill(-1);
  }
  Float Measure(String const& text) {
    Float width = 0;
    for (Int64 i = 0; i < text.GetLength(); ++i) {
      auto const sign = std::size_t(text[i]);
      // One such sign drops the sum so far and lets Qt measure the whole text in its joined shape.
      if (sign >= SimpleSigns) return metrics.horizontalAdvance(ToQt(text));
      if (widths[sign] < 0) widths[sign] = Float32(metrics.horizontalAdvance(QChar(ushort(sign))));
      width += Float(widths[sign]);
    }
    return width;
  }
  QFont qt;
  QFontMetricsF metrics;
  std::array<Float32, SimpleSigns> widths;
  std::map<std::string, TextMask> drawn;
};

// Entries of a map stay where they are when others are added, so a Font pointer holds until
// ForgetTexts.
std::map<ClipFont, Font> gFonts;
std::size_t gBytes = 0;  // of all that is drawn

// Zooming makes a font for every size.
Font* Find(ClipFont font) {
  constexpr std::size_t MostFonts = 64, MostBytes = 16 << 20;
  if (!qobject_cast<QApplication*>(QCoreApplication::instance())) return nullptr;
  auto const found = gFonts.find(font);
  // The size is looked at before a mask is added, so the last one may carry the total past the
  // limit. With 64 fonts a known one is still served; a 65th empties the store.
  if (found != gFonts.end() && gBytes < MostBytes) return &found->second;
  if (gFonts.size() >= MostFonts || gBytes >= MostBytes) ForgetTexts();
  return &gFonts.try_emplace(font, font).first->second;
}

}

void ForgetTexts() {
  gFonts.clear();
  gBytes = 0;
}

Int32 MeasureText(ClipFont font, String const& text) {
  Font* const found = Find(font);
  return found ? Int32(std::ceil(found->Measure(text))) : 0;
}
Int32 GetFontHeight(ClipFont font) {
  Font* const found = Find(font);
  return found ? Int32(std::ceil(found->metrics.height())) : 0;
}

TextMask const& DrawText(ClipFont font, String const& text) {
  static TextMask const empty;
  Font* const found = text.IsEmpty() ? nullptr : Find(font);
  if (!found) return empty;
  // The entry is made first and filled below; a text drawn before returns here with its finished
  // mask.
  auto const [entry, isNew] = found->drawn.try_emplace(text.ToUtf8());
  TextMask& mask = entry->second;
  if (!isNew) return mask;

  // Letters may reach a little beyond their width.
  mask.width = Int32(std::ceil(found->Measure(text))) + font.height / 4 + 1;
  mask.height = Int32(std::ceil(found->metrics.height()));
  QImage image(mask.width, mask.height, QImage::Format_Grayscale8);
  image.fill(Qt::black);
  QPainter painter(&image);
  painter.setFont(found->qt);
  painter.setPen(Qt::white);
  painter.drawText(QPointF(0, std::round(found->metrics.ascent())), ToQt(text));
  painter.end();
  mask.coverage.resize(std::size_t(mask.width) * std::size_t(mask.height));
  // Copied row by row because QImage pads its lines to 4 bytes: a mask 10 wide has lines of 12
  // there, but of 10 in coverage.
  for (Int32 y = 0; y < mask.height; ++y)
    std::copy_n(image.constScanLine(y), mask.width, mask.coverage.data() + std::size_t(y) * std::size_t(mask.width));
  gBytes += mask.coverage.size();
  return mask;
}
