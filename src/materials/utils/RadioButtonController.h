#pragma once

#include "materials/utils/DynamicTableController.h"

namespace Kestal::Nubrix {

// Makes a column of switches in a table a choice of one row. Only the number of that row is stored. The node owns the
// controller and lets it answer for the parameters it knows.
class RadioButtonController {
 public:
  // The parameters that hold the chosen row, counted from 0, and the number of rows. With `isShownFromOne` the user
  // sees and enters the row as the table counts it.
  RadioButtonController(Int32 selectedId, Int32 countId, DescGeneratedIdGroup const& column, bool isShownFromOne)
      : mSelectedId(selectedId), mCountId(countId), mColumn(column), mOffset(isShownFromOne) {}

  // Both tell whether the parameter was one of theirs.
  bool handleGetDParameter(GeListNode*, DescID const&, GeData&, DESCFLAGS_GET&) const;
  bool handleSetDParameter(GeListNode*, DescID const&, GeData const&, DESCFLAGS_SET&) const;
  void limitSelection(GeListNode*, Description&) const;  // to the rows that there are
  int getCurrentIndex(GeListNode*) const;                // a row that there is; -1 without a node

 private:
  Int32 mSelectedId, mCountId;
  DescGeneratedIdGroup const& mColumn;
  int mOffset;
};

}
