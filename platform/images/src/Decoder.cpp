#include "images/src/Decoder.h"

#include <cstring>

namespace Images {

OIIO::ImageSpec Decoder::makeSpec(int64_t width, int64_t height, int channels, OIIO::TypeDesc type) {
  constexpr int64_t MOST = 1 << 20;
  if (width < 1 || height < 1 || width > MOST || height > MOST)
    throw Damaged("the picture has no size that can be read");
  OIIO::ImageSpec spec(int(width), int(height), channels, type);
  if (channels == 2) spec.channelnames = {"Y", "A"};
  if (channels == 2) spec.alpha_channel = 1;
  return spec;
}

bool Decoder::open(std::string const& name, OIIO::ImageSpec& spec) {
  if (!ioproxy_use_or_open(name)) return false;
  try {
    FileBytes file(*ioproxy());
    spec = m_spec = readHeader(file);
    return true;
  } catch (std::exception const& problem) {
    errorfmt("{}", problem.what());
    return false;
  }
}

bool Decoder::close() {
  mRows = {};
  ioproxy_clear();
  return true;
}

bool Decoder::read_native_scanline(int subimage, int mipLevel, int y, int, void* row) {
  if (subimage != 0 || mipLevel != 0 || y < 0 || y >= m_spec.height) return false;
  size_t const size = m_spec.scanline_bytes(true);
  if (mRows.empty()) try {
      mRows.resize(size * size_t(m_spec.height));
      FileBytes file(*ioproxy());
      readRows(file, mRows.data());
    } catch (std::exception const& problem) {
      mRows = {};
      errorfmt("{}", problem.what());
      return false;
    }
  std::memcpy(row, &mRows[size * size_t(y)], size);
  return true;
}

}
