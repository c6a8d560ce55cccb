/*
 * Does what the decoders have in common: it checks sizes, has the file read and hands out rows in
 * the number type and channels that are asked for. open takes in the header alone; the first read
 * fetches the pixels, and later ones use them again. The copying function is chosen once for each
 * read, so the loop over the pixels has no types to tell apart.
 */
#include "images/src/Decoder.h"

#include <cstring>
#include <limits>
#include <type_traits>

namespace Images {
namespace {

template<class Value> constexpr float WHITE = std::is_integral_v<Value> ? float(std::numeric_limits<Value>::max()) : 1;

// Goes by way of a share of full brightness: the byte 128 becomes 128 / 255 * 65535 = 32896 as a
// short. On the way to integers, floats are cut to 0 to 1, and NaN becomes 0 because it fails the
// comparison; floats that stay floats keep their value.
template<class To, class From> To convert(From value) {
  if constexpr (std::is_same_v<To, From>) return value;
  float const share = float(value) * (1 / WHITE<From>);
  if constexpr (std::is_floating_point_v<To>) return share;
  return To((share > 0 ? std::min(share, 1.f) : 0) * WHITE<To> + 0.5f);
}

// The numbers of a row for its reader, who leaves out some channels
struct Row {
  uint8_t const* from;
  size_t fromStride;
  uint8_t* to;
  size_t toStride;
  int width;
};
template<class From, class To, int CHANNELS> void copy(Row row) {
  for (int x = 0; x < row.width; ++x, row.from += row.fromStride, row.to += row.toStride)
    for (size_t i = 0; i < CHANNELS; ++i) {
      From value;
      // The strides may put a number at an address that does not suit its type, so it is copied by
      // bytes.
      std::memcpy(&value, row.from + i * sizeof(From), sizeof value);
      To const converted = convert<To>(value);
      std::memcpy(row.to + i * sizeof(To), &converted, sizeof converted);
    }
}

using Copy = void (*)(Row);
template<class From, class To> Copy findCopy(int channels) {
  return channels == 1   ? copy<From, To, 1>
         : channels == 2 ? copy<From, To, 2>
         : channels == 3 ? copy<From, To, 3>
                         : copy<From, To, 4>;
}
template<class From> Copy findCopy(Number to, int channels) {
  return to == Number::Byte    ? findCopy<From, uint8_t>(channels)
         : to == Number::Short ? findCopy<From, uint16_t>(channels)
                               : findCopy<From, float>(channels);
}

}

FileHeader Decoder::makeHeader(int64_t width, int64_t height, int channels, Number number) {
  constexpr int64_t MOST = 1 << 20;
  // Compared while still 64 bits wide, so that the conversion to int below loses nothing.
  if (width < 1 || height < 1 || width > MOST || height > MOST)
    throw Problem("the picture has no size that can be read");
  FileHeader header;
  header.width = int(width);
  header.height = int(height);
  header.number = number;
  if (channels < 3)
    header.channels = {"Y", "A"};
  else
    header.channels = {"R", "G", "B", "A"};
  // Cuts the names to the count: 1 leaves Y, 3 leaves R, G and B.
  header.channels.resize(size_t(channels));
  if (channels == 2 || channels == 4) header.alpha = channels - 1;
  return header;
}

void Decoder::open(Content& content) {
  mContent = &content;
  FileBytes file(content);
  mHeader = readHeader(file);
}

void Decoder::readPixels(FileBytes& file) {
  // Emptied first, so that resize sets every byte to 0, also when there were rows before.
  mRows = {};
  mRows.resize(mHeader.getImageSize());
  readRows(file, mRows.data());
}

void Decoder::read(int firstChannel, int endChannel, Number number, void* pixels, size_t stride,
                   Progress const& progress) {
  constexpr int BETWEEN_REPORTS = 64;
  if (!mHasPixels) {
    FileBytes file(*mContent);
    readPixels(file);
    // Set only after success: if readPixels throws, the next read tries again.
    mHasPixels = true;
  }
  int const channels = endChannel - firstChannel;
  Copy const copyRow = mHeader.number == Number::Byte    ? findCopy<uint8_t>(number, channels)
                       : mHeader.number == Number::Short ? findCopy<uint16_t>(number, channels)
                                                         : findCopy<float>(number, channels);
  size_t const skipped = size_t(firstChannel) * getSize(mHeader.number);
  auto* to = static_cast<uint8_t*>(pixels);
  for (int y = 0; y < mHeader.height; ++y, to += stride * size_t(mHeader.width)) {
    // Asked before rows 0, 64, 128 and so on. A true answer ends the reading, and the remaining
    // rows of the caller's memory stay as they were.
    if (progress && y % BETWEEN_REPORTS == 0 && progress(float(y) / float(mHeader.height))) break;
    copyRow({getRow(y) + skipped, mHeader.getPixelSize(), to, stride, mHeader.width});
  }
}

}
