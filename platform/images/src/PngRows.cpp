/*
 * Unpacks all pixels of a PNG at once and undoes the filters later, row by row, when get asks for
 * them. A single block of memory holds a row of zeros, the unpacked rows with their filter bytes
 * and, behind them, the file's bytes, from which readPacked gathers the IDAT data. Filters are
 * undone in place and need the finished row above, so mFinished only goes up, one row at a time.
 */
#include "images/src/PngRows.h"

#include <libdeflate.h>

#include <cstring>

namespace Images {
namespace {

// Pixels are stored as their difference from what a filter expects by their neighbours.
constexpr int MOST_FILTER = 4;
// loadPixel takes 8 bytes even for a smaller pixel, so at the end of the last row it reads into
// this gap.
constexpr size_t READ_BEYOND = 8;

// The bytes of a pixel, and more that don't count
using Bytes = uint8_t __attribute__((vector_size(8)));
using Pixel = int16_t __attribute__((vector_size(16)));

// Widened to 16 bits, so that sums up to 510 and negative differences fit.
inline Pixel loadPixel(uint8_t const* from) {
  Bytes bytes;
  std::memcpy(&bytes, from, sizeof bytes);
  return __builtin_convertvector(bytes, Pixel);
}
inline Pixel getDistance(Pixel const& a, Pixel const& b) { return a > b ? a - b : b - a; }

template<size_t PIXEL, class Predict>
void addToRow(uint8_t* row, uint8_t const* above, size_t size, Predict const& predict) {
  Pixel left{}, corner{};
  for (size_t i = 0; i < size; i += PIXEL) {
    Pixel const up = loadPixel(above + i);
    // Wraps around as bytes do: 200 + 100 = 300 becomes 44.
    left = (loadPixel(row + i) + predict(left, up, corner)) & 255;
    Bytes const bytes = __builtin_convertvector(left, Bytes);
    // Only the bytes of this pixel are written, because those after it are still differences.
    std::memcpy(row + i, &bytes, PIXEL);
    corner = up;
  }
}

template<size_t PIXEL> void addToRow(int filter, uint8_t* row, uint8_t const* above, size_t size) {
  // Filter 0 has no case, since its rows are stored as they are.
  switch (filter) {
    case 1:
      return addToRow<PIXEL>(row, above, size, [](Pixel left, Pixel, Pixel) { return left; });
    case 2:
      return addToRow<PIXEL>(row, above, size, [](Pixel, Pixel up, Pixel) { return up; });
    case 3:
      return addToRow<PIXEL>(row, above, size, [](Pixel left, Pixel up, Pixel) { return (left + up) >> 1; });
    case 4:  // the one nearest to left + up - corner
      return addToRow<PIXEL>(row, above, size, [](Pixel left, Pixel up, Pixel corner) {
        Pixel const toLeft = getDistance(up, corner), toUp = getDistance(left, corner),
                    toCorner = getDistance(left + up, corner + corner);
        Pixel const other = toUp <= toCorner ? up : corner;
        // Vector comparisons give a mask, so each channel chooses its neighbour for itself.
        auto const isLeft = (toLeft <= toUp) & (toLeft <= toCorner);
        return isLeft ? left : other;
      });
  }
}

// The packed pixels of all chunks come to the start of the memory, which has room for the file. Returns their size.
size_t readPacked(FileBytes& file, uint8_t* bytes) {
  file.seek(8);
  size_t const fileSize = file.getLeft();
  file.read(bytes, fileSize);
  size_t packed = 0;
  // Length, name and checksum take 12 bytes, the least that a chunk can have. The condition also
  // keeps the subtraction below from wrapping around.
  for (size_t at = 0; fileSize - at >= 12;) {
    uint8_t const* const chunk = bytes + at;
    size_t const size = size_t(chunk[0]) << 24 | size_t(chunk[1]) << 16 | size_t(chunk[2]) << 8 | chunk[3];
    if (size > fileSize - at - 12) throw Problem("the file ends too early");
    at += 12 + size;
    if (std::memcmp(chunk + 4, "IDAT", 4) != 0) continue;
    // The target never lies behind the chunk, so later chunks stay intact, but it may cover this
    // chunk's own header. That is why size and at are settled before.
    std::memmove(bytes + packed, chunk + 8, size);
    packed += size;
  }
  return packed;
}

}

PngRows::PngRows(FileBytes& file, FileHeader const& header)
    : mPixelSize(header.getPixelSize()), mSize(header.getRowSize()) {
  // One piece of memory for everything: what is large enough goes back to the system.
  size_t const rowSize = mSize + 1, size = rowSize * size_t(header.height);
  // Back to the start, so that getLeft gives the size of the whole file.
  file.seek(0);
  mBytes = std::make_unique_for_overwrite<uint8_t[]>(rowSize + size + READ_BEYOND + file.getLeft());
  // Serves as the row above the first, where the filters expect zeros. The rest is not cleared, as
  // it is written before it is used.
  std::memset(mBytes.get(), 0, rowSize);
  uint8_t* const bytes = find(header.height) + READ_BEYOND;
  size_t const packed = readPacked(file, bytes);
  std::unique_ptr<libdeflate_decompressor, decltype(&libdeflate_free_decompressor)> const decompressor(
      libdeflate_alloc_decompressor(), libdeflate_free_decompressor);
  // With null for the resulting size, the library accepts only data that fills exactly size bytes,
  // so no row stays without content.
  if (!decompressor || libdeflate_zlib_decompress(decompressor.get(), bytes, packed, find(0), size, nullptr))
    throw Damaged();
  // Checked for all rows now, because addToRow would silently leave a row with an unknown filter
  // as it is.
  for (int y = 0; y < header.height; ++y)
    if (*find(y) > MOST_FILTER) throw Damaged();
}

uint8_t const* PngRows::get(int y) {
  while (mFinished <= y) addPrediction(mFinished++);
  // The byte before the pixels names the filter.
  return find(y) + 1;
}

void PngRows::addPrediction(int y) {
  // Makes the pixel size a constant for the compiler, so that the loop over a row has fixed steps.
  auto const add = [&]<size_t PIXEL>() { addToRow<PIXEL>(*find(y), find(y) + 1, find(y - 1) + 1, mSize); };
  switch (mPixelSize) {
    case 1:
      return add.operator()<1>();
    case 2:
      return add.operator()<2>();
    case 3:
      return add.operator()<3>();
    case 4:
      return add.operator()<4>();
  }
}

}
