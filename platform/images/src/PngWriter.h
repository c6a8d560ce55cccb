#pragma once

#include "images/ImageLibrary.h"

namespace Images {

// Writes PNG files as the image library does, but smaller, sooner and without loading it.
class PngWriter final : public Writer {
 public:
  static bool canWrite(FileHeader const&);  // it holds the whole picture, so not the largest
  PngWriter(FileHeader const&, Content&);

  Number getNumber() const override { return mHeader.number; }
  void writeRows(int top, int bottom, float const* pixels) override;
  void finish() override;

 private:
  uint8_t* find(int y) const { return &mBytes[size_t(y) * (mHeader.getRowSize() + 1)]; }
  void writeHeader();
  void writePixels();
  void writeChunk(char const* name, uint8_t const* bytes, size_t size);
  void write(void const* bytes, size_t size);

  FileHeader const mHeader;
  Content& mContent;
  uint64_t mPlace = 0;
  std::unique_ptr<uint8_t[]> mBytes;  // rows as the file has them, each after its filter
};

}
