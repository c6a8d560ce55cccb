#pragma once

#include <OpenImageIO/imageio.h>

#include <memory>
#include <string>

#include "images/src/FileBytes.h"

namespace Images {

// A format that we read ourselves, as the image library sees it. The header is read first, the pixels when they are
// asked for. Both functions may throw.
class Decoder : public OIIO::ImageInput {
 public:
  int supports(OIIO::string_view feature) const override { return feature == "ioproxy"; }
  bool open(std::string const& name, OIIO::ImageSpec& spec) override;
  bool close() override;
  bool read_native_scanline(int subimage, int mipLevel, int y, int z, void* row) override;

 protected:
  virtual OIIO::ImageSpec readHeader(FileBytes&) = 0;
  // All rows from the top, as the header's specification says. They are black before.
  virtual void readRows(FileBytes&, uint8_t* rows) = 0;

  static OIIO::ImageSpec makeSpec(int64_t width, int64_t height, int channels, OIIO::TypeDesc = OIIO::TypeDesc::UINT8);

 private:
  std::vector<uint8_t> mRows;
};

std::unique_ptr<Decoder> makeBmpDecoder();
std::unique_ptr<Decoder> makeTgaDecoder();
std::unique_ptr<Decoder> makePsdDecoder();
std::unique_ptr<Decoder> makePpmDecoder();

}
