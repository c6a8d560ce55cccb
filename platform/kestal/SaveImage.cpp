/*
 * Encodes a picture in memory and then puts the finished bytes in place of the target file. The
 * format's descriptor and the settings decide number type, channels and colour space in the
 * header. Rows then go to the encoder one by one as floats, converted by fillRow, while
 * EncodedImage collects the output. Encoder problems and cancellation leave as exceptions that
 * begin with the path, before the file is replaced.
 */
#include <cstring>
#include <limits>
#include <vector>

#include "foundation/StringUtils.h"
#include "images/PictureWriter.h"
#include "kestal/FileUtils.h"
#include "kestal/ImageFormats.h"

namespace Kestal {

namespace {

Images::Number getChannelType(ImageFormatDescriptor const& descriptor, int depth) {
  // A depth of 0, or one above what the format offers, selects its largest.
  if (depth <= 0 || depth > descriptor.maxDepth) depth = descriptor.maxDepth;
  bool isFloat = descriptor.features & int(ImageFeature::Float);
  if (isFloat && depth > 16) return Images::Number::Float;
  // Depth 16 alone does not mean half floats: formats not named here get 16-bit integers for it,
  // even if they also support floats.
  if (descriptor.name == "OpenEXR" || descriptor.name == "Radiance HDR") return Images::Number::Half;
  return depth > 8 ? Images::Number::Short : Images::Number::Byte;
}

// `most`: what the file can hold. More would be stored as infinite, which compositing spreads over the picture.
void fillRow(std::vector<float>& row, int y, IImageIterator const& image, int channels, bool toDisplay, float most) {
  float* value = row.data();
  for (int x = 0; x < image.getSize().x; ++x) {
    float alpha = 1;
    Rgb color = image.get({x, y}, alpha);
    // For display, the test `channel > 0` turns NaN into 0 as well as negative values. Linear
    // values keep their sign and are only limited: 70000 becomes 65504 in a half file.
    for (float channel : {color.r, color.g, color.b})
      *value++ = toDisplay ? toSrgb(channel > 0 ? std::min(channel, 1.0f) : 0) : std::clamp(channel, -most, most);
    if (channels == 4) *value++ = alpha;
  }
}

// The whole file in memory: at a full disk some encoders end the process, and others notice nothing.
struct EncodedImage final : Images::Content {
  uint64_t getSize() const override { return bytes.size(); }
  size_t read(void* to, size_t count, uint64_t place) override {
    // Reading across the end gives what is left, and 0 from there on: of 10 bytes, 4 wanted from
    // place 8 give 2.
    count = place < bytes.size() ? std::min(count, size_t(bytes.size() - place)) : 0;
    if (count > 0) std::memcpy(to, &bytes[place], count);
    return count;
  }
  // Lack of memory is reported as `false` instead of sending an exception through the encoder.
  bool write(void const* from, size_t count, uint64_t place) override try {
    // The place need not be the end: earlier bytes are overwritten, and a gap beyond the end is
    // filled with zeros.
    if (place + count > bytes.size()) bytes.resize(place + count);
    if (count > 0) std::memcpy(&bytes[place], from, count);
    return true;
  } catch (std::bad_alloc const&) { return false; }

  std::vector<uint8_t> bytes;
};

}

void saveImage(Io::Path const& path, IImageIterator const& image, bool displayEncoded, Optional<int> format,
               ImageSaveSettings const& settings, TaskProgress const& progress) {
  // Always throws, so the code after a check may rely on it, as `*format` does.
  auto fail = [&](StringView reason) { throw Exception(path.nativeStr() + StringView(L": ") + reason); };
  if (!format) format = getImageFormatFromFileName(path);
  if (!format) fail(L"The file name belongs to no known image format");
  ImageFormatDescriptor const& descriptor = getImageFormatDescriptor(*format);
  Detail::ImageFormatRow const& row = Detail::getImageFormatRows()[*format];
  if (!(descriptor.features & int(ImageFeature::Save))) fail(L"Images of this format can only be read");
  Pixel size = image.getSize();
  if (size.x <= 0 || size.y <= 0) fail(L"The image is empty");

  Images::FileHeader header;
  header.width = size.x;
  header.height = size.y;
  header.number = getChannelType(descriptor, settings.depth);
  header.channels = {"R", "G", "B"};
  // Alpha is dropped when the format cannot store it. Its index 3 must agree with fillRow, which
  // puts it after the three colours.
  if (image.hasAlpha() && (descriptor.features & int(ImageFeature::Alpha))) {
    header.alpha = 3;
    header.channels.push_back("A");
  }
  // Relies on Half and Float coming after the integer types in the enumeration.
  bool const isFloat = header.number >= Images::Number::Half;
  header.texts["compression"] = settings.compression ? row.compression : "none";
  header.texts["jpeg:subsampling"] = "4:4:4";    // colour at full resolution
  header.numbers["oiio:UnassociatedAlpha"] = 1;  // colours are written as they are given
  if (isFloat || !displayEncoded)
    header.colorSpace = "Linear";
  else if (descriptor.name != "TIFF")  // the library's TIFF files in memory break
    header.colorSpace = "sRGB";

  EncodedImage encoded;  // outlives the encoder
  try {
    auto const output = Images::startPicture(row.library, header, encoded);
    // Asks the encoder for the type it really stores, which decides the limit; 65504 is the
    // largest finite half. Infinity leaves finite values unchanged.
    float const most = output->getNumber() == Images::Number::Half ? 65504 : std::numeric_limits<float>::infinity();
    std::vector<float> values(size_t(size.x) * header.channels.size());
    for (int y = 0; y < size.y; ++y) {
      // Float files stay linear even when displayEncoded is set, in agreement with the colour
      // space in the header.
      fillRow(values, y, image, header.getChannelCount(), displayEncoded && !isFloat, most);
      output->writeRows(y, y + 1, values.data());
      progress.setFraction(float(y + 1) / size.y);
      if (progress.isCancelled()) fail(L"Cancelled");
    }
    output->finish();
  } catch (Images::Problem const& problem) { fail(String::fromUtf8(problem.what())); }
  // `finish` has run and the encoder is gone by now, so the bytes are complete.
  Io::replaceFile(path,
                  [&](Io::FileOutputStream& file) { file.write(encoded.bytes.data(), int64_t(encoded.bytes.size())); });
}

}
