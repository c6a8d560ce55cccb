#pragma once

#include <OpenImageIO/filesystem.h>
#include <OpenImageIO/imageio.h>

#include <cstdint>
#include <memory>

namespace Images {

// The pixels of a PNG file of the usual kind, whole bytes in full rows, unpacked at once in a third of the time that
// the image library takes.
class PngRows {
 public:
  // What the library says of the file. Null: it is of another kind, too large or damaged, and the library's.
  static std::unique_ptr<PngRows> unpack(OIIO::Filesystem::IOProxy&, OIIO::ImageSpec const&);
  uint8_t const* get(int y);  // from the top

 private:
  explicit PngRows(OIIO::ImageSpec const& spec)
      : mPixelSize(spec.pixel_bytes(true)), mSize(spec.scanline_bytes(true)) {}
  uint8_t* find(int y) const { return &mBytes[size_t(y + 1) * (mSize + 1)]; }
  void addPrediction(int y);

  size_t mPixelSize, mSize;
  std::unique_ptr<uint8_t[]> mBytes;  // a black row, then the picture's; each begins with its filter
  int mFinished = 0;                  // the others are still differences from their neighbours
};

}
