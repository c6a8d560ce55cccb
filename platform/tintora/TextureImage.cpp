#include "tintora/TextureImage.h"

#include <cmath>
#include <numbers>
#include <semaphore>
#include <unordered_map>

#include "kestal/Image.h"
#include "tintora/MapMath.h"

namespace Kestal {
namespace {

float srgbToLinear(float v) { return v <= 0.04045f ? v / 12.92f : std::pow((v + 0.055f) / 1.055f, 2.4f); }
float toLinear(float v, Optional<float> const& gamma) {
  return gamma ? std::pow(std::max(v, 0.f), *gamma) : srgbToLinear(v);
}

}

SharedPtr<TextureImage> TextureImage::load(IDataSource const& source, Optional<float> gamma) {
  struct Entry {
    std::mutex mutex;
    WeakPtr<TextureImage> image;
  };
  static std::mutex mutex;
  static std::unordered_map<uint64_t, std::shared_ptr<Entry>> cache;

  HashBuilder key;
  key.add(source.getCacheKey().getHash()).add(uint64_t(source.getTimeStamp().value_or(int64_t(0))));
  key.add(gamma ? std::bit_cast<uint32_t>(*gamma) : ~uint64_t(0));
  std::shared_ptr<Entry> entry;
  {
    std::lock_guard lock(mutex);
    std::erase_if(cache, [](auto const& item) { return item.second.use_count() == 1 && !item.second->image.lock(); });
    auto& slot = cache[key.value];
    if (!slot) slot = std::make_shared<Entry>();
    entry = slot;
  }
  // Several maps may ask for one image at once: the first reads it, the others wait.
  std::lock_guard lock(entry->mutex);
  if (auto known = entry->image.lock()) return known;
  auto image = makeSharedPtr<TextureImage>();
  try {
    image->read(source, gamma);
  } catch (std::exception const& problem) {
    String name = source.getDescription(), reason = String::fromUtf8(problem.what());
    image->error = StringView(reason).startsWith(name) ? reason : name + ": " + reason;
    image->mLevels.clear();
    image->width = image->height = 0;
  }
  entry->image = image;
  return image;
}

void TextureImage::read(IDataSource const& source, Optional<float> gamma) {
  // Read the whole image; few at once, because each needs four floats per texel until it is packed.
  static std::counting_semaphore<3> places(3);
  places.acquire();
  struct Release {
    ~Release() { places.release(); }
  } release;
  Image const image(source, TaskProgress());
  BitmapImpl<Rgb, false> const& bitmap = image.getBitmap();
  width = bitmap.getSize().x;
  height = bitmap.getSize().y;
  int64_t texels = int64_t(width) * height;
  ArrayView<Rgb const> pixels(bitmap.data(), size_t(texels));

  // Images of 8 bits stay as they are; everything else becomes linear half floats.
  auto isByte = [](float v) { return std::abs(v * 255 - std::round(v * 255)) < 1e-3f; };
  bool isSmall = !image.getDescriptor().isFloat && std::all_of(pixels.begin(), pixels.end(), [&](Rgb const& p) {
    return isByte(p.r) && isByte(p.g) && isByte(p.b) && isByte(p.a);
  });
  bool isLinear = image.getDescriptor().isFloat && !gamma;
  for (int i = 0; i < 256; ++i) mDecode[i] = toLinear(float(i) / 255, gamma);
  isSmall ? mBytes.resize(texels) : mHalves.resize(texels);
  for (int64_t i = 0; i < texels; ++i) {
    int64_t to = (height - 1 - i / width) * width + i % width;
    float const source[4] = {pixels[i].r, pixels[i].g, pixels[i].b, pixels[i].a};
    for (int c = 0; c < 4; ++c) {
      if (isSmall)
        mBytes[to].v[c] = uint8_t(source[c] * 255 + 0.5f);
      else
        mHalves[to].v[c] =
            std::clamp(MapMath::finite(isLinear || c == 3 ? source[c] : toLinear(source[c], gamma)), -65504.f, 65504.f);
    }
  }
  buildLevels(gamma);
}

inline RgbAlpha TextureImage::fetch(Level const& level, int x, int y) const {
  int64_t at = level.start + int64_t(y) * level.width + x;
  if (!mBytes.empty()) {
    uint8_t const* v = mBytes[at].v;
    return {{mDecode[v[0]], mDecode[v[1]], mDecode[v[2]]}, float(v[3]) * (1 / 255.f)};
  }
  Imath::half const* v = mHalves[at].v;
  return {{v[0], v[1], v[2]}, v[3]};
}

// Halves the image until one texel is left. Every texel is the mean of the texels that it covers.
void TextureImage::buildLevels(Optional<float> gamma) {
  mLevels.push_back({width, height, 0});
  int64_t total = int64_t(width) * height;
  while (mLevels.back().width > 1 || mLevels.back().height > 1) {
    Level const& last = mLevels.back();
    mLevels.push_back({std::max(last.width / 2, 1), std::max(last.height / 2, 1), total});
    total += int64_t(mLevels.back().width) * mLevels.back().height;
  }
  mBytes.empty() ? mHalves.resize(total) : mBytes.resize(total);

  // Encodes linear values back to bytes by a table fine enough for the darkest steps.
  std::vector<uint8_t> encode;
  if (!mBytes.empty()) {
    encode.resize(4096 + 1);
    for (int i = 0; i <= 4096; ++i) {
      float v = (i / 4096.f) * (i / 4096.f), coded = gamma ? std::pow(v, 1 / std::max(*gamma, 0.01f)) : toSrgb(v);
      encode[i] = uint8_t(MapMath::clamp01(coded) * 255 + 0.5f);
    }
  }
  for (size_t l = 1; l < mLevels.size(); ++l) {
    Level const &from = mLevels[l - 1], &to = mLevels[l];
    int stepX = from.width > 1 ? 2 : 1, stepY = from.height > 1 ? 2 : 1;
    for (int y = 0; y < to.height; ++y)
      for (int x = 0; x < to.width; ++x) {
        // An odd row or column at the end belongs to the last texel.
        int endX = x == to.width - 1 ? from.width : (x + 1) * stepX;
        int endY = y == to.height - 1 ? from.height : (y + 1) * stepY;
        float sum[4] = {};
        int count = 0;
        for (int j = y * stepY; j < endY; ++j)
          for (int i = x * stepX; i < endX; ++i, ++count) {
            RgbAlpha texel = fetch(from, i, j);
            sum[0] += texel.r, sum[1] += texel.g, sum[2] += texel.b, sum[3] += texel.a;
          }
        int64_t at = to.start + int64_t(y) * to.width + x;
        for (int c = 0; c < 4; ++c) {
          float mean = sum[c] / float(count);
          if (mBytes.empty())
            mHalves[at].v[c] = mean;
          else
            mBytes[at].v[c] =
                c == 3 ? uint8_t(mean * 255 + 0.5f) : encode[int(std::sqrt(MapMath::clamp01(mean)) * 4096 + 0.5f)];
        }
      }
  }
}

RgbAlpha TextureImage::sampleLevel(Level const& level, float u, float v, Wrap wrap) const {
  float x = u * float(level.width) - 0.5f, y = v * float(level.height) - 0.5f;
  float fx = std::floor(x), fy = std::floor(y);
  auto neighbour = [](int i, int count, bool around) {
    if (i < 0) return around ? count - 1 : 0;
    return i < count ? i : around ? 0 : count - 1;
  };
  int x0 = neighbour(int(fx), level.width, wrap.u), x1 = neighbour(int(fx) + 1, level.width, wrap.u);
  int y0 = neighbour(int(fy), level.height, wrap.v), y1 = neighbour(int(fy) + 1, level.height, wrap.v);
  RgbAlpha lower = MapMath::mix(fetch(level, x0, y0), fetch(level, x1, y0), x - fx);
  RgbAlpha upper = MapMath::mix(fetch(level, x0, y1), fetch(level, x1, y1), x - fx);
  return MapMath::mix(lower, upper, y - fy);
}

// The one whose texels are nearest to the filter in width.
TextureImage::Level const& TextureImage::getLevel(float size) const {
  float const texels = size * float(std::max(width, height));
  return mLevels[texels > 1 ? std::min(std::ilogb(texels * std::numbers::sqrt2_v<float>), int(mLevels.size()) - 1) : 0];
}

int TextureImage::getLevelWidth(float size) const { return getLevel(size).width; }

RgbAlpha TextureImage::sample(float u, float v, float size, Wrap wrap) const {
  return sampleLevel(getLevel(size), u, v, wrap);
}

RgbAlpha TextureImage::sampleNearest(float u, float v) const {
  int x = std::clamp(int(u * float(width)), 0, width - 1), y = std::clamp(int(v * float(height)), 0, height - 1);
  return fetch(mLevels[0], x, y);
}

RgbAlpha TextureImage::sampleCubic(float u, float v, Wrap wrap) const {
  // A cubic B-spline from four bilinear look-ups placed by its weights.
  float x = u * float(width) - 0.5f, y = v * float(height) - 0.5f;
  auto split = [](float t, float(&at)[2], float(&weight)[2]) {
    float base = std::floor(t), f = t - base, g = 1 - f;
    float w0 = g * g * g / 6, w1 = (4 - 3 * f * f * (2 - f)) / 6, w3 = f * f * f / 6, w2 = 1 - w0 - w1 - w3;
    weight[0] = w0 + w1, weight[1] = w2 + w3;
    at[0] = base - 1 + w1 / weight[0], at[1] = base + 1 + w3 / weight[1];
  };
  float atX[2], atY[2], wX[2], wY[2];
  split(x, atX, wX);
  split(y, atY, wY);
  auto inside = [](float t, float count, bool around) {
    float p = (t + 0.5f) / count;
    return around ? p - std::floor(p) : MapMath::clamp01(p);
  };
  RgbAlpha rows[2];
  for (int j = 0; j < 2; ++j) {
    float t = inside(atY[j], float(height), wrap.v);
    rows[j] = MapMath::mix(sampleLevel(mLevels[0], inside(atX[0], float(width), wrap.u), t, wrap),
                           sampleLevel(mLevels[0], inside(atX[1], float(width), wrap.u), t, wrap), wX[1]);
  }
  return MapMath::mix(rows[0], rows[1], wY[1]);
}

}
