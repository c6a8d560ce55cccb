#include "cinema/src/nodes/ShaderImage.h"

#include <algorithm>
#include <cerrno>
#include <cmath>
#include <map>
#include <mutex>
#include <semaphore>

#include "cinema/ColorProfile.h"
#include "cinema/Colour.h"
#include "cinema/HostInfo.h"
#include "cinema/Memory.h"
#include "cinema/src/render/BitmapContent.h"
#include "cinema/src/render/ImageFile.h"
#include "cinema/src/render/ParallelFor.h"

namespace {

Vector ToLinear(Vector const& c, Bool linear) { return linear ? c : TransformColor(c, SrgbToLinear); }

// As many images are read at once as there are processors.
class ReadersPlace {
 public:
  ReadersPlace() { Places().acquire(); }
  ~ReadersPlace() { Places().release(); }

 private:
  static std::counting_semaphore<>& Places() {
    static std::counting_semaphore<> places(GetCpuCount());
    return places;
  }
};

}

std::shared_ptr<ShaderImage const> ShaderImage::Load(Filename const& file, Int32 profile) {
  static std::mutex mutex;
  static std::map<std::pair<std::string, Int32>, std::weak_ptr<ShaderImage const>> loaded;
  std::lock_guard const lock(mutex);
  std::weak_ptr<ShaderImage const>& place = loaded[{file.GetString().ToUtf8(), profile}];
  if (auto image = place.lock()) return image;
  auto const image = std::make_shared<ShaderImage>();
  auto const read = [image = image.get(), file, profile] {
    ReadersPlace const readersPlace;
    if (image->mIsWanted) image->Read(file, profile);
    image->mIsRead = true;
  };
  Int32 width = 0, height = 0;
  Bool const isImage = ReadImageSize(file, width, height);
  try {
    if (isImage) image->mReading = std::async(std::launch::async, read);
  } catch (std::system_error const&) {}  // the system allows no more threads
  if (!image->mReading.valid()) read();  // perhaps with a loader of its own
  if (!isImage && image->mWidth == 0) return nullptr;
  place = image;
  return image;
}

ShaderImage::~ShaderImage() { mIsWanted = false; }

void ShaderImage::Read(Filename const& file, Int32 profile) try {
  AutoAlloc<BaseBitmap> bitmap;
  errno = 0;
  if (!bitmap || bitmap->Init(file) != 1) {
    if (errno == ENOMEM) CountMemoryFailure();
    return;
  }
  ColorProfile const* own = bitmap->GetProfile();
  Bool const linear = profile == AlwaysLinear || (profile == FilesOwn && own && own->IsLinear());
  for (Int32 i = 0; i < 256; ++i) mCurve[i] = Float32(ToLinear({i / 255.0, 0, 0}, linear).x);
  std::shared_ptr<PixelBuffer const> const pixels = ContentOf(*bitmap).pixels;
  if (pixels->componentBytes == 1)
    mBytes = pixels;
  else
    KeepLight(*pixels, linear);
  mWidth = pixels->width;
  mHeight = pixels->height;
} catch (std::bad_alloc const&) { CountMemoryFailure(); }

void ShaderImage::KeepLight(PixelBuffer const& pixels, Bool linear) {
  mFloats = std::make_unique_for_overwrite<Float32[]>(std::size_t(pixels.width) * pixels.height * 3);
  ParallelFor(pixels.height, GetCpuCount(), [&](Int64 y) {
    thread_local std::vector<Float32> row;
    row.resize(std::size_t(pixels.width) * 4);
    pixels.ReadRow(0, Int32(y), pixels.width, row.data());
    Float32* to = &mFloats[std::size_t(y) * pixels.width * 3];
    for (Int32 x = 0; x < pixels.width; ++x) {
      Vector const light = ToLinear({row[4 * x], row[4 * x + 1], row[4 * x + 2]}, linear);
      *to++ = Float32(light.x), *to++ = Float32(light.y), *to++ = Float32(light.z);
    }
  });
}

Vector ShaderImage::Sample(Float u, Float v, Bool smooth) const {
  if (!mIsRead) mReading.wait();
  if (mWidth == 0 || !std::isfinite(u) || !std::isfinite(v)) return {};
  auto const GetPixel = [this](Int32 x, Int32 y) -> Vector {
    if (mBytes) {
      UChar const* const pixel = mBytes->At(x, y);
      return {mCurve[pixel[0]], mCurve[pixel[1]], mCurve[pixel[2]]};
    }
    Float32 const* const pixel = &mFloats[(std::size_t(y) * mWidth + x) * 3];
    return {pixel[0], pixel[1], pixel[2]};
  };
  Float const x = (u - std::floor(u)) * mWidth, y = (v - std::floor(v)) * mHeight;
  if (!smooth) return GetPixel(std::min(Int32(x), mWidth - 1), std::min(Int32(y), mHeight - 1));

  // The pixels around the place; beyond an edge those at the other one.
  Int32 const r = Int32(x + 0.5), b = Int32(y + 0.5);
  Float const right = x + 0.5 - r, down = y + 0.5 - b;
  Int32 const x0 = r > 0 ? r - 1 : mWidth - 1, x1 = r < mWidth ? r : 0;
  Int32 const y0 = b > 0 ? b - 1 : mHeight - 1, y1 = b < mHeight ? b : 0;
  Vector const above = GetPixel(x0, y0) * (1 - right) + GetPixel(x1, y0) * right;
  Vector const below = GetPixel(x0, y1) * (1 - right) + GetPixel(x1, y1) * right;
  return above * (1 - down) + below * down;
}
