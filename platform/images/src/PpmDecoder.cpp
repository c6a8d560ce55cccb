/*
 * Decodes binary PGM and PPM pictures. readHeader reads the three numbers of the text header and
 * keeps the place of the pixels, the count of samples and the value of white; readRows needs
 * these, and stretches the samples to the full range of a byte or a short.
 */
#include <bit>

#include "images/src/Decoder.h"

namespace Images {
namespace {

// Grey or coloured, as bytes or pairs of them.
class PpmDecoder final : public Decoder {
  FileHeader readHeader(FileBytes&) override;
  void readRows(FileBytes&, uint8_t* rows) override;
  static uint32_t readNumber(FileBytes&);

  uint64_t mStart = 0, mSize = 0;
  uint32_t mWhite = 0;
};

uint32_t PpmDecoder::readNumber(FileBytes& file) {
  uint8_t letter = file.readLittle<uint8_t>();
  while (letter == '#' || letter <= ' ') {
    while (letter == '#' && file.readLittle<uint8_t>() != '\n') {}
    letter = file.readLittle<uint8_t>();
  }
  uint32_t number = 0;
  // Stopping at nine digits keeps the number below 2^32.
  for (; letter >= '0' && letter <= '9' && number < 100'000'000; letter = file.readLittle<uint8_t>())
    number = number * 10 + (letter - '0');
  return number;  // one blank is read, too
}

FileHeader PpmDecoder::readHeader(FileBytes& file) {
  file.skip(1);
  int const channels = file.readLittle<uint8_t>() == '5' ? 1 : 3;
  uint32_t const width = readNumber(file), height = readNumber(file);
  mWhite = readNumber(file);
  if (mWhite < 1 || mWhite > 0xFFFF) throw Problem("the PPM file has colours of an unknown kind");
  mStart = file.getPlace();
  FileHeader header = makeHeader(width, height, channels, mWhite > 0xFF ? Number::Short : Number::Byte);
  // Counts samples, not bytes; wide ones take two bytes each.
  mSize = uint64_t(width) * height * unsigned(channels);
  return header;
}

void PpmDecoder::readRows(FileBytes& file, uint8_t* rows) {
  file.seek(mStart);
  if (mWhite <= 0xFF) {
    file.read(rows, mSize);
    // With white at 15, a 3 becomes 3 * 255 / 15 = 51. Values above white are cut, and nothing
    // changes if white is 255.
    for (uint64_t i = 0; i < mSize && mWhite < 0xFF; ++i) rows[i] = uint8_t(std::min(rows[i] * 255u / mWhite, 255u));
    return;
  }
  std::vector<uint8_t> const stored = file.read(mSize * 2);
  auto* const values = reinterpret_cast<uint16_t*>(rows);
  for (uint64_t i = 0; i < mSize; ++i) {
    // The high byte comes first. Even 0xFFFF * 0xFFFF still fits into 32 bits below.
    uint32_t const value = uint32_t(stored[i * 2]) << 8 | stored[i * 2 + 1];
    values[i] = uint16_t(std::min(value * 0xFFFFu / mWhite, 0xFFFFu));
  }
}

}

std::unique_ptr<Decoder> makePpmDecoder() { return std::make_unique<PpmDecoder>(); }

}
