/*
 * Answers the host's reads and writes for a column of switches, of which one row is on. The
 * switches have no stored state: a read compares the row with the stored selection, and a write
 * replaces that selection. Writes keep it inside the rows that the count parameter allows, and a
 * new count pulls it along.
 */
#include "materials/utils/RadioButtonController.h"

#include <algorithm>

#include "cinema/BaseList2D.h"
#include "utils/PanelEntries.h"

namespace Kestal::Nubrix {

bool RadioButtonController::handleGetDParameter(GeListNode* node, DescID const& id, GeData& value,
                                                DESCFLAGS_GET& flags) const {
  if (!node) return false;
  int const selected = static_cast<BaseList2D*>(node)->GetDataInstance()->GetInt32(mSelectedId);
  if (Optional<int> const row = mColumn.findRow(id[0].id))
    value = *row == selected;
  else if (id[0].id == mSelectedId)
    value = std::min(selected, INT32_MAX - 1) + mOffset;
  else
    return false;
  flags |= DESCFLAGS_GET::Got;
  return true;
}

bool RadioButtonController::handleSetDParameter(GeListNode* node, DescID const& id, GeData const& value,
                                                DESCFLAGS_SET& flags) const {
  if (!node) return false;
  BaseContainer& c = *static_cast<BaseList2D*>(node)->GetDataInstance();
  // At least one row is assumed, so that rows - 1 stays a valid index when the stored count is 0.
  int const rows = std::clamp(c.GetInt32(mCountId), 1, mColumn.count);
  if (Optional<int> const row = mColumn.findRow(id[0].id)) {
    // The written value is not looked at: switching off the chosen row leaves it chosen.
    c.SetInt32(mSelectedId, std::min(*row, rows - 1));
  } else if (id[0].id == mSelectedId) {
    // 64 bits, because subtracting the offset from the smallest 32-bit number would overflow.
    Int64 const entered = value.GetInt32();
    c.SetInt32(mSelectedId, Int32(std::clamp<Int64>(entered - mOffset, 0, rows - 1)));
  } else if (id[0].id == mCountId) {
    int const count = std::clamp(value.GetInt32(), 0, mColumn.count);
    c.SetInt32(mCountId, count);
    // Going from 5 rows to 3 moves selection 4 to 2; a count of 0 moves it to 0.
    if (c.GetInt32(mSelectedId) >= count) c.SetInt32(mSelectedId, std::max(count - 1, 0));
  } else {
    return false;
  }
  flags |= DESCFLAGS_SET::Set;
  return true;
}

void RadioButtonController::limitSelection(GeListNode* node, Description& description) const {
  if (!node) return;
  int const rows = std::clamp(static_cast<BaseList2D*>(node)->GetDataInstance()->GetInt32(mCountId), 1, mColumn.count);
  PanelEntries(description).set(mSelectedId, DescKey::Maximum, rows - 1 + mOffset);
}

int RadioButtonController::getCurrentIndex(GeListNode* node) const {
  if (!node) return -1;
  BaseContainer const& c = *static_cast<BaseList2D*>(node)->GetDataInstance();
  return std::clamp(c.GetInt32(mSelectedId), 0, std::max(c.GetInt32(mCountId), 1) - 1);
}

}
