/*
 * Opens PNG files with 8 bits for each channel, without palette, tRNS or interlacing, and throws
 * for others. readHeader goes through the chunks up to the first IDAT to learn the size and what
 * the colours mean. The pixels are left to PngRows, which reads the file again from the front and
 * gives out finished rows.
 */
#include <libdeflate.h>

#include <cmath>
#include <cstring>

#include "images/src/Decoder.h"
#include "images/src/PngRows.h"

namespace Images {
namespace {

// The usual kind: a byte for each channel, no palette, no colour that counts as transparent.
class PngDecoder final : public Decoder {
  FileHeader readHeader(FileBytes&) override;
  void readPixels(FileBytes& file) override { mPixels = std::make_unique<PngRows>(file, mHeader); }
  uint8_t const* getRow(int y) override { return mPixels->get(y); }

  std::unique_ptr<PngRows> mPixels;
};

struct Chunk {
  char name[4];
  std::vector<uint8_t> bytes;
  bool is(char const* other) const { return std::memcmp(name, other, sizeof name) == 0; }
};

Chunk readChunk(FileBytes& file) {
  constexpr uint32_t MOST = 16 << 20;
  uint32_t const size = file.readBig<uint32_t>();
  Chunk chunk;
  file.read(reinterpret_cast<uint8_t*>(chunk.name), sizeof chunk.name);
  // Pixels are neither loaded nor checked here: the name alone tells readHeader to stop.
  if (chunk.is("IDAT")) return chunk;
  if (size > MOST) throw Damaged();
  chunk.bytes = file.read(size);
  // The checksum covers the name and the bytes, but not the length before them.
  uint32_t const sum = libdeflate_crc32(libdeflate_crc32(0, chunk.name, sizeof chunk.name), chunk.bytes.data(), size);
  if (file.readBig<uint32_t>() != sum) throw Damaged();
  return chunk;
}

// A name, how it is packed, and the profile
std::vector<uint8_t> unpackProfile(std::vector<uint8_t> const& bytes) {
  constexpr size_t MOST = 16 << 20;
  auto const nameEnd = std::find(bytes.begin(), bytes.end(), 0);
  // After the zero that ends the name comes one byte for the packing, then the packed data. If
  // there is no zero, the distance is 0 and fails here too.
  if (bytes.end() - nameEnd < 2) throw Damaged();
  std::unique_ptr<libdeflate_decompressor, decltype(&libdeflate_free_decompressor)> const decompressor(
      libdeflate_alloc_decompressor(), libdeflate_free_decompressor);
  std::vector<uint8_t> profile(64 << 10);
  libdeflate_result result = LIBDEFLATE_BAD_DATA;
  // The unpacked size is not known, so the room grows from 64 KB to 512 KB, 4 MB and 32 MB until
  // the profile fits; after that it gives up. Without a decompressor the loop does not run, and
  // result still says bad data.
  for (size_t size = 0; decompressor; profile.resize(profile.size() * 8)) {
    result = libdeflate_zlib_decompress(decompressor.get(), &*nameEnd + 2, size_t(bytes.end() - nameEnd) - 2,
                                        profile.data(), profile.size(), &size);
    if (result == LIBDEFLATE_SUCCESS) profile.resize(size);
    if (result != LIBDEFLATE_INSUFFICIENT_SPACE || profile.size() > MOST) break;
  }
  if (result != LIBDEFLATE_SUCCESS) throw Damaged();
  return profile;
}

FileHeader PngDecoder::readHeader(FileBytes& file) {
  constexpr uint64_t MOST = 256 << 20;
  enum Kind : int { Grey = 0, Color = 2, GreyAlpha = 4, ColorAlpha = 6 };
  file.seek(8);
  Chunk const first = readChunk(file);
  if (!first.is("IHDR") || first.bytes.size() != 13) throw Damaged();
  auto const getNumber = [](uint8_t const* from) {
    return int64_t(from[0]) << 24 | int64_t(from[1]) << 16 | int64_t(from[2]) << 8 | from[3];
  };
  uint8_t const* const bytes = first.bytes.data();
  int const kind = bytes[9];
  int const channels = kind == Grey ? 1 : kind == GreyAlpha ? 2 : kind == Color ? 3 : kind == ColorAlpha ? 4 : 0;
  // Interlaced files have a 1 in the last byte; those with a palette are of kind 3, which gets 0
  // channels above.
  bool const isUsual = bytes[8] == 8 && channels > 0 && bytes[10] == 0 && bytes[11] == 0 && bytes[12] == 0;
  if (!isUsual) throw Problem("it is an unusual PNG file");
  FileHeader header = makeHeader(getNumber(bytes), getNumber(bytes + 4), channels);
  // PngRows holds all rows and the file in memory at once, and makeHeader alone would let through
  // 1 << 20 pixels each way.
  if (header.getImageSize() > MOST || file.getLeft() > MOST) throw Problem("it is an unusually large PNG file");

  // What do the colours mean?
  bool isSrgb = false;
  double gamma = 0;
  // A file without IDAT ends in an exception, when readChunk comes to the end of the file.
  for (Chunk chunk = readChunk(file); !chunk.is("IDAT"); chunk = readChunk(file)) {
    if (chunk.is("tRNS")) throw Problem("it is an unusual PNG file");
    isSrgb |= chunk.is("sRGB");
    if (chunk.is("gAMA") && chunk.bytes.size() == 4) gamma = double(getNumber(chunk.bytes.data())) / 1e5;
    if (chunk.is("iCCP")) header.profile = unpackProfile(chunk.bytes);
  }
  // gAMA holds the number times 100000, so 100000 means linear and 45455 does not. An sRGB chunk
  // outweighs it, and without either gamma stays 0, which gives sRGB.
  header.colorSpace = !isSrgb && std::abs(gamma - 1) < 0.005 ? "Linear" : "sRGB";
  return header;
}

}

std::unique_ptr<Decoder> makePngDecoder() { return std::make_unique<PngDecoder>(); }

}
