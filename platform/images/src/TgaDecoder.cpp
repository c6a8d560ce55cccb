/*
 * Decodes TGA pictures with a palette, in colour or in grey, plain or run-length packed.
 * readHeader checks the fields, loads the palette and keeps the layout. readRows, which needs all
 * that, walks through the stored pixels in file order, unpacks runs on the way, and puts each
 * pixel where the layout wants it, with putColor changing the stored order of colours to red,
 * green, blue.
 */
#include "images/src/Decoder.h"

namespace Images {
namespace {

class TgaDecoder final : public Decoder {
  enum Kind : int { Palette = 1, Color = 2, Grey = 3 };

  FileHeader readHeader(FileBytes&) override;
  void readRows(FileBytes&, uint8_t* rows) override;
  static void putColor(uint8_t const* stored, int bytes, uint8_t* pixel, int channels);

  int mKind = 0, mWidth = 0, mHeight = 0, mChannels = 0, mPixelBytes = 0;
  bool mHasRuns = false, mIsTopDown = false, mIsMirrored = false;
  int mFirstColor = 0, mColorBytes = 0;
  std::vector<uint8_t> mColors;
  uint64_t mStart = 0;
};

// Rounds up, so 15 bits take two bytes.
int getBytes(int bits) { return (bits + 7) / 8; }
bool hasColorBytes(int bytes) { return bytes >= 2 && bytes <= 4; }

// The file has no mark of its own: every field is looked at.
FileHeader TgaDecoder::readHeader(FileBytes& file) {
  int const idLength = file.readLittle<uint8_t>(), hasPalette = file.readLittle<uint8_t>();
  int const type = file.readLittle<uint8_t>();
  // The low three bits are the kind and the next one marks runs: type 10 is 8 + 2, packed colour.
  mKind = type & 7;
  mHasRuns = type & 8;
  mFirstColor = file.readLittle<uint16_t>();
  int const colorCount = file.readLittle<uint16_t>();
  mColorBytes = getBytes(file.readLittle<uint8_t>());
  file.skip(4);
  int const width = file.readLittle<uint16_t>(), height = file.readLittle<uint16_t>();
  int const bits = file.readLittle<uint8_t>(), layout = file.readLittle<uint8_t>();
  mPixelBytes = getBytes(bits);
  mIsMirrored = layout & 0x10;
  mIsTopDown = layout & 0x20;
  bool const isKnown = type < 16 && hasPalette <= 1 &&
                       (mKind == Palette ? hasPalette && colorCount > 0 && hasColorBytes(mColorBytes) &&
                                               (mPixelBytes == 1 || mPixelBytes == 2)
                        : mKind == Color ? hasColorBytes(mPixelBytes)
                                         : mKind == Grey && (mPixelBytes == 1 || mPixelBytes == 2));
  if (!isKnown) throw Problem("this is no TGA picture");
  file.skip(uint64_t(idLength));
  // A palette is read even if the kind does not use it, because the pixels begin behind it.
  if (hasPalette) mColors = file.read(uint64_t(colorCount) * unsigned(mColorBytes));
  mStart = file.getPlace();

  int const colorBytes = mKind == Palette ? mColorBytes : mPixelBytes;
  // Grey of two bytes carries alpha in the second. Colours have alpha only with four bytes; the
  // top bit of a two-byte colour is dropped.
  mChannels = mKind == Grey ? mPixelBytes : colorBytes == 4 ? 4 : 3;
  FileHeader header = makeHeader(width, height, mChannels);
  mWidth = width;
  mHeight = height;
  return header;
}

void TgaDecoder::putColor(uint8_t const* stored, int bytes, uint8_t* pixel, int channels) {
  if (bytes == 2) {
    unsigned const value = stored[0] | unsigned(stored[1]) << 8;
    // Red is in the highest five bits, then green and blue. Each is stretched from 31 to 255: 16
    // becomes 16 * 255 / 31 = 131.
    for (int c = 0; c < 3; ++c) pixel[c] = uint8_t((value >> (10 - 5 * c) & 31) * 255 / 31);
    return;
  }
  for (int c = 0; c < 3; ++c) pixel[c] = stored[2 - c];
  if (channels == 4) pixel[3] = stored[3];
}

void TgaDecoder::readRows(FileBytes& file, uint8_t* rows) {
  file.seek(mStart);
  std::vector<uint8_t> const packed = file.readRest();
  size_t const pixelBytes = size_t(mPixelBytes);
  size_t at = 0;
  int64_t const count = int64_t(mWidth) * mHeight;
  int left = 0;  // of the running packet
  bool isRun = false;
  for (int64_t i = 0; i < count; ++i) {
    if (mHasRuns && left == 0) {
      if (at >= packed.size()) throw Problem("the file ends too early");
      isRun = packed[at] & 0x80;
      // 0x83 is a run of four equal pixels, 0x03 stands before four separate ones. The count
      // outlives the end of a row, so a packet may cross it.
      left = (packed[at++] & 0x7F) + 1;
    }
    // The place never passes the end, so this difference cannot wrap round.
    if (packed.size() - at < pixelBytes) throw Problem("the file ends too early");
    uint8_t const* const stored = &packed[at];
    if (mHasRuns) --left;
    // Within a run the place stays at its one pixel until the last repetition.
    if (!isRun || left == 0) at += pixelBytes;

    int64_t const x = i % mWidth, y = i / mWidth;
    uint8_t* const pixel =
        rows + ((mIsTopDown ? y : mHeight - 1 - y) * mWidth + (mIsMirrored ? mWidth - 1 - x : x)) * mChannels;
    if (mKind == Grey) {
      std::copy_n(stored, mPixelBytes, pixel);
    } else if (mKind == Color) {
      putColor(stored, mPixelBytes, pixel, mChannels);
    } else {
      // The palette may begin at a later number: if its first colour is 16, a stored 20 is entry
      // 4. Numbers outside the palette leave the pixel as the caller gave it.
      int const color = (stored[0] | (mPixelBytes == 2 ? stored[1] << 8 : 0)) - mFirstColor;
      if (color >= 0 && size_t(color) < mColors.size() / size_t(mColorBytes))
        putColor(&mColors[size_t(color) * size_t(mColorBytes)], mColorBytes, pixel, mChannels);
    }
  }
}

}

std::unique_ptr<Decoder> makeTgaDecoder() { return std::make_unique<TgaDecoder>(); }

}
