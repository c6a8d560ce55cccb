#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

namespace Images {

// Stores the rows of a PNG file as their differences from what their neighbours let expect, which pack better. Each row
// gets the expectation that comes closest.
class PngFilter {
 public:
  PngFilter(size_t pixelSize, size_t rowSize);

  // The row begins with a byte that names its filter. Above: the row before it, as it was; null: there is none.
  void apply(uint8_t* row, uint8_t const* above);

 private:
  template<size_t PIXEL> void apply(uint8_t* row, uint8_t const* above);

  size_t mPixelSize, mSize;
  std::vector<uint8_t> mRow, mAbove;  // with a black pixel before them
  std::vector<uint8_t> mTried, mBest;
};

}
