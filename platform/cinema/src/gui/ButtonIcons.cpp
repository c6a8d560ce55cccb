/*
 * Draws the icons of certain commands from lines and polygons, so that no image files are needed.
 * DrawButtonIcon looks the id up in a table, prepares a transparent image with a light, rounded
 * pen and lets the entry's function draw on it. The functions take their color from that pen, so
 * it has to be set before they run. An id that is not in the table gives null.
 */
#include "cinema/src/gui/ButtonIcons.h"

#include <QImage>
#include <QPainter>
#include <QPainterPath>

#include "cinema/BaseBitmap.h"
#include "cinema/src/gui/ToQt.h"

namespace {

constexpr QColor Line(0xD8, 0xD8, 0xD8), Accent(0xFF, 0xA6, 0x00);

// All in a square of 32 pixels. Outlines are drawn by the painter's pen, which is 2.5 wide.
using Draw = void (*)(QPainter&);

void DrawPointer(QPainter& painter) {
  // Filled in the color of whatever pen is set, which DrawPressedPointer relies on.
  painter.setBrush(painter.pen().color());
  painter.drawPolygon(QPolygonF({{9, 5}, {9, 24}, {13.5, 20}, {17, 27}, {20, 25.5}, {16.5, 18.5}, {22.5, 18}}));
}
void DrawPressedPointer(QPainter& painter) {
  // Replaces the pen first, so that DrawPointer fills in the accent color, too; the outline is
  // thinner here than the usual 2.5.
  painter.setPen(QPen(Accent, 1.5));
  DrawPointer(painter);
}
void DrawScene(QPainter& painter) {
  // The hexagon is the outline of a cube. The lines after it are the three inner edges, which meet
  // in the center at (16, 16).
  painter.drawPolygon(QPolygonF({{16, 4}, {27, 10}, {27, 22}, {16, 28}, {5, 22}, {5, 10}}));
  painter.drawPolyline(QPolygonF({{5, 10}, {16, 16}, {27, 10}}));
  painter.drawLine(16, 16, 16, 28);
}
void DrawCamera(QPainter& painter) {
  painter.drawRoundedRect(QRectF(4, 10, 16, 13), 2, 2);
  painter.setBrush(painter.pen().color());
  painter.drawPolygon(QPolygonF({{22, 16.5}, {28, 11}, {28, 22}}));
}
void DrawForward(QPainter& painter) {
  painter.drawPolyline(QPolygonF({{17, 7}, {26, 16}, {17, 25}}));
  painter.drawLine(6, 16, 25, 16);
}
void DrawBack(QPainter& painter) {
  // Together with the scale this maps x to 32 - x: the tip of the forward arrow at 26 lands on 6.
  painter.translate(32, 0);
  painter.scale(-1, 1);
  DrawForward(painter);
}
void DrawParent(QPainter& painter) {
  painter.drawPolyline(QPolygonF({{7, 15}, {16, 6}, {25, 15}}));
  painter.drawLine(16, 7, 16, 26);
}
void DrawHome(QPainter& painter) {
  painter.drawPolyline(QPolygonF({{4, 16}, {16, 5}, {28, 16}}));
  painter.drawPolyline(QPolygonF({{8, 14}, {8, 27}, {24, 27}, {24, 14}}));
}
void DrawPan(QPainter& painter) {
  for (int i = 0; i < 4; ++i) {
    painter.drawLine(QPointF(16, 16), QPointF(16, 5));
    painter.drawPolyline(QPolygonF({{12, 8.5}, {16, 4.5}, {20, 8.5}}));
    // Moves the origin to the center for the turn and back again. The turns add up, so the same
    // upward arrow is drawn up, right, down and left.
    painter.translate(16, 16);
    painter.rotate(90);
    painter.translate(-16, -16);
  }
}
void DrawZoom(QPainter& painter) {
  painter.drawEllipse(QPointF(13.5, 13.5), 8.5, 8.5);
  painter.drawLine(QPointF(20, 20), QPointF(27, 27));
}
void DrawPanel(QPainter& painter) {
  painter.drawRect(QRectF(4, 6, 24, 20));
  // Starts one pixel inside the frame and covers its left part; DrawNoPanel has only a dividing
  // line there.
  painter.fillRect(QRectF(5, 7, 8, 18), painter.pen().color());
}
void DrawNoPanel(QPainter& painter) {
  painter.drawRect(QRectF(4, 6, 24, 20));
  painter.drawLine(QPointF(13, 6), QPointF(13, 26));
}

// Ids may share a drawing: 1019740 and 300000126 both get DrawBack.
constexpr struct {
  Int32 id;
  Draw draw;
} Icons[] = {{200000270, DrawPointer}, {200000271, DrawPressedPointer},
             {5105, DrawScene},        {12100, DrawCamera},
             {1019739, DrawForward},   {1019740, DrawBack},
             {1019911, DrawHome},      {13563, DrawPan},
             {13564, DrawZoom},        {465001731, DrawPanel},
             {465001732, DrawNoPanel}, {300000126, DrawBack},
             {300000127, DrawForward}, {300000128, DrawParent}};

}

BaseBitmap* DrawButtonIcon(Int32 id) {
  constexpr int Size = 32;
  for (auto const& icon : Icons) {
    if (icon.id != id) continue;
    QImage image(Size, Size, QImage::Format_ARGB32);
    // A new QImage has undefined pixels, so it must be cleared before anything is drawn.
    image.fill(Qt::transparent);
    QPainter painter(&image);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(QPen(Line, 2.5, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
    icon.draw(painter);
    // The painter has to let go of the image before it is converted.
    painter.end();
    return FromQt(image);
  }
  return nullptr;
}
