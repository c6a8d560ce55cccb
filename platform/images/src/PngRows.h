#pragma once

#include <memory>

#include "images/src/FileBytes.h"

namespace Images {

// The pixels of a PNG file of the usual kind, whole bytes in full rows, unpacked at once in a third of the time that
// the image library takes.
class PngRows {
 public:
  PngRows(FileBytes&, FileHeader const&);  // Problem: they are damaged
  uint8_t const* get(int y);               // from the top

 private:
  uint8_t* find(int y) const { return &mBytes[size_t(y + 1) * (mSize + 1)]; }
  void addPrediction(int y);

  size_t mPixelSize, mSize;
  std::unique_ptr<uint8_t[]> mBytes;  // a black row, then the picture's; each begins with its filter
  int mFinished = 0;                  // the others are still differences from their neighbours
};

}
