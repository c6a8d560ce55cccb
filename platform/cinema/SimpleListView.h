#pragma once

#include <memory>

#include "cinema/BaseContainer.h"

struct TableRows;

// The rows of texts in a dialog's table (GeDialog::AddTable). A double click on a row sends the dialog `bACT` with
// value LV_SIMPLE_DOUBLECLICK and the row under LV_SIMPLE_ITEM_ID. Main thread.
class SimpleListView {
 public:
  Bool AttachTo(GeDialog* dialog, Int32 gadget);
  void SetColumns(Int32 columns, BaseContainer const& kinds);  // column id -> LV_COLUMN_TEXT, e.g. 'opid', 'desc'
  void SetRow(Int32 row, BaseContainer const& texts);          // column id -> String; behind the last row: adds it
  Bool GetRow(Int32 row, BaseContainer& texts) const;
  Int32 RowCount() const;
  void RemoveRow(Int32 row);
  void Refresh();
  void ScrollTo(Int32 row, Int32 column);

 private:
  std::shared_ptr<TableRows> mRows;
};
