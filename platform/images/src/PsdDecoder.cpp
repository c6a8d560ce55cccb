/*
 * Decodes the merged picture of PSD and PSB files. readHeader passes through the sections before
 * the picture, decides from mode, depth and stored planes what can be shown, and keeps this in the
 * fields. readRows relies on them: it loads the planes one after another with readPlane, which
 * also unpacks them, and mixPlanes then joins them into pixels, turning palettes and inks into
 * red, green and blue.
 */
#include <cstring>
#include <limits>

#include "images/src/Decoder.h"

namespace Images {
namespace {

// Reads the merged picture that programs leave at the end of the file, not the layers.
class PsdDecoder final : public Decoder {
  enum Mode : int { Bitmap = 0, Grey = 1, Palette = 2, Color = 3, Inks = 4, Channels = 7, Duotone = 8 };

  FileHeader readHeader(FileBytes&) override;
  void readRows(FileBytes&, uint8_t* rows) override;
  std::vector<uint8_t> readPlane(FileBytes&, std::vector<uint64_t> const& packedSizes, int plane) const;
  template<class Value> void mixPlanes(std::vector<uint8_t> const (&planes)[5], uint8_t* rows) const;
  // The bytes of one row in one plane, rounded up: ten pixels of one bit take (10 + 7) / 8 = 2.
  uint64_t getRowSize() const { return (uint64_t(mWidth) * unsigned(mDepth) + 7) / 8; }

  bool mIsLarge = false, mHasAlpha = false;
  int mMode = 0, mDepth = 0, mWidth = 0, mHeight = 0, mStoredPlanes = 0;
  int mPlanes = 0;  // that are read: of the colours, then the alpha
  std::vector<uint8_t> mColors;
  uint64_t mStart = 0;
};

FileHeader PsdDecoder::readHeader(FileBytes& file) {
  file.skip(4);
  int const version = file.readBig<uint16_t>();
  mIsLarge = version == 2;
  file.skip(6);
  mStoredPlanes = file.readBig<uint16_t>();
  uint32_t const height = file.readBig<uint32_t>(), width = file.readBig<uint32_t>();
  mDepth = file.readBig<uint16_t>();
  mMode = file.readBig<uint16_t>();
  mColors = file.read(file.readBig<uint32_t>());

  // Transparency of the merged picture shows in the number of layers.
  file.skip(file.readBig<uint32_t>());
  // Some lengths take eight bytes in the large format and four in the other.
  auto const readSize = [&] { return mIsLarge ? file.readBig<uint64_t>() : file.readBig<uint32_t>(); };
  uint64_t const layersSize = readSize(), layersStart = file.getPlace();
  bool isTransparent = false;
  // The section must hold a second length and the two bytes of the count, so 10 or 6 bytes. A
  // negative count, such as -3 for three layers, says that the first extra plane is the
  // transparency of the merged picture.
  if (layersSize >= (mIsLarge ? 10 : 6) && readSize() >= 2) isTransparent = file.readBig<int16_t>() < 0;
  // Back to the start, so that the skip is right however much was read above.
  file.seek(layersStart);
  file.skip(layersSize);
  mStart = file.getPlace();

  // Free channels count as red, green and blue if there are three, otherwise the first is shown as
  // grey.
  int const colors = mMode == Color || (mMode == Channels && mStoredPlanes >= 3) ? 3 : mMode == Inks ? 4 : 1;
  bool const isKnown = (version == 1 || version == 2) && mStoredPlanes >= colors &&
                       (mMode == Bitmap    ? mDepth == 1
                        : mMode == Palette ? mDepth == 8 && mColors.size() >= 768
                                           : (mMode == Grey || mMode == Color || mMode == Inks || mMode == Channels ||
                                              mMode == Duotone) &&
                                                 (mDepth == 8 || mDepth == 16 || mDepth == 32));
  if (!isKnown) throw Problem("the PSD file holds colours of an unknown kind");
  mHasAlpha = isTransparent && mStoredPlanes > colors;
  mPlanes = colors + mHasAlpha;
  // Four inks and the single plane of a palette both become three channels.
  int const shown = colors == 4 || mMode == Palette ? 3 : colors;
  FileHeader header = makeHeader(width, height, shown + mHasAlpha,
                                 mDepth == 32   ? Number::Float
                                 : mDepth == 16 ? Number::Short
                                                : Number::Byte);
  mWidth = header.width;
  mHeight = header.height;
  return header;
}

void PsdDecoder::readRows(FileBytes& file, uint8_t* rows) {
  file.seek(mStart);
  int const packing = file.readBig<uint16_t>();
  if (packing > 1) throw Problem("the PSD file is packed in an unknown way");
  std::vector<uint64_t> packedSizes;
  if (packing == 1) {
    uint64_t const count = uint64_t(mHeight) * unsigned(mStoredPlanes);
    // Checked before the list is made, so that a false height cannot ask for memory that the file
    // does not justify.
    if (count * (mIsLarge ? 4 : 2) > file.getLeft()) throw Problem("the file ends too early");
    packedSizes.resize(count);
    // The sizes of all stored planes come first, even of those not read; only behind them do the
    // packed rows begin.
    for (uint64_t& size : packedSizes) size = mIsLarge ? file.readBig<uint32_t>() : file.readBig<uint16_t>();
  }
  std::vector<uint8_t> planes[5];
  // The planes lie behind each other in the file, so they must be read in this order.
  for (int i = 0; i < mPlanes; ++i) planes[i] = readPlane(file, packedSizes, i);
  mDepth == 32   ? mixPlanes<float>(planes, rows)
  : mDepth == 16 ? mixPlanes<uint16_t>(planes, rows)
                 : mixPlanes<uint8_t>(planes, rows);
}

std::vector<uint8_t> PsdDecoder::readPlane(FileBytes& file, std::vector<uint64_t> const& packedSizes, int plane) const {
  uint64_t const rowSize = getRowSize(), size = rowSize * unsigned(mHeight);
  if (packedSizes.empty()) return file.read(size);
  std::vector<uint8_t> values(size);
  for (int y = 0; y < mHeight; ++y) {
    // The sizes run plane by plane: with 100 rows, row 5 of plane 1 is entry 105. The whole packed
    // row is read, so the next one begins at the right place even if unpacking stops early. Pixels
    // that a short row lacks stay zero.
    std::vector<uint8_t> const packed = file.read(packedSizes[size_t(plane) * size_t(mHeight) + size_t(y)]);
    uint8_t* to = &values[rowSize * unsigned(y)];
    uint64_t left = rowSize;
    for (size_t at = 0; at + 1 < packed.size() && left > 0;) {
      int const code = int8_t(packed[at++]);
      if (code == -128) continue;
      // A code of 2 copies the next three bytes, and -2 repeats the next byte three times. The
      // count is cut to what the row can still take.
      uint64_t count = std::min<uint64_t>(code >= 0 ? unsigned(code) + 1 : unsigned(1 - code), left);
      if (code < 0) {
        std::fill_n(to, count, packed[at++]);
      } else {
        count = std::min<uint64_t>(count, packed.size() - at);
        std::copy_n(&packed[at], count, to);
        at += count;
      }
      to += count;
      left -= count;
    }
  }
  return values;
}

// The file has the high byte first, so the bytes are turned round for a little-endian machine,
// then copied because they need not be aligned.
template<class Value> Value readValue(uint8_t const* bytes) {
  uint8_t own[sizeof(Value)];
  std::reverse_copy(bytes, bytes + sizeof(Value), own);
  Value value;
  std::memcpy(&value, own, sizeof value);
  return value;
}

template<class Value> void PsdDecoder::mixPlanes(std::vector<uint8_t> const (&planes)[5], uint8_t* rows) const {
  constexpr double WHITE = std::is_floating_point_v<Value> ? 1 : double(std::numeric_limits<Value>::max());
  int const colors = mPlanes - mHasAlpha, shown = mHeader.getChannelCount() - mHasAlpha;
  auto* pixel = reinterpret_cast<Value*>(rows);
  for (int64_t i = 0; i < int64_t(mWidth) * mHeight; ++i) {
    if (mMode == Bitmap) {
      int64_t const x = i % mWidth, y = i / mWidth;
      // The leftmost pixel is the highest bit: pixel 10 is bit 5 of byte 1. A set bit is black.
      uint8_t const bits = planes[0][size_t(y) * getRowSize() + size_t(x / 8)];
      *pixel++ = bits >> (7 - x % 8) & 1 ? 0 : Value(WHITE);
      continue;
    }
    Value values[5];
    for (int c = 0; c < mPlanes; ++c) values[c] = readValue<Value>(&planes[c][size_t(i) * sizeof(Value)]);
    if (mMode == Palette) {
      // The palette holds 256 reds, then the greens, then the blues: colour 5 is in bytes 5, 261
      // and 517.
      for (int c = 0; c < 3; ++c) *pixel++ = Value(mColors[size_t(c * 256) + uint8_t(values[0])]);
    } else if (mMode == Inks) {
      // Inks are stored inverted, with the highest value for no ink, so multiplying by black
      // darkens: 200 with black at 100 gives 200 * 100 / 255 = 78.
      for (int c = 0; c < 3; ++c) *pixel++ = Value(values[c] * double(values[3]) / WHITE);
    } else {
      for (int c = 0; c < colors; ++c) *pixel++ = values[c];
    }
    if (!mHasAlpha) continue;
    // The merged picture lies on white.
    double const alpha = double(values[colors]);
    // Takes the white out again: a byte of 200 with alpha 128 gives (200 + 128 - 255) / 128 =
    // 0.57, which is 145. Where alpha is 0 the colour is left alone, as the division would fail.
    for (Value* color = pixel - shown; color < pixel && alpha > 0; ++color)
      *color = Value(std::clamp((double(*color) + alpha - WHITE) / alpha, 0., 1.) * WHITE);
    *pixel++ = values[colors];
  }
}

}

std::unique_ptr<Decoder> makePsdDecoder() { return std::make_unique<PsdDecoder>(); }

}
