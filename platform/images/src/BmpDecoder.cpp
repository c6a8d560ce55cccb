/*
 * Reads BMP pictures into rows of red, green and blue bytes, with alpha where the file has it, the
 * top row first. readHeader keeps the bit depth, packing, masks and palette in the object, and
 * readRows works from them, so the header has to be read before the rows. Run-length packed
 * pictures go through readRuns; the others are unpacked from stored rows of equal size.
 */
#include <bit>

#include "images/src/Decoder.h"

namespace Images {
namespace {

enum Packing : uint32_t { Plain = 0, Runs8 = 1, Runs4 = 2, Masks = 3, MasksWithAlpha = 6 };

class BmpDecoder final : public Decoder {
  FileHeader readHeader(FileBytes&) override;
  void readRows(FileBytes&, uint8_t* rows) override;
  void readRuns(std::vector<uint8_t> const& packed, uint8_t* rows);
  void readPalette(FileBytes&, uint32_t count, int entrySize);
  void putColor(uint8_t* pixel, unsigned index) const { std::copy_n(mPalette[index & 0xFF], 3, pixel); }

  int mWidth = 0, mHeight = 0, mBits = 0;
  bool mIsTopDown = false;
  uint32_t mPacking = Plain, mStart = 0;
  uint8_t mPalette[256][3] = {};
  uint32_t mMasks[4] = {};  // red, green, blue, alpha
};

FileHeader BmpDecoder::readHeader(FileBytes& file) {
  constexpr uint32_t OLD_HEADER = 12, USUAL_HEADER = 40, ALPHA_HEADER = 56;
  // The ten bytes before the place of the pixels, which counts from the start of the file, are not
  // needed.
  file.skip(10);
  mStart = file.readLittle<uint32_t>();
  uint64_t const headerStart = file.getPlace();
  uint32_t const headerSize = file.readLittle<uint32_t>();
  bool const isOld = headerSize == OLD_HEADER;
  if (!isOld && headerSize < USUAL_HEADER) throw Problem("the BMP file has a header of an unknown kind");
  // The 12-byte header has unsigned 16-bit sizes, so only the longer ones can give a negative
  // height, which means that the top row comes first.
  int64_t const width = isOld ? file.readLittle<uint16_t>() : file.readLittle<int32_t>();
  int64_t const height = isOld ? file.readLittle<uint16_t>() : file.readLittle<int32_t>();
  file.skip(2);
  mBits = file.readLittle<uint16_t>();
  uint32_t colors = 0;
  if (!isOld) {
    mPacking = file.readLittle<uint32_t>();
    file.skip(12);
    colors = file.readLittle<uint32_t>();
    file.skip(4);
  }
  mIsTopDown = height < 0;

  // How pixels are stored
  bool const hasPalette = mBits == 1 || mBits == 4 || mBits == 8;
  bool const isKnown = mPacking == Plain   ? hasPalette || mBits == 16 || mBits == 24 || mBits == 32
                       : mPacking == Runs8 ? mBits == 8
                       : mPacking == Runs4
                           ? mBits == 4
                           : (mPacking == Masks || mPacking == MasksWithAlpha) && (mBits == 16 || mBits == 32);
  if (!isKnown) throw Problem("the BMP file is packed in an unknown way");
  // Without masks in the file, 16 bits hold five for each colour and no alpha.
  if (mBits == 16) std::copy_n(std::initializer_list<uint32_t>{0x7C00, 0x3E0, 0x1F, 0}.begin(), 4, mMasks);
  if (mBits == 32) std::copy_n(std::initializer_list<uint32_t>{0xFF0000, 0xFF00, 0xFF, 0xFF000000}.begin(), 4, mMasks);
  if (mPacking == Masks || mPacking == MasksWithAlpha) {
    // Drops the alpha mask set above for 32 bits, so that a file naming only three masks gives 3
    // channels. After a 40-byte header the masks follow directly, which is where reading stands
    // now.
    mMasks[3] = 0;
    int const count = mPacking == MasksWithAlpha || headerSize >= ALPHA_HEADER ? 4 : 3;
    for (int i = 0; i < count; ++i) mMasks[i] = file.readLittle<uint32_t>();
  }
  if (hasPalette) {
    // Longer headers have fields that were not read, so the place of the palette comes from the
    // header's own size.
    file.seek(headerStart + headerSize);
    // A count of 0 stands for a full palette: with 4 bits, 1 << 4 = 16 colours.
    readPalette(file, colors ? colors : 1u << mBits, isOld ? 3 : 4);
  }

  // The height is still 64 bits wide here, so that abs also works for the lowest 32-bit number.
  FileHeader header = makeHeader(width, std::abs(height), mMasks[3] ? 4 : 3);
  mWidth = header.width;
  mHeight = header.height;
  return header;
}

void BmpDecoder::readPalette(FileBytes& file, uint32_t count, int entrySize) {
  // The palette ends where the pixels begin, or after 256 colours, so that too large a count
  // neither takes pixels for colours nor writes beyond mPalette. Colours that are not read stay
  // black.
  uint64_t const most = mStart > file.getPlace() ? (mStart - file.getPlace()) / unsigned(entrySize) : 0;
  for (uint32_t i = 0; i < std::min<uint64_t>({count, most, 256}); ++i) {
    uint8_t entry[4];
    file.read(entry, uint64_t(entrySize));
    for (int c = 0; c < 3; ++c) mPalette[i][c] = entry[2 - c];
  }
}

void BmpDecoder::readRows(FileBytes& file, uint8_t* rows) {
  file.seek(mStart);
  if (mPacking == Runs8 || mPacking == Runs4) return readRuns(file.readRest(), rows);

  // Stored rows are filled up to a multiple of 4 bytes: 5 pixels of 24 bits are 120 bits, and (120
  // + 31) / 32 * 4 = 16 bytes.
  uint64_t const storedSize = (uint64_t(mWidth) * unsigned(mBits) + 31) / 32 * 4;
  int const channels = mMasks[3] ? 4 : 3;
  // Only plain 32-bit files leave it open whether the fourth byte means anything; where the file
  // names its masks, alpha is taken as it is.
  bool isAlphaUsed = mPacking != Plain || channels == 3;
  for (int y = 0; y < mHeight; ++y) {
    std::vector<uint8_t> const stored = file.read(storedSize);
    uint8_t* pixel = rows + int64_t(mIsTopDown ? y : mHeight - 1 - y) * mWidth * channels;
    for (int x = 0; x < mWidth; ++x, pixel += channels) {
      if (mBits <= 8) {
        int const bit = x * mBits;
        // The leftmost pixel has the highest bits. With 4 bits and x = 3, bit is 12, so byte 1 is
        // shifted by 8 - 4 - 4 = 0 and gives its lower half.
        putColor(pixel, unsigned(stored[size_t(bit / 8)] >> (8 - mBits - bit % 8)) & ((1u << mBits) - 1));
        continue;
      }
      uint8_t const* const from = &stored[size_t(x) * unsigned(mBits / 8)];
      if (mBits == 24) {
        for (int c = 0; c < 3; ++c) pixel[c] = from[2 - c];
        continue;
      }
      uint32_t value = from[0] | uint32_t(from[1]) << 8;
      if (mBits == 32) value |= uint32_t(from[2]) << 16 | uint32_t(from[3]) << 24;
      for (int c = 0; c < channels; ++c) {
        // A channel with an empty mask keeps the 0 from readPixels; below, it would lead to a
        // division by zero.
        if (!mMasks[c]) continue;
        int const shift = std::countr_zero(mMasks[c]);
        // Stretches the masked bits to 0 to 255. For the mask 0x3E0 the shift is 5 and the highest
        // value 31, so 16 becomes 16 * 255 / 31 = 131.
        pixel[c] = uint8_t(uint64_t((value & mMasks[c]) >> shift) * 255 / (mMasks[c] >> shift));
      }
      isAlphaUsed |= pixel[channels - 1] != 0;
    }
  }
  // Many programs leave the fourth byte empty, and mean an opaque picture.
  if (!isAlphaUsed)
    for (int64_t i = 3; i < int64_t(mWidth) * mHeight * 4; i += 4) rows[i] = 255;
}

// Pairs of bytes: a count and a colour, or 0 and what to do next.
void BmpDecoder::readRuns(std::vector<uint8_t> const& packed, uint8_t* rows) {
  enum : uint8_t { EndOfRow, EndOfPicture, Move };
  // Pixels that the runs jump over or never reach show the first colour. Packed runs imply a
  // palette, hence 3 bytes for each pixel.
  for (int64_t i = 0; i < int64_t(mWidth) * mHeight; ++i) putColor(rows + i * 3, 0);
  int64_t x = 0, y = 0;
  size_t at = 0;
  // Gives zeros after the end of the data, so a run that is cut short is still completed before
  // the loop ends.
  auto const next = [&]() -> uint8_t { return at < packed.size() ? packed[at++] : 0; };
  auto const put = [&](unsigned color) {
    // A run may go past the end of its row: x still counts, but nothing is drawn. The loop below
    // keeps y in range.
    if (x < mWidth) putColor(rows + ((mIsTopDown ? y : mHeight - 1 - y) * mWidth + x) * 3, color);
    ++x;
  };
  // With 4 bits a byte holds two colours, used in turn: a count of 5 and the value 0x3A give 3,
  // 10, 3, 10, 3.
  auto const getPart = [&](uint8_t value, int i) { return mBits == 8 ? value : i % 2 ? value & 15 : value >> 4; };
  while (at < packed.size() && y < mHeight) {
    int const count = next();
    uint8_t const value = next();
    if (count > 0) {
      for (int i = 0; i < count; ++i) put(unsigned(getPart(value, i)));
    } else if (value == EndOfRow) {
      x = 0;
      ++y;
    } else if (value == EndOfPicture) {
      return;
    } else if (value == Move) {
      x += next();
      y += next();
    } else {  // single colours, up to an even number of bytes
      // With 4 bits, 5 colours take (5 + 1) / 2 = 3 bytes, so one more is passed over.
      int const bytes = mBits == 8 ? value : (value + 1) / 2;
      uint8_t pair = 0;
      for (int i = 0; i < value; ++i) {
        if (mBits == 8 || i % 2 == 0) pair = next();
        put(unsigned(getPart(pair, i)));
      }
      if (bytes % 2) next();
    }
  }
}

}

std::unique_ptr<Decoder> makeBmpDecoder() { return std::make_unique<BmpDecoder>(); }

}
