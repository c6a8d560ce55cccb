#pragma once

#include <OpenImageIO/filesystem.h>

#include <algorithm>
#include <cstdint>
#include <stdexcept>
#include <vector>

namespace Images {

// What a damaged file throws; the text is for the user.
struct Damaged : std::runtime_error {
  using runtime_error::runtime_error;
};

// A file read from front to back. It throws where the file ends, and never makes room for more than the file holds.
class FileBytes {
 public:
  explicit FileBytes(OIIO::Filesystem::IOProxy& file) : mFile(file), mSize(file.size()) {}

  uint64_t getPlace() const { return mPlace; }
  uint64_t getLeft() const { return mSize - mPlace; }
  void seek(uint64_t place) {
    if (place > mSize) throw Damaged("the file ends too early");
    mPlace = place;
  }
  void skip(uint64_t count) {
    if (count > getLeft()) throw Damaged("the file ends too early");
    mPlace += count;
  }
  void read(uint8_t* to, uint64_t count) {
    if (count > getLeft() || mFile.pread(to, count, int64_t(mPlace)) != count) throw Damaged("the file ends too early");
    mPlace += count;
  }
  std::vector<uint8_t> read(uint64_t count) {
    if (count > getLeft()) throw Damaged("the file ends too early");
    std::vector<uint8_t> bytes(count);
    read(bytes.data(), count);
    return bytes;
  }
  std::vector<uint8_t> readRest() { return read(getLeft()); }

  template<class T> T readLittle() { return readNumber<T>(false); }
  template<class T> T readBig() { return readNumber<T>(true); }

 private:
  template<class T> T readNumber(bool isBig) {
    uint8_t bytes[sizeof(T)];
    read(bytes, sizeof bytes);
    if (isBig) std::reverse(bytes, bytes + sizeof bytes);
    uint64_t number = 0;
    for (size_t i = 0; i < sizeof bytes; ++i) number |= uint64_t(bytes[i]) << 8 * i;
    return T(number);
  }

  OIIO::Filesystem::IOProxy& mFile;
  uint64_t mSize, mPlace = 0;
};

}
