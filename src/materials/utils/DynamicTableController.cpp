/*
 * Builds the rows of a parameter table from the first row in the description file.
 * handleGetDDescription counts the visible rows, loads one template for each column and lets
 * addCell make numbered copies, either for the whole table or for the one parameter asked for.
 * Nothing is kept between calls, so the row counts follow the node's current parameters.
 */
#include "materials/utils/DynamicTableController.h"

#include <algorithm>
#include <vector>

#include "cinema/BaseDocument.h"
#include "cinema/Description.h"

namespace Kestal::Nubrix {

// Parameter id 0 stands for none and selects the fixed number.
int DynamicTableController::RowCount::read(BaseContainer const& parameters) const {
  return parameter ? parameters.GetInt32(parameter) : fixed;
}

int DynamicTableController::countVisibleRows(BaseList2D& node, bool isForNodeEditor) const {
  BaseContainer const& c = *node.GetDataInstance();
  int const visible = mVisibleRows.read(c);
  if (!isForNodeEditor || mMode == NodeSystemDisplayMode::All) return visible;

  // Up to the last link and one more; the first two are always there.
  auto const isUsed = [&](int row) {
    // Only link columns count, and only while the link finds its object in the node's document.
    return std::ranges::any_of(mColumns, [&](DescGeneratedIdGroup const& column) {
      return column.dataType == DataType::Link && row < column.count &&
             c.GetLink(column.getId(row), node.GetDocument());
    });
  };
  // Searches from the end: with 8 visible rows and links in rows 0 and 3, it stops at 3 and the
  // result is 5 rows. Without links it stops at 0, which gives 2. The first column sets the limit,
  // so there must be at least one column.
  int last = std::min(visible, mColumns[0].count) - 1;
  while (last > 0 && !isUsed(last)) --last;
  return std::max(last, 0) + 2;
}

// The entry is a copy, because each row writes its own names into it. The column must be the
// element of mColumns itself: the first one is recognized by its address.
void DynamicTableController::addCell(Description& description, int row, DescGeneratedIdGroup const& column,
                                     BaseContainer entry, bool isHidden, bool isForNodeEditor) const {
  ::String const number = IntToString(row + 1);
  entry.SetString(DescKey::Symbol, column.symbol + number);
  entry.SetBool(DESC_HIDE, isHidden);
  if (isForNodeEditor) {
    entry.SetString(DescKey::Name, column.label + number);
    entry.SetString(DescKey::ShortName, column.label + number);
  } else if (&column == &mColumns[0]) {
    entry.SetString(DescKey::Name, row < 9 ? number + " " : number);  // all equally wide
  } else {
    entry.SetString(DescKey::Name, entry.GetString(DescKey::Name) + " " + number);
  }
  description.AddParameter(IdLevel{column.getId(row), column.dataType, 0}, entry, mGroupId);
}

void DynamicTableController::handleGetDDescription(GeListNode* node, Description* description,
                                                   DESCFLAGS_DESC flags) const {
  if (!node || !description) return;
  bool const isForNodeEditor = Has(flags, DESCFLAGS_DESC::NodeEditor);
  auto& owner = *static_cast<BaseList2D*>(node);
  int const visible = countVisibleRows(owner, isForNodeEditor);

  // The first row, from the file: a description of one parameter does not hold it.
  Description file;
  if (!file.LoadDescription(node->GetType())) return;
  std::vector<BaseContainer> firstRow;
  for (DescGeneratedIdGroup const& column : mColumns) {
    BaseContainer const* const entry = file.GetParameterI(column.firstId);
    // One missing template drops the whole table, which keeps firstRow[i] the template of
    // mColumns[i].
    if (!entry) return;
    firstRow.push_back(*entry);
  }

  // Only the cell with this id is added, hidden by the same test as in the full table. An id
  // outside the columns adds nothing.
  if (DescID const* const single = description->GetSingleId()) {
    for (size_t i = 0; i < mColumns.size(); ++i)
      if (Optional<int> const row = mColumns[i].findRow((*single)[0].id))
        addCell(*description, *row, mColumns[i], firstRow[i], *row >= visible, isForNodeEditor);
    return;
  }
  int const rows = mRows.read(*owner.GetDataInstance());
  for (int row = 0; row < rows; ++row) {
    bool hasCells = false;
    for (size_t i = 0; i < mColumns.size(); ++i) {
      // Columns may differ in length; the shorter ones just have no cell here.
      if (row >= mColumns[i].count) continue;
      addCell(*description, row, mColumns[i], firstRow[i], row >= visible, isForNodeEditor);
      hasCells = true;
    }
    if (!hasCells) return;  // a document may ask for any number
  }
}

}
