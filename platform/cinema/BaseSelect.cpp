/*
 * Stores a selection of indices as inclusive ranges, kept sorted, without overlap and with a gap
 * between neighbours. SelectRange upholds this order and Merge goes through it, which lets
 * IsSelected use a binary search and GetRange number the segments directly.
 */
#include "cinema/BaseSelect.h"

#include <algorithm>

BaseSelect* BaseSelect::Alloc() { return new BaseSelect; }

void BaseSelect::Free(BaseSelect*& selection) {
  delete selection;
  selection = nullptr;
}

// Both lists are copied before clearing, so merging a selection with itself works.
Bool BaseSelect::Merge(BaseSelect const& other) {
  std::vector<Range> all;
  all.reserve(mRanges.size() + other.mRanges.size());
  std::merge(mRanges.begin(), mRanges.end(), other.mRanges.begin(), other.mRanges.end(), std::back_inserter(all),
             [](Range const& a, Range const& b) { return a.first < b.first; });
  mRanges.clear();
  for (Range const& range : all) SelectRange(range.first, range.last);
  return true;
}

void BaseSelect::DeselectAll() { mRanges.clear(); }

Int32 BaseSelect::GetCount() const {
  // Summed in 64 bits, as 0 to INT32_MAX alone holds one element more than Int32 can express.
  Int64 count = 0;
  for (Range const& range : mRanges) count += Int64(range.last) - range.first + 1;
  return Int32(std::min<Int64>(count, INT32_MAX));
}

Bool BaseSelect::Select(Int32 index) { return SelectRange(index, index); }

// With 0-2 and 5-7 stored, selecting 3-4 touches both and leaves the single range 0-7. The + 1 is
// done in Int64 so that a range ending at INT32_MAX does not overflow.
Bool BaseSelect::SelectRange(Int32 first, Int32 last) {
  if (first < 0 || last < first) return false;

  // the ranges that overlap or touch the new one become part of it
  auto const begin = std::lower_bound(mRanges.begin(), mRanges.end(), first,
                                      [](Range const& range, Int32 index) { return Int64(range.last) + 1 < index; });
  auto end = begin;
  while (end != mRanges.end() && end->first <= Int64(last) + 1) ++end;
  if (begin == end) {
    mRanges.insert(begin, {first, last});
    return true;
  }
  *begin = {std::min(first, begin->first), std::max(last, std::prev(end)->last)};
  mRanges.erase(begin + 1, end);
  return true;
}

Bool BaseSelect::IsSelected(Int32 index) const {
  // Finds the first range ending at or after the index, the only one that can contain it.
  auto const range = std::lower_bound(mRanges.begin(), mRanges.end(), index,
                                      [](Range const& r, Int32 wanted) { return r.last < wanted; });
  return range != mRanges.end() && range->first <= index;
}

// max is exclusive: a range 5-9 gives 5-7 for max 8, and false for max 5.
Bool BaseSelect::GetRange(Int32 segment, Int32 max, Int32* first, Int32* last) const {
  if (segment < 0 || segment >= Int32(mRanges.size()) || mRanges[segment].first >= max) return false;
  if (first) *first = mRanges[segment].first;
  if (last) *last = std::min(mRanges[segment].last, max - 1);
  return true;
}
