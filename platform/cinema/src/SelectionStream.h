/*
 * Copies a BaseSelect between nodes and carries it through a HyperFile as the number of ranges,
 * followed by the two ends of each. Writer and reader must keep to the same order.
 */
#pragma once

#include <limits>

#include "cinema/BaseSelect.h"
#include "cinema/HyperFile.h"

// Selections as the members of nodes: copied, and stored as their ranges.
inline void CopySelection(BaseSelect const& from, BaseSelect& to) {
  to.DeselectAll();
  to.Merge(from);
}

inline Bool WriteSelection(HyperFile& file, BaseSelect const& selection) {
  constexpr Int32 everything = std::numeric_limits<Int32>::max();
  // The count stands ahead of the ranges in the file, so a first pass has to find it.
  Int32 count = 0, first = 0, last = 0;
  while (selection.GetRange(count, everything, &first, &last)) ++count;
  if (!file.WriteInt32(count)) return false;
  for (Int32 i = 0; i < count; ++i)
    if (!selection.GetRange(i, everything, &first, &last) || !file.WriteInt32(first) || !file.WriteInt32(last))
      return false;
  return true;
}

inline Bool ReadSelection(HyperFile& file, BaseSelect& selection) {
  selection.DeselectAll();
  Int32 count = 0, first = 0, last = 0;
  // On failure the selection stays empty or holds the ranges read so far.
  if (!file.ReadInt32(&count) || count < 0) return false;
  while (count-- > 0)
    if (!file.ReadInt32(&first) || !file.ReadInt32(&last) || first < 0 || last < first ||
        !selection.SelectRange(first, last))
      return false;
  return true;
}
