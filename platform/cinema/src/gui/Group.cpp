/*
 * Arranges gadgets in a grid, frames them and lets the user drag the borders of a weighted group.
 * Place counts the cells as gadgets arrive, and Finish then decides where spare room goes.
 * LoadWeights comes after Place, since it only weighs columns and rows in use; from then on the
 * stretch factors of the grid are the weights. While a border is dragged, GroupWidget turns sizes
 * on the screen into weights and loads them again, and reports once at the release. FollowHidden
 * takes the stretch from empty columns and rows and gives it back later.
 */
#include "cinema/src/gui/Group.h"

#include <QGridLayout>
#include <QMouseEvent>
#include <QPainter>
#include <QWidget>
#include <algorithm>

#include "cinema/src/gui/Interface.h"
#include "cinema/src/gui/Look.h"
#include "cinema/src/gui/ToQt.h"

namespace {

// Painting tells only NoFrame and TitleLine apart; any other style gets a full rectangle.
enum FrameStyle { NoFrame = 0, ThinLine = 1, Frame = 5, TitleLine = 12 };

// Bits in the flags of Place by which a gadget asks for a share of the spare room, across and
// down.
constexpr Int32 ScaleBitH = 32, ScaleBitV = 4;

// With both bits of a direction set no alignment is given, and Qt lets the widget fill its cell.
// With neither bit it is centred.
Qt::Alignment AlignmentOf(Int32 flags) {
  Qt::Alignment result;
  Int32 const h = flags & FitH, v = flags & FitV;
  if (h != FitH) result |= h == BFH_LEFT ? Qt::AlignLeft : h == BFH_RIGHT ? Qt::AlignRight : Qt::AlignHCenter;
  if (v != FitV) result |= v == BFV_TOP ? Qt::AlignTop : v == AlignBottom ? Qt::AlignBottom : Qt::AlignVCenter;
  return result;
}

// Entries of a container of weights: the count, then one for each column or row.
constexpr Int32 ColumnWeights = 2000, RowWeights = 3000;

}

// Draws the frame, and lets the user move the borders of a weighted group.
class GroupWidget : public QWidget {
 public:
  // Set by Group's constructor before any layout exists, because the event handlers use it without
  // a test.
  Group* group = nullptr;

 private:
  struct Border {
    int before = -1;  // column or row on its left or upper side
    bool isUpright = true;
  };
  // Looks in the gaps between neighbouring cells, with a pixel of each cell added. If one column
  // ends at 99 and the next begins at 104, places 99 to 104 count. Columns are tried first, so
  // they win where two borders cross.
  Border FindBorder(QPoint at) const {
    if (!group->mIsWeighted) return {};
    QGridLayout const& grid = *group->mGrid;
    auto const lies = [](int place, int from, int to) { return place > from && place < to; };
    for (int i = 0; i + 1 < group->mUsedColumns; ++i)
      if (lies(at.x(), grid.cellRect(0, i).right() - 1, grid.cellRect(0, i + 1).left() + 1)) return {i, true};
    for (int i = 0; i + 1 < group->mUsedRows; ++i)
      if (lies(at.y(), grid.cellRect(i, 0).bottom() - 1, grid.cellRect(i + 1, 0).top() + 1)) return {i, false};
    return {};
  }
  // An ignored press goes on to the widget around this one, so an outer group can find a border of
  // its own there.
  void mousePressEvent(QMouseEvent* event) override {
    mHeld = event->button() == Qt::LeftButton ? FindBorder(event->pos()) : Border();
    if (mHeld.before < 0) event->ignore();
  }
  // With no border held it only sets the cursor; such moves arrive because LoadWeights turns mouse
  // tracking on.
  void mouseMoveEvent(QMouseEvent* event) override {
    if (mHeld.before < 0) {
      Border const border = FindBorder(event->pos());
      border.before < 0 ? unsetCursor() : setCursor(border.isUpright ? Qt::SplitHCursor : Qt::SplitVCursor);
      return;
    }
    // The sizes on the screen become the weights, with this border under the pointer.
    QGridLayout& grid = *group->mGrid;
    BaseContainer weights;
    // Read for the counts; the weights themselves are replaced below.
    group->ReadWeights(weights);
    Int32 const first = (mHeld.isUpright ? ColumnWeights : RowWeights) + 1, count = weights.GetInt32(first - 1);
    auto const cell = [&](int i) { return mHeld.isUpright ? grid.cellRect(0, i) : grid.cellRect(i, 0); };
    auto const size = [&](int i) { return mHeld.isUpright ? cell(i).width() : cell(i).height(); };
    // All sizes are taken, not just the two beside the border, so that all weights are in pixels.
    // Widths of 100, 200 and 100 with the first border dragged to 150 become 150, 150 and 100.
    for (int i = 0; i < count; ++i) weights.SetFloat(first + i, size(i));
    int const both = size(mHeld.before) + size(mHeld.before + 1);
    int const start = mHeld.isUpright ? cell(mHeld.before).left() : cell(mHeld.before).top();
    // Leaves each side at least one pixel: two columns of 300 together allow 1 to 299.
    int const wanted = std::clamp((mHeld.isUpright ? event->pos().x() : event->pos().y()) - start, 1, both - 1);
    weights.SetFloat(first + mHeld.before, wanted);
    weights.SetFloat(first + mHeld.before + 1, both - wanted);
    group->LoadWeights(weights);
  }
  // Sends one report for a whole drag, and none when no border was held.
  void mouseReleaseEvent(QMouseEvent*) override {
    if (std::exchange(mHeld, {}).before >= 0) group->ReportWeights();
  }

  // Qt posts a LayoutRequest when children are shown or hidden. FollowHidden touches a stretch
  // only if something changed, so the requests it causes itself come to an end.
  bool event(QEvent* event) override {
    if (event->type() == QEvent::LayoutRequest) group->FollowHidden();
    return QWidget::event(event);
  }
  void paintEvent(QPaintEvent*) override {
    if (group->mStyle == NoFrame) return;
    QPainter painter(this);
    int const bar = group->mTitle ? Look::Scaled(Look::RowHeight) : 0;
    painter.setPen(palette().color(QPalette::Mid));
    if (group->mStyle == TitleLine) return painter.drawLine(0, bar, width(), bar);
    painter.drawRect(rect().adjusted(0, 0, -1, -1));
    if (bar) painter.fillRect(0, 0, width(), bar, palette().color(QPalette::Button));
  }
  Border mHeld;
};

Group::Group(GadgetOrder const& order) : Gadget(order, new GroupWidget), mText(order.text) {
  static_cast<GroupWidget*>(widget)->group = this;
  mColumn = new QVBoxLayout(widget);
  mColumn->setContentsMargins(0, 0, 0, 0);
  mColumn->setSpacing(0);
  mGrid = new QGridLayout;
  mColumn->addLayout(mGrid, 1);
  SetPadding(0, 0, 0, 0);
  SetGap(4, 4);
}

void Group::SetGap(Int32 x, Int32 y) {
  mGrid->setHorizontalSpacing(Look::Scaled(ToPixels(x)));
  mGrid->setVerticalSpacing(Look::Scaled(ToPixels(y)));
}

void Group::SetPadding(Int32 left, Int32 top, Int32 right, Int32 bottom) {
  auto const size = [](Int32 value) { return Look::Scaled(ToPixels(value)); };
  mGrid->setContentsMargins(size(left), size(top), size(right), size(bottom));
}

// The style is taken each time, the title is made once at most. A switch already shows the text,
// so no label is added beside it.
void Group::SetFrame(Int32 style, Bool withTitle) {
  mStyle = style;
  if (!withTitle || mText.IsEmpty() || mTitle || mSwitch) return;
  mTitle = MakeGadget({.kind = GadgetKind::Label, .id = 0, .owner = *owner, .text = mText});
  ShowTitle(*mTitle);
}

// The switch has the id of the group, so its messages carry that id. The value, Press and Enter of
// the group are those of the switch.
void Group::AddSwitch() {
  mSwitch = MakeGadget({.kind = GuiId::Switch, .id = id, .owner = *owner, .text = mText});
  ShowTitle(*mSwitch);
}

// Goes above the grid, with the same height that paintEvent uses for the title bar.
void Group::ShowTitle(Gadget& title) {
  QFont font = title.widget->font();
  font.setBold(true);
  title.widget->setFont(font);
  title.widget->setContentsMargins(Look::Scaled(6), 0, Look::Scaled(6), 0);
  title.widget->setFixedHeight(Look::Scaled(Look::RowHeight));
  mColumn->insertWidget(0, title.widget);
}

void Group::Place(Gadget const& gadget, Int32 flags, Int32 w, Int32 h) {
  // Sizes are minimums; 0 leaves the widget's own.
  if (w > 0) gadget.widget->setMinimumWidth(Look::Scaled(ToPixels(w)));
  if (h > 0) gadget.widget->setMinimumHeight(Look::Scaled(ToPixels(h)));

  // Row by row; a group that only knows its rows is filled downwards.
  Int32 row = mPlaced, column = 0;
  // With 3 columns the fifth gadget (mPlaced is 4) goes to row 1, column 1. With 0 columns and 2
  // rows it goes to row 0, column 2. With neither, all stand in one column.
  if (mColumns > 0) {
    row = mPlaced / mColumns;
    column = mPlaced % mColumns;
  } else if (mRows > 0) {
    row = mPlaced % mRows;
    column = mPlaced / mRows;
  }
  ++mPlaced;
  mUsedColumns = std::max(mUsedColumns, column + 1);
  mUsedRows = std::max(mUsedRows, row + 1);
  mGrid->addWidget(gadget.widget, row, column, AlignmentOf(flags));

  // One gadget without BFH_LEFT ends the leaning for good, and one that scales is enough to set
  // the other two. Finish reads all three.
  mLeansLeft &= Bool(flags & BFH_LEFT);
  mScalesX |= Bool(flags & ScaleBitH);
  mScalesY |= Bool(flags & ScaleBitV);
  // The stretch factors of a weighted group are its weights and must not be overwritten with 1.
  if (mIsWeighted) return;
  if (flags & ScaleBitH) mGrid->setColumnStretch(column, 1);
  if (flags & ScaleBitV) mGrid->setRowStretch(row, 1);
}

// What nobody wants stays free on the right and below, instead of tearing the gadgets apart.
void Group::Finish() {
  // The room goes to the column and row just past the last used ones: with columns 0 to 2 filled,
  // the empty column 3 grows.
  if (mIsWeighted) return;
  if (!mScalesX && mLeansLeft) mGrid->setColumnStretch(mUsedColumns, 1);
  if (!mScalesY) mGrid->setRowStretch(mUsedRows, 1);
}

// Columns and rows in which nothing is shown take no room.
void Group::FollowHidden() {
  // Keeps the stretch of a column or row that becomes empty and sets it to 0: a stretch of 3 is
  // stored, and set again when something is shown. Further calls in between find 0 and leave the
  // stored 3 alone.
  auto const follow = [](int count, std::map<int, int>& hidden, auto const& isShown, auto const& get, auto const& set) {
    for (int i = 0; i < count; ++i) {
      auto const known = hidden.find(i);
      if (!isShown(i) && get(i) > 0) {
        hidden[i] = get(i);
        set(i, 0);
      } else if (known != hidden.end() && isShown(i)) {
        set(i, known->second);
        hidden.erase(known);
      }
    }
  };
  auto const isShown = [&](int row, int column) {
    // A cell without a gadget has no item, and the item of a hidden widget is empty; both count as
    // not shown.
    QLayoutItem const* const item = mGrid->itemAtPosition(row, column);
    return item && !item->isEmpty();
  };
  auto const inColumn = [&](int column) {
    for (int row = 0; row < mUsedRows; ++row)
      if (isShown(row, column)) return true;
    return false;
  };
  auto const inRow = [&](int row) {
    for (int column = 0; column < mUsedColumns; ++column)
      if (isShown(row, column)) return true;
    return false;
  };
  follow(
      mUsedColumns, mHiddenColumns, inColumn, [&](int i) { return mGrid->columnStretch(i); },
      [&](int i, int room) { mGrid->setColumnStretch(i, room); });
  follow(
      mUsedRows, mHiddenRows, inRow, [&](int i) { return mGrid->rowStretch(i); },
      [&](int i, int room) { mGrid->setRowStretch(i, room); });
}

void Group::Clear() {
  mHiddenColumns.clear();
  mHiddenRows.clear();
  // Runs over all columns Qt knows, not just the used ones, because Finish may have given stretch
  // to the one after them.
  for (int i = 0; i < mGrid->columnCount(); ++i) mGrid->setColumnStretch(i, 0);
  for (int i = 0; i < mGrid->rowCount(); ++i) mGrid->setRowStretch(i, 0);
  mPlaced = mUsedColumns = mUsedRows = 0;
  mScalesX = mScalesY = mIsWeighted = false;
  mLeansLeft = true;
}

Bool Group::LoadWeights(BaseContainer const& weights) {
  constexpr Float Finest = 10000;
  auto const load = [&](Int32 first, int shown, auto const& set) {
    // Entries beyond the columns or rows in use are left out.
    Int32 const count = std::min(weights.GetInt32(first), shown);
    Float sum = 0;
    for (Int32 i = 1; i <= count; ++i) sum += std::max(0.0, weights.GetFloat(first + i));
    // Stretch factors are whole numbers, so weights become parts of 10000: 1 and 3 give 2500 and
    // 7500. Negative weights count as 0, but each entry gets at least 1. If the sum is 0, the
    // stretch stays as it was.
    for (Int32 i = 1; i <= count && sum > 0; ++i)
      set(i - 1, std::max(1, int(std::max(0.0, weights.GetFloat(first + i)) / sum * Finest)));
  };
  // Takes back what Finish gave to the spare column and row, which would otherwise claim a share
  // beside the weights.
  mGrid->setColumnStretch(mUsedColumns, 0);
  mGrid->setRowStretch(mUsedRows, 0);
  load(ColumnWeights, mUsedColumns, [&](int i, int weight) { mGrid->setColumnStretch(i, weight); });
  load(RowWeights, mUsedRows, [&](int i, int weight) { mGrid->setRowStretch(i, weight); });
  mIsWeighted = true;
  widget->setMouseTracking(true);
  return true;
}

// Returns the stretch factors, not the numbers once loaded: 1 and 3 come back as 2500 and 7500, in
// the same proportion.
void Group::ReadWeights(BaseContainer& weights) const {
  weights = {};
  weights.SetInt32(ColumnWeights, mUsedColumns);
  for (int i = 0; i < mUsedColumns; ++i) weights.SetFloat(ColumnWeights + 1 + i, mGrid->columnStretch(i));
  weights.SetInt32(RowWeights, mUsedRows);
  for (int i = 0; i < mUsedRows; ++i) weights.SetFloat(RowWeights + 1 + i, mGrid->rowStretch(i));
}

// The message names only the group; the weights themselves are to be had from ReadWeights.
void Group::ReportWeights() {
  constexpr Int32 WeightsChanged = FourCC("wChg");
  BaseContainer message(WeightsChanged);
  message.SetInt32(WeightsChanged, id);
  if (owner) owner->Hear(*this, message);
}

GeData Group::GetValue() const { return mSwitch ? mSwitch->GetValue() : GeData(); }
Bool Group::SetValue(GeData const& value, Bool mixed) { return mSwitch && mSwitch->SetValue(value, mixed); }
Bool Group::Press() { return mSwitch && mSwitch->Press(); }
Bool Group::Enter(GeData const& value) { return mSwitch && mSwitch->Enter(value); }
String Group::GetText() const { return mText; }

std::unique_ptr<Gadget> MakeGroup(GadgetOrder const& order) { return std::make_unique<Group>(order); }
