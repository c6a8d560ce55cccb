#pragma once

#include <memory>
#include <vector>

#include "images/src/FileBytes.h"

namespace Images {

// A format that we read ourselves. The header is read first, the pixels when they are asked for.
class Decoder : public Reader {
 public:
  void open(Content&);  // outlives this
  void read(int firstChannel, int endChannel, Number, void* pixels, size_t stride, Progress const&) final;

 protected:
  virtual FileHeader readHeader(FileBytes&) = 0;
  // All rows from the top, as the header says. They are black before.
  virtual void readRows(FileBytes&, uint8_t* /*rows*/) {}
  // Or the format keeps them in its own way. Rows are asked for one after the other.
  virtual void readPixels(FileBytes&);
  virtual uint8_t const* getRow(int y) { return &mRows[mHeader.getRowSize() * size_t(y)]; }

  static FileHeader makeHeader(int64_t width, int64_t height, int channels, Number = Number::Byte);

  Content* mContent = nullptr;

 private:
  bool mHasPixels = false;
  std::vector<uint8_t> mRows;
};

std::unique_ptr<Decoder> makePngDecoder();  // this and the next refuse unusual files
std::unique_ptr<Decoder> makeJpegDecoder();
std::unique_ptr<Decoder> makeBmpDecoder();
std::unique_ptr<Decoder> makeTgaDecoder();
std::unique_ptr<Decoder> makePsdDecoder();
std::unique_ptr<Decoder> makePpmDecoder();

}
