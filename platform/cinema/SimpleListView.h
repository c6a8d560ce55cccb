#pragma once

#include "cinema/BaseContainer.h"

class SimpleListView {
 public:
  Bool AttachTo(GeDialog* dialog, Int32 gadget);
  void SetColumns(Int32 columns, const BaseContainer& kinds);  // column id -> LV_COLUMN_TEXT, e.g. 'opid', 'desc'
  void SetRow(Int32 row, const BaseContainer& texts);          // column id -> String
  Bool GetRow(Int32 row, BaseContainer& texts) const;
  Int32 RowCount() const;
  void RemoveRow(Int32 row);
  void Refresh();
  void ScrollTo(Int32 row, Int32 column);
};
