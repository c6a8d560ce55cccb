// Trees and lists: their place in a window, and the rows and columns that there are.
#include "cinema/src/gui/Tree.h"

#include <QGridLayout>
#include <QPainter>
#include <QScrollBar>
#include <algorithm>

#include "cinema/src/gui/Area.h"
#include "cinema/src/gui/HostDialog.h"
#include "cinema/src/gui/Look.h"

namespace {

constexpr int LeastRow = 18;

// Deeper than anybody nests: a tree that leads back into itself ends here, too.
constexpr Int32 MostLevels = 1000;

// Walks depth first and puts a parent directly before its children, so the nested tree becomes one
// flat list. An open A with the child A1, followed by B, gives A at level 0, A1 at level 1 and B
// at level 0. Children of a closed item are not visited, and IsOpened is asked only for items that
// have a child.
void ReadLevel(TreeViewFunctions& functions, void* root, void* user, void* first, Int32 level,
               std::vector<TreeRow>& rows) {
  for (void* item = first; item && level < MostLevels; item = functions.GetNext(root, user, item)) {
    void* const child = functions.GetDown(root, user, item);
    Bool const isOpen = child && functions.IsOpened(root, user, item);
    rows.push_back({.item = item, .level = level, .canOpen = child != nullptr, .isOpen = isOpen});
    if (isOpen) ReadLevel(functions, root, user, child, level + 1, rows);
  }
}

}

TreeArea::TreeArea(BaseContainer const& settings, QScrollBar& across, QScrollBar& down)
    : mHasHeader(settings.GetBool(FourCC("tvhh"))),
      mIsSingle(settings.GetBool(FourCC("tvnm"))),
      mTakesKeys(settings.GetBool(FourCC("tvck"), true)),
      mTakesDrops(settings.GetBool(FourCC("tvod"))),
      mHasStripes(settings.GetBool(FourCC("tvab"), true)),
      mAcross(across),
      mDown(down) {}
TreeArea::~TreeArea() = default;

Bool TreeArea::Show(void* root, TreeViewFunctions* functions, void* user) {
  if (!functions) return false;
  mRoot = root;
  // Without a root there is nothing to ask about, so the functions are dropped, too. The other
  // methods then need to test only mFunctions to know that the tree is empty.
  mFunctions = root ? functions : nullptr;
  mUser = user;
  Reload();
  return true;
}

void TreeArea::Forget() {
  // Renaming ends first, while the root, the user data and the functions are still in place.
  EndRenaming(false);
  mRoot = mUser = focus = mAnchor = nullptr;
  mFunctions = nullptr;
  mRows.clear();
}

void TreeArea::Reload() {
  mRows.clear();
  // Arrange only lets this width grow, so it has to start from 0 here for a column to become
  // narrower again.
  for (TreeColumn& column : mColumns) column.widest = 0;
  Redraw();
}

void TreeArea::SetColumns(BaseContainer const& columns) {
  // Each entry's id is the column's id and its value the kind. Titles are set separately, so those
  // of columns that stay are carried over by id; a new column starts with an empty one. Positions
  // and widths start at 0 until the next Arrange.
  std::vector<TreeColumn> const former = std::exchange(mColumns, {});
  for (Int32 i = 0; columns.DataAt(i); ++i) {
    Int32 const id = columns.IdAt(i);
    auto const known = std::ranges::find(former, id, &TreeColumn::id);
    mColumns.push_back(
        {.id = id, .kind = columns.GetInt32(id), .title = known != former.end() ? known->title : String()});
  }
  Redraw();
}

void TreeArea::SetColumnTitle(Int32 column, String const& text) {
  auto const found = std::ranges::find(mColumns, column, &TreeColumn::id);
  if (found != mColumns.end()) found->title = text;
  Redraw();
}

// Rebuilds mRows and returns a reference to it, not a copy: the next Read replaces the rows, and
// pointers or iterators into them must not be kept across it. Without functions the list is empty.
std::vector<TreeRow> const& TreeArea::Read() {
  mRows.clear();
  if (!mFunctions) return mRows;
  ReadLevel(*mFunctions, mRoot, mUser, mFunctions->GetFirst(mRoot, mUser), 0, mRows);
  Int32 y = 0;
  for (TreeRow& row : mRows) {
    // A row is as high as its highest cell, but at least the scaled minimum. Heights of 18, 24 and
    // 18 put the rows at y 0, 18 and 42.
    row.height = Look::Scaled(LeastRow);
    for (TreeColumn const& column : mColumns)
      row.height = std::max(row.height, mFunctions->GetLineHeight(mRoot, mUser, row.item, column.id, this));
    row.y = y;
    y += row.height;
  }
  mHasFolds = std::ranges::any_of(mRows, &TreeRow::canOpen);
  return mRows;
}

Int32 TreeArea::GetHeaderHeight() const { return mHasHeader ? Look::Scaled(Look::RowHeight) : 0; }
// From list to area coordinates: with a header of 20, a row at y 100 and a scroll position of 30,
// the top is 90.
Int32 TreeArea::GetTop(TreeRow const& row) const { return GetHeaderHeight() + row.y - mDown.value(); }

void TreeArea::Arrange() {
  if (!mFunctions) return;
  Int32 const air = Look::Scaled(12), height = GetHeight() - GetHeaderHeight();
  // Only cells of rows in sight are measured, which spares the plug-in calls for the whole of a
  // long list. A column can therefore still widen while the user scrolls.
  for (TreeRow const& row : mRows)
    for (TreeColumn& column : mColumns)
      if (column.kind == TreeColumn::User && row.y + row.height > mDown.value() && row.y < mDown.value() + height)
        column.widest = std::max(column.widest, mFunctions->GetColumnWidth(mRoot, mUser, row.item, column.id, this));

  Int32 needed = 0;
  for (TreeColumn& column : mColumns) {
    // A negative width means that the plug-in wants none for the header. In a user column only
    // then does the title count: with cells of 40 and a title of 70, a wish of -1 gives 70, but a
    // wish of 50 gives 50.
    Int32 const wanted = mHasHeader ? mFunctions->GetHeaderColumnWidth(mRoot, mUser, column.id, this) : -1;
    Int32 const title = mHasHeader ? TextWidth(column.title) + air : 0;
    // The column with the names takes what is left, and cuts them.
    if (column.kind == TreeColumn::Tree) column.width = std::max(Look::Scaled(60), title);
    if (column.kind == TreeColumn::Switch) column.width = std::max(Look::Scaled(22), std::max(wanted, title));
    if (column.kind == TreeColumn::User) column.width = std::max({column.widest, wanted, wanted < 0 ? title : 0});
    needed += column.width;
  }
  // Spare width goes to the first column with names or, if there is none, to the last column. The
  // sum in needed stays as it was before that, so the filling does not count as content to scroll.
  auto const tree = std::ranges::find(mColumns, TreeColumn::Tree, &TreeColumn::kind);
  TreeColumn* const wide = tree != mColumns.end() ? &*tree : mColumns.empty() ? nullptr : &mColumns.back();
  if (wide) wide->width += std::max(0, GetWidth() - needed);
  Int32 x = -mAcross.value();
  // Each column gets the running x before its width is added: scrolled by 10, widths of 100 and 50
  // start at -10 and 90.
  for (TreeColumn& column : mColumns) x = (column.x = x) + column.width;

  auto const scroll = [](QScrollBar& bar, Int32 content, Int32 shown) {
    Int32 const beyond = std::max(0, content - shown);
    bar.setPageStep(std::max(1, shown));
    // Arrange also runs while drawing, so range and visibility are touched only when they differ
    // from what is needed. The second test holds when a needed bar is hidden or a needless one is
    // not.
    if (bar.maximum() != beyond) bar.setMaximum(beyond);
    if (bar.isHidden() == (beyond > 0)) bar.setVisible(beyond > 0);
  };
  scroll(mDown, mRows.empty() ? 0 : mRows.back().y + mRows.back().height, height);
  scroll(mAcross, needed, GetWidth());
}

void TreeArea::Sized(Int32, Int32) { Redraw(); }

void TreeArea::Reveal(void* item) {
  TreeRow const* const row = FindRow(item);
  if (!row) return;
  Arrange();
  Int32 const height = GetHeight() - GetHeaderHeight(), last = row->y + row->height - height;
  // Scrolls no further than necessary. With 100 pixels shown and a row of 20 at y 150, last is 70:
  // from 0 it moves to 70, from 100 it stays, from 200 it goes back to 150. A row higher than the
  // area is shown from its top. Arrange came first because the bar limits the value to its range.
  mDown.setValue(std::min(row->y, std::max(mDown.value(), last)));
}

void* TreeArea::Find(String const& path) {
  std::vector<String> above;  // the path of the last row on each level
  for (TreeRow const& row : Read()) {
    // Cutting the list to the row's level drops the paths of deeper rows and of the previous
    // sibling, so the last entry left is the parent. For a, its child b and then c, this gives
    // "a", "a/b" and "c". If several rows share a path, the first one wins.
    above.resize(std::size_t(row.level));
    String const name = GetName(row);
    above.push_back(above.empty() ? name : above.back() + "/" + name);
    if (above.back() == path) return row.item;
  }
  return nullptr;
}

Bool TreeArea::FindCell(void* item, Int32 id, Int32* x, Int32* y, Int32* w, Int32* h) {
  TreeRow const* const row = FindRow(item);
  Arrange();
  auto const column = std::ranges::find(mColumns, id, &TreeColumn::id);
  if (!row || column == mColumns.end()) return false;
  Int32 const top = GetTop(*row);
  // A row of which at least one pixel line is between the header and the lower edge counts as
  // shown, so the top returned may lie under the header. The results are written only on success.
  if (top + row->height <= GetHeaderHeight() || top >= GetHeight()) return false;
  *x = column->x;
  *y = top;
  *w = column->width;
  *h = row->height;
  return true;
}

Bool TreeArea::FindPointer(void* item, Int32 column, Int32* x, Int32* y) {
  Int32 left, top, width, height;
  // A negative mPointerX stands for no pointer over the area. Of the position only y is checked
  // against the cell; x is merely made relative to its left edge.
  if (mPointerX < 0 || !FindCell(item, column, &left, &top, &width, &height)) return false;
  *x = mPointerX - left;
  *y = mPointerY - top;
  return *y >= 0 && *y < height;
}

// --- the gadget ---

// The rows between their scroll bars, with a line around them.
struct Tree::Frame : QWidget {
  Frame(GadgetOrder const& order) : hasBorder(order.settings.GetBool(FourCC("brdr"))) {
    // The margin keeps the rows and bars off the one pixel in which paintEvent draws the line.
    int const edge = hasBorder ? 1 : 0;
    grid->setContentsMargins(edge, edge, edge, edge);
    grid->setSpacing(0);
    grid->setColumnStretch(0, 1);
    grid->setRowStretch(0, 1);
    grid->addWidget(down, 0, 1);
    grid->addWidget(across, 1, 0);
    for (QScrollBar* const bar : {down, across}) {
      bar->setSingleStep(Look::Scaled(LeastRow));
      bar->hide();
    }
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Expanding);
  }
  QSize sizeHint() const override { return {Look::Scaled(200), Look::Scaled(120)}; }
  void paintEvent(QPaintEvent*) override {
    if (!hasBorder) return;
    QPainter painter(this);
    painter.setPen(palette().color(QPalette::Shadow));
    // A one pixel outline reaches one pixel beyond the rectangle's width and height, hence the -1.
    painter.drawRect(rect().adjusted(0, 0, -1, -1));
  }
  bool const hasBorder;
  QGridLayout* const grid = new QGridLayout(this);
  // The bars are made without a parent; adding them to this widget's layout makes the frame their
  // parent, which deletes them.
  QScrollBar *const down = new QScrollBar(Qt::Vertical), *const across = new QScrollBar(Qt::Horizontal);
};

// The frame is made before the delegated constructor runs, because the area needs references to
// its scroll bars.
Tree::Tree(GadgetOrder const& order) : Tree(order, new Frame(order)) {}
Tree::Tree(GadgetOrder const& order, Frame* frame)
    : Gadget(order, frame), area(*new TreeArea(order.settings, *frame->across, *frame->down)), mArea(&area) {
  QWidget* const rows = MakeAreaWidget(area, order.dialog);
  frame->grid->addWidget(rows, 0, 0);
  frame->setFocusProxy(rows);
  for (QScrollBar* const bar : {frame->down, frame->across})
    QObject::connect(bar, &QScrollBar::valueChanged, rows, qOverload<>(&QWidget::update));
}

void Tree::LetGo() { area.Forget(); }

std::unique_ptr<Gadget> MakeTree(GadgetOrder const& order) {
  auto tree = std::make_unique<Tree>(order);
  tree->gui = std::make_unique<TreeViewGui>(*tree);
  return tree;
}
