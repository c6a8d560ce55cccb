/*
 * Tries the five PNG filters on a row and keeps the one whose differences are smallest in sum.
 * apply copies the row and the one above into buffers with zeros before them, and subtract writes
 * each attempt to mTried, which changes places with mBest if it is better. The row is overwritten
 * with the result, so the caller has to keep an unfiltered copy for the row that follows.
 */
#include "images/src/PngFilter.h"

#include <algorithm>
#include <cstring>

namespace Images {
namespace {

// Room before each row for the largest pixel, so that the first pixel finds zeros as its left
// neighbours.
constexpr size_t MOST_PIXEL = 8;

// Returns how far the differences are from nothing, all together.
template<size_t PIXEL, class Predict>
uint64_t subtract(uint8_t const* __restrict row, uint8_t const* __restrict above, uint8_t* __restrict to, size_t size,
                  Predict const& predict) {
  constexpr size_t PART = 4096;  // of which the sum fits into less room
  uint64_t all = 0;
  for (size_t start = 0; start < size; start += PART) {
    size_t const end = std::min(start + PART, size);
    uint32_t sum = 0;
    for (size_t i = start; i < end; ++i) {
      uint8_t const difference = uint8_t(row[i] - predict(row[i - PIXEL], above[i], above[i - PIXEL]));
      to[i] = difference;
      // Differences wrap around, so 250 stands for -6 and counts as 6.
      sum += std::min(difference, uint8_t(-difference));
    }
    all += sum;
  }
  return all;
}

// The neighbour nearest to left + up - corner
inline uint8_t findNearest(uint8_t left, uint8_t up, uint8_t corner) {
  auto const getDistance = [](int16_t a, int16_t b) { return int16_t(a > b ? a - b : b - a); };
  // The corner cancels out: left + up - corner is as far from left as up is from corner. With left
  // 10, up 20 and corner 12 the distances are 8, 2 and 6, so up is taken.
  int16_t const toLeft = getDistance(up, corner), toUp = getDistance(left, corner),
                toCorner = getDistance(int16_t(left + up), int16_t(2 * corner));
  uint8_t const other = toUp <= toCorner ? up : corner;
  // On a tie left goes before up and up before corner, as PNG demands; readers have to decide
  // alike.
  return ((toLeft <= toUp) & (toLeft <= toCorner)) ? left : other;
}

}

PngFilter::PngFilter(size_t pixelSize, size_t rowSize)
    : mPixelSize(pixelSize),
      mSize(rowSize),
      mRow(MOST_PIXEL + rowSize),
      mAbove(MOST_PIXEL + rowSize),
      mTried(rowSize),
      mBest(rowSize) {}

template<size_t PIXEL> void PngFilter::apply(uint8_t* stored, uint8_t const* storedAbove) {
  std::memcpy(&mRow[MOST_PIXEL], stored + 1, mSize);
  if (storedAbove)
    std::memcpy(&mAbove[MOST_PIXEL], storedAbove + 1, mSize);
  else
    std::fill(mAbove.begin(), mAbove.end(), 0);

  uint64_t least = UINT64_MAX;
  uint8_t filter = 0;
  auto const attempt = [&](auto const& predict) {
    uint64_t const sum = subtract<PIXEL>(&mRow[MOST_PIXEL], &mAbove[MOST_PIXEL], mTried.data(), mSize, predict);
    // On a tie the earlier filter stays.
    if (sum < least) {
      least = sum;
      *stored = filter;
      mBest.swap(mTried);
    }
    ++filter;
  };
  // The order matters: filter counts along, and its number is what the file stores for none, left,
  // up, average and nearest.
  attempt([](uint8_t, uint8_t, uint8_t) { return uint8_t(0); });
  attempt([](uint8_t left, uint8_t, uint8_t) { return left; });
  attempt([](uint8_t, uint8_t up, uint8_t) { return up; });
  attempt([](uint8_t left, uint8_t up, uint8_t) { return uint8_t((left + up) >> 1); });
  attempt(findNearest);
  std::memcpy(stored + 1, mBest.data(), mSize);
}

void PngFilter::apply(uint8_t* row, uint8_t const* above) {
  // One to four channels of one or two bytes; a row with another pixel size stays as it is.
  switch (mPixelSize) {
    case 1:
      return apply<1>(row, above);
    case 2:
      return apply<2>(row, above);
    case 3:
      return apply<3>(row, above);
    case 4:
      return apply<4>(row, above);
    case 6:
      return apply<6>(row, above);
    case 8:
      return apply<8>(row, above);
  }
}

}
