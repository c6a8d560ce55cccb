#include <OpenImageIO/filesystem.h>
#include <OpenImageIO/imageio.h>

#include <limits>
#include <vector>

#include "foundation/StringUtils.h"
#include "kestal/FileUtils.h"
#include "kestal/ImageFormats.h"

namespace Kestal {

namespace {

OIIO::TypeDesc getChannelType(ImageFormatDescriptor const& descriptor, int depth) {
  if (depth <= 0 || depth > descriptor.maxDepth) depth = descriptor.maxDepth;
  bool isFloat = descriptor.features & int(ImageFeature::Float);
  if (isFloat && depth > 16) return OIIO::TypeDesc::FLOAT;
  if (descriptor.name == "OpenEXR" || descriptor.name == "Radiance HDR") return OIIO::TypeDesc::HALF;
  return depth > 8 ? OIIO::TypeDesc::UINT16 : OIIO::TypeDesc::UINT8;
}

// `most`: what the file can hold. More would be stored as infinite, which compositing spreads over the picture.
void fillRow(std::vector<float>& row, int y, IImageIterator const& image, int channels, bool toDisplay, float most) {
  float* value = row.data();
  for (int x = 0; x < image.getSize().x; ++x) {
    float alpha = 1;
    Rgb color = image.get({x, y}, alpha);
    for (float channel : {color.r, color.g, color.b})
      *value++ = toDisplay ? toSrgb(channel > 0 ? std::min(channel, 1.0f) : 0) : std::clamp(channel, -most, most);
    if (channels == 4) *value++ = alpha;
  }
}

}

void saveImage(Io::Path const& path, IImageIterator const& image, bool displayEncoded, Optional<int> format,
               ImageSaveSettings const& settings, TaskProgress const& progress) {
  auto fail = [&](StringView reason) { throw Exception(path.nativeStr() + StringView(L": ") + reason); };
  if (!format) format = getImageFormatFromFileName(path);
  if (!format) fail(L"The file name belongs to no known image format");
  ImageFormatDescriptor const& descriptor = getImageFormatDescriptor(*format);
  Detail::ImageFormatRow const& row = Detail::getImageFormatRows()[*format];
  if (!(descriptor.features & int(ImageFeature::Save))) fail(L"Images of this format can only be read");
  Pixel size = image.getSize();
  if (size.x <= 0 || size.y <= 0) fail(L"The image is empty");

  Detail::startOiioThreads();
  bool hasAlpha = image.hasAlpha() && (descriptor.features & int(ImageFeature::Alpha));
  OIIO::ImageSpec spec(size.x, size.y, hasAlpha ? 4 : 3, getChannelType(descriptor, settings.depth));
  bool isFloat = spec.format.is_floating_point();
  spec["compression"] = settings.compression ? row.compression : "none";
  spec["jpeg:subsampling"] = "4:4:4";  // colour at full resolution
  spec["oiio:UnassociatedAlpha"] = 1;  // colours are written as they are given
  if (isFloat || !displayEncoded)
    spec["oiio:ColorSpace"] = "Linear";
  else if (descriptor.name != "TIFF")  // the library's TIFF files in memory break
    spec["oiio:ColorSpace"] = "sRGB";

  // In memory: at a full disk some encoders end the process, and others notice nothing.
  OIIO::Filesystem::IOVecOutput encoded;  // outlives the encoder
  auto output = OIIO::ImageOutput::create(row.library);
  if (!output) fail(String::fromUtf8(OIIO::geterror()));
  if (!output->set_ioproxy(&encoded) || !output->open(row.library, spec)) fail(String::fromUtf8(output->geterror()));
  float const most = output->spec().format == OIIO::TypeDesc::HALF ? 65504 : std::numeric_limits<float>::infinity();
  std::vector<float> values(size_t(size.x) * spec.nchannels);
  for (int y = 0; y < size.y; ++y) {
    fillRow(values, y, image, spec.nchannels, displayEncoded && !isFloat, most);
    if (!output->write_scanline(y, 0, OIIO::TypeDesc::FLOAT, values.data())) fail(String::fromUtf8(output->geterror()));
    progress.setFraction(float(y + 1) / size.y);
    if (progress.isCancelled()) fail(L"Cancelled");
  }
  if (!output->close()) fail(String::fromUtf8(output->geterror()));
  std::vector<unsigned char> const& bytes = encoded.buffer();
  Io::replaceFile(path, [&](Io::FileOutputStream& file) { file.write(bytes.data(), int64_t(bytes.size())); });
}

}
