#pragma once

#include "cinema/GuiTypes.h"
#include "cinema/String.h"
#include "cinema/Vector.h"

class QColor;
class QImage;
class QString;

// Between the host's types and Qt's. Callers include the Qt class.
QString ToQt(String const& text);
String FromQt(QString const& text);
QColor ToQt(Vector const& color);  // clamped to 0..1
Vector FromQt(QColor const& color);
QImage ToQt(BaseBitmap const& bitmap);  // a copy, with its internal alpha
QImage ToQt(NodeIcon const& icon);
// Part of a bitmap for drawing it now: where the pixels fit it only points to them.
QImage ViewOf(BaseBitmap const& bitmap, int x, int y, int width, int height, Bool withAlpha = true);
BaseBitmap* FromQt(QImage const& image);  // the caller's; null: out of memory

int ToPixels(Int32 size);  // both ways to write a size of gadgets and groups
