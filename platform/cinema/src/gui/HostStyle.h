#pragma once

class QColor;
class QPainter;
class QRect;
class QStyle;

// Qt's style "fusion", flat: no gradients, one-pixel edges, every control as high as a row.
QStyle* MakeHostStyle();
void DrawArrow(QPainter& painter, QRect const& place, int direction, QColor const& color);  // Qt::ArrowType
