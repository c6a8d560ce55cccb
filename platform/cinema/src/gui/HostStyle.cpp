/*
 * Paints the widgets flat on top of Qt's fusion style, with colours from the palette of the style
 * option. pixelMetric and sizeFromContents set the sizes, subControlRect divides spin boxes and
 * scroll bars, and drawComplexControl asks it for the same rectangles when it paints, so that the
 * picture and the parts that take the mouse agree. What an override has no case for goes on to
 * QProxyStyle. The style keeps no state between calls, and helpers that change the painter restore
 * it.
 */
#include "cinema/src/gui/HostStyle.h"

#include <QAbstractSpinBox>
#include <QPainter>
#include <QPainterPath>
#include <QProxyStyle>
#include <QStyleOption>

#include "cinema/src/gui/Look.h"

namespace {

constexpr qreal Radius = 2;

// A filled box with an edge of one pixel.
void DrawBox(QPainter& painter, QRect const& place, QColor const& fill, QColor const& edge, qreal radius = Radius) {
  painter.save();
  painter.setRenderHint(QPainter::Antialiasing);
  painter.setPen(edge);
  painter.setBrush(fill);
  // The pen is one pixel wide and runs along the middle of the path. Moved in by half a pixel, it
  // fills whole pixels: a box from 0 to 20 is drawn from 0.5 to 19.5, and its edge covers the
  // pixels 0 and 19. Without that, antialiasing would spread it over two.
  painter.drawRoundedRect(QRectF(place).adjusted(0.5, 0.5, -0.5, -0.5), radius, radius);
  painter.restore();
}

// The only sign of the focus, as PE_FrameFocusRect draws nothing.
QColor EdgeOf(QStyleOption const& option) {
  bool const hasFocus = option.state & QStyle::State_HasFocus && option.state & QStyle::State_Enabled;
  return option.palette.color(hasFocus ? QPalette::Highlight : QPalette::Dark);
}

void DrawPadlock(QPainter& painter, QRectF const& place, QColor const& color) {
  qreal const unit = place.width() / 13;
  painter.save();
  painter.setRenderHint(QPainter::Antialiasing);
  painter.translate(place.topLeft());
  painter.setPen(QPen(color, 1.3 * unit));
  // Qt counts angles in sixteenths of a degree, so this is the upper half of the ellipse. It ends
  // at 1.8 + 3.2 = 5 units, and the pen's square ends carry it past 5.4, where the body begins.
  painter.drawArc(QRectF(4.2 * unit, 1.8 * unit, 4.6 * unit, 6.4 * unit), 0, 180 * 16);
  painter.fillRect(QRectF(3 * unit, 5.4 * unit, 7 * unit, 5.4 * unit), color);
  painter.restore();
}

// Nobody shall take one that is locked for one that is off.
void DrawSwitch(QPainter& painter, QStyleOption const& option, qreal radius) {
  // Only a locked switch that is off becomes a padlock. A locked one that is on, or in between,
  // keeps its box, since the caller paints the mark over it.
  bool const isLocked = !(option.state & QStyle::State_Enabled), isOff = option.state & QStyle::State_Off;
  if (isLocked && isOff) return DrawPadlock(painter, option.rect, option.palette.color(QPalette::PlaceholderText));
  DrawBox(painter, option.rect, option.palette.color(QPalette::Base), EdgeOf(option), radius);
}

// The order counts: a disabled button stays plain even when it is on, and a pressed one does not
// brighten under the mouse.
QColor ButtonFill(QStyleOption const& option) {
  QColor const plain = option.palette.color(QPalette::Button);
  if (!(option.state & QStyle::State_Enabled)) return plain;
  if (option.state & (QStyle::State_Sunken | QStyle::State_On)) return option.palette.color(QPalette::Highlight);
  return option.state & QStyle::State_MouseOver ? plain.lighter(120) : plain;
}

// Cases that are painted here return without asking fusion, so they must draw the element
// completely.
class HostStyle : public QProxyStyle {
 public:
  HostStyle() : QProxyStyle("fusion") {}

  void drawPrimitive(PrimitiveElement element, QStyleOption const* option, QPainter* painter,
                     QWidget const* widget) const override {
    QPalette const& palette = option->palette;
    QColor const text = palette.color(QPalette::Text);
    switch (element) {
      case PE_PanelButtonCommand:
      case PE_PanelButtonTool:
        return DrawBox(*painter, option->rect, ButtonFill(*option), palette.color(QPalette::Shadow));
      case PE_FrameFocusRect:  // the edge shows it
        return;
      case PE_PanelLineEdit:
        // Qt gives a field without a frame a line width of 0, as for the one inside a spin box,
        // whose own box has to show through.
        if (static_cast<QStyleOptionFrame const*>(option)->lineWidth > 0)
          DrawBox(*painter, option->rect, palette.color(QPalette::Base), EdgeOf(*option));
        return;
      case PE_IndicatorCheckBox:
        DrawSwitch(*painter, *option, Radius);
        if (option->state & State_On) DrawTick(*painter, option->rect, text);
        // With a height of 13 the rectangle loses 5 rows above and 5 below, which leaves a bar of
        // 5 x 3 pixels in the middle.
        if (option->state & State_NoChange)
          painter->fillRect(option->rect.adjusted(4, option->rect.height() / 2 - 1, -4, -option->rect.height() / 2 + 1),
                            text);
        return;
      case PE_IndicatorRadioButton:
        DrawSwitch(*painter, *option, option->rect.width() / 2.0);
        // Half the width as radius makes a box round. The dot is only 13 - 8 = 5 pixels wide, and
        // Qt limits the radius to what fits, so it is a circle too.
        if (option->state & State_On)
          DrawBox(*painter, option->rect.adjusted(4, 4, -4, -4), text, text, option->rect.width() / 2.0);
        return;
      case PE_IndicatorArrowDown:
        return DrawArrow(*painter, option->rect, Qt::DownArrow, palette.color(QPalette::ButtonText));
      case PE_IndicatorArrowUp:
        return DrawArrow(*painter, option->rect, Qt::UpArrow, palette.color(QPalette::ButtonText));
      case PE_IndicatorArrowRight:
        return DrawArrow(*painter, option->rect, Qt::RightArrow, palette.color(QPalette::ButtonText));
      case PE_IndicatorArrowLeft:
        return DrawArrow(*painter, option->rect, Qt::LeftArrow, palette.color(QPalette::ButtonText));
      default:
        return QProxyStyle::drawPrimitive(element, option, painter, widget);
    }
  }

  void drawControl(ControlElement element, QStyleOption const* option, QPainter* painter,
                   QWidget const* widget) const override {
    QPalette const& palette = option->palette;
    QRect const& place = option->rect;
    switch (element) {
      case CE_ToolBar:
      case CE_MenuBarEmptyArea:
        painter->fillRect(place, palette.color(QPalette::Window));
        // QRect's bottom() is the last row inside, so the line lies within the bar; the same holds
        // for right() in the header.
        return painter->fillRect(place.x(), place.bottom(), place.width(), 1, palette.color(QPalette::Mid));
      case CE_HeaderSection:
        painter->fillRect(place, palette.color(QPalette::Button));
        return painter->fillRect(place.right(), place.top(), 1, place.height(), palette.color(QPalette::Window));
      case CE_TabBarTabShape: {
        // The chosen tab is one with its page.
        bool const isChosen = option->state & State_Selected;
        // The last column stays unpainted and parts the tab from its neighbour.
        painter->fillRect(place.adjusted(0, 0, -1, 0), palette.color(isChosen ? QPalette::Window : QPalette::Button));
        if (isChosen) painter->fillRect(place.x(), place.y(), place.width() - 1, 2, palette.color(QPalette::Highlight));
        return;
      }
      case CE_ProgressBarGroove:
        return painter->fillRect(place, palette.color(QPalette::Shadow));
      case CE_ProgressBarContents: {
        auto const& bar = *static_cast<QStyleOptionProgressBar const*>(option);
        // A bar from 0 to 200 at 50 gives 0.25, so 30 of 120 pixels. max keeps the division
        // possible when both ends are equal.
        double const part = double(bar.progress - bar.minimum) / std::max(1, bar.maximum - bar.minimum);
        return painter->fillRect(place.x(), place.y(), int(part * place.width()), place.height(),
                                 palette.color(QPalette::Highlight));
      }
      case CE_Splitter: {
        // The shape tells the direction: a handle of 5 x 300 parts left from right and gets an
        // upright line.
        bool const isUpright = place.width() < place.height();
        return painter->fillRect(isUpright ? QRect(place.center().x(), place.y(), 1, place.height())
                                           : QRect(place.x(), place.center().y(), place.width(), 1),
                                 palette.color(QPalette::Mid));
      }
      default:
        return QProxyStyle::drawControl(element, option, painter, widget);
    }
  }

  void drawComplexControl(ComplexControl control, QStyleOptionComplex const* option, QPainter* painter,
                          QWidget const* widget) const override {
    switch (control) {
      case CC_ComboBox:
        DrawBox(*painter, option->rect, ButtonFill(*option), EdgeOf(*option));
        return DrawArrow(*painter, subControlRect(control, option, SC_ComboBoxArrow, widget), Qt::DownArrow,
                         option->palette.color(QPalette::ButtonText));
      case CC_SpinBox: {
        auto const& spin = *static_cast<QStyleOptionSpinBox const*>(option);
        DrawBox(*painter, option->rect, option->palette.color(QPalette::Base), EdgeOf(*option));
        auto const draw = [&](SubControl part, QAbstractSpinBox::StepEnabledFlag can, Qt::ArrowType direction) {
          bool const isHot = option->activeSubControls & part && option->state & State_Enabled;
          // At the maximum stepEnabled lacks StepUpEnabled, so the upper arrow turns grey while
          // the lower one keeps its colour.
          QPalette::ColorGroup const group = spin.stepEnabled & can ? QPalette::Normal : QPalette::Disabled;
          DrawArrow(*painter, subControlRect(control, option, part, widget), direction,
                    option->palette.color(group, isHot ? QPalette::BrightText : QPalette::ButtonText));
        };
        draw(SC_SpinBoxUp, QAbstractSpinBox::StepUpEnabled, Qt::UpArrow);
        return draw(SC_SpinBoxDown, QAbstractSpinBox::StepDownEnabled, Qt::DownArrow);
      }
      case CC_ScrollBar: {
        if (option->subControls & SC_ScrollBarGroove)
          painter->fillRect(option->rect, option->palette.color(QPalette::Window));
        if (!(option->subControls & SC_ScrollBarSlider)) return;
        bool const isHot = option->state & (State_MouseOver | State_Sunken);
        QColor const handle = option->palette.color(QPalette::Light).lighter(isHot ? 150 : 125);
        // Only the painted handle is narrower; the mouse still takes hold of it over the full
        // width of the bar.
        QRect const place = subControlRect(control, option, SC_ScrollBarSlider, widget).adjusted(2, 2, -2, -2);
        return DrawBox(*painter, place, handle, handle, 3);
      }
      default:
        return QProxyStyle::drawComplexControl(control, option, painter, widget);
    }
  }

  QRect subControlRect(ComplexControl control, QStyleOptionComplex const* option, SubControl part,
                       QWidget const* widget) const override {
    QRect const all = option->rect;
    int const arrow = Look::Scaled(12);
    if (control == CC_SpinBox) {
      // A box of 100 x 20 with arrows 12 wide has them in the columns 87 to 98 and the rows 1 to
      // 18, nine rows each. The field for the text ends at column 86, so the two do not overlap.
      QRect const arrows(all.right() - arrow, all.top() + 1, arrow, all.height() - 2);
      if (part == SC_SpinBoxUp) return arrows.adjusted(0, 0, 0, -arrows.height() / 2);
      if (part == SC_SpinBoxDown) return arrows.adjusted(0, arrows.height() / 2, 0, 0);
      if (part == SC_SpinBoxEditField) return all.adjusted(3, 1, -arrow - 1, -1);
    }
    if (control == CC_ScrollBar && part != SC_ScrollBarGroove) {
      // No buttons at the ends.
      auto const& slider = *static_cast<QStyleOptionSlider const*>(option);
      bool const isFlat = slider.orientation == Qt::Horizontal;
      int const length = isFlat ? all.width() : all.height(), range = slider.maximum - slider.minimum;
      // The handle shows how much of the whole is in view. A length of 200, a range of 300 and a
      // page of 100 give 200 * 100 / 400 = 50. The product is taken in 64 bits, as long lists
      // could overflow an int.
      int const handle =
          range > 0 ? std::max(Look::Scaled(20), int(qint64(length) * slider.pageStep / (range + slider.pageStep)))
                    : length;
      // The way is shorter by the handle, so that it ends flush at the maximum. In the example
      // above, position 150 gives 75: the slider takes 75 to 125, the pages what lies before and
      // after. Other parts keep 0 to 0 and so have no area.
      int const start = sliderPositionFromValue(slider.minimum, slider.maximum, slider.sliderPosition, length - handle,
                                                slider.upsideDown);
      int from = 0, to = 0;
      if (part == SC_ScrollBarSlider) from = start, to = start + handle;
      if (part == SC_ScrollBarSubPage) to = start;
      if (part == SC_ScrollBarAddPage) from = start + handle, to = length;
      QRect const place = isFlat ? QRect(from, 0, to - from, all.height()) : QRect(0, from, all.width(), to - from);
      return place.translated(all.topLeft());
    }
    if (control == CC_ScrollBar) return all;
    return QProxyStyle::subControlRect(control, option, part, widget);
  }

  QSize sizeFromContents(ContentsType type, QStyleOption const* option, QSize const& content,
                         QWidget const* widget) const override {
    QSize size = QProxyStyle::sizeFromContents(type, option, content, widget);
    switch (type) {
      case CT_PushButton:
        // The width is counted from the content alone, not from fusion's answer; then the button
        // goes on to take the row height, which lets it line up with fields and boxes beside it.
        size.setWidth(content.width() + Look::Scaled(20));
        [[fallthrough]];
      case CT_ComboBox:
      case CT_LineEdit:
      case CT_SpinBox:
      case CT_CheckBox:
      case CT_RadioButton:
        size.setHeight(Look::Scaled(Look::RowHeight));
        return size;
      case CT_ItemViewItem:
        size.setHeight(std::max(size.height(), Look::Scaled(18)));
        return size;
      default:
        return size;
    }
  }

  int pixelMetric(PixelMetric metric, QStyleOption const* option, QWidget const* widget) const override {
    switch (metric) {
      case PM_IndicatorWidth:
      case PM_IndicatorHeight:
      case PM_ExclusiveIndicatorWidth:
      case PM_ExclusiveIndicatorHeight:
        // The tick and the padlock are laid out on a grid of 13 units, so unscaled one unit is one
        // pixel.
        return Look::Scaled(13);
      case PM_ScrollBarExtent:
        return Look::Scaled(11);
      case PM_ButtonShiftHorizontal:
      case PM_ButtonShiftVertical:
        // The label of a pressed button stays where it is; the fill shows the press.
        return 0;
      default:
        return QProxyStyle::pixelMetric(metric, option, widget);
    }
  }

  int styleHint(StyleHint hint, QStyleOption const* option, QWidget const* widget,
                QStyleHintReturn* result) const override {
    if (hint == SH_EtchDisabledText || hint == SH_DitherDisabledText) return 0;
    if (hint == SH_DialogButtonBox_ButtonsHaveIcons) return 0;  // they are the fallback style's
    return QProxyStyle::styleHint(hint, option, widget, result);
  }

 private:
  static void DrawTick(QPainter& painter, QRect const& place, QColor const& color) {
    painter.save();
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(QPen(color, 1.8, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
    // QRect's width is an int, so the divisor has to be 13.0: 20 / 13 would give 1, and the tick
    // would not grow with its box.
    qreal const unit = place.width() / 13.0;
    QPointF const points[] = {{3 * unit, 6.8 * unit}, {5.5 * unit, 9.3 * unit}, {10 * unit, 3.8 * unit}};
    painter.translate(place.topLeft());
    painter.drawPolyline(points, 3);
    painter.restore();
  }
};

}

// The caller owns the new style, unless it hands it on, as to QApplication::setStyle.
QStyle* MakeHostStyle() { return new HostStyle; }

// The size is the same in every place, which only gives the centre. That is taken from a QRectF,
// because QRect would round it to a whole pixel.
void DrawArrow(QPainter& painter, QRect const& place, int direction, QColor const& color) {
  painter.save();
  painter.setRenderHint(QPainter::Antialiasing);
  painter.translate(QRectF(place).center());
  // The triangle below points down, and Qt turns clockwise, so 90 degrees make it point left.
  // Whatever is none of the three named directions points right.
  int const turn = direction == Qt::DownArrow   ? 0
                   : direction == Qt::LeftArrow ? 90
                   : direction == Qt::UpArrow   ? 180
                                                : 270;
  painter.rotate(turn);
  qreal const half = Look::Scaled(3);
  // Unscaled, half is 3 and the corners are -3, -1.5 and 3, -1.5 and 0, 2.
  QPolygonF const triangle({{-half, -half / 2}, {half, -half / 2}, {0, half / 2 + 0.5}});
  painter.setPen(Qt::NoPen);
  painter.setBrush(color);
  painter.drawPolygon(triangle);
  painter.restore();
}
