// Any bytes are an image or are refused with a reason; what was read can be saved. The first byte chooses the suffix,
// so that one run reaches every reader. Findings inside the image library are its own.
#include "cinema/src/render/ImageFile.h"

#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "cinema/BaseBitmap.h"
#include "cinema/ColorProfile.h"

extern "C" int LLVMFuzzerTestOneInput(const unsigned char* data, std::size_t size) {
  ColorProfile profile;
  profile.ReadProfileFromMemory(data, Int64(size));
  if (size < 2) return 0;

  constexpr const char* Suffixes[] = {".png", ".jpg", ".tif", ".exr", ".hdr", ".bmp", ".ppm"};
  static const std::string folder = std::filesystem::temp_directory_path() / ("image_fuzz_" + std::to_string(getpid()));
  std::filesystem::create_directories(folder);
  const std::string file = folder + "/in" + Suffixes[data[0] % std::size(Suffixes)];
  std::ofstream(file, std::ios::binary).write(reinterpret_cast<const char*>(data) + 1, std::streamsize(size - 1));

  AutoAlloc<BaseBitmap> bitmap;
  String error;
  if (!ReadImageFile(file.c_str(), *bitmap, error)) {
    if (error.IsEmpty() || bitmap->GetWidth() != 0) std::abort();
    return 0;
  }
  if (bitmap->GetWidth() < 1 || bitmap->GetHeight() < 1) std::abort();
  if (bitmap->GetWidth() > 4096 || bitmap->GetHeight() > 4096) return 0;
  if (!WriteImageFile((folder + "/out.png").c_str(), *FindImageFormat(9001), *bitmap, nullptr, SAVEBIT::Alpha, error)) {
    std::abort();
  }
  return 0;
}
