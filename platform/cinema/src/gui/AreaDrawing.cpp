// What user areas draw with, inside Draw and DrawMsg.
#include <QApplication>
#include <QFontMetrics>
#include <QPainter>
#include <QWidget>

#include "cinema/GuiColors.h"
#include "cinema/src/gui/Area.h"
#include "cinema/src/gui/ToQt.h"

namespace {

// Texts are measured before the first drawing, too.
QFontMetrics MetricsOf(AreaState const& state) {
  // Outside Draw and DrawMsg the painter is null, so the widget's font is measured, and without a
  // widget the application's. A font set with UseFont therefore counts only while the painter is
  // there.
  return state.painter ? state.painter->fontMetrics()
                       : QFontMetrics(state.widget ? state.widget->font() : QApplication::font());
}

}

// The widget is drawn off the screen anyway.
void GeUserArea::BeginOffscreen(Int32, Int32, Int32, Int32) {}

void GeUserArea::UsePen(Int32 colorId) { UsePen(GetGuiColor(colorId)); }
// The pen carries the color for strokes and boxes alike; FillBox reads it back from there.
void GeUserArea::UsePen(Vector const& color) {
  if (mState->painter) mState->painter->setPen(ToQt(color));
}
// Both corners belong to the box: x1 = 0 and x2 = 9 fill ten columns.
void GeUserArea::FillBox(Int32 x1, Int32 y1, Int32 x2, Int32 y2) {
  QPainter* const painter = mState->painter;
  if (painter) painter->fillRect(QRect(QPoint(x1, y1), QPoint(x2, y2)), painter->pen().color());
}
void GeUserArea::DrawStroke(Int32 x1, Int32 y1, Int32 x2, Int32 y2) {
  if (mState->painter) mState->painter->drawLine(x1, y1, x2, y2);
}

void GeUserArea::UseFont(Int32 font) {
  constexpr Int32 Bold = 2;
  if (!mState->painter) return;
  // Starts from the widget's font each time, so bold does not stick: any id but 2 brings back the
  // regular weight.
  QFont chosen = mState->widget->font();
  chosen.setBold(font == Bold);
  mState->painter->setFont(chosen);
}
void GeUserArea::UseTextColors(Int32 textId, Int32 backgroundId) {
  mState->textColor = textId;
  mState->textBackground = backgroundId;
}
// Takes y as the top of the text, while Qt wants the baseline: y = 10 with an ascent of 12 draws
// at 22. The pen is put back afterwards because the next FillBox or DrawStroke takes its color
// from it.
void GeUserArea::PutText(String const& text, Int32 x, Int32 y) {
  QPainter* const painter = mState->painter;
  if (!painter) return;
  QPen const pen = painter->pen();
  painter->setPen(ToQt(GetGuiColor(mState->textColor)));
  painter->drawText(x, y + painter->fontMetrics().ascent(), ToQt(text));
  painter->setPen(pen);
}

Int32 GeUserArea::TextWidth(String const& text) const { return MetricsOf(*mState).horizontalAdvance(ToQt(text)); }
Int32 GeUserArea::FontHeight() const { return MetricsOf(*mState).height(); }
Int32 GeUserArea::BaseLine() const { return MetricsOf(*mState).ascent(); }

void GeUserArea::PutBitmap(BaseBitmap const* bmp, Int32 x, Int32 y, Int32 w, Int32 h, Int32 sx, Int32 sy, Int32 sw,
                           Int32 sh, Int32 mode) {
  constexpr Int32 Copy = 0;
  if (!mState->painter || !bmp) return;
  QImage const image = ViewOf(*bmp, sx, sy, sw, sh, mode != Copy);
  // Equal sizes are drawn pixel for pixel. The hint is set on every call, so smoothing from a
  // scaled bitmap does not carry over to the next one.
  Bool const isScaled = w != sw || h != sh;
  mState->painter->setRenderHint(QPainter::SmoothPixmapTransform, isScaled);
  isScaled ? mState->painter->drawImage(QRect(x, y, w, h), image) : mState->painter->drawImage(x, y, image);
}
