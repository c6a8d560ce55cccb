#include "images/src/PngRows.h"

#include <libdeflate.h>

#include <cstring>

#include "images/src/FileBytes.h"

namespace Images {
namespace {

// Pixels are stored as their difference from what a filter expects by their neighbours.
constexpr int MOST_FILTER = 4;
constexpr size_t READ_BEYOND = 8;

// The bytes of a pixel, and more that don't count
using Bytes = uint8_t __attribute__((vector_size(8)));
using Pixel = int16_t __attribute__((vector_size(16)));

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
    left = (loadPixel(row + i) + predict(left, up, corner)) & 255;
    Bytes const bytes = __builtin_convertvector(left, Bytes);
    std::memcpy(row + i, &bytes, PIXEL);
    corner = up;
  }
}

template<size_t PIXEL> void addToRow(int filter, uint8_t* row, uint8_t const* above, size_t size) {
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
  for (size_t at = 0; fileSize - at >= 12;) {
    uint8_t const* const chunk = bytes + at;
    size_t const size = size_t(chunk[0]) << 24 | size_t(chunk[1]) << 16 | size_t(chunk[2]) << 8 | chunk[3];
    if (size > fileSize - at - 12) throw Damaged("the file ends too early");
    at += 12 + size;
    if (std::memcmp(chunk + 4, "IDAT", 4) != 0) continue;
    std::memmove(bytes + packed, chunk + 8, size);
    packed += size;
  }
  return packed;
}

}

std::unique_ptr<PngRows> PngRows::unpack(OIIO::Filesystem::IOProxy& source, OIIO::ImageSpec const& spec) try {
  // Is it of the usual kind? The library has one channel more when a colour of the file counts as transparent.
  constexpr size_t MOST = 256 << 20;
  enum Kind : int { Grey = 0, Color = 2, GreyAlpha = 4, ColorAlpha = 6 };
  FileBytes file(source);
  file.seek(24);
  int const depth = file.readBig<uint8_t>(), kind = file.readBig<uint8_t>();
  file.skip(2);
  bool const isInterlaced = file.readBig<uint8_t>();
  int const channels = kind == Grey ? 1 : kind == GreyAlpha ? 2 : kind == Color ? 3 : kind == ColorAlpha ? 4 : 0;
  if (depth != 8 || isInterlaced || channels != spec.nchannels || spec.image_bytes(true) > MOST || source.size() > MOST)
    return nullptr;

  // One piece of memory for everything: what is large enough goes back to the system.
  std::unique_ptr<PngRows> rows(new PngRows(spec));
  size_t const rowSize = rows->mSize + 1, size = rowSize * size_t(spec.height);
  rows->mBytes = std::make_unique_for_overwrite<uint8_t[]>(rowSize + size + READ_BEYOND + source.size());
  std::memset(rows->mBytes.get(), 0, rowSize);
  uint8_t* const bytes = rows->find(spec.height) + READ_BEYOND;
  size_t const packed = readPacked(file, bytes);
  std::unique_ptr<libdeflate_decompressor, decltype(&libdeflate_free_decompressor)> const decompressor(
      libdeflate_alloc_decompressor(), libdeflate_free_decompressor);
  if (!decompressor || libdeflate_zlib_decompress(decompressor.get(), bytes, packed, rows->find(0), size, nullptr))
    return nullptr;
  for (int y = 0; y < spec.height; ++y)
    if (*rows->find(y) > MOST_FILTER) return nullptr;
  return rows;
} catch (std::exception const&) { return nullptr; }

uint8_t const* PngRows::get(int y) {
  while (mFinished <= y) addPrediction(mFinished++);
  return find(y) + 1;
}

void PngRows::addPrediction(int y) {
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
