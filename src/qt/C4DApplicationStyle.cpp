/*
 * Gives Qt widgets a dark look on top of another style. The polish methods set colours and
 * margins; the drawing and measuring methods treat selected elements themselves and pass the rest
 * on to KestalStyle, QProxyStyle or the base style. Group boxes are painted and measured from the
 * same GroupBoxPlaces, so that what is drawn and what reacts to the mouse coincide.
 * setC4DApplicationStyleForQt installs the style over the application's present one and registers
 * the step that puts the former back.
 */
#include "qt/C4DApplicationStyle.h"

#include <QAbstractItemView>
#include <QApplication>
#include <QMenu>
#include <QPainter>
#include <QStyleOption>
#include <QToolButton>

#include "plugin/PluginRegister.h"
#include "qt/QtSetup.h"

namespace Kestal::Nubrix {

namespace {

struct PaletteRow {
  QPalette::ColorRole role;
  unsigned int rgb;
  // Empty: the disabled state shows the same colour as the others.
  Optional<unsigned int> disabled = {};
};

// Where the parts of a group box lie: a band with an arrow and a title, and below it the content.
struct GroupBoxPlaces {
  // With a font 16 high and a box from (0, 0) to right edge 199, bottom() is 20. The band covers
  // rows 0 to 20, the arrow columns 0 to 20, the title columns 21 to 199, and the content starts
  // at row 21. A QRect made of two points includes both.
  explicit GroupBoxPlaces(QStyleOptionGroupBox const& option)
      : height(option.fontMetrics.height()),
        band(QPoint(option.rect.left(), option.rect.top()), QPoint(option.rect.right(), bottom(option))),
        arrow(QPoint(0, option.rect.top()), QPoint(height + 4, bottom(option))),
        title(QPoint(height + 5, option.rect.top()), QPoint(option.rect.right(), bottom(option))),
        contents(QPoint(option.rect.left(), bottom(option) + 1), option.rect.bottomRight()) {}
  int bottom(QStyleOptionGroupBox const& option) const { return option.rect.top() + height + 4; }

  // Must stay declared before the rectangles: members are initialised in order of declaration, and
  // bottom() reads height for each of them.
  int const height;
  QRect const band, arrow, title, contents;
};

// Climbs past window borders too, for a dialog or popup can have a parent widget, where
// QWidget::window() would stop. Null gives null.
QWidget const* findTopLevel(QWidget const* widget) {
  while (widget && widget->parentWidget()) widget = widget->parentWidget();
  return widget;
}

}

void updatePalette(QPalette& palette, QPalette::ColorRole role, unsigned int rgb, Optional<unsigned int> disabled,
                   Optional<unsigned int> inactive) {
  // All groups come first, since this also sets Disabled and Inactive. Done last, it would wipe
  // out the two special colours below.
  palette.setBrush(QPalette::All, role, QColor::fromRgb(rgb));
  if (disabled) palette.setBrush(QPalette::Disabled, role, QColor::fromRgb(*disabled));
  if (inactive) palette.setBrush(QPalette::Inactive, role, QColor::fromRgb(*inactive));
}

void C4DApplicationStyle::polish(QPalette& palette) {
  PaletteRow const rows[] = {{QPalette::Window, 0x404040},
                             {QPalette::WindowText, 0xF0F0F0, 0xA0A0A0},
                             {QPalette::Button, 0x333333},
                             {QPalette::ButtonText, 0xC0C0C0, 0xA0A0A0},
                             {QPalette::Base, 0x505050},
                             {QPalette::AlternateBase, 0x484848},
                             {QPalette::Text, 0xF0F0F0, 0xA0A0A0},
                             {QPalette::Highlight, 0x6080C0, 0x485868},
                             {QPalette::HighlightedText, 0xF0F0F0, 0xA0A0A0},
                             {QPalette::Light, 0x505050},
                             {QPalette::Midlight, 0x505050},
                             {QPalette::Mid, 0x303030},
                             {QPalette::Dark, 0x303030},
                             {QPalette::Shadow, 0x202020},
                             {QPalette::ToolTipBase, 0xF0F0F0},
                             {QPalette::ToolTipText, 0x000000},
                             {QPalette::PlaceholderText, 0x808080, 0x606060},
                             {QPalette::Link, 0x2BC7FF},
                             {QPalette::LinkVisited, 0x2BC7FF}};
  // WindowText, for instance, becomes 0xF0F0F0 in all groups and then 0xA0A0A0 in the disabled
  // one, while Window stays 0x404040 throughout.
  for (PaletteRow const& row : rows) updatePalette(palette, row.role, row.rgb, row.disabled);
}

void C4DApplicationStyle::polish(QWidget* widget) {
  KestalStyle::polish(widget);
  if (auto* const button = qobject_cast<QToolButton*>(widget)) {
    button->setAutoRaise(true);
  } else if (auto* const view = qobject_cast<QAbstractItemView*>(widget)) {
    // A changed copy is set back on the view, so this greyer highlight holds for item views while
    // other widgets keep the one of the application's palette.
    QPalette palette = view->palette();
    updatePalette(palette, QPalette::Highlight, 0x606878, 0x505458);
    view->setPalette(palette);
    // Shows the Base and AlternateBase colours of the palette in turn.
    view->setAlternatingRowColors(true);
  } else if (widget->objectName() == "qt_msgbox_label") {
    // QMessageBox gives its text label and button box these object names, by which they are
    // recognised here. The right margin is as wide as the message icon.
    widget->setContentsMargins(0, 0, baseStyle()->pixelMetric(PM_MessageBoxIconSize, nullptr, widget->parentWidget()),
                               0);
  } else if (widget->objectName() == "qt_msgbox_buttonbox") {
    widget->setContentsMargins(10, 2, 10, 5);
  }
}

void C4DApplicationStyle::drawPrimitive(PrimitiveElement element, QStyleOption const* option, QPainter* painter,
                                        QWidget const* widget) const {
  QRect const& place = option->rect;
  switch (element) {
    case PE_FrameGroupBox: {
      auto const* const box = qstyleoption_cast<QStyleOptionGroupBox const*>(option);
      // A group box that folds has its band instead of a frame; subControlRect accordingly reports
      // an empty frame for it.
      if (box && box->subControls & SC_GroupBoxCheckBox) return;
      break;
    }
    case PE_FrameTabWidget:
      const_cast<QStyleOption*>(option)->rect.adjust(0, 0, 0, 1);
      break;
    case PE_PanelButtonCommand:
      // Only buttons drawn on behalf of a menu get the rounded plate; ordinary push buttons go on
      // to KestalStyle.
      if (!qobject_cast<QMenu const*>(widget)) break;
      painter->save();
      painter->setRenderHint(QPainter::Antialiasing);
      painter->setBrush(option->palette.brush(QPalette::Button));
      painter->setPen(Qt::NoPen);
      // An area of 100 by 20 at (0, 0) gives a plate at (1, 2) of 99 by 16, which leaves a gap
      // between neighbours.
      painter->drawRoundedRect(QRectF(place.left() + 1, place.top() + 2, place.width() - 1, place.height() - 4), 2.5,
                               2.5, Qt::AbsoluteSize);
      // The caller goes on with the same painter, so brush, pen and antialiasing must not stay
      // changed.
      return painter->restore();
    case PE_IndicatorHeaderArrow: {
      auto const* const header = qstyleoption_cast<QStyleOptionHeader const*>(option);
      if (!header) return;
      constexpr int SIZE = 10;
      QStyleOption arrow = *option;
      // In a section 100 wide and 21 high at (0, 0), right() is 99, so the arrow lies at (89, 5)
      // and is 10 by 10: at the right end, centred in height.
      arrow.rect = QRect(place.right() - SIZE, place.top() + (place.height() - SIZE - 1) / 2, SIZE, SIZE);
      // A column that is not sorted matches neither case and gets no arrow.
      if (header->sortIndicator & QStyleOptionHeader::SortUp)
        KestalStyle::drawPrimitive(PE_IndicatorArrowUp, &arrow, painter, widget);
      else if (header->sortIndicator & QStyleOptionHeader::SortDown)
        KestalStyle::drawPrimitive(PE_IndicatorArrowDown, &arrow, painter, widget);
      return;
    }
    case PE_PanelStatusBar:
      return painter->fillRect(place, option->palette.brush(QPalette::Dark));
    default:
      break;
  }
  KestalStyle::drawPrimitive(element, option, painter, widget);
}

void C4DApplicationStyle::drawControl(ControlElement element, QStyleOption const* option, QPainter* painter,
                                      QWidget const* widget) const {
  QRect const& place = option->rect;
  QPalette const& palette = option->palette;
  switch (element) {
    case CE_TabBarTab:
      if (widget) painter->setFont(widget->font());
      // The tab has to be drawn first: the strip for the chosen one then paints over its two
      // lowest rows, leaving two pixels free at either side.
      KestalStyle::drawControl(element, option, painter, widget);
      // The chosen tab is one with its page.
      if (option->state & State_Selected)
        painter->fillRect(
            QRect(QPoint(place.left() + 2, place.bottom() - 1), QPoint(place.right() - 2, place.bottom())),
            palette.brush(QPalette::Window));
      return;
    case CE_Splitter: {
      QStyleOption moved = *option;
      if (option->state & State_Horizontal) moved.rect.translate(-1, 0);
      // Goes straight to the base style, past KestalStyle, with a copy that lies one pixel further
      // left when the state is horizontal.
      return baseStyle()->drawControl(element, &moved, painter, widget);
    }
    case CE_ToolBar: {
      auto const* const bar = qstyleoption_cast<QStyleOptionToolBar const*>(option);
      if (!bar) return;
      constexpr int DARKER = 120;
      bool const isFlat = option->state & State_Horizontal;
      QColor const window = palette.color(QPalette::Window);
      // The gradient runs from top to bottom in both cases. A horizontal bar goes from the window
      // colour to a darker one, a vertical one from that darker one to Dark. With 120,
      // QColor::darker divides the brightness by 1.2: 64 becomes about 53.
      QLinearGradient gradient(place.topLeft(), place.bottomLeft());
      gradient.setColorAt(0, isFlat ? window : window.darker(DARKER));
      gradient.setColorAt(1, isFlat ? window.darker(DARKER) : palette.color(QPalette::Dark));
      painter->fillRect(place, gradient);
      // Both corners lie on the bottom row and belong to the rectangle, so this is a line one
      // pixel high.
      if (isFlat) painter->fillRect(QRect(place.bottomLeft(), place.bottomRight()), palette.brush(QPalette::Dark));
      return;
    }
    default:
      return KestalStyle::drawControl(element, option, painter, widget);
  }
}

void C4DApplicationStyle::drawComplexControl(ComplexControl control, QStyleOptionComplex const* option,
                                             QPainter* painter, QWidget const* widget) const {
  if (auto const* const slider = qstyleoption_cast<QStyleOptionSlider const*>(option);
      control == CC_ScrollBar && slider && slider->minimum >= slider->maximum) {
    // Nothing to scroll: the groove and faint arrows, but no handle.
    QStyleOptionSlider bar = *slider;
    bar.keyboardModifiers = Qt::NoModifier;
    // The first pass draws the groove alone, at full strength and in the state the bar really has.
    bar.subControls = SC_ScrollBarGroove;
    bar.activeSubControls = SC_None;
    KestalStyle::drawComplexControl(control, &bar, painter, widget);
    bar.state &= ~State_Enabled;
    bar.palette.setCurrentColorGroup(QPalette::Disabled);
    // The second pass draws what else the caller asked for, which leaves the arrows. Groove and
    // handle are masked out, so the groove is not painted again in faint colours.
    bar.subControls = option->subControls & ~(SC_ScrollBarSlider | SC_ScrollBarGroove);
    painter->save();
    painter->setOpacity(0.5);
    KestalStyle::drawComplexControl(control, &bar, painter, widget);
    // Takes back the opacity, which would otherwise hold for whatever is painted next.
    return painter->restore();
  }
  auto const* const box = qstyleoption_cast<QStyleOptionGroupBox const*>(option);
  if (control != CC_GroupBox || !box) return KestalStyle::drawComplexControl(control, option, painter, widget);

  GroupBoxPlaces const places(*box);
  if (box->subControls & SC_GroupBoxLabel) {
    // The band is filled before the text is drawn, or it would cover the title.
    painter->fillRect(places.band, box->palette.brush(QPalette::Button));
    painter->setPen(box->palette.color(QPalette::ButtonText));
    QFont font = painter->font();
    font.setWeight(QFont::Bold);
    painter->setFont(font);
    painter->drawText(places.title, int(box->textAlignment | Qt::AlignVCenter), box->text);
  }
  if (box->subControls & SC_GroupBoxCheckBox) {
    // The check box of a group box appears as the arrow of a tree branch. State_Children makes the
    // style draw an arrow at all, and State_Open, set while the box is checked, makes it point to
    // open content.
    QStyleOption branch = *static_cast<QStyleOption const*>(box);
    branch.rect = places.arrow;
    branch.state |= State_Children;
    if (box->state & State_On) branch.state |= State_Open;
    KestalStyle::drawPrimitive(PE_IndicatorBranch, &branch, painter, widget);
  }
}

QRect C4DApplicationStyle::subControlRect(ComplexControl control, QStyleOptionComplex const* option, SubControl part,
                                          QWidget const* widget) const {
  if (auto const* const box = qstyleoption_cast<QStyleOptionGroupBox const*>(option); control == CC_GroupBox && box) {
    // Qt uses these rectangles for mouse hits and for placing the content, so they must come from
    // the same places that drawComplexControl paints.
    GroupBoxPlaces const places(*box);
    switch (part) {
      case SC_GroupBoxCheckBox:
        return places.arrow;
      case SC_GroupBoxLabel:
        return places.title;
      case SC_GroupBoxContents:
        return places.contents;
      case SC_GroupBoxFrame:
        return {};
      default:
        break;
    }
  }
  QRect place = KestalStyle::subControlRect(control, option, part, widget);
  if (control != CC_ComboBox || part != SC_ComboBoxListBoxPopup) return place;
  // In a window that is not Qt's the list opens where the field is on the screen.
  QWidget const* const top = findTopLevel(widget);
  // A top-level widget exists only if widget is not null, so widget may be used below. mapFrom
  // gives the window's origin as the field sees it: for a field at (20, 50) in a window at (300,
  // 200) that is (-20, -50), and the difference is (320, 250), the field's place on the screen.
  // mapFromGlobal turns it into the field's own coordinates; the size of the list stays. The
  // property must be spelled exactly as where it is set.
  if (top && top->property("embeded").toBool())
    place.moveTopLeft(widget->mapFromGlobal(top->pos() - widget->mapFrom(top, QPoint())));
  return place;
}

QRect C4DApplicationStyle::subElementRect(SubElement element, QStyleOption const* option, QWidget const* widget) const {
  switch (element) {
    case SE_TabBarTabLeftButton:
    case SE_TabBarTabRightButton: {
      auto const* const tab = qstyleoption_cast<QStyleOptionTab const*>(option);
      // Without a tab option there is nothing to measure by, and QProxyStyle answers below.
      if (!tab) break;
      QRect place = tab->rect;
      // A selected tab's area is extended upwards by the vertical shift and shortened at the right
      // by the horizontal one before the button is placed.
      if (tab->state & State_Selected)
        place.adjust(0, -baseStyle()->pixelMetric(PM_TabBarTabShiftVertical, option, widget),
                     -baseStyle()->pixelMetric(PM_TabBarTabShiftHorizontal, option, widget), 0);
      bool const isLeft = element == SE_TabBarTabLeftButton;
      QSize const size = isLeft ? tab->leftButtonSize : tab->rightButtonSize;
      int const top = place.top() + (place.height() - size.height()) / 2 + 2;
      // One for the last tab and zero for others; it moves the right button one pixel further in.
      int const end = tab->position == QStyleOptionTab::End;
      // For a tab from column 0 to 99, 24 high, and a button of 16 by 16, the top is 4 + 2 = 6.
      // The left button starts at column 2, the right one at 82, or at 81 in the last tab.
      return {QPoint(isLeft ? place.left() + 2 : place.right() - size.width() - 1 - end, top), size};
    }
    case SE_TabBarTabText:
      // Widens the text area by half of PM_TabBarTabHSpace, the same amount that sizeFromContents
      // takes off the width of the tab.
      return QProxyStyle::subElementRect(element, option, widget)
          .adjusted(0, 0, baseStyle()->pixelMetric(PM_TabBarTabHSpace, option, widget) / 2, 0);
    case SE_DockWidgetFloatButton: {
      QRect const& place = option->rect;
      // For a title bar from row 0 to 19 the middle is 9 and the button takes rows 3 to 16, so 14
      // rows, and the last 17 columns.
      int const middle = (place.top() + place.bottom()) / 2;
      return {QPoint(place.right() - 16, middle - 6), QPoint(place.right(), middle + 7)};
    }
    default:
      break;
  }
  return QProxyStyle::subElementRect(element, option, widget);
}

int C4DApplicationStyle::pixelMetric(PixelMetric metric, QStyleOption const* option, QWidget const* widget) const {
  // Measures come straight from the base style, so any that KestalStyle might define play no part.
  return baseStyle()->pixelMetric(metric, option, widget);
}

QSize C4DApplicationStyle::sizeFromContents(ContentsType type, QStyleOption const* option, QSize const& contents,
                                            QWidget const* widget) const {
  switch (type) {
    case CT_PushButton:
      return KestalStyle::sizeFromContents(type, option, contents, widget) + QSize(20, 0);
    case CT_TabBarTab:
      // With contents 100 wide and a horizontal space of 24 the tab becomes 88 wide. The height
      // follows from the font alone, not from contents.
      return {contents.width() - baseStyle()->pixelMetric(PM_TabBarTabHSpace, option, widget) / 2,
              option->fontMetrics.height() + baseStyle()->pixelMetric(PM_TabBarTabVSpace, option, widget)};
    case CT_GroupBox:
      // Counts the title band but not the height of the content: a font 16 high gives 22, one more
      // than the 21 rows of the band.
      return {contents.width(), option->fontMetrics.height() + 6};
    default:
      return KestalStyle::sizeFromContents(type, option, contents, widget);
  }
}

int C4DApplicationStyle::styleHint(StyleHint hint, QStyleOption const* option, QWidget const* widget,
                                   QStyleHintReturn* result) const {
  // Tab bars ask for enough room to do without scroll arrows, and titles that still do not fit are
  // cut at the right.
  switch (hint) {
    case SH_TabBar_PreferNoArrows:
      return 1;
    case SH_TabBar_ElideMode:
      return Qt::ElideRight;
    case SH_TabWidget_DefaultTabPosition:
      return QTabWidget::North;
    default:
      return KestalStyle::styleHint(hint, option, widget, result);
  }
}

// Disabled icons are faint; all others are as they are.
QPixmap C4DApplicationStyle::generatedIconPixmap(QIcon::Mode mode, QPixmap const& pixmap,
                                                 QStyleOption const* option) const {
  if (mode != QIcon::Disabled) return pixmap;
  QPixmap faint(pixmap.size());
  // The size above is in device pixels. With the ratio set before painting starts, an icon of 32
  // pixels at ratio 2 fills the whole pixmap; otherwise it would be drawn at half its size.
  faint.setDevicePixelRatio(pixmap.devicePixelRatio());
  // A new QPixmap has undefined content, which would show through the faint icon.
  faint.fill(Qt::transparent);
  QPainter painter(&faint);
  painter.setOpacity(0.3);
  painter.drawPixmap(0, 0, QProxyStyle::generatedIconPixmap(mode, pixmap, option));
  return faint;
}

// --- start-up ---

void setupQtPluginsPath(Io::Path const& resources) {
  Io::Path const folder = resources / Io::Path("libs/osx/QtPlugins");
  QCoreApplication::addLibraryPath(QString::fromStdString(folder.genericStr().toUtf8()));
}

void setC4DApplicationStyleForQt() {
  // The application may be the host's. What it draws keeps its look below ours, and gets its style back at the end.
  QStyle* const former = QApplication::style();
  auto* const style = new C4DApplicationStyle;
  // QApplication::setStyle deletes the style it replaces if the application is its parent. With
  // the new style as parent the former one survives and can still draw.
  former->setParent(style);
  style->setLook(former);
  QApplication::setStyle(style);
  getPluginRegister().registerFinalizer(
      [style = QPointer<QStyle>(style), former] {
        // If our style is gone, or another one has been set since, there is nothing to give back.
        // The former style is a child of ours and may have gone with it, so it must not be touched
        // then.
        if (!style || QApplication::style() != style) return;
        // Has to come before setStyle, which deletes our style and with it all its children, the
        // former style among them.
        former->setParent(nullptr);
        QApplication::setStyle(former);
      },
      PluginFinalizerPhase::PluginEnd);
}

}
