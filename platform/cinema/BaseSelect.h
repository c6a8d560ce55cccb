#pragma once

#include <vector>

#include "cinema/Types.h"

// sorted ranges of non-negative indices
class BaseSelect {
 public:
  static BaseSelect* Alloc();
  static void Free(BaseSelect*&);
  Bool Merge(BaseSelect const&);
  void DeselectAll();
  Int32 GetCount() const;
  Bool Select(Int32 index);
  Bool SelectRange(Int32 first, Int32 last);
  Bool IsSelected(Int32 index) const;
  // both inclusive, cut at max - 1; false after the last range
  Bool GetRange(Int32 segment, Int32 max, Int32* first, Int32* last) const;

 private:
  struct Range {
    Int32 first, last;
  };
  std::vector<Range> mRanges;  // ascending, neither overlapping nor touching
};
