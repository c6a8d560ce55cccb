/*
 * Loads image files as shared textures and samples them with filters. load() looks in a cache for
 * the same source, time stamp and gamma; otherwise it opens the file for its size and leaves the
 * pixels to a background task. That task keeps 8-bit files as bytes with a decoding table and
 * others as half floats with a common factor, then builds ever smaller levels down to one texel.
 * The samplers return linear light and take no lock, so wait() must have returned true before they
 * are used.
 */
#include "tintora/TextureImage.h"

#include <bit>
#include <cmath>
#include <numbers>
#include <semaphore>
#include <unordered_map>

#include "kestal/ImageReader.h"
#include "kestal/ParallelFor.h"
#include "tintora/MapMath.h"

namespace Kestal {
namespace {

constexpr int ENCODED = 4096;  // steps from black to white
constexpr float MOST_IN_HALF = 65504;

float srgbToLinear(float v) { return v <= 0.04045f ? v / 12.92f : std::pow((v + 0.055f) / 1.055f, 2.4f); }
// A gamma replaces the sRGB curve: 0.5 becomes about 0.214 without one and 0.25 with a gamma of 2.
// Negative values count as 0, as their power could be NaN.
float toLinear(float v, Optional<float> const& gamma) {
  return gamma ? std::pow(std::max(v, 0.f), *gamma) : srgbToLinear(v);
}

// Rows of large images go to all workers of the reading one.
template<class Work> void forEachRow(int height, Work const& work) {
  constexpr int PART = 64;
  // Rounds up so that the last rows get a part too: 130 rows make parts of 64, 64 and 2.
  runParts(*Scheduler::getWorkerThreadScheduler(), (height + PART - 1) / PART, TaskNesting::Child, [&](int64_t part) {
    for (int y = int(part) * PART; y < std::min(height, int(part + 1) * PART); ++y) work(y);
  });
}

}

// Reads the pixels, unless nobody wants them any more.
struct TextureImage::Reading final : Task {
  Reading(SharedPtr<TextureImage> const& image, EntityHolder<IDataSource> source, Optional<float> gamma)
      : image(image), source(std::move(source)), gamma(gamma) {}
  SharedPtr<Task> process() override {
    if (SharedPtr<TextureImage> const wanted = image.lock()) wanted->read(*source, gamma);
    return {};
  }

  // Weak, because the image holds this task in mReading: two strong pointers would keep each other
  // alive.
  WeakPtr<TextureImage> image;
  EntityHolder<IDataSource> source;
  Optional<float> gamma;
};

SharedPtr<TextureImage> TextureImage::load(EntityHolder<IDataSource> const& source, Optional<float> gamma) {
  if (!source) {
    // Has neither a task nor levels, so wait() returns false at once.
    auto const none = makeSharedPtr<TextureImage>();
    none->mError = String("No image file is set");
    return none;
  }
  struct Entry {
    std::mutex mutex;
    WeakPtr<TextureImage> image;
  };
  // Guards the cache alone and is released before the entry's own mutex is taken. Opening a slow
  // file thus holds up only those who want the same one.
  static std::mutex mutex;
  static std::unordered_map<uint64_t, std::shared_ptr<Entry>> cache;

  HashBuilder key;
  key.add(source->getCacheKey().getHash()).add(uint64_t(source->getTimeStamp().value_or(int64_t(0))));
  // A gamma fills just 32 bits, so it cannot equal the 64 set bits that stand for none.
  key.add(gamma ? std::bit_cast<uint32_t>(*gamma) : ~uint64_t(0));
  std::shared_ptr<Entry> entry;
  {
    std::lock_guard lock(mutex);
    // A count of 1 means that only the cache holds the entry. One that another thread has just
    // taken counts at least 2 and stays, even though its image is not there yet.
    std::erase_if(cache, [](auto const& item) { return item.second.use_count() == 1 && !item.second->image.lock(); });
    auto& slot = cache[key.value];
    if (!slot) slot = std::make_shared<Entry>();
    entry = slot;
  }
  // Several maps may ask for one image at once: the first opens it, the others wait.
  std::lock_guard lock(entry->mutex);
  if (auto known = entry->image.lock()) return known;
  auto image = makeSharedPtr<TextureImage>();
  try {
    Pixel const size = ImageReader(*source).getDescriptor().size;
    image->width = size.x;
    image->height = size.y;
    auto const reading = makeSharedPtr<Reading>(image, source, gamma);
    // Set before the task is submitted, because wait() and waitFor() take a null mReading for
    // finished.
    image->mReading = reading;
    Scheduler::highPriorityInstance()->submit(reading, TaskPriority::Normal, TaskNesting::Independent);
  } catch (std::exception const& problem) { image->setError(*source, problem.what()); }
  // Failed images are stored too: while somebody holds one, others who ask get the same error and
  // the file is not opened again.
  entry->image = image;
  return image;
}

SharedPtr<TextureImage> const& TextureImage::getStandIn() {
  static SharedPtr<TextureImage> const grey = [] {
    auto image = makeSharedPtr<TextureImage>();
    image->width = image->height = 1;
    // One texel makes one level and a total of 1, so the samplers treat this image like a loaded
    // one.
    image->mHalves = std::make_unique<Texel16[]>(image->planLevels());
    image->mHalves[0] = {0.5f, 0.5f, 0.5f, 1};
    return image;
  }();
  return grey;
}

bool TextureImage::wait() const {
  if (mReading) mReading->wait();
  return !mLevels.empty();
}

bool TextureImage::waitFor(int64_t ms) const {
  if (!mReading) return true;
  int const state = mReading->getState();
  // With ms at 0 this only looks at the state and does not block.
  return state == Task::Ended || state == Task::Failed || state == Task::GivenUp || (ms > 0 && mReading->waitFor(ms));
}

String const& TextureImage::getError() const {
  static String const NONE;
  // The task writes mError, so it is not read before the task has finished.
  return waitFor(0) ? mError : NONE;
}

void TextureImage::setError(IDataSource const& source, char const* problem) {
  String const name = source.getDescription(), reason = String::fromUtf8(problem);
  mError = StringView(reason).startsWith(name) ? reason : name + ": " + reason;
  // Empty levels are the sign of failure that wait() looks for.
  mLevels.clear();
}

void TextureImage::read(IDataSource const& source, Optional<float> gamma) try {
  ImageReader reader(source);
  // load() has published the size already, and others may have used it, so a different one is an
  // error and not an update.
  if (reader.getDescriptor().size != Pixel{width, height}) throw Exception("The file was written to meanwhile");
  reader.getDepth() == 8 ? readBytes(reader, gamma) : readHalves(reader, gamma);
  buildLevels(gamma);
} catch (std::exception const& problem) { setError(source, problem.what()); }

// Files begin with the upper row.
template<class Texel> static void turnOver(Texel* texels, int width, int height) {
  // The lowest row comes first in memory, as v grows upwards. With 3 rows, 0 and 2 are swapped;
  // then both pointers meet at row 1 and the loop ends.
  for (Texel *lower = texels, *upper = texels + int64_t(width) * (height - 1); lower < upper;
       lower += width, upper -= width)
    std::swap_ranges(lower, lower + width, upper);
}

void TextureImage::readBytes(ImageReader& reader, Optional<float> gamma) {
  for (int i = 0; i < 256; ++i) mDecode[i] = toLinear(float(i) / 255, gamma);
  // The total covers all levels, as they share one array: 4 by 4 texels need 16 + 4 + 1 = 21. The
  // file fills only the first 16.
  int64_t const texels = planLevels();
  reader.checkMemory(texels * int64_t(sizeof(Texel8)));
  mBytes = std::make_unique_for_overwrite<Texel8[]>(texels);
  reader.read(mBytes[0].v);
  turnOver(mBytes.get(), width, height);
}

void TextureImage::readHalves(ImageReader& reader, Optional<float> gamma) {
  // Few at once, because each needs four floats for a texel until it is packed.
  static std::counting_semaphore<3> places(3);
  places.acquire();
  // Gives the place back on each way out, exceptions included. The bitmap is declared later and
  // therefore freed earlier, so its memory is gone before another reader gets the place.
  struct Release {
    ~Release() { places.release(); }
  } release;
  BitmapImpl<Rgb, false> const bitmap = reader.read(TaskProgress());

  // Float files hold linear light unless a gamma says otherwise; integer files go through the
  // curve.
  bool const isFloat = reader.getDescriptor().isFloat, isLinear = isFloat && !gamma;
  auto const getLight = [&](float value) {
    if (std::isinf(value)) return std::copysign(MOST_IN_HALF, value);  // too bright for the file's own half floats
    return MapMath::finite(isLinear ? value : toLinear(value, gamma));
  };
  // Stays zero for integer files, which therefore skip the spreading below.
  std::vector<float> brightest(size_t(height), 0.f);  // of each row
  if (isFloat) {
    // The sun of a panorama is far brighter than half floats can be: then they hold a fraction of the light.
    forEachRow(height, [&](int y) {
      for (int x = 0; x < width; ++x)
        brightest[size_t(y)] = std::max(brightest[size_t(y)], getLight(MapMath::largest(bitmap(x, y))));
    });
    // A damaged pixel must not take all steps from the others.
    constexpr float LARGEST_FACTOR = 1 << 14;
    // From a factor of 1, a brightest value of 1000000 leads to 16, because 65504 * 8 is too
    // little and 65504 * 16 is enough. Dividing by a power of two keeps the digits of a float.
    float const most = *std::max_element(brightest.begin(), brightest.end());
    while (mFactor < LARGEST_FACTOR && most > MOST_IN_HALF * mFactor) mFactor *= 2;
  }
  mHalves = std::make_unique_for_overwrite<Texel16[]>(planLevels());
  forEachRow(height, [&](int y) {
    // The bitmap begins with the upper row, so it is turned over while it is packed.
    Rgb const* from = &bitmap(0, height - 1 - y);
    Texel16 *const first = &mHalves[int64_t(y) * width], *const end = first + width;
    for (Texel16* texel = first; texel != end; ++texel, ++from) {
      // Alpha is no light and stays without the factor, here as in fetch().
      float const values[] = {getLight(from->r) / mFactor, getLight(from->g) / mFactor, getLight(from->b) / mFactor,
                              MapMath::finite(from->a)};
      // Beyond this range a half float would become infinite.
      for (int c = 0; c < 4; ++c) texel->v[c] = std::clamp(values[c], -MOST_IN_HALF, MOST_IN_HALF);
    }
    if (brightest[size_t(height - 1 - y)] <= MOST_IN_HALF * mFactor) return;

    // Pixels at a panorama's poles are so narrow that a sun may still be too bright for its own: then the next ones
    // hold the rest. A damaged pixel does not spread.
    constexpr float MOST_LEFT = 32 * MOST_IN_HALF;
    from = &bitmap(0, height - 1 - y);
    for (int c = 0; c < 3; ++c) {
      float left = 0;
      for (int x = 0; x < width; ++x) {
        Rgb const& pixel = from[x];
        // If 150000 meets a neighbour of 10, the first texel keeps 65504 and passes on 84496; the
        // second then has 84506, keeps 65504 and passes on 19002. From MOST_LEFT on the rest is
        // dropped, as is what is left at the end of the row.
        float const light = getLight(c == 0 ? pixel.r : c == 1 ? pixel.g : pixel.b) / mFactor + left;
        first[x].v[c] = std::clamp(light, -MOST_IN_HALF, MOST_IN_HALF);
        left = light > MOST_IN_HALF && light < MOST_LEFT ? light - MOST_IN_HALF : 0;
      }
    }
  });
}

inline RgbAlpha TextureImage::fetch(Level const& level, int x, int y) const {
  // Computed in 64 bits, as large images have more texels than an int can count. The index fits
  // both arrays.
  int64_t at = level.start + int64_t(y) * level.width + x;
  if (mBytes) {
    uint8_t const* v = mBytes[at].v;
    return {{mDecode[v[0]], mDecode[v[1]], mDecode[v[2]]}, float(v[3]) * (1 / 255.f)};
  }
  Imath::half const* v = mHalves[at].v;
  return {{v[0] * mFactor, v[1] * mFactor, v[2] * mFactor}, v[3]};
}

// Appends to mLevels, so it may run only once for an image. 5 by 3 texels give 5 by 3 from 0, 2 by
// 1 from 15 and 1 by 1 from 17, with a total of 18.
int64_t TextureImage::planLevels() {
  int64_t total = 0;
  for (Level next{width, height, 0};; next = {std::max(next.width / 2, 1), std::max(next.height / 2, 1), total}) {
    mLevels.push_back(next);
    total += int64_t(next.width) * next.height;
    if (next.width == 1 && next.height == 1) return total;
  }
}

// Halves the image until one texel is left.
void TextureImage::buildLevels(Optional<float> gamma) {
  // Encodes linear values back to bytes by a table fine enough for the darkest steps.
  std::vector<uint8_t> encode;
  if (mBytes) {
    encode.resize(ENCODED + 1);
    for (int i = 0; i <= ENCODED; ++i) {
      // The index stands for the square root of the light, which gives dark values more steps:
      // 0.0001 lands on 41, where an even scale would round it to 0.
      float const v = float(i) / ENCODED, linear = v * v;
      // The lower limit keeps a gamma of 0 from dividing by zero.
      float const coded = gamma ? std::pow(linear, 1 / std::max(*gamma, 0.01f)) : toSrgb(linear);
      encode[i] = uint8_t(MapMath::clamp01(coded) * 255 + 0.5f);
    }
  }
  // Each level is made from the one before, so they go in order; only the rows within a level are
  // shared out.
  for (int l = 1; l < int(mLevels.size()); ++l)
    forEachRow(mLevels[l].height, [&](int y) { buildRow(l, y, {encode.data(), encode.size()}); });
}

// Every texel is the mean of the texels that it covers.
void TextureImage::buildRow(int level, int y, ArrayView<uint8_t const> encode) {
  Level const &from = mLevels[level - 1], &to = mLevels[level];
  // A side that has shrunk to 1 is not halved again, so its single row or column is taken alone.
  int const stepX = from.width > 1 ? 2 : 1, stepY = from.height > 1 ? 2 : 1;
  for (int x = 0; x < to.width; ++x) {
    // An odd row or column at the end belongs to the last texel.
    int const endX = x == to.width - 1 ? from.width : (x + 1) * stepX;
    // When 5 rows become 2, the first texel covers rows 0 and 1 and the second covers 2 to 4.
    int const endY = y == to.height - 1 ? from.height : (y + 1) * stepY;
    float sum[4] = {};
    int count = 0;
    for (int j = y * stepY; j < endY; ++j)
      for (int i = x * stepX; i < endX; ++i, ++count) {
        // fetch() returns light, so the mean is one of light and not of encoded bytes: sRGB black
        // and white give about 187, not 128.
        RgbAlpha const texel = fetch(from, i, j);
        sum[0] += texel.r, sum[1] += texel.g, sum[2] += texel.b, sum[3] += texel.a;
      }
    int64_t const at = to.start + int64_t(y) * to.width + x;
    for (int c = 0; c < 4; ++c) {
      float const mean = sum[c] / float(count);
      // fetch() has multiplied by the factor, so it is taken out again before storing.
      if (mHalves)
        mHalves[at].v[c] = c == 3 ? mean : mean / mFactor;
      else
        mBytes[at].v[c] =
            c == 3 ? uint8_t(mean * 255 + 0.5f) : encode[int(std::sqrt(MapMath::clamp01(mean)) * ENCODED + 0.5f)];
    }
  }
}

RgbAlpha TextureImage::sampleLevel(Level const& level, float u, float v, Wrap wrap) const {
  // The four texels around the place
  float const x = u * float(level.width) - 0.5f, y = v * float(level.height) - 0.5f;
  // A cast rounds towards zero; adding 1 first makes it round down for values from -1 on. At u =
  // 0, x is -0.5 and left becomes -1, where a bare cast would give 0. This needs u and v from 0 to
  // 1.
  int const left = int(x + 1) - 1, low = int(y + 1) - 1;
  float const right = x - float(left), up = y - float(low);
  auto const neighbour = [](int i, int count, bool around) {
    // For such u and v the index is at most one step outside. In a row of 4 texels, -1 becomes 3
    // when the image repeats and 0 when its border goes on.
    if (i < 0) return around ? count - 1 : 0;
    return i < count ? i : around ? 0 : count - 1;
  };
  int const x0 = neighbour(left, level.width, wrap.u), x1 = neighbour(left + 1, level.width, wrap.u);
  int64_t const lower = level.start + int64_t(neighbour(low, level.height, wrap.v)) * level.width,
                upper = level.start + int64_t(neighbour(low + 1, level.height, wrap.v)) * level.width;

  // Decodes each texel before mixing, so that light is blended. The texel type differs between the
  // two arrays, hence the generic parameters.
  auto const blend = [&](auto const* texels, auto const& toLight, float factor) {
    auto const &a = texels[lower + x0].v, &b = texels[lower + x1].v, &c = texels[upper + x0].v,
               &d = texels[upper + x1].v;
    auto const mix = [&](int i, auto const& get) {
      return MapMath::mix(MapMath::mix(get(a[i]), get(b[i]), right), MapMath::mix(get(c[i]), get(d[i]), right), up);
    };
    return RgbAlpha({mix(0, toLight), mix(1, toLight), mix(2, toLight)},
                    mix(3, [](auto alpha) { return float(alpha); }) * factor);
  };
  if (mBytes)
    return blend(
        mBytes.get(), [this](uint8_t byte) { return mDecode[byte]; }, 1 / 255.f);
  return blend(
      mHalves.get(), [this](Imath::half half) { return half * mFactor; }, 1);
}

// The one whose texels are nearest to the filter in width.
inline TextureImage::Level const& TextureImage::getLevel(float size) const {
  // The exponent of a float is its binary logarithm rounded down, and the root of 2 turns that
  // into rounding to the nearest. With 1024 texels and a size of 1/256, 4 * 1.41 = 5.7 has the
  // exponent 2, and texels of level 2 are 4 wide. A size of 0 gives -127 and is clamped to level
  // 0.
  float const texels = size * float(std::max(width, height)) * std::numbers::sqrt2_v<float>;
  int const exponent = (std::bit_cast<int32_t>(texels) >> 23) - 127;
  return mLevels[std::clamp(exponent, 0, int(mLevels.size()) - 1)];
}

int TextureImage::getLevelWidth(float size) const { return getLevel(size).width; }

RgbAlpha TextureImage::sample(float u, float v, float size, Wrap wrap) const {
  return sampleLevel(getLevel(size), u, v, wrap);
}

RgbAlpha TextureImage::sampleNearest(float u, float v) const {
  // At u = 1 the product is the width itself, one too many, so it is clamped to the last texel.
  int x = std::clamp(int(u * float(width)), 0, width - 1), y = std::clamp(int(v * float(height)), 0, height - 1);
  return fetch(mLevels[0], x, y);
}

RgbAlpha TextureImage::sampleCubic(float u, float v, Wrap wrap) const {
  // A cubic B-spline from four bilinear look-ups placed by its weights.
  float x = u * float(width) - 0.5f, y = v * float(height) - 0.5f;
  auto split = [](float t, float(&at)[2], float(&weight)[2]) {
    float base = std::floor(t), f = t - base, g = 1 - f;
    // The weights of the four texels around t. The third is what the others leave of 1, so the sum
    // stays 1.
    float w0 = g * g * g / 6, w1 = (4 - 3 * f * f * (2 - f)) / 6, w3 = f * f * f / 6, w2 = 1 - w0 - w1 - w3;
    weight[0] = w0 + w1, weight[1] = w2 + w3;
    // A bilinear look-up between two texels weighs both at once if it is placed by their ratio.
    // For f = 0 the weights are 1/6, 4/6, 1/6 and 0: the first look-up lies at base - 0.2 and
    // counts 5/6, the second at base + 1 and counts 1/6. Neither sum falls below 1/6, so the
    // divisions hold.
    at[0] = base - 1 + w1 / weight[0], at[1] = base + 1 + w3 / weight[1];
  };
  float atX[2], atY[2], wX[2], wY[2];
  split(x, atX, wX);
  split(y, atY, wY);
  auto inside = [](float t, float count, bool around) {
    // Turns a texel position back into the 0..1 that sampleLevel() needs, as the look-ups can lie
    // outside the image.
    float p = (t + 0.5f) / count;
    return around ? p - std::floor(p) : MapMath::clamp01(p);
  };
  RgbAlpha rows[2];
  for (int j = 0; j < 2; ++j) {
    float t = inside(atY[j], float(height), wrap.v);
    // The two weights add up to 1, so the second alone is enough for the mix.
    rows[j] = MapMath::mix(sampleLevel(mLevels[0], inside(atX[0], float(width), wrap.u), t, wrap),
                           sampleLevel(mLevels[0], inside(atX[1], float(width), wrap.u), t, wrap), wX[1]);
  }
  return MapMath::mix(rows[0], rows[1], wY[1]);
}

}
