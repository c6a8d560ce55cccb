/*
 * Loads images in threads of their own, shares them by file and profile, and samples them as
 * linear light. Load looks into the store and calls Open, which lets Read decode the file, fill
 * the table from bytes to light and add the smaller levels. Levels and table are written without a
 * lock until mIsRead is set and stay unchanged after that, so WaitFor must have returned true
 * before Sample or GetHeight. The store's mutex guards its entries, not the pixels.
 */
#include "cinema/src/nodes/ShaderImage.h"

#include <unistd.h>

#include <algorithm>
#include <bit>
#include <cerrno>
#include <chrono>
#include <cmath>
#include <ctime>
#include <map>
#include <mutex>
#include <semaphore>

#include "cinema/C4DThread.h"
#include "cinema/ColorProfile.h"
#include "cinema/Colour.h"
#include "cinema/HostInfo.h"
#include "cinema/Memory.h"
#include "cinema/src/FileStamp.h"
#include "cinema/src/render/BitmapContent.h"
#include "cinema/src/render/ImageFile.h"
#include "cinema/src/render/ParallelFor.h"

namespace {

// GetLevel takes the level from a power of two, so it relies on this being 2.
constexpr Int32 Step = 2;  // between two levels

Vector ToLinear(Vector const& c, Bool linear) { return linear ? c : TransformColor(c, SrgbToLinear); }

// Every pixel is the mean light of those in its place.
template<class Component, class ToLight, class FromLight>
std::shared_ptr<PixelBuffer const> Shrink(PixelBuffer const& from, Int32 mode, ToLight const& toLight,
                                          FromLight const& fromLight) {
  std::shared_ptr<PixelBuffer> to = PixelBuffer::CreateUnwritten(from.width / Step, from.height / Step, mode);
  if (!to) throw std::bad_alloc();
  // Neighbours share their bounds, so no pixel is left out or counted twice: 5 columns for 2
  // pixels start at 0, 2 and end at 5, which gives 2 and 3 columns. Int64 keeps the product from
  // overflowing.
  auto const GetStart = [](Int32 place, Int32 count, Int32 size) { return Int32(Int64(place) * size / count); };
  for (Int32 y = 0; y < to->height; ++y) {
    Int32 const top = GetStart(y, to->height, from.height), bottom = GetStart(y + 1, to->height, from.height);
    for (Int32 x = 0; x < to->width; ++x) {
      Int32 const left = GetStart(x, to->width, from.width), right = GetStart(x + 1, to->width, from.width);
      Float32 sum[3] = {};
      for (Int32 j = top; j < bottom; ++j) {
        // Steps by the source's own number of components, of which the first three count.
        auto const* pixel = reinterpret_cast<Component const*>(from.At(left, j));
        for (Int32 i = left; i < right; ++i, pixel += from.components)
          for (Int32 c = 0; c < 3; ++c) sum[c] += toLight(pixel[c]);
      }
      auto* const mean = reinterpret_cast<Component*>(to->At(x, y));
      // The mean is taken of light, not of bytes: half black and half white gives the light 0.5,
      // whose sRGB byte is well above 128.
      for (Int32 c = 0; c < 3; ++c) mean[c] = fromLight(sum[c] / Float32((bottom - top) * (right - left)));
    }
  }
  return to;
}

// As many images are read at once as there are processors.
class ReadersPlace {
 public:
  // Blocks until a place is free. The destructor gives it back, also when reading throws.
  ReadersPlace() { Places().acquire(); }
  ~ReadersPlace() { Places().release(); }

 private:
  static std::counting_semaphore<>& Places() {
    static std::counting_semaphore<> places(GetCpuCount());
    return places;
  }
};

}

// All that were loaded, by file and profile.
struct ShaderImage::Store {
  struct Entry {
    std::shared_ptr<ShaderImage const> image;
    FileStamp stamp;
    Int64 readTime = 0;  // s
    // A count from Store::uses, not a time.
    Int64 lastUse = 0;
    // One owner is the store itself.
    Bool IsUnused() const { return image.use_count() <= 1; }
    // Some file systems tell times in steps of two seconds: whoever writes the file again so soon leaves no trace.
    Bool IsSettled() const { return readTime - stamp.seconds > 2; }
    // Asks mIsRead first, since the thread may still be writing the levels.
    Bool IsDamaged() const { return image->mIsRead && image->mLevels.empty(); }
  };
  std::mutex mutex;
  std::map<std::pair<std::string, Int32>, Entry> entries;
  Int64 uses = 0;

  // Lives until the process ends, since threads may still read then.
  static Store& Get() {
    static auto& store = *new Store;
    return store;
  }

  // Those that nobody uses have a quarter of the machine's memory. The oldest go first.
  void MakeRoom() {
    // With 16 GiB of memory this is 4 GiB.
    static Int64 const limit = Int64(sysconf(_SC_PHYS_PAGES)) * sysconf(_SC_PAGESIZE) / 4;
    // Counts anew after each removal. It ends, because only unused images are counted: above the
    // limit there is always one to remove.
    for (;;) {
      Int64 bytes = 0;
      auto oldest = entries.end();
      for (auto entry = entries.begin(); entry != entries.end(); ++entry) {
        if (!entry->second.image || !entry->second.IsUnused()) continue;
        bytes += entry->second.image->GetBytes();
        if (oldest == entries.end() || entry->second.lastUse < oldest->second.lastUse) oldest = entry;
      }
      if (bytes <= limit) return;
      entries.erase(oldest);
    }
  }
};

std::shared_ptr<ShaderImage const> ShaderImage::Load(Filename const& file, Int32 profile) {
  // Taken before the file is read, so a write during the reading shows as another stamp at the
  // next Load.
  FileStamp const stamp(file);
  if (stamp == FileStamp()) return Open(file, profile);  // no file on a disk: nobody knows whether it stays the same
  Store& store = Store::Get();
  std::lock_guard const lock(store.mutex);
  // Makes an empty entry if there is none; its null image then counts as lost.
  Store::Entry& entry = store.entries[{file.GetString().ToUtf8(), profile}];
  // Every render says that a file is damaged.
  Bool const isLost = !entry.image || (entry.IsUnused() && (entry.IsDamaged() || !entry.IsSettled()));
  // A changed file is read anew even while the old image is in use; its users keep it through
  // their own pointers.
  if (isLost || entry.stamp != stamp) {
    Int64 const now = std::time(nullptr);
    entry = {Open(file, profile), stamp, now};
  }
  entry.lastUse = ++store.uses;
  // This second owner must exist before MakeRoom, which could otherwise remove the very image that
  // is asked for.
  std::shared_ptr<ShaderImage const> const image = entry.image;
  store.MakeRoom();
  return image;
}

void ShaderImage::ForgetAll() {
  Store& store = Store::Get();
  std::lock_guard const lock(store.mutex);
  for (auto& [name, entry] : store.entries)  // all before the first one's end waits for its thread
    if (entry.image && entry.IsUnused()) entry.image->mIsWanted = false;
  store.entries.clear();
}

std::shared_ptr<ShaderImage const> ShaderImage::Open(Filename const& file, Int32 profile) {
  auto const image = std::make_shared<ShaderImage>();
  // Holds a plain pointer: a shared one would keep the image alive from its own thread. It stays
  // valid because the end of mReading waits for that thread.
  auto const read = [image = image.get(), file, profile] {
    ReadersPlace const readersPlace;
    // Asked only after the wait for a place, which may be long enough for everybody to lose
    // interest.
    if (image->mIsWanted) image->Read(file, profile);
    // Set after a failure or a skipped read, too, or WaitFor would not get its quick answer. Must
    // stay last, as it releases the levels to other threads.
    image->mIsRead = true;
  };
  Int32 width = 0, height = 0;
  Bool const isImage = ReadImageSize(file, width, height);
  try {
    if (isImage) image->mReading = std::async(std::launch::async, read);
  } catch (std::system_error const&) {}  // the system allows no more threads
  // Not valid when the size could not be read or no thread could start; then the caller's thread
  // reads.
  if (!image->mReading.valid()) read();  // perhaps with a loader of its own
  // A file whose size is known gives an image even if it turns out damaged. The levels are looked
  // at only when isImage is false, and then the reading has ended in this thread.
  return isImage || !image->mLevels.empty() ? image : nullptr;
}

// The flag is cleared before the members go, so a read that still waits for its place is skipped.
// mReading is declared last and thus destroyed first, while the levels that its thread writes
// still exist.
ShaderImage::~ShaderImage() { mIsWanted = false; }

Int64 ShaderImage::GetBytes() const {
  Int64 bytes = 0;
  if (mIsRead)
    for (std::shared_ptr<PixelBuffer const> const& level : mLevels) bytes += level->GetBytes();
  return bytes;
}

void ShaderImage::Read(Filename const& file, Int32 profile) try {
  AutoAlloc<BaseBitmap> bitmap;
  // Cleared so that ENOMEM below can't be left from an earlier call.
  errno = 0;
  if (!bitmap || bitmap->Init(file) != 1) {
    if (errno == ENOMEM) CountMemoryFailure();
    return;
  }
  ColorProfile const* own = bitmap->GetProfile();
  // A file without a profile of its own counts as sRGB under FilesOwn.
  Bool const linear = profile == AlwaysLinear || (profile == FilesOwn && own && own->IsLinear());
  for (Int32 i = 0; i < 256; ++i) mCurve[i] = Float32(ToLinear({i / 255.0, 0, 0}, linear).x);
  std::shared_ptr<PixelBuffer const> const pixels = ContentOf(*bitmap).pixels;
  // Only bytes with at least three components can go through the table as they are; all else
  // becomes floats.
  Bool const hasBytes = pixels->componentBytes == 1 && pixels->components >= 3;
  mLevels.push_back(hasBytes ? pixels : MakeLight(*pixels, linear));
  AddCoarserLevels();
} catch (std::bad_alloc const&) {
  // Drops levels that are half done, so the image counts as damaged: black, and read again by a
  // later Load once unused.
  mLevels.clear();
  CountMemoryFailure();
}

std::shared_ptr<PixelBuffer const> ShaderImage::MakeLight(PixelBuffer const& pixels, Bool linear) {
  std::shared_ptr<PixelBuffer> light = PixelBuffer::CreateUnwritten(pixels.width, pixels.height, ColourMode::RgbFloat);
  if (!light) throw std::bad_alloc();
  ParallelFor(pixels.height, GetCpuCount(), [&](Int64 y) {
    // Kept by each thread from row to row. It takes four floats per pixel, of which three are
    // written.
    thread_local std::vector<Float32> row;
    row.resize(std::size_t(pixels.width) * 4);
    pixels.ReadRow(0, Int32(y), pixels.width, row.data());
    auto* to = reinterpret_cast<Float32*>(light->At(0, Int32(y)));
    for (Int32 x = 0; x < pixels.width; ++x) {
      Vector const c = ToLinear({row[4 * x], row[4 * x + 1], row[4 * x + 2]}, linear);
      *to++ = Float32(c.x), *to++ = Float32(c.y), *to++ = Float32(c.z);
    }
  });
  return light;
}

void ShaderImage::AddCoarserLevels() {
  // Both sides must be at least 4, so no level gets narrower or lower than 2 pixels.
  auto const isLarge = [this] { return mLevels.back()->width >= 2 * Step && mLevels.back()->height >= 2 * Step; };
  if (mLevels[0]->componentBytes != 1) {
    auto const Keep = [](Float32 light) { return light; };
    while (isLarge()) mLevels.push_back(Shrink<Float32>(*mLevels.back(), ColourMode::RgbFloat, Keep, Keep));
    return;
  }

  // Back to the byte that is nearest to the light
  constexpr Float32 White = 65535;
  std::vector<UChar> bytes(std::size_t(White) + 1);
  // Never goes back: the light rises with i and the curve with its bytes, so one pass fills the
  // table.
  Int32 nearest = 0;
  // Moves on when the light lies beyond the middle of two neighbours, compared as sum against
  // double. With a linear curve, entry 257 is the light 1/255 and gives byte 1.
  for (std::size_t i = 0; i < bytes.size(); ++i) {
    while (nearest < 255 && mCurve[nearest] + mCurve[nearest + 1] < 2 * Float32(i) / White) ++nearest;
    bytes[i] = UChar(nearest);
  }
  auto const ToLight = [this](UChar byte) { return mCurve[byte]; };
  // Adding 0.5 rounds. Light must lie between 0 and 1 to stay inside the table.
  auto const FromLight = [&](Float32 light) { return bytes[std::size_t(light * White + 0.5f)]; };
  while (isLarge()) mLevels.push_back(Shrink<UChar>(*mLevels.back(), ColourMode::Rgb8, ToLight, FromLight));
}

// The coarsest one whose pixels are no wider.
inline PixelBuffer const& ShaderImage::GetLevel(Vector const& width) const {
  PixelBuffer const& image = *mLevels[0];
  // The smaller side decides, so the picture is not blurred along the narrow direction.
  auto const pixels = Float32(std::min(width.x * image.width, width.y * image.height));
  // Reads the exponent bits of the float, which is the logarithm to base 2 rounded down: 10.24
  // pixels give 3, the level whose pixels are 8 wide. Zero gives -127 and is clamped to the full
  // image.
  Int32 const exponent = (std::bit_cast<Int32>(pixels) >> 23) - 127;
  return *mLevels[std::size_t(std::clamp(exponent, 0, Int32(mLevels.size()) - 1))];
}

Bool ShaderImage::WaitFor(BaseThread const* thread) const {
  using namespace std::chrono_literals;
  constexpr auto BetweenBreaks = 50ms;
  do {
    // Comes before wait_for, which must not be called when Open read without a thread and mReading
    // is not valid.
    if (mIsRead) return true;
    if (thread && thread->TestBreak()) return false;
  } while (mReading.wait_for(BetweenBreaks) == std::future_status::timeout);
  return true;
}

Int32 ShaderImage::GetHeight() const { return mLevels.empty() ? 0 : mLevels[0]->height; }

Vector ShaderImage::Sample(Vector const& place, Vector const& width, Bool smooth) const {
  // An infinite place or one that is no number has no pixel to index.
  if (mLevels.empty() || !std::isfinite(place.x) || !std::isfinite(place.y)) return {};
  PixelBuffer const& level = GetLevel(width);
  return level.componentBytes == 1 ? SampleLevel<UChar>(level, place, smooth)
                                   : SampleLevel<Float32>(level, place, smooth);
}

template<class Component>
inline Vector ShaderImage::SampleLevel(PixelBuffer const& level, Vector const& place, Bool smooth) const {
  struct Colour {
    Float32 r, g, b;
  };
  auto const GetPixel = [&](Int32 x, Int32 y) -> Colour {
    auto const* const pixel = reinterpret_cast<Component const*>(level.At(x, y));
    if constexpr (sizeof(Component) == 1)
      return {mCurve[pixel[0]], mCurve[pixel[1]], mCurve[pixel[2]]};
    else
      return {pixel[0], pixel[1], pixel[2]};
  };
  // Skips floor for the usual case. A tiny negative place such as -1e-20 rounds to exactly 1,
  // which is why the indices below are limited.
  auto const Repeat = [](Float at) { return at >= 0 && at < 1 ? at : at - std::floor(at); };
  Float const x = Repeat(place.x) * level.width, y = Repeat(place.y) * level.height;
  if (!smooth) {
    Colour const c = GetPixel(std::min(Int32(x), level.width - 1), std::min(Int32(y), level.height - 1));
    return {c.r, c.g, c.b};
  }

  // The pixels around the place; beyond an edge those at the other one.
  Int32 const r = Int32(x + 0.5), b = Int32(y + 0.5);
  // Pixel centres lie at 0.5, and these are the shares of the second pixel. In a level 4 wide, x =
  // 0.2 gives r = 0 and 0.7: pixel 0 counts 0.7, and pixel 3 from the other edge 0.3.
  Float32 const right = Float32(x + 0.5 - r), down = Float32(y + 0.5 - b);
  Int32 const x0 = r > 0 ? r - 1 : level.width - 1, x1 = r < level.width ? r : 0;
  Int32 const y0 = b > 0 ? b - 1 : level.height - 1, y1 = b < level.height ? b : 0;
  auto const Mix = [](Colour const& from, Colour const& to, Float32 share) -> Colour {
    return {from.r + (to.r - from.r) * share, from.g + (to.g - from.g) * share, from.b + (to.b - from.b) * share};
  };
  Colour const c =
      Mix(Mix(GetPixel(x0, y0), GetPixel(x1, y0), right), Mix(GetPixel(x0, y1), GetPixel(x1, y1), right), down);
  return {c.r, c.g, c.b};
}
