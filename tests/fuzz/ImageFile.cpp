// Any bytes are an image or are refused with a reason, for the host and for the textures of the renderer, which must
// not read another size; what was read can be saved. Findings inside the image library are ours: we choose what it
// gets.
#include "cinema/src/render/ImageFile.h"

#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "Memory.h"
#include "cinema/BaseBitmap.h"
#include "cinema/ColorProfile.h"
#include "kestal/ImageReader.h"

extern "C" int LLVMFuzzerTestOneInput(unsigned char const* data, std::size_t size) {
  ColorProfile profile;
  profile.ReadProfileFromMemory(data, Int64(size));

  // TGA files are known by their names only; all others say what they are.
  static const std::string folder = std::filesystem::temp_directory_path() / ("image_fuzz_" + std::to_string(getpid()));
  std::filesystem::create_directories(folder);
  const std::string file = folder + "/in.tga";
  std::ofstream(file, std::ios::binary).write(reinterpret_cast<char const*>(data), std::streamsize(size));

  // As textures. Only small ones are read: others take time and show no more.
  constexpr std::int64_t MOST = 300'000;
  Kestal::Pixel read;
  try {
    Kestal::ImageReader reader{Kestal::Io::Path(Kestal::String::fromUtf8(file))};
    const Kestal::Pixel textureSize = reader.getDescriptor().size;
    if (std::int64_t(textureSize.x) * textureSize.y <= MOST) {
      reader.read(Kestal::TaskProgress());
      read = textureSize;
    }
  } catch (Kestal::Exception const&) {}

  // As the host's bitmaps
  AutoAlloc<BaseBitmap> bitmap;
  String error;
  Int32 width = 0, height = 0;
  const Bool hasSize = ReadImageSize(file.c_str(), width, height);
  if (hasSize && std::int64_t(width) * height > MOST) return 0;
  if (!ReadImageFile(file.c_str(), *bitmap, error)) {
    if (error.IsEmpty() || bitmap->GetWidth() != 0) std::abort();
    return 0;
  }
  if (!hasSize || bitmap->GetWidth() != width || bitmap->GetHeight() != height) std::abort();
  if (read.x != 0 && (read.x != width || read.y != height)) std::abort();
  if (!WriteImageFile((folder + "/out.png").c_str(), *FindImageFormat(9001), *bitmap, nullptr, SAVEBIT::Alpha, error)) {
    std::abort();
  }
  return 0;
}
