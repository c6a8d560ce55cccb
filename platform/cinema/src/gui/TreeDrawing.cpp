// How trees and lists look.
#include <QPainter>
#include <QStyle>
#include <QStyleOption>
#include <QWidget>
#include <algorithm>

#include "cinema/GuiColors.h"
#include "cinema/Icons.h"
#include "cinema/src/gui/Area.h"
#include "cinema/src/gui/HostStyle.h"
#include "cinema/src/gui/Look.h"
#include "cinema/src/gui/ToQt.h"
#include "cinema/src/gui/Tree.h"

namespace {

// Before scaling. They are added up first and scaled once, so that rounding errors do not pile up
// with the level.
constexpr int Indent = 14, Margin = 6, IconSize = 16;
constexpr Int32 WithAlpha = 257;

QColor ColourOf(GeData const& value, QColor const& usual) {
  // An integer is an index into the interface colours and a vector is the colour itself. Values of
  // other types leave the usual colour.
  if (value.GetType() == DataType::Integer) return ToQt(GetGuiColor(value.GetInt32()));
  return value.GetType() == DataType::Vector ? ToQt(value.GetVector()) : usual;
}

// Nothing of a cell reaches into its neighbours.
struct Clip {
  Clip(QPainter& painter, QRect const& place) : painter(painter) {
    painter.save();
    // Intersecting can only narrow the clip, so a cell inside the area below the header cannot
    // paint over that header. The restore also takes back the pen and brush that were set in
    // between.
    painter.setClipRect(place, Qt::IntersectClip);
  }
  ~Clip() { painter.restore(); }
  QPainter& painter;
};

}

void TreeArea::DrawMsg(Int32, Int32, Int32, Int32, BaseContainer const&) {
  QPainter& painter = *AreaState::Of(*this).painter;
  // The order matters: Arrange measures the rows that Read has just collected, and every position
  // used below depends on both. The header comes last and outside the clip, since rows scroll
  // beneath it.
  Read();
  Arrange();
  {
    Clip const belowHeader(painter, {0, GetHeaderHeight(), GetWidth(), GetHeight()});
    // Cells may ask for places, which reads the rows again.
    std::vector<TreeRow> const rows = mRows;
    // The index in the whole list, not among the rows in sight, is passed on as the line, so the
    // stripes stay with their rows while scrolling.
    for (std::size_t i = 0; i < rows.size(); ++i) {
      Int32 const top = GetTop(rows[i]);
      if (top + rows[i].height > GetHeaderHeight() && top < GetHeight()) DrawRow(painter, rows[i], Int32(i));
    }
    DrawDrop(painter);
  }
  if (mHasHeader) DrawHeader(painter);
}

Int32 TreeArea::GetNameStart(TreeRow const& row, TreeColumn const& column) const {
  // As soon as one row can be opened, all of them leave room for an arrow, so names on the same
  // level line up. At level 2 with folds this is 6 + 28 + 14 = 48 before scaling.
  return column.x + Look::Scaled(Margin + row.level * Indent + (mHasFolds ? Indent : 0));
}

void TreeArea::DrawRow(QPainter& painter, TreeRow const& row, Int32 line) {
  QPalette const& palette = AreaState::Of(*this).widget->palette();
  Bool const isSelected = mFunctions->IsSelected(mRoot, mUser, row.item);
  Int32 const top = GetTop(row);
  // Selection comes before the stripes, which colour the odd lines. The fill covers the full
  // width, beyond the columns, too, and must precede the cells.
  QPalette::ColorRole const back = isSelected                ? QPalette::Highlight
                                   : mHasStripes && line % 2 ? QPalette::AlternateBase
                                                             : QPalette::Window;
  painter.fillRect(0, top, GetWidth(), row.height, palette.color(back));
  for (TreeColumn const& column : mColumns) {
    Clip const cell(painter, {column.x, top, column.width, row.height});
    if (column.kind == TreeColumn::Tree) DrawName(painter, row, column, isSelected);
    if (column.kind == TreeColumn::Switch) DrawSwitch(painter, row, column);
    if (column.kind == TreeColumn::User)
      mFunctions->DrawCell(mRoot, mUser, row.item,
                           {.area = this,
                            .column = column.id,
                            .x = column.x,
                            .y = top,
                            .w = column.width,
                            .h = row.height,
                            .line = line,
                            .selected = isSelected,
                            .enabled = IsEnabled()});
  }
}

void TreeArea::DrawName(QPainter& painter, TreeRow const& row, TreeColumn const& column, Bool isSelected) {
  QPalette const& palette = AreaState::Of(*this).widget->palette();
  Int32 const top = GetTop(row);
  Int32 x = GetNameStart(row, column);
  // The arrow fills the room left free before the name: for a name at 48, unscaled, it runs from
  // 33 up to 47.
  if (row.canOpen)
    DrawArrow(painter, QRect(x - Look::Scaled(Indent + 1), top, Look::Scaled(Indent), row.height),
              row.isOpen ? Qt::DownArrow : Qt::RightArrow, palette.color(QPalette::ButtonText));

  NodeIcon icon;
  // The name moves right only if there really is an icon. In a row of 24 an icon of 16 starts 4
  // pixels below the top.
  if (mFunctions->GetItemIcon(mRoot, mUser, row.item, icon) && icon.bmp) {
    Int32 const size = Look::Scaled(IconSize);
    PutBitmap(icon.bmp, x, top + (row.height - size) / 2, size, size, icon.x, icon.y, icon.w, icon.h, WithAlpha);
    x += size + Look::Scaled(4);
  }

  GeData normal, selected;
  mFunctions->GetColors(mRoot, mUser, row.item, &normal, &selected);
  QPalette::ColorGroup const group = IsEnabled() ? QPalette::Normal : QPalette::Disabled;
  painter.setPen(isSelected ? ColourOf(selected, palette.color(group, QPalette::HighlightedText))
                            : ColourOf(normal, palette.color(group, QPalette::Text)));
  // What is left from here to the column's right edge, less a small gap. Longer names are
  // shortened to this width with dots at their end.
  QRect const place(x, top, column.x + column.width - x - Look::Scaled(2), row.height);
  painter.drawText(place, Qt::AlignLeft | Qt::AlignVCenter,
                   painter.fontMetrics().elidedText(ToQt(GetName(row)), Qt::ElideRight, place.width()));
}

void TreeArea::DrawSwitch(QPainter& painter, TreeRow const& row, TreeColumn const& column) {
  // Two independent bits: 3 is ticked and can be changed, 1 is ticked but drawn as disabled. A
  // disabled area greys out the box whatever the second bit says.
  enum { Ticked = 1, Editable = 2 };
  Int32 const state = mFunctions->IsChecked(mRoot, mUser, row.item, column.id);
  QWidget const& widget = *AreaState::Of(*this).widget;
  QStyleOptionButton box;
  // This fills in the widget's own state and palette, so it has to come before the lines that
  // replace the state and the colour group.
  box.initFrom(&widget);
  box.state = (state & Ticked ? QStyle::State_On : QStyle::State_Off) |
              (state & Editable && IsEnabled() ? QStyle::State_Enabled : QStyle::State_None);
  box.palette.setCurrentColorGroup(state & Editable && IsEnabled() ? QPalette::Normal : QPalette::Disabled);
  Int32 const size = widget.style()->pixelMetric(QStyle::PM_IndicatorWidth);
  box.rect = QRect(column.x + (column.width - size) / 2, GetTop(row) + (row.height - size) / 2, size, size);
  widget.style()->drawPrimitive(QStyle::PE_IndicatorCheckBox, &box, &painter, &widget);
}

void TreeArea::DrawHeader(QPainter& painter) {
  QPalette const& palette = AreaState::Of(*this).widget->palette();
  Int32 const height = GetHeaderHeight();
  painter.fillRect(0, 0, GetWidth(), height, palette.color(QPalette::Button));
  for (TreeColumn const& column : mColumns) {
    // The column's x includes the scrolling sideways, but the top is fixed at 0, so the header
    // moves only across.
    QRect const place(column.x, 0, column.width, height);
    Clip const cell(painter, place);
    Int32 const margin = Look::Scaled(Margin);
    painter.setPen(palette.color(QPalette::ButtonText));
    painter.drawText(place.adjusted(column.kind == TreeColumn::Switch ? 0 : margin, 0, 0, 0),
                     Qt::AlignVCenter | (column.kind == TreeColumn::Switch ? Qt::AlignHCenter : Qt::AlignLeft),
                     ToQt(column.title));
    // right() is the last pixel inside the column, so the dividing line is not clipped away.
    painter.fillRect(place.right(), 0, 1, height, palette.color(QPalette::Window));
    // The header is drawn without a tree as well, so the functions may be null here. The plug-in
    // paints over the title already drawn, and the line -1 tells it that this is no row.
    if (mFunctions && column.kind == TreeColumn::User)
      mFunctions->DrawHeaderCell(mRoot, mUser,
                                 {.area = this,
                                  .column = column.id,
                                  .x = column.x,
                                  .y = 0,
                                  .w = column.width,
                                  .h = height,
                                  .line = -1,
                                  .selected = false,
                                  .enabled = IsEnabled()});
  }
}

// Where what is dragged would go: a line between two rows, or a frame around one.
void TreeArea::DrawDrop(QPainter& painter) {
  enum { After = 2, Under = 4 };
  if (!mDrop.position) return;
  QColor const mark = ToQt(GetGuiColor(GuiColor::SelectedOutline));
  auto const row = std::ranges::find(mRows, mDrop.item, &TreeRow::item);
  Int32 const width = GetWidth();
  // The target is no row in the list, so the mark goes below the last row or, in an empty list,
  // right below the header.
  if (row == mRows.end()) {
    Int32 const end = mRows.empty() ? GetHeaderHeight() : GetTop(mRows.back()) + mRows.back().height;
    return painter.fillRect(0, end - 1, width, 2, mark);
  }
  Int32 const top = GetTop(*row);
  if (mDrop.position == Under) {
    painter.setPen(mark);
    painter.setBrush(Qt::NoBrush);
    return painter.drawRect(0, top, width - 1, row->height - 1);
  }
  // Below an open folder it lands behind all that is in it.
  auto last = row;
  while (mDrop.position == After && std::next(last) != mRows.end() && std::next(last)->level > row->level) ++last;
  // The line starts a little left of the target's name, so its indentation shows on which level
  // the item would land.
  auto const column = std::ranges::find(mColumns, TreeColumn::Tree, &TreeColumn::kind);
  Int32 const left = column != mColumns.end() ? GetNameStart(*row, *column) - Look::Scaled(4) : 0;
  // The two pixels straddle the edge between rows. For a row at 40 with a height of 18 and nothing
  // below it in the tree, after it they are 57 and 58, before it 39 and 40. If it is open, the
  // lower edge is that of its last descendant.
  painter.fillRect(left, mDrop.position == After ? GetTop(*last) + last->height - 1 : top - 1, width - left, 2, mark);
}
