/*
 * Encodes a picture as PNG in memory and hands it to the content piece by piece. writeRows turns
 * floats into big-endian samples in mBytes, and finish then writes the header chunks, filters and
 * packs the rows, and ends the file. All output passes through write, which moves mPlace on, so
 * the order of calls is the order in the file. The rows must all be there before finish, as the
 * buffer starts without values. The pixels can be written once only: filtering changes them in
 * place, and then they are freed.
 */
#include "images/src/PngWriter.h"

#include <libdeflate.h>

#include <algorithm>
#include <cstring>
#include <string_view>

#include "images/src/PngFilter.h"

namespace Images {
namespace {

constexpr int LEVEL = 6;  // of packing

// Fills from the last byte, taking the lowest eight bits each time: 0x1234 becomes 12 34.
template<class Value> void storeBig(uint8_t* to, Value value) {
  for (size_t i = sizeof value; i-- > 0; value = Value(uint64_t(value) >> 8)) to[i] = uint8_t(value);
}

// Values are cut to 0 to 1 and rounded by adding a half: 0.5 as a byte is 127.5 + 0.5 = 128. NaN
// fails the comparison and becomes 0.
template<class Value> void store(float const* from, uint8_t* to, size_t count) {
  constexpr float WHITE = float(Value(-1));
  for (size_t i = 0; i < count; ++i) {
    float const share = from[i] > 0 ? std::min(from[i], 1.f) : 0;
    storeBig(to + i * sizeof(Value), Value(int(share * WHITE + 0.5f)));
  }
}

struct Packer {
  libdeflate_compressor* const compressor = libdeflate_alloc_compressor(LEVEL);
  ~Packer() { libdeflate_free_compressor(compressor); }

  // Behind what is there already. Returns the whole size.
  size_t pack(uint8_t const* bytes, size_t size, std::vector<uint8_t> const& start, std::unique_ptr<uint8_t[]>& all) {
    if (!compressor) throw std::bad_alloc();
    // The bound covers the worst case, so the packed bytes fit however badly they pack.
    size_t const most = libdeflate_zlib_compress_bound(compressor, size);
    all = std::make_unique_for_overwrite<uint8_t[]>(start.size() + most);
    std::copy(start.begin(), start.end(), all.get());
    return start.size() + libdeflate_zlib_compress(compressor, bytes, size, all.get() + start.size(), most);
  }
};

}

bool PngWriter::canWrite(FileHeader const& header) {
  constexpr uint64_t MOST = 256 << 20;
  // More than four channels would lead past the end of KINDS in writeHeader.
  return header.width > 0 && header.height > 0 && header.getImageSize() <= MOST && header.getChannelCount() <= 4 &&
         (header.number == Number::Byte || header.number == Number::Short);
}

PngWriter::PngWriter(FileHeader const& header, Content& content)
    : mHeader(header),
      mContent(content),
      mBytes(std::make_unique_for_overwrite<uint8_t[]>((header.getRowSize() + 1) * size_t(header.height))) {}

// The pixels begin with row top. Each row goes to its own place behind its filter byte, so the
// parts may come in any order.
void PngWriter::writeRows(int top, int bottom, float const* pixels) {
  size_t const count = size_t(mHeader.width) * mHeader.channels.size();
  for (int y = top; y < bottom; ++y, pixels += count)
    (mHeader.number == Number::Byte ? store<uint8_t> : store<uint16_t>)(pixels, find(y) + 1, count);
}

void PngWriter::finish() {
  write("\x89PNG\r\n\x1a\n", 8);
  writeHeader();
  writePixels();
  writeChunk("IEND", nullptr, 0);
}

void PngWriter::write(void const* bytes, size_t size) {
  if (!mContent.write(bytes, size, mPlace)) throw Problem("it could not be encoded");
  mPlace += size;
}

// The length counts the bytes alone, while the checksum covers the name and the bytes.
void PngWriter::writeChunk(char const* name, uint8_t const* bytes, size_t size) {
  uint8_t number[4];
  storeBig(number, uint32_t(size));
  write(number, 4);
  write(name, 4);
  uint32_t sum = libdeflate_crc32(0, name, 4);
  if (size > 0) {  // without bytes the library would begin a new sum
    write(bytes, size);
    sum = libdeflate_crc32(sum, bytes, size);
  }
  storeBig(number, sum);
  write(number, 4);
}

// What the numbers mean, once for each kind of reader
void PngWriter::writeHeader() {
  constexpr uint8_t KINDS[] = {0, 4, 2, 6};  // by the number of channels
  // The last three bytes stay zero: the usual packing and filters, and no interlacing.
  uint8_t start[13] = {};
  storeBig(start, uint32_t(mHeader.width));
  storeBig(start + 4, uint32_t(mHeader.height));
  start[8] = mHeader.number == Number::Byte ? 8 : 16;
  start[9] = KINDS[mHeader.channels.size() - 1];
  writeChunk("IHDR", start, sizeof start);

  bool const isLinear = mHeader.isLinear();
  uint8_t gamma[4];
  // PNG stores gamma times 100000, so 45455 is 1 / 2.2.
  storeBig(gamma, uint32_t(isLinear ? 100000 : 45455));
  writeChunk("gAMA", gamma, sizeof gamma);
  if (!mHeader.profile.empty()) {
    std::string_view const name = "Embedded Profile";  // a zero behind it, and another for the way of packing
    std::vector<uint8_t> profile(name.size() + 2);
    std::copy(name.begin(), name.end(), profile.begin());
    std::unique_ptr<uint8_t[]> all;
    size_t const size = Packer().pack(mHeader.profile.data(), mHeader.profile.size(), profile, all);
    writeChunk("iCCP", all.get(), size);
  } else if (!isLinear) {
    constexpr uint8_t EXACT = 3;  // how a printer should show colours that it lacks
    writeChunk("sRGB", &EXACT, 1);
  }
  // The zero parts keyword and text. It is added as a string of length one, because a literal
  // would end there.
  std::string const space = "oiio:ColorSpace" + std::string(1, '\0') + mHeader.colorSpace;
  writeChunk("tEXt", reinterpret_cast<uint8_t const*>(space.data()), space.size());
  if (isLinear) return;
  constexpr uint32_t SRGB[] = {31270, 32900, 64000, 33000, 30000, 60000, 15000, 6000};  // white, red, green, blue
  uint8_t places[sizeof SRGB];
  for (size_t i = 0; i < std::size(SRGB); ++i) storeBig(places + 4 * i, SRGB[i]);
  writeChunk("cHRM", places, sizeof places);
}

void PngWriter::writePixels() {
  // From below: the row above is still as it was.
  PngFilter filter(mHeader.getPixelSize(), mHeader.getRowSize());
  for (int y = mHeader.height - 1; y >= 0; --y) filter.apply(find(y), y > 0 ? find(y - 1) : nullptr);
  std::unique_ptr<uint8_t[]> all;
  size_t const size = Packer().pack(mBytes.get(), (mHeader.getRowSize() + 1) * size_t(mHeader.height), {}, all);
  // The rows are no longer needed, so their memory is freed before the packed copy is written.
  mBytes.reset();
  writeChunk("IDAT", all.get(), size);
}

}
