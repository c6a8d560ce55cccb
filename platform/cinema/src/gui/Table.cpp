// Tables of texts: trees without branches, with rows of their own.
#include <algorithm>

#include "cinema/SimpleListView.h"
#include "cinema/src/gui/HostDialog.h"
#include "cinema/src/gui/Look.h"
#include "cinema/src/gui/Tree.h"

namespace {
class Table;
}

// The rows and how the tree sees them. The gadget and any SimpleListView attached to it share this
// object, so a list can still read its rows after the gadget is gone; table tells whether there is
// something left to redraw.
struct TableRows : TreeViewFunctions {
  struct Row {
    BaseContainer texts;
    Bool isSelected = false;
  };
  // The tree knows a row by its address. Holding each by pointer keeps that address the same when
  // the vector grows or another row is removed.
  std::vector<std::unique_ptr<Row>> rows;
  Table* table = nullptr;  // null once it is removed

  static Row& At(void* item) { return *static_cast<Row*>(item); }
  // Searches from the start; -1 if the item is no row.
  Int32 Find(void* item) const {
    auto const found = std::ranges::find(rows, item, [](auto const& row) { return row.get(); });
    return found != rows.end() ? Int32(found - rows.begin()) : -1;
  }
  void* Get(Int32 row) const { return row >= 0 && row < Int32(rows.size()) ? rows[std::size_t(row)].get() : nullptr; }

  void* GetFirst(void*, void*) override { return Get(0); }
  void* GetNext(void*, void*, void* item) override {
    // The view walks forwards: the next one mostly follows the last that was asked for.
    if (Get(mLast) != item) mLast = Find(item);
    // With mLast at 4 and the item in row 4, this gives row 5 without a search. Behind the last
    // row Get answers null, which ends the walk. Comparing addresses first also notices when a
    // removal has shifted the rows.
    return Get(++mLast);
  }
  // Before row 0 comes -1, for which Get answers null.
  void* GetPred(void*, void*, void* item) override { return Get(Find(item) - 1); }
  // The name is the text of the first entry, whatever column it has.
  String GetName(void*, void*, void* item) override { return At(item).texts.GetString(At(item).texts.IdAt(0)); }
  Int32 GetColumnWidth(void*, void*, void* item, Int32 column, GeUserArea* area) override {
    return area->TextWidth(At(item).texts.GetString(column)) + 2 * Look::Scaled(Margin);
  }
  void DrawCell(void*, void*, void* item, TreeCell const& cell) override {
    cell.area->PutText(At(item).texts.GetString(cell.column), cell.x + Look::Scaled(Margin),
                       cell.y + (cell.h - cell.area->FontHeight()) / 2);
  }
  Bool IsSelected(void*, void*, void* item) override { return At(item).isSelected; }
  void Select(void*, void*, void* item, Int32 mode) override {
    constexpr Int32 New = 0, Remove = 2;
    // Only a new selection clears the others; adding and removing leave them as they are.
    for (auto const& row : rows) row->isSelected &= mode != New;
    At(item).isSelected = mode != Remove;
  }
  Bool DoubleClick(void*, void*, void* item, Int32) override;
  void CreateContextMenu(void*, void*, void*, Int32, BaseContainer& menu) override { menu = {}; }

 private:
  static constexpr Int32 Margin = 6;
  Int32 mLast = -1;
};

namespace {

class Table : public Tree {
 public:
  explicit Table(GadgetOrder const& order) : Tree(order), rows(std::make_shared<TableRows>()) {
    rows->table = this;
    // The rows serve as both the data and the functions of the tree.
    area.Show(rows.get(), rows.get(), nullptr);
  }
  void LetGo() override {
    Tree::LetGo();
    // From here on, double clicks and refreshes find no table and do nothing.
    rows->table = nullptr;
  }
  void ReportDoubleClick(Int32 row) {
    BaseContainer message(BFM_ACTION);
    message.SetInt32(BFM_ACTION_ID, id);
    message.SetInt32(BFM_ACTION_VALUE, LV_SIMPLE_DOUBLECLICK);
    message.SetInt32(LV_SIMPLE_ITEM_ID, row);
    if (owner) owner->Hear(*this, message);
  }
  std::shared_ptr<TableRows> const rows;
};

}

// Stands down here because it needs the whole of Table, which is only declared above the rows.
Bool TableRows::DoubleClick(void*, void*, void* item, Int32) {
  if (table) table->ReportDoubleClick(Find(item));
  return true;
}

std::unique_ptr<Gadget> MakeTable(GadgetOrder const& order) { return std::make_unique<Table>(order); }

Bool GeDialog::AddTable(Int32 id, Int32 flags, Int32 w, Int32 h, Int32) {
  BaseContainer settings;
  for (Int32 const key : {FourCC("brdr"), FourCC("tvnm")}) settings.SetBool(key, true);
  return mHost->Add(GadgetKind::Table, id, flags, w, h, {}, settings);
}

Bool SimpleListView::AttachTo(GeDialog* dialog, Int32 gadget) {
  // A gadget of another kind gives null, and then the list loses the rows it had before.
  auto* const table = dialog ? dynamic_cast<Table*>(HostDialog::Of(*dialog)->Find(gadget)) : nullptr;
  mRows = table ? table->rows : nullptr;
  return table;
}
void SimpleListView::SetColumns(Int32, BaseContainer const& kinds) {
  if (!mRows || !mRows->table) return;
  BaseContainer columns;
  // Takes over the ids of the columns but not their kinds. It ends at the first index without an
  // entry.
  for (Int32 i = 0; kinds.DataAt(i); ++i) columns.SetInt32(kinds.IdAt(i), TreeColumn::User);
  mRows->table->area.SetColumns(columns);
}
void SimpleListView::SetRow(Int32 row, BaseContainer const& texts) {
  if (!mRows || row < 0) return;
  // A row past the end is appended, without gaps: with three rows, SetRow(10) writes row 3.
  if (!mRows->Get(row)) mRows->rows.push_back(std::make_unique<TableRows::Row>()), row = RowCount() - 1;
  mRows->rows[std::size_t(row)]->texts = texts;
  Refresh();
}
Bool SimpleListView::GetRow(Int32 row, BaseContainer& texts) const {
  void* const found = mRows ? mRows->Get(row) : nullptr;
  if (found) texts = TableRows::At(found).texts;
  return found;
}
Int32 SimpleListView::RowCount() const { return mRows ? Int32(mRows->rows.size()) : 0; }
void SimpleListView::RemoveRow(Int32 row) {
  if (mRows && mRows->Get(row)) mRows->rows.erase(mRows->rows.begin() + row);
  // The removed row is freed by now, so the view must read the rows again before it uses its
  // address.
  Refresh();
}
void SimpleListView::Refresh() {
  if (mRows && mRows->table) mRows->table->area.Reload();
}
void SimpleListView::ScrollTo(Int32 row, Int32) {
  if (mRows && mRows->table) mRows->table->area.Reveal(mRows->Get(row));
}
