#pragma once

#include <span>

#include "cinema/C4DAtom.h"
#include "foundation/Optional.h"

namespace Kestal::Nubrix {

// A column of a table among a node's parameters: one parameter for each row, at equal distances.
struct DescGeneratedIdGroup {
  Int32 firstId, stride, count;  // count: the rows that there can be
  Int32 dataType;
  char const *symbol, *label;  // the number of the row follows

  Optional<int> findRow(Int32 id) const {
    int const distance = id - firstId;
    if (id < firstId || distance % stride != 0 || distance / stride >= count) return {};
    return distance / stride;
  }
  Int32 getId(int row) const { return row >= 0 && row < count ? firstId + row * stride : firstId; }
};

// Which rows the node editor shows: as many as the panels do, or those up to the last texture or material and one more.
enum class NodeSystemDisplayMode { All = 0, Used = 1 };

// Shows a table in a node's description. The file of the description holds the first row, which the others follow; rows
// that are not shown are there, but hidden. The node owns the controller.
class DynamicTableController {
 public:
  // A fixed number, or the whole-number parameter that holds it.
  struct RowCount {
    int fixed = 0;
    Int32 parameter = 0;
    int read(BaseContainer const&) const;
  };
  // The columns are a table of the caller's that stays; the group is the one that takes the rows.
  DynamicTableController(std::span<DescGeneratedIdGroup const> columns, RowCount rows, RowCount visibleRows,
                         Int32 groupId, NodeSystemDisplayMode mode)
      : mColumns(columns), mRows(rows), mVisibleRows(visibleRows), mGroupId(groupId), mMode(mode) {}

  // After the node has loaded its description, for all parameters or a single one.
  void handleGetDDescription(GeListNode*, Description*, DESCFLAGS_DESC) const;

 private:
  int countVisibleRows(BaseList2D&, bool isForNodeEditor) const;
  void addCell(Description&, int row, DescGeneratedIdGroup const&, BaseContainer entry, bool isHidden,
               bool isForNodeEditor) const;

  std::span<DescGeneratedIdGroup const> mColumns;
  RowCount mRows, mVisibleRows;
  Int32 mGroupId;
  NodeSystemDisplayMode mMode;
};

}
