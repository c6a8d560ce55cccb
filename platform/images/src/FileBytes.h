/*
 * Lets decoders read a Content by a place that moves on with each read, as bytes or as numbers in
 * either byte order. Counts are compared with what is left before the place moves or memory is
 * taken.
 */
#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

#include "images/ImageLibrary.h"

namespace Images {

struct Damaged : Problem {
  Damaged() : Problem("the file is damaged") {}
};

// A file read from front to back. It throws where the file ends, and never makes room for more than the file holds.
class FileBytes {
 public:
  explicit FileBytes(Content& file) : mFile(file), mSize(file.getSize()) {}

  uint64_t getPlace() const { return mPlace; }
  // seek, skip and read keep mPlace from passing mSize, so this cannot wrap around.
  uint64_t getLeft() const { return mSize - mPlace; }
  void seek(uint64_t place) {
    if (place > mSize) throw Problem("the file ends too early");
    mPlace = place;
  }
  void skip(uint64_t count) {
    if (count > getLeft()) throw Problem("the file ends too early");
    mPlace += count;
  }
  void read(uint8_t* to, uint64_t count) {
    if (count > getLeft() || mFile.read(to, count, mPlace) != count) throw Problem("the file ends too early");
    mPlace += count;
  }
  std::vector<uint8_t> read(uint64_t count) {
    // The read below checks this too, but only after the vector has been made.
    if (count > getLeft()) throw Problem("the file ends too early");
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
    // Puts the lowest byte first on any machine: 0x34, 0x12 becomes 0x1234. The conversion to a
    // signed T then brings back negative numbers.
    for (size_t i = 0; i < sizeof bytes; ++i) number |= uint64_t(bytes[i]) << 8 * i;
    return T(number);
  }

  Content& mFile;
  uint64_t mSize, mPlace = 0;
};

}
